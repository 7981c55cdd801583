#include "chat/live/session_model.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<SessionModelTarget>;

namespace {

constexpr std::string_view kBinding = "modelPoolBinding";

std::string model_of(const SessionMetadata& session) {
  const std::string_view model = trim(session.model_name);
  return std::string(model.empty() ? "primary" : model);
}

std::optional<std::string> preset_of(const SessionMetadata& session) {
  auto preset = trimmed_text(session.custom("reasoningPreset"));
  return preset ? preset : trimmed_text(session.custom("reasoning_preset"));
}

std::string preset_owner(const SessionMetadata& session) {
  return std::string(session.custom("reasoningModelId").text().value_or(session.model_name));
}

// These stand for whatever the user has made them.
bool is_slot(std::string_view model) {
  constexpr std::array<std::string_view, 4> kSlots = {"auto", "fast", "primary", "default"};
  return std::ranges::find(kSlots, to_lower(model)) != kSlots.end();
}

}  // namespace

SessionModelTarget session_model_target(const std::string& session_id, const SessionScope& scope,
                                        SessionStore& store, const DaemonModelCatalog& models) {
  const auto session = store.find_native(session_id, scope);
  if (!session) throw Failure("Session not found in the selected workspace");
  SessionModelTarget target{.session_id = session_id};
  const std::string model = model_of(*session);
  if (session->custom_metadata && session->custom_metadata->find(kBinding)) {
    target.binding = from_json<ModelPoolBinding>(session->custom(kBinding));
    if (target.binding->model_id != model) {
      throw Failure("Model pool binding does not match the session deployment");
    }
    target.selection = PoolChoice{target.binding->pool_id};
    return target;
  }
  target.selection = ModelChoice{model};
  const auto resolved = models.resolve_model(model);
  const std::string owner = preset_owner(*session);
  if (resolved && resolved->catalog_model_id == owner)
    target.reasoning_preset = preset_of(*session);
  if (target.reasoning_preset) target.reasoning_model_id = owner;
  return target;
}

SessionModelTarget choose_session_model(const std::string& session_id, const SessionScope& scope,
                                        const std::string& model,
                                        std::optional<ModelPoolBinding> binding,
                                        std::optional<std::string> reasoning_preset,
                                        SessionStore& store, const DaemonModelCatalog& models) {
  const std::string wanted(trim(model));
  const auto resolved = models.resolve_model(wanted);
  if (!resolved && !is_slot(wanted) && models.default_model_id()) {
    throw Failure("unable to resolve configured model `" + wanted + "`");
  }
  const std::string id = resolved ? resolved->catalog_model_id : wanted;
  if (binding && (!resolved || id != binding->model_id)) {
    throw Failure("Model pool member is not an available deployment");
  }
  SessionModelTarget target{.session_id = session_id, .selection = ModelChoice{model}};
  store.change_native(session_id, scope, [&](SessionMetadata& session) {
    if (!reasoning_preset && preset_owner(session) == id) reasoning_preset = preset_of(session);
    JsonObject custom = session.custom_members();
    if (binding) {
      const auto before = session.custom(kBinding)["generation"].natural().value_or(0);
      binding->generation = std::max(before, before + 1);  // the largest number stays
      custom.set(kBinding, to_json(*binding));
    } else {
      custom.erase(kBinding);
    }
    custom.erase("reasoning_preset");
    if (reasoning_preset) {
      custom.set("reasoningPreset", *reasoning_preset);
      custom.set("reasoningModelId", id);
    } else {
      custom.erase("reasoningPreset");
      custom.erase("reasoningModelId");
    }
    session.model_name = wanted;
    session.custom_metadata.reset();
    if (!custom.empty()) session.custom_metadata = std::move(custom);
  });
  if (binding) target.selection = PoolChoice{binding->pool_id};
  if (reasoning_preset) target.reasoning_model_id = id;
  target.reasoning_preset = std::move(reasoning_preset);
  target.binding = std::move(binding);
  return target;
}

}  // namespace brask
