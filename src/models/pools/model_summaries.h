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

// Of the whole settings document. Models that can't be read are left out.
ModelSummaries load_model_config_summaries(const Json& settings);

}  // namespace brask
