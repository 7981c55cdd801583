// TurnResult: how a turn of a conversation ended, for whoever has started it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/async/watched.h"

namespace brask {

struct TurnResult {
  enum class End { completed, failed, cancelled };
  End end = End::completed;
  std::string text;  // the agent's last words, or what went wrong
};

// Nothing until the turn has ended.
using WatchedTurn = Watched<std::optional<TurnResult>>;

// Held by a turn that somebody waits for. When it is dropped before it has told anything, the turn
// counts as cancelled: so nobody waits for ever, whatever became of it.
class TurnReport {
 public:
  explicit TurnReport(std::shared_ptr<WatchedTurn> turn) : turn_(std::move(turn)) {}
  TurnReport(const TurnReport&) = delete;
  ~TurnReport() { tell({TurnResult::End::cancelled, {}}); }

  // The first result counts.
  void tell(TurnResult result) {
    if (const auto turn = std::exchange(turn_, nullptr)) turn->set(std::move(result));
  }

 private:
  std::shared_ptr<WatchedTurn> turn_;
};

}  // namespace brask
