// What images in a conversation cost.
#pragma once

#include <cstdint>

#include "base/json/json.h"
#include "models/engine_config.h"

namespace brask {

// Whether a part of a message is an image, in the format of any service.
bool is_image_part(const Json& part);

// An estimate by the rules of the service. An image whose size can't be known counts as a
// large one.
std::uint64_t estimate_image_tokens(const Json& part, ProviderKind kind);

}  // namespace brask
