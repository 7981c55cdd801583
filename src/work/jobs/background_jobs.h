// BackgroundJobs: commands that agents start and don't wait for, such as builds. Each runs to its
// end, its output goes to a log, and its session is woken then.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/tools/shell_command.h"
#include "agent/workspace/shell.h"
#include "base/async/background_tasks.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/process/child.h"
#include "work/jobs/job_output.h"
#include "work/jobs/job_store.h"
#include "work/jobs/job_wake_up.h"

namespace brask {

struct NewJob {
  std::string session_id;
  std::string caller = {};  // the session whose agent starts it, if it is one of ours
  bool stays_here = false;  // as DaemonBackgroundJobView has it
  std::string workspace_path;
  std::string title;
  std::string command;  // as people read it
  PreparedCommand prepared;
  std::filesystem::path directory;
  std::optional<std::string> on_complete_prompt;
  bool wake_on_complete = true;
  std::string shell = "sh";  // as the agent calls it
  DetectedShell program = detect_shell();
};

// For any number of tasks. Each change of a job is told as "brask://bg-job-updated", at most twice
// a second while it writes. Everything throws Failure when it can't be done.
class BackgroundJobs {
 public:
  // All have to outlive it. The errands learn from it which jobs they wait for.
  BackgroundJobs(const std::filesystem::path& directory, SessionStore& sessions, Errands& errands,
                 const EventBus& events);
  ~BackgroundJobs() { close(); }

  // Returns when the command runs. It belongs to nobody: only its end, a cancel() and the end of
  // this process stop it, with all that it has started.
  DaemonBackgroundJobView start(const NewJob& job);

  // Brings the jobs of a project up to date whose folder was renamed, but for those that run in
  // other processes.
  void follow(const ProjectMove& move) const;

  // All jobs, those of other processes as well, in no order.
  std::vector<JobStore::Record> all() const;
  // A job with its last lines of output. This, cancel() and dismiss() give nothing when there is no
  // such job.
  std::optional<DaemonBackgroundJobDetail> read(const std::string& id, std::size_t lines) const;
  // Returns when the job has ended. One that is over stays as it is. The job's session is told,
  // unless that session's own agent has stopped it.
  std::optional<DaemonBackgroundJobView> cancel(const std::string& id,
                                                const std::string& by_agent_of = "");
  // The user doesn't want to see the job any more, nor its session to be woken. The command goes
  // on.
  std::optional<DaemonBackgroundJobView> dismiss(const std::string& id);

  // The session has read the end of its job, and needn't be told.
  void has_read(const DaemonBackgroundJobView& job) {
    wake_ups_.has_read(job);
    if (job.is_untold) note_told(job.id, [](const auto&) { return true; });
  }

  // Wakes the sessions whose jobs were cut off with an earlier process, and that wanted to go on
  // then. Each once.
  void catch_up();
  // Does so all the time, since other processes may end. Returns only when it is cancelled.
  void look_after_the_cut_off();
  // The user has stopped the session: no job wakes it any more, whichever daemon runs it. They run
  // on.
  void let_go(const std::string& session);
  // The same for the jobs of this daemon alone.
  void let_go_here(const std::string& session);
  // Has the other daemons do that for theirs. To be set before the start.
  void reach_others_with(std::function<void(const std::string& session)> let_go_elsewhere) {
    let_go_elsewhere_ = std::move(let_go_elsewhere);
  }
  // These turns of the session go, and their jobs end with them, whichever daemon runs them. It
  // hears nothing of that. Without turns all jobs of the session are meant.
  using Turns = std::set<std::string, std::less<>>;
  void end_turns(const std::string& session, const Turns& turns = {}) const;
  // The same for the jobs of this daemon alone.
  void end_turns_here(const std::string& session, const Turns& turns) const;
  bool has_turns(const std::string& session, const Turns& turns) const {
    return !jobs_of(session, turns).empty();
  }
  void reach_others_with(std::function<void(const std::string&, const Turns&)> end_elsewhere) {
    end_elsewhere_ = std::move(end_elsewhere);
  }
  // The session is gone, and so is all that there is of its jobs.
  void forget(const std::string& session) const;
  // Says what the session doesn't know yet of its jobs: which were cut off, and which had to leave
  // it alone. Empty when it knows all.
  std::string tell_news(const std::string& session);

  // How many jobs this process runs, and whether that is one of them.
  std::size_t running() const { return live_.lock()->size(); }
  bool runs(const std::string& id) const { return live_.lock()->contains(id); }

  // The jobs for whose end a session waits.
  std::vector<std::string> active_wake_jobs(const std::string& session) const {
    return wake_ups_.expected_by(session);
  }
  // The job for which the errand had waited when the user stopped it, as JobWakeUps knows it.
  std::optional<std::string> stopped_for(const std::string& errand) const {
    return wake_ups_.stopped_for(errand);
  }
  bool knows_session(const std::string& id) const { return wake_ups_.knows(id); }

  // Stops all jobs, and takes no more.
  void close();

 private:
  struct State {
    DaemonBackgroundJobView view;
    JobLines lines;
    bool stopped_by_user = false;
    std::optional<std::string> cut_off = {};  // why, if it is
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
  std::vector<LiveJob> jobs_of(const std::string& session, const Turns& turns) const;
  DaemonBackgroundJobView save(Live& job, bool may_be_lost = false) const;
  void run(const LiveJob& job, Child child, JobLog log);
  // Gives the end of the command; nothing when it was stopped.
  std::optional<ExitStatus> follow(Live& job, Child& child, JobLog& log) const;
  DaemonBackgroundJobView stop(const LiveJob& job, bool by_user) const;
  static void cut_off(const std::vector<LiveJob>& jobs, const char* why);
  void stop_all_of(const std::string& errand, bool is_unwanted) const;
  bool note_told(const std::string& id, const std::function<bool(const EndedJob&)>& tell);

  const JobStore store_;
  Errands& errands_;
  JobWakeUps wake_ups_;
  const EventBus events_;
  std::function<void(const std::string&)> let_go_elsewhere_ = [](const auto&) {};
  std::function<void(const std::string&, const Turns&)> end_elsewhere_ = [](auto&, auto&) {};
  Guarded<std::map<std::string, LiveJob>> live_;
  std::atomic<bool> closed_ = false;
  BackgroundTasks runs_;  // end before the rest goes
};

}  // namespace brask
