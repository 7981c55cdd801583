#include "work/workers/watched_errand.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/async/task.h"
#include "base/log/log.h"
#include "changes/worktrees/worker_worktrees.h"

namespace brask {

std::string tell_interruption(const std::string& directory, const std::optional<std::string>& base,
                              const std::string& jobs) {
  std::string text =
      "\n\n[This work was interrupted before it was done. Look at what is there already, and go on "
      "from that.]\n";
  try {
    const std::string changes = worktree_differences(directory, base).statistics;
    if (!changes.empty()) text += "What has been changed so far:\n" + changes + "\n";
  } catch (const Failure&) {
    // There is nothing to compare.
  }
  return text + jobs;
}

WatchedResult run_watched(Errands& errands, const EventBus& events, const std::string& session_id,
                          ConversationPrompt prompt, const ErrandWatcher& watcher) {
  constexpr auto kPause = std::chrono::seconds(2), kTick = std::chrono::seconds(10);
  constexpr auto kPatience = std::chrono::minutes(10);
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
  std::string held_up, trouble;  // the latter with the model's service
  const auto look_around = [&] {
    const auto question = errands.question_in(session_id);
    const std::string now = question ? "Waits for the user's answer: " + *question : trouble;
    if (now == held_up) return;
    attempt([&] { watcher.held_up(now); });
    held_up = now;
  };
  // Of a service that is out of reach or has no time. Others that fail do so by themselves.
  std::optional<Deadline> enough;
  const auto hear_trouble = [&](const HostEvent& event) {
    constexpr std::uint64_t kUsual = 3;  // attempts that fail now and then
    const Json& failed = event.payload["diagnostic"];
    if (event.name == "agentic://text-chunk" || event.name == "agentic://tool-event") {
      trouble.clear();
      enough.reset();
    } else if (event.name == "agentic://model-round-attempt-superseded" &&
               failed["attemptIndex"].natural().value_or(0) >= kUsual) {
      trouble =
          "Waits for the model's service: " + std::string(failed["rawError"].text().value_or(""));
      if (!enough && failed["mayPass"] == true) enough = after(kPatience);
    }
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
      if (!event || (*event)->payload["sessionId"] != session_id) continue;
      if ((*event)->name.ends_with("-required")) look_around();  // an answer
      if (!is_ours((*event)->payload["turnId"].text().value_or(""))) continue;
      hear(**event);
      hear_trouble(**event);
      if (!held_up.empty() || !trouble.empty()) look_around();
      if (watcher.is_progress(**event) && tell == kNever) tell = after(kPause);
      continue;
    }
    if (Clock::now() >= tell) {
      attempt(watcher.went_on);
      tell = kNever;
    }
    if (Clock::now() >= tick) {
      look_around();
      attempt([&] {
        if ((enough && Clock::now() >= *enough) || !watcher.may_go_on()) running.cancel();
      });
      tick = after(kTick);
    }
  }
  WatchedResult result;
  try {
    result = {running.join()};
  } catch (const TaskCancelled&) {
    if (enough && Clock::now() >= *enough) {
      return {{TurnResult::End::failed, "Nobody answered for ten minutes. " + trouble}, true};
    }
    return {{TurnResult::End::cancelled, {}}};
  }
  result.may_pass = result.end == TurnResult::End::failed && enough;
  attempt(watcher.went_on);
  if (!has_spoken && result.end == TurnResult::End::completed) watcher.said(result.text);
  return result;
}

}  // namespace brask
