// Scheduler: runs cron jobs and automations when their time has come. What was missed while nobody
// was there runs once.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/files/file_lock.h"
#include "base/files/role.h"
#include "chat/queues/errands.h"
#include "sessions/store/session_store.h"
#include "work/schedules/automations.h"
#include "work/schedules/cron_jobs.h"
#include "work/schedules/scheduled_prompt.h"

namespace brask {

// Of several processes with the same files one does so. When it dies another goes on with what it
// has left due: a run goes by its time, so that each session knows whether it has had it already.
class Scheduler {
 public:
  // `lock` is a file for nobody else. All references have to outlive it.
  Scheduler(std::filesystem::path lock, CronJobs& jobs, Automations& automations,
            FindConversation find, Errands& errands, SessionStore& sessions, const EventBus& events)
      : lock_(std::move(lock)),
        jobs_(jobs),
        automations_(automations),
        find_(std::move(find)),
        errands_(errands),
        sessions_(sessions),
        events_(events),
        role_(lock_) {}

  // Ends what a run has begun that was stopped. May throw Failure.
  using StopParts = std::function<void(const std::string& run_id)>;
  // Before it starts.
  void connect_parts(StopParts stop) { stop_parts_ = std::move(stop); }

  void start() {
    role_.start([this] { keep_time(); });
  }
  // Stops all runs. Whose turn has begun counts as cancelled; the others go on with the next
  // process.
  void stop() { role_.stop(); }

 private:
  // One run of a cron job or of an automation.
  struct Run {
    ScheduledPrompt prompt;
    std::function<void(const TurnResult& result)> finish;  // notes how it has ended
    // Notes what it waits for, and nothing when it goes on.
    std::function<void(const std::string& what)> held_up = [](const auto&) {};
    // Whether what it belongs to hasn't been deleted.
    std::function<bool()> is_wanted = [] { return true; };
  };
  // What runs have to know of each other that begin together.
  struct Beginning {
    Watched<std::size_t> missing;  // those that have yet to begin
    Watched<bool> noted;
  };

  void keep_time();
  void run_due(TaskGroup<>& runs);
  void begin(TaskGroup<>& tasks, std::vector<Run> runs, const std::function<void()>& note);
  void take_over(TaskGroup<>& runs);
  void carry_out(const Run& run, const std::function<void()>& accepted);
  TurnResult run(const Run& run, const std::function<void()>& accepted);
  bool is_in_line(const std::optional<std::string>& run_id, const CronJobTarget& target) const;
  Run run_of(const CronJob& job, const std::string& run_id, std::int64_t began);
  Run run_of(const StoredAutomation& automation, const AutomationRun& run);
  std::filesystem::path lock_of(const std::string& run_id) const;
  std::optional<FileLock> hold(const std::string& run_id) const;
  Duration until_next() const;

  const std::filesystem::path lock_;
  CronJobs& jobs_;
  Automations& automations_;
  const FindConversation find_;
  Errands& errands_;
  SessionStore& sessions_;
  const EventBus events_;
  StopParts stop_parts_ = [](const auto&) {};
  Role role_;
};

}  // namespace brask
