// without_byte_order_mark: the text itself, where an editor has put a mark before it that says
// UTF-8.
#pragma once

#include <string_view>

namespace brask {

constexpr std::string_view without_byte_order_mark(std::string_view text) {
  constexpr std::string_view kMark = "\uFEFF";
  if (text.starts_with(kMark)) text.remove_prefix(kMark.size());
  return text;
}

}  // namespace brask
