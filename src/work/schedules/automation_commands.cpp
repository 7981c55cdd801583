#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "work/commands.h"
#include "work/schedules/automation_requests.h"
#include "work/schedules/automations.h"

namespace brask {

namespace {

// The event that an application sends to try out automations, as if it had happened.
AutomationEvent test_event(AutomationEvent event) {
  std::string& source = event.source;
  source = to_lower(trim(source));
  if (source != "github" && source != "webhook") {
    throw Failure("unsupported automation test event source: " + source);
  }
  const auto require = [&](const std::optional<std::string>& value, const char* name) {
    if (!filled(value)) throw Failure(source + " test event requires " + name);
  };
  if (source == "webhook") {
    require(event.path, "path");
    event.kind = source;
    event.action.reset();
    event.repository.reset();
    return event;
  }
  require(event.kind, "kind");
  require(event.repository, "repository");
  event.path.reset();
  // Known ones by their own names, all others as they came.
  if (const auto known = from_word<GithubEvent>(trim(event.kind))) event.kind = to_word(*known);
  return event;
}

}  // namespace

constexpr Taking kSavesAutomation = saves("automation", {"id"});

void add_automation_commands(Router& router, Automations& automations) {
  router.add("brask_automations_list", [&](Call&) -> Json {
    JsonArray views;
    for (const StoredAutomation& it : automations.list()) views.push_back(it.view());
    return {{"automations", std::move(views)}};
  });
  router.add("brask_automations_get", [&](Call& call) {
    return automations.get(call.read<AutomationIdRequest>().id).view();
  });
  router.add("brask_automations_create",
             [&](Call& call) { return automations.create(call.read<AutomationInput>()).view(); });
  router.add("brask_automations_update", kSavesAutomation, [&](Call& call) {
    const std::string id = call.read<AutomationIdRequest>().id;
    return automations.update(id, call.read<AutomationInput>()).view();
  });
  router.add("brask_automations_delete", kSavesAutomation, [&](Call& call) -> Json {
    return {{"deleted", automations.remove(call.read<AutomationIdRequest>().id)}};
  });
  router.add("brask_automations_set_enabled", kSavesAutomation, [&](Call& call) {
    const auto request = call.read<SetAutomationEnabledRequest>();
    return automations.set_enabled(request.id, request.enabled).view();
  });
  router.add("brask_automations_runs", [&](Call& call) -> Json {
    constexpr std::uint32_t kUsual = 50, kMost = 200;
    const auto request = call.read<AutomationRunsRequest>();
    const std::uint32_t most = std::clamp(request.limit.value_or(kUsual), 1U, kMost);
    return {{"runs", to_json(automations.runs(request.id, most))}};
  });
  router.add("brask_automations_test_event", [&](Call& call) {
    return to_json(automations.handle(test_event(call.read<AutomationEvent>())));
  });
}

}  // namespace brask
