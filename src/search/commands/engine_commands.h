// The commands that work on the files of an index themselves, without a daemon.
#pragma once

#include "search/commands/command_line.h"

namespace brask::search {

Command engine_commands();

}  // namespace brask::search
