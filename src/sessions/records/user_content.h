// What a user has said: a text, or blocks of text and images in one of several forms.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// The blocks of a message, which stay its own. A text is a block by itself.
std::span<const Json> user_message_content(const Json& message);

// Nothing for an image, or whatever else is no text.
std::optional<std::string_view> user_block_text(const Json& block);

// The texts of all blocks, one below the other. Blank ones don't count.
std::string readable_user_content(const Json& message);

}  // namespace brask
