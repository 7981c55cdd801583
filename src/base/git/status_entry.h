// take_status_entry: reading what `git status --porcelain -z` prints.
#pragma once

#include <string_view>

#include "base/text/lines.h"

namespace brask {

struct GitStatusEntry {
  std::string_view letters;  // for the index and the working tree, such as " M", or "??"
  std::string_view path;     // of a renamed file where it is now
};

// Takes the first entry from the output.
inline GitStatusEntry take_status_entry(std::string_view& output) {
  const std::string_view entry = take_until('\0', output);
  if (entry.size() < 4) return {};
  const std::string_view letters = entry.substr(0, 2);
  // Where the file was has an entry of its own.
  if (letters.find_first_of("RC") != letters.npos) take_until('\0', output);
  return {letters, entry.substr(3)};
}

}  // namespace brask
