// AgentFailure: why something with the agent of another program couldn't be done. The kind stands
// before the message in the text for the user, and decides what he is told about it. What the agent
// itself has said comes first.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/rpc/json_rpc.h"

namespace brask {

enum class AgentFault {
  service,
  tool,
  session,
  unknown_outcome,  // a turn may go on somewhere, or has done its work all the same
  validation,
  not_found,
  not_implemented,
  timeout,
  configuration,
  deserialization,
  cancelled
};

class AgentFailure : public Failure {
 public:
  AgentFailure(AgentFault fault, const std::string& message);
  // With the agent's own words before all that.
  AgentFailure(AgentFault fault, const std::string& message, const std::string& own_words);

  const AgentFault fault;
  const std::string message;  // without the kind
};

// What the agent has answered instead of a result.
AgentFailure protocol_failure(const JsonRpcError& error);
AgentFailure protocol_failure(std::string_view what);

}  // namespace brask
