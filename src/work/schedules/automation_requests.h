// What the application sends with the commands for automations.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

struct AutomationIdRequest {
  std::string id;

  static void fields(auto& f, auto& it) { f("id", it.id, required); }
};

struct SetAutomationEnabledRequest {
  std::string id;
  bool enabled = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    // Required in spite of the default above, so a request that leaves it out doesn't pass for a
    // wish to disable.
    f("enabled", it.enabled, required);
  }
};

struct AutomationRunsRequest {
  std::string id;
  // Stays empty when the sender names no limit, so whoever reads it has to choose one.
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("limit", it.limit);
  }
};

}  // namespace brask
