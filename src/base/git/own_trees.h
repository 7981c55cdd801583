// Which linked working trees this program has made. In a repository anybody may have written what
// looks like one, so it says that itself: by a mark that only those with its key can make.
#pragma once

#include <filesystem>
#include <optional>

#include "base/git/linked_tree.h"

namespace brask {

// Where the key is, for nobody else. To be called once, while the process has one thread only. The
// first daemon makes it. A process without one knows the trees that it has made itself.
void keep_own_trees(const std::filesystem::path& directory, bool makes_key = true);

// Throws Failure where the tree isn't linked as git does it.
void note_own_tree(const GitDirectories& tree);
// Nobody believes, repairs or fills what a repository has for any other one.
bool is_own_tree(const GitDirectories& tree);
// Notes one that an earlier version has made, by its top, when our own data name it. Does nothing
// unless this process has made the key. Never fails.
void adopt_own_tree(const std::filesystem::path& top);

// On record for as long as it lives: git is making a working tree at that path.
class TreeInTheMaking {
 public:
  explicit TreeInTheMaking(const std::filesystem::path& top);
  TreeInTheMaking(const TreeInTheMaking&) = delete;
  TreeInTheMaking& operator=(const TreeInTheMaking&) = delete;
  ~TreeInTheMaking();

 private:
  std::filesystem::path record_;
};
// The record of one whose maker was stopped. It is to be removed with the tree.
std::optional<std::filesystem::path> record_of_unfinished(const std::filesystem::path& top);

// Somebody else's program is about to work in that directory, and may change settings there while
// others read them: they are never believed again, nor are those below. A process that has no place
// for notes believes none. Both take paths without links.
void distrust_settings(const std::filesystem::path& place);
bool are_settings_trusted(const std::filesystem::path& place);

}  // namespace brask
