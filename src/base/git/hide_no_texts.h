// For reviews: has git show how texts have changed also where a ".gitattributes" says that they are
// none. Whoever has made the changes may have written that.
#pragma once

#include <string_view>

namespace brask {

// Lines for a POSIX shell, before those that run git. Only "info/attributes" goes before that file,
// so git is given the same repository with another one, in which the user's own lines stay true.
inline constexpr std::string_view kHideNoTexts = R"sh(
hide_nothing() {
  repository=$(git rev-parse --git-common-dir 2>/dev/null) &&
    repository=$(cd "$repository" && pwd) && view=$(mktemp -d) || return
  trap 'rm -rf "$view"' EXIT
  mkdir "$view/info"
  { echo '* !diff'; cat "$repository/info/attributes" 2>/dev/null; } >"$view/info/attributes"
  for part in "$repository"/* "$repository"/info/*; do
    place=$view${part#"$repository"}
    [ -e "$place" ] || ln -s "$part" "$place"
  done
  GIT_COMMON_DIR=$view
  export GIT_COMMON_DIR
}
hide_nothing
)sh";

// What an alias of these lines and "git diff" is called.
inline constexpr const char* kWholeDiff = "whole-diff";

}  // namespace brask
