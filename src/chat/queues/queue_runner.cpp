/*
 * Starts waiting prompts, with a task for each session that becomes free. run_queue() waits at
 * once for a task that ended, for a session named by `idle` and for a tick every five seconds. On
 * a tick take_over() sends sessions with prompts left behind into the same channel, so that they
 * take the same way.
 */
#include "chat/queues/queue_runner.h"

#include <system_error>

#include "base/async/task.h"
#include "base/async/ticker.h"
#include "base/log/attempt.h"
#include "base/log/log.h"

namespace brask {

namespace {

// A daemon may still be ending when the next one starts.
constexpr auto kLookForLeft = std::chrono::seconds(5);

void take_over(TurnQueue& turns, Channel<std::string>& idle) {
  try {
    for (const std::string& session : turns.take_over()) idle.send(session);
  } catch (const std::exception& error) {
    log_debug("chat", [&] { return std::string("Left prompts can't be read: ") + error.what(); });
  }
}

}  // namespace

void run_queue(TurnQueue& turns, Channel<std::string>& idle) {
  TaskGroup<> sessions;  // so that none waits for another
  const auto start = [&](auto work) {
    try {
      sessions.spawn(work);
    } catch (const std::system_error&) {  // there is no thread left
      // Runs within the loop then, which holds up the others but loses nothing.
      work();
    }
  };
  const auto look = [&] { start([&] { take_over(turns, idle); }); };
  look();
  for (Ticker often(kLookForLeft);;) {
    auto next = wait_any(sessions.next(), idle, often);
    if (auto* done = std::get_if<0>(&next)) {
      done->join();
      continue;
    }
    if (next.index() == 2) {
      look();
      continue;
    }
    const auto& session = std::get<1>(next);
    if (!session) return;
    // The id is copied, as `next` ends with this round.
    start([&, id = *session] {
      attempt("chat", "What waits for " + id + " can't start", [&] { turns.drain(id); });
    });
  }
}

}  // namespace brask
