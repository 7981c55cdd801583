/*
 * Supplies the callbacks by which helper agents get their model, their limit and somebody who
 * hears their events. Settings are looked up at each call, so a change holds for the next helper
 * without building the host again. When a helper starts, `watch` announces it, prepares a bridge
 * for its events and, if it is a background task, enters it among the running helpers. The
 * callbacks refer to the stores they are given, and only the event bus is copied.
 */
#include "chat/live/subagent_host.h"

#include <algorithm>

#include "agent/tool.h"
#include "base/text/ascii.h"
#include "chat/events/event_bridge.h"
#include "chat/live/session_model.h"
#include "models/engine_settings.h"
#include "settings/config/global_config.h"

namespace brask {

namespace {

// What the user has chosen for a built-in agent, whose name may be written in any case.
std::optional<std::string> chosen_model(const ChosenSettings& chosen, const std::string& agent) {
  const auto& models = chosen.subagent_models;
  // The exact name goes first. With the keys "Explore" and "explore", each finds its own, while
  // "EXPLORE" gets whichever the container yields first.
  auto found = models.find(agent);
  if (found == models.end()) {
    found = std::ranges::find_if(
        models, [&](const auto& it) { return equal_ignoring_case(it.first, agent); });
  }
  return found == models.end() ? std::nullopt : std::optional(found->second);
}

// Some ids go out under two names: the child's as sessionId and childSessionId, the parent's turn
// as parentDialogTurnId and parentTurnId, and the tool call as parentToolCallId and toolCallId.
void tell_of(const SubagentStart& child, const EventBus& events) {
  const Json& parent = child.relationship;
  events.emit("agentic://subagent-session-linked",
              {{"sessionId", child.session_id},
               {"childSessionId", child.session_id},
               {"parentSessionId", parent["parentSessionId"]},
               {"parentDialogTurnId", parent["parentDialogTurnId"]},
               {"parentTurnId", parent["parentDialogTurnId"]},
               {"parentToolCallId", parent["parentToolCallId"]},
               {"toolCallId", parent["parentToolCallId"]},
               {"agentType", parent["subagentType"]},
               {"modelId", child.model},
               {"backgroundTaskId", child.task_id}});
  // Told after the link, so that a listener has heard of the child session before it hears about
  // its model.
  if (child.missing_model) {
    tell_model_fallback(child.session_id, *child.missing_model, child.model, events);
  }
}

}  // namespace

SubagentHost subagent_host(const ConfigStore& settings, const DaemonModelCatalog& models,
                           KernelJournalDirectory& journals, RunningHelpers& running,
                           TokenUsage& usage, const EventBus& events) {
  return {
      .use_model = [&models](const std::string& name,
                             EngineSettings& config) -> std::optional<std::string> {
        // Where the user has no such model the helper keeps that of its chat: he may have
        // chosen it so that nobody else sees the project.
        const bool is_slot =
            equal_ignoring_case(name, "fast") || equal_ignoring_case(name, "economy");
        // "fast" and "economy" stand for whatever the user has chosen for them; any other name is
        // resolved as a model.
        const auto model = is_slot ? models.chosen_as(name) : models.resolve_model(name);
        const Hearers chat(config.address());
        // `text` is who may read what the helper is given. A slot leaves that to the chat's
        // present model, while a named model narrows it to those whom both the chat and that name
        // allow.
        const Hearers text = is_slot ? chat : chat & models.hearers_of(name);
        // `config` is changed only here. Without a model, or with one outside `text`, it still has
        // the address of the chat's model.
        if (model && text.include(model->address())) {
          model->apply_to(config, text);
          return std::nullopt;
        }
        // The chat's own model may step in only if it is among `text` too. If the named model
        // allows fewer hearers than the chat does, this fails, and the helper doesn't start with
        // the wrong one.
        if (text.include(config.address())) return models.switched_off(name);
        throw ToolError(ToolError::Kind::failed,
                        "The model `" + name +
                            "` of this agent is switched off. It is on this machine, and no "
                            "other service gets to read what is meant for it.");
      },
      .chosen_model =
          [&settings](const std::string& agent) {
            // chosen_model() returns a copy, so the answer doesn't depend on how long this config
            // lives.
            return chosen_model(settings.config()->chosen, agent);
          },
      .most_at_once = [&settings] { return settings.config()->ai.subagent_max_concurrency; },
      .watch =
          [&journals, &running, &usage, events](const SubagentStart& child) {
            tell_of(child, events);
            const Json& parent = child.relationship;
            auto bridge = std::make_shared<DaemonEventBridge>(
                child.session_id, events, journals.get_or_create(child.session_id), usage);
            // The bridge has to know the prompt and the parent before it is handed out, since
            // events of the turn may arrive from then on.
            bridge->expect(child.turn_id,
                           {.user_input = child.prompt,
                            .user_message_metadata = Json{{"sessionRelationship", parent}},
                            .subagent_parent = {{"toolCallId", parent["parentToolCallId"]},
                                                {"sessionId", parent["parentSessionId"]},
                                                {"dialogTurnId", parent["parentDialogTurnId"]}}});
            // A helper without a task id isn't entered in `running`: its caller gets the bare
            // bridge.
            if (!child.task_id) return std::shared_ptr<EventSinkPort>(bridge);
            // This runs on the helper's own task.
            const std::string parent_id(parent["parentSessionId"].text().value_or(""));
            using Both = std::pair<std::shared_ptr<void>, std::shared_ptr<EventSinkPort>>;
            const auto both = std::make_shared<Both>(
                running.add({child.session_id, child.turn_id, parent_id, CancelToken::current()}),
                bridge);
            // This pointer leads to the bridge but owns the pair. The entry in `running` therefore
            // lasts as long as somebody holds the sink, and goes with the last holder, just after
            // the pair has let go of the bridge.
            return std::shared_ptr<EventSinkPort>(both, both->second.get());
          }};
}

}  // namespace brask
