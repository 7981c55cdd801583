// What the Chief has noticed, in his database: alerts, and the threads that belong to conflicts.
#pragma once

#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

// All alerts of a status, or the latest hundred of any; the latest first.
std::vector<ProactiveAlert> list_alerts(Database& database,
                                        const std::optional<ProactiveAlertStatus>& status);
std::optional<ProactiveAlert> find_alert(Database& database, const std::string& id);
// False when there is no such alert.
bool set_alert_status(Database& database, const std::string& id, ProactiveAlertStatus status,
                      const std::string& cooldown_until);

// What an alert is about, as it was when somebody looked. When that has gone on since, there is
// nothing to tell.
struct AlertSubject {
  enum class Kind { anything, run, delegation };
  Kind kind = Kind::anything;
  std::string id = {};
  std::string updated_at = {};
};
// Gives the alert as it is stored. Nothing when the user knows of it, or doesn't want to hear of it
// yet.
std::optional<ProactiveAlert> raise_alert(Database& database, const ProactiveAlert& alert,
                                          const AlertSubject& subject);
// Somebody who was thought to be stuck has done something. `time` is a ledger_time().
bool dismiss_stalled_alert(Database& database, const std::string& key, const std::string& time);
// Takes back the alerts that offer interrupted work when none of it is interrupted any more.
void dismiss_recovery_alerts(Database& database);

void upsert_active_thread(Database& database, const ActiveThreadEntry& thread);
// False when there is nothing to resolve.
bool resolve_active_thread(Database& database, const std::string& id);
// The threads that aren't resolved, the latest change first.
std::vector<ActiveThreadEntry> list_open_threads(Database& database);

}  // namespace brask::ledger
