// Whether an agent works in a working tree of its own, where it's in nobody's way.
#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// The branch of the linked working tree that the workspace of a request is in; nothing when its
// HEAD is detached. Throws Failure, which says why it is none.
std::optional<std::string> isolated_branch(const Json& request, const WorkspaceStore& workspaces);

}  // namespace brask
