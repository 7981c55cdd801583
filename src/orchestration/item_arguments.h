// What agents send with their calls about items.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

struct ItemKeyArguments {
  std::optional<std::string> id;
  std::optional<std::int64_t> number;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("number", it.number);
  }
};

struct ListItemsArguments {
  bool all = false;
  std::optional<std::string> status;
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    f("all", it.all);
    f("status", it.status);
    f("limit", it.limit);
  }
};

}  // namespace brask
