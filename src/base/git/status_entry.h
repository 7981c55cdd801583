// status_entries: reading what `git status --porcelain -z` prints.
#pragma once

#include <string_view>
#include <vector>

#include "base/text/lines.h"

namespace brask {

// Lives as long as the output.
struct GitStatusEntry {
  std::string_view letters;  // for the index and the working tree, such as " M", or "??"
  std::string_view path;     // of a renamed file where it is now
};

inline std::vector<GitStatusEntry> status_entries(std::string_view output) {
  std::vector<GitStatusEntry> entries;
  while (!output.empty()) {
    const std::string_view entry = take_until('\0', output);
    if (entry.size() < 4) continue;
    entries.push_back({entry.substr(0, 2), entry.substr(3)});
    // Where the file was has an entry of its own.
    if (entries.back().letters.find_first_of("RC") != entry.npos) take_until('\0', output);
  }
  return entries;
}

}  // namespace brask
