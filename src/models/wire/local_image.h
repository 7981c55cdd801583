// Images that a conversation only names by their paths.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

// Puts the images themselves into a message of the Messages format. In the place of what
// can't be sent stands a remark that tells the model why.
void load_local_images(Json& message, const EngineSettings& config);

}  // namespace brask
