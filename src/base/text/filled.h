// filled: what somebody has written into a field, if anything.
#pragma once

#include <optional>
#include <string>

#include "base/text/trim.h"

namespace brask {

// The text without the white space around it. Nothing when that leaves nothing.
inline std::optional<std::string> filled(const std::optional<std::string>& text) {
  if (!text || is_blank(*text)) return std::nullopt;
  return std::string(trim(*text));
}

}  // namespace brask
