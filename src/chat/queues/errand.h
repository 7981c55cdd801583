// Errand: work that agents do while nobody looks. It goes by the id of its first turn, and all that
// its turns begin belongs to it: jobs, and the turns that these wake.
#pragma once

#include <string>

#include "chat/live/turn_terms.h"
#include "sessions/store/session_scope.h"

namespace brask {

struct Errand {
  std::string id;
  // For each of its turns.
  TurnTerms terms = {};
  SessionScope scope = {};
  // Somebody waits for its end, and knows what to do when this process dies: nobody else goes on.
  bool is_awaited = false;
};

}  // namespace brask
