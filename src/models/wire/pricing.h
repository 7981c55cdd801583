// What calls of a model cost.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "models/engine_settings.h"
#include "models/wire/model_call.h"

namespace brask {

// The family whose prices a model has: "openrouter/anthropic/Claude-Opus-4-5@team" is a
// "claude-opus-4-5".
std::string base_model(std::string_view model);

// What a model of that family is known to cost; nothing when that isn't known.
std::optional<ModelPricing> known_pricing(std::string_view model);

// In US dollars: by the given prices, else by the known ones of the family, else what the
// service itself says.
std::optional<double> compute_cost_usd(std::string_view model,
                                       const std::optional<ModelPricing>& pricing,
                                       const ReplyUsage& usage);

}  // namespace brask
