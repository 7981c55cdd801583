// json_or_null: what somebody else has sent as JSON, for those who can do without it.
#pragma once

#include <string_view>

#include "base/json/json.h"

namespace brask {

inline Json json_or_null(std::string_view text) try {
  return parse_json(text);
} catch (const JsonError&) {
  return nullptr;
}

}  // namespace brask
