// The date and the like at the end of a model's name, which services answer with.
#pragma once

#include <string_view>

namespace brask {

// "claude-sonnet-4-5" for "claude-sonnet-4-5-20250929", "gpt-5" for "gpt-5-2025-08-07". Takes names
// in lower case.
std::string_view without_release(std::string_view name);

}  // namespace brask
