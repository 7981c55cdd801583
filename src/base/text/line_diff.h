// line_diff: what changed between two texts, line by line, as the application shows it and
// counts it. Line ends make no difference.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

namespace brask {

struct LineDiffOptions {
  bool ignore_white_space = false;  // in lines, not between them
  std::size_t context = 3;          // how many unchanged lines are shown around a change
};

struct DiffLine {
  enum class Kind : char { context, removed, added };

  Kind kind;
  std::string_view text;
  // From 1. Where a line isn't in one of the texts, it has no number there.
  std::optional<std::size_t> old_number;
  std::optional<std::size_t> new_number;
};

// Changes that stand close together. A side of which it shows no line starts at 0.
struct DiffHunk {
  std::size_t old_start = 0;
  std::size_t old_lines = 0;
  std::size_t new_start = 0;
  std::size_t new_lines = 0;
  std::vector<DiffLine> lines;
};

struct LineDiff {
  std::vector<DiffHunk> hunks;
  std::size_t additions = 0;
  std::size_t deletions = 0;

  // The line to show first: that of the first change, in the new text where it is there.
  std::optional<std::size_t> anchor() const;
};

// The lines are parts of the two texts. As many lines as possible stay, unless thousands have
// changed: then all between the first change and the last count as new.
LineDiff line_diff(std::string_view before, std::string_view after, LineDiffOptions options = {});

// What line_diff finds in these texts, only counted: of tables with millions of lines that takes a
// fraction of its time and memory.
struct LineCounts {
  std::size_t hunks = 0;
  std::size_t additions = 0;
  std::size_t deletions = 0;
};
LineCounts count_changed_lines(std::string_view before, std::string_view after);

}  // namespace brask
