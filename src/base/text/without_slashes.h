// Addresses and directories mean the same with and without slashes at their end.
#pragma once

#include <string_view>

namespace brask {

// Without any slash at the end; nothing is left of a text that has only slashes.
inline std::string_view without_slashes_at_end(std::string_view text) {
  return text.substr(0, text.find_last_not_of('/') + 1);
}

}  // namespace brask
