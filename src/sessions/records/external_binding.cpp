#include "sessions/records/external_binding.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/json/first_member.h"

namespace brask {

void begin_anew_with_external_agent(SessionMetadata& session, bool has_turns) {
  const bool external = session.agent_type.starts_with("acp:") ||
                        session.custom("sessionProvider").text() == "acp" ||
                        trimmed_text(session.custom("acpClientId"));
  if (!external) return;
  JsonObject custom = session.custom_members();
  const auto default_to = [&](const char* name, const std::optional<std::string>& value) {
    if (value && !trimmed_text(session.custom(name))) custom.set(name, *value);
  };
  const Json& options = session.custom("acpSessionOptions");
  default_to("acpDefaultModelId", trimmed_text(options["currentModelId"]));
  if (const JsonArray* choices = options["configOptions"].array()) {
    const auto is_thought = [](const Json& choice) {
      const auto id = choice["id"].text();
      return (choice["category"].text() == "thought_level" || id == "thinking" ||
              id == "thought_level") &&
             trimmed_text(choice["currentValue"]);
    };
    const auto thought = std::ranges::find_if(*choices, is_thought);
    if (thought != choices->end()) {
      default_to("acpDefaultReasoningPreset", trimmed_text((*thought)["currentValue"]));
    }
  }
  for (const char* name :
       {"acpRemoteSessionId", "acpResumeStrategy", "acpLastResumeError", "acpPendingTurn",
        "acpHistoryGap", "acpRestoreRequired", "acpHistoryRepairAttempt", "acpRuntimeFromTurn"}) {
    custom.erase(name);
  }
  if (has_turns) {
    custom.set("acpSeedHistoryContextPending", true);
  } else {
    custom.erase("acpSeedHistoryContextPending");
  }
  session.custom_metadata = std::move(custom);
}

}  // namespace brask
