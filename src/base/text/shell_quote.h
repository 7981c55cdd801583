// shell_quote: a text as one word of a POSIX shell's command line.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Always in single quotes, in which nothing means anything but the quote itself.
inline std::string shell_quote(std::string_view text) {
  std::string quoted = "'";
  for (const char c : text) quoted.append(c == '\'' ? "'\\''" : std::string(1, c));
  return quoted + "'";
}

}  // namespace brask
