/*
 * Runs an errand in a task of its own while a loop beside it turns events into calls to the
 * watcher. The loop wakes for an event, for the end of the task or for a deadline: one passes on
 * progress, the other asks whether the work may go on. After the loop the task is joined, and its
 * result is corrected for a lost directory or a silent model service. Between turns the task asks
 * MovingPlace, through listener.more, whether the agent needs another turn in a renamed directory.
 */
#include "work/workers/watched_errand.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "base/async/task.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "changes/worktrees/worker_worktrees.h"

namespace brask {

namespace {

// Whether the event tells of something that was given up, and may take others with it.
bool ends_something(const HostEvent& event) {
  const Json &status = event.payload["status"], &reason = event.payload["reason"];
  return status == "stopped" || status == "cancelled" || reason == "deleted" ||
         event.payload.find("cancelledMissionIds");
}

// The directory where an agent works, which somebody may rename meanwhile.
class MovingPlace {
 public:
  MovingPlace(const Errands& errands, const SessionScope& scope, const ErrandWatcher& watcher)
      : errands_(errands), watcher_(watcher), scope_(scope) {
    // A remote scope leaves the place empty, and a local path that is no directory at the start is
    // cleared. Only a directory that was once seen can therefore be lost later.
    if (!scope.is_remote())
      place_ = watcher.place ? *watcher.place : scope.workspace_path.value_or("");
    if (is_there()) {
      find_move_ = errands_.watch_project(place_);
    } else {
      place_.clear();
    }
  }

  const std::string& path() const { return place_; }
  bool is_lost() const { return !place_.empty() && !is_there(); }
  bool has_moved() const { return has_moved_; }

  // What the agent is told who has lost it, if it's known where it is now.
  std::optional<ErrandListener::More> follow() {
    if (!is_lost()) return std::nullopt;
    const auto move = find_move_();
    const auto now = move ? move->follow(place_) : std::nullopt;
    if (!now) return std::nullopt;
    // Set before the check below: if the new directory is missing too, the place still counts as
    // lost, and the failure names the new path.
    place_ = *now;
    if (!is_there()) return std::nullopt;
    // Both paths may lie in what was moved, so each is followed by itself. One for which the move
    // has no answer stays as it is.
    for (auto* const path : {&scope_.workspace_path, &scope_.project_workspace_path}) {
      if (auto there = move->follow(path->value_or(""))) *path = std::move(there);
    }
    has_moved_ = true;
    watcher_.moved(*move);
    // Watches from the new path, so that a second rename can be followed too.
    find_move_ = errands_.watch_project(place_);
    return ErrandListener::More{
        fill_in(
            "[The project was renamed or moved while you worked, so some of what you did may have "
            "failed. The directory is {} now. Look at what is there already, and go on from "
            "that.]",
            place_),
        scope_};
  }

 private:
  bool is_there() const {
    // With an error code the look doesn't throw; a directory that can't be examined counts as
    // gone.
    std::error_code error;
    return !place_.empty() && std::filesystem::is_directory(place_, error);
  }

  const Errands& errands_;
  const ErrandWatcher& watcher_;
  SessionScope scope_;
  std::string place_;  // empty when nobody has to look after it
  bool has_moved_ = false;
  Errands::FindMove find_move_;
};

}  // namespace

// Parts with nothing to tell are left out, headings included, so without changes, jobs and words
// only the bracketed notice remains.
std::string tell_interruption(const std::string& directory, const std::optional<std::string>& base,
                              const std::string& jobs, const std::vector<std::string>& words) {
  std::string text =
      "\n\n[This work was interrupted before it was done. Look at what is there already, and go on "
      "from that.]\n";
  try {
    const std::string changes = worktree_differences(directory, base).statistics;
    if (!changes.empty()) text += "What has been changed so far:\n" + changes + "\n";
  } catch (const Failure&) {
    // There is nothing to compare.
  }
  text += jobs;
  if (words.empty()) return text;
  text += "All that you had been told by then, some of which you may not have heard:\n";
  for (const std::string& it : words) text += "- " + it + "\n";
  return text;
}

WatchedResult run_watched(Errands& errands, const EventBus& events, const std::string& session_id,
                          ConversationPrompt prompt, const ErrandWatcher& watcher) {
  constexpr auto kPause = std::chrono::seconds(2), kTick = std::chrono::seconds(10);
  constexpr auto kPatience = std::chrono::minutes(10);
  // Copied since the task below moves the prompt away while the loop still needs the id.
  // MovingPlace keeps its own copy of the scope for as long.
  const std::string id = prompt.turn_id;
  std::string turn_id = id;  // the latest of its turns
  // An errand may take several turns. A turn with another id is looked up, and if it belongs to
  // this errand it's remembered, so its next events match without a lookup.
  const auto is_ours = [&](std::string_view turn) {
    if (turn == turn_id) return true;
    const auto errand = errands.errand_of(std::string(turn));
    if (!errand || errand->id != id) return false;
    turn_id = turn;
    return true;
  };
  MovingPlace place(errands, prompt.scope, watcher);
  // Copies only the listener's part of the watcher. Its "more" is replaced below, so one set by
  // the watcher isn't called.
  ErrandListener listener = watcher;
  listener.more = [&](const TurnResult& last) {
    return last.end == TurnResult::End::cancelled ? std::nullopt : place.follow();
  };
  auto heard = events.subscribe();  // from before the turn, so that none is missed
  auto running = spawn([&] { return errands.run(session_id, std::move(prompt), listener); });
  // The work goes on, also when it can't be noted for a while.
  const auto attempt = [](const auto& work) {
    brask::attempt("workers", "Can't look after a turn", work);
  };
  bool has_spoken = false, is_new_round = false;
  // The line break between rounds waits until the new round says something: "a", a new round, then
  // "b" gives "a\nb". Rounds that only think or use tools add none.
  const auto hear = [&](const HostEvent& event) {
    if (event.name == "agentic://model-round-started") is_new_round = has_spoken;
    if (event.name != "agentic://text-chunk" || event.payload["contentType"] == "thinking") return;
    if (std::exchange(is_new_round, false)) watcher.said("\n");
    watcher.said(event.payload["text"].text().value_or(""));
    has_spoken = true;
  };
  std::string held_up, trouble;  // the latter with the model's service
  bool has_begun = false;
  const auto is_in_line = [&] { return !has_begun && errands.is_in_line(id, session_id); };
  // A question to the user goes before trouble with the service, and that before the queue. The
  // watcher hears of changes only, and an empty text means that the work goes on.
  const auto look_around = [&] {
    const auto question = errands.question_in(session_id);
    const std::string now = question           ? "Waits for the user's answer: " + *question
                            : !trouble.empty() ? trouble
                            : is_in_line()     ? "Waits for its turn in the chat"
                                               : "";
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
      // Counts from the first such attempt; later ones don't extend it. Only text, thinking
      // included, or a tool event takes it back.
      if (!enough && failed["mayPass"] == true) enough = after(kPatience);
    }
  };
  bool has_ended = false;
  // First when it is clear whether there is another turn before it.
  for (Deadline tell = kNever, tick = after(std::chrono::seconds(1));;) {
    // Index 0 is an event, 1 the end of the task, and anything else a deadline that has come.
    const auto next = wait_any(heard, running.end(), at(std::min(tell, tick)));
    if (next.index() == 1) {
      // The last words may have come after the look at the events, so there is one more.
      if (std::exchange(has_ended, true)) break;
      continue;
    }
    if (const auto* const received = std::get_if<0>(&next)) {
      if (std::holds_alternative<Broadcast<HostEvent>::Closed>(*received)) break;
      const auto* const event = std::get_if<Broadcast<HostEvent>::Value>(received);
      if (!event) continue;
      // Stands before the check of the session, since what was stopped elsewhere may have begun
      // this errand. The watcher is then asked soon, not up to ten seconds later.
      if (ends_something(**event)) tick = Clock::now();
      if ((*event)->payload["sessionId"] != session_id) continue;
      if ((*event)->name.ends_with("-required")) look_around();  // an answer
      if (!is_ours((*event)->payload["turnId"].text().value_or(""))) continue;
      has_begun = true;
      hear(**event);
      hear_trouble(**event);
      if (!held_up.empty() || !trouble.empty()) look_around();
      // Further progress doesn't put off a call that is already due: events at 0, 1 and 1.9
      // seconds lead to one call at about 2.
      if (watcher.is_progress(**event) && tell == kNever) tell = after(kPause);
      continue;
    }
    if (Clock::now() >= tell) {
      attempt(watcher.went_on);
      tell = kNever;
    }
    if (Clock::now() >= tick) {
      look_around();
      // Cancelling doesn't leave the loop. The task ends first, and the loop sees that as any
      // other end, so the last events are still heard.
      attempt([&] {
        if (!watcher.may_go_on()) {
          errands.give_up(id);
          running.cancel();
        } else if (enough && Clock::now() >= *enough) {
          running.cancel();
        }
      });
      tick = after(kTick);
    }
  }
  WatchedResult result;
  // Both kinds of cancelling arrive here as the same exception, and the deadline tells them apart:
  // once it has passed, the errand has failed and may be tried again.
  try {
    result = {running.join()};
  } catch (const TaskCancelled&) {
    if (enough && Clock::now() >= *enough) {
      return {{TurnResult::End::failed, "Nobody answered for ten minutes. " + trouble}, true};
    }
    return {{TurnResult::End::cancelled, {}}};
  }
  // Even a completed turn counts as failed when its directory is gone. The place is read only
  // after the join, as the task may change it until then.
  if (place.is_lost() && result.end != TurnResult::End::cancelled) {
    result = {{TurnResult::End::failed, fill_in("The directory {} is gone", place.path())}, true};
  }
  // "enough" is still set only if nothing was heard from the model since the trouble began. The |=
  // keeps what a lost directory has set above.
  result.may_pass |= result.end == TurnResult::End::failed && (enough || place.has_moved());
  attempt(watcher.went_on);
  // An engine may give its answer only with the result. If chunks were heard, passing on the
  // result too would say it twice.
  if (!has_spoken && result.end == TurnResult::End::completed) watcher.said(result.text);
  return result;
}

}  // namespace brask
