// Conversations that go on with a service of another kind.
#pragma once

#include "models/wire/wire_items.h"

namespace brask {

// The items in the format of another kind of service. Texts, images, calls and results
// come along; what a model thought doesn't. Never fails: what can't be read is left out.
WireItems convert_items(const WireItems& items, ProviderKind from, ProviderKind to);

}  // namespace brask
