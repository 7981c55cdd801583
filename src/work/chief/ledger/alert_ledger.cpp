/*
 * Keeps the Chief's alerts and the threads of what goes on in the database. An alert has one row
 * for each dedup key, which is used again when the matter comes back; its status and cooldown
 * decide whether the user hears of it once more. Dismissing is done by conditions within the
 * UPDATE itself, so nothing can change between check and write.
 */
#include "work/chief/ledger/alert_ledger.h"

#include "base/sqlite/columns.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelect = "SELECT " + columns_of<ProactiveAlert>() + " FROM proactive_alerts ";

// An alert may rest on an older look at the run or delegation. If that has been updated or has
// stopped working since, the time or status no longer matches and the alert is out of date.
bool is_current(Database& database, const AlertSubject& subject) {
  switch (subject.kind) {
    case AlertSubject::Kind::run:
      return database
          .number(
              "SELECT 1 FROM worker_runs WHERE id = ? AND updated_at = ? AND status = 'running'",
              subject.id, subject.updated_at)
          .has_value();
    case AlertSubject::Kind::delegation:
      return database
          .number(
              "SELECT 1 FROM delegations WHERE delegation_id = ? AND updated_at = ? AND status "
              "IN ('starting', 'running')",
              subject.id, subject.updated_at)
          .has_value();
    case AlertSubject::Kind::anything:
      break;
  }
  return true;
}

}  // namespace

std::vector<ProactiveAlert> list_alerts(Database& database,
                                        const std::optional<ProactiveAlertStatus>& status) {
  // Only the list of every status is cut, at the newest 100; a single status is given in full.
  if (!status) {
    Query rows(database, kSelect + "ORDER BY created_at DESC LIMIT 100");
    return readable_rows<ProactiveAlert>(rows);
  }
  Query rows(database, kSelect + "WHERE status = ? ORDER BY created_at DESC", to_word(*status));
  return readable_rows<ProactiveAlert>(rows);
}

std::optional<ProactiveAlert> find_alert(Database& database, const std::string& id) {
  Query row(database, kSelect + "WHERE id = ?", id);
  return one_row<ProactiveAlert>(row);
}

bool set_alert_status(Database& database, const std::string& id, ProactiveAlertStatus status,
                      const std::string& cooldown_until) {
  return database.run("UPDATE proactive_alerts SET status = ?, cooldown_until = ? WHERE id = ?",
                      to_word(status), cooldown_until, id) > 0;
}

// Gives the alert as raised, or nothing if the user needn't be told: its subject has moved on,
// it's active already, or it's cooling down. With a cooldown until 12:00, one created at 11:59 is
// dropped and one at 12:00 is raised. An applied alert ignores the cooldown.
std::optional<ProactiveAlert> raise_alert(Database& database, const ProactiveAlert& alert,
                                          const AlertSubject& subject) {
  if (!is_current(database, subject)) return std::nullopt;
  ProactiveAlert raised = alert;
  Query known(database, kSelect + "WHERE dedup_key = ?", alert.dedup_key);
  if (const auto old = one_row<ProactiveAlert>(known)) {
    if (old->status == ProactiveAlertStatus::active) return std::nullopt;
    if (old->status != ProactiveAlertStatus::applied && old->cooldown_until > alert.created_at) {
      return std::nullopt;
    }
    // The row keeps its first id on a conflict, so the caller must get that one and not the new
    // alert's.
    raised.id = old->id;
  }
  insert_row(database, "proactive_alerts", alert,
             "ON CONFLICT(dedup_key) DO UPDATE SET " +
                 replacing_all_but<ProactiveAlert>({"id", "kind", "dedup_key"}));
  return raised;
}

// `time` is that of the worker's activity. With a threshold of 1800 seconds, activity 10 minutes
// ago (600) dismisses the alert, and 40 minutes ago (2400) leaves it. The cooldown ends at `time`
// too, so a later stall can be raised at once.
bool dismiss_stalled_alert(Database& database, const std::string& key, const std::string& time) {
  return database.run(
             "UPDATE proactive_alerts SET status = 'dismissed', cooldown_until = ?1 WHERE "
             "dedup_key = ?2 AND status = 'active' AND kind = 'stalled_worker' AND "
             "(julianday('now') - julianday(?1)) * 86400 <= COALESCE((SELECT stall_threshold_secs "
             "FROM chief_config WHERE id = 'brask-chief'), 1800)",
             time, key) > 0;
}

// An alert stays while even one of its ids is interrupted. Malformed JSON would make json_each()
// fail the whole update, so it's replaced by an empty object, which names no ids, and such an
// alert is dismissed.
void dismiss_recovery_alerts(Database& database) {
  database.run(
      "UPDATE proactive_alerts SET status = 'dismissed', cooldown_until = ? WHERE status = "
      "'active' AND kind = 'interrupted_recovery' AND NOT EXISTS (SELECT 1 FROM json_each(CASE "
      "WHEN json_valid(draft_action_json) THEN draft_action_json ELSE '{}' END, '$.workerIds') "
      "WHERE value IN (SELECT id FROM worker_runs WHERE status = 'interrupted' UNION ALL "
      "SELECT delegation_id FROM delegations WHERE status = 'interrupted'))",
      ledger_time());
}

void upsert_active_thread(Database& database, const ActiveThreadEntry& thread) {
  put_row(database, "active_threads", thread, {"id"});
}

// False if there is no such thread or it's resolved already; its time isn't touched then.
bool resolve_active_thread(Database& database, const std::string& id) {
  return database.run(
             "UPDATE active_threads SET status = 'resolved', conflict_note = NULL, updated_at = ? "
             "WHERE id = ? AND status != 'resolved'",
             ledger_time(), id) > 0;
}

std::vector<ActiveThreadEntry> list_open_threads(Database& database) {
  Query rows(database,
             "SELECT " + columns_of<ActiveThreadEntry>() +
                 " FROM active_threads WHERE status != 'resolved' ORDER BY updated_at DESC");
  return readable_rows<ActiveThreadEntry>(rows);
}

}  // namespace brask::ledger
