// What tools have returned must make neither a history on disk nor what the application
// is sent of it grow without bound.
#pragma once

#include <vector>

#include "sessions/records/dialog_turn.h"

namespace brask {

// Cuts the middle out of long texts, so that no result takes more than 128 KiB on disk
// and all of a turn not much more than 2 MiB; the largest give way first. A result that
// was cut says so, and how large it was.
void cap_turn_tool_results(DialogTurnData& turn);

// Leaves of all results about half a million characters, the first ones first, and at
// most 16,384 of any text. What the model was told instead goes altogether.
void compact_tool_results_for_session_view(std::vector<DialogTurnData>& turns);

// The application may save a turn as it was shown: then the results are what they were.
void restore_shown_results(DialogTurnData& turn, const DialogTurnData& stored);

}  // namespace brask
