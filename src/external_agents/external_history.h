// How the ExternalSessions store turns. All is for whoever keeps others out of the session, and may
// throw Failure.
#pragma once

#include <optional>
#include <string>

#include "external_agents/external_sessions.h"

namespace brask {

// A turn that is stored, and may begin.
struct BegunTurn {
  DialogTurnData turn;
  bool has_place = true;  // else it is pending: it's not known yet what comes before it
  bool is_first = false;
  std::string previous = {};                // the id of the turn before
  std::optional<std::string> unheard = {};  // what the user has said before, and nobody has sent
  std::string notice = {};                  // beside the user's message, and for the agent
};

// Nothing when the turn has begun before. `runs` says whether that very turn is at work.
std::optional<BegunTurn> begin_turn(const ExternalParts& parts, const AgentSession& agent,
                                    const SessionScope& scope, const AgentPrompt& prompt,
                                    bool runs);
bool is_pending(const ExternalParts& parts, const SessionScope& scope,
                const std::string& session_id, const std::string& turn_id);
// Gives the turn its place behind all others, if it was pending.
void place_turn(const ExternalParts& parts, const SessionScope& scope, DialogTurnData& turn);
void end_turn(const ExternalParts& parts, const SessionScope& scope, DialogTurnData& turn);

// A dead process has left a turn pending: its agent has never got it. If it comes again, under its
// id, it is begun as if it were new.
void settle_pending(const ExternalParts& parts, const std::string& session_id,
                    const SessionScope& scope, const std::string& next_turn);

}  // namespace brask
