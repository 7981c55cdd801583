// ask_model: one question to a model, without tools and without a conversation around it.
#pragma once

#include <string>
#include <string_view>

#include "models/engine_config.h"

namespace brask {

// The text of the answer, trimmed; empty when there is none. `purpose` names the request for the
// service. Throws ModelError.
std::string ask_model(CorvaleConfig config, std::string_view instructions,
                      std::string_view question, std::string_view purpose);

}  // namespace brask
