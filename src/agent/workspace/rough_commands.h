// All commands in any line of a shell, for finding what the user has forbidden.
//
// This takes a line for what it most likely means: read_command_line() gives what it means for
// sure, or nothing.
#pragma once

#include <string_view>
#include <vector>

#include "agent/workspace/command_words.h"

namespace brask {

struct RoughCommand {
  SimpleCommand command;   // without what only starts it, such as "sudo" and "X=1"
  bool gets_more = false;  // words that stand nowhere in the line, as "xargs" and "find" give some
  bool runs_for_all = true;  // a "cd" holds for the commands behind it
};

// Also those in loops, in "$(…)", in scripts for "sh -c" and behind "find … -exec".
std::vector<RoughCommand> rough_commands(std::string_view line);

}  // namespace brask
