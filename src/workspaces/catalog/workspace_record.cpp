/*
 * Derives from a workspace record's stored fields whether it is remote, an assistant of another
 * program or the chief, and instantiates the record's JSON code.
 */
#include "workspaces/catalog/workspace_record.h"

#include <algorithm>

#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/trim.h"

template struct brask::RecordCode<brask::WorkspaceInfoDto>;

namespace brask {

bool is_remote_workspace(const std::optional<std::string>& id) {
  return id && trim(*id).starts_with("remote-ws-");
}

bool WorkspaceInfoDto::is_chief() const {
  const auto names_it = [](std::string_view text) {
    return equal_ignoring_case(text, "brask-chief");
  };
  return is_assistant() &&
         (std::ranges::any_of(tags, names_it) || names_it(assistant_id.value_or("")));
}

std::optional<std::string> WorkspaceInfoDto::external_agent() const {
  const auto harness = filled(harness_type);
  // A blank or missing harness counts as our own engine, as do "builtin" and "brask" in any case.
  if (!is_assistant() || !harness || equal_ignoring_case(*harness, "builtin") ||
      equal_ignoring_case(*harness, "brask")) {
    return std::nullopt;
  }
  return harness;
}

bool WorkspaceInfoDto::has_remote_identity() const {
  if (workspace_kind == "remote" || workspace_type == "remoteProject") return true;
  // One sign is enough: the kind, the type, an id under one of these four spellings, or a
  // connectionId that isn't null among the members without a field of their own.
  for (const auto& place : {metadata, identity}) {
    if (first_text(place.value_or(Json()), {"connectionId", "connection_id", "remoteConnectionId",
                                            "remote_connection_id"})) {
      return true;
    }
  }
  const Json* connection = others.find("connectionId");
  return connection && !connection->is_null();
}

}  // namespace brask
