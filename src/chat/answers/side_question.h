// A question beside a chat: the model answers with what it knows of the conversation, which doesn't
// go on for that.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "agent/turn/kernel_ports.h"
#include "models/engine_settings.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

struct SideQuestion {
  std::filesystem::path history;      // of the conversation; it may be missing
  std::vector<DialogTurnData> turns;  // the conversation where there is no history
  std::string session_id;             // of the answer
  std::string turn_id;
  std::string text;
  std::vector<Json> images;
  EngineSettings config;
};

// Tells the answer as a turn of its own. There are no tools, so nothing needs a permission. Fails
// in the events only; Cancelled passes, after the turn's end.
void answer_side_question(const SideQuestion& question, EventSinkPort& events);

}  // namespace brask
