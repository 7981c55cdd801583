#include "work/workers/watched_errand.h"

#include <utility>

#include "base/async/task.h"
#include "base/log/log.h"

namespace brask {

TurnResult run_watched(Errands& errands, const EventBus& events, const std::string& session_id,
                       ConversationPrompt prompt, const ErrandWatcher& watcher) {
  constexpr auto kPause = std::chrono::seconds(2), kTick = std::chrono::seconds(10);
  const std::string id = prompt.turn_id;
  std::string turn_id = id;  // the latest of its turns
  const auto is_ours = [&](std::string_view turn) {
    if (turn == turn_id) return true;
    const auto errand = errands.errand_of(std::string(turn));
    if (!errand || errand->id != id) return false;
    turn_id = turn;
    return true;
  };
  auto heard = events.subscribe();  // from before the turn, so that none is missed
  auto running = spawn([&] { return errands.run(session_id, std::move(prompt), watcher); });
  // The work goes on, also when it can't be noted for a while.
  const auto attempt = [](const auto& work) {
    try {
      work();
    } catch (const std::exception& failure) {
      log_warning("workers", std::string("Can't look after a turn: ") + failure.what());
    }
  };
  bool has_spoken = false, is_new_round = false;
  const auto hear = [&](const HostEvent& event) {
    if (event.name == "agentic://model-round-started") is_new_round = has_spoken;
    if (event.name != "agentic://text-chunk" || event.payload["contentType"] == "thinking") return;
    if (std::exchange(is_new_round, false)) watcher.said("\n");
    watcher.said(event.payload["text"].text().value_or(""));
    has_spoken = true;
  };
  bool has_ended = false;
  for (Deadline tell = kNever, tick = after(kTick);;) {
    const auto next = wait_any(heard, running.end(), at(std::min(tell, tick)));
    if (next.index() == 1) {
      // The last words may have come after the look at the events, so there is one more.
      if (std::exchange(has_ended, true)) break;
      continue;
    }
    if (const auto* const received = std::get_if<0>(&next)) {
      if (std::holds_alternative<Broadcast<HostEvent>::Closed>(*received)) break;
      const auto* const event = std::get_if<Broadcast<HostEvent>::Value>(received);
      if (!event || (*event)->payload["sessionId"] != session_id ||
          !is_ours((*event)->payload["turnId"].text().value_or(""))) {
        continue;
      }
      hear(**event);
      if (watcher.is_progress(**event) && tell == kNever) tell = after(kPause);
      continue;
    }
    if (Clock::now() >= tell) {
      attempt(watcher.went_on);
      tell = kNever;
    }
    if (Clock::now() >= tick) {
      attempt([&] {
        if (!watcher.may_go_on()) running.cancel();
      });
      tick = after(kTick);
    }
  }
  TurnResult result;
  try {
    result = running.join();
  } catch (const TaskCancelled&) {
    return {TurnResult::End::cancelled, {}};
  }
  attempt(watcher.went_on);
  if (!has_spoken && result.end == TurnResult::End::completed) watcher.said(result.text);
  return result;
}

}  // namespace brask
