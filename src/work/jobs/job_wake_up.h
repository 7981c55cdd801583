// JobWakeUps: tells a session when a job has ended for which it waits. That begins a turn of the
// session, once for each job.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "base/async/guarded.h"
#include "base/rpc/event_bus.h"
#include "chat/queues/turn_queue.h"
#include "sessions/store/session_store.h"
#include "work/jobs/job_record.h"

namespace brask {

// A job that is over.
struct EndedJob {
  DaemonBackgroundJobView view;
  std::vector<std::string> last_lines;
  std::chrono::seconds length{};
  bool stopped_by_somebody = false;  // and not because the daemon ends or the session's work does
};

// For who has given work to sessions and wants to know when they are done with it.
struct JobListener {
  // No turn of the session goes on because of a job that has ended. `cancelled` is the job that was
  // stopped, if that is what the session has heard last.
  std::function<void(const std::string& session, const std::optional<std::string>& cancelled)>
      settled;
  // The job was stopped, and its session can't be told.
  std::function<void(const std::string& session, const std::string& job)> not_told;
};

// For any number of tasks. All have to outlive it.
class JobWakeUps {
 public:
  JobWakeUps(SessionStore& sessions, TurnQueue& queue, const EventBus& events)
      : sessions_(sessions), queue_(queue), events_(events) {}

  // Before any job ends; there is one listener.
  void listen(JobListener listener) { listener_ = std::move(listener); }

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

  // Returns when the session knows, or never will; with a listener when it's done with it.
  void tell(const EndedJob& job);

 private:
  // The session, workspace, directory, title, command and what is to be done then.
  using Key = std::tuple<std::string, std::string, std::string, std::string, std::string,
                         std::optional<std::string>>;
  struct Expected {
    std::map<Key, std::string> jobs;  // by what makes two jobs the same
    bool closed = false;
  };
  static Key key_of(const DaemonBackgroundJobView& job);
  bool claim(const DaemonBackgroundJobView& job);
  std::optional<SessionMetadata> find_session(const DaemonBackgroundJobView& job) const;
  bool deliver(const EndedJob& job);
  void wait_for_turn_end(EventBus::Receiver& events, const std::string& session) const;

  SessionStore& sessions_;
  TurnQueue& queue_;
  const EventBus events_;
  JobListener listener_;
  Guarded<Expected> expected_;
  Guarded<std::map<std::string, std::string>> cancelled_;  // the last job of each session, if told
};

// What the session's agent reads.
std::string build_wake_prompt(const EndedJob& job);
// What people see instead.
std::string build_wake_summary(const EndedJob& job);

}  // namespace brask
