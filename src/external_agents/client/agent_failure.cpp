#include "external_agents/client/agent_failure.h"

#include <array>

#include "base/json/json.h"

namespace brask {

namespace {

constexpr std::array kPrefixes{"Service error: ",
                               "Tool error: ",
                               "Session error: ",
                               "Operation outcome is unknown: ",
                               "Validation error: ",
                               "Not found: ",
                               "Not implemented: ",
                               "Timeout: ",
                               "Configuration error: ",
                               "Deserialization error: ",
                               "Cancelled: "};
static_assert(kPrefixes.size() == static_cast<std::size_t>(AgentFault::cancelled) + 1);

}  // namespace

AgentFailure::AgentFailure(AgentFault fault, const std::string& message)
    : Failure(kPrefixes[static_cast<std::size_t>(fault)] + message),
      fault(fault),
      message(message) {}

AgentFailure protocol_failure(std::string_view what) {
  return {AgentFault::service, "ACP protocol error: " + std::string(what)};
}

AgentFailure protocol_failure(const JsonRpcError& error) {
  std::string text = error.what();
  if (text.empty()) text = std::to_string(error.code);
  if (error.data) text += ": " + write_json_pretty(*error.data);
  return protocol_failure(text);
}

}  // namespace brask
