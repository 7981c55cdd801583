// ask_model: one question to a model, without tools and without a conversation around it.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

struct EngineSettings;

// The text of the answer, trimmed; empty when there is none. `purpose` names the request for the
// service. Throws ModelError.
std::string ask_model(EngineSettings config, std::string_view instructions,
                      std::string_view question, std::string_view purpose);

// The answer without the thoughts that some models write down first, up to "</think>".
std::string_view without_thoughts(std::string_view answer);

// The JSON object in an answer, whatever stands around it. Null when there is none.
Json object_in_answer(std::string_view answer);

}  // namespace brask
