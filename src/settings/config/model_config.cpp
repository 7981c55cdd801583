/*
 * Answers what a model entry can do and whether its reasoning presets are sound. Capabilities come
 * from the entry's own list or, if that is empty, from one table by category, which supports and
 * complete_capabilities share so that they can't disagree. drop_inapplicable_fields builds on
 * supports. The reasoning check goes from the catalog to the default preset to each preset and its
 * actions, and hands back the text of the first fault instead of throwing.
 */
#include "settings/config/model_config.h"

#include <algorithm>
#include <set>

#include "base/text/trim.h"

namespace brask {

namespace {

using enum ModelCapability;

// The case labels need their ModelCategory prefix because several names, such as embedding, exist
// in both enums; the bare names are capabilities. No category brings function_calling, so an entry
// has that only by its own list.
std::vector<ModelCapability> capabilities_of(ModelCategory category) {
  switch (category) {
    case ModelCategory::general_chat:
      return {text_chat};
    case ModelCategory::multimodal:
      return {text_chat, image_understanding};
    case ModelCategory::image_generation:
      return {image_generation};
    case ModelCategory::embedding:
      return {embedding};
    case ModelCategory::search_enhanced:
      return {text_chat, search};
    case ModelCategory::code_specialized:
      return {text_chat, code_specialized};
    case ModelCategory::speech_recognition:
      return {speech_recognition};
  }
  // Reached only by a value outside the enum. Without a default label the compiler can warn when a
  // new category has no case.
  return {};
}

std::string quoted(const std::string& text) { return "'" + text + "'"; }

std::optional<std::string> fault_of(const ReasoningPresetAction& action) {
  if (const auto* effort = action.as<EffortAction>(); effort && is_blank(effort->value)) {
    return "effort value must not be empty";
  }
  if (const auto* budget = action.as<BudgetTokensAction>(); budget && budget->value == 0) {
    return "budget_tokens value must be greater than 0";
  }
  if (const auto* patch = action.as<RequestPatchAction>(); patch && !patch->body.object()) {
    return "request_patch body must be a JSON object";
  }
  // A toggle gets here unexamined, since both of its values are valid.
  return std::nullopt;
}

// The tags are constants that live as long as the program, so the view stays valid after the
// action is gone.
std::string_view kind_of(const ReasoningPresetAction& action) {
  return std::visit([](const auto& it) { return it.tag; },
                    static_cast<const ReasoningPresetAction::variant&>(action));
}

std::optional<std::string> fault_of(const ReasoningPreset& preset) {
  if (preset.actions.empty()) {
    return "enabled preset " + quoted(preset.id) + " must define at least one action";
  }
  std::set<std::string_view> kinds;
  for (std::size_t at = 0; at < preset.actions.size(); ++at) {
    const auto& action = preset.actions[at];
    if (const auto fault = fault_of(action)) {
      return "invalid preset " + quoted(preset.id) + " action " + std::to_string(at) + ": " +
             *fault;
    }
    const std::string_view kind = kind_of(action);
    // Patches may repeat and are never put into the set. Of the other kinds a second one fails:
    // with two effort actions the second insert reports that "effort" is already there.
    if (kind != RequestPatchAction::tag && !kinds.insert(kind).second) {
      return "preset " + quoted(preset.id) + " must not contain more than one " +
             std::string(kind) + " action";
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> ReasoningConfig::fault() const {
  if (const auto* binding = catalog.as<ModelsDevCatalog>()) {
    if (is_blank(binding->provider)) return "models.dev catalog provider must not be empty";
    if (is_blank(binding->model)) return "models.dev catalog model must not be empty";
  }
  if (default_preset) {
    if (is_blank(*default_preset)) return "default preset ID must not be empty";
    if (trim(*default_preset) != *default_preset) {
      return "default preset ID must not contain surrounding whitespace";
    }
  }
  std::set<std::string_view> ids;
  for (std::size_t at = 0; at < presets.size(); ++at) {
    const auto& preset = presets[at];
    const std::string place = " at index " + std::to_string(at);
    if (is_blank(preset.id)) return "preset ID must not be empty" + place;
    if (trim(preset.id) != preset.id) {
      return "preset ID must not contain surrounding whitespace" + place;
    }
    // Comes before the skip below, so a disabled preset still takes up its ID and needs a
    // well-formed one. Its actions may be missing or invalid.
    if (!ids.insert(preset.id).second) return "duplicate preset ID " + quoted(preset.id);
    if (preset.disabled) continue;
    if (const auto fault = fault_of(preset)) return fault;
  }
  return std::nullopt;
}

bool AIModelConfig::supports(ModelCapability capability) const {
  // The entry's own list replaces that of the category and isn't added to it: a multimodal entry
  // that lists just text_chat doesn't support image_understanding.
  const auto all = capabilities.empty() ? capabilities_of(category) : capabilities;
  return std::ranges::find(all, capability) != all.end();
}

void AIModelConfig::complete_capabilities() {
  // Once filled, the list is what counts, so a later change of category no longer changes what the
  // entry supports.
  if (capabilities.empty()) capabilities = capabilities_of(category);
}

std::vector<std::string> AIModelConfig::drop_inapplicable_fields() {
  std::vector<std::string> dropped;
  if (supports(text_chat)) return dropped;
  // Generic because the fields differ in type. The name has to be noted before the reset, which
  // would make every field look unset.
  const auto drop = [&](const char* name, auto& field) {
    if (field) dropped.emplace_back(name);
    field.reset();
  };
  drop("context_window", context_window);
  drop("max_tokens", max_tokens);
  drop("temperature", temperature);
  drop("top_p", top_p);
  return dropped;
}

}  // namespace brask
