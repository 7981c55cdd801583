// What searches for files refuse, and where they don't look.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "agent/workspace_port.h"

namespace brask {

// Why a pattern can't be searched for, as a text for the model: it has to be relative.
std::optional<std::string> validate_glob_pattern(std::string_view pattern);

// What a search outside of the workspace fails with.
WorkspaceError glob_denied();

// Directories that no search enters: ".git", ".svn", ".hg", "node_modules" and "target".
bool skip_search_dir(std::string_view name);

}  // namespace brask
