// Prompts that wait behind a running turn.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>

#include "chat_fixture.h"

namespace brask {
namespace {

using testing::AnyOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Adds to the chat fixture a way to hold a turn open, to put prompts behind it and to read what
// reached the model. The daemon is reached through a pointer, as a test may kill it and start
// another.
struct QueuesTest : ChatTest {
  // A turn that goes on until its command is allowed.
  void keep_busy(const std::string& call) {
    // The name of the call is chosen by the test, so that allow() can release this very command
    // later.
    model.reply(tool_call(call, "ExecCommand", {{"command", "true"}, {"description", "Wait"}}));
    ask("Work");
    // Takes the first request off the model, so that said() begins with the one after it. The
    // event below then makes sure that the turn is really waiting.
    model.request();
    daemon->event("agentic://tool-confirmation-required");
  }

  Json enqueue(const std::string& text, const std::string& mode = "queue") {
    return daemon->result("brask_turn_enqueue_or_steer",
                          {{"sessionId", session}, {"content", text}, {"mode", mode}});
  }

  // Gives each prompt as its text and status, such as "one pending", in the order of the list.
  // Prompts that have already gone out are listed, too.
  std::vector<std::string> statuses() {
    std::vector<std::string> all;
    const Json prompts = daemon->result("brask_turn_queue_list", {{"sessionId", session}});
    for (const Json& it : *prompts.array()) {
      all.push_back(std::string(*it["content"].text()) + " " + std::string(*it["status"].text()));
    }
    return all;
  }

  // What was last said in the next requests to the model, without what has become of the turn
  // before.
  std::vector<std::string> said(int requests) {
    std::vector<std::string> said;
    while (requests-- > 0) {
      // Each round takes one more request off the model and keeps only its last message, by
      // reference, so that the notice can be cut out in place.
      std::string& last = said.emplace_back(messages(model.request()).back());
      const std::size_t notice = last.find("[harness] The turn before");
      // Cuts from the notice through the blank line behind it; the 2 stands for its two line
      // breaks. "user: [harness] The turn before ...\n\nfour" becomes "user: four".
      if (notice != last.npos) last.erase(notice, last.find("\n\n", notice) + 2 - notice);
    }
    return said;
  }

  // SIGKILL leaves the daemon no chance to save anything on its way out, so the next one has only
  // what was stored before.
  void die_and_start() {
    ::kill(daemon->id(), SIGKILL);
    // The old process must be gone before the new one starts, or the two would be at work on the
    // same data.
    daemon->wait();
    start();
  }
};

TEST_F(QueuesTest, PromptsRunOneByOneAlsoAfterACrash) {
  keep_busy("call_1");
  for (const char* text : {"one", "two", "three"}) EXPECT_EQ(enqueue(text)["status"], "pending");
  // One reply ends the turn that is busy, the other three answer the prompts behind it.
  for (int i = 0; i < 4; ++i) model.reply(text({"Yes."}));
  allow("call_1");
  model.request();  // with the output of the command
  EXPECT_THAT(said(3), ElementsAre("user: one", "user: two", "user: three"));
  daemon->event("agentic://dialog-turn-completed");

  keep_busy("call_2");
  enqueue("four");
  const Json dropped = enqueue("never");
  enqueue("five");
  EXPECT_EQ(daemon->result("brask_turn_queue_cancel", {{"messageId", dropped["id"]}}), true);
  // Only two replies are needed: the turn that was cut off is not taken up again, and the
  // cancelled prompt never reaches the model.
  for (int i = 0; i < 2; ++i) model.reply(text({"Yes."}));
  die_and_start();
  EXPECT_THAT(said(2), ElementsAre("user: four", "user: five"));
  // The list outlives the crash. Four prompts had not gone out when the daemon died, nor had five,
  // but both have now; the cancelled one is not listed.
  EXPECT_THAT(statuses(), ElementsAre("one dispatched", "two dispatched", "three dispatched",
                                      "four dispatched", "five dispatched"));
}

TEST_F(QueuesTest, AnotherDaemonGoesOnWithWhatADeadOneHasAccepted) {
  keep_busy("call_1");
  enqueue("one");
  RunningDaemon other(places());
  // An answer to any request shows that the second daemon is up before the first one is killed.
  other.result("get_app_version");
  // Scripted before the kill, since the other daemon may go on at once. Nobody asks it to.
  model.reply(text({"Yes."}));
  ::kill(daemon->id(), SIGKILL);
  EXPECT_THAT(said(1), ElementsAre("user: one"));
}

TEST_F(QueuesTest, WhatADeadDaemonHasAcceptedGoesBeforeWhatIsSaidNow) {
  keep_busy("call_1");
  // Said while the turn is busy, so it is accepted but has not begun when the daemon dies.
  ask("Look up");
  RunningDaemon other(places());
  other.result("brask_kernel_open_session",
               {{"sessionId", session}, {"workspacePath", workspace.string()}});
  for (int i = 0; i < 2; ++i) model.reply(text({"Yes."}));
  ::kill(daemon->id(), SIGKILL);
  // The dead daemon must be gone before the new prompt is handed in, so that the order of the two
  // prompts is all that is tested.
  daemon->wait();
  other.result("brask_kernel_submit_turn", {{"sessionId", session}, {"text", "Look down"}});
  EXPECT_THAT(said(2), ElementsAre("user: Look up", "user: Look down"));
}

// It waits where the chat is at work.
TEST_F(QueuesTest, AnotherDaemonBeginsATurnThatWasAskedOfADeadOne) {
  // The roles are shared out here: the turn runs in this daemon, while the prompt behind it is
  // handed to the one that dies.
  RunningDaemon other(places());
  // This reply does not come to an end, so the turn lasts until it is cancelled.
  model.reply(stall());
  other.result("start_dialog_turn", {{"sessionId", session},
                                     {"turnId", "t1"},
                                     {"userInput", "Think"},
                                     {"workspacePath", workspace.string()}});
  model.request();
  EXPECT_EQ(enqueue("one")["status"], "pending");
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  model.reply(text({"Yes."}));
  // Cancelling frees the chat, and the daemon that is left begins the prompt by itself.
  other.result("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", "t1"}});
  // The cancelled turn has left no answer between the two prompts, so they reach the model as one
  // message with a blank line between them.
  EXPECT_THAT(said(1), ElementsAre("user: Think\n\none"));
}

TEST_F(QueuesTest, AFollowUpIsATurnThatTheApplicationCanShow) {
  keep_busy("call_1");
  const Json id = daemon->result("brask_kernel_queue_follow_up",
                                 {{"sessionId", session}, {"text", "And the milk?"}});
  // The first reply ends the busy turn, the second answers the follow-up.
  model.reply(text({"Yes."}));
  model.reply(text({"Here."}));
  allow("call_1");
  const Json started = daemon->event("agentic://dialog-turn-started");
  // The ID given out when the follow-up was queued is that of its turn, so a window can match the
  // two.
  EXPECT_EQ(started["turnId"], id);
  EXPECT_EQ(started["userInput"], "And the milk?");
}

// Its turn holds up the next one, but nothing else.
TEST_F(QueuesTest, AnotherDaemonAtWorkKeepsNobodyWaiting) {
  RunningDaemon other(places());
  model.reply(stall());
  const std::string turn = ask("Think");
  model.request();
  const Json place = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  Json second = place;
  second.set("userInput", "Then write");
  // Accepted while the first turn is still stalled in the other process.
  other.result("start_dialog_turn", second);
  // Nothing has been cancelled yet, so these two answers must come while the chat is at work.
  EXPECT_EQ(other.result("brask_kernel_open_session", place)["sessionId"], session);
  EXPECT_TRUE(other.result("get_session_permission_mode", place).object());
  model.reply(text({"Done."}));
  // The turn is cancelled through a daemon that does not run it. The prompt that waited can then
  // have the reply scripted above.
  other.result("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", turn}});
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Done.");
  other.event("agentic://session-history-changed");
}

// Who deletes all chats of the archive spares those that are at work in other windows.
TEST_F(QueuesTest, WhatWaitsStaysWithItsChat) {
  keep_busy("call_1");
  enqueue("next");
  const Json project = {{"workspacePath", workspace.string()}};
  // The chat is archived while its turn still waits for a confirmation and a prompt stands behind
  // it.
  daemon->result("archive_all_sessions", project);
  RunningDaemon other(places());
  // The result is the number of deleted chats. The only one in the archive is at work, so it is 0.
  EXPECT_EQ(other.result("delete_all_archived_sessions", project), 0);
  EXPECT_THAT(statuses(), ElementsAre("next pending"));
}

TEST_F(QueuesTest, SteeringReachesTheNextRequestOrATurnOfItsOwn) {
  keep_busy("call_1");
  EXPECT_EQ(enqueue("Look left", "steer")["status"], "dispatched");
  // This one is queued first and turned into steering afterwards, which has to come to the same as
  // sending it so at once.
  const Json waiting = enqueue("Look right");
  EXPECT_EQ(daemon->result("brask_turn_queue_set_mode",
                           {{"messageId", waiting["id"]}, {"mode", "steer"}})["status"],
            "dispatched");
  // One reply is enough, as both texts join the running turn and start none of their own.
  model.reply(text({"Yes."}));
  allow("call_1");
  // The two texts go out together, in the order they came, after the command has been allowed.
  EXPECT_EQ(messages(model.request()).back(), "user: Look left\n\nLook right");
  daemon->event("agentic://dialog-turn-completed");

  // Too late for that turn. For a moment the chat may still be busy with its end.
  model.reply(text({"Yes."}));
  EXPECT_THAT(*enqueue("Look up", "steer")["status"].text(), AnyOf("dispatched", "pending"));
  EXPECT_THAT(said(1), ElementsAre("user: Look up"));
  daemon->event("agentic://dialog-turn-completed");

  // The same, said in another way.
  model.reply(text({"Yes."}));
  daemon->result("steer_dialog_turn", {{"sessionId", session}, {"content", "Look behind you"}});
  EXPECT_THAT(said(1), ElementsAre("user: Look behind you"));
  daemon->event("agentic://dialog-turn-completed");
}

// Nobody has to speak there first.
TEST_F(QueuesTest, WhatABusyChatHasAcceptedBeginsAfterACrash) {
  // Three ways to speak to a busy chat are used in turn, and none of the texts has reached the
  // model when the daemon dies.
  keep_busy("call_1");
  ask("Look up");
  enqueue("Look down", "steer");
  daemon->result("steer_dialog_turn", {{"sessionId", session}, {"content", "Look left"}});
  for (int i = 0; i < 3; ++i) model.reply(text({"Yes."}));
  die_and_start();
  // There is no running turn left to steer, so each text gets a turn of its own, in the order in
  // which they were accepted.
  EXPECT_THAT(said(3), ElementsAre("user: Look up", "user: Look down", "user: Look left"));
  daemon->event("agentic://dialog-turn-completed");
  // A second crash, now with nothing waiting, must not send a prompt again. The four requests are
  // the one of keep_busy() and the three above.
  die_and_start();
  EXPECT_EQ(model.requests(), 4u);
}

TEST_F(QueuesTest, WhatIsMeantForAnotherMachineReachesNoTurnHere) {
  keep_busy("call_1");
  // The same object is used for all three calls; set() changes the action between them.
  Json request = {{"sessionId", session},
                  {"remoteConnectionId", "c1"},
                  {"content", "Delete it"},
                  {"mode", "steer"}};
  EXPECT_EQ(daemon->result("brask_turn_enqueue_or_steer", request), Json());  // refused
  request.set("action", "submit");
  request.set("message", {{"turnId", "a"}, {"content", "Delete it"}});
  // A message for the other machine may wait in the queue, but it can neither steer the turn here
  // nor be promoted into it.
  EXPECT_EQ(daemon->result("manage_dialog_queue", request)["receipt"]["status"], "queued");
  request.set("action", "promote");
  request.set("turnId", "a");
  EXPECT_EQ(daemon->result("manage_dialog_queue", request), Json());
  model.reply(text({"Yes."}));
  allow("call_1");
  // Looks at every message of the next request, not only at the last one.
  EXPECT_THAT(messages(model.request()), Not(Contains(HasSubstr("Delete it"))));
}

TEST_F(QueuesTest, MessagesCanBeSortedAndBroughtForward) {
  const auto manage = [&](const std::string& action, Json::Members more) {
    Json request = {{"sessionId", session}, {"action", action}};
    for (const auto& [name, value] : more) request.set(name, value);
    return daemon->result("manage_dialog_queue", request);
  };
  const auto submit = [&](const std::string& id) {
    return manage("submit", {{"message", {{"turnId", id}, {"content", "say " + id}}}});
  };
  // Joins the IDs in the order of the queue, so that a whole order can be compared as one short
  // text such as "cab".
  const auto waiting = [](const Json& queue) {
    std::string ids;
    for (const Json& item : *queue["items"].array()) ids += *item["turnId"].text();
    return ids;
  };
  keep_busy("call_1");
  for (const char* id : {"a", "b", "c"}) EXPECT_EQ(submit(id)["receipt"]["status"], "queued");
  // An ID that is already waiting is not added twice, so the queue still holds three.
  EXPECT_EQ(submit("a")["used"], 3);
  // Moving c in front of a turns "abc" into "cab"; cancelling a below leaves "cb".
  EXPECT_EQ(waiting(manage("reorder", {{"turnId", "c"}, {"beforeTurnId", "a"}})), "cab");
  // The queue has changed several times since that revision, so a window with an old view of it
  // may not reorder it.
  EXPECT_EQ(manage("reorder", {{"turnId", "c"}, {"expectedRevision", 1}}), Json());  // refused
  EXPECT_EQ(waiting(manage("cancel", {{"turnId", "a"}})), "cb");

  // The running turn makes way.
  for (int i = 0; i < 2; ++i) model.reply(text({"Yes."}));
  // The command is never allowed here. The turn is interrupted instead, so the two replies are for
  // b and c alone.
  const Json promoted = manage("promote", {{"turnId", "b"}, {"interruptActive", true}});
  EXPECT_EQ(waiting(promoted), "bc");
  EXPECT_THAT(said(2), ElementsAre("user: say b", "user: say c"));
  // A message that has left the queue can still be asked for by its ID, and its receipt tells what
  // became of it.
  EXPECT_EQ(manage("get", {{"turnId", "b"}})["receipt"]["status"], "started");
  EXPECT_THAT(waiting(manage("list", {})), IsEmpty());
}

// A window may store a message before its turn begins.
TEST_F(QueuesTest, MessagesThatWaitAreNoTurnsThatWereCutShort) {
  keep_busy("call_1");
  const Json place = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  const auto with = [](Json request, Json::Members more) {
    for (const auto& [name, value] : more) request.set(name, value);
    return request;
  };
  // Raised before each use, so the two messages get the indexes 1 and 2, behind the turn that is
  // busy.
  int index = 0;
  for (const char* id : {"a", "b"}) {
    const Json message = {{"turnId", id}, {"content", id}};
    daemon->result("manage_dialog_queue",
                   with(place, {{"action", "submit"}, {"message", message}}));
    // Stored without any rounds of the model, as a window would do it before the turn has begun.
    const Json turn = {
        {"sessionId", session},       {"turnId", id},
        {"turnIndex", ++index},       {"status", "inprogress"},
        {"modelRounds", JsonArray()}, {"userMessage", {{"id", id}, {"content", id}}}};
    daemon->result("save_session_turn", with(place, {{"turnData", turn}}));
  }
  const Json shown = daemon->result("restore_session_view", place);
  // The busy turn and the two messages make three. The test stops here if the count is wrong,
  // before it looks at each status.
  ASSERT_EQ(shown["turns"].array()->size(), 3u) << write_json(shown["turns"]);
  for (const Json& it : *shown["turns"].array()) EXPECT_EQ(it["status"], "inprogress");
}

}  // namespace
}  // namespace brask
