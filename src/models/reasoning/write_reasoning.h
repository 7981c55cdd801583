// How a preset of thinking is written into a request, in the words of the service that gets it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/json.h"
#include "models/reasoning/reasoning_presets.h"

namespace brask {

struct ReasoningRequest {
  const ReasoningTarget& target;
  // What the user says about models that go on thinking: how theirs is really made to stop.
  std::optional<std::string> off_strategy = {};
  std::optional<std::uint32_t> output_limit = {};  // of this request
};

// `action` is no patch. False when the service has no words for it. Throws Failure when it has
// some, but not for this value.
bool write_reasoning(JsonObject& body, const ReasoningPresetDescriptor& preset,
                     const ReasoningPresetAction& action, const ReasoningRequest& request);

}  // namespace brask
