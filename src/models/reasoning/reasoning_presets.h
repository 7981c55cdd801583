// The choices of how much a model is to think: what a user can pick for it, and where the
// choice comes from.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "models/public_catalog/public_catalog.h"
#include "models/reasoning/reasoning_family.h"
#include "settings/config/model_config.h"

namespace brask {

enum class ReasoningPresetSource { models_dev, adapter_fallback, model_config };
constexpr auto words(ReasoningPresetSource) {
  return std::array{"models_dev", "adapter_fallback", "model_config"};
}

struct ReasoningPresetDescriptor {
  std::string id;
  std::string label;
  std::int32_t order = 0;
  std::vector<ReasoningPresetAction> actions;
  ReasoningPresetSource source{};
  std::optional<std::string> effective_effort;  // what the model is really told

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("label", it.label);
    f("order", it.order);
    f("actions", it.actions);
    f("source", it.source);
    f("effective_effort", it.effective_effort);
  }

  // Whose model the preset was made for, which decides how it is written into a request.
  std::string provider = {};
  std::string model = {};
  // Made from the model's name or a bare list of efforts, and not for a provider.
  bool is_generic() const { return provider == kGeneric; }
  static constexpr std::string_view kGeneric = "marivex-generic";
};
using ReasoningPresets = std::vector<ReasoningPresetDescriptor>;

// Who the presets are made for.
struct PresetOwner {
  ReasoningPresetSource source;
  std::string provider;
  std::string model;
};

// An effort that is called like another kind of preset gets an id of its own.
std::string effort_preset_id(std::string_view effort);
std::string preset_label(std::string_view id);

ReasoningPresets effort_presets(const std::vector<std::string>& efforts, const PresetOwner& owner);
ReasoningPresets toggle_presets(const PresetOwner& owner);  // "off", then "on"
// Up to `budget` tokens, which are all that a reply may have.
ReasoningPresets budget_presets(const BudgetOption& limits, std::optional<std::uint32_t> most,
                                std::uint32_t budget, ProviderKind format,
                                const PresetOwner& owner);

// The model as it was configured.
struct ReasoningTarget {
  std::string protocol;  // "openai", "responses", "anthropic", "gemini", or an unknown provider
  std::string url;
  std::string model;
  std::uint32_t output_budget = 0;

  ProviderKind format() const;
  ReasoningFamily family(std::string_view provider, std::string_view model_id) const;
};

// The name of a model without its date and other ends, so that all its releases have one key:
// "gpt-4o" for "openai/GPT-4o-2024-08-06".
std::string lookup_key(std::string_view model);
// Whether the name is that of a model that makes images, embeddings and the like. Takes a key.
bool is_other_than_chat(std::string_view key);
// The catalogue's name for the vendor whose models are called like this.
std::optional<std::string_view> guessed_provider(std::string_view key);

// What a vendor's own service is known to take, for models that aren't in the catalogue.
ReasoningPresets vendor_presets(const ReasoningTarget& target,
                                const ReasoningCapabilities& capabilities);
// The last resort: what models with such a name usually take.
ReasoningPresets usual_presets(const ReasoningTarget& target, std::string_view key);
// The catalogue provider behind an official address, the subscription service included.
std::optional<std::string_view> provider_behind(const ReasoningTarget& target);

}  // namespace brask
