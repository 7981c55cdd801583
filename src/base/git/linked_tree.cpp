#include "base/git/linked_tree.h"

#include <string>
#include <system_error>

#include "base/files/read_file.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What git writes there is one path, and only the end of its line doesn't belong to it.
std::optional<std::string> path_in(const fs::path& file) {
  constexpr std::size_t kLargest = 64 * 1024;
  const auto text = readable_file(file, kLargest);
  return text ? std::optional(text->substr(0, text->find_last_not_of("\r\n") + 1)) : std::nullopt;
}

}  // namespace

std::optional<GitDirectories> git_directories(const fs::path& directory) {
  constexpr std::string_view kNamed = "gitdir: ";
  fs::path top = directory;
  std::error_code error;
  while (!fs::exists(top / ".git", error)) {
    if (!top.has_relative_path()) return std::nullopt;
    top = top.parent_path();
  }
  fs::path own = top / ".git";
  if (fs::is_directory(own, error)) return GitDirectories{top, own, own};
  const auto link = path_in(own);
  if (!link || !link->starts_with(kNamed)) return std::nullopt;
  own = top / link->substr(kNamed.size());
  const std::string shared = (own / path_in(own / "commondir").value_or("")).lexically_normal();
  return GitDirectories{top, own, directory_without_slashes(shared)};
}

std::optional<LinkedTree> linked_tree_around(const fs::path& directory) {
  const auto found = git_directories(directory);
  const bool is_linked =
      found && found->shared.filename() == ".git" && found->shared != found->top / ".git";
  if (!is_linked) return std::nullopt;
  return LinkedTree{found->top, found->shared.parent_path()};
}

}  // namespace brask
