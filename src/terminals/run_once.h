// Command lines that run to their end, instead of being typed into a terminal.
#pragma once

#include "terminals/terminals.h"

namespace brask {

// In the shell, directory and environment of a terminal, which then shows the command and its
// output too; or in a shell of its own. Throws Failure when it can't be run; taking too long is
// an answer.
Json run_once(const ExecuteCommandRequest& request, const Terminals& terminals);

}  // namespace brask
