// ask_model: one question to a model, without tools and without a conversation around it.
#pragma once

#include <string>
#include <string_view>

namespace brask {

struct EngineSettings;

// The text of the answer, trimmed; empty when there is none. `purpose` names the request for the
// service. Throws ModelError.
std::string ask_model(EngineSettings config, std::string_view instructions,
                      std::string_view question, std::string_view purpose);

}  // namespace brask
