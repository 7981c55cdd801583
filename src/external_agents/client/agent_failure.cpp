/*
 * Puts together the texts of failures, with the kind as a prefix in front of the message. Errors
 * that an agent sends as JSON-RPC become service failures, in which its own words, if it gave any,
 * stand first and the technical part follows in brackets.
 */
#include "external_agents/client/agent_failure.h"

#include <array>

#include "base/json/json.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// The value of AgentFault is the index into this list, so both must keep the same order. The
// assertion below only compares the counts, and relies on cancelled being the last kind.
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
constexpr const char* kProtocolError = "ACP protocol error: ";
static_assert(kPrefixes.size() == static_cast<std::size_t>(AgentFault::cancelled) + 1);

}  // namespace

AgentFailure::AgentFailure(AgentFault fault, const std::string& message)
    : Failure(kPrefixes[static_cast<std::size_t>(fault)] + message),
      fault(fault),
      message(message) {}

AgentFailure::AgentFailure(AgentFault fault, const std::string& message,
                           const std::string& own_words)
    : Failure(own_words + " (" + kPrefixes[static_cast<std::size_t>(fault)] + message + ")"),
      fault(fault),
      message(own_words + " (" + message + ")") {}

AgentFailure protocol_failure(std::string_view what) {
  return {AgentFault::service, kProtocolError + std::string(what)};
}

AgentFailure protocol_failure(const JsonRpcError& error) {
  const std::string said = error.what();
  const Json data = error.data.value_or(Json());
  const std::string name = said.empty() ? std::to_string(error.code) : said;
  // The first text that isn't blank wins: data itself, then its message, then its details.
  // "Internal error" with {"details":"No licence"} becomes "No licence (Service error: ACP
  // protocol error: Internal error)". Without such text, all of data is appended as JSON.
  for (const Json* words : {&data, &data["message"], &data["details"]}) {
    const std::string_view own = trim(words->text().value_or(""));
    if (!own.empty()) return {AgentFault::service, kProtocolError + name, std::string(own)};
  }
  return protocol_failure(data.is_null() ? name : name + ": " + write_json_pretty(data));
}

}  // namespace brask
