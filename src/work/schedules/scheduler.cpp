#include "work/schedules/scheduler.h"

#include <algorithm>
#include <limits>

#include "base/async/wait.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/time/wall_clock.h"
#include "sessions/store/turn_repair.h"
#include "work/workers/watched_errand.h"

namespace brask {

namespace {

constexpr auto kShortestPause = std::chrono::seconds(1);
// The clock on the wall may be set, and other processes may change what is due.
constexpr auto kLongestPause = std::chrono::seconds(5);
// How long a turn may take to begin. Other runs wait for that, here and in other processes.
constexpr auto kLongestBeginning = std::chrono::seconds(30);

// The others go on when a file can't be read or written. What is due stays so then.
void attempt(const auto& work) { brask::attempt("schedules", "", work); }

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

void Scheduler::run_due(TaskGroup<>& tasks) {
  const std::int64_t now = unix_milliseconds();
  attempt([&] {
    auto due = jobs_.due(now);
    const auto behind = std::ranges::stable_partition(
        due, [&](const CronJob& job) { return !is_in_line(job.state.active_turn_id, job.target); });
    jobs_.skip({behind.begin(), behind.end()}, now);
    due.erase(behind.begin(), behind.end());
    std::vector<Run> runs;
    for (const CronJob& job : due) runs.push_back(run_of(job, run_id_of(job), now));
    begin(tasks, std::move(runs), [&] { jobs_.note_begin(due, now); });
  });
  attempt([&] {
    const auto due = automations_.due(now);
    const auto running = automations_.running();
    std::vector<Run> runs;
    std::vector<AutomationRun> records;
    for (const StoredAutomation& automation : due) {
      const auto last = std::ranges::find(running, automation.id, &AutomationRun::automation_id);
      if (last != running.end() && is_in_line(last->turn_id, automation.input.target)) continue;
      const std::string kind(trigger_kind(automation.input.trigger));
      // Who switches one on again whose time is over wants another run. A clock that goes back
      // doesn't.
      const bool is_changed = automation.updated_at_ms != automation.last_run_at_ms;
      const std::int64_t time =
          std::max(*automation.next_run_at_ms, is_changed ? automation.updated_at_ms : 0);
      records.push_back({.automation_id = automation.id,
                         .dedupe_key = fill_in("{}:{}", kind, now),
                         .trigger_kind = kind,
                         .started_at_ms = now,
                         .turn_id = fill_in("brask-automation-{}-{}", automation.id, time)});
      runs.push_back(run_of(automation, records.back()));
    }
    begin(tasks, std::move(runs), [&] { automations_.note_begin(records, due); });
  });
}

// Whether the last run still waits: for its turn, for its machine or for the user. Then the next
// has to.
bool Scheduler::is_in_line(const std::optional<std::string>& run_id,
                           const CronJobTarget& target) const {
  if (!run_id) return false;
  if (errands_.queue().has_prompts_of(*run_id)) return true;
  const auto* const chat = target.as<SessionTarget>();
  if (errands_.question_in(chat ? chat->session_id : *run_id)) return true;
  if (!chat) return false;
  const auto active = find_(chat->session_id)->active_turn();
  if (!active || active == run_id) return false;
  const auto errand = errands_.errand_of(*active);  // which may have gone on in other turns
  return !errand || errand->id != *run_id;
}

std::filesystem::path Scheduler::lock_of(const std::string& run_id) const {
  return lock_.native() + ".runs/" + run_id;
}

// Says that the run's process is alive. Nothing when another one holds it.
std::optional<FileLock> Scheduler::hold(const std::string& run_id) const {
  std::filesystem::create_directories(lock_of(run_id).parent_path());
  return FileLock::try_acquire(lock_of(run_id));
}

Scheduler::Run Scheduler::run_of(const CronJob& job, const std::string& run_id,
                                 std::int64_t began) {
  const auto finish = [this, job, run_id, began](const TurnResult& result) {
    using enum CronJobRunStatus;
    jobs_.finish(job, run_id, began,
                 result.end == TurnResult::End::failed      ? error
                 : result.end == TurnResult::End::completed ? ok
                                                            : cancelled,
                 // The agent's last words are of interest only when they say what went wrong.
                 result.end == TurnResult::End::completed ? std::nullopt : filled(result.text));
  };
  const auto held_up = [this, id = job.id, run_id](const std::string& what) {
    jobs_.hold_up(id, run_id, what);
  };
  return {{.run_id = run_id, .name = job.name, .text = job.payload.text, .target = job.target},
          finish,
          held_up,
          [this, id = job.id] {
            const auto jobs = jobs_.list({});
            return std::ranges::find(jobs, id, &CronJob::id) != jobs.end();
          }};
}

Scheduler::Run Scheduler::run_of(const StoredAutomation& automation, const AutomationRun& run) {
  const bool has_item = automation.input.item_id.has_value();
  const std::string turn = run.turn_id.value();
  const std::string request = run.trigger_kind + "-" + turn;
  // Whoever takes over a run tells the item again: the first time counts.
  const bool is_told =
      has_item && !automations_.wake_item(automation, message_of(automation), request);
  const auto finish = [this, automation, run, turn, request, has_item,
                       is_told](const TurnResult& result) {
    AutomationRun ended = run;
    ended.finished_at_ms = unix_milliseconds();
    const auto fail = [&](const std::string& fault) {
      ended.status = AutomationRunStatus::failed;
      ended.detail = ended.detail ? *ended.detail + "; " + fault : fault;
    };
    const auto wake = [&](const std::string& message, const std::string& request) {
      const auto fault = automations_.wake_item(automation, message, request);
      if (fault) fail("wake failed: " + *fault);
    };
    if (has_item && !is_told) wake(message_of(automation), request);
    if (result.end != TurnResult::End::completed) {
      const std::string fault = filled(result.text).value_or("The turn was cancelled");
      fail(fault);
      if (has_item) {
        wake(fill_in("[Automation {}] Failed: {}", automation.id, fault), "failed-" + turn);
      }
    }
    std::vector<AutomationRun> all = {ended};
    attempt([&] { automations_.record(all); });
  };
  return {.prompt = {.run_id = turn,
                     .name = automation.input.name,
                     .text = automation.input.prompt,
                     .target = automation.input.target},
          .finish = finish,
          .is_wanted = [this, id = automation.id] {
            const auto all = automations_.list();
            return std::ranges::find(all, id, &StoredAutomation::id) != all.end();
          }};
}

// Begins runs together, and notes that when they would survive a crash.
void Scheduler::begin(TaskGroup<>& tasks, std::vector<Run> runs,
                      const std::function<void()>& note) {
  const auto beginning = std::make_shared<Beginning>();
  beginning->missing.set(runs.size());
  // In any case, since they wait for it.
  const std::shared_ptr<void> noted(nullptr, [&](void*) { beginning->noted.set(true); });
  attempt([&] {
    for (Run& run : runs) {
      tasks.spawn([this, run = std::move(run), beginning] {
        std::optional<FileLock> alive;
        attempt([&] { alive = hold(run.prompt.run_id); });
        bool has_begun = false;
        const auto begun = [&] {
          if (std::exchange(has_begun, true)) return;
          beginning->missing.update([](std::size_t& count) { --count; });
        };
        if (!alive) return begun();  // somebody else does it, or take_over() later
        const auto finish = [&](const TurnResult& result) {
          begun();
          wait_for(beginning->noted.until(true));
          run.finish(result);
        };
        carry_out({run.prompt, finish, run.held_up, run.is_wanted}, begun);
      });
    }
    wait_any(beginning->missing.until(0), at(after(kLongestBeginning)));
    note();
  });
}

// Runs that have begun in a process that is gone. If the session had no time for one yet, it goes
// on here.
void Scheduler::take_over(TaskGroup<>& tasks) {
  const auto go_on = [&](const std::string& run_id, const auto& find_run) {
    auto alone = hold(run_id);
    if (!alone) return;
    std::optional<Run> run = find_run();  // it may just have ended
    if (!run) return;
    tasks.spawn([this, run = *std::move(run), alone = std::move(alone)] { carry_out(run, [] {}); });
  };
  for (const CronJob& job : jobs_.running()) {
    const std::string run_id = *job.state.active_turn_id;
    go_on(run_id, [&]() -> std::optional<Run> {
      const auto still = jobs_.running();
      const auto now = std::ranges::find(still, job.id, &CronJob::id);
      if (now == still.end() || now->state.active_turn_id != run_id) return std::nullopt;
      return run_of(job, run_id, job.state.last_run_started_at_ms.value_or(unix_milliseconds()));
    });
  }
  for (const AutomationRun& run : automations_.running()) {
    go_on(run.turn_id.value_or(""), [&]() -> std::optional<Run> {
      const auto still = automations_.running();
      const auto all = automations_.list();
      const auto automation = std::ranges::find(all, run.automation_id, &StoredAutomation::id);
      if (automation == all.end() ||
          std::ranges::find(still, run.turn_id, &AutomationRun::turn_id) == still.end()) {
        return std::nullopt;
      }
      return run_of(*automation, run);
    });
  }
}

// Whoever dies meanwhile leaves the run to the next process.
void Scheduler::carry_out(const Run& run, const std::function<void()>& accepted) {
  const auto finish = [&](const TurnResult& result) {
    run.finish(result);
    std::error_code ignored;
    std::filesystem::remove(lock_of(run.prompt.run_id),
                            ignored);  // nobody will ask for it any more
  };
  try {
    finish(this->run(run, accepted));
  } catch (const Cancelled&) {
    const CancelShield shield;
    const auto* const chat = run.prompt.target.as<SessionTarget>();
    const auto conversation = find_(chat ? chat->session_id : run.prompt.run_id);
    if (has_begun(*conversation, run.prompt.run_id)) {
      finish({TurnResult::End::cancelled, "Brask was closed"});
    }
    throw;
  }
}

TurnResult Scheduler::run(const Run& run, const std::function<void()>& accepted) {
  try {
    auto [session, prompt] = address(run.prompt, sessions_, events_);
    if (has_begun(*find_(session, prompt.terms.agent_type.value_or("")), prompt.turn_id)) {
      // By a process that is dead by now.
      const auto receipt =
          read_turn_receipt(sessions_.engine_sessions().of(session), session, prompt.turn_id);
      if (!receipt) return {TurnResult::End::cancelled, "Brask has ended in the middle of it"};
      return {receipt->status == to_word(TerminalStatus::completed)   ? TurnResult::End::completed
              : receipt->status == to_word(TerminalStatus::cancelled) ? TurnResult::End::cancelled
                                                                      : TurnResult::End::failed,
              receipt->error.value_or("")};
    }
    ErrandWatcher watcher;
    watcher.accepted = accepted;
    watcher.held_up = run.held_up;
    watcher.may_go_on = run.is_wanted;
    prompt.terms.part_of = {prompt.turn_id};
    const auto result = run_watched(errands_, events_, session, std::move(prompt), watcher);
    if (result.end == TurnResult::End::cancelled) {
      attempt([&] { stop_parts_(run.prompt.run_id); });
    }
    return result;
  } catch (const std::exception& failure) {
    return {TurnResult::End::failed, failure.what()};
  }
}

}  // namespace brask
