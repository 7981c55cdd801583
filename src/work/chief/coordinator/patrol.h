// The Chief's rounds: he looks at all that goes on and tells the user what needs a decision. One
// situation is one alert, however often it is seen; when it is over, its alert goes by itself.
#pragma once

#include "work/chief/ledger/chief_store.h"
#include "work/chief/records/overview.h"

namespace brask {

struct PatrolOutcome {
  std::vector<ProactiveAlert> alerts;  // that the user doesn't know yet
  std::uint64_t auto_resolved = 0;
};
// Everything here throws Failure.
PatrolOutcome run_chief_patrol(ChiefStore& store);

// Dismisses alerts whose cause is gone, and gives how many those and their threads were.
std::uint64_t reconcile_stale_alerts(ChiefStore& store);

struct DismissedAlert {
  bool updated = false;  // false when there is no such alert
  std::uint64_t resolved_threads = 0;
};
// For a while: `snooze_secs`, or as long as the Chief waits before he says anything twice.
DismissedAlert dismiss_alert(ChiefStore& store, const std::string& id,
                             std::optional<std::int64_t> snooze_secs);
// All, or all of a kind.
DismissAlertsResult dismiss_active_alerts(ChiefStore& store, std::optional<ProactiveAlertKind> kind,
                                          std::optional<std::int64_t> snooze_secs);

// A new alert that may come again after the Chief's cooldown.
ProactiveAlert new_alert(const ChiefConfig& config, ProactiveAlertKind kind, std::string key);

}  // namespace brask
