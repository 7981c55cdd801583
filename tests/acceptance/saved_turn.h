// saved_turn: what the application saves of a turn that it has shown.
#pragma once

#include <string>

#include "base/json/json.h"

namespace brask {

inline Json saved_turn(const Json& session, const std::string& id, int index,
                       const std::string& said) {
  return {{"sessionId", session},
          {"turnId", id},
          {"turnIndex", index},
          {"status", "completed"},
          {"userMessage", {{"id", "u" + id}, {"content", said}}},
          {"modelRounds", JsonArray()}};
}

}  // namespace brask
