// Globs: `*`, `?`, `[a-z]`, `**` for whole directories, `{a,b}`, and `\` before a character
// that stands for itself.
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

enum class GlobDialect {
  search,  // `*` and `?` also match "/"
  ignore,  // the rules of ignore files: `*` and `?` don't, and braces mean nothing
};

// The regular expression, in the syntax of RE2, that matches whole paths as the glob does.
// Throws WorkspaceError when the glob is broken.
std::string glob_to_regex(std::string_view glob, GlobDialect dialect);

}  // namespace brask
