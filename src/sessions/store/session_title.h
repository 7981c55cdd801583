// Titles of sessions, made from what the user wrote first.
#pragma once

#include <optional>
#include <string>

#include "sessions/records/dialog_turn.h"

namespace brask {

// The first line of what the user wrote, or "[Image]" when there is nothing but
// pictures. Nothing for any other turn.
std::optional<std::string> title_from(const DialogTurnData& turn);

}  // namespace brask
