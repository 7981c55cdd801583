// Where the parts of a repository are, found without running git; and working trees that git has
// linked to the first one of their repository, such as a worker's.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct GitDirectories {
  std::filesystem::path top;
  std::filesystem::path own;     // what this working tree has for itself, such as its index
  std::filesystem::path shared;  // what all have, such as the settings

  // Whether it belongs to that repository, by its `shared`.
  bool is_of(const std::filesystem::path& repository) const;
  // Whether this is the first working tree, and none that was linked to it.
  bool is_first() const { return own.lexically_normal() == shared; }
  // Whether it has settings of its own (apart_tree.h).
  bool is_apart() const;

  // The one that is checked out there. Nothing when that is a commit alone.
  std::optional<std::string> branch() const;

  // The commands that wait there for somebody to go on with them or to take them back: "merge",
  // "cherry-pick" and "revert", each with the commit that it is about, "rebase" and "am".
  std::map<std::string_view, std::string> under_way() const;
};

// Where git finds the settings of that working tree, which may be set apart (apart_tree.h).
std::filesystem::path settings_directory(const std::filesystem::path& own);

// In the `shared` directory; a tree that is set apart has a folder there, and git takes that for
// the `shared` one.
inline constexpr const char* kApart = "brask-apart";
// What all working trees share, by what git calls the common directory of one.
std::filesystem::path shared_by_all(const std::filesystem::path& common);

// Of the working tree that an absolute directory is in; nothing outside of any, nor where ".git"
// leads to the repository of another one.
std::optional<GitDirectories> git_directories(const std::filesystem::path& directory);
// The same by any path, which may have links in it and needn't be there yet.
std::optional<GitDirectories> git_around(const std::filesystem::path& inside);
// The same whatever ".git" says there: anybody may have written that.
std::optional<GitDirectories> named_directories(const std::filesystem::path& directory);
// Whether they lead to a repository that has another working tree, or from one to the settings of
// another: so git would work for one folder in what the user has elsewhere.
bool is_of_another_tree(const GitDirectories& named);

// The same by any path of a directory that is there, and where one without a working tree counts as
// well, as to git: that is its own top.
std::optional<GitDirectories> nearest_repository(const std::filesystem::path& directory);

// The top of the first working tree: beside `shared`, or where "core.worktree" says, as in a
// submodule. Nothing in a repository without one.
std::optional<std::filesystem::path> first_tree(const std::filesystem::path& shared);

// In the `own` directory of a tree that we have made: where that is from which we have.
inline constexpr const char* kMadeFrom = "brask-made-from";

// The top of any other, by its `own` directory, or what another note of that form names there.
// Nothing where there is none.
std::optional<std::filesystem::path> linked_top(const std::filesystem::path& own,
                                                const char* note = "gitdir");

// The tops of all others that git has linked to a repository, by its `shared`.
std::vector<std::filesystem::path> linked_trees(const std::filesystem::path& shared);

struct LinkedTree {
  std::filesystem::path top;
  std::filesystem::path main;  // the top of the first one
};

// The linked tree that an absolute directory is in. Nothing in the first tree itself, and in a
// repository without one.
std::optional<LinkedTree> linked_tree_around(const std::filesystem::path& directory);

}  // namespace brask
