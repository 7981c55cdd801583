// Images in the conversations of chat completions.
#pragma once

#include "base/json/json.h"

namespace brask {

// Gives a part of a message that is an image, in whatever form, the one that services
// take. An image that can't be sent becomes a remark; all else stays.
Json sendable_part(const Json& part);

}  // namespace brask
