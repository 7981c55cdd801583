// IgnoreList: rules in the syntax of .gitignore, of which the last that matches decides.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

#include "search/files/glob.h"

namespace brask::search {

class IgnoreList {
 public:
  // One line; an empty one and a comment add nothing. Gives the size of its glob. Throws BadGlob.
  std::size_t add(std::string_view line, bool ignore_case = false);

  // What the list says about a path, seen from where the list belongs: true for ignored, false
  // for a rule with `!`, nothing when no rule matches. It says nothing of what lies below:
  // who walks doesn't enter an ignored directory.
  std::optional<bool> ignores(std::string_view path, bool is_directory) const;

  std::size_t size() const { return rules_.size(); }

 private:
  struct Rule {
    Glob glob;
    bool ignores;
    bool only_directories;
    bool only_name;  // matched wherever the name is
  };
  std::vector<Rule> rules_;
};

}  // namespace brask::search
