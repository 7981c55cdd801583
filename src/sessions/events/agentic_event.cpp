/*
 * Turns JSON into agentic events and tells which session and turn an event concerns. Reading maps
 * former names of the main model to the present one, so the rest of the program meets only
 * "primary".
 */
#include "sessions/events/agentic_event.h"

#include "base/json/record_code.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<ToolEventData>;
template struct RecordCode<ModelRoundAttemptDiagnostic>;
template struct RecordCode<SubagentParentInfo>;

template <>
AgenticEvent RecordCode<AgenticEvent>::read(const Json& value) {
  ValueInput in(value);
  AgenticEvent event = JsonForm<AgenticEvent>::read(in);
  if (auto* fallback = std::get_if<events::SessionModelFallbackApplied>(&event)) {
    // What the user's main model was called before.
    const std::string_view model = trim(fallback->new_model_id);
    // The name is compared without the blanks around it, so " auto " is replaced too. Any other id
    // stays exactly as it was read.
    if (model == "default" || model == "auto") fallback->new_model_id = "primary";
  }
  return event;
}

std::optional<std::string_view> AgenticEvent::session_id() const {
  return std::visit(
      [](const auto& event) -> std::optional<std::string_view> { return event.session_id; },
      static_cast<const variant&>(*this));
}

std::optional<std::string_view> AgenticEvent::turn_id() const {
  return std::visit(
      [](const auto& event) -> std::optional<std::string_view> {
        // Goes by the exact name of the member, so an event that has only a source_turn_id yields
        // nothing.
        if constexpr (requires { event.turn_id; }) {
          return event.turn_id;
        } else {
          return std::nullopt;
        }
      },
      static_cast<const variant&>(*this));
}

}  // namespace brask
