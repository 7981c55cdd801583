/*
 * Tests how events are read from JSON and what the frontend hears of them. Most tests go through
 * check(), which reads an event, projects it and compares the name and payload as one text, or the
 * message of the fault if reading fails. Others build events directly to test their ids, or write
 * tool and backend data back to JSON.
 */
#include "sessions/events/agentic_event.h"

#include <gtest/gtest.h>

#include "sessions/events/backend_event.h"
#include "sessions/events/frontend_event.h"

namespace brask {
namespace {

// The same pair also serves for ToolEventData, where the second text is what gets written again.
struct Case {
  std::string event;
  std::string heard;  // or the fault
};

// Errors of JSON become the text that is compared, so good and bad input can stand in one list.
// Any other exception ends the test.
void check(const std::vector<Case>& cases) {
  for (const auto& [event, heard] : cases) {
    std::string found;
    try {
      const auto projected =
          project_agentic_frontend_event(from_json<AgenticEvent>(parse_json(event)));
      // An event that isn't passed on gives "nothing", which keeps it apart from one with an empty
      // payload.
      found = projected ? projected->name + " " + write_json(projected->payload) : "nothing";
    } catch (const JsonError& fault) {
      found = fault.what();
    }
    // The event is printed with a failure, since all cases share this line.
    EXPECT_EQ(found, heard) << event;
  }
}

TEST(AgenticEvent, IsHeardUnderOtherNamesAndWithEveryMember) {
  // The members come out in alphabetical order, whatever order they were read in. A thinking chunk
  // is heard under the name of a text chunk: its "content" becomes "text", and "contentType" tells
  // the two apart. The rounds and tools of a completed turn are read but not passed on, and an
  // error of the system isn't heard at all.
  check({
      {R"({"type":"ImageAnalysisCompleted","session_id":"s","success":true,"duration_ms":7})",
       R"(agentic://image-analysis-completed {"durationMs":7,"sessionId":"s","success":true})"},
      {R"({"type":"TextChunk","session_id":"s","turn_id":"t","round_id":"r","text":"Hi"})",
       R"(agentic://text-chunk {"attemptId":null,"attemptIndex":null,"roundId":"r",)"
       R"("sessionId":"s","text":"Hi","turnId":"t"})"},
      {R"({"type":"ThinkingChunk","session_id":"s","turn_id":"t","round_id":"r","content":"Hm",)"
       R"("attempt_id":"r_a1","attempt_index":1,"reasoning_kind":"summary"})",
       R"(agentic://text-chunk {"attemptId":"r_a1","attemptIndex":1,"contentType":"thinking",)"
       R"("isThinkingEnd":false,"reasoningKind":"summary","roundId":"r","sessionId":"s",)"
       R"("text":"Hm","turnId":"t"})"},
      {R"({"type":"PromptSuggestionGenerated","session_id":"s","turn_id":"t","suggestion":"Go"})",
       R"(agentic://prompt-suggestion {"sessionId":"s","sourceTurnId":"t","suggestion":"Go"})"},
      {R"({"type":"TurnBudgetStopped","session_id":"s","turn_id":"t",)"
       R"("budget":{"resource":"tool_calls","consumed":9,"limit":8}})",
       R"(agentic://turn-budget-stopped {"budget":{"consumed":9,"limit":8,)"
       R"("resource":"tool_calls"},"reason":"budget_exhausted","sessionId":"s","turnId":"t"})"},
      {R"({"type":"DialogTurnCompleted","session_id":"s","turn_id":"t","total_rounds":1,)"
       R"("total_tools":2,"duration_ms":3,"success":null})",
       R"(agentic://dialog-turn-completed {"backgroundDelivery":null,"durationMs":3,)"
       R"("finishReason":null,"hasFinalResponse":null,"partialRecoveryReason":null,)"
       R"("sessionId":"s","success":null,"turnId":"t"})"},
      {R"({"type":"DeepReviewQueueStateChanged","session_id":"s","turn_id":"t","queue_state":)"
       R"({"tool_id":"c","subagent_type":"a","status":"running","queued_reviewer_count":2}})",
       R"(agentic://deep-review-queue-state-changed {"queueState":{"activeReviewerCount":null,)"
       R"("effectiveParallelInstances":null,"maxQueueWaitSeconds":null,)"
       R"("optionalReviewerCount":null,"queueElapsedMs":null,"queuedReviewerCount":2,)"
       R"("reason":null,"runElapsedMs":null,"sessionConcurrencyHigh":false,"status":"running",)"
       R"("subagentType":"a","toolId":"c"},"sessionId":"s","turnId":"t"})"},
      {R"({"type":"SystemError","session_id":"s","error":"Out of order","recoverable":true})",
       "nothing"},
  });
  // The event is built with a title only, so the timestamp must come from the projection. Its
  // exact value can't be foreseen, and the test only asks that it lies above a lower bound.
  const auto title = project_agentic_frontend_event(events::SessionTitleGenerated{.title = "New"});
  EXPECT_EQ(title->name, "session_title_generated");
  EXPECT_GT(title->payload["timestamp"].natural(), 1'700'000'000'000U);
}

TEST(AgenticEvent, ShowsTheWorkspaceOfATurnOnlyAsFarAsItIsKnown) {
  // Left open at the end, so that each case can add its own binding and the closing brace.
  const std::string started =
      R"({"type":"DialogTurnStarted","session_id":"s","turn_id":"t","turn_index":0,)"
      R"("user_input":"Hi","session_binding":)";
  // The members that both turns share. Since the names are sorted, "executionTarget" and
  // "originalUserInput" go before them and "workspacePath" after.
  const std::string heard =
      R"("sessionId":"s","turnId":"t","turnIndex":0,"userInput":"Hi","userMessageMetadata":null)";
  // A turn without a binding leaves out the members of the workspace altogether, while a created
  // session writes null for each one that it doesn't know.
  check({
      {started + "null}",
       R"(agentic://dialog-turn-started {"originalUserInput":null,)" + heard + "}"},
      {started + R"({"workspace_path":"/w","execution_target":{"kind":"local","rootPath":"/w"}}})",
       R"(agentic://dialog-turn-started {"executionTarget":{"kind":"local","rootPath":"/w"},)"
       R"("originalUserInput":null,)" +
           heard + R"(,"workspacePath":"/w"})"},
      {R"({"type":"SessionCreated","session_id":"s","session_name":"n","agent_type":"a",)"
       R"("workspace_path":"/w"})",
       R"(agentic://session-created {"agentType":"a","executionTarget":null,)"
       R"("projectWorkspacePath":null,"remoteConnectionId":null,"remoteSshHost":null,)"
       R"("sessionId":"s","sessionName":"n","workspaceId":null,"workspacePath":"/w"})"},
  });
}

TEST(AgenticEvent, ReadsOlderNamesAndArrays) {
  // Both ways of writing the fallback event must lead to this text: the older type name with "
  // auto " and the array with "default" are each read as "primary".
  const std::string heard = R"(agentic://session-model-fallback-applied {"newModelId":"primary",)"
                            R"("previousModelId":"m","reason":"gone","sessionId":"s"})";
  // In an array the type comes first and the members follow in their order. The history event may
  // lack its last member, which is then null, but SessionCreated wants all 9 and gets 8 here. One
  // member too many is refused as well, and so is "sessionId" in place of "session_id". The number
  // 4294967296 is one more than a u32 can hold.
  check({
      {R"({"type":"SessionModelAutoMigrated","session_id":"s","previous_model_id":"m",)"
       R"("new_model_id":" auto ","reason":"gone"})",
       heard},
      {R"(["SessionModelFallbackApplied","s","m","default","gone"])", heard},
      {R"(["SessionHistoryChanged","s"])",
       R"(agentic://session-history-changed {"sessionId":"s","settledTurnId":null})"},
      {R"(["SessionCreated","s","n","a",null,null,null,null,null])",
       "invalid length 8, expected struct SessionCreated with 9 elements"},
      {R"(["SessionDeleted","s",1])", "invalid length 2, expected 1 element in sequence"},
      {"[]", "missing field `type`"},
      {R"({"type":"SessionDeleted","sessionId":"s"})", "missing field `session_id`"},
      {R"({"type":"DialogTurnRecovered","session_id":"s","turn_id":"t",)"
       R"("execution_generation":4294967296})",
       "invalid value: integer `4294967296`, expected u32"},
  });
}

TEST(AgenticEvent, KnowsWhoseItIs) {
  // Writes "none" for a missing id, so that both answers fit into one text.
  const auto ids = [](const AgenticEvent& event) {
    return std::string(event.session_id().value_or("none")) + " " +
           std::string(event.turn_id().value_or("none"));
  };
  EXPECT_EQ(ids(events::UserSteeringInjected{.session_id = "s", .turn_id = "t"}), "s t");
  // The suggestion only names the turn it came from, which doesn't count as the turn it belongs
  // to.
  EXPECT_EQ(ids(events::PromptSuggestionGenerated{.session_id = "s", .source_turn_id = "t"}),
            "s none");
  // Without a session in the event there is no session id, rather than an empty one.
  EXPECT_EQ(ids(events::SystemError{.error = "e"}), "none none");
}

TEST(ToolEventData, ReadsWhatItWrites) {
  // The unknown "extra" is dropped, and so is an effective tool name of null, while "params" keeps
  // its null and the empty list of images stays. The percentage passes through a 32-bit float, and
  // the one nearest to 0.1 is 0.10000000149011612 when written as a double. The type need not come
  // first in an object, but an array isn't accepted here.
  const std::vector<Case> cases = {
      {R"({"tool_name":"n","tool_id":"i","params":null,"effective_tool_name":null,)"
       R"("event_type":"Started","extra":[{}]})",
       R"({"event_type":"Started","params":null,"tool_id":"i","tool_name":"n"})"},
      {R"({"event_type":"Progress","tool_id":"i","tool_name":"n","message":"m","percentage":0.1})",
       R"({"event_type":"Progress","message":"m","percentage":0.10000000149011612,)"
       R"("tool_id":"i","tool_name":"n"})"},
      {R"({"event_type":"Completed","tool_id":"i","tool_name":"n","effective_tool_name":"e",)"
       R"("result":[1],"image_attachments":[],"duration_ms":5,"execution_ms":4})",
       R"({"duration_ms":5,"effective_tool_name":"e","event_type":"Completed","execution_ms":4,)"
       R"("image_attachments":[],"result":[1],"tool_id":"i","tool_name":"n"})"},
      {R"({"event_type":"Progress","message":"m"})", "missing field `percentage`"},
      {R"({"event_type":"Failed","error":"e","toolId":"i"})", "missing field `tool_id`"},
      {R"(["Started",{}])",
       "invalid type: sequence, expected internally tagged enum ToolEventData"},
  };
  for (const auto& [text, again] : cases) {
    std::string found;
    try {
      // The text goes through the type and back, so whatever the type doesn't keep is missing from
      // the result.
      found = write_json(to_json(from_json<ToolEventData>(parse_json(text))));
    } catch (const JsonError& fault) {
      found = fault.what();
    }
    EXPECT_EQ(found, again) << text;
  }
}

TEST(BackendEvent, WritesNullForWhatIsNotKnown) {
  // Only two members are set, and the others show their defaults: null for the optional ones, and
  // zero, false or an empty text for the rest.
  const BackgroundCommandLifecycleInfo begun{.exec_session_id = 7, .command = "make"};
  EXPECT_EQ(write_json(to_json(begun)),
            R"({"agent_session_id":null,)"
            R"("command":"make","ended_at":null,"exec_session_id":7,"exit_code":null,)"
            R"("remote":false,"started_at":0,"status":"","timestamp":0,"tty":false,)"
            R"("workdir":null})");
}

}  // namespace
}  // namespace brask
