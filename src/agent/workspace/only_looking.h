// only_let_look: for what runs on this machine though nobody was asked about it.
#pragma once

#include <filesystem>
#include <string_view>

#include "base/process/command.h"

namespace brask {

// Puts a command into a Cage, if this system has them: it sees neither the user's keys nor what he
// hides at home outside of the workspace. Git finds his settings there, but for the logins in them.
// Its environment is for the caller to choose; all of it has to stand in the command.
void only_let_look(Command& command, const std::filesystem::path& workspace);

// Whether what a failed command has said may come of the Cage. Most programs only pass on what the
// system says, in the language of their environment.
bool tells_of_refusal(std::string_view output, const Environment& environment);

}  // namespace brask
