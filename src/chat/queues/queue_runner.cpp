#include "chat/queues/queue_runner.h"

#include "base/async/task.h"
#include "base/log/log.h"

namespace brask {

void run_queues(DialogQueue& dialogs, TurnQueue& turns, Channel<std::string>& idle) {
  TaskGroup<> sessions;  // so that none waits for another
  for (;;) {
    auto next = wait_any(sessions.next(), idle);
    if (auto* done = std::get_if<0>(&next)) {
      done->join();
      continue;
    }
    const auto& session = std::get<1>(next);
    if (!session) return;
    sessions.spawn([&, id = *session] {
      try {
        dialogs.drain(id);
        turns.drain(id);
      } catch (const std::exception& error) {
        log_warning("chat", "What waits for " + id + " can't start: " + error.what());
      }
    });
  }
}

}  // namespace brask
