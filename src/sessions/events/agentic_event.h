// AgenticEvent: something that happened in a session, from its creation to a piece of
// streamed text.
#pragma once

#include <optional>
#include <string_view>

#include "sessions/events/context_events.h"
#include "sessions/events/review_events.h"
#include "sessions/events/round_events.h"
#include "sessions/events/session_events.h"
#include "sessions/events/turn_events.h"

namespace brask {

// from_json reads an object with the name of the kind in "type". Nothing writes one:
// see frontend_event.h for what the application hears.
struct AgenticEvent
    : Tagged<"type", events::SessionCreated, events::SessionStateChanged,
             events::SessionHistoryChanged, events::SessionDeleted, events::SessionTitleGenerated,
             events::PromptSuggestionGenerated, events::ImageAnalysisStarted,
             events::ImageAnalysisCompleted, events::DialogTurnStarted,
             events::SubagentSessionLinked, events::SubagentWakeup, events::DialogTurnCompleted,
             events::TurnBudgetStopped, events::DialogTurnCancelled, events::DialogTurnInterrupted,
             events::DialogTurnRecovered, events::DialogTurnFailed, events::TokenUsageUpdated,
             events::ContextCompressionStarted, events::ContextCompressionProgress,
             events::ContextCompressionCompleted, events::ContextCompressionFailed,
             events::ThreadGoalUpdated, events::ModelRoundStarted,
             events::ModelRoundAttemptSuperseded, events::ModelRoundCompleted, events::TextChunk,
             events::ThinkingChunk, events::ToolEvent, events::DeepReviewQueueStateChanged,
             events::SystemError, events::UserSteeringInjected, events::SessionModelFallbackApplied,
             events::SessionReasoningPresetAutoCleared> {
  using Tagged::Tagged;

  // Nothing for errors of the system that concern no session.
  std::optional<std::string_view> session_id() const;
  // The turn that the event belongs to, if it is about one.
  std::optional<std::string_view> turn_id() const;
};

template <>
AgenticEvent RecordCode<AgenticEvent>::read(const Json& value);

}  // namespace brask
