/*
 * Keeps missions in line with their worker runs, delegations and approvals in the database. A
 * change writes those rows first and then calls refresh_mission, which gathers them as facts, lets
 * derive_mission_outlook judge them and writes back the mission's status. Adding a worker,
 * cancelling and reconciling take that path, while insert_mission and cancel_downstream_missions
 * write statuses directly. A cancelled mission keeps its status through all of this. Stops stay
 * readable in the rows, where was_stopped finds them, so that insert_mission can refuse new parts
 * of stopped work.
 */
#include "work/chief/ledger/mission_ledger.h"

#include <algorithm>

#include "base/sqlite/columns.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/mission_state.h"
#include "work/chief/records/chief_failure.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelectMissions = "SELECT " + columns_of<MissionRecord>() + " FROM missions ";
const std::string kClosed = "('completed', 'failed', 'cancelled')";

std::vector<std::string> ids_of(Query& query) {
  std::vector<std::string> ids;
  while (query.next()) ids.push_back(query.text(0));
  return ids;
}

// A cancelled mission keeps both its status and its time, so a late refresh or reconciliation
// cannot bring it back.
void set_status(Database& database, const std::string& id, MissionStatus status,
                const std::string& time) {
  database.run(
      "UPDATE missions SET status = ?, updated_at = ? WHERE id = ? AND status != 'cancelled'",
      to_word(status), time, id);
}

// Adds the execution epoch to the columns of a DelegationRecord, so that one insert writes both.
// It holds references and must not outlive the DelegationStart it is made from.
struct NewDelegation {
  const DelegationRecord& delegation;
  const std::string& epoch;

  static void columns(auto& f, auto& it) {
    DelegationRecord::columns(f, it.delegation);
    f("execution_epoch", it.epoch);
  }
};

}  // namespace

// The check for stopped work comes before the first insert, so a refusal leaves nothing written.
// No refresh follows, so the mission's status must already suit the runs and the delegation given
// with it.
void insert_mission(Database& database, const MissionRecord& mission,
                    const std::vector<WorkerRunRecord>& workers,
                    const std::optional<DelegationStart>& start) {
  // Whoever stops the work hears of no part that begins later.
  if (std::ranges::any_of(mission.part_of,
                          [&](const std::string& it) { return was_stopped(database, it); })) {
    throw Failure("The work to which this would belong was stopped");
  }
  insert_row(database, "missions", mission);
  for (const WorkerRunRecord& run : workers) insert_row(database, "worker_runs", run);
  if (!start) return;
  insert_row(database, "delegations", NewDelegation{start->delegation, start->epoch});
  // DelegationRecord has only a part of the mandate.
  database.run("UPDATE delegations SET mandate_json = ? WHERE delegation_id = ?",
               write_record(start->mandate), start->delegation.delegation_id);
}

std::optional<MissionRecord> find_mission(Database& database, const std::string& id) {
  Query row(database, kSelectMissions + "WHERE id = ?", id);
  return one_row<MissionRecord>(row);
}

std::vector<MissionRecord> list_missions(Database& database, bool include_closed) {
  Query rows(database,
             kSelectMissions + "WHERE ? OR status NOT IN " + kClosed + " ORDER BY updated_at DESC",
             include_closed);
  return readable_rows<MissionRecord>(rows);
}

// Must run after the caller's own updates, since it judges by what the rows hold at that moment.
void refresh_mission(Database& database, const std::string& id) {
  dismiss_recovery_alerts(database);
  MissionFacts facts;
  // Replaced runs are left out, so a failed run no longer counts once another has taken its place.
  Query runs(database,
             "SELECT id, status, depends_on_json, EXISTS (SELECT 1 FROM approval_queue AS a WHERE "
             "a.mission_id = w.mission_id AND a.worker_id = w.id AND "
             "a.status IN ('pending', 'applying', 'needs_review')) "
             "FROM worker_runs AS w WHERE mission_id = ? AND superseded_by IS NULL ORDER BY rowid",
             id);
  while (runs.next()) {
    facts.runs.push_back({.id = runs.text(0),
                          .status = column_as<WorkerRunStatus>(runs, 1),
                          .depends_on = column_as<std::vector<std::string>>(runs, 2),
                          .has_open_approval = runs.integer(3) != 0});
  }
  Query delegation(database, "SELECT status FROM delegations WHERE mission_id = ?", id);
  if (delegation.next()) facts.delegation = from_word<DelegationStatus>(delegation.text(0));
  // The condition calls the mission "m", which the alias provides. An id without a row counts as
  // not waiting.
  facts.waits_for_missions =
      database.number("SELECT NOT " + kMissionMayBegin + " FROM missions AS m WHERE id = ?", id)
          .value_or(0);

  // Read before the facts are moved away.
  const bool has_runs = !facts.runs.empty();
  const MissionOutlook outlook = derive_mission_outlook(std::move(facts));
  // Without runs and without a delegation there is nothing to judge by, and the mission keeps its
  // status.
  if (!outlook.status) return;
  const std::string now = ledger_time();
  for (const std::string& run : outlook.stopped) {
    const WorkerHandoff handoff{.worker_id = run,
                                .mission_id = id,
                                .outcome = HandoffOutcome::rejected,
                                .summary = kNeverBegan};
    database.run(
        "UPDATE worker_runs SET status = 'stopped', handoff_json = ?1, finished_at = ?2, "
        "updated_at = ?2 WHERE id = ?3",
        write_record(handoff), now, run);
  }
  // With runs, the time moves on at each refresh even when the status stays the same. A mission
  // with only a delegation keeps its time unless its status changes.
  if (has_runs) return set_status(database, id, *outlook.status, now);
  database.run(
      "UPDATE missions SET status = ?1, updated_at = ?2 "
      "WHERE id = ?3 AND status NOT IN ('cancelled', ?1)",
      to_word(*outlook.status), now, id);
}

// The run is inserted before the refresh, which thus already counts it, and comes back with the
// depends_on that was stored.
WorkerRunRecord reinforce_mission(Database& database, WorkerRunRecord run) {
  // One statement both tests and changes: no changed row means that the mission is closed or does
  // not exist.
  const auto changed = database.run(
      "UPDATE missions SET kind = 'squad', updated_at = ? "
      "WHERE id = ? AND status NOT IN " +
          kClosed,
      run.updated_at, run.mission_id);
  if (changed == 0) throw Failure("Mission is no longer open: " + run.mission_id);
  // Layer 0 keeps the depends_on it came with; for other layers it is replaced. If layer 0 has a
  // completed run a, a failed run b with a pending approval and a stopped run c without one, the
  // new run waits for a and b. Waiting for c would make derive_mission_outlook stop it at once.
  if (run.layer != 0) {
    // Whoever has failed for good would keep the new one from ever beginning.
    Query first(
        database,
        "SELECT id FROM worker_runs AS w WHERE mission_id = ? AND layer = 0 AND "
        "superseded_by IS NULL AND (status NOT IN ('failed', 'stopped') OR EXISTS (SELECT 1 "
        "FROM approval_queue AS a WHERE a.worker_id = w.id AND a.status IN ('pending', "
        "'applying', 'needs_review'))) ORDER BY rowid",
        run.mission_id);
    run.depends_on = ids_of(first);
  }
  insert_row(database, "worker_runs", run);
  refresh_mission(database, run.mission_id);
  return run;
}

std::optional<WorkerMandate> delegation_mandate(Database& database, const std::string& mission_id) {
  Query row(database, "SELECT mandate_json FROM delegations WHERE mission_id = ?", mission_id);
  if (!row.next()) return std::nullopt;
  return parse_worker_mandate(row.text(0));
}

// Refuses first and writes afterwards, with the refresh last. Without a worker_id the whole
// mission is meant; the IS NULL tests let the same statement serve both cases.
std::vector<std::string> cancel_with_reason(Database& database, const std::string& mission_id,
                                            const std::optional<std::string>& worker_id,
                                            const std::optional<std::string>& reason) {
  if (database.number("SELECT 1 FROM approval_queue WHERE mission_id = ?1 AND status = 'applying' "
                      "AND (?2 IS NULL OR worker_id = ?2) LIMIT 1",
                      mission_id, worker_id)) {
    throw Failure("Cannot cancel while an approval is applying or needs manual review");
  }
  if (!find_mission(database, mission_id))
    throw ChiefFailure(ChiefFault::not_found, "Mission not found: " + mission_id);
  // A delivered result is the user's, who rejects it in its approval.
  if (worker_id &&
      database.number("SELECT 1 FROM worker_runs WHERE id = ? AND status = 'ready_for_approval'",
                      *worker_id)) {
    return {};
  }
  const std::string now = ledger_time();
  const auto given = filled(reason);
  // An open mission is marked before the refresh below, which then cannot derive another status
  // from the stopped runs. With a worker_id the refresh decides what becomes of the mission.
  if (!worker_id) {
    database.run(
        "UPDATE missions SET status = 'cancelled', updated_at = ? WHERE id = ? AND status "
        "NOT IN " +
            kClosed,
        now, mission_id);
  }
  database.run(
      "UPDATE approval_queue SET status = 'superseded', decision_note = ?1, resolved_at = ?2 "
      "WHERE mission_id = ?3 AND status IN ('pending', 'needs_review') "
      "AND (?4 IS NULL OR worker_id = ?4)",
      given.value_or("Cancelled"), now, mission_id, worker_id);
  // A run that is over but whose runtime still lives is stopped as well, so the caller gets its id
  // too.
  Query runs(database,
             "UPDATE worker_runs SET status = 'stopped', finished_at = ?1, updated_at = ?1 "
             "WHERE mission_id = ?2 AND (?3 IS NULL OR id = ?3) AND superseded_by IS NULL AND "
             "(status NOT IN ('merged', 'completed', 'failed', 'stopped') OR runtime_live = 1) "
             "RETURNING id",
             now, mission_id, worker_id);
  std::vector<std::string> stopped = ids_of(runs);
  // Without a reason there is nothing to go over, and the runs keep the handoff they had. IS NOT
  // TRUE also lets through a run without a handoff, for which the comparison gives null.
  for (const std::string& run : given ? stopped : std::vector<std::string>()) {
    const WorkerHandoff handoff{.worker_id = run,
                                .mission_id = mission_id,
                                .outcome = HandoffOutcome::rejected,
                                .summary = *given};
    // What was delivered stays so.
    database.run(
        "UPDATE worker_runs SET handoff_json = ? WHERE id = ? AND (json_valid(handoff_json) AND "
        "handoff_json ->> '$.outcome' = 'succeeded') IS NOT TRUE",
        write_record(handoff), run);
  }
  // Stopping a single run leaves the delegation alone.
  if (!worker_id) {
    Query delegations(
        database,
        "UPDATE delegations SET status = 'cancelled', updated_at = ?, last_report = ? "
        "WHERE mission_id = ? AND status IN ('queued', 'starting', 'running', "
        "'waiting', 'interrupted') RETURNING delegation_id",
        now, given.value_or("Mission cancelled"), mission_id);
    for (auto& id : ids_of(delegations)) stopped.push_back(std::move(id));
  }
  // Queued runs that waited for a stopped one may be stopped here in turn; they are not in the
  // returned list.
  refresh_mission(database, mission_id);
  return stopped;
}

// Takes only open missions whose part_of names this work itself; a part of a part is reached only
// if it names it too. One with an approval being applied is passed over, because
// cancel_with_reason would throw and break off the whole loop.
StoppedParts cancel_parts(Database& database, const std::string& work,
                          const std::optional<std::string>& reason,
                          bool (*is_meant)(MissionStatus)) {
  StoppedParts stopped;
  for (const MissionRecord& mission : list_missions(database, false)) {
    if (std::ranges::find(mission.part_of, work) == mission.part_of.end() ||
        !is_meant(mission.status) ||
        database.number(
            "SELECT 1 FROM approval_queue WHERE mission_id = ? AND status = 'applying' LIMIT 1",
            mission.id)) {
      continue;
    }
    const auto workers =
        cancel_with_reason(database, mission.id, std::nullopt,
                           filled(reason).value_or("The work that it belonged to was stopped"));
    stopped.workers.insert(stopped.workers.end(), workers.begin(), workers.end());
    stopped.missions.push_back(mission.id);
  }
  return stopped;
}

// The mark comes first and stays: from then on was_stopped says yes for this mission, and
// insert_mission refuses parts that would begin later. cancel_parts alone leaves no such mark.
StoppedParts stop_parts(Database& database, const std::string& mission_id,
                        const std::optional<std::string>& reason, bool (*is_meant)(MissionStatus)) {
  database.run("UPDATE missions SET parts_stopped = 1 WHERE id = ?", mission_id);
  return cancel_parts(database, mission_id, reason, is_meant);
}

// The id is looked for among missions and runs alike, as the work may be either. A run that was
// replaced does not count.
bool was_stopped(Database& database, const std::string& work) {
  return database
      .number(
          "SELECT 1 WHERE EXISTS (SELECT 1 FROM missions WHERE id = ?1 AND (status = 'cancelled' "
          "OR parts_stopped = 1)) OR EXISTS (SELECT 1 FROM worker_runs WHERE id = ?1 AND "
          "superseded_by IS NULL AND (status = 'stopped' OR (json_valid(handoff_json) AND "
          "handoff_json ->> '$.outcome' = 'rejected')))",
          work)
      .has_value();
}

// Keeps a list of ids whose dependents are still to be found. If B waits for A and C for B, both
// planned, a call for A cancels B, then C, and gives both. A dependent mission that is not planned
// is left alone, and the walk does not go on through it.
std::vector<MissionRecord> cancel_downstream_missions(Database& database,
                                                      const std::string& upstream_id,
                                                      const std::string& reason) {
  const std::string now = ledger_time();
  const auto given = filled(reason);
  const std::string report =
      fill_in("Upstream mission did not complete{}; downstream relay cancelled automatically",
              given ? " (" + *given + ")" : "");
  std::vector<MissionRecord> cancelled;
  std::set<std::string> seen{upstream_id};
  for (std::vector<std::string> rest{upstream_id}; !rest.empty();) {
    const std::string id = std::move(rest.back());
    rest.pop_back();
    // json_each fails on malformed JSON, and SQLite does not promise to test json_valid first, so
    // the CASE hands it an empty list instead.
    Query waiting(database,
                  kSelectMissions +
                      "WHERE status = 'planned' AND json_valid(depends_on_json) AND EXISTS "
                      "(SELECT 1 FROM json_each(CASE WHEN json_valid(depends_on_json) THEN "
                      "depends_on_json ELSE '[]' END) WHERE value = ?)",
                  id);
    for (MissionRecord& mission : readable_rows<MissionRecord>(waiting)) {
      // The upstream mission is in the set from the start, so a circle of dependencies ends and
      // does not cancel the mission that it began with.
      if (!seen.insert(mission.id).second) continue;
      mission.status = MissionStatus::cancelled;
      mission.updated_at = now;
      set_status(database, mission.id, mission.status, now);
      database.run(
          "UPDATE delegations SET status = 'cancelled', last_report = ?, updated_at = ? "
          "WHERE mission_id = ? AND status = 'queued'",
          report, now, mission.id);
      database.run(
          "UPDATE worker_runs SET status = 'stopped', finished_at = ?1, updated_at = ?1 "
          "WHERE mission_id = ?2 AND status = 'queued' AND superseded_by IS NULL",
          now, mission.id);
      rest.push_back(mission.id);
      cancelled.push_back(std::move(mission));
    }
  }
  return cancelled;
}

// Changes runs, approvals and delegations first and gathers their missions in a set; each mission
// is refreshed once, when all that bears on it is written.
Reconciled reconcile_with_living(Database& database, const std::set<std::string>& epochs) {
  const std::string now = ledger_time();
  const std::string living = column_value(std::vector(epochs.begin(), epochs.end()));
  // A row without an epoch counts as dead; it needs its own test because null NOT IN a non-empty
  // list is null, not true. With no living epochs, each row counts as dead. Queries that use this
  // must bind the list as ?1.
  const auto is_dead = [](const std::string& column) {
    return "(" + column + " IS NULL OR " + column + " NOT IN (SELECT value FROM json_each(?1)))";
  };
  Reconciled result;
  std::set<std::string> missions;

  Query lost(database,
             "SELECT " + columns_of<WorkerRunRecord>() +
                 " FROM worker_runs WHERE status IN ('starting', 'running', 'waiting') AND " +
                 is_dead("execution_epoch"),
             living);
  // These records are brought up to date in memory as well, while the approvals and delegations
  // below are given back with the status they had before.
  result.interrupted = readable_rows<WorkerRunRecord>(lost);
  for (WorkerRunRecord& run : result.interrupted) {
    run.status = WorkerRunStatus::interrupted;
    run.updated_at = now;
    missions.insert(run.mission_id);
    database.run("UPDATE worker_runs SET status = 'interrupted', updated_at = ? WHERE id = ?", now,
                 run.id);
  }
  // Goes by the mark and not by the status, since a run that is over may still be marked as live.
  database.run("UPDATE worker_runs SET runtime_live = 0 WHERE runtime_live = 1 AND " +
                   is_dead("execution_epoch"),
               living);

  Query approvals(database,
                  "SELECT " + columns_of<ApprovalItem>() +
                      " FROM approval_queue WHERE status = 'applying' AND " +
                      is_dead("operation_epoch"),
                  living);
  result.unfinished = readable_rows<ApprovalItem>(approvals);
  // How far the approval got is not known here, so it does not go back to pending. In needs_review
  // it still counts as open for refresh_mission.
  for (const ApprovalItem& approval : result.unfinished) {
    missions.insert(approval.mission_id);
    database.run(
        "UPDATE approval_queue SET status = 'needs_review', resolved_at = ?, operation_epoch = "
        "NULL, decision_note = 'Host exited during approval. Inspect the recorded target ref, "
        "worktree, and claim before taking further action.' WHERE id = ?",
        now, approval.id);
  }

  Query delegations(database,
                    "SELECT " + columns_of<DelegationRecord>() +
                        " FROM delegations WHERE status IN ('starting', 'running', "
                        "'waiting') AND " +
                        is_dead("execution_epoch"),
                    living);
  result.delegations = readable_rows<DelegationRecord>(delegations);
  for (const DelegationRecord& it : result.delegations) {
    missions.insert(it.mission_id);
    database.run(
        "UPDATE delegations SET status = 'interrupted', updated_at = ?, last_report = 'Host exited "
        "before the receiving turn settled' WHERE delegation_id = ?",
        now, it.delegation_id);
    set_status(database, it.mission_id, MissionStatus::interrupted, now);
  }

  // Missions that stand as running or needing approval are judged anew too, even if nothing of
  // theirs was lost.
  Query open(database, "SELECT id FROM missions WHERE status IN ('running', 'needs_approval')");
  for (auto& mission : ids_of(open)) missions.insert(std::move(mission));
  for (const std::string& mission : missions) refresh_mission(database, mission);
  return result;
}

// Each column is rewritten by itself, so one that is not named here keeps the old folder.
void follow_project(Database& database, const ProjectMove& move) {
  move.follow_in(database, "missions", "workspace_path");
  move.follow_in(database, "workflow_drafts", "workspace_path");
  move.follow_in(database, "worker_runs", "worktree_path");
  move.follow_in(database, "approval_queue", "worktree_path");
}

}  // namespace brask::ledger
