// Images in requests to a model. Each request carries all of them once more, so they stay only
// while there is room. Both functions are meant for a request; the history keeps all.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "models/wire/model_call.h"

namespace brask {

// Puts a remark in the place of every image of an item that a service doesn't take. The remark
// depends on nothing but the image: a service finds in its cache only what begins in the same way
// as before.
void leave_out_refused_images(Json& item, ProviderKind kind);

// Puts remarks in the place of the oldest images: of the first `left_out`, which are missing
// already, and when there is no room for the others, of half of them at once, so that the next
// requests begin alike. Gives how many are missing then.
std::uint64_t enforce_image_budget(WireItems& items, const EngineSettings& config,
                                   std::string_view instructions, const std::vector<Json>& tools,
                                   std::uint64_t left_out = 0);

}  // namespace brask
