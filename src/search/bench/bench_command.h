// The command that measures how fast a server searches, and compares it with ripgrep.
#pragma once

#include "search/commands/command_line.h"

namespace brask::search {

Command bench_command();

}  // namespace brask::search
