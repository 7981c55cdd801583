// AgentWork: what an agent is still at, whether or not a turn runs. An agent that has some
// isn't ended for want of words.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "external_agents/client/antigravity_helpers.h"

namespace brask {

// For any thread.
class AgentWork {
 public:
  explicit AgentWork(bool is_antigravity) : is_antigravity_(is_antigravity) {}

  // Sees an update of the agent's session, as it was sent.
  void see(const Json& update);
  bool any();
  // For when an agent has told its history: that is no work of now.
  void forget() { *state_.lock() = {}; }

 private:
  struct Call {
    Clock::time_point seen;
    std::optional<AntigravityHelpers::Step> step;
  };
  struct State {
    std::map<std::string, Call> calls;  // of tools, that have begun and not ended
    AntigravityHelpers helpers;
  };

  const bool is_antigravity_;
  Guarded<State> state_;
};

}  // namespace brask
