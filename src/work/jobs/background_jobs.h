// BackgroundJobs: commands that agents start and don't wait for, such as builds. Each runs to its
// end, its output goes to a log, and its session is woken then.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/tools/shell_command.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/process/child.h"
#include "work/jobs/job_output.h"
#include "work/jobs/job_store.h"
#include "work/jobs/job_wake_up.h"

namespace brask {

struct NewJob {
  std::string session_id;
  std::string workspace_path;
  std::string title;
  std::string command;  // as people read it
  PreparedCommand prepared;
  std::filesystem::path directory;
  std::optional<std::string> on_complete_prompt;
  bool wake_on_complete = true;
  std::string shell = "sh";  // as the agent calls it
};

// For any number of tasks. Each change of a job is told as "brask://bg-job-updated", at most twice
// a second while it writes. Everything throws Failure when it can't be done.
class BackgroundJobs {
 public:
  BackgroundJobs(const std::filesystem::path& directory, SessionStore& sessions, TurnQueue& queue,
                 const EventBus& events)
      : store_(directory), wake_ups_(sessions, queue, events), events_(events) {}
  ~BackgroundJobs() { close(); }

  // Returns when the command runs. It belongs to nobody: only its end, a cancel() and the end of
  // this process stop it, with all that it has started.
  DaemonBackgroundJobView start(const NewJob& job);

  // Those of other processes as well, in no order.
  std::vector<JobStore::Record> all() const;
  // With its last lines. Nothing when there is no such job; this and the next two.
  std::optional<DaemonBackgroundJobDetail> read(const std::string& id, std::size_t lines) const;
  // Returns when it has ended. One that is over stays as it is.
  std::optional<DaemonBackgroundJobView> cancel(const std::string& id);
  // The user doesn't want to see it any more, nor its session to be woken. It goes on.
  std::optional<DaemonBackgroundJobView> dismiss(const std::string& id);

  // The session has read the end of its job, and needn't be told.
  void has_read(const DaemonBackgroundJobView& job) { wake_ups_.has_read(job); }

  // In this process.
  std::size_t running() const { return live_.lock()->size(); }

  // For who has given work to a session: the jobs for whose end it waits; and stopping these, which
  // doesn't wake it.
  std::vector<std::string> active_wake_jobs(const std::string& session) const;
  std::vector<std::string> cancel_session_jobs(const std::string& session);
  void listen(JobListener listener) { wake_ups_.listen(std::move(listener)); }

  // Stops all jobs, and takes no more.
  void close();

 private:
  struct State {
    DaemonBackgroundJobView view;
    JobLines lines;
    bool stopped_by_somebody = false;
  };
  struct Live {
    explicit Live(State state, FileLock log_lock)
        : state(std::move(state)), log_lock(std::move(log_lock)) {}

    Guarded<State> state;
    FairMutex saving;  // in the order of the changes
    Watched<bool> stop;
    Watched<bool> done;
    const Deadline started = Clock::now();
    std::optional<FileLock> log_lock;  // says that the job is alive; for its own task
  };
  using LiveJob = std::shared_ptr<Live>;

  LiveJob find_live(const std::string& id) const;
  DaemonBackgroundJobView save(Live& job, bool may_be_lost = false) const;
  void run(const LiveJob& job, Child child, JobLog log);
  // Gives the end of the command; nothing when it was stopped.
  std::optional<ExitStatus> follow(Live& job, Child& child, JobLog& log) const;
  DaemonBackgroundJobView stop(const LiveJob& job, bool by_somebody) const;

  const JobStore store_;
  JobWakeUps wake_ups_;
  const EventBus events_;
  Guarded<std::map<std::string, LiveJob>> live_;
  std::atomic<bool> closed_ = false;
  Guarded<TaskGroup<>> runs_;  // end before the rest goes
};

}  // namespace brask
