// Conversations that go on with a service of another kind.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

// The items in the format of another kind of service. Texts, images, calls and results
// come along; what a model thought doesn't. Throws Failure where there is no way from one
// format to the other.
WireItems convert_items(const WireItems& items, ProviderKind from, ProviderKind to);

// The text of a message, from its "content": one text, or several parts.
std::string text_of_content(const Json& content);

}  // namespace brask
