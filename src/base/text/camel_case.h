// Names in the ways of JSON and of databases: "doneMeans" and "done_means".
#pragma once

#include <string>
#include <string_view>

#include "base/text/ascii.h"

namespace brask {

inline std::string camel_case(std::string_view name) {
  std::string camel;
  for (std::size_t at = 0; at < name.size(); ++at) {
    const bool is_start = name[at] == '_' && at + 1 < name.size();
    camel += is_start ? to_upper(name[++at]) : name[at];
  }
  return camel;
}

inline std::string snake_case(std::string_view name) {
  std::string snake;
  for (const char c : name) {
    if (c != to_lower(c)) snake += '_';
    snake += to_lower(c);
  }
  return snake;
}

}  // namespace brask
