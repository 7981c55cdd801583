#include "base/json/first_member.h"
#include "base/or_say.h"
#include "base/text/trim.h"
#include "chat/commands.h"
#include "chat/kernel_requests.h"
#include "chat/live/live_sessions.h"
#include "chat/live/session_model.h"
#include "models/pools/model_pools.h"
#include "sessions/records/session_id.h"
#include "settings/config/config_store.h"

namespace brask {

namespace {

ModelSelection read_selection(const Json& value, const std::string& what) {
  return or_say("Invalid " + what, [&] { return from_json<ModelSelection>(value); });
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

Json update_target(Call& call, const ModelPools& pools, LiveSessions& sessions) {
  const std::string session = call.deciding_text("sessionId", "session_id");
  const Json* wanted = call.params().find("selection");
  if (!wanted) throw Failure("selection is required");
  const ModelSelection selection = read_selection(*wanted, "selection");
  auto preset = call.optional_deciding_text("reasoningPreset", "reasoning_preset");

  std::string model;
  std::optional<ModelPoolBinding> binding;
  if (const auto* choice = selection.as<PoolChoice>()) {
    binding = pools.bind(choice->pool_id);
    if (preset) {
      throw Failure("A fixed-model reasoning override cannot be applied to a model pool");
    }
    if (!binding) throw Failure("Model pool has no members");
    model = binding->model_id;
  } else {
    model = selection.as<ModelChoice>()->model_ref;
    if (is_blank(model)) throw Failure("model_ref must not be empty");
  }
  const ModelSelected selected = sessions.choose_model({.session_id = session,
                                                        .scope = SessionScope::of(call),
                                                        .model = model,
                                                        .reasoning_preset = std::move(preset),
                                                        .binding = std::move(binding),
                                                        .must_exist = true},
                                                       call.events());
  const Json target = to_json(SessionModelTarget{.session_id = session,
                                                 .selection = selection,
                                                 .reasoning_model_id = selected.reasoning_model_id,
                                                 .reasoning_preset = selected.reasoning_preset,
                                                 .binding = selected.binding});
  call.events().emit("model_pool://target_changed", target);
  return target;
}

// The choice may stand in a member of its own; what that leaves open is said beside it.
Json update_model(Call& call, LiveSessions& sessions, bool has_selection) {
  const Json& request = call.params();
  const Json& selection =
      has_selection && request["selection"].object() ? request["selection"] : request;
  const auto text = [&](auto... names) {
    auto found = first_text(selection, {names...});
    return found ? found : first_text(request, {names...});
  };
  const auto model = has_selection ? text("modelId", "model_id", "modelName", "model_name")
                                   : text("modelName", "model_name", "modelId", "model_id");
  ModelWish wish{.session_id = call.filled_text("sessionId", "session_id"),
                 .scope = SessionScope::of(call),
                 .routing_mode = text("routingMode", "routing_mode"),
                 .expected_model = first_text(request, {"expectedModelId", "expected_model_id"}),
                 .expected_deployment =
                     first_text(request, {"expectedDeploymentId", "expected_deployment_id"})};
  if (!model) {
    throw Failure(has_selection ? "Missing 'modelId' parameter" : "Missing 'modelName' parameter");
  }
  wish.model = *model;
  for (const Json* source : {&selection, &request}) {
    for (const char* name : {"reasoningPreset", "reasoning_preset"}) {
      const Json* preset = source->find(name);
      if (preset && !wish.reasoning_preset) wish.reasoning_preset = preset->text().value_or("");
    }
  }
  return to_json(sessions.choose_model(wish, call.events()));
}

}  // namespace

void add_model_target_commands(Router& router, ModelPools& pools, ConfigStore& settings,
                               LiveSessions& sessions) {
  router.add("set_default_model_pool", saves("settings"),
             [&](Call& call) { return set_default(call, pools, settings); });
  router.add("get_session_model_target", [&](Call& call) {
    return to_json(sessions.models().target(call.deciding_text("sessionId", "session_id"),
                                            SessionScope::of(call)));
  });
  router.add("update_session_model_target", kTellsChat,
             [&](Call& call) { return update_target(call, pools, sessions); });
  router.add("update_session_model", kTellsChat,
             [&](Call& call) { return update_model(call, sessions, false); });
  router.add("update_session_model_selection", kTellsChat,
             [&](Call& call) { return update_model(call, sessions, true); });
  router.add("brask_kernel_switch_model", kTellsChat, [&](Call& call) {
    const auto request = call.read<KernelSwitchModelRequest>();
    refuse_collab_session(request.session_id);
    return to_json(sessions.switch_model(request.session_id, request.model_id, call.events()));
  });
}

}  // namespace brask
