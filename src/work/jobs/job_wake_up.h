// JobWakeUps: tells a session when a job has ended for which it waits. That begins a turn of the
// session, once for each job.
#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/async/guarded.h"
#include "chat/queues/errands.h"
#include "sessions/store/session_store.h"
#include "work/jobs/job_record.h"

namespace brask {

// A job that is over.
struct EndedJob {
  DaemonBackgroundJobView view;
  std::vector<std::string> last_lines;
  std::chrono::seconds length{};
  bool stopped_by_user = false;  // and not because the daemon ends or the session's work does
};

// For any number of tasks. All have to outlive it.
class JobWakeUps {
 public:
  JobWakeUps(SessionStore& sessions, Errands& errands) : sessions_(sessions), errands_(errands) {}

  // The session is to hear of the end of this job. Of jobs that are the same to it, only the latest
  // counts.
  void expect(const DaemonBackgroundJobView& job);
  // The session needn't hear of that job's end any more.
  void forget(const std::string& job);
  // The session has read by itself how the job has ended.
  void has_read(const DaemonBackgroundJobView& job);
  // Nobody is told anything any more.
  void close();

  // Jobs that will still wake the session, or are just about to.
  std::vector<std::string> expected_by(const std::string& session) const;
  // Jobs that will wake their session for that errand, without those whose prompt waits in the
  // queue already.
  std::vector<std::string> expected_for(const std::string& errand) const;
  // The job for which the errand had waited when the user stopped it, unless it has begun another
  // one since.
  std::optional<std::string> stopped_for(const std::string& errand) const;

  // Leaves a prompt in the queue if the session is to know, and says whether it has.
  // TurnQueue::drain() starts that prompt.
  bool tell(const EndedJob& job);

  // The same for a job that was cut off with an earlier process.
  bool tell_late(const EndedJob& job) { return deliver(job, "cut-off-" + job.view.id); }

  // Whether there is a session of that id that could be told anything, also one that has no stored
  // record.
  bool knows(const std::string& session) const;

 private:
  // The session, errand, workspace, directory, title, command and what is to be done then.
  using Key = std::tuple<std::string, std::string, std::string, std::string, std::string,
                         std::string, std::optional<std::string>>;
  struct Expected {
    std::map<Key, std::string> jobs;  // by what makes two jobs the same
    bool closed = false;
  };
  static Key key_of(const DaemonBackgroundJobView& job);
  bool is_expected(const DaemonBackgroundJobView& job) const;
  std::optional<SessionScope> find_session(const std::string& session,
                                           const std::string& workspace_path) const;
  bool deliver(const EndedJob& job, const std::string& late_id = "");

  SessionStore& sessions_;
  Errands& errands_;
  Guarded<Expected> expected_;
  Guarded<std::map<std::string, std::string>> stopped_;  // the last job of each errand
};

// The prompt that tells the session's agent of the end.
std::string build_wake_prompt(const EndedJob& job);
// What people see in place of that prompt.
std::string build_wake_summary(const EndedJob& job);

}  // namespace brask
