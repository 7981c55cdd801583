// Conversation: a session as queues and windows see it, whoever answers in it: our own engine, or
// the agent of another program.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/rpc/event_bus.h"
#include "chat/live/session_summary.h"
#include "chat/live/turn_result.h"
#include "chat/live/turn_terms.h"
#include "chat/live/user_input.h"
#include "sessions/store/session_scope.h"

namespace brask {

// What a turn begins with.
struct ConversationPrompt {
  std::string turn_id;  // made up when blank
  UserInput input;
  std::optional<std::string> shown_text;  // in place of the text, to the user
  SessionScope scope = {};
  TurnTerms terms = {};
  std::optional<Json> metadata = {};  // of the message
  // Is set once when the turn is over, however it ended: also when it is dropped before it begins,
  // or with its session.
  std::shared_ptr<WatchedTurn> result = {};
};

// Another turn runs in the session, so this one can't begin yet.
struct ConversationBusy : Failure {
  using Failure::Failure;
};

// For any thread.
class Conversation {
 public:
  virtual ~Conversation() = default;

  // Returns when the turn is accepted, and will survive a crash. Throws Failure when it can't be
  // run, and MachineUnreachable or ConversationBusy when that may change.
  virtual void start(ConversationPrompt prompt) = 0;

  // Whether it has accepted that turn, also in a process that is gone.
  virtual bool has_taken(const std::string& turn_id) = 0;
  // When that process has died before the turn could begin, the session would go on with what was
  // said as soon as somebody speaks there. This hands it over instead, and has the session forget
  // it when `keep` says that it has it. Whether it has.
  virtual bool take_back(const std::string& /*turn_id*/,
                         const std::function<bool(UserInput)>& /*keep*/) {
    return false;
  }

  // Puts something into the running turn, for its next request to the model. Gives the id under
  // which the application hears of that; nothing when no turn takes it any more. Throws Failure
  // when it's meant for another machine than the turn is on.
  virtual std::optional<std::string> steer(UserInput input, const SessionScope& scope) = 0;

  // Stops that turn, if it hasn't ended yet.
  virtual DialogCancelStatus cancel(const std::string& turn_id) = 0;
  // Stops all that the session does or is about to do, and withdraws what it asks the user. Gives
  // the turn that was active.
  virtual std::optional<std::string> cancel_all() = 0;

  // The turn that runs or is about to.
  virtual std::optional<std::string> active_turn() const = 0;
  // Whether a turn runs, and doesn't wait for one of another process.
  virtual bool is_at_work() const { return active_turn().has_value(); }
  // Whether another process has a turn there, which one of this process would have to wait for.
  virtual bool is_busy_elsewhere() const { return false; }
  // Whether that turn runs or waits here.
  virtual bool has_turn(const std::string& turn_id) const { return active_turn() == turn_id; }

  // Whether what it has accepted under that id has to wait for another turn, also for one of
  // another process.
  virtual bool is_waiting(const std::string& id) const {
    const auto active = active_turn();
    return active && *active != id;
  }

  // Closes the session. Until the result is dropped no turn of it begins, also in other processes;
  // what comes for it meanwhile waits. Null, and nothing done, while it does anything.
  virtual std::shared_ptr<void> hold() = 0;

  // The user has changed what the session, or its active turn, may do without asking. The
  // DaemonPermissionBroker has it; an agent that doesn't ask there each time is told now.
  virtual void permissions_changed() {}

  // What the application was told of questions that are open, for windows that have missed it.
  // Those of the DaemonPermissionBroker and the UserQuestions aren't among them.
  virtual std::vector<HostEvent> open_questions() const { return {}; }
};

// Finds who answers in a session. Copies share what they know.
//
// A kind of agents joins with one function, before the daemon starts: `services.conversations.add`.
// It gets the id of a session and, when a turn is about to begin there, the agent type that this
// asks for: a session that doesn't exist yet goes by that. It gives the conversation if the session
// is one of its own, else nothing, and never throws.
//
// Besides, such a kind
//   names its sessions in LiveSessions::idle() when they have nothing left to do,
//   writes what it tells of turns into LiveSessions::journals(), for windows that open later,
//   tells the SessionTurns which run (add_liveness), and ends them when the SessionStore deletes
//   their session (add_closer).
class FindConversation {
 public:
  using Find = std::function<std::shared_ptr<Conversation>(const std::string& session_id,
                                                           const std::string& agent_type)>;

  using Knows = std::function<bool(const std::string& session_id)>;

  // `engine` answers wherever nobody else does. The sessions that it knows to be its own, others
  // aren't asked about: they may have to look on the disk.
  explicit FindConversation(
      Find engine, Knows knows = [](const std::string&) { return false; })
      : engine_(std::move(engine)), knows_(std::move(knows)) {}

  void add(Find kind) const { others_->push_back(std::move(kind)); }

  std::shared_ptr<Conversation> operator()(const std::string& session_id,
                                           const std::string& agent_type = "") const {
    if (knows_(session_id)) return engine_(session_id, agent_type);
    for (const Find& find : *others_) {
      if (auto conversation = find(session_id, agent_type)) return conversation;
    }
    return engine_(session_id, agent_type);
  }

 private:
  Find engine_;
  Knows knows_;
  std::shared_ptr<std::vector<Find>> others_ = std::make_shared<std::vector<Find>>();
};

class LiveSessions;
class SessionStore;

// The sessions of our own engine. Those of others refuse to start. All have to outlive it.
FindConversation engine_conversations(LiveSessions& sessions, SessionStore& store,
                                      const EventBus& events);

}  // namespace brask
