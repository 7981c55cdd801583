// SessionModelTarget: the model, or the pool of models, that a session works with.
#pragma once

#include <optional>
#include <string>

#include "models/catalog/model_catalog.h"
#include "models/pools/model_pools.h"
#include "sessions/store/session_store.h"

namespace brask {

struct SessionModelTarget {
  std::string session_id;
  ModelSelection selection;
  // How hard the model is to think, and the model that this was chosen for.
  std::optional<std::string> reasoning_model_id;
  std::optional<std::string> reasoning_preset;
  std::optional<ModelPoolBinding> binding;  // to the pool's member

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("selection", it.selection, required);
    f("reasoningModelId", it.reasoning_model_id);
    f("reasoningPreset", it.reasoning_preset, null_when_absent);
    f("binding", it.binding);
  }
};

// Throws Failure when there is no such session of our own engine.
SessionModelTarget session_model_target(const std::string& session_id, const SessionScope& scope,
                                        SessionStore& store, const DaemonModelCatalog& models);

// From the next turn on the session works with `model`, also after a restart. It takes over
// the preset that it has, if that was for the same model, unless there is a new one. Throws
// Failure when the model can't be used; nothing has changed then.
SessionModelTarget choose_session_model(const std::string& session_id, const SessionScope& scope,
                                        const std::string& model,
                                        std::optional<ModelPoolBinding> binding,
                                        std::optional<std::string> reasoning_preset,
                                        SessionStore& store, const DaemonModelCatalog& models);

}  // namespace brask
