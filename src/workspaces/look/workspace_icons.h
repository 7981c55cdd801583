// The icon that the user has chosen for a workspace: a glyph on a colour, or a picture.
#pragma once

#include <filesystem>

#include "base/rpc/router.h"

namespace brask {

// Each workspace has a file of its own in the directory.
void add_workspace_icon_commands(Router& router, const std::filesystem::path& directory);

}  // namespace brask
