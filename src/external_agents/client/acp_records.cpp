/*
 * Holds the JSON code for the protocol's records, and reads the news that an agent sends of a
 * session. read_session_update() looks at the kind before it parses the rest: an unknown kind is
 * dropped silently, while a known one that doesn't fit is logged as well. The caller gets nothing
 * in both cases.
 */
#include "external_agents/client/acp_records.h"

#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"

// These lines have the compiler produce the code here, where record_code.h is included.
template struct brask::RecordCode<brask::acp::InitializeRequest>;
template struct brask::RecordCode<brask::acp::InitializeResponse>;
template struct brask::RecordCode<brask::acp::OpenRequest>;
template struct brask::RecordCode<brask::acp::OpenResponse>;
template struct brask::RecordCode<brask::acp::SessionRequest>;
template struct brask::RecordCode<brask::acp::SetModelRequest>;
template struct brask::RecordCode<brask::acp::SetConfigOptionRequest>;
template struct brask::RecordCode<brask::acp::SetConfigOptionResponse>;
template struct brask::RecordCode<brask::acp::ListSessionsRequest>;
template struct brask::RecordCode<brask::acp::ListSessionsResponse>;
template struct brask::RecordCode<brask::acp::PromptRequest>;
template struct brask::RecordCode<brask::acp::PromptResponse>;
template struct brask::RecordCode<brask::acp::SteeringResponse>;
template struct brask::RecordCode<brask::acp::SessionUpdate>;
template struct brask::RecordCode<brask::acp::PermissionRequest>;
template struct brask::RecordCode<brask::acp::PermissionResponse>;
// What the application is shown of them as it is.
template struct brask::RecordCode<brask::acp::ContentBlock>;
template struct brask::RecordCode<brask::acp::ToolContent>;
template struct brask::RecordCode<brask::acp::ToolLocation>;
template struct brask::RecordCode<brask::acp::ToolCallUpdate>;
template struct brask::RecordCode<brask::acp::PermissionOption>;
template struct brask::RecordCode<brask::acp::PlanEntry>;
template struct brask::RecordCode<brask::acp::Cost>;

namespace brask::acp {

namespace {

// The pointer is never followed; its type alone brings in the list of kinds. One that is added to
// the variant is therefore known here without a change.
template <class... Kinds>
bool is_known(std::string_view kind, const std::variant<Kinds...>*) {
  return ((kind == Kinds::tag) || ...);
}

}  // namespace

std::optional<SessionUpdate> read_session_update(const Json& params) {
  const auto kind = params["update"]["sessionUpdate"].text();
  // News without any kind isn't dropped here but goes on to the parser, and if that refuses it,
  // the log shows the kind as ''.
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
