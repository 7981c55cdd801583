// run_exec_command: a shell command in a workspace of this machine.
#pragma once

#include <filesystem>

#include "agent/workspace_port.h"
#include "base/process/command.h"

namespace brask {

// Runs it to its end, its time limit (at least a second, at most a day), 256 MiB of output or
// the cancelling of this task. The last three end the command with all that it started, and
// are told in the result; what a command leaves running when it ends by itself may stay. Of what
// that still writes, no more than about 256 MiB are kept as long as this program runs. A cancelled
// command tidies up behind the caller's back: await_end_of_command() (running_commands.h) waits.
//
// Makes the directories that are missing. The file with the output stays, for its owner
// alone; without a path it is a new one among the temporary files, which stays only when the
// result has a part of the output and names it. Throws WorkspaceError when a file or the shell
// can't be had.
ExecResult run_exec_command(const std::filesystem::path& root, const ExecRequest& request);

// The same for a program that brings such a command to its place, and ends it there when it's
// killed itself.
ExecResult run_exec_command_with(Command program, const ExecRequest& request);

}  // namespace brask
