#include "work/chief/supervisor.h"

#include <algorithm>
#include <chrono>
#include <set>
#include <string>
#include <system_error>
#include <utility>

#include "base/async/ticker.h"
#include "base/log/attempt.h"

namespace brask {

void ChiefSupervisor::look_after_the_dead() {
  attempt("chief", "Can't look after interrupted work", [&] {
    const auto lost = desk_.reconcile();
    if (!lost.interrupted.empty() || !lost.delegations.empty()) {
      desk_.tell(Json{{"reconciled", true}});
    }
    desk_.runs.catch_up_on_reports();
  });
}

void ChiefSupervisor::start() {
  first_look_ = spawn([this] { look_after_the_dead(); });
  rounds_.start([this] { go_on_rounds(); });
}

void ChiefSupervisor::go_on_rounds() {
  wait_for(first_look_.end());
  // The one that went on them before may have died a moment ago.
  look_after_the_dead();
  if (const auto synced = desk_.sync_profiles()) desk_.tell(Json{{"syncedProfiles", synced}});
  const ChiefStore& store = desk_.chief.store();
  std::set<std::string> living;
  const auto has_one_ended = [&] {
    try {
      const auto before = std::exchange(living, store.living_epochs());
      return !std::ranges::includes(living, before);
    } catch (const std::system_error&) {
      return false;  // nobody can tell now, as without free descriptors; the next look will
    }
  };
  has_one_ended();  // notes who lives now
  for (Ticker ticker(std::chrono::minutes(5));;) {
    // One that was closed gives up the rounds first, and takes some seconds to end. So may what it
    // was doing with git.
    for (const int pause : {2, 4, 10}) {
      sleep_for(std::chrono::seconds(pause));
      look_after_the_dead();
    }
    // Nobody can speak to workers of another that has ended, or resume them, before this look.
    bool is_time = false;
    while (!has_one_ended() && !(is_time = ticker.try_take().has_value())) {
      sleep_for(std::chrono::seconds(1));
    }
    look_after_the_dead();
    if (!is_time) continue;
    const auto synced = desk_.sync_profiles();
    attempt("chief", "Super-Agent periodic patrol failed", [&] { desk_.patrol(synced); });
  }
}

}  // namespace brask
