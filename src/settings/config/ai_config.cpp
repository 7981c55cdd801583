#include "settings/config/ai_config.h"

#include <algorithm>

#include "base/or_say.h"
#include "settings/config/config_code.h"

namespace brask {

template struct RecordCode<AIConfig>;
template struct RecordCode<AIModelConfig>;
template struct RecordCode<CompactionConfig>;
template struct RecordCode<ContextCompactionSettings>;

namespace {

// The user chooses one by one, so most selections may be missing.
Json with_members(Json selections, const Json& chosen) {
  if (!chosen.object()) return chosen;
  for (const auto& [name, selection] : *chosen.object()) {
    if (name == "subagents") {
      selections.set(name, with_members(selections[name], selection));
    } else {
      selections.set(name, selection);
    }
  }
  return selections;
}

}  // namespace

const AIModelConfig* AIConfig::find_model(std::string_view id) const {
  const auto matches = [&](const auto& model) { return model.enabled && model.id == id; };
  const auto found = std::ranges::find_if(models, matches);
  if (found == models.end() || std::any_of(found + 1, models.end(), matches)) return nullptr;
  return &*found;
}

const AIModelConfig* AIConfig::resolve_model(std::string_view selection) const {
  const auto in_slot = [this](const std::optional<std::string>& id) {
    return id ? find_model(*id) : nullptr;
  };
  if (selection == "fast") {
    if (const auto* fast = in_slot(default_models.fast)) return fast;
  }
  if (selection == "fast" || selection == "primary") return in_slot(default_models.primary);
  return find_model(selection);
}

AgentModelSelections AIConfig::effective_selections() const {
  AgentModelSelections selections = AgentModelSelections::from_legacy(agent_model_defaults);
  if (agent_model_selections) {
    selections = or_say("Invalid ai.agent_model_selections", [&] {
      return from_json<AgentModelSelections>(
          with_members(to_json(selections), *agent_model_selections));
    });
  }
  if (const auto fault = selections.fault()) throw Failure(*fault);
  return selections;
}

AgentModelSelection AIConfig::side_question_selection() const {
  if (!btw.object()) throw Failure("Invalid ai.btw configuration");
  const Json* chosen = btw.find("model_selection");
  if (!chosen) return InheritedModel();
  const auto selection = or_say("Unsupported ai.btw.model_selection",
                                [&] { return from_json<AgentModelSelection>(*chosen); });
  if (const auto* choice = selection.as<ModelChoice>()) {
    const auto* model = resolve_model(choice->model_ref);
    if (!model || !model->supports(ModelCapability::text_chat)) {
      throw Failure("BTW model is missing, disabled or cannot chat: " + choice->model_ref);
    }
  } else if (const auto* pool = selection.as<PoolChoice>()) {
    if (model_pools.get(pool->pool_id).member_model_ids.empty()) {
      throw Failure("BTW model pool is empty: " + pool->pool_id);
    }
  }
  return selection;
}

}  // namespace brask
