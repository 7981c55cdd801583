// TurnCheckpoints: copies of the workspace as it was before and after a turn, so that the user can
// go back.
#pragma once

#include <optional>
#include <string>

#include "agent/turn/turn_log.h"
#include "base/async/task.h"

namespace brask {

// Does nothing in a session without a CheckpointPort.
class TurnCheckpoints {
 public:
  explicit TurnCheckpoints(const TurnLog& turn) : turn_(turn) {}

  // Begins the copy of before the turn. In a large workspace that takes as long as the first words
  // of the model, so it goes on beside them.
  void start();
  // Waits for its end. Nothing of the turn may change files earlier.
  void finish_start();
  // Somebody may go back to before a turn that was stopped, so this also finishes the first.
  void capture_end();

 private:
  using Boundary = CheckpointPort::Boundary;

  std::optional<std::string> capture(Boundary boundary) const;
  void note(const std::optional<std::string>& id, Boundary boundary) const;

  const TurnLog& turn_;
  Task<std::optional<std::string>> first_;
};

}  // namespace brask
