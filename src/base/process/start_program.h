// The system's side of starting a program.
#pragma once

#include <sys/types.h>

#include <array>
#include <string>

#include "base/process/command.h"

namespace brask {

// Where the program is that a command names. Throws std::system_error when there is none.
std::string locate(const Command& command);

// Starts it as the leader of a new session and process group, and gives its id.
// `streams` are what it gets as standard input, output and errors; -1 stands for what
// Command says of those that aren't piped. Where it wants a terminal they are that.
// Throws std::system_error, also when the program turns out not to be one.
pid_t start_program(const Command& command, const std::array<int, 3>& streams);

}  // namespace brask
