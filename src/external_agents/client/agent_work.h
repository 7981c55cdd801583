// AgentWork: what an agent is still at, whether or not a turn runs. An agent that has some
// isn't ended for want of words.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "external_agents/client/acp_tools.h"
#include "external_agents/client/antigravity_helpers.h"

namespace brask {

// For any thread.
class AgentWork {
 public:
  explicit AgentWork(bool is_antigravity) : is_antigravity_(is_antigravity) {}

  // Sees an update of the agent's session, as it was sent. Throws Failure when nobody can keep all
  // that is told of open calls.
  void see(const Json& update);
  bool any();
  // What the agent has told of a call that hasn't ended; of any other no more than its id. When it
  // asks whether the tool may run, it needn't say that again.
  acp::ToolCallUpdate told(const std::string& call) const;
  // For when an agent has told its history: that is no work of now.
  void forget() { *state_.lock() = {}; }

 private:
  struct Call {
    Clock::time_point seen;
    std::optional<AntigravityHelpers::Step> step;
    Json told = JsonObject();
    std::size_t size = 0;  // of that, in memory
  };
  struct State {
    std::map<std::string, Call> calls;  // of tools, that have begun and not ended
    std::size_t size = 0;               // of all that was told of them
    AntigravityHelpers helpers;
  };

  const bool is_antigravity_;
  Guarded<State> state_;
};

}  // namespace brask
