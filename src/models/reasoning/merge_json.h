// Laying one JSON value over another.
#pragma once

#include "base/json/json.h"

namespace brask {

// Objects are merged member by member; anything else takes the place of what was there.
void merge_json(Json& target, const Json& patch);
// The same, but null removes a member (RFC 7396).
void apply_merge_patch(Json& target, const Json& patch);

}  // namespace brask
