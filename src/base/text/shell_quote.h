// Texts in the command line of a POSIX shell.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// A text as one word. Always in single quotes, in which nothing means anything but the quote
// itself.
inline std::string shell_quote(std::string_view text) {
  std::string quoted = "'";
  for (const char c : text) quoted.append(c == '\'' ? "'\\''" : std::string(1, c));
  return quoted + "'";
}

// A line that runs in the directory, an absolute one. It isn't enough to start the shell there: the
// files that many shells read first may take it elsewhere. What they have made of "cd" may print
// something.
inline std::string line_in(std::string_view directory, std::string_view line) {
  return "cd " + shell_quote(directory) + " >/dev/null || exit; " + std::string(line);
}

}  // namespace brask
