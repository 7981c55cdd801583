// Conversation: a session as queues and windows see it, whoever answers in it: our own engine, or
// the agent of another program.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "chat/live/turn_result.h"
#include "chat/live/user_input.h"
#include "chat/requests/permission_broker.h"
#include "sessions/events/session_event_journal.h"
#include "sessions/store/session_scope.h"

namespace brask {

// What a turn begins with. What isn't said is taken from the session.
struct ConversationPrompt {
  std::string turn_id;  // made up when blank
  UserInput input;
  std::optional<std::string> shown_text;  // in place of the text, to the user
  SessionScope scope = {};
  std::optional<std::string> agent_type = {};
  std::optional<std::string> model = {};
  std::optional<std::string> reasoning_preset = {};
  std::optional<Json> metadata = {};  // of the message
  // What the turn may do without asking. It belongs to this turn alone, and replaces only what
  // would ask: a session that may do no more than read stays so.
  std::optional<DaemonPermissionMode> permission = {};
  // Is set once when the turn is over, however it ended: also when it is dropped before it begins,
  // or with its session.
  std::shared_ptr<WatchedTurn> result = {};
};

// For any thread.
class Conversation {
 public:
  virtual ~Conversation() = default;

  // Returns when the turn is accepted, and will survive a crash. Throws Failure when it can't be
  // run, and MachineUnreachable when that may change.
  virtual void start(ConversationPrompt prompt) = 0;

  // Whether it has accepted that turn, also in a process that is gone.
  virtual bool has_taken(const std::string& turn_id) = 0;

  // Puts something into the running turn, for its next request to the model. Gives the id under
  // which the application hears of that; nothing when no turn takes it any more. Throws Failure
  // when it's meant for another machine than the turn is on.
  virtual std::optional<std::string> steer(UserInput input, const SessionScope& scope) = 0;

  // Stops that turn, if it hasn't ended yet.
  virtual void cancel(const std::string& turn_id) = 0;

  // The turn that runs or is about to.
  virtual std::optional<std::string> active_turn() const = 0;

  // What has happened lately.
  virtual std::shared_ptr<SessionEventJournal> events() = 0;
};

using FindConversation =
    std::function<std::shared_ptr<Conversation>(const std::string& session_id)>;

class LiveSessions;
class SessionStore;

// The sessions of our own engine. Those of others refuse to start. All have to outlive it.
FindConversation engine_conversations(LiveSessions& sessions, SessionStore& store,
                                      const EventBus& events);

}  // namespace brask
