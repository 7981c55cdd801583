/*
 * Settles which model, reasoning preset and service tier a session's turns run with. The session's
 * record holds what was chosen, and applied_ holds what was last used, together with a snapshot
 * (Stored) of the record; once the record reads differently, such a note no longer counts.
 * for_turn merges the turn's wish, the note and the record, while choose writes the record and
 * switch_to only the note. choose, switch_to and target take the session's lock in choosing_, so
 * they run one after another. let_hear and check_may_hear keep a chat with a local model from
 * going to another service unasked.
 */
#include "chat/live/session_model.h"

#include <algorithm>
#include <array>

#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "sessions/records/local_model.h"
#include "sessions/store/catalog_events.h"

namespace brask {

template struct RecordCode<SessionModelTarget>;
template struct RecordCode<ModelSelected>;

namespace {

constexpr std::string_view kBinding = "modelPoolBinding";

// These stand for whatever the user has made them.
bool is_slot(std::string_view model) {
  constexpr std::array<std::string_view, 5> kSlots = {"primary", "default", "economy", "fast",
                                                      "auto"};
  // Case doesn't matter, but the whole name has to match: `Fast` is a slot, `fast-2` is not.
  return std::ranges::find(kSlots, to_lower(model)) != kSlots.end();
}

bool has_binding(const std::optional<SessionMetadata>& session) {
  // A binding that was set to null counts as none.
  return session && !session->custom(kBinding).is_null();
}

void tell_dropped(const std::string& session_id, const std::string& preset,
                  const std::string& model, const EventBus& events) {
  events.emit(
      "agentic://session-reasoning-preset-auto-cleared",
      {{"sessionId", session_id},
       {"previousPresetId", preset},
       {"reason", "Reasoning preset `" + preset + "` is not supported by model `" + model + "`"}});
}

}  // namespace

void tell_model_fallback(const std::string& session_id, const std::string& from,
                         const std::string& to, const EventBus& events) {
  events.emit(
      "agentic://session-model-fallback-applied",
      {{"sessionId", session_id},
       {"previousModelId", from},
       {"newModelId", to},
       {"reason", "Configured model `" + from + "` is unavailable; fell back to `" + to + "`"}});
}

void EngineModel::apply_to(EngineSettings& config) const {
  // Without a model the one in config stays, but effort and tier are overwritten below even when
  // they are empty.
  if (model) model->apply_to(config, Hearers::as_chosen());
  config.reasoning_effort = reasoning_preset;
  config.service_tier = service_tier;
}

void check_may_hear(const SessionMetadata& chat, const DaemonModelCatalog& catalog,
                    std::string_view reference, const std::string& id, Hearers service) {
  const std::string local(chat.custom(kLocalModel).text().value_or(""));
  // Nothing is held back when the service is on this machine, when no local model is noted, or
  // when the noted one can still be resolved.
  if (service.are_here_only() || local.empty() || catalog.resolve_model(local)) return;
  // Only a model named outright lets the chat go elsewhere. With the local model gone, `auto` that
  // leads to `m1` throws, while `m1` itself goes on. A slot doesn't say who will hear the chat.
  const auto chosen = is_slot(reference) ? std::nullopt : catalog.resolve_model(reference);
  if (chosen && chosen->catalog_model_id == id) return;
  throw Failure(
      "The model `" + local + "` of this chat can't be used, and `" + id +
      "` isn't told what was said to it on this machine. Choose a model for the chat to go "
      "on with that.");
}

void SessionModels::require_model(const EngineSettings& config) const {
  if (!config.catalog_model_id) throw catalog_.unresolved("primary");
}

SessionModels::Stored SessionModels::Stored::of(const std::optional<SessionMetadata>& session) {
  if (!session) return {};
  const Json& preset = session->custom("reasoningPreset");
  // These values are also compared as a whole in applied, so a field added here makes notes lapse
  // when it changes in the record.
  return {.model = std::string(trim(session->model_name)),
          .reasoning_preset =
              trimmed_text(preset.is_null() ? session->custom("reasoning_preset") : preset),
          .reasoning_model =
              std::string(session->custom("reasoningModelId").text().value_or(session->model_name)),
          .service_tier = first_text(session->custom_metadata.value_or(Json()),
                                     {"serviceTier", "service_tier"})};
}

std::optional<SessionModels::Applied> SessionModels::applied(const std::string& session_id,
                                                             const Stored& stored) const {
  const auto all = applied_.lock();
  const auto found = all->find(session_id);
  // A note made while the record said `a` is passed over once it says `b`, whoever wrote that. The
  // note stays in the map, though, where follow_choice still finds it.
  return found != all->end() && found->second.stored == stored ? std::optional(found->second)
                                                               : std::nullopt;
}

void SessionModels::note(const std::string& session_id, Applied applied) {
  applied_.lock()->insert_or_assign(session_id, std::move(applied));
}

std::optional<std::string> SessionModels::supported(const std::string& preset,
                                                    const std::string& model_id) const {
  const auto known = catalog_.reasoning_of(model_id);
  // Where the catalog knows nothing about the model's reasoning, the preset passes unchanged.
  // Otherwise it comes back in the catalog's spelling, or empty if the model doesn't have it.
  return known ? known->canonical(preset) : std::optional(preset);
}

// All of the pool that the session is bound to, if the reference is to the member that was taken.
std::optional<DaemonModelCatalog::Resolved> SessionModels::bound_pool(
    const std::optional<SessionMetadata>& session, const std::string& reference) const {
  if (!has_binding(session)) return std::nullopt;
  const Json& binding = session->custom(kBinding);
  const auto pool = binding["poolId"].text();
  // The binding speaks only for the member it names. A turn that asks for another model is
  // resolved outside the pool.
  if (!pool || binding["modelId"] != reference) return std::nullopt;
  try {
    if (auto model = catalog_.resolve_pool(*pool, reference)) {
      // If the pool gives `b` where `a` was asked for, `a` is returned as the missing one, and
      // for_turn treats this like other fallbacks.
      const bool is_other = model->catalog_model_id != reference;
      return {{*std::move(model), is_other ? std::optional(reference) : std::nullopt}};
    }
  } catch (const Failure&) {
    // The pool is gone.
  }
  // Without a result the caller goes on with the reference as with a model that has no pool.
  return std::nullopt;
}

EngineModel SessionModels::for_turn(const std::string& session_id,
                                    const std::optional<SessionMetadata>& session,
                                    const TurnTerms& wish, const EventBus& events) {
  Stored stored = Stored::of(session);
  // This has to be read before store_wish, which changes the record and stored with it: the note
  // would no longer match then, and its preset and routing would be lost.
  const auto before = applied(session_id, stored);
  auto tier = filled(wish.service_tier);
  std::string reference(trim(wish.model.value_or("")));
  // A turn's model gets into the record only if that has none, but a tier that differs from the
  // stored one is written whatever the model.
  const bool is_new =
      (tier && tier != stored.service_tier) || (stored.model.empty() && !reference.empty());
  if (is_new && session && !wish.is_passing) store_wish(session_id, reference, tier, stored);
  // The tier is the one asked for, else the one last used, else the stored one.
  if (!tier && before) tier = before->service_tier;
  if (!tier) tier = stored.service_tier;
  // A turn that takes the stored model passes over the one last used, unless the record names
  // none.
  const bool may_stay = !wish.takes_stored_model || stored.model.empty();
  // A slot in the record is resolved anew for the turn, since what it stands for may have changed.
  if (reference.empty() && before && may_stay && !is_slot(stored.model)) {
    reference = before->reference;
  }
  if (reference.empty()) reference = stored.model;
  auto chosen = bound_pool(session, reference);
  if (!chosen) chosen = catalog_.model_of_chat(reference);
  // With no model at all, the preset goes back unchecked and no note is made.
  if (!chosen) return {std::nullopt, wish.reasoning_preset, tier};
  auto& [resolved, fallback_from] = *chosen;
  // This is a copy because resolved is moved from in the returns below.
  const std::string id = resolved.catalog_model_id;
  // After each change of the settings it is told again: the model may have been there meanwhile.
  const auto configured = catalog_.configured();
  const bool has_heard = before && before->model_id == id && before->missing == fallback_from &&
                         before->configured.lock() == configured;
  // Who looks on hears that another service gets all of the chat. Of a turn that comes by itself he
  // would hear too late.
  const bool is_by_itself = wish.takes_stored_model || !wish.part_of.empty();
  // Once somebody was told of the fallback and it was noted, turns that come by themselves pass
  // here too. The throw comes before the note, so until then they keep failing.
  if (fallback_from && !has_heard && is_by_itself && catalog_.may_be_here(*fallback_from) &&
      !Hearers::here_only().include(resolved.address())) {
    throw Failure("The model `" + *fallback_from +
                  "` of this chat can't be used, and what was said to it isn't told to `" + id +
                  "` while nobody looks on. Switch it on, or choose another one for the chat.");
  }
  if (fallback_from && !has_heard) tell_model_fallback(session_id, *fallback_from, id, events);

  auto preset = wish.reasoning_preset;
  // A preset belongs to a model. The last one used counts only if the model is still the same, and
  // even if it is empty, the stored one isn't asked for then. For another model the stored preset
  // counts if it was stored for that one.
  if (!preset && before && before->model_id == id) {
    preset = before->reasoning_preset;
  } else if (!preset && stored.reasoning_model == id) {
    preset = stored.reasoning_preset;
  }
  const auto usable = preset ? supported(*preset, id) : std::nullopt;
  if (preset && !usable) tell_dropped(session_id, *preset, id, events);
  // A passing turn leaves no note, so the next turn starts from what held before it.
  if (wish.is_passing && session) return {std::move(resolved), usable, tier};
  // The choice stays, so the session goes back to its model as soon as that is there again.
  note(session_id, {.reference = reference,
                    .model_id = id,
                    .reasoning_preset = usable,
                    .routing_mode = before ? before->routing_mode : std::nullopt,
                    .service_tier = tier,
                    .missing = fallback_from,
                    .configured = configured,
                    .stored = stored});
  return {std::move(resolved), usable, tier};
}

void SessionModels::let_hear(const std::string& session_id,
                             const std::optional<SessionMetadata>& session, const TurnTerms& wish,
                             const std::string& id, Hearers service) {
  if (!session) return;
  // The check comes before the record is changed, and passing turns go through it as well.
  check_may_hear(*session, catalog_, filled(wish.model).value_or(session->model_name), id, service);
  const bool is_here = service.are_here_only();
  // The record names the model while the chat stays on this machine, and nothing once another
  // service has heard it. From then on check_may_hear has nothing to hold back.
  const std::string hears = is_here ? id : "";
  if (wish.is_passing || hears == session->custom(kLocalModel).text().value_or("")) return;
  store_.change_native(session_id, {}, [&](SessionMetadata& chat) {
    chat.set_custom(kLocalModel, is_here ? Json(hears) : Json());
  });
}

void SessionModels::follow_choice(const std::string& session_id, EngineSettings& config) const {
  // The lambda has its own copy of session_id because it lives on in renew_route after this call.
  // It takes the note without comparing the record.
  const auto chosen = [this, session_id]() -> std::optional<Applied> {
    const auto all = applied_.lock();
    const auto found = all->find(session_id);
    return found == all->end() ? std::nullopt : std::optional(found->second);
  };
  const auto before = chosen();
  if (!before) return;
  // The model in the last note is taken for the one in config, so this belongs after the note was
  // made. The object has to outlive config, which now holds a pointer to it.
  config.renew_route = [=, this, id = before->model_id,
                        renew = config.renew_route](EngineSettings& now) {
    const auto latest = chosen();
    // If the turn began with `a` and the user has since chosen `b`, `b` is applied and followed
    // from there. If it is still `a`, or `b` can't be resolved, the earlier renew_route decides,
    // and without one the answer is true.
    const bool is_other = latest && latest->model_id != id;
    if (auto model = is_other ? catalog_.resolve_model(latest->model_id) : std::nullopt) {
      EngineModel{std::move(model), latest->reasoning_preset, latest->service_tier}.apply_to(now);
      follow_choice(session_id, now);
      return true;
    }
    return !renew || renew(now);
  };
}

// After a restart the chat would cost something else. Where nobody has chosen a model, the one that
// a turn asks for is the chat's: else other windows and who writes its title would take the usual
// one. What can't be stored holds for now.
void SessionModels::store_wish(const std::string& session_id, const std::string& model,
                               const std::optional<std::string>& tier, Stored& stored) {
  attempt<Failure>("chat", "What a turn asks for isn't stored in " + session_id, [&] {
    store_.change_native(session_id, {}, [&](SessionMetadata& session) {
      if (is_blank(session.model_name)) session.model_name = model;
      if (tier) {
        // Only one spelling of the key is kept, so the two can't contradict each other.
        session.set_custom("service_tier", Json());
        session.set_custom("serviceTier", *tier);
      }
      // The caller puts this snapshot into its note. With the old one the note would not match the
      // record at the next turn.
      stored = Stored::of(session);
    });
  });
}

void SessionModels::propose(const std::string& session_id, const std::string& model) {
  // An empty Stored is what a session without a record gives, so a note made before there is a
  // record isn't replaced. The proposal is noted with the same empty snapshot and lapses once the
  // record names a model.
  if (applied(session_id, {})) return;
  if (const auto resolved = catalog_.resolve_model(model)) {
    const std::string& id = resolved->catalog_model_id;
    note(session_id, {.reference = id, .model_id = id});
  }
}

EngineModel SessionModels::switch_to(const std::string& session_id, const std::string& model,
                                     const EventBus& events) {
  const auto alone = choosing_.lock(session_id);
  auto [resolved, fallback_from] = catalog_.resolve_model_with_fallback(model);
  const std::string id = resolved.catalog_model_id;
  // The record is only read. The switch lives in the note and ends when the record's model, preset
  // or tier is changed.
  const Stored stored = Stored::of(store_.find_metadata(session_id));
  const auto before = applied(session_id, stored);
  // Unlike in for_turn, the preset is carried over to a different model, if that supports it.
  const auto preset = before ? before->reasoning_preset : stored.reasoning_preset;
  const auto tier = before ? before->service_tier : stored.service_tier;
  const auto usable = preset ? supported(*preset, id) : std::nullopt;
  if (preset && !usable) tell_dropped(session_id, *preset, id, events);
  if (fallback_from) tell_model_fallback(session_id, *fallback_from, id, events);
  note(session_id, {.reference = fallback_from.value_or(id),
                    .model_id = id,
                    .reasoning_preset = usable,
                    .routing_mode = before ? before->routing_mode : std::nullopt,
                    .service_tier = tier,
                    .missing = fallback_from,
                    .configured = catalog_.configured(),
                    .stored = stored});
  return {std::move(resolved), usable, tier};
}

void SessionModels::check_expectations(const ModelWish& wish,
                                       const std::optional<SessionMetadata>& session,
                                       const std::string& current,
                                       const std::optional<ResolvedModelConfig>& resolved) const {
  if (wish.expected_model) {
    if (has_binding(session)) throw Failure("Session model changed to a model pool");
    // Unknown references give an empty id, which is why emptiness is checked below: two unknown
    // models would otherwise pass for the same.
    const auto id_of = [&](const std::string& reference) {
      const auto found = catalog_.resolve_model(reference);
      return found ? found->catalog_model_id : "";
    };
    // `fast` and `m1` are the same if both resolve to `m1`. When a deployment is expected too,
    // only equal names will do.
    const bool is_same =
        current == *wish.expected_model || (!wish.expected_deployment && !id_of(current).empty() &&
                                            id_of(current) == id_of(*wish.expected_model));
    if (!is_same) throw Failure("Session model changed before applying reasoning");
  }
  // This looks at the model being chosen, not at the session's current one.
  if (wish.expected_deployment &&
      (!resolved || resolved->catalog_model_id != *wish.expected_deployment)) {
    throw Failure("Draft or session model deployment changed before applying reasoning");
  }
}

ModelSelected SessionModels::choose(const ModelWish& wish, const EventBus& events) {
  const std::string& session_id = wish.session_id;
  const std::string model(trim(wish.model));
  if (is_blank(session_id)) throw Failure("sessionId is required");
  if (model.empty()) throw Failure("modelName or modelId is required");
  // From here to the note nobody else may choose for the session, since the checks below rest on
  // the record and note read under this lock.
  const auto alone = choosing_.lock(session_id);

  const auto resolved = catalog_.resolve_model(model);
  // The others of the pool stand in until the chosen one can be used, as the next turn tells.
  const bool has_stand_in =
      !resolved && wish.binding && catalog_.resolve_pool(wish.binding->pool_id);
  if (!resolved && !has_stand_in && !is_slot(model) && catalog_.default_model_id()) {
    throw catalog_.unresolved(model);
  }
  const std::string id = resolved ? resolved->catalog_model_id : model;
  const auto session = store_.find_native(session_id, wish.scope);
  const Stored stored = Stored::of(session);
  const auto before = applied(session_id, stored);
  if (!session && !before && wish.must_exist) {
    throw Failure("Session not found in the selected workspace");
  }
  std::string current = stored.model;
  if (current.empty()) current = before ? before->model_id : "primary";
  check_expectations(wish, session, current, resolved);

  std::optional<std::string> preset;
  if (wish.reasoning_preset) {
    // A preset that is given but blank is meant to clear the old one, so nothing is carried over
    // for it.
    preset = trimmed_text(*wish.reasoning_preset);
  } else if (before ? before->model_id == id : !session || stored.reasoning_model == id) {
    preset = before ? before->reasoning_preset : stored.reasoning_preset;
  }
  const auto usable = preset ? supported(*preset, id) : std::nullopt;
  const bool is_dropped = preset && !usable;
  // A preset asked for outright is refused if the model is known to have others. One carried over,
  // or asked of a model without known presets, is dropped, and that is told at the end.
  if (is_dropped && wish.reasoning_preset) {
    const auto known = catalog_.reasoning_of(id);
    if (known && !known->presets.empty()) {
      throw Failure("Unsupported reasoning preset `" + *preset + "` for model `" + id + "`");
    }
  }
  if (wish.binding) {
    if (!session) throw Failure("A pool binding needs a persisted session target");
    if ((!resolved && !has_stand_in) || id != wish.binding->model_id) {
      throw Failure("Model pool member is not an available deployment");
    }
  }

  ModelSelected selected{
      .session_id = session_id,
      .model_id = model,
      .binding = wish.binding,
      .reasoning_model_id = usable ? std::optional(id) : std::nullopt,
      .reasoning_preset = usable,
      .routing_mode = wish.routing_mode || !before ? wish.routing_mode : before->routing_mode,
      .engine = {resolved, usable, before ? before->service_tier : stored.service_tier}};
  // The record is written before the note, so a failure here leaves the old note in force. Without
  // a record or a note, a wish that names a place is refused, and one that names none lives in the
  // note alone.
  if (session) {
    store(wish, model, selected);
    // Other windows show it as well.
    if (stored.model != model) emit_session_changed(events, session_id);
  } else if (!before && (wish.scope.workspace_id || wish.scope.workspace_path ||
                         wish.scope.project_workspace_id || wish.scope.project_workspace_path)) {
    throw Failure("Session not found in the selected workspace");
  }
  // The record is read again because store has just changed it. With the earlier snapshot the note
  // would lapse at once.
  note(session_id, {.reference = model,
                    .model_id = id,
                    .reasoning_preset = usable,
                    .routing_mode = selected.routing_mode,
                    .service_tier = selected.engine.service_tier,
                    .stored = Stored::of(store_.find_native(session_id, wish.scope))});
  if (is_dropped) tell_dropped(session_id, *preset, model, events);
  return selected;
}

void SessionModels::store(const ModelWish& wish, const std::string& model,
                          ModelSelected& selected) {
  store_.change_native(wish.session_id, wish.scope, [&](SessionMetadata& session) {
    if (selected.binding) {
      // The generation goes up with each binding, from 4 to 5 for example. It has to be set before
      // the binding is turned into JSON, and the caller gets it back through selected.
      const auto before = session.custom(kBinding)["generation"].natural().value_or(0);
      selected.binding->generation = std::max(before, before + 1);  // the largest number stays
    }
    session.set_custom(kBinding, to_json(selected.binding));
    // The user has now chosen a model outright, so the local one no longer restricts who may hear
    // the chat.
    session.set_custom(kLocalModel, Json());
    // Stored::of falls back to this key when the other is null, so a preset left here would come
    // back after it was cleared.
    session.set_custom("reasoning_preset", Json());
    session.set_custom("reasoningPreset", selected.reasoning_preset);
    session.set_custom("reasoningModelId", selected.reasoning_model_id);
    // A blank routing mode leaves the one in the record as it is.
    if (!is_blank(wish.routing_mode.value_or(""))) {
      session.set_custom("routingMode", trim(*wish.routing_mode));
    }
    session.model_name = model;
  });
}

SessionModelTarget SessionModels::target(const std::string& session_id, const SessionScope& scope) {
  const auto alone = choosing_.lock(session_id);
  const auto session = store_.find_native(session_id, scope);
  const Stored stored = Stored::of(session);
  const auto before = applied(session_id, stored);
  if (!session && !before) throw Failure("Session not found in the selected workspace");
  std::string model = stored.model;
  if (model.empty()) model = before ? before->model_id : "primary";

  SessionModelTarget target{.session_id = session_id, .selection = ModelChoice{model}};
  // A bound session is described by its pool alone: it returns before the preset is looked at. A
  // binding whose member isn't the record's model throws instead of picking one of them.
  if (has_binding(session)) {
    target.binding = from_json<ModelPoolBinding>(session->custom(kBinding));
    if (target.binding->model_id != model) {
      throw Failure("Model pool binding does not match the session deployment");
    }
    target.selection = PoolChoice{target.binding->pool_id};
    return target;
  }
  // With a record its own values count, even if a note exists. Without one there is a note, or the
  // check above would have thrown.
  const auto preset = session ? stored.reasoning_preset : before->reasoning_preset;
  const std::string owner = session ? stored.reasoning_model : model;
  const auto resolved = catalog_.resolve_model(model);
  // The preset is shown only if the model resolves to the one it was stored for. If it was stored
  // for `a` and the model now leads to `b`, the target has none.
  if (preset && resolved && resolved->catalog_model_id == owner) {
    target.reasoning_preset = supported(*preset, owner);
    if (target.reasoning_preset) target.reasoning_model_id = owner;
  }
  return target;
}

}  // namespace brask
