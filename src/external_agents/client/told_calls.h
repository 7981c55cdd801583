// ToldCalls: what an agent has told of its tools in a turn. When it asks whether one may run, it
// needn't say that again.
#pragma once

#include <cstddef>
#include <deque>
#include <string>

#include "base/async/guarded.h"
#include "external_agents/client/acp_tools.h"

namespace brask {

// For any thread.
class ToldCalls {
 public:
  // Sees an update of the agent's session, as it was sent. Beyond what one may keep, the oldest
  // calls are forgotten.
  void see(const Json& update);

  // Adds to a request what was told of its call; that stands for a request that says nothing of the
  // call but its id. Agents use ids again, so once it was answered only such a request means the
  // same call. The calls have to outlive the request.
  void complete(acp::PermissionRequest& request) const;
  void note_answer(const std::string& id);

  // For when a turn begins, since some agents tell no ends.
  void forget() { calls_.lock()->clear(); }

 private:
  struct Call {
    std::string id;
    Json members;
    std::size_t size = 0;  // in memory
    bool was_answered = false;
  };
  acp::ToolCallUpdate find(const std::string& id, bool also_answered) const;

  Guarded<std::deque<Call>> calls_;  // the oldest first
};

}  // namespace brask
