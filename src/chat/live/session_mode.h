// SessionModes: the mode in which the agent of each session works.
//
// The user's choice is stored with the session, and so is what a turn asks for: it holds until
// another one is asked for, in whatever window.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "agent/modes/agent_modes.h"
#include "base/async/guarded.h"
#include "chat/live/turn_terms.h"
#include "sessions/store/session_store.h"

namespace brask {

// For any task.
class SessionModes {
 public:
  // `store` has to outlive it.
  explicit SessionModes(SessionStore& store) : store_(store) {}

  // The mode of the session's next turn: the one that the turn asks for, if any. Throws UnknownMode
  // when there is none of that name. For a mode of the session that is gone by now, the standard
  // one stands in, with no tool that the user had ruled out there, until another one is asked for.
  AgentMode for_turn(const std::string& session_id, const SessionScope& scope,
                     const std::optional<SessionMetadata>& session, const TurnTerms& wish,
                     const EngineSettings& config);

  // The user's choice for a session that works in that directory: gives what that mode is anywhere.
  // Throws UnknownMode, and changes nothing then.
  AgentMode choose(const std::string& session_id, const SessionScope& scope,
                   const std::string& mode, const WorkingDirectory& workdir,
                   const EventBus& events);

  // Lets turns go on in a mode where nobody has chosen any.
  void propose(const std::string& session_id, const std::string& mode) {
    known_.lock()->try_emplace(session_id, Known{mode});
  }

  void forget(const std::string& session_id) { known_.lock()->erase(session_id); }

 private:
  struct Known {
    std::string mode;
    std::optional<std::string> stored = {};  // in the session's record, if there was one
  };

  // Gives what the session's record has from now on.
  std::optional<std::string> store(const std::string& session_id, const SessionScope& scope,
                                   const std::optional<SessionMetadata>& session,
                                   const AgentMode& mode, const EngineSettings& config);

  SessionStore& store_;
  Guarded<std::map<std::string, Known>> known_;  // what was last in use, by session
};

}  // namespace brask
