// DialogQueue: messages that the user has written behind a running turn and may still sort. They
// wait in the TurnQueue, before all else there.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/json.h"
#include "chat/queues/turn_queue.h"

namespace brask {

// For any thread. All but count() give the session's queue as it is now, with what became of the
// message as the receipt. Throws Failure.
class DialogQueue {
 public:
  // The messages wait in `turns`, which has to outlive this.
  explicit DialogQueue(TurnQueue& turns) : turns_(turns) {}

  Json list(const std::string& session_id) const { return turns_.sorted(session_id); }
  Json get(const std::string& session_id, const std::string& turn_id) const {
    return turns_.sorted(session_id, turn_id);
  }

  // Starts the message at once when the session is free. One that is known already changes nothing.
  Json submit(BraskTurnQueuePrompt message);
  Json cancel(const std::string& session_id, const std::string& turn_id);
  // Puts a message before another, or at the end. `revision` is that of the queue that the user has
  // seen.
  Json reorder(const std::string& session_id, const std::string& turn_id,
               const std::optional<std::string>& before, std::optional<std::uint64_t> revision);
  // Brings a message forward: into the running turn, or with `interrupt` in its place, if that is
  // still the `expected_turn`.
  Json promote(const std::string& session_id, const std::string& turn_id, bool interrupt,
               const std::optional<std::string>& expected_turn);

  // How many sessions have messages that wait.
  std::size_t count() const;

 private:
  TurnQueue& turns_;
};

}  // namespace brask
