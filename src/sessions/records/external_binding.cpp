#include "sessions/records/external_binding.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/json/first_member.h"
#include "base/time/wall_clock.h"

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
  for (const char* name : {"acpRemoteSessionId", "acpResumeStrategy", "acpLastResumeError",
                           "acpPendingTurn", "acpHistoryGap", "acpRestoreRequired",
                           "acpHistoryRepairAttempt", "acpRuntimeFromTurn", "acpSessionRefused"}) {
    custom.erase(name);
  }
  if (has_turns) {
    custom.set("acpSeedHistoryContextPending", true);
  } else {
    custom.erase("acpSeedHistoryContextPending");
  }
  session.custom_metadata = std::move(custom);
}

bool has_final_text(const DialogTurnData& turn) {
  return !turn.model_rounds.empty() && !turn.model_rounds.back().text_items.empty();
}

std::optional<DialogTurnData> unsent_turn(const SessionMetadata& session) {
  const Json& pending = session.custom("acpPendingTurn");
  if (!pending.object()) return std::nullopt;
  try {
    auto turn = from_json<DialogTurnData>(pending);
    if (turn.turn_id.empty() || turn.session_id != session.session_id) return std::nullopt;
    const auto now = static_cast<std::uint64_t>(unix_milliseconds());
    turn.status = TurnStatus::error;
    turn.error = "Session recovery was interrupted before the ACP prompt was sent.";
    turn.finish_reason = kNotSent;
    turn.has_final_response = false;
    turn.end_time = std::max(now, turn.start_time);
    turn.duration_ms = *turn.end_time - turn.start_time;
    return turn;
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

}  // namespace brask
