// Texts and paths as they stand in messages.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// In double quotes, with quotes, backslashes and control characters escaped, so that
// anyone sees where the text begins and ends: in_quotes("a\n") gives "a\n".
std::string in_quotes(std::string_view text);

}  // namespace brask
