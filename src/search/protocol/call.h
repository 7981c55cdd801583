// Call: a message whose method says what its parameters are.
#pragma once

#include <string_view>
#include <variant>

#include "base/json/record.h"

namespace brask::search::protocol {

template <TagName kMethod, class Params = void>
struct Call {
  static constexpr std::string_view method = kMethod;
  Params params;
};

template <TagName kMethod>
struct Call<kMethod, void> {
  static constexpr std::string_view method = kMethod;
};

template <class... Calls>
std::string_view method_of(const std::variant<Calls...>& call) {
  return std::visit([](const auto& it) { return it.method; }, call);
}

}  // namespace brask::search::protocol
