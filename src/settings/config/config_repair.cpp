#include "settings/config/config_repair.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/text/trim.h"
#include "settings/config/config_checks.h"

namespace brask {

namespace {

using enum ModelCapability;

// Whether `id` is that of an enabled model that can do it.
bool is_usable_model(const AIConfig& ai, std::string_view id, ModelCapability capability) {
  return std::ranges::any_of(ai.models, [&](const auto& model) {
    return model.enabled && model.id == id && model.supports(capability);
  });
}

// Whether the reference names a model that can chat: its id, "primary" or "fast".
bool names_chat_model(const AIConfig& ai, std::string_view reference) {
  return reference == "fast" || reference == "primary" || is_usable_model(ai, reference, text_chat);
}

// Whether the selection names a model that is no good.
bool is_dangling(const AIConfig& ai, const auto& selection) {
  const auto* fixed = selection.template as<FixedModel>();
  return fixed && !names_chat_model(ai, fixed->model_id);
}

void repair_tasks(AIConfig& ai) {
  auto& tasks = ai.task_models;
  if (is_dangling(ai, tasks.session_title)) tasks.session_title = FixedModel{"fast"};
  // There is no chat whose model it could inherit.
  if (is_dangling(ai, tasks.git_commit) || tasks.git_commit.as<InheritedModel>()) {
    tasks.git_commit = FixedModel{"fast"};
  }
}

void repair_agent_defaults(AIConfig& ai) {
  auto& mode = ai.agent_model_defaults.mode;
  auto& subagents = ai.agent_model_defaults.subagents;
  if (!names_chat_model(ai, mode)) mode = "primary";
  if (is_dangling(ai, subagents.standard)) subagents.standard = FixedModel{"fast"};
  // So that research doesn't depend on the fast model, which may be an unrelated one.
  subagents.builtin.try_emplace("ResearchSpecialist", InheritedModel());
  std::erase_if(subagents.builtin, [&](const auto& it) { return is_dangling(ai, it.second); });
  if (is_dangling(ai, subagents.fork)) subagents.fork = InheritedModel();
}

void repair_slot(const AIConfig& ai, std::optional<std::string>& id, ModelCapability capability) {
  if (id && is_usable_model(ai, *id, capability)) return;
  const auto capable = std::ranges::find_if(
      ai.models, [&](const auto& model) { return model.enabled && model.supports(capability); });
  id = capable == ai.models.end() ? std::nullopt : std::optional(capable->id);
}

void repair_slots(AIConfig& ai) {
  auto& slots = ai.default_models;
  repair_slot(ai, slots.primary, text_chat);
  // These may be empty.
  for (const auto& [id, capability] : {std::pair(&slots.fast, text_chat),
                                       {&slots.image_understanding, image_understanding},
                                       {&slots.image_generation, image_generation},
                                       {&slots.search, search},
                                       {&slots.speech_recognition, speech_recognition}}) {
    if (*id) repair_slot(ai, *id, capability);
  }
}

}  // namespace

std::vector<std::string> recover_config(GlobalConfig& config) {
  std::vector<std::string> lost;
  const GlobalConfig usual;
  const auto recover = [&](const char* path, bool wrong, auto& value, const auto& instead) {
    if (!wrong) return;
    value = instead;
    lost.push_back(std::string(path) +
                   ": An invalid persisted value was replaced with the current default.");
  };
  auto& ai = config.ai;
  recover("ai.stream_idle_timeout_secs", ai.stream_idle_timeout_secs == 0u,
          ai.stream_idle_timeout_secs, usual.ai.stream_idle_timeout_secs);
  recover("ai.stream_ttft_timeout_secs", ai.stream_ttft_timeout_secs == 0u,
          ai.stream_ttft_timeout_secs, usual.ai.stream_ttft_timeout_secs);
  recover("appearance.selection", is_blank(config.appearance.selection),
          config.appearance.selection, usual.appearance.selection);
  recover("app.logging.level", !log_level_named(config.app.logging.level), config.app.logging.level,
          usual.app.logging.level);
  for (std::size_t at = 0; at < ai.models.size(); ++at) {
    ai.models[at].normalize();
    const auto fault = model_fault(ai.models[at], at);
    if (!fault) continue;
    ai.models[at].enabled = false;
    lost.push_back("ai.models[" + std::to_string(at) + "]: " + *fault);
  }
  repair_tasks(ai);
  if (!ai.agent_model_selections) repair_agent_defaults(ai);
  repair_slots(ai);
  return lost;
}

}  // namespace brask
