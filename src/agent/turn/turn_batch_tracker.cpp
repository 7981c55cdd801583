/*
 * Judges by digests whether the tool calls of a round bring anything new, and picks at most one
 * piece of advice for the model. observe() hands each batch to three counters: count_repetition()
 * weighs identical batches, feedback() looks for repeated failures, repeated evidence and cycles
 * since the workspace changed, and observe_progress() follows failures per tool and the length of
 * the turn. Their state lives from round to round, so batches must come in order and once each.
 * is_stuck() reads the weight that the latest observe() has left.
 */
#include "agent/turn/turn_batch_tracker.h"

#include <algorithm>
#include <utility>

namespace brask {

namespace {

// The tests tell these texts apart by fragments such as "same failure" and "alternating", so a new
// wording has to keep them.
constexpr const char* kSameFailure =
    "The same tool input produced the same failure without an observed file change or new "
    "evidence. Try a different diagnostic, revise the input, or explain what is blocking "
    "progress. Tools remain available.";
constexpr const char* kOnlyFailures =
    "Repeated identical tool failures detected across multiple rounds with no workspace change or "
    "new evidence. Stop retrying this failing command, change your strategy fundamentally, or "
    "summarize the exact blocker for the user.";
constexpr const char* kCycle =
    "Detected a repeating alternating tool cycle with no new evidence or workspace changes. Break "
    "out of the cycle by trying a different approach or reporting the blocker.";
constexpr const char* kSameEvidence =
    "Recent read-only tool calls returned the exact same evidence already in context with no new "
    "information. Avoid repeating identical reads/searches; proceed with your next edit, try a "
    "different query, or provide your final answer.";

constexpr const char* kStuck =
    "You have made the same call again and again, and its answer is always the same. If you go on "
    "so, this turn ends. Use what you know, or say what is in your way. If you wait for something, "
    "let a command wait for it, such as `sleep`.";

// What each repetition of a call weighs, and how much a model may have of them; it is warned at
// half of that. One that has changed something weighs less: a command that takes the next thing
// from a queue gets on each time, though it always says the same.
constexpr int kUsualWeight = 5, kWeightOfWork = 1;
constexpr int kMostRepetitions = 20 * kUsualWeight;

// Whether this is the first time.
bool first(bool& told) { return !std::exchange(told, true); }

// With bounds 3 and 6, a count of 2 gives 0, 3 gives 1 and 6 gives 2.
int urgency(int count, int remarkable, int alarming) {
  return (count >= remarkable) + (count >= alarming);
}

}  // namespace

std::optional<std::string> TurnBatchTracker::observe(Batch batch) {
  const int before = most_repetitions_;
  count_repetition(batch);
  // Both run before a text is chosen, because each keeps counts that must move on whichever text
  // wins.
  auto text = feedback(batch);
  auto other = observe_progress(batch);
  constexpr int kHalf = kMostRepetitions / 2;
  // True just in the round that crosses the half. The same read weighs 5, so the tenth lifts 45 to
  // 50 and warns, and the twentieth reaches 100, where is_stuck() turns true.
  if (before < kHalf && most_repetitions_ >= kHalf) return kStuck;
  return text ? text : other;
}

bool TurnBatchTracker::is_stuck() const { return most_repetitions_ >= kMostRepetitions; }

// Changes of the workspace don't begin a new count: one that matters mostly shows in what a call
// answers.
void TurnBatchTracker::count_repetition(Batch batch) {
  Digests digests;
  bool has_news = false;
  for (const BatchObservation& call : batch) {
    digests.push_back(call.digest);
    // The insert has to run for each call; || would skip it after the first news.
    has_news |= all_seen_.insert(call.digest).second;
  }
  if (has_news) {
    repetitions_.clear();
    most_repetitions_ = 0;
  }
  // Stands after the reset, so news in a waiting batch still clears the weights, while waiting
  // itself adds none.
  if (std::ranges::any_of(batch, &BatchObservation::is_waiting)) return;
  const bool is_work = std::ranges::any_of(
      batch, [](const BatchObservation& call) { return call.changed_workspace && !call.failed; });
  // The key keeps the order of the calls. Two batches that take turns gather weight apart, so they
  // need 40 rounds to reach 100.
  int& repeated = repetitions_[std::move(digests)];
  repeated += is_work ? kWeightOfWork : kUsualWeight;
  most_repetitions_ = std::max(most_repetitions_, repeated);
}

std::optional<std::string> TurnBatchTracker::feedback(Batch batch) {
  // A failed call counts here too if it changed the workspace. all_seen_ stays, so
  // count_repetition() still knows the old digests.
  if (std::ranges::any_of(batch, &BatchObservation::changed_workspace)) {
    known_ = {};
    standstill_ = {};
    return std::nullopt;
  }
  Digests digests;
  Digests failures;
  bool has_news = false;
  for (const BatchObservation& call : batch) {
    digests.push_back(call.digest);
    if (call.failed) failures.push_back(call.digest);
    has_news |= known_.seen.insert(call.digest).second;
  }
  if (has_news) standstill_ = {};

  auto& last = known_.last_batches;
  // When b follows a, b, a, this is a cycle. It must be worked out before the oldest batch is
  // dropped and digests is moved away.
  const bool is_cycle = !has_news && last.size() == 3 && digests != last[2] && digests == last[1] &&
                        last[0] == last[2];
  if (last.size() == 3) last.erase(last.begin());
  last.push_back(std::move(digests));

  auto& now = standstill_;
  if (failures.empty()) {
    now.failing_rounds = 0;
    // first() sets the flag, so it stands last and spends it only when the text is returned.
    if (is_cycle && first(now.told_of_cycle)) return kCycle;
    if (!has_news && ++now.reading_rounds >= 2 && first(now.told_of_reading)) return kSameEvidence;
    return std::nullopt;
  }
  now.reading_rounds = 0;
  now.told_of_reading = false;
  // Whether all were there before.
  const auto add_to = [&](std::set<std::uint64_t>& known) {
    const std::size_t before = known.size();
    known.insert(failures.begin(), failures.end());
    return known.size() == before;
  };
  // add_to() inserts while it asks. For one failure repeated alone, round 1 fills failures, round
  // 2 fills told_failures and gives kSameFailure, and rounds 3 to 5 count up to kOnlyFailures.
  if (!add_to(now.failures)) {
    now.failing_rounds = 0;
  } else if (!add_to(known_.told_failures)) {
    now.failing_rounds = 0;
    return kSameFailure;
  } else if (++now.failing_rounds >= 3 && first(now.told_of_failing)) {
    return kOnlyFailures;
  }
  if (is_cycle && first(now.told_of_cycle)) return kCycle;
  return std::nullopt;
}

std::optional<std::string> TurnBatchTracker::observe_progress(Batch batch) {
  for (const BatchObservation& call : batch) {
    if (call.failed) {
      ++streaks_[call.tool].failures;
    } else {
      streaks_.erase(call.tool);
    }
  }
  const std::string* tool = nullptr;
  int worst = 1;
  // Looks at the streaks after the whole batch, so three failures and then a success of the same
  // tool leave nothing to tell.
  for (const BatchObservation& call : batch) {
    const auto streak = streaks_.find(call.tool);
    if (streak == streaks_.end()) continue;
    const int level = urgency(streak->second.failures, 3, 6);
    if (level < worst || level <= streak->second.told) continue;
    worst = level;
    tool = &call.tool;
  }
  ++rounds_;
  // A tool's warning goes first and leaves told_of_rounds_ alone, so a reminder due in this round
  // stays due.
  if (tool) {
    Streak& streak = streaks_[*tool];
    streak.told = worst;
    const std::string failed = "`" + *tool + "` has failed " + std::to_string(streak.failures);
    if (worst == 1) {
      return failed +
             " consecutive times. Stop trial-and-error guessing; inspect its tool schema/docs "
             "(`GetToolSpec` / `workflow_guide` / reference implementation) or revise your "
             "strategy before calling it again.";
    }
    return failed +
           " times in a row during this turn. Stop retrying or guessing variations of this call; "
           "step back, switch to a fundamentally different approach, or concisely report the "
           "exact blocker to the user.";
  }
  const int level = urgency(rounds_, 25, 45);
  if (level <= told_of_rounds_) return std::nullopt;
  told_of_rounds_ = level;
  const std::string executed = "You have executed " + std::to_string(rounds_);
  if (level == 1) {
    return executed +
           " tool rounds in this turn. Check whether you are converging on the user's actual "
           "request; avoid open-ended trial-and-error, offload slow commands to `job_start`, or "
           "share a concise progress update.";
  }
  return executed +
         " consecutive tool rounds in a single turn. Pause further exploration now, summarize "
         "verified progress and remaining blockers clearly for the user, and move any "
         "long-running work to `job_start`.";
}

}  // namespace brask
