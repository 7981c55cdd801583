// Files that the user may have saved in another program while a command ran: he leaves no trace
// then. Whoever takes back what the command has done names them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "changes/undo/turn_steps.h"

namespace brask {

// What has become of a file while a command ran, and when.
struct ChangeBeside {
  std::string path;
  std::uint64_t at_ms = 0;  // 0 if it may have been before the command
};

// A hand saves a file or two at a time, so what was written alone comes first. Of long rows of
// files that were written one right after the other, as formatters do, there are only the folders
// at the top. What one of these `tools` has written right when it began is its own.
std::vector<std::string> perhaps_his(std::vector<ChangeBeside> changes,
                                     const std::vector<ToolSpan>& tools);

}  // namespace brask
