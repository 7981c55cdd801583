// Alerts: what the Chief tells the user that needs a decision. One situation is one alert, however
// often it is seen; when it is over, its alert goes by itself.
#pragma once

#include <map>

#include "work/chief/ledger/chief_store.h"
#include "work/chief/ledger/worker_claims.h"
#include "work/chief/records/overview.h"

namespace brask {

// How the keys of alerts begin that the Chief raises on his rounds. The rest says what each is
// about.
struct AlertKey {
  static constexpr std::string_view kScope = "conflict:", kDirectory = "dir_conflict:",
                                    kRun = "stalled:", kDelegation = "stalled_delegation:",
                                    kBlocked = "blocked_downstream:";
};

// Everything here throws Failure.

// A new alert that may come again after the Chief's cooldown.
ProactiveAlert new_alert(const ChiefConfig& config, ProactiveAlertKind kind, std::string key);

// Dismisses alerts whose cause is gone, and gives how many those and their threads were. Looks for
// the conflicts itself when they aren't known.
std::uint64_t reconcile_stale_alerts(
    ChiefStore& store, const std::optional<std::map<std::string, WriteConflict>>& conflicts = {});

struct DismissedAlerts {
  std::vector<std::string> ids;  // without those that there aren't
  std::uint64_t resolved_threads = 0;

  // What the application is told of it, and of the alerts that are left.
  Json describe(ChiefStore& store) const;
};
// For a while: `snooze_secs`, or as long as the Chief waits before he says anything twice.
DismissedAlerts dismiss_alert(ChiefStore& store, const std::string& id,
                              std::optional<std::int64_t> snooze_secs);
// All, or all of a kind.
DismissedAlerts dismiss_active_alerts(ChiefStore& store, std::optional<ProactiveAlertKind> kind,
                                      std::optional<std::int64_t> snooze_secs);

// The time in so many seconds, or a century from now when that is sooner.
std::string ledger_time_after(std::int64_t seconds);

}  // namespace brask
