// What a user can tell a cloud assistant about its part in rooms.
#pragma once

#include "base/json/json.h"

namespace brask {

// Of the role that "rolePreset" names, else of all. The other members are names and places that
// stand in the texts.
JsonArray build_tavel_prompt_templates(const Json& query);

}  // namespace brask
