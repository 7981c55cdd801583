/*
 * Turns an agent's JSON-RPC error into the exception that callers get: the AgentFailure as it is
 * or, when its message is classed as auth, an AiFailure that also names the ways to sign in.
 */
#include "external_agents/sessions/refusal.h"

#include "base/text/filled.h"
#include "external_agents/client/agent_failure.h"
#include "models/ai_error.h"

namespace brask {

void throw_refusal(const JsonRpcError& error, const std::string& client_id,
                   const std::vector<acp::AuthMethod>& sign_ins) {
  const AgentFailure failure = protocol_failure(error);
  if (classify_ai_error(failure.message) != ErrorCategory::auth) throw failure;
  std::string text = error.what();
  if (const auto more = error.data ? error.data->text() : std::nullopt) text.append(": ") += *more;
  // Two ways A and B give "message. A, or: B"; comparing addresses finds the first.
  for (const acp::AuthMethod& way : sign_ins) {
    text += &way == &sign_ins.front() ? ". " : ", or: ";
    text += filled(way.description).value_or(way.name);
  }
  throw AiFailure(text, AiProviderError{.message = text,
                                        .category = ErrorCategory::auth,
                                        .provider = "acp:" + client_id}
                            .detail());
}

}  // namespace brask
