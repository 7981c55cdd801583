// merge_lines: what two people have made of one text, in one. `git merge-file` does the same also
// for texts that differ in thousands of places; this one needs no git.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// Nothing where both have changed the same lines, or lines side by side, and for what is no text.
std::optional<std::string> merge_lines(std::string_view ours, std::string_view base,
                                       std::string_view theirs);

// What a merge gives where each has changed one part only, and a line stands between these. Takes
// no longer than a look at the texts. Nothing in all other cases.
std::optional<std::string> merge_apart(std::string_view ours, std::string_view base,
                                       std::string_view theirs);

}  // namespace brask
