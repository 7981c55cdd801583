/*
 * Moves delegations through their states with conditional UPDATEs: a queued one is claimed, bound
 * to a session, run, and then ended or, once interrupted, queued again. The WHERE clause of each
 * such statement holds the rule for the move, and the number of changed rows or the returned
 * mission id tells whether it applied. Changes of state are carried over to the mission. The
 * second half reports ended delegations to the Chief once per group, with its bookkeeping kept as
 * keys inside mandate_json. Several functions read first and write afterwards, so they need to run
 * inside one write transaction.
 */
#include "work/chief/ledger/delegation_ledger.h"

#include "base/crypto/random.h"
#include "base/sqlite/columns.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/mission_state.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelect = "SELECT " + columns_of<DelegationRecord>() + " FROM delegations ";
// Neither 'queued' nor 'interrupted' is live: the first has to be claimed, the second resumed,
// before it can go through the ordinary transitions.
constexpr const char* kLive = "status IN ('starting', 'running', 'waiting')";

// Brings the mission of a delegation that has just changed in line with it.
void follow(Database& database, const std::string& mission_id, DelegationStatus status,
            const std::string& time) {
  // A cancelled mission keeps its status, whatever its delegation still reports; the refresh runs
  // all the same.
  database.run(
      "UPDATE missions SET status = ?, updated_at = ? WHERE id = ? AND status != 'cancelled'",
      to_word(mission_status_of(status)), time, mission_id);
  refresh_mission(database, mission_id);
}

// The mandate is only ever changed in place: it holds more than its record knows.
const std::string kMandate =
    "(CASE WHEN json_valid(d.mandate_json) THEN d.mandate_json ELSE '{}' END)";

// All that reports to the same conversation as one delegation, and belongs to the same workflow.
struct Group {
  // The workflow's id, or the mission's own when it has no workflow; such a mission forms a group
  // by itself.
  std::string id;
  ChiefDeliveryTarget target;
  bool has_failed = false;
  std::optional<std::string> open_delivery;  // that this delegation has claimed
};

// Nothing unless the delegation has ended and its mission was delegated by the Chief and isn't
// cancelled. A mandate that isn't valid JSON reads as '{}', so it has no target and yields nothing
// either.
std::optional<Group> find_group(Database& database, const std::string& delegation_id) {
  Query row(database,
            "SELECT COALESCE(m.workflow_id, m.id), d.status, json_extract(" + kMandate +
                ", '$.chiefDelivery.sessionId'), json_extract(" + kMandate +
                ", '$.chiefDelivery.workspaceId'), json_extract(" + kMandate +
                ", '$.chiefDeliveryOpen') FROM delegations AS d JOIN missions AS m ON "
                "m.id = d.mission_id WHERE d.delegation_id = ? AND d.status IN ('completed', "
                "'failed') AND m.delegated_by_chief != 0 AND m.status != 'cancelled'",
            delegation_id);
  // A missing key comes back as NULL, and JSON may hold a number here, so the types are checked
  // before the values are taken as text.
  if (!row.next() || row.type(2) != SqliteType::text || row.type(3) != SqliteType::text) {
    return std::nullopt;
  }
  Group group{
      row.text(0), {row.text(2), row.text(3)}, row.text(1) == "failed", row.optional_text(4)};
  if (is_blank(group.target.session_id) || is_blank(group.target.workspace_id)) return std::nullopt;
  return group;
}

// Expects the group's id, session and workspace as the first three parameters, in that order. The
// test on the workflow mirrors the COALESCE in find_group(); the two have to change together.
const std::string kInGroup =
    " FROM delegations AS d JOIN missions AS m ON m.id = d.mission_id WHERE m.delegated_by_chief "
    "!= 0 AND m.status != 'cancelled' AND (m.workflow_id = ?1 OR (m.workflow_id IS NULL AND m.id = "
    "?1)) AND json_extract(" +
    kMandate + ", '$.chiefDelivery.sessionId') = ?2 AND json_extract(" + kMandate +
    ", '$.chiefDelivery.workspaceId') = ?3 ";

// Nobody has claimed it yet.
bool is_due(Database& database, const Group& group) {
  // Counts the members, those with a claim, and those not yet completed. With three members of
  // which two still run and none is claimed, this gives 3, 0 and 2: not due for the completed one,
  // but due at once if the delegation asked about has failed. has_failed speaks of that delegation
  // alone, so a failed group becomes due through its failed member.
  Query members(database,
                "SELECT COUNT(*), SUM(json_type(" + kMandate +
                    ", '$.chiefDeliveryClaimed') IS NOT NULL), SUM(d.status != 'completed' OR "
                    "m.status != 'completed')" +
                    kInGroup,
                group.id, group.target.session_id, group.target.workspace_id);
  // The count is tested first because SUM over no rows is NULL, not 0.
  return members.next() && members.integer(0) != 0 && members.integer(1) == 0 &&
         (group.has_failed || members.integer(2) == 0);
}

}  // namespace

std::optional<DelegationRecord> find_delegation(Database& database, const std::string& id) {
  Query row(database, kSelect + "WHERE delegation_id = ?", id);
  return one_row<DelegationRecord>(row);
}

std::vector<DelegationRecord> list_delegations(Database& database, bool include_finished) {
  // The words, so that the index on them serves.
  Query rows(database, kSelect +
                           (include_finished ? ""
                                             : "WHERE status IN ('queued', 'starting', 'running', "
                                               "'waiting', 'interrupted') ") +
                           "ORDER BY updated_at DESC");
  return readable_rows<DelegationRecord>(rows);
}

std::vector<std::string> list_ordered_projects(Database& database, const std::string& session_id) {
  // The comparison with '' drops missions whose path is NULL as well, since NULL <> '' isn't true.
  Query rows(database,
             "SELECT DISTINCT m.workspace_path FROM delegations AS d JOIN missions AS m ON m.id = "
             "d.mission_id WHERE d.session_id = ? AND d.status IN ('queued', 'starting', "
             "'running', 'waiting', 'interrupted') AND m.workspace_path <> ''",
             session_id);
  std::vector<std::string> projects;
  while (rows.next()) projects.push_back(rows.text(0));
  return projects;
}

std::vector<ClaimedDelegation> claim_runnable_delegations(Database& database,
                                                          const std::string& epoch) {
  // Two columns precede those of the record, which is why read_row() starts at 2 below. The rowid
  // settles the order of delegations created at the same time.
  Query rows(database, "SELECT m.workspace_path, d.mandate_json, " +
                           columns_of<DelegationRecord>("d") +
                           " FROM delegations AS d JOIN missions AS m ON m.id = "
                           "d.mission_id WHERE d.status = 'queued' AND m.status NOT IN "
                           "('completed', 'failed', 'cancelled') AND " +
                           kMissionMayBegin + " ORDER BY d.created_at, d.rowid");
  std::vector<ClaimedDelegation> claimed = readable_rows(rows, [](Query& row) {
    try {
      WorkerMandate mandate = parse_worker_mandate(row.text(1));
      return ClaimedDelegation{read_row<DelegationRecord>(row, 2), row.optional_text(0),
                               std::move(mandate)};
    } catch (const Failure& failure) {
      throw Failure(fill_in("Not claiming delegation {} with invalid mandate: {}", row.text(2),
                            failure.chain()));
    }
  });
  const std::string now = ledger_time();
  // The copies in memory get the same status and time as the rows, so that the caller sees what is
  // stored without reading again.
  for (ClaimedDelegation& it : claimed) {
    it.delegation.status = DelegationStatus::starting;
    it.delegation.updated_at = now;
    database.run(
        "UPDATE delegations SET status = 'starting', execution_epoch = ?, updated_at = ? "
        "WHERE delegation_id = ?",
        epoch, now, it.delegation.delegation_id);
    // Only a planned mission is moved on; one in another state keeps its status and its time.
    database.run(
        "UPDATE missions SET status = 'running', updated_at = ? WHERE id = ? AND status = "
        "'planned'",
        now, it.delegation.mission_id);
  }
  return claimed;
}

bool bind_delegation(Database& database, const std::string& id, const DelegationBinding& it) {
  // The test for a NULL session_id makes this work once per claim; resume_delegation() clears the
  // column so that a resumed delegation can be bound again.
  return database.run(
             "UPDATE delegations SET target_workspace_id = ?, project_workspace_id = ?, session_id "
             "= ?, turn_id = ?, engine = ?, reused_session = ?, updated_at = ? WHERE delegation_id "
             "= ? AND status = 'starting' AND session_id IS NULL",
             it.target_workspace_id, it.project_workspace_id, it.session_id, it.turn_id, it.engine,
             it.reused_session, ledger_time(), id) == 1;
}

bool transition_delegation(Database& database, const std::string& id, DelegationStatus status,
                           const std::optional<std::string>& report) {
  const bool needs_session = status == DelegationStatus::running ||
                             status == DelegationStatus::waiting ||
                             status == DelegationStatus::completed;
  const std::string now = ledger_time();
  // The conditions in turn: the status must differ, except that waiting may follow waiting with a
  // new report; ?5 demands a session where one is needed; and the delegation must be live, or
  // queued and about to be cancelled. So 'starting' may fail without a session but not become
  // 'running', and an interrupted one matches nothing here.
  Query changed(database,
                std::string("UPDATE delegations SET status = ?1, last_report = COALESCE(?2, "
                            "last_report), updated_at = ?3 WHERE delegation_id = ?4 AND (status != "
                            "?1 OR ?1 = 'waiting') AND (NOT ?5 OR session_id IS NOT NULL) AND (") +
                    kLive + " OR (?1 = 'cancelled' AND status = 'queued')) RETURNING mission_id",
                to_word(status), report, now, id, needs_session);
  // Stepping until no row is left ends the statement before follow() writes. An empty id means
  // that no row matched.
  std::string mission;
  while (changed.next()) mission = changed.text(0);
  if (mission.empty()) return false;
  follow(database, mission, status, now);
  return true;
}

void resume_delegation(Database& database, const std::string& id) {
  const std::string now = ledger_time();
  // SQL computes every right-hand side from the row as it was, so the mandate still gets the old
  // session although the same statement clears it. With session s1 and turn t1, targetSessionId
  // becomes s1, resumedFrom becomes t1, sessionPolicy goes, and both columns end up NULL. Without
  // a session the mandate stays as it is.
  Query changed(
      database,
      "UPDATE delegations SET status = 'queued', last_report = NULL, updated_at = ?, "
      "mandate_json = CASE WHEN "
      "session_id IS NULL THEN mandate_json ELSE json_set(json_remove(mandate_json, "
      "'$.sessionPolicy'), '$.targetSessionId', session_id, '$.resumedFrom', turn_id) END, "
      "session_id = NULL, "
      "turn_id = NULL WHERE delegation_id = ? AND status = "
      "'interrupted' AND EXISTS (SELECT 1 FROM missions AS m WHERE m.id = mission_id AND "
      "m.status != 'cancelled') RETURNING mission_id",
      now, id);
  std::string mission;
  while (changed.next()) mission = changed.text(0);
  // A cancelled mission ends here too, as the statement then matches nothing.
  if (mission.empty()) throw Failure(fill_in("Delegation {} isn't interrupted", id));
  refresh_mission(database, mission);
}

std::optional<ActivityReceipt> record_delegation_activity(Database& database, const std::string& id,
                                                          const std::string& session_id,
                                                          const std::string& turn_id,
                                                          const DelegationProgress& progress) {
  const std::string now = ledger_time();
  // Session and turn must both match, so a late report from an earlier turn can't overwrite the
  // progress of the present one. A waiting delegation takes no activity either.
  const auto changed = database.run(
      "UPDATE delegations SET updated_at = ?, progress_json = ? WHERE delegation_id = ? AND "
      "session_id = ? AND turn_id = ? AND status = 'running'",
      now, write_record(progress), id, session_id, turn_id);
  if (changed != 1) return std::nullopt;
  // The receipt carries the very time that was stored in updated_at, and the alert is judged by
  // the same one.
  return ActivityReceipt{now, dismiss_stalled_alert(database, "stalled_delegation:" + id, now)};
}

bool update_queued_execution(Database& database, const UpdateQueuedExecutionRequest& request) {
  const DelegationExecutionOptions& seen = request.expected;
  const DelegationExecutionOptions& wanted = request.execution;
  const ExecutionWish now = ExecutionWish{.reasoning_effort = wanted.reasoning_effort,
                                          .service_tier = wanted.service_tier,
                                          .fast_mode = wanted.fast_mode,
                                          .preset_id = wanted.preset_id}
                                .normalized();
  const Json patch = {{"reasoningEffort", now.reasoning_effort},
                      {"serviceTier", now.service_tier},
                      {"fastMode", now.fast_mode},
                      {"presetId", now.preset_id}};
  // Compares and changes in one statement, so the wish is stored only if all four options are
  // still what the user saw. IS is needed because an absent key extracts as NULL: NULL IS NULL
  // holds, while NULL = NULL would match no row. In the patch, a null removes its key and other
  // keys of the mandate stay.
  return database.run(
             "UPDATE delegations SET mandate_json = json_patch(mandate_json, ?), updated_at = ? "
             "WHERE delegation_id = ? AND status = 'queued' AND session_id IS NULL AND "
             "json_extract(mandate_json, '$.reasoningEffort') IS ? AND "
             "json_extract(mandate_json, '$.serviceTier') IS ? AND "
             "json_extract(mandate_json, '$.fastMode') IS ? AND "
             "json_extract(mandate_json, '$.presetId') IS ?",
             write_json(patch), ledger_time(), request.delegation_id, seen.reasoning_effort,
             seen.service_tier, seen.fast_mode, seen.preset_id) == 1;
}

std::optional<ChiefDelivery> claim_chief_delivery(Database& database, const std::string& id) {
  const auto group = find_group(database, id);
  if (!group) return std::nullopt;
  const ChiefDeliveryTarget& target = group->target;
  std::string delivery = group->open_delivery.value_or("");
  // A delivery that is still open gives its stored id again without asking is_due(), which would
  // refuse because of the claim.
  if (delivery.empty()) {
    if (!is_due(database, *group)) return std::nullopt;
    delivery = new_uuid();
    // Two marks: chiefDeliveryClaimed stays for good and keeps the group from becoming due again,
    // while chiefDeliveryOpen holds the id until the delivery is settled. json('true') stores a
    // boolean instead of the text. The mandate is valid JSON here, as find_group() has read the
    // target from it.
    database.run(
        "UPDATE delegations SET mandate_json = json_set(mandate_json, '$.chiefDeliveryClaimed', "
        "json('true'), '$.chiefDeliveryOpen', ?) WHERE delegation_id = ?",
        delivery, id);
  }
  // After a failure, members that still run are left out of the results.
  Query results(database,
                "SELECT " + columns_of<DelegationRecord>("d") + kInGroup +
                    "AND d.status IN ('completed', 'failed') ORDER BY d.rowid",
                group->id, target.session_id, target.workspace_id);
  return ChiefDelivery{delivery, target, readable_rows<DelegationRecord>(results)};
}

void settle_chief_delivery(Database& database, const std::string& id) {
  // Removes only the open id. If the claim went too, is_due() could let the group report a second
  // time.
  database.run(
      "UPDATE delegations SET mandate_json = json_remove(mandate_json, '$.chiefDeliveryOpen') "
      "WHERE delegation_id = ?",
      id);
}

std::vector<std::string> list_open_chief_deliveries(Database& database) {
  Query ended(database,
              "SELECT d.delegation_id FROM delegations AS d WHERE d.status IN ('completed', "
              "'failed') AND json_type(" +
                  kMandate +
                  ", '$.chiefDelivery') = 'object' ORDER BY d.updated_at DESC LIMIT 200");
  auto open = readable_rows(ended, [](Query& row) { return row.text(0); });
  // Several members of one group may stay in the list while none has claimed. Once A has,
  // claim_chief_delivery() gives nothing for B.
  std::erase_if(open, [&](const std::string& id) {
    const auto group = find_group(database, id);
    return !group || (!group->open_delivery && !is_due(database, *group));
  });
  return open;
}

std::optional<std::string> find_finished_companion(Database& database,
                                                   const std::string& mission_id) {
  // A mission without a workflow finds nothing, as NULL equals nothing in the join. Of several
  // finished ones, the highest rowid wins.
  Query row(database,
            "SELECT d.delegation_id FROM missions AS given JOIN missions AS m ON m.workflow_id = "
            "given.workflow_id JOIN delegations AS d ON d.mission_id = m.id WHERE given.id = ? AND "
            "m.status != 'cancelled' AND d.status = 'completed' ORDER BY d.rowid DESC LIMIT 1",
            mission_id);
  return row.next() ? std::optional(row.text(0)) : std::nullopt;
}

}  // namespace brask::ledger
