#include "base/git/linked_tree.h"

#include <string>
#include <system_error>

#include "base/files/read_file.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What git writes there is one path.
std::optional<std::string> path_in(const fs::path& file) {
  constexpr std::size_t kLargest = 64 * 1024;
  try {
    const auto text = read_file(file, kLargest);
    return text ? std::optional(std::string(trim(*text))) : std::nullopt;
  } catch (const std::system_error&) {
    return std::nullopt;
  }
}

}  // namespace

std::optional<LinkedTree> linked_tree_around(const fs::path& directory) {
  constexpr std::string_view kNamed = "gitdir: ";
  fs::path top = directory;
  std::error_code error;
  while (!fs::exists(top / ".git", error)) {
    if (!top.has_relative_path()) return std::nullopt;
    top = top.parent_path();
  }
  const auto link = path_in(top / ".git");
  if (!link || !link->starts_with(kNamed)) return std::nullopt;
  const fs::path own = top / link->substr(kNamed.size());
  const auto common = path_in(own / "commondir");
  if (!common) return std::nullopt;
  const std::string written = (own / *common).lexically_normal();
  const fs::path shared = directory_without_slashes(written);
  if (shared.filename() != ".git") return std::nullopt;
  return LinkedTree{top, shared.parent_path()};
}

}  // namespace brask
