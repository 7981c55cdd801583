// Conversations that somebody ends.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "base/files/read_file.h"
#include "base/process/run.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using std::chrono::seconds;

// A cancel ends a turn long before what it waits for would.
struct CancelTest : ChatTest {
  // Cancels a turn and expects both the answer and the event for it. The bound of 50 seconds lies
  // below the 61 that the sleeping command would take, so a turn that merely ran out would fail. A
  // second cancel of the same turn must not claim success again.
  void cancels(const std::string& turn) {
    const auto start = Clock::now();
    EXPECT_EQ(daemon->result("cancel_dialog_turn",
                             {{"sessionId", session}, {"dialogTurnId", turn}})["status"],
              "cancelled");
    EXPECT_EQ(daemon->event("agentic://dialog-turn-cancelled")["turnId"], turn);
    EXPECT_LT(Clock::now() - start, seconds(50));
    EXPECT_NE(daemon->result("cancel_dialog_turn",
                             {{"sessionId", session}, {"dialogTurnId", turn}})["status"],
              "cancelled");
  }
};

TEST_F(CancelTest, OfAModelThatSaysNothing) {
  model.reply(stall());
  const std::string turn = ask("Hello?");
  // The connection is kept so that the test can see the daemon close it: a cancel has to end the
  // request too, not just the turn.
  const int connection = model.request().connection;
  cancels(turn);
  model.hung_up(connection);
}

// It stands in the chat all the same, and the user's next words may mean it.
TEST_F(CancelTest, OfAPromptThatHasHardlyArrived) {
  // Start and cancel race each other, so ten rounds give different timings a chance.
  for (int turn = 0; turn < 10; ++turn) {
    const std::string id = "t" + std::to_string(turn);
    model.reply(stall());
    // ask() would wait for the answer, by which time the prompt has long arrived. Here the cancel
    // follows at once.
    daemon->call("start_dialog_turn", {{"sessionId", session},
                                       {"turnId", id},
                                       {"userInput", "Wait for " + id},
                                       {"workspacePath", workspace.string()}});
    daemon->call("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", id}});
    EXPECT_EQ(daemon->event("agentic://dialog-turn-cancelled")["turnId"], id);
    // The prompt must be in the session's file by the time the event is told. A file that can't be
    // read counts as empty and fails.
    EXPECT_THAT(read_file(files / "data/kernel_sessions" / session / "session.jsonl").value_or(""),
                testing::HasSubstr("Wait for " + id));
  }
}

TEST_F(CancelTest, OfAPermissionThatNobodyGives) {
  model.reply(tool_call("call_1", "Write", {{"path", "a.txt"}, {"content", "x"}}));
  const std::string turn = ask("Write a file");
  daemon->event("agentic://tool-confirmation-required");
  // A window that opens now can ask as well, also with a daemon of its own.
  const Json snapshot = {{"sessionId", session}};
  const Json waiting = daemon->result("get_session_interaction_snapshot", snapshot);
  // This daemon shares the data directory but not the memory of the first, so it can only know of
  // the request through what is stored.
  RunningDaemon other(places());
  EXPECT_EQ(other.result("get_session_interaction_snapshot", snapshot)["permissions"],
            waiting["permissions"]);
  // The next line takes the first element, so the test stops here unless there is exactly one.
  ASSERT_EQ(waiting["permissions"]["requests"].array()->size(), 1u);
  EXPECT_EQ((*waiting["permissions"]["requests"].array())[0]["toolCallId"], "call_1");
  cancels(turn);
  // The cancel also withdraws the question, and the tool it was about never runs.
  EXPECT_EQ(daemon->result("get_pending_permission_requests"), JsonArray());
  EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));
}

TEST_F(CancelTest, OfACommandWithChildren) {
  // An odd number, so that nobody else's sleep is found.
  const std::string sleep = "sleep 61." + std::to_string(::getpid());
  // With process id 4321 each sleep is "sleep 61.4321". The subshell runs in the background with
  // one sleep behind it and one in front, and the shell itself waits for a third, so the cancel
  // must reach processes at several depths. The file "started" tells that the shell has got past
  // launching the subshell.
  model.reply(tool_call("call_1", "ExecCommand",
                        {{"command", "(" + sleep + " & " + sleep + ") & touch started; " + sleep},
                         {"description", "Sleep"}}));
  const std::string turn = ask("Sleep");
  daemon->event("agentic://tool-confirmation-required");
  allow("call_1");
  while (!std::filesystem::exists(workspace / "started")) sleep_for(std::chrono::milliseconds(5));
  cancels(turn);
  // Those that were killed need the processor once more to be gone.
  const Deadline end = after(seconds(20));
  // With -f pgrep compares whole command lines, so it also finds a shell that has the command
  // among its arguments. It fails once nothing matches, which ends the loop.
  while (run({.program = "pgrep", .arguments = {"-f", sleep}}).status.success()) {
    ASSERT_LT(Clock::now(), end);
  }
}

TEST_F(CancelTest, OfAllThatWaits) {
  // A single reply is enough, as only the first turn may reach the model.
  model.reply(stall());
  ask("First");
  const std::string second = ask("Second");
  // Once the model has the first request, that turn is surely running and the second waits behind
  // it.
  model.request();
  EXPECT_EQ(
      daemon->answer(daemon->call("compact_session", {{"sessionId", session}}))["error"]["message"],
      "Session is busy; cannot compact during another operation");
  // A waiting turn can be cancelled by itself, while the first keeps running.
  cancels(second);
  ask("Third");
  // This takes the running turn and the third, which waits, hence two events. The single request
  // at the end shows that neither waiting turn was sent to the model.
  daemon->call("cancel_session", {{"sessionId", session}});
  daemon->event("agentic://dialog-turn-cancelled");
  daemon->event("agentic://dialog-turn-cancelled");
  EXPECT_EQ(model.requests(), 1u);
}

// The turn that has started it may be over by then.
TEST_F(CancelTest, OfAHelperInTheBackground) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  // The first round cancels the parent's session, the second the helper's own. Either way it is
  // the helper that ends.
  for (const bool by_itself : {false, true}) {
    const std::string prompt = by_itself ? "Fetch milk" : "Fetch tea";
    // The second argument ties this reply to the helper's request, the one with the prompt as a
    // message. The parent has the prompt only inside a call's arguments, and each round has its
    // own prompt so that the two can't be confused.
    model.reply(stall(), "\"content\":\"" + prompt + "\"");
    model.reply(tool_call(
        "s", "CallDeferredTool",
        {{"name", "AgentSpawn"},
         {"arguments", {{"agent", "GeneralPurpose"}, {"prompt", prompt}, {"background", true}}}}));
    model.reply(text({"It's on its way."}));
    ask("Send somebody");
    const Json helper = daemon->event("agentic://subagent-session-linked");
    // The parent's turn has completed here, so the cancel finds only the helper at work.
    EXPECT_EQ(final_text(), "It's on its way.");
    const Json& id = by_itself ? helper["childSessionId"] : Json(session);
    daemon->call("cancel_session", {{"sessionId", id}});
    EXPECT_EQ(daemon->event("agentic://dialog-turn-cancelled")["sessionId"],
              helper["childSessionId"]);
  }
}

TEST_F(CancelTest, OfATurnWithItsHelpers) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  model.reply(stall(), "\"content\":\"Fetch milk\"");
  model.reply(
      tool_call("s", "CallDeferredTool",
                {{"name", "AgentSpawn"},
                 {"arguments",
                  {{"agent", "GeneralPurpose"}, {"prompt", "Fetch milk"}, {"background", true}}}}));
  model.reply(stall());
  const std::string turn = ask("Send somebody and wait");
  const Json helper = daemon->event("agentic://subagent-session-linked");
  // These are the parent's first request, the helper's, and the parent's next one after the spawn.
  // After all three, both turns hang on the model.
  for (int request = 0; request < 3; ++request) model.request();
  daemon->call("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", turn}});
  // The two may end in either order, so they are compared as a set.
  std::set<std::string> cancelled;
  for (int both = 0; both < 2; ++both) {
    cancelled.emplace(*daemon->event("agentic://dialog-turn-cancelled")["sessionId"].text());
  }
  EXPECT_EQ(cancelled,
            (std::set<std::string>{session, std::string(*helper["childSessionId"].text())}));
}

TEST_F(ChatTest, DeletingASessionEndsItFirst) {
  model.reply(tool_call("call_1", "Write", {{"path", "a.txt"}, {"content", "x"}}));
  ask("Write a file");
  daemon->event("agentic://tool-confirmation-required");
  // Only sent, as the events of the cancel and the deletion are awaited in turn.
  daemon->call("delete_session", {{"sessionId", session}});
  daemon->event("agentic://dialog-turn-cancelled");
  daemon->event("agentic://session-deleted");
  // A deleted session has no view, and cancelling it is no error but reports that nothing was
  // cancelled.
  EXPECT_EQ(daemon->result("restore_session_view", {{"sessionId", session}}), Json());
  EXPECT_EQ(daemon->result("cancel_session", {{"sessionId", session}})["cancelled"], false);
}

}  // namespace
}  // namespace brask
