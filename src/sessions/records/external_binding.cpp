/*
 * Works on the "acp" members in a session's custom metadata. Cutting the tie first saves the
 * current model and depth of thought as defaults, then clears what belonged to the old
 * counterpart, "acpPendingTurn" included. Whoever wants the turn that was never sent has to ask
 * unsent_turn before that.
 */
#include "sessions/records/external_binding.h"

#include <algorithm>
#include <string>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/time/wall_clock.h"

namespace brask {

void begin_anew_with_external_agent(SessionMetadata& session, bool has_turns) {
  const bool external = session.agent_type.starts_with("acp:") ||
                        session.custom("sessionProvider").text() == "acp" ||
                        trimmed_text(session.custom("acpClientId"));
  if (!external) return;
  // A default that the session already has wins over the value from its options.
  const auto default_to = [&](const char* name, const std::optional<std::string>& value) {
    if (value && !trimmed_text(session.custom(name))) session.set_custom(name, *value);
  };
  // A copy, because custom gives a reference into the metadata that default_to changes.
  const Json options = session.custom("acpSessionOptions");
  default_to("acpDefaultModelId", trimmed_text(options["currentModelId"]));
  for (const Json& choice : elements(options["configOptions"])) {
    const auto id = choice["id"].text();
    const bool is_thought =
        choice["category"].text() == "thought_level" || id == "thinking" || id == "thought_level";
    const auto level = is_thought ? trimmed_text(choice["currentValue"]) : std::nullopt;
    // An option without a usable value doesn't end the search; the first one with a value does.
    if (!level) continue;
    default_to("acpDefaultReasoningPreset", level);
    break;
  }
  for (const char* name : {"acpRemoteSessionId", "acpResumeStrategy", "acpLastResumeError",
                           "acpPendingTurn", "acpHistoryGap", "acpRestoreRequired",
                           "acpHistoryRepairAttempt", "acpRuntimeFromTurn", "acpSessionRefused"}) {
    // Setting null removes the member.
    session.set_custom(name, Json());
  }
  session.set_custom("acpSeedHistoryContextPending", has_turns ? Json(true) : Json());
}

// Only the last round counts: a text followed by a round of mere tool calls isn't final.
bool has_final_text(const DialogTurnData& turn) {
  return !turn.model_rounds.empty() && !turn.model_rounds.back().text_items.empty();
}

std::optional<DialogTurnData> unsent_turn(const SessionMetadata& session) {
  const Json& pending = session.custom("acpPendingTurn");
  if (!pending.object()) return std::nullopt;
  try {
    auto turn = from_json<DialogTurnData>(pending);
    if (turn.turn_id.empty() || turn.session_id != session.session_id) return std::nullopt;
    turn.status = TurnStatus::error;
    turn.error = "Session recovery was interrupted before the ACP prompt was sent.";
    turn.finish_reason = kNotSent;
    turn.has_final_response = false;
    // If the clock was set back, say from 5000 to 4000, the end becomes 5000 and the duration 0
    // instead of falling below zero.
    turn.end_time = std::max(now_ms(), turn.start_time);
    turn.duration_ms = *turn.end_time - turn.start_time;
    return turn;
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

}  // namespace brask
