/*
 * Mends settings in place and returns a diagnostic for each change. recover_config depends on its
 * order: capabilities are completed first, then bad scalar values go back to the defaults, then
 * models that fail check_model are disabled, and references come last, so that those to a model
 * just disabled move too. A Repair holds the AIConfig being changed and gathers the diagnostics
 * about references. No step removes a model from the list, so the positions in the diagnostics'
 * paths stay right.
 */
#include "settings/config/config_repair.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/text/trim.h"
#include "settings/config/config_checks.h"

namespace brask {

namespace {

using enum ModelCapability;
using Diagnostics = std::vector<ConfigDiagnostic>;

void append(Diagnostics& all, Diagnostics more) {
  all.insert(all.end(), std::make_move_iterator(more.begin()), std::make_move_iterator(more.end()));
}

// Goes through write_json, so an id comes out quoted and escaped: the id a becomes Some("a"), an
// empty optional None.
std::string shown(const std::optional<std::string>& text) {
  return text ? "Some(" + write_json(*text) + ")" : "None";
}

// Repoints references; all look-ups see the models as they are.
class Repair {
 public:
  explicit Repair(AIConfig& ai) : ai_(ai) {}

  // A fixed selection stays when names_chat_model accepts it; any other stays if the task may
  // inherit. Inheriting where that isn't allowed becomes "fast", reported as a change from
  // "inherit".
  void task(const char* name, TaskModelSelection& selection, bool may_inherit) {
    const auto* fixed = selection.as<FixedModel>();
    if (fixed ? names_chat_model(ai_, fixed->model_id) : may_inherit) return;
    report(std::string("ai.task_models.") + name, fixed ? fixed->model_id : "inherit", "fast");
    // The report has to come before this, as `fixed` points into the selection that is replaced
    // here.
    selection = FixedModel{"fast"};
  }

  // Whether the selection names a model that is no good.
  bool is_dangling(const SubagentModelSelection& selection) const {
    const auto* fixed = selection.as<FixedModel>();
    return fixed && !names_chat_model(ai_, fixed->model_id);
  }

  void subagent(const std::string& name, SubagentModelSelection& selection,
                const SubagentModelSelection& instead, const std::string& instead_name) {
    if (!is_dangling(selection)) return;
    report("ai.agent_model_defaults.subagents." + name, selection.as<FixedModel>()->model_id,
           instead_name);
    selection = instead;
  }

  // An empty slot stays if it may be empty; a filled one needs an enabled model with that very id
  // and the capability. Unlike names_chat_model, this gives "fast" and "primary" no special
  // meaning. The replacement is the first capable model in list order, or nothing when there is
  // none.
  void slot(const char* name, std::optional<std::string>& id, ModelCapability capability,
            bool may_be_empty = true) {
    if (id ? is_usable_model(ai_, *id, capability) : may_be_empty) return;
    const auto capable = std::ranges::find_if(
        ai_.models, [&](const auto& model) { return model.enabled && model.supports(capability); });
    const auto instead = capable == ai_.models.end() ? std::nullopt : std::optional(capable->id);
    // The two are equal when a slot that has to be filled is empty and no model is capable: there
    // is nothing to enter or report.
    if (instead == id) return;
    report(std::string("ai.default_models.") + name, id, instead);
    id = instead;
  }

  void report(const std::string& path, const std::optional<std::string>& from,
              const std::optional<std::string>& to) {
    diagnostics.push_back({.path = path,
                           .message = "Repaired model reference from " + shown(from) + " to " +
                                      shown(to) + " to match the slot capability",
                           .code = "MODEL_REFERENCE_REPAIRED",
                           .resolution = ConfigResolution::repaired});
  }

  Diagnostics diagnostics;

 private:
  AIConfig& ai_;
};

void repair_agent_defaults(AIConfig& ai, Repair& repair) {
  auto& defaults = ai.agent_model_defaults;
  if (!names_chat_model(ai, defaults.mode)) {
    repair.report("ai.agent_model_defaults.mode", defaults.mode, "primary");
    defaults.mode = "primary";
  }
  repair.subagent("default", defaults.subagents.standard, FixedModel{"fast"}, "fast");
  auto& builtin = defaults.subagents.builtin;
  // try_emplace leaves an existing entry alone, so a choice made earlier isn't overwritten, and
  // the diagnostic comes only when the entry was added.
  if (builtin.try_emplace("ResearchSpecialist", InheritedModel()).second) {
    repair.diagnostics.push_back(
        {.path = "ai.agent_model_defaults.subagents.builtin.ResearchSpecialist",
         .message = "Configured ResearchSpecialist to inherit the parent model so DeepResearch "
                    "does not depend on an unrelated fast-model endpoint",
         .code = "RESEARCH_SPECIALIST_MODEL_DEFAULT_RESTORED",
         .resolution = ConfigResolution::repaired});
  }
  // Built-in subagents whose model is gone lose their entry instead of getting a substitute. The
  // predicate makes the report while the entry still exists.
  std::erase_if(builtin, [&](const auto& entry) {
    const auto& [name, selection] = entry;
    const bool dangling = repair.is_dangling(selection);
    if (dangling) {
      repair.report("ai.agent_model_defaults.subagents.builtin." + name,
                    selection.template as<FixedModel>()->model_id, std::nullopt);
    }
    return dangling;
  });
  repair.subagent("fork", defaults.subagents.fork, InheritedModel(), "inherit");
}

}  // namespace

bool is_usable_model(const AIConfig& ai, std::string_view id, ModelCapability capability) {
  return std::ranges::any_of(ai.models, [&](const auto& model) {
    return model.enabled && model.id == id && model.supports(capability);
  });
}

// The two names count without a look at the slots behind them, so "fast" is accepted even while
// default_models.fast is empty.
bool names_chat_model(const AIConfig& ai, std::string_view reference) {
  return reference == "fast" || reference == "primary" || is_usable_model(ai, reference, text_chat);
}

std::vector<ConfigDiagnostic> normalize_models(AIConfig& ai) {
  Diagnostics diagnostics;
  for (std::size_t at = 0; at < ai.models.size(); ++at) {
    auto& model = ai.models[at];
    // Comes before the fields are dropped, since which of them apply depends on whether the model
    // supports text_chat.
    model.complete_capabilities();
    for (const auto& field : model.drop_inapplicable_fields()) {
      diagnostics.push_back({.path = "ai.models[" + std::to_string(at) + "]." + field,
                             .message = "Cleared text-generation-only field from model '" +
                                        model.id + "' because it does not support text_chat",
                             .code = "MODEL_FIELD_NOT_APPLICABLE",
                             .resolution = ConfigResolution::repaired});
    }
  }
  return diagnostics;
}

std::vector<ConfigDiagnostic> reconcile_model_references(AIConfig& ai) {
  Repair repair(ai);
  repair.task("session_title", ai.task_models.session_title, true);
  repair.task("git_commit", ai.task_models.git_commit, false);
  // Where agent_model_selections is set, the former defaults stay as they are, dangling or not.
  if (!ai.agent_model_selections) repair_agent_defaults(ai, repair);
  auto& slots = ai.default_models;
  // The one slot that may not stay empty: when it is, the first enabled chat model is entered.
  repair.slot("primary", slots.primary, text_chat, false);
  repair.slot("fast", slots.fast, text_chat);
  repair.slot("image_understanding", slots.image_understanding, image_understanding);
  repair.slot("image_generation", slots.image_generation, image_generation);
  repair.slot("search", slots.search, search);
  repair.slot("speech_recognition", slots.speech_recognition, speech_recognition);
  return std::move(repair.diagnostics);
}

std::vector<ConfigDiagnostic> recover_config(GlobalConfig& config) {
  Diagnostics diagnostics = normalize_models(config.ai);
  const GlobalConfig usual;
  const auto recover = [&](const char* path, bool wrong, auto& value, const auto& instead) {
    if (!wrong) return;
    value = instead;
    diagnostics.push_back(
        {.path = path,
         .message = "An invalid persisted value was replaced with the current default.",
         .code = "CONFIG_VALUE_RECOVERED",
         .resolution = ConfigResolution::reset_to_default});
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
    auto fault = check_model(ai.models[at], at);
    if (!fault) continue;
    // Disabling keeps the entry and its position, while is_usable_model no longer accepts it.
    ai.models[at].enabled = false;
    diagnostics.push_back({.path = "ai.models[" + std::to_string(at) + "]",
                           .message = fault->message,
                           .code = "CONFIG_MODEL_DISABLED",
                           .resolution = ConfigResolution::disabled});
  }
  // If the primary slot holds "a" and "a" was just disabled, it now gets the first enabled chat
  // model, such as "b", or becomes empty.
  append(diagnostics, reconcile_model_references(ai));
  return diagnostics;
}

}  // namespace brask
