#include "chat/live/subagent_host.h"

#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "chat/events/event_bridge.h"

namespace brask {

namespace {

std::optional<std::string> model_in(const Json& selection) {
  if (const auto model = selection.text()) return std::string(*model);
  const Json& kind = selection["kind"];
  if (kind == "inherit") return "inherit";
  const auto text = kind == "model"   ? deciding_text(selection, {"model_ref", "modelRef"})
                    : kind == "fixed" ? deciding_text(selection, {"model_id", "modelId"})
                                      : std::nullopt;
  return text ? std::optional(std::string(*text)) : std::nullopt;
}

// What the user has chosen for a built-in agent, whose name may be written in any case.
std::optional<std::string> chosen_model(const Json& settings, const std::string& agent) {
  const Json& chosen = settings["ai"]["agent_model_selections"]["subagents"]["builtin"];
  if (auto model = model_in(chosen[agent])) return model;
  if (!chosen.object()) return std::nullopt;
  for (const auto& [name, selection] : *chosen.object()) {
    if (!equal_ignoring_case(name, agent)) continue;
    if (auto model = model_in(selection)) return model;
  }
  return std::nullopt;
}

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
}

}  // namespace

SubagentHost subagent_host(const ConfigStore& settings, const DaemonModelCatalog& models,
                           KernelJournalDirectory& journals, TokenUsage& usage,
                           const EventBus& events) {
  return {.use_model =
              [&models](const std::string& name, CorvaleConfig& config) {
                if (const auto model = models.resolve_model(name)) model->apply_to(config);
              },
          .chosen_model =
              [&settings](const std::string& agent) {
                return chosen_model(*settings.document(), agent);
              },
          .most_at_once = [&settings] { return settings.config()->ai.subagent_max_concurrency; },
          .watch =
              [&journals, &usage, events](const SubagentStart& child) {
                tell_of(child, events);
                const Json& parent = child.relationship;
                auto bridge = std::make_shared<DaemonEventBridge>(
                    child.session_id, events, journals.get_or_create(child.session_id), usage,
                    [](const std::string&, std::uint64_t, std::uint64_t) {});
                bridge->expect(
                    child.turn_id,
                    {.user_input = child.prompt,
                     .user_message_metadata = Json{{"sessionRelationship", parent}},
                     .subagent_parent = {{"toolCallId", parent["parentToolCallId"]},
                                         {"sessionId", parent["parentSessionId"]},
                                         {"dialogTurnId", parent["parentDialogTurnId"]}}});
                return bridge;
              }};
}

}  // namespace brask
