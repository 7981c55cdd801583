// LocalDispatchJobs: jobs that the user has given this machine. Each is a session whose turns
// nobody has to wait for; the job's log says what becomes of them.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "chat/live/live_sessions.h"
#include "chat/queues/errands.h"
#include "remote/dispatch/dispatch_job_store.h"
#include "sessions/place/work_place.h"
#include "sessions/store/session_store.h"

namespace brask {

// For any number of tasks. Everything throws Failure.
class LocalDispatchJobs {
 public:
  // All have to outlive it.
  LocalDispatchJobs(DispatchJobStore& jobs, SessionStore& sessions, LiveSessions& chats,
                    Errands& errands, const EventBus& events)
      : jobs_(jobs), sessions_(sessions), chats_(chats), errands_(errands), events_(events) {}
  ~LocalDispatchJobs() { close(); }

  // Those that a process has left unfinished that is gone have failed. Looks for them behind the
  // caller's back.
  void recover();
  // Stops those that run.
  void close();

  Json submit(const DispatchSubmitRequest& request);
  // A request for another machine, with the directory here that has the project. Throws Failure
  // when that is elsewhere.
  DispatchSubmitRequest with_source(DispatchSubmitRequest request) const;
  // Whether it's this process that runs the job.
  bool runs(const std::string& job_id) const;
  // With the events from `cursor` on: as many as the caller has seen.
  Json status(const DispatchJob& job, std::uint64_t cursor) const;
  std::uint64_t count_turns(const DispatchJob& job) const;
  // The files where the job works.
  std::shared_ptr<WorkspacePort> workspace_of(const DispatchJob& job) const;
  // Throws Failure when another process runs the job.
  Json cancel(const DispatchJob& job);
  // To a permission that the job waits for.
  Json answer(const DispatchJob& job, const std::string& request_id, const std::string& reply,
              const std::optional<std::string>& feedback);
  // Says something to the agent, at once if it's at work.
  Json append(const DispatchJob& job, const std::string& message_id, const UserInput& message);

  struct NextTurn {
    std::string id;
    std::string prompt;
    // What the job has from now on.
    std::optional<std::string> model;
    std::optional<std::string> reasoning_preset;  // "auto" for none
    std::optional<std::string> approval_policy;
  };
  Json continue_job(const DispatchJob& job, const NextTurn& turn);

 private:
  struct Run {
    std::string job_id;
    Task<> task;
  };
  struct Turn {
    std::string id;
    std::shared_ptr<Watched<bool>> is_said;  // the session has it, or never will
  };

  // Where a new job is to work. Throws Failure when its session belongs to another project.
  WorkPlace place_of(const DispatchJob& job) const;
  // With the job locked.
  void begin_turn(const std::string& job_id, const std::string& turn_id, UserInput input);
  void start(const DispatchJob& job, const std::string& turn_id, UserInput input, FileLock running);
  void tell(const std::string& job_id, const std::string& state,
            const std::optional<std::string>& message = {});

  // What was said to the job before goes first.
  void run(const DispatchJob& job, ConversationPrompt prompt, const Turn& before, const Turn& turn);
  // Unless the user has cancelled the job meanwhile, or begun another turn.
  void tell_of_turn(const std::string& job_id, const std::string& turn_id, const std::string& state,
                    const std::optional<std::string>& message = {});

  DispatchJobStore& jobs_;
  SessionStore& sessions_;
  LiveSessions& chats_;
  Errands& errands_;
  const EventBus events_;
  KeyedMutex<std::string> changing_;  // the state of a job, and which turn decides on it
  Guarded<std::map<std::string, Turn>> latest_turns_;  // by job, until it ends
  Guarded<std::list<Run>> runs_;
  Task<> recovering_;
};

}  // namespace brask
