// parse_regex: reads a regular expression in the dialect of ripgrep's own engine. It has
// Unicode classes, set operations in brackets and the flags i, m, s, U, u and x, but no
// look-around and no back-references, so that every search takes linear time.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/failure.h"
#include "search/text/regex_tree.h"

namespace brask::search {

// Says what is wrong with a pattern, and where.
struct BadPattern : Failure {
  using Failure::Failure;
};

// What holds until the pattern itself says otherwise, as in "(?i)".
struct RegexFlags {
  bool ignore_case = false;           // i
  bool lines = false;                 // m: ^ and $ match at every line
  bool dot_matches_line_end = false;  // s
  bool swap_greed = false;            // U
  bool unicode = true;                // u
  bool free_spacing = false;          // x
};

// Throws BadPattern when these are so long together, as pasted text may be, that to prepare a
// search for them would take seconds, in which nothing can stop it.
void refuse_long_patterns(std::span<const std::string> patterns);

// Throws BadPattern.
RegexTree parse_regex(std::string_view pattern, RegexFlags flags = {});

// The same tree for a text without any special characters. Its case counts or doesn't.
RegexTree literal_tree(std::string_view text, bool ignore_case);

}  // namespace brask::search
