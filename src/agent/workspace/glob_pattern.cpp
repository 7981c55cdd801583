#include "agent/workspace/glob_pattern.h"

#include <algorithm>
#include <array>

#include "base/text/letters.h"
#include "base/text/trim.h"

namespace brask {

std::optional<std::string> validate_glob_pattern(std::string_view pattern) {
  pattern = trim(pattern);
  const bool has_drive = pattern.size() > 1 && is_letter(pattern[0]) && pattern[1] == ':';
  if (!pattern.starts_with('/') && !pattern.starts_with('\\') && !has_drive) return std::nullopt;
  return "Glob `pattern` must be relative. Put the directory in `path` and use a relative "
         "`pattern` such as `**/*.rs`.";
}

WorkspaceError glob_denied() {
  return {WorkspaceError::Kind::invalid_path,
          "Glob `path` must stay within the authorized workspace"};
}

bool skip_search_dir(std::string_view name) {
  constexpr std::array<std::string_view, 5> kSkipped = {".git", ".svn", ".hg", "node_modules",
                                                        "target"};
  return std::ranges::count(kSkipped, name) > 0;
}

}  // namespace brask
