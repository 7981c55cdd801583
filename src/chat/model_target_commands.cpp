#include "chat/model_target_commands.h"

#include "base/text/trim.h"

namespace brask {

namespace {

ModelSelection read_selection(const Json& value, const std::string& what) {
  try {
    return from_json<ModelSelection>(value);
  } catch (const JsonError& error) {
    throw Failure("Invalid " + what + ": " + error.what());
  }
}

ModelSelection new_default(const Call& call) {
  if (const Json* selection = call.params().find("selection")) {
    return read_selection(*selection, "model selection");
  }
  if (auto pool = call.optional_deciding_text("poolId", "pool_id")) {
    return PoolChoice{*std::move(pool)};
  }
  if (auto model = call.optional_deciding_text("modelRef", "model_ref", "modelId", "model_id")) {
    return ModelChoice{*std::move(model)};
  }
  throw Failure("Missing 'selection', 'poolId', or 'modelRef' parameter");
}

Json set_default(Call& call, const ModelPools& pools, ConfigStore& settings) {
  const ModelSelection selection = new_default(call);
  if (const auto* pool = selection.as<PoolChoice>()) pools.find(pool->pool_id);
  const Json written = to_json(selection);
  settings.set("ai.agent_model_selections.mode", written, call.events());
  call.events().emit("model_pool://changed",
                     {{"action", "default_updated"}, {"selection", written}});
  return written;
}

Json update_target(Call& call, const ModelPools& pools, SessionStore& store,
                   const DaemonModelCatalog& models) {
  const std::string session = call.deciding_text("sessionId", "session_id");
  const Json* wanted = call.params().find("selection");
  if (!wanted) throw Failure("selection is required");
  const ModelSelection selection = read_selection(*wanted, "selection");
  auto preset = call.optional_deciding_text("reasoningPreset", "reasoning_preset");

  std::string model;
  std::optional<ModelPoolBinding> binding;
  if (const auto* choice = selection.as<PoolChoice>()) {
    binding = ModelPoolBinding::of(pools.find(choice->pool_id));
    if (preset) {
      throw Failure("A fixed-model reasoning override cannot be applied to a model pool");
    }
    if (!binding) throw Failure("Model pool has no members");
    model = binding->model_id;
  } else {
    model = selection.as<ModelChoice>()->model_ref;
    if (is_blank(model)) throw Failure("model_ref must not be empty");
  }
  const Json target =
      to_json(choose_session_model(session, SessionScope::of(call), model, std::move(binding),
                                   std::move(preset), store, models));
  call.events().emit("model_pool://target_changed", target);
  return target;
}

}  // namespace

void add_model_target_commands(Router& router, ModelPools& pools, ConfigStore& settings,
                               SessionStore& store, const DaemonModelCatalog& models) {
  router.add("set_default_model_pool",
             [&](Call& call) { return set_default(call, pools, settings); });
  router.add("get_session_model_target", [&](Call& call) {
    return to_json(session_model_target(call.deciding_text("sessionId", "session_id"),
                                        SessionScope::of(call), store, models));
  });
  router.add("update_session_model_target",
             [&](Call& call) { return update_target(call, pools, store, models); });
}

}  // namespace brask
