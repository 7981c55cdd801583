// ModelConfigSummary: what lists and statistics show of a configured model.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/json/json.h"

namespace brask {

struct ModelConfigSummary {
  std::string name;
  std::optional<std::string> provider;
  std::optional<std::string> endpoint;
  bool enabled = true;
  std::optional<std::uint32_t> context_window;
  std::optional<std::uint32_t> input_limit;
};
using ModelSummaries = std::map<std::string, ModelConfigSummary, std::less<>>;  // by id

// Of the entries of "ai.models". Those without an id are left out.
ModelSummaries summaries_of(const Json& entries);

}  // namespace brask
