/*
 * Turns a named payload back into a typed event and hands it to the session's journal.
 * journal_event() looks up the name in kRows, checks the ids of session and turn, lets the row's
 * reader build the event, and then fills in the ids. A reader gives up by returning nothing or by
 * throwing, and both end as an empty result. record_and_attach() passes a successful result to the
 * journal and puts the cursor it gets into the same payload.
 */
#include "sessions/events/journal_event.h"

#include <algorithm>
#include <iterator>

#include "base/json/first_member.h"
#include "base/json/text_of.h"
#include "sessions/events/agentic_event.h"

namespace brask {

namespace {

using namespace events;

// Reads all but the ids of session and turn. value() throws where a member is needed.
using Event = std::optional<AgenticEvent>;
// `read` is a plain function pointer, so the lambdas in the table can't capture anything. The
// events they return still lack session_id and turn_id, which set_ids() adds.
struct Row {
  std::string_view name;
  Event (*read)(const Json& in);
};

// The names have to be spelled as channel() in frontend_event.cpp spells a tag, "ToolEvent" as
// "tool-event". An event whose name has no row is not kept. In the readers, value() marks what an
// event can't do without, while value_or() and a bare optional let a member be absent.
constexpr Row kRows[] = {
    {"agentic://text-chunk",
     [](const Json& in) -> Event {
       // Undoes adapt() for ThinkingChunk, which sends thinking over the text channel. The renamed
       // members "text" and "isThinkingEnd" are listed before the event's own names, "content" and
       // "isEnd".
       if (in["contentType"].text() == "thinking") {
         return ThinkingChunk{
             .round_id = text_of(in["roundId"]).value(),
             .content = text_or(first_member(in, {"text", "content"})),
             .is_end = first_member(in, {"isThinkingEnd", "isEnd"}).boolean().value_or(false)};
       }
       return TextChunk{.round_id = text_of(in["roundId"]).value(), .text = text_or(in["text"])};
     }},
    {"agentic://thinking-chunk",
     [](const Json& in) -> Event {
       // Here the members have the event's own names, as they are before adapt() renames them.
       return ThinkingChunk{.round_id = text_of(in["roundId"]).value(),
                            .content = text_or(in["content"]),
                            .is_end = in["isEnd"].boolean().value_or(false)};
     }},
    {"agentic://tool-event",
     [](const Json& in) -> Event {
       // Refers into the payload without copying, so the test below costs little even for a large
       // step.
       const Json& step = in["toolEvent"];
       // The journal wouldn't keep it, and it can be large.
       if (step["event_type"].text() == tool_events::StreamChunk::tag) return std::nullopt;
       // A JsonError thrown by from_json ends in journal_event() as no event.
       return ToolEvent{.round_id = text_of(in["roundId"]).value(),
                        .tool_event = from_json<ToolEventData>(step)};
     }},
    {"agentic://model-round-attempt-superseded",
     [](const Json& in) -> Event {
       return ModelRoundAttemptSuperseded{
           .round_id = text_of(in["roundId"]).value(),
           .diagnostic = from_json<ModelRoundAttemptDiagnostic>(in["diagnostic"])};
     }},
    {"agentic://dialog-turn-started",
     [](const Json& in) -> Event {
       // Nothing here is needed beyond the ids: without "turnIndex" the turn counts as 0.
       // original_user_input stays optional, so that an absent one can be told from an empty one.
       return DialogTurnStarted{.turn_index = in["turnIndex"].natural().value_or(0),
                                .user_input = text_or(in["userInput"]),
                                .original_user_input = text_of(in["originalUserInput"]),
                                .user_message_metadata = in["userMessageMetadata"]};
     }},
    {"agentic://model-round-started",
     [](const Json& in) -> Event {
       // Needs a round id, but an absent "roundIndex" becomes 0, which looks the same as the index
       // 0.
       return ModelRoundStarted{.round_id = text_of(in["roundId"]).value(),
                                .round_group_id = text_of(in["roundGroupId"]),
                                .round_index = in["roundIndex"].natural().value_or(0),
                                .model_config_id = text_or(in["modelConfigId"]),
                                .effective_model_name = text_or(in["effectiveModelName"])};
     }},
    {"agentic://model-round-completed",
     [](const Json& in) -> Event {
       // The timings stay optional, so one that wasn't measured doesn't turn into 0 ms. Absent
       // "hasToolCalls" is read as false.
       return ModelRoundCompleted{.round_id = text_of(in["roundId"]).value(),
                                  .has_tool_calls = in["hasToolCalls"].boolean().value_or(false),
                                  .duration_ms = in["durationMs"].natural(),
                                  .provider_id = text_of(in["providerId"]),
                                  .model_config_id = text_or(in["modelConfigId"]),
                                  .effective_model_name = text_or(in["effectiveModelName"]),
                                  .first_chunk_ms = in["firstChunkMs"].natural(),
                                  .first_visible_output_ms = in["firstVisibleOutputMs"].natural(),
                                  .stream_duration_ms = in["streamDurationMs"].natural(),
                                  .ttft_ms = in["ttftMs"].natural()};
     }},
    {"agentic://user-steering-injected",
     [](const Json& in) -> Event {
       // The id and both texts are needed; display_content is not filled from content when it is
       // absent.
       return UserSteeringInjected{.round_index = in["roundIndex"].natural().value_or(0),
                                   .steering_id = text_of(in["steeringId"]).value(),
                                   .content = text_of(in["content"]).value(),
                                   .display_content = text_of(in["displayContent"]).value()};
     }},
    {"agentic://token-usage-updated",
     [](const Json& in) -> Event {
       // Input and total tokens are needed and neither is worked out from the other: a payload
       // with 900 "inputTokens" but no "totalTokens" gives no event. The model's effective name is
       // needed too, while its config id may be absent.
       return TokenUsageUpdated{.model_config_id = text_or(in["modelConfigId"]),
                                .effective_model_name = text_of(in["effectiveModelName"]).value(),
                                .input_tokens = in["inputTokens"].natural().value(),
                                .output_tokens = in["outputTokens"].natural(),
                                .total_tokens = in["totalTokens"].natural().value(),
                                .max_context_tokens = in["maxContextTokens"].natural(),
                                .is_subagent = in["isSubagent"].boolean().value_or(false),
                                .cached_tokens = in["cachedTokens"].natural(),
                                .token_details = in["tokenDetails"]};
     }},
    {"agentic://dialog-turn-completed",
     [](const Json& in) -> Event {
       // adapt() erases "totalRounds" and "totalTools" from what the application hears, so a
       // payload that went through it gives 0 for both. An absent "success" stays empty and isn't
       // taken for failure.
       return DialogTurnCompleted{.total_rounds = in["totalRounds"].natural().value_or(0),
                                  .total_tools = in["totalTools"].natural().value_or(0),
                                  .duration_ms = in["durationMs"].natural().value_or(0),
                                  .success = in["success"].boolean(),
                                  .finish_reason = text_of(in["finishReason"]),
                                  .has_final_response = in["hasFinalResponse"].boolean()};
     }},
    {"agentic://dialog-turn-failed",
     [](const Json& in) -> Event {
       // A failure without a text is still kept, under a substitute text.
       return DialogTurnFailed{.error = text_of(in["error"]).value_or("Unknown error")};
     }},
    {"agentic://dialog-turn-cancelled", [](const Json&) -> Event { return DialogTurnCancelled{}; }},
    {"agentic://context-compression-started",
     [](const Json& in) -> Event {
       // No defaults here: a missing count isn't read as 0 but drops the event.
       return ContextCompressionStarted{.compression_id = text_of(in["compressionId"]).value(),
                                        .trigger = text_of(in["trigger"]).value(),
                                        .tokens_before = in["tokensBefore"].natural().value(),
                                        .context_window = in["contextWindow"].natural().value()};
     }},
    {"agentic://context-compression-progress",
     [](const Json& in) -> Event {
       return ContextCompressionProgress{.compression_id = text_of(in["compressionId"]).value(),
                                         .stage = text_of(in["stage"]).value()};
     }},
    {"agentic://context-compression-completed",
     [](const Json& in) -> Event {
       // "summaryContent" alone may be absent. "applied" has to be there even though the struct
       // has a default for it, so a payload without it is dropped and not taken as applied.
       return ContextCompressionCompleted{
           .compression_id = text_of(in["compressionId"]).value(),
           .compression_count = in["compressionCount"].natural().value(),
           .tokens_before = in["tokensBefore"].natural().value(),
           .tokens_after = in["tokensAfter"].natural().value(),
           .compression_ratio = in["compressionRatio"].number().value(),
           .duration_ms = in["durationMs"].natural().value(),
           .has_summary = in["hasSummary"].boolean().value(),
           .summary_source = text_of(in["summarySource"]).value(),
           .summary_content = text_of(in["summaryContent"]),
           .applied = in["applied"].boolean().value()};
     }},
    {"agentic://context-compression-failed",
     [](const Json& in) -> Event {
       return ContextCompressionFailed{.compression_id = text_of(in["compressionId"]).value(),
                                       .error = text_of(in["error"]).value()};
     }},
};

// Runs after the reader, for whichever type the variant holds.
void set_ids(AgenticEvent& event, std::string_view session_id, std::string_view turn_id) {
  std::visit(
      [&](auto& it) {
        // Having turn_id stands for having both ids: types without it are skipped, and a type with
        // turn_id but no session_id would not compile.
        if constexpr (requires { it.turn_id; }) {
          it.session_id = session_id;
          it.turn_id = turn_id;
        }
      },
      static_cast<AgenticEvent::variant&>(event));
}

}  // namespace

// The same empty result covers an unknown name, a missing id, a missing needed member and an event
// that its reader turns away, so a caller can't tell them apart.
std::optional<AgenticEvent> journal_event(std::string_view name, const Json& payload) {
  const auto* row = std::ranges::find(kRows, name, &Row::name);
  if (row == std::end(kRows)) return std::nullopt;
  const auto session_id = payload["sessionId"].text();
  const auto turn_id = payload["turnId"].text();
  // Both ids are checked before the reader runs, so set_ids() can dereference them.
  if (!session_id || !turn_id) return std::nullopt;
  // value() on an empty optional throws bad_optional_access, the way a reader reports a missing
  // member. Exceptions other than the two caught here go on to the caller.
  try {
    auto event = row->read(payload);
    // A reader may also return nothing without throwing, as the one for tool events does for a
    // StreamChunk.
    if (event) set_ids(*event, *session_id, *turn_id);
    return event;
  } catch (const std::bad_optional_access&) {
    return std::nullopt;
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

// The payload stays as it was when no event comes of it or the journal gives no cursor, so it can
// be sent either way.
void record_and_attach(SessionEventJournal& journal, std::string_view name, Json& payload) {
  auto event = journal_event(name, payload);
  if (!event) return;
  // The event is built and recorded before the payload gets its cursor, so the cursor is not part
  // of what was read for the journal. `event` is moved from here and must not be used afterwards.
  if (const auto cursor = journal.record(*std::move(event))) {
    attach_session_event_cursor(payload, *cursor);
  }
}

}  // namespace brask
