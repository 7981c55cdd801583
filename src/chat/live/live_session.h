// LiveSession: an agent session that is open, with the turns that wait for it.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "agent/turn/kernel_session.h"
#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "chat/events/event_bridge.h"
#include "chat/live/session_summary.h"
#include "chat/live/turn_result.h"
#include "chat/live/user_input.h"

namespace brask {

class SessionModels;

// Its turns run one after the other, in a task that lasts as long as there are any. For any
// thread. Dropping it stops the running turn and waits for its end.
class LiveSession {
 public:
  struct Turn {
    TurnInput input;  // with an id
    TurnMetadata metadata;
    // What the session is to be from this turn on.
    AgentMode mode;
    EngineSettings config;
    std::shared_ptr<WatchedTurn> result = {};  // for who waits for its end, if anybody does
    std::shared_ptr<void> belongings = {};     // go when it's over, or is dropped
  };

  // `idle` is called when nothing is left to do, on the task that has done it.
  LiveSession(std::unique_ptr<KernelSession> kernel, std::shared_ptr<DaemonEventBridge> bridge,
              std::function<void()> idle);
  ~LiveSession() { end(); }

  // Returns as soon as what the user says is on disk. Throws Failure when it can't be.
  void submit(Turn turn);
  // Has the older part of the conversation summed up, as a turn of that id. Returns at once:
  // false when that turn has done so already. Throws Failure while the session does anything
  // else.
  bool compact(const std::string& turn_id, CompactionConfig settings, const SessionModels& models);

  // What else the user says, for the running turn. It's on disk when this returns, and stays there
  // until the history has it. Gives its id, or nothing when no turn takes it any more.
  std::optional<std::string> steer(UserInput input);

  // Lets `work` have the session itself between two turns. False, and nothing done, while the
  // session does anything.
  bool while_idle(const std::function<void(KernelSession&)>& work);

  // The user has chosen that mode. The running turn keeps its own, but if the new one only reads,
  // neither the turn nor who helps there writes any more.
  void keep_to(const AgentMode& mode);

  // The turn that runs or, if there is none, waits first.
  std::optional<std::string> active_turn() const { return active_turn(*state_.lock()); }
  bool owns_turn(const std::string& turn_id) const;
  // Whether it runs turns, also between two of them. The active one may still wait for one of
  // another process.
  bool is_at_work() const;
  // Whether what it has accepted under that id had to wait for another turn.
  bool is_waiting(const std::string& id) const;

  DialogCancelStatus cancel_turn(const std::string& turn_id);
  // Stops the running turn, and all that wait.
  void cancel();
  // For good: nothing of the session runs any more when this returns. What waited for its turn
  // is kept for whoever opens the session next.
  void end();

  // Whether it could be closed and nobody would notice.
  bool is_idle() const { return !active_turn(); }

  // As it was after the last turn.
  KernelSessionSummary summary() const { return *summary_.lock(); }

 private:
  struct Waiting {
    std::string turn_id;
    std::function<TurnOutcome(KernelSession&)> run;
    std::shared_ptr<TurnReport> report = {};
    bool is_stopped = false;  // when it was about to begin
  };
  struct State {
    std::deque<Waiting> waiting;
    std::optional<std::string> running;
    CancelToken running_token;
    std::uint64_t ended_before = 0;  // turns, when that one was about to begin
    std::string behind_others;       // the latest turn that had to wait for one of another process
    std::uint64_t modes_chosen = 0;  // how often keep_to() was called
    bool working = false;
    Task<> worker;
  };

  bool runs_turn(const State& state) const;
  std::optional<std::string> active_turn(const State& state) const;
  bool is_busy(const State& state) const { return !state.waiting.empty() || runs_turn(state); }
  void note_state(const KernelSession& kernel);
  void tell_dropped(const std::deque<Waiting>& dropped) const;
  void enqueue(State& state, Waiting next, Task<>& finished);
  void work();
  void run(const Waiting& next, const CancelToken& token);

  const std::filesystem::path directory_;
  const std::shared_ptr<DualInputQueue> queue_;
  AcceptedInputs& accepted_;
  const std::shared_ptr<LateLimit> late_limit_;
  FairGuarded<std::unique_ptr<KernelSession>> kernel_;  // used by the worker, or between its turns
  const std::shared_ptr<DaemonEventBridge> bridge_;
  const std::function<void()> idle_;
  Guarded<KernelSessionSummary> summary_;
  Guarded<std::set<std::string>> compactions_;  // turns that have ended in one
  Guarded<State> state_;
};

}  // namespace brask
