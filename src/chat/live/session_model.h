// SessionModels: the model, or the pool of models, that each session works with, and how hard the
// model is to think.
//
// The user's choice is stored with the session. What a turn asks for holds on as well, until
// something else is stored.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/rpc/event_bus.h"
#include "chat/live/turn_terms.h"
#include "models/catalog/model_catalog.h"
#include "models/pools/model_pools.h"
#include "sessions/store/session_store.h"
#include "settings/config/model_selection.h"

namespace brask {

// What the engine takes over of a choice.
struct EngineModel {
  std::optional<ResolvedModelConfig> model;  // the engine keeps its own where there is none
  std::optional<std::string> reasoning_preset;
  std::optional<std::string> service_tier = {};  // "flex", "priority", as the service has it

  void apply_to(EngineSettings& config) const;
};

// The user hears that a model which was chosen for the session can't be used, and which one stands
// in for it.
void tell_model_fallback(const std::string& session_id, const std::string& from,
                         const std::string& to, const EventBus& events);

// To be called before anything of the chat is told to the model of that id. Throws Failure when one
// on this machine has heard it that is gone, unless the user has chosen this one by the reference.
void check_may_hear(const SessionMetadata& chat, const DaemonModelCatalog& catalog,
                    std::string_view reference, const std::string& id, Hearers service);

struct ModelWish {
  std::string session_id;
  SessionScope scope = {};
  std::string model;
  // Blank for none. Where nothing is said the session keeps its own, if that was for this model.
  std::optional<std::string> reasoning_preset = {};
  std::optional<std::string> routing_mode = {};
  std::optional<ModelPoolBinding> binding = {};  // to the member of a pool that `model` names
  // What the caller believes: the session's model, and what `model` stands for.
  std::optional<std::string> expected_model = {};
  std::optional<std::string> expected_deployment = {};
  bool must_exist = false;
};

struct ModelSelected {
  std::string session_id;
  std::string model_id;
  std::optional<ModelPoolBinding> binding;
  std::optional<std::string> reasoning_model_id;  // for which the preset was chosen
  std::optional<std::string> reasoning_preset;
  std::optional<std::string> routing_mode;
  bool success = true;
  EngineModel engine;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id);
    f("modelId", it.model_id);
    f("modelPoolBinding", it.binding, null_when_absent);
    f("reasoningModelId", it.reasoning_model_id, null_when_absent);
    f("reasoningPreset", it.reasoning_preset, null_when_absent);
    f("routingMode", it.routing_mode, null_when_absent);
    f("success", it.success);
  }
};

struct SessionModelTarget {
  std::string session_id;
  ModelSelection selection;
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

// For any task. Every call may throw Failure.
class SessionModels {
 public:
  // Both have to outlive it.
  SessionModels(SessionStore& store, const DaemonModelCatalog& catalog)
      : store_(store), catalog_(catalog) {}

  // Sessions can be opened before the user has any models. Throws Failure for an engine that has
  // got none: what is said there must not go to whatever service it would take by itself.
  void require_model(const EngineSettings& config) const;

  // Changes what the session works with. When it throws nothing has changed.
  ModelSelected choose(const ModelWish& wish, const EventBus& events);

  // What the session's next turn goes by, with what the turn asks for, if anything: that holds on,
  // unless it is a passing wish. While a model is gone the default one stands in, and a preset that
  // the model hasn't got is dropped; the application hears of both. Without any models there is
  // none.
  EngineModel for_turn(const std::string& session_id, const std::optional<SessionMetadata>& session,
                       const TurnTerms& wish, const EventBus& events);

  // The same for a turn, which also notes whether the model is on this machine.
  void let_hear(const std::string& session_id, const std::optional<SessionMetadata>& session,
                const TurnTerms& wish, const std::string& model, Hearers service);

  // Lets a turn that waits for its model in vain go on with the one that is chosen meanwhile.
  void follow_choice(const std::string& session_id, EngineSettings& config) const;

  // Lets turns of a session without a record go on with a model. One that is gone is passed over.
  void propose(const std::string& session_id, const std::string& model);

  // Lets turns go on with another model, without storing it. The preset stays, if it can.
  EngineModel switch_to(const std::string& session_id, const std::string& model,
                        const EventBus& events);

  SessionModelTarget target(const std::string& session_id, const SessionScope& scope);

  void forget(const std::string& session_id) { applied_.lock()->erase(session_id); }

 private:
  // As the session's record has it.
  struct Stored {
    std::string model;
    std::optional<std::string> reasoning_preset;
    std::string reasoning_model;
    std::optional<std::string> service_tier;

    static Stored of(const std::optional<SessionMetadata>& session);
    bool operator==(const Stored&) const = default;
  };
  // What was last in use.
  struct Applied {
    std::string reference;
    std::string model_id;  // that the reference stood for
    std::optional<std::string> reasoning_preset;
    std::optional<std::string> routing_mode = {};
    std::optional<std::string> service_tier = {};
    std::optional<std::string> missing = {};  // as the user has heard; the model stands in for it
    std::weak_ptr<const ConfiguredModels> configured = {};  // when he heard it
    Stored stored = {};                                     // at that time
  };

  std::optional<DaemonModelCatalog::Resolved> bound_pool(
      const std::optional<SessionMetadata>& session, const std::string& reference) const;
  std::optional<Applied> applied(const std::string& session_id, const Stored& stored) const;
  void note(const std::string& session_id, Applied applied);
  void check_expectations(const ModelWish& wish, const std::optional<SessionMetadata>& session,
                          const std::string& current,
                          const std::optional<ResolvedModelConfig>& resolved) const;
  void store_wish(const std::string& session_id, const std::string& model,
                  const std::optional<std::string>& tier, Stored& stored);
  void store(const ModelWish& wish, const std::string& model_id, ModelSelected& selected);
  // Nothing when the model hasn't got it.
  std::optional<std::string> supported(const std::string& preset,
                                       const std::string& model_id) const;

  SessionStore& store_;
  const DaemonModelCatalog& catalog_;
  KeyedMutex<std::string> choosing_;
  Guarded<std::map<std::string, Applied>> applied_;  // by session
};

}  // namespace brask
