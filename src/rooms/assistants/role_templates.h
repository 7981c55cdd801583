// What a user can tell a cloud assistant about its part in rooms.
#pragma once

#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

struct TavelPromptTemplateQuery {
  std::optional<std::string> role_preset;  // else all of them
  std::optional<std::string> endpoint_slug;
  std::optional<std::string> display_name;
  std::optional<std::string> workspace_hint;
  std::optional<std::string> branch_hint;

  static void fields(auto& f, auto& it) {
    f("rolePreset", it.role_preset);
    f("endpointSlug", it.endpoint_slug);
    f("displayName", it.display_name);
    f("workspaceHint", it.workspace_hint);
    f("branchHint", it.branch_hint);
  }
};

JsonArray build_tavel_prompt_templates(const TavelPromptTemplateQuery& query);

}  // namespace brask
