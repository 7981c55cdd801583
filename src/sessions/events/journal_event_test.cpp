/*
 * Sends event payloads through record_and_attach into a journal, reads the kept event back from a
 * snapshot and projects it to what the application would hear. The helper played_back does this
 * for one event and returns the members as text, so both tests are tables of text. The first
 * expects the same members out as in; the second covers defaults, substitutes and events that
 * aren't kept.
 */
#include "sessions/events/journal_event.h"

#include <gtest/gtest.h>

#include "sessions/events/frontend_event.h"

namespace brask {
namespace {

constexpr std::string_view kNothing = "nothing";

// What the application hears when the event is played back to it, without its ids and
// what is null.
std::string played_back(const std::string& name, const std::string& members) {
  // A new journal for each call makes the event the first one in it, so its cursor must be 1 and
  // it must stand at events[0].
  SessionEventJournal journal;
  Json payload = parse_json(R"({"sessionId":"s","turnId":"t")" + members + "}");
  // record_and_attach writes into payload, so a copy is needed to show that an event that isn't
  // kept leaves it unchanged.
  const Json before = payload;
  record_and_attach(journal, "agentic://" + name, payload);
  const auto snapshot = journal.snapshot("s");
  if (snapshot.events.empty()) {
    EXPECT_EQ(payload, before);
    return std::string(kNothing);
  }
  EXPECT_EQ(payload["__marivexRuntimeStreamId"], Json(snapshot.stream_id));
  EXPECT_EQ(payload["__marivexRuntimeEventCursor"], Json(1));
  const auto heard = project_agentic_frontend_event(*snapshot.events[0]);
  // A thinking-chunk comes back under the name of a text-chunk; contentType still tells the two
  // apart.
  EXPECT_EQ(heard->name, name == "thinking-chunk" ? "agentic://text-chunk" : "agentic://" + name);
  std::string result;
  for (const auto& [member, value] : *heard->payload.object()) {
    if (value.is_null() || member == "sessionId" || member == "turnId") continue;
    // Each member begins with a comma, as in the text passed in, so that the two can be compared
    // as they are. That makes order count: the tables list the expected members alphabetically.
    result += ",\"" + std::string(member) + "\":" + write_json(value);
  }
  return result;
}

TEST(JournalEvent, IsPlayedBackAsItWasHeard) {
  const std::vector<std::pair<std::string, std::string>> events = {
      {"text-chunk", R"(,"roundId":"r","text":"Hi")"},
      {"text-chunk", R"(,"contentType":"thinking","isThinkingEnd":true,"roundId":"r","text":"Hm")"},
      {"tool-event", R"(,"roundId":"r","toolEvent":{"event_type":"Started","params":{"a":[1]},)"
                     R"("tool_id":"i","tool_name":"n"})"},
      {"model-round-attempt-superseded",
       R"(,"diagnostic":{"attemptId":"r_a1","attemptIndex":1,"category":"http_503"},"roundId":"r")"},
      {"dialog-turn-started",
       R"(,"originalUserInput":"/x","turnIndex":2,"userInput":"Hi","userMessageMetadata":{"a":1})"},
      {"model-round-started",
       R"(,"effectiveModelName":"e","modelConfigId":"m","roundGroupId":"g","roundId":"r",)"
       R"("roundIndex":4)"},
      {"model-round-completed",
       R"(,"durationMs":1,"effectiveModelName":"e","firstChunkMs":2,"firstVisibleOutputMs":3,)"
       R"("hasToolCalls":true,"modelConfigId":"m","providerId":"p","roundId":"r",)"
       R"("streamDurationMs":4,"ttftMs":5)"},
      {"token-usage-updated",
       R"(,"cachedTokens":1,"effectiveModelName":"e","inputTokens":2,"isSubagent":true,)"
       R"("maxContextTokens":3,"modelConfigId":"m","outputTokens":4,"tokenDetails":{"a":1},)"
       R"("totalTokens":5)"},
      {"user-steering-injected",
       R"(,"content":"Look left","displayContent":"left","roundIndex":2,"steeringId":"q")"},
      {"dialog-turn-completed",
       R"(,"durationMs":3,"finishReason":"max_rounds","hasFinalResponse":false,"success":true)"},
      {"dialog-turn-failed", R"(,"error":"e")"},
      {"dialog-turn-cancelled", ""},
      {"context-compression-started",
       R"(,"compressionId":"c","contextWindow":1,"tokensBefore":2,"trigger":"manual")"},
      {"context-compression-progress", R"(,"compressionId":"c","stage":"persisting")"},
      {"context-compression-completed",
       R"(,"applied":false,"compressionCount":1,"compressionId":"c","compressionRatio":0.5,)"
       R"("durationMs":2,"hasSummary":true,"summaryContent":"x","summarySource":"model",)"
       R"("tokensAfter":3,"tokensBefore":6)"},
      {"context-compression-failed", R"(,"compressionId":"c","error":"e")"},
  };
  // members is both the input and the expected output. For dialog-turn-cancelled it is empty,
  // which still differs from kNothing.
  for (const auto& [name, members] : events) EXPECT_EQ(played_back(name, members), members) << name;
}

TEST(JournalEvent, FillsInWhatIsMissingOrIsNotKept) {
  struct Case {
    std::string name;
    std::string members;
    std::string_view played;
  };
  // A text of 7 isn't a string and becomes empty, even where content holds "x": content stands in
  // only when text is absent. isEnd likewise comes back as isThinkingEnd, which is false when
  // neither is given. The row with a null turnId names that member a second time, after the one
  // from played_back, and so relies on the later one counting.
  const std::vector<Case> cases = {
      {"text-chunk", R"(,"roundId":"r","text":7)", R"(,"roundId":"r","text":"")"},
      {"text-chunk", R"(,"roundId":"r","contentType":"thinking","content":"x","isEnd":true)",
       R"(,"contentType":"thinking","isThinkingEnd":true,"roundId":"r","text":"x")"},
      {"text-chunk", R"(,"roundId":"r","contentType":"thinking","content":"x","text":7)",
       R"(,"contentType":"thinking","isThinkingEnd":false,"roundId":"r","text":"")"},
      {"thinking-chunk", R"(,"roundId":"r","content":"x")",
       R"(,"contentType":"thinking","isThinkingEnd":false,"roundId":"r","text":"x")"},
      {"dialog-turn-failed", "", R"(,"error":"Unknown error")"},
      {"text-chunk", R"(,"text":"x")", kNothing},
      {"text-chunk", R"(,"roundId":"r","turnId":null)", kNothing},
      {"tool-event", R"(,"roundId":"r","toolEvent":{"event_type":"Started"})", kNothing},
      {"token-usage-updated", R"(,"inputTokens":1,"totalTokens":1)", kNothing},
      {"session-state-changed", R"(,"newState":"Idle")", kNothing},
  };
  for (const auto& [name, members, played] : cases) {
    EXPECT_EQ(played_back(name, members), played) << name << members;
  }
}

}  // namespace
}  // namespace brask
