#include "work/schedules/scheduler.h"

#include <algorithm>
#include <limits>

#include "base/async/wait.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/time/wall_clock.h"
#include "work/schedules/scheduled_prompt.h"

namespace brask {

namespace {

constexpr auto kShortestPause = std::chrono::seconds(1);
// The clock on the wall may be set, and other processes may change what is due.
constexpr auto kLongestPause = std::chrono::seconds(5);
// How long a turn may take to begin. Other runs wait for that, here and in other processes.
constexpr auto kLongestBeginning = std::chrono::seconds(30);

// The others go on when a file can't be read or written. What is due stays so then.
void attempt(const auto& work) {
  try {
    work();
  } catch (const std::exception& failure) {
    log_warning("schedules", failure.what());
  }
}

// Whether the session has that turn already, or will have it, also in another process. A turn that
// a dead process has left begins anew.
bool has_begun(Conversation& conversation, const std::string& turn) {
  return conversation.has_taken(turn) &&
         !conversation.take_back(turn, [](const UserInput&) { return true; });
}

// What an item hears of an automation that belongs to it.
std::string message_of(const StoredAutomation& automation) {
  const auto* wait = automation.input.trigger.event<WaitTrigger>();
  const std::string about = fill_in("[Automation {}] ", automation.id);
  if (!wait) return about + "Scheduled trigger";
  const auto reason = filled(wait->reason);
  return about + "Wait timer elapsed" + (reason ? " (" + *reason + ")" : "");
}

}  // namespace

void Scheduler::keep_time() {
  auto new_jobs = jobs_.changes().changes();
  auto new_automations = automations_.changes().changes();
  for (TaskGroup<> runs;;) {
    attempt([&] { jobs_.complete(); });
    attempt([&] { automations_.complete(); });
    attempt([&] { take_over(runs); });
    run_due(runs);
    const Deadline next = after(until_next());
    while (wait_any(new_jobs, new_automations, at(next), runs.next()).index() == 3) {
    }
  }
}

Duration Scheduler::until_next() const {
  std::int64_t next = std::numeric_limits<std::int64_t>::max();
  attempt([&] { next = std::min(next, jobs_.next_run().value_or(next)); });
  attempt([&] { next = std::min(next, automations_.next_run().value_or(next)); });
  const std::int64_t now = unix_milliseconds();
  if (next <= now) return kShortestPause;
  const Duration left = std::chrono::milliseconds(std::min<std::int64_t>(next - now, 60'000));
  return std::clamp<Duration>(left, kShortestPause, kLongestPause);
}

void Scheduler::run_due(TaskGroup<>& runs) {
  const std::int64_t now = unix_milliseconds();
  attempt([&] {
    auto due = jobs_.due(now);
    if (due.empty()) return;
    const auto behind = std::ranges::stable_partition(
        due, [&](const CronJob& job) { return !has_run_in_line(job); });
    jobs_.skip({behind.begin(), behind.end()}, now);
    due.erase(behind.begin(), behind.end());
    const auto beginning = std::make_shared<Beginning>();
    beginning->missing.set(due.size());
    attempt([&] {
      for (const CronJob& job : due) {
        runs.spawn([this, job, now, beginning] { run(job, now, *beginning); });
      }
      wait_any(beginning->missing.until(0), at(after(kLongestBeginning)));
      jobs_.note_begin(due, now);
    });
    beginning->noted.set(true);  // in any case, since they wait for it
  });
  attempt([&] {
    const auto due = automations_.due(now);
    if (due.empty()) return;
    std::vector<Task<AutomationRun>> starts;
    for (const StoredAutomation& automation : due) {
      starts.push_back(spawn([this, automation, now] { return run(automation, now); }));
    }
    std::vector<AutomationRun> begun;
    for (auto& start : starts) begun.push_back(start.join());
    automations_.record(begun, due);
  });
}

// Whether the last run of a job for a chat still waits there for its turn.
bool Scheduler::has_run_in_line(const CronJob& job) const {
  const auto* const target = job.target.as<SessionTarget>();
  const auto& last = job.state.active_turn_id;
  if (!target || !last) return false;
  const auto active = find_(target->session_id)->active_turn();
  if (!active || active == last) return false;
  const auto errand = errands_.errand_of(*active);  // which may have gone on in other turns
  return !errand || errand->id != *last;
}

std::filesystem::path Scheduler::lock_of(const std::string& run_id) const {
  return lock_.native() + ".runs/" + run_id;
}

// Says that the run's process is alive. Nothing when another one holds it.
std::optional<FileLock> Scheduler::hold(const std::string& run_id) const {
  std::filesystem::create_directories(lock_of(run_id).parent_path());
  return FileLock::try_acquire(lock_of(run_id));
}

// Runs that have begun in a process that is gone. If the session had no time for one yet, it goes
// on here.
void Scheduler::take_over(TaskGroup<>& runs) {
  for (const CronJob& job : jobs_.running()) {
    const std::string run_id = *job.state.active_turn_id;
    auto alone = hold(run_id);
    if (!alone) continue;
    // The run may just have ended.
    const auto still = jobs_.running();
    const auto now = std::ranges::find(still, job.id, &CronJob::id);
    if (now == still.end() || now->state.active_turn_id != run_id) continue;
    runs.spawn([this, job, run_id, alone = std::move(alone)] {
      const std::int64_t began = job.state.last_run_started_at_ms.value_or(unix_milliseconds());
      try {
        finish(job, run_id, began, run(job, run_id, [] {}));
      } catch (const Cancelled&) {
        const CancelShield shield;
        finish(job, run_id, began, {TurnResult::End::cancelled, {}});
        throw;
      }
    });
  }
}

// The agent's last words are of interest only when they say what went wrong.
TurnResult Scheduler::run(const CronJob& job, const std::string& run_id,
                          const std::function<void()>& begun) {
  try {
    auto [session, prompt] = address(
        {.run_id = run_id, .name = job.name, .text = job.payload.text, .target = job.target},
        sessions_, events_);
    // If a process has begun it that is dead by now, the run was cut short.
    if (has_begun(*find_(session, prompt.agent_type.value_or("")), prompt.turn_id)) {
      return {TurnResult::End::cancelled, {}};
    }
    return errands_.run(session, std::move(prompt), {.accepted = begun});
  } catch (const std::exception& failure) {
    return {TurnResult::End::failed, failure.what()};
  }
}

void Scheduler::finish(const CronJob& job, const std::string& run_id, std::int64_t began,
                       const TurnResult& result) {
  using enum CronJobRunStatus;
  const bool failed = result.end == TurnResult::End::failed;
  jobs_.finish(job, run_id, began,
               failed                                     ? error
               : result.end == TurnResult::End::completed ? ok
                                                          : cancelled,
               failed ? std::optional(result.text) : std::nullopt);
  std::error_code ignored;
  std::filesystem::remove(lock_of(run_id), ignored);  // nobody will ask for it any more
}

void Scheduler::run(const CronJob& job, std::int64_t now, Beginning& beginning) {
  const std::string run_id = run_id_of(job);
  std::optional<FileLock> alive;
  attempt([&] { alive = hold(run_id); });
  bool has_begun = false;
  const auto begin = [&] {
    if (std::exchange(has_begun, true)) return;
    beginning.missing.update([](std::size_t& count) { --count; });
  };
  try {
    const TurnResult result = run(job, run_id, begin);
    begin();
    wait_for(beginning.noted.until(true));
    finish(job, run_id, now, result);
  } catch (const Cancelled&) {
    const CancelShield shield;
    finish(job, run_id, now, {TurnResult::End::cancelled, {}});
    throw;
  }
}

AutomationRun Scheduler::run(const StoredAutomation& automation, std::int64_t now) {
  const std::string kind(trigger_kind(automation.input.trigger));
  // Who switches one on again whose time is over wants another run.
  const std::int64_t time = std::max(*automation.next_run_at_ms, automation.updated_at_ms);
  const std::string run_id = fill_in("{}-{}", automation.id, time);
  AutomationRun run{.automation_id = automation.id,
                    .dedupe_key = fill_in("{}:{}", kind, now),
                    .trigger_kind = kind,
                    .started_at_ms = now};
  const auto fail = [&](const std::string& fault) {
    run.status = AutomationRunStatus::failed;
    run.detail = run.detail ? *run.detail + "; " + fault : fault;
  };
  if (automation.input.item_id) {
    const auto fault =
        automations_.wake_item(automation, message_of(automation), kind + "-" + run_id);
    if (fault) fail("wake failed: " + *fault);
  }
  try {
    auto [session, prompt] = address({.run_id = "brask-automation-" + run_id,
                                      .name = automation.input.name,
                                      .text = automation.input.prompt,
                                      .target = automation.input.target},
                                     sessions_, events_);
    const bool begun = within(kLongestBeginning, [&] {
      // What waits in the queue is safe there, whoever has put it in.
      if (errands_.queue().has(prompt.turn_id)) return;
      const auto conversation = find_(session, prompt.agent_type.value_or(""));
      if (!has_begun(*conversation, prompt.turn_id)) errands_.leave(session, std::move(prompt));
    });
    if (!begun) fail("dispatch failed: the session doesn't answer");
  } catch (const std::exception& failure) {
    fail(std::string("dispatch failed: ") + failure.what());
  }
  run.finished_at_ms = unix_milliseconds();
  return run;
}

}  // namespace brask
