// cap_turn_tool_results: what tools have returned must not make a history grow without
// bound.
#pragma once

#include "sessions/records/dialog_turn.h"

namespace brask {

// Cuts the middle out of long texts, so that no result takes more than 128 KiB on disk
// and all of a turn not much more than 2 MiB; the largest give way first. A result that
// was cut says so, and how large it was.
void cap_turn_tool_results(DialogTurnData& turn);

}  // namespace brask
