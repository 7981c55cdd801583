#include "chat/queues/dialog_queue.h"

#include <set>

namespace brask {

Json DialogQueue::submit(BraskTurnQueuePrompt message) {
  const std::string session = message.session_id, id = message.id;
  turns_.enqueue(std::move(message));
  return get(session, id);
}

Json DialogQueue::cancel(const std::string& session_id, const std::string& turn_id) {
  turns_.cancel(turn_id);
  return get(session_id, turn_id);
}

Json DialogQueue::reorder(const std::string& session_id, const std::string& turn_id,
                          const std::optional<std::string>& before,
                          std::optional<std::uint64_t> revision) {
  turns_.reorder(session_id, turn_id, before, revision);
  return get(session_id, turn_id);
}

Json DialogQueue::promote(const std::string& session_id, const std::string& turn_id, bool interrupt,
                          const std::optional<std::string>& expected_turn) {
  turns_.set_mode(turn_id, interrupt ? "queue" : "steer", interrupt, expected_turn);
  return get(session_id, turn_id);
}

std::size_t DialogQueue::count() const {
  std::set<std::string_view> sessions;
  const auto queue = turns_.file_.get();
  for (const BraskTurnQueuePrompt& it : queue->prompts) {
    if (it.item && it.is_active()) sessions.insert(it.session_id);
  }
  return sessions.size();
}

}  // namespace brask
