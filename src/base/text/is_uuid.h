// is_uuid: whether a text is such an id as "0b6f4c1e-9d2a-4f37-8a55-6c1d2e3f4a5b".
#pragma once

#include <algorithm>
#include <string_view>

#include "base/text/ascii.h"

namespace brask {

constexpr bool is_uuid(std::string_view text) {
  constexpr std::string_view kForm = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
  return std::ranges::equal(text, kForm, [](char c, char form) {
    const char lower = to_lower(c);
    return form == '-' ? c == '-' : (c >= '0' && c <= '9') || (lower >= 'a' && lower <= 'f');
  });
}

}  // namespace brask
