// What the user's other devices may set on this one.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/json/json.h"

namespace brask {

struct PushedSettings {
  std::vector<std::pair<std::string, Json>> accepted;  // by their key paths, as they were sent
  std::vector<std::string> refused;                    // key paths
};

// `settings` has values by their key paths. Of a whole section only that is taken which another
// device may set, and the rest of the section here stays.
PushedSettings judge_pushed_settings(const JsonObject& settings);

}  // namespace brask
