// normalize_exec_command_input: models name the command of a shell call in two ways.
#pragma once

#include <string_view>

#include "base/json/json.h"

namespace brask {

// Turns "command" into "cmd", in the input of a shell call or of a deferred call of
// it. All other input stays as it is.
void normalize_exec_command_input(std::string_view tool_name, Json& input);

}  // namespace brask
