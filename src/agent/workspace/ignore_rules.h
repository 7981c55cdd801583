// IgnoreRules: what the ignore files of a directory, and of all those above it, say about
// the names in it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace brask {

struct IgnoreFile;

// Of two files that say something, the one nearer to the name wins. ".ignore" files hold
// everywhere, and before all others. In a git repository ".gitignore", "info/exclude" and
// the user's own ignore file hold, in this order.
//
// Directories are absolute, without links and without a slash at the end ("" for the root of
// the file system), and names have the path of one of them before them. Copies are cheap.
class IgnoreRules {
 public:
  // For a directory below the one that these rules are for; `directory` is its path.
  IgnoreRules enter(const std::string& directory) const;

  // Of all the directories above the one where a search begins.
  static IgnoreRules around(const std::string& directory);

  bool ignores(const std::string& path, bool is_directory) const;

 private:
  using Files = std::shared_ptr<const IgnoreFile>;  // the nearest, with those behind it

  Files everywhere_;
  Files git_;
  bool in_repository_ = false;
};

}  // namespace brask
