// "shell.exec": one program, and never a shell.
#pragma once

#include "sparks/host_calls/host_call.h"

namespace brask {

Json call_shell(const HostCaller& caller, const HostPolicy& policy, std::string_view operation,
                const Json& params);

// Ends the calls of the Spark in that directory, and of its drafts, whichever window has them. What
// earlier ones have left running stays: that may be the user's browser or editor.
void end_shell_calls(const std::filesystem::path& spark);

// What a program has written, as Sparks read it.
std::string program_text(const std::string& output, bool is_cut);

}  // namespace brask
