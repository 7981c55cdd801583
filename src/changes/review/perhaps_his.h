// Files that the user may have saved in another program while a command ran: he leaves no trace
// then. Whoever takes back what the command has done names them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "changes/review/turn_steps.h"

namespace brask {

// What has become of a file while a command ran, and when.
struct ChangeBeside {
  std::string path;
  std::uint64_t at_ms = 0;
  bool was_there = true;  // before that moment
};

// A hand saves a file or two at a time, and hardly at the very moment when a command begins or ends
// by itself. Programs write most of theirs just then, or many at once. But right before he stops
// one he may well have saved something. And one that is late may have written over what he had
// saved a moment before, which no time tells.
std::vector<std::string> perhaps_his(const std::vector<ChangeBeside>& changes,
                                     const std::vector<ToolSpan>& tools);

}  // namespace brask
