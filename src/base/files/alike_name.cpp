#include "base/files/alike_name.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <system_error>

#include "base/text/composed.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

bool is_ascii(const std::string& text) {
  return std::ranges::all_of(text, [](char c) { return c >= 0; });
}

bool is_there(const fs::path& path) {
  std::error_code error;
  return fs::exists(fs::symlink_status(path, error));
}

// What makes names equal that are alike.
using Form = std::string (*)(std::string_view name);

// The name itself, unless one other is alike.
fs::path alike_in(const fs::path& directory, const fs::path& name, Form form) {
  const std::string wanted = form(name.native());
  fs::path found;
  std::error_code error;
  for (fs::directory_iterator at(directory.empty() ? "." : directory, error), end;
       !error && at != end; at.increment(error)) {
    const fs::path other = at->path().filename();
    if (is_ascii(other.native()) || form(other.native()) != wanted) continue;
    if (!found.empty()) return name;
    found = other;
  }
  return found.empty() ? name : found;
}

fs::path on_disk(const fs::path& path, Form form) {
  if (is_ascii(path.native()) || is_there(path)) return path;
  fs::path found;
  for (const fs::path& name : path) {
    const bool is_meant = is_ascii(name.native()) || is_there(found / name);
    found /= is_meant ? name : alike_in(found, name, form);
  }
  return found;
}

}  // namespace

fs::path named_on_disk(const fs::path& path) { return on_disk(path, composed); }

fs::path picked_on_disk(const fs::path& path) { return on_disk(path, shown_name); }

}  // namespace brask
