// joined: several texts as one.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace brask {

// Puts `between` before each text but the first, so empty texts get it too; the default type lets
// callers pass a braced list.
template <class Texts = std::initializer_list<std::string_view>>
std::string joined(const Texts& texts, std::string_view between) {
  std::string all;
  bool is_first = true;
  for (const std::string_view text : texts) {
    if (!is_first) all += between;
    all += text;
    is_first = false;
  }
  return all;
}

}  // namespace brask
