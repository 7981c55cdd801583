// Seals: what a service signs or encrypts in its replies, to check it when it comes back. Any other
// service refuses that.
#pragma once

#include "base/json/json.h"

namespace brask {

// Of an item of a conversation, in whatever format.
bool has_seal(const Json& item);

// What other services take of it; null when that is nothing.
Json without_seals(Json item);

}  // namespace brask
