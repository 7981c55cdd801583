// What images in a conversation cost.
#pragma once

#include <cstdint>

#include "base/json/json.h"
#include "models/provider_kind.h"
#include "models/wire/image_part.h"

namespace brask {

// An estimate by the rules of the service. An image whose size can't be known counts as a
// large one.
std::uint64_t estimate_image_tokens(const Json& part, ProviderKind kind);

}  // namespace brask
