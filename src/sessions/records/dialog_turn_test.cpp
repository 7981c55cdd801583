/*
 * Checks that the records of a turn survive reading and writing. A full sample must come back
 * unchanged, an empty object must get its defaults, and older names must be read but written as
 * the present ones. Input that is contradictory or of the wrong type must fail with a precise
 * message. The last test follows user content stored as blocks, which becomes text while the
 * blocks are kept.
 */
#include "sessions/records/dialog_turn.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

// As a daemon writes it, with members that this version doesn't know on every level.
constexpr const char* kStored =
    R"({"schema_version":2,"persistenceWriter":"writer-1","turnId":"t7","turnIndex":7,)"
    R"("sessionId":"s","timestamp":1766000000000,"kind":"user_dialog","agentType":"Standard",)"
    R"("userMessage":{"id":"u","content":"Fix it\n","timestamp":5,)"
    R"("metadata":{"original_text":"x"},"contentBlocks":["Fix it"]},)"
    R"("modelRounds":[{"id":"r","turnId":"t7","roundIndex":0,"timestamp":6,)"
    R"("textItems":[{"id":"a","content":"Größe","isStreaming":false,"timestamp":6,)"
    R"("isMarkdown":false,"orderIndex":1,"status":"completed","attemptIndex":0,"later":[1.5]}],)"
    R"("toolItems":[{"id":"c","toolName":"Read","toolCall":{"input":{"path":"a"},"id":"c","x":1},)"
    R"("toolResult":{"result":null,"success":true,"resultForAssistant":"","durationMs":3,)"
    R"("imageAttachments":[{"data":""}],"x":{}},"startTime":6,"endTime":9,"status":"completed",)"
    R"("isSubagentItem":false,"queueWaitMs":0,"x":2}],"thinkingItems":[{"id":"h","content":"",)"
    R"("isStreaming":false,"isCollapsed":true,"timestamp":6,"orderIndex":0,)"
    R"("reasoningKind":"summary"}],"startTime":6,"endTime":10,"status":"completed",)"
    R"("roundGroupId":"g","routing":{"route":"new"},"tokenDetails":[],"x":3}],"startTime":5,)"
    R"("endTime":11,"durationMs":6,"tokenUsage":{"inputTokens":1,"totalTokens":2,"timestamp":9},)"
    R"("finishReason":"complete","hasFinalResponse":false,"status":"completed",)"
    R"("errorDetail":{"category":"one of next year"},"recovery":{"status":"recovering"},)"
    R"("recoveryEpoch":0,"alpha":null,"publishedFigures":{"f":null},"zeta":[]})";

TEST(DialogTurn, LosesNothingWhenItIsWrittenAgain) {
  // Compares the text itself, so the order of members counts as well, and unknown ones such as
  // "zeta" must come out where they were. The members of the turn lie beside those of the file in
  // one object, not nested under a name.
  EXPECT_EQ(write_record(parse_record<StoredDialogTurnFile>(kStored)), kStored);
  // The way through Json values is tried separately; here only the values have to agree.
  EXPECT_EQ(to_json(from_json<StoredDialogTurnFile>(parse_json(kStored))), parse_json(kStored));
}

TEST(DialogTurn, NeedsNoMember) {
  // Optional members that are absent stay away instead of being written as null, and isDraft is
  // left out while it is false. The other members appear with their defaults, such as 2 for the
  // schema version.
  EXPECT_EQ(write_record(parse_record<StoredDialogTurnFile>("{}")),
            R"({"schema_version":2,"turnId":"","turnIndex":0,"sessionId":"","timestamp":0,)"
            R"("kind":"user_dialog","userMessage":{"id":"","content":"","timestamp":0},)"
            R"("modelRounds":[],"startTime":0,"status":"completed"})");
  // One empty item of each sort shows the defaults further down, which the empty list of rounds
  // above can't.
  const auto turn = parse_record<DialogTurnData>(
      R"({"modelRounds":[{"textItems":[{}],"toolItems":[{}],"thinkingItems":[{}]}]})");
  // Two defaults are easily overlooked: isMarkdown is true where nothing is said, and the missing
  // input of a tool call is written as null. to_json() gives the members in alphabetical order,
  // unlike write_record() above.
  EXPECT_EQ(write_json(to_json(turn)["modelRounds"]),
            R"([{"id":"","roundIndex":0,"startTime":0,"status":"","textItems":[{"content":"",)"
            R"("id":"","isMarkdown":true,"isStreaming":false,"timestamp":0}],"thinkingItems":[{)"
            R"("content":"","id":"","isCollapsed":false,"isStreaming":false,"timestamp":0}],)"
            R"("timestamp":0,"toolItems":[{"id":"","startTime":0,"toolCall":{"id":"",)"
            R"("input":null},"toolName":""}],"turnId":""}])");
}

// Every old name of a member with a value that tells whether it was read.
TEST(DialogTurn, ReadsTheNamesThatOlderVersionsWrote) {
  // Some values test more than a name. The null for end_time counts as absent, so no endTime is
  // written. The token usage is an array, read by position: 1 is the input, 2 the output, and the
  // total that is missing becomes 0.
  const auto file = parse_record<StoredDialogTurnFile>(
      R"({"schemaVersion":1,"turn_id":"t","turn_index":1,"session_id":"s",
          "turn_kind":"local_command","agent_type":"a","user_message":{"content":"hi"},
          "start_time":2,"end_time":null,"duration_ms":3,"token_usage":[1,2],
          "finish_reason":"f","has_final_response":true,"error_detail":{},
          "status":"canceled","model_rounds":[{"turn_id":"t","round_index":1,
          "text_items":[{"is_streaming":true,"is_markdown":false,"order_index":1,"attempt_id":"a"}],
          "tool_items":[{"tool_name":"n","tool_call":{"id":"c"},"start_time":1,"ai_intent":"i",
          "tool_result":{"result_for_assistant":"r","duration_ms":1}}],
          "thinking_items":[{"is_collapsed":true}],"effective_model_name":"m"}]})");
  // Looked at separately because only the turn is written below. The 1 that was read must not give
  // way to the default of 2.
  EXPECT_EQ(file.schema_version, 1);
  // What was read under an old name is written under the present one, and "canceled" comes out as
  // "cancelled".
  EXPECT_EQ(
      write_record(file.turn),
      R"({"turnId":"t","turnIndex":1,"sessionId":"s","timestamp":0,"kind":"local_command",)"
      R"("agentType":"a","userMessage":{"id":"","content":"hi","timestamp":0},"modelRounds":[{)"
      R"("id":"","turnId":"t","roundIndex":1,"timestamp":0,"textItems":[{"id":"","content":"",)"
      R"("isStreaming":true,"timestamp":0,"isMarkdown":false,"orderIndex":1,"attemptId":"a"}],)"
      R"("toolItems":[{"id":"","toolName":"n","toolCall":{"input":null,"id":"c"},)"
      R"("toolResult":{"result":null,"success":false,"resultForAssistant":"r","durationMs":1},)"
      R"("aiIntent":"i","startTime":1}],"thinkingItems":[{"id":"","content":"",)"
      R"("isStreaming":false,"isCollapsed":true,"timestamp":0}],"startTime":0,)"
      R"("effectiveModelName":"m","status":""}],"startTime":2,"durationMs":3,)"
      R"("tokenUsage":{"inputTokens":1,"outputTokens":2,"totalTokens":0,"timestamp":0},)"
      R"("finishReason":"f","hasFinalResponse":true,"status":"cancelled","errorDetail":{}})");
}

TEST(DialogTurn, RefusesWhatItWouldMisread) {
  struct Case {
    const char* text;
    const char* fault;
  };
  // An old and a present name for one member are a duplicate even where the values agree, and the
  // message gives the present name. A user message that is a string and a file that is an array
  // fail because these records accept objects only.
  for (const auto& [text, fault] : std::vector<Case>{
           {R"({"turnId":"a","turn_id":"a"})", "duplicate field `turnId`"},
           {R"({"schema_version":2,"schemaVersion":2})", "duplicate field `schema_version`"},
           {R"({"modelRounds":[{"toolItems":[{"orderIndex":-1}]}]})",
            "invalid value: integer `-1`, expected u64"},
           {R"({"userMessage":"hi"})",
            R"(invalid type: string "hi", expected struct UserMessageData)"},
           {R"({"status":"done"})",
            "unknown variant `done`, expected one of `inProgress`, `in_progress`, `inprogress`, "
            "`completed`, `error`, `canceled`, `cancelled`"},
           {"[]", "invalid type: sequence, expected struct StoredDialogTurnFile"}}) {
    // The parsed record is of no interest. Getting past the call is the mistake, and ADD_FAILURE()
    // reports it without ending the loop, so the other cases still run.
    try {
      parse_record<StoredDialogTurnFile>(text);
      ADD_FAILURE() << text;
    } catch (const JsonError& error) {
      const std::string said = error.what();
      // Cuts off the position that may follow the message. Where there is none, find() gives npos
      // and the whole message is compared.
      EXPECT_EQ(said.substr(0, said.find(" at line")), fault);
    }
  }
}

TEST(DialogTurn, MakesAReadableTextOfBlocks) {
  struct Case {
    const char* content;
    const char* text;
  };
  // In the first case the text of the image and the blank string are passed over, while a block
  // without a type counts as text; the rest is joined by line breaks. A message of the assistant
  // gives no text, one of the user is searched inside its content, and "text" goes before
  // "content". A number has nothing to read.
  for (const auto& [content, text] : std::vector<Case>{
           {R"([{"type":"text","text":"A"},{"type":"image","text":"X"},"  ",{"text":"B"}])",
            "A\nB"},
           {R"({"role":"assistant","content":"A"})", ""},
           {R"({"role":"user","type":"message","content":[{"type":"input_text","text":"A"}]})",
            "A"},
           {R"({"type":"text","text":"A","content":"B"})", "A"},
           {"7", ""}}) {
    // The stored contentBlocks of 1 is there to be replaced: the check below expects the original
    // content under that name.
    const auto turn = parse_record<DialogTurnData>(
        R"({"userMessage":{"contentBlocks":1,"content":)" + std::string(content) + "}}");
    EXPECT_EQ(turn.user_message.content, text) << content;
    // The blocks are kept even where no text came out of them, as with 7, so the stored content
    // isn't lost.
    EXPECT_EQ(*turn.user_message.others.find("contentBlocks"), parse_json(content));
  }
  // Nothing was there to be kept.
  EXPECT_TRUE(parse_record<DialogTurnData>(R"({"userMessage":{"content":null}})")
                  .user_message.others.empty());
}

}  // namespace
}  // namespace brask
