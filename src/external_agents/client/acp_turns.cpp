#include "external_agents/client/acp_turns.h"

#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"

template struct brask::RecordCode<brask::acp::PromptRequest>;
template struct brask::RecordCode<brask::acp::PromptResponse>;
template struct brask::RecordCode<brask::acp::SessionUpdate>;
template struct brask::RecordCode<brask::acp::PlanEntry>;

namespace brask::acp {

namespace {

template <class... Kinds>
bool is_known(std::string_view kind, const std::variant<Kinds...>*) {
  return ((kind == Kinds::tag) || ...);
}

}  // namespace

PromptResponse read_prompt_response(const Json& answer) {
  try {
    return from_json<PromptResponse>(answer);
  } catch (const JsonError& error) {
    if (!answer.find("usage")) throw;
    Json rest = answer;
    rest.object()->erase("usage");
    auto response = from_json<PromptResponse>(rest);
    log_warning("acp", fill_in("What an agent says of its tokens can't be read, and is passed "
                               "over: {}",
                               error.what()));
    return response;
  }
}

std::optional<SessionUpdate> read_session_update(const Json& params) {
  const auto kind = params["update"]["sessionUpdate"].text();
  if (kind && !is_known(*kind, static_cast<const Update::variant*>(nullptr))) return std::nullopt;
  try {
    return from_json<SessionUpdate>(params);
  } catch (const JsonError& error) {
    log_warning("acp",
                fill_in("An agent's news of the kind '{}' can't be read, and is passed over: {}",
                        kind.value_or(""), error.what()));
    return std::nullopt;
  }
}

}  // namespace brask::acp
