// What git's index has other than the current commit: it would be in the next one.
//
//   const Index index(top);                     // one look for all of it
//   if (index.of("notes") != "") …              // is staged
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// What "HEAD" names; nothing before the first commit. Throws std::system_error when there is no
// git.
std::optional<std::string> current_commit(const std::filesystem::path& directory);

// What git calls a tree without files.
std::string empty_tree(const std::filesystem::path& top);

// The working tree that a file is in, or was. Empty when there is none.
std::filesystem::path top_of(const std::filesystem::path& place);

// By paths from the top of a working tree, as "100644 {id}": empty where the index
// has what the current commit has.
using Staged = std::map<std::string, std::string, std::less<>>;

// The text of such an entry, by its id; and whether it has one, as files and links do.
std::string_view id_of(std::string_view entry);
bool has_text(std::string_view entry);

// Throws Failure.
struct Index {
  explicit Index(std::filesystem::path tree);

  static constexpr const char* kConflict = "conflict";  // where nobody has settled one

  std::string of(std::string_view path) const;

  std::filesystem::path top;
  std::string head;          // the current commit, or a tree without files before the first one
  Staged staged, committed;  // of the files that differ, and of those that were in conflict
  // The conflicts that nobody has settled, as git lists them; and those that somebody has, until
  // they are committed.
  std::map<std::string, std::vector<std::string>, std::less<>> open = {}, settled = {};
};

}  // namespace brask
