// Answers of models beside the chats.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "chat_fixture.h"

namespace brask {
namespace {

using std::chrono::seconds;

// Puts a side question under the child session btw-1, so that its events can be told from the
// conversation's by their sessionId. ask_beside() returns once the request is accepted; the
// model's text comes later, in events.
struct SideAnswersTest : ChatTest {
  std::string ask_beside(const std::string& request) {
    const Json answer = daemon->result("btw_ask_stream", {{"requestId", request},
                                                          {"sessionId", session},
                                                          {"childSessionId", "btw-1"},
                                                          {"question", "What was the word?"}});
    EXPECT_EQ(answer["modelTarget"]["selection"]["model_ref"], "m1");
    return request;
  }
};

TEST_F(SideAnswersTest, KnowTheConversationAndLeaveItAlone) {
  // The conversation is in the middle of a turn, with a call that has no result yet.
  model.reply(tool_call("call_1", "ExecCommand", {{"command", "true"}, {"description", "Wait"}}));
  ask("The word is PLUMTREE");
  // Takes the conversation's request from the model, so that the next request() gives that of the
  // side question.
  model.request();
  daemon->event("agentic://tool-confirmation-required");

  model.reply(text({"PLUM", "TREE"}));
  ask_beside("r1");
  Json end = daemon->event("agentic://dialog-turn-completed");
  EXPECT_EQ(end["sessionId"], "btw-1");
  EXPECT_EQ(end["finalText"], "PLUMTREE");
  const ServedRequest request = model.request();
  EXPECT_THAT(messages(request), testing::Contains("user: The word is PLUMTREE"));
  EXPECT_EQ(messages(request).back(), "user: What was the word?");
  // No `tools` at all will do as well as an empty list; the first half keeps a null array() from
  // being dereferenced.
  EXPECT_FALSE(request.body()["tools"].array() && !request.body()["tools"].array()->empty());
  EXPECT_FALSE(std::filesystem::exists(files / "data/kernel_sessions/btw-1"));

  model.reply(text({"Yes."}));
  // The reply is queued before this, because allowing the call lets the turn go on to the model.
  allow("call_1");
  EXPECT_EQ(messages(model.request()).size(), 4u);  // nothing of the question
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["sessionId"], session);
}

TEST_F(SideAnswersTest, StopAtOnce) {
  // The stream is held open after one piece, so the request is still active when it is counted,
  // and the cancel has something to stop.
  model.reply(event_stream().delta({{"content", "Well"}}).hold());
  ask_beside("r1");
  const int connection = model.request().connection;
  daemon->event("agentic://text-chunk");
  const Json counts = daemon->result("get_statistics");
  EXPECT_EQ(counts["active_btw_requests"], 1);
  EXPECT_EQ(counts["messages_processed"], 1);
  const auto stopped = Clock::now();
  daemon->call("btw_cancel", {{"requestId", "r1"}});
  EXPECT_EQ(daemon->event("agentic://dialog-turn-cancelled")["sessionId"], "btw-1");
  // `stopped` is taken before the cancel is sent, so this measures the whole way from the request
  // to the closed connection.
  EXPECT_LT(model.hung_up(connection) - stopped, seconds(50));
}

TEST_F(SideAnswersTest, WriteForTheEditor) {
  model.reply(text({"# Ti", "tle\n"}));
  daemon->call("editor_ai_stream", {{"requestId", "e1"}, {"prompt", "Write a title"}});
  EXPECT_EQ(daemon->event("editor-ai://text-chunk")["text"], "# Ti");
  const Json end = daemon->event("editor-ai://completed");
  // The pieces make "# Title\n"; the full text comes without the line break at its end.
  EXPECT_EQ(end["fullText"], "# Title");
  EXPECT_EQ(end["requestId"], "e1");

  model.reply(status(400));
  daemon->call("editor_ai_stream", {{"requestId", "e2"}, {"prompt", "Write a title"}});
  EXPECT_THAT(std::string(*daemon->event("editor-ai://error")["error"].text()),
              testing::StartsWith("AI call failed: "));
  // The failed request counts too: e1 and e2 make 2.
  EXPECT_EQ(daemon->result("get_statistics")["messages_processed"], 2);
}

}  // namespace
}  // namespace brask
