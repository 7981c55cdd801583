// Commands before which the user is warned.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

// Why a command is especially dangerous, as the user is told; nothing for others. It looks
// for a few well-known mistakes, and is no protection against malice.
std::optional<std::string_view> classify_dangerous_command(std::string_view line);

}  // namespace brask
