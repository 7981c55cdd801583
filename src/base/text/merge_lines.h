// merge_lines: what two people have made of one text, in one.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

struct MergedLines {
  std::string text;
  bool has_collisions = false;  // both have changed the same lines, and ours stay there
};

// Lines that only touch are apart, and of lines that both have added in one place theirs come
// first. Nothing for what is no text.
std::optional<MergedLines> merge_lines(std::string_view ours, std::string_view base,
                                       std::string_view theirs);

}  // namespace brask
