#include "work/chief/supervisor.h"

#include <chrono>

#include "base/async/ticker.h"
#include "base/log/log.h"

namespace brask {

void ChiefSupervisor::look_after_the_dead() {
  try {
    const auto lost = desk_.reconcile();
    if (!lost.interrupted.empty() || !lost.delegations.empty()) {
      desk_.tell(Json{{"reconciled", true}});
    }
    desk_.runs.catch_up_on_reports();
  } catch (const std::exception& failure) {
    log_warning("chief", std::string("Can't look after interrupted work: ") + failure.what());
  }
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
  // One that was closed gives up the rounds first, and takes some seconds to end.
  for (const int pause : {2, 4, 10}) {
    sleep_for(std::chrono::seconds(pause));
    look_after_the_dead();
  }
  for (Ticker ticker(std::chrono::minutes(5));;) {
    wait_for(ticker);
    look_after_the_dead();
    const auto synced = desk_.sync_profiles();
    try {
      desk_.patrol(synced);
    } catch (const std::exception& failure) {
      log_warning("chief", std::string("Super-Agent periodic patrol failed: ") + failure.what());
    }
  }
}

}  // namespace brask
