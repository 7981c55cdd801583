/*
 * Judges names and paths by their text alone, without a look at the disk; a whole path may have
 * colons and backslashes that a single name may not.
 */
#include "changes/checkpoints/portable_path.h"

#include "base/text/ascii.h"
#include "base/text/device_name.h"
#include "base/text/utf8.h"

namespace brask {

bool is_portable_name(std::string_view name) {
  return !name.empty() && name.find_first_of("/\\:") == name.npos && !name.ends_with(' ') &&
         !name.ends_with('.') && !has_control_character(name) && !is_device_name(name);
}

bool is_inner_path(std::string_view path) {
  const std::string_view first = path.substr(0, path.find('/'));
  if (equal_ignoring_case(first, ".git") || has_control_character(path)) return false;
  for (;;) {
    const std::size_t end = path.find('/');
    const std::string_view name = path.substr(0, end);
    // An empty name comes from an empty path or a stray slash: "a/" leaves "" after "a".
    if (name.empty() || name == "." || name == "..") return false;
    if (end == path.npos) return true;
    path.remove_prefix(end + 1);
  }
}

}  // namespace brask
