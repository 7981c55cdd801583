// Images in requests to a model. They are dear: each is sent only in the turn that it came
// with, and never more than fit. Both functions are meant for a request; the history keeps all.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "models/wire/model_call.h"

namespace brask {

// Puts a remark in the place of every image of earlier turns. The remark depends on nothing
// but the image: a service finds in its cache only what begins in the same way as before.
void downgrade_historical_images(std::span<Json> earlier_turns, ProviderKind kind);

// Keeps the newest images that the context has room for beside everything else, and 20 at
// most. A remark tells of the others.
void enforce_image_budget(WireItems& items, const EngineSettings& config,
                          std::string_view instructions, const std::vector<Json>& tools);

}  // namespace brask
