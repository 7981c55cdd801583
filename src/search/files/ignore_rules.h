// IgnoreRules: what the ignore files of a directory, and of all those above it, say about
// the names in it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace brask::search {

struct IgnoreFile;

// Of two files that say something, the one nearer to the name wins. ".ignore" files hold
// everywhere, and before all others. In a git repository ".gitignore", "info/exclude" and
// the user's own ignore file hold, in this order.
//
// Directories are absolute, without links and without a slash at the end ("" for the root of
// the file system), and names have the path of one of them before them. Copies are cheap.
class IgnoreRules {
 public:
  // Of all the directories above the one where a search begins.
  static IgnoreRules around(const std::string& directory);

  // Which of these names a directory has; who doesn't know says true.
  struct Present {
    bool git, gitignore, ignore;
  };

  // For a directory below the one that these rules are for.
  IgnoreRules enter(const std::string& directory, Present present) const;

  // True for ignored, false for a name that a rule with `!` brings back, even if it is hidden,
  // and nothing when no rule is about it.
  std::optional<bool> ignores(std::string_view path, bool is_directory) const;
  // The same for git, which doesn't know ".ignore" files.
  std::optional<bool> git_ignores(std::string_view path, bool is_directory) const;

 private:
  using Files = std::shared_ptr<const IgnoreFile>;  // the nearest, with those behind it

  static std::optional<bool> ask(const Files& files, std::string_view path, bool is_directory);

  Files everywhere_;
  Files git_;
  bool in_repository_ = false;
};

}  // namespace brask::search
