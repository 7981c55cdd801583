// StopSignals: being asked to end by the system, as something to wait for.
#pragma once

#include <signal.h>

#include <array>
#include <optional>
#include <variant>

#include "base/async/wait.h"

namespace brask {

// As long as one of these lives, the signals that would end the process make this source ready
// instead: SIGTERM, SIGINT and SIGHUP, unless we were started to ignore them. That holds for the
// first of each kind: whoever sends a second one doesn't want to wait. There is one at a time.
class StopSignals {
 public:
  StopSignals();
  ~StopSignals();
  StopSignals(const StopSignals&) = delete;
  StopSignals& operator=(const StopSignals&) = delete;

  // Stays ready.
  std::optional<std::monostate> try_take() const;
  Wake wake() const;

 private:
  static constexpr std::array kSignals = {SIGTERM, SIGINT, SIGHUP};
  std::array<struct sigaction, kSignals.size()> before_{};
};

}  // namespace brask
