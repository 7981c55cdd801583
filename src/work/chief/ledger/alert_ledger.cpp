#include "work/chief/ledger/alert_ledger.h"

#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelect = "SELECT " + kAlertColumns + " FROM proactive_alerts ";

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
  if (!status) {
    Query rows(database, kSelect + "ORDER BY created_at DESC LIMIT 100");
    return all_rows(rows, read_alert);
  }
  Query rows(database, kSelect + "WHERE status = ? ORDER BY created_at DESC", to_word(*status));
  return all_rows(rows, read_alert);
}

std::optional<ProactiveAlert> find_alert(Database& database, const std::string& id) {
  Query row(database, kSelect + "WHERE id = ?", id);
  return one_row(row, read_alert);
}

bool set_alert_status(Database& database, const std::string& id, ProactiveAlertStatus status,
                      const std::string& cooldown_until) {
  return database.run("UPDATE proactive_alerts SET status = ?, cooldown_until = ? WHERE id = ?",
                      to_word(status), cooldown_until, id) > 0;
}

std::optional<ProactiveAlert> raise_alert(Database& database, const ProactiveAlert& alert,
                                          const AlertSubject& subject) {
  if (!is_current(database, subject)) return std::nullopt;
  Query known(database, "SELECT status, cooldown_until FROM proactive_alerts WHERE dedup_key = ?",
              alert.dedup_key);
  if (known.next()) {
    const auto status = word_or(known.text(0), ProactiveAlertStatus::active);
    if (status == ProactiveAlertStatus::active) return std::nullopt;
    if (status != ProactiveAlertStatus::applied && known.text(1) > alert.created_at) {
      return std::nullopt;
    }
  }
  Query stored(database,
               "INSERT INTO proactive_alerts (" + kAlertColumns +
                   ") VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
                   "ON CONFLICT(dedup_key) DO UPDATE SET severity = excluded.severity, title = "
                   "excluded.title, summary = excluded.summary, related_assistant_ids_json = "
                   "excluded.related_assistant_ids_json, related_item_ids_json = "
                   "excluded.related_item_ids_json, requires_user_approval = "
                   "excluded.requires_user_approval, draft_action_json = "
                   "excluded.draft_action_json, status = excluded.status, created_at = "
                   "excluded.created_at, cooldown_until = excluded.cooldown_until RETURNING id",
               alert.id, to_word(alert.kind), alert.dedup_key, alert.severity, alert.title,
               alert.summary, texts_json(alert.related_assistant_ids),
               texts_json(alert.related_item_ids), alert.requires_user_approval,
               alert.draft_action ? std::optional(write_json(*alert.draft_action)) : std::nullopt,
               to_word(alert.status), alert.created_at, alert.cooldown_until);
  ProactiveAlert raised = alert;
  while (stored.next()) raised.id = stored.text(0);
  return raised;
}

bool dismiss_stalled_alert(Database& database, const std::string& key, const std::string& time) {
  return database.run(
             "UPDATE proactive_alerts SET status = 'dismissed', cooldown_until = ?1 WHERE "
             "dedup_key = ?2 AND status = 'active' AND kind = 'stalled_worker' AND "
             "(julianday('now') - julianday(?1)) * 86400 <= COALESCE((SELECT stall_threshold_secs "
             "FROM chief_config WHERE id = 'brask-chief'), 1800)",
             time, key) > 0;
}

void upsert_active_thread(Database& database, const ActiveThreadEntry& thread) {
  database.run(
      "INSERT INTO active_threads (" + kThreadColumns +
          ") VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT(id) DO UPDATE SET title = "
          "excluded.title, assistant_ids_json = excluded.assistant_ids_json, item_ids_json "
          "= excluded.item_ids_json, status = excluded.status, conflict_note = "
          "excluded.conflict_note, updated_at = excluded.updated_at",
      thread.id, thread.title, texts_json(thread.assistant_ids), texts_json(thread.item_ids),
      to_word(thread.status), thread.conflict_note, thread.updated_at);
}

bool resolve_active_thread(Database& database, const std::string& id) {
  return database.run(
             "UPDATE active_threads SET status = 'resolved', conflict_note = NULL, updated_at = ? "
             "WHERE id = ? AND status != 'resolved'",
             ledger_time(), id) > 0;
}

std::vector<ActiveThreadEntry> list_open_threads(Database& database) {
  Query rows(database,
             "SELECT " + kThreadColumns +
                 " FROM active_threads WHERE status != 'resolved' ORDER BY updated_at DESC");
  return all_rows(rows, read_thread);
}

}  // namespace brask::ledger
