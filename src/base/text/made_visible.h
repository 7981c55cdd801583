// made_visible: a text that somebody else has written, so that its reader sees all of it.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Long rows of white space become a note of how long they are. Characters that can't be seen, or
// that turn round what stands behind them, become "\u{202e}".
std::string made_visible(std::string_view text);

}  // namespace brask
