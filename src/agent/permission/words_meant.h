// words_meant: what a shell makes of a word before it looks at anything else: "a{b,c}" stands for
// "ab" and "ac".
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "agent/permission/shell_line.h"

namespace brask {

// A sign in a word that is for the shell, since it stands in no quotes: "*", "?", "[", "~" and "{",
// and behind that also "}", "," and the first dot of "1..9".
struct OpenSign {
  char sign;
  std::size_t in_text, in_written;  // where it stands in the two texts of the word
};

// The words for which one with such signs stands, each with what these say of it. Mostly that is
// one word, and so it is where the shell opens no braces. Nothing when they are more than `most`.
std::optional<std::vector<ShellWord>> words_meant(const ShellWord& word,
                                                  std::span<const OpenSign> signs,
                                                  bool opens_braces, std::size_t most);

}  // namespace brask
