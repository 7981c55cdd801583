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
  // It isn't, any more.
  void forget(const std::string& job);
  // The session has read by itself how the job has ended.
  void has_read(const DaemonBackgroundJobView& job);
  // Nobody is told anything any more.
  void close();

  // Jobs that will still wake the session, or are just about to.
  std::vector<std::string> expected_by(const std::string& session) const;
  // Those of them that will wake it for that errand. What waits in the queue already isn't among
  // them.
  std::vector<std::string> expected_for(const std::string& errand) const;
  // The job for which the errand had waited when the user stopped it, unless it has begun another
  // one since.
  std::optional<std::string> stopped_for(const std::string& errand) const;

  // Leaves a prompt in the queue, if the session is to know. Whether it did. TurnQueue::drain()
  // starts it.
  bool tell(const EndedJob& job);

  // Whether there is such a session that could be told anything. Nobody need have stored a record
  // of it.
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
  bool deliver(const EndedJob& job);

  SessionStore& sessions_;
  Errands& errands_;
  Guarded<Expected> expected_;
  Guarded<std::map<std::string, std::string>> stopped_;  // the last job of each errand
};

// What the session's agent reads.
std::string build_wake_prompt(const EndedJob& job);
// What people see instead.
std::string build_wake_summary(const EndedJob& job);

}  // namespace brask
