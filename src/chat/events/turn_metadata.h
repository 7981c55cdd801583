// TurnMetadata: what the application says about a turn when it starts one, and hears again when
// the turn begins.
#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"

namespace brask {

struct TurnMetadata {
  std::string user_input;
  std::optional<std::string> original_user_input;
  std::optional<std::string> workspace_path;
  std::optional<std::string> workspace_id;
  std::optional<std::string> remote_connection_id;
  std::optional<Json> user_message_metadata;
};

}  // namespace brask
