// Phones of the user, which watch and steer what happens here.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/json/elements.h"
#include "base/net/reserved_port.h"
#include "base/process/run.h"
#include "base/time/wall_clock.h"
#include "chat_fixture.h"
#include "phones/test_phones.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

struct PhonesTest : ChatTest {
  TestPhones phones;
  // As phones know him.
  const Json assistant =
      daemon->result("create_assistant_workspace", {{"name", "Ada"}})["assistantId"];

  // Port 0 lets the system choose a free one, so that tests can run side by side. Tests that start
  // a daemon anew set a fixed port instead.
  PhonesTest() { configure({{"enabled", true}, {"lanPort", 0}}); }

  Json configure(const Json& changes) {
    return daemon->result("mobile_gateway_configure", changes);
  }

  // Gives what the host says to it.
  Json pair(const std::string& phone, const std::string& by = "lan") {
    // Each pairing needs a new code, since a code works only once.
    const Json code = daemon->result("mobile_gateway_create_pairing_qr");
    return phones(phone, "pair", {{"uri", code["qrUri"]}, {"by", by}})["t"];
  }

  // Gives the session.
  Json say(const std::string& phone, const std::string& text) {
    const Json sent =
        phones.call(phone, "mobile.chat.send", {{"assistantId", assistant}, {"content", text}});
    EXPECT_TRUE(sent.find("result")) << write_json(sent);
    return sent["result"]["sessionId"];
  }
  void follow(const std::string& phone) {
    phones.call(phone, "mobile.session.subscribe", {{"assistantId", assistant}});
  }

  // All text that a phone sees of an answer.
  std::string heard(const std::string& phone, std::size_t size) {
    std::string text;
    while (text.size() < size) {
      const Json delta = phones.event(phone, "mobile.chat.delta");
      if (delta["channel"] != "thinking") text += delta["delta"].text().value();
    }
    return text;
  }

  // Reads the code as a camera would: a browser draws the SVG into a picture, and a scanner finds
  // the text in it. The scanner ends its output with a newline, which the caller has to expect.
  std::string drawn(const Json& svg) {
    const std::string page = files / "code.svg";
    const std::string picture = files / "code.png";
    replace_file(page, *svg.text());
    run({.program = "chromium",
         .arguments = {"--headless", "--no-sandbox", "--disable-gpu", "--screenshot=" + picture,
                       "--window-size=800,800", page},
         .environment = {{"HOME", files.path()}},
         .pipe_output = true,
         .pipe_errors = true},
        {.time = 300s});
    return run({.program = "zbarimg",
                .arguments = {"--quiet", "--raw", picture},
                .pipe_output = true,
                .pipe_errors = true},
               {.time = 300s})
        .text;
  }
};

TEST_F(PhonesTest, ScanACodeAndChat) {
  const Json code = daemon->result("mobile_gateway_create_pairing_qr");
  EXPECT_EQ(drawn(code["qrSvg"]), std::string(*code["qrUri"].text()) + "\n");
  const Json order = {{"uri", code["qrUri"]}};
  EXPECT_EQ(phones("a", "pair", order)["t"], "pair_ok");
  // The second phone shows the very code that the first has used, and is turned away.
  EXPECT_EQ(phones("b", "pair", order)["code"], "invalid_token");
  const Json assistants = phones.call("a", "mobile.assistants.list")["result"]["assistants"];
  EXPECT_EQ(assistants.array()->at(0)["assistantId"], assistant);

  // Comes before the message is sent, so that no piece of the answer can be missed.
  follow("a");
  model.reply(text({"Hel", "lo."}));
  const Json session = say("a", "Hi");
  EXPECT_EQ(heard("a", 6), "Hello.");
  while (phones.event("a", "mobile.chat.turn_state")["state"] != "completed") continue;

  // No window has shown it, and it is kept all the same.
  const Json chat = {{"assistantId", assistant}, {"sessionId", session}};
  // The loop above has waited for the end of the turn, so the history must hold the whole answer
  // and not only its beginning.
  const Json history = phones.call("a", "mobile.session.history", chat)["result"];
  std::vector<std::string> said;
  for (const Json& turn : elements(history["turns"])) {
    said.push_back(std::string(*turn["content"].text()));
  }
  EXPECT_THAT(said, testing::ElementsAre("Hi", "Hello."));
  const Json sessions = phones.call("a", "mobile.sessions.list", chat)["result"]["sessions"];
  EXPECT_EQ(sessions.array()->at(0)["sessionId"], session);
}

TEST_F(PhonesTest, HearOnlyTheAssistantWhomTheyFollow) {
  const Json bob = daemon->result("create_assistant_workspace", {{"name", "Bob"}})["assistantId"];
  pair("a");
  pair("b");
  follow("a");
  phones.call("b", "mobile.session.subscribe", {{"assistantId", bob}});
  model.reply(text({"Ada's secret"}));
  say("a", "Hi");
  EXPECT_EQ(heard("a", 12), "Ada's secret");
  model.reply(text({"Bob here"}));
  phones.call("b", "mobile.chat.send", {{"assistantId", bob}, {"content", "Hi"}});
  // The phone gets its pieces in order. Had it also been sent what Ada said, that would come
  // first, and the text here would begin with "Ada's secret".
  EXPECT_EQ(heard("b", 8), "Bob here");
}

TEST_F(PhonesTest, AnswerWhatAgentsAsk) {
  pair("a");
  // Returns while the call still waits for an answer, and gives the id of the question. The loop
  // passes over changes left from an earlier question, such as its "resolved".
  const auto ask_to_write = [&](const std::string& file) {
    model.reply(tool_call("call", "Write", {{"path", file}, {"content", "x"}}));
    model.reply(text({"Done."}));
    say("a", "Write " + file);
    Json change;
    do {
      change = phones.event("a", "mobile.approval.changed");
    } while (change["action"] != "created");
    EXPECT_EQ(change["approval"]["toolName"], "Write");
    EXPECT_TRUE(change["approval"]["description"].text()->starts_with(file));
    return change["approval"]["approvalId"];
  };
  const std::string allowed = files / "allowed", forbidden = files / "forbidden";
  Json id = ask_to_write(allowed);
  EXPECT_EQ(phones.call("a", "mobile.approvals.resolve",
                        {{"approvalId", id}, {"decision", "allow_once"}})["result"]["ok"],
            true);
  // The answer only lets the call go on. The file is sure to be there when the turn has ended.
  daemon->event("agentic://dialog-turn-completed");
  EXPECT_EQ(read_file(allowed), "x");
  EXPECT_EQ(daemon->result("get_pending_permission_requests"), JsonArray());
  // Too late: nobody must believe that it was forbidden.
  EXPECT_EQ(phones.call("a", "mobile.approvals.resolve",
                        {{"approvalId", id}, {"decision", "deny"}})["result"]["ok"],
            false);

  id = ask_to_write(forbidden);
  // This time the answer comes from the window and not from the phone. The id that the phone was
  // given also names the call there.
  daemon->result("reject_tool_execution", {{"toolCallId", id}});
  // The next change has to be the end of this question, so that the phone stops showing it.
  const Json change = phones.event("a", "mobile.approval.changed");
  EXPECT_EQ(change["action"], "resolved");
  EXPECT_EQ(change["approval"]["status"], "rejected");
  EXPECT_EQ(phones.call("a", "mobile.approvals.list")["result"]["pending"], JsonArray());
  EXPECT_FALSE(std::filesystem::exists(forbidden));
}

// A phone shows only text.
TEST_F(PhonesTest, AnswerQuestionsWithTheNextMessage) {
  pair("a");
  follow("a");
  const Json options = JsonArray{{{"label", "Red"}}, {{"label", "Blue"}}};
  const Json questions = JsonArray{{{"question", "Which colour?"}, {"options", options}}};
  model.reply(tool_call("call", "AskUserQuestion", {{"questions", questions}}));
  model.reply(text({"As you like."}));
  const Json session = say("a", "Paint it");
  // The choices are numbered from 1 because the user answers by typing a number.
  const std::string shown = "Which colour?\n1. Red\n2. Blue";
  EXPECT_EQ(heard("a", shown.size()), shown);
  // "2" stands for the second choice. The loop below waits until the model is told "Blue" for
  // question 0, so the number has been turned into the label and not passed on as it is.
  const Json answer = {{"assistantId", assistant}, {"sessionId", session}, {"content", "2"}};
  EXPECT_EQ(phones.call("a", "mobile.chat.send", answer)["result"]["sessionId"], session);
  // The answer goes on in the same text, so a newline parts it from the question: 1 + 12 bytes are
  // 13.
  EXPECT_EQ(heard("a", 13), "\nAs you like.");
  while (model.request().bytes.find(R"(\"0\": \"Blue\")") == std::string::npos) continue;

  // The same from another window, whose daemon has no phones.
  RunningDaemon other(places());
  model.reply(tool_call("call", "AskUserQuestion", {{"questions", questions}}));
  model.reply(text({"Done."}));
  // The turn runs in the other daemon, while the phone stays connected to the first. Question,
  // answer and closing text all have to pass between the two.
  other.result("start_dialog_turn", {{"sessionId", session}, {"userInput", "Paint more"}});
  EXPECT_EQ(heard("a", shown.size()), shown);
  EXPECT_EQ(phones.call("a", "mobile.chat.send", answer)["result"]["sessionId"], session);
  EXPECT_EQ(heard("a", 6), "\nDone.");
}

// An assistant may live with the agent of another program.
TEST_F(PhonesTest, SpeakWithAgentsOfOtherPrograms) {
  pair("a");
  add_stub_agent();
  const Json workspaces = daemon->result("get_assistant_workspaces");
  // From now on the chats of this assistant are led by the stub, which acts on the words of the
  // message, such as "ask" and "sleep". The model needs no replies here.
  daemon->result("update_workspace_info",
                 {{"workspaceId", workspaces.array()->at(0)["id"]}, {"harnessType", "stub"}});
  follow("a");
  const Json session = say("a", "ask Shall I");
  const Json asked = phones.event("a", "mobile.approval.changed")["approval"];
  // His other devices hear where somebody waits for him.
  EXPECT_EQ(daemon->result("list_waiting_sessions").array()->at(0)["sessionId"], session);
  EXPECT_EQ(phones.call(
                "a", "mobile.approvals.resolve",
                {{"approvalId", asked["approvalId"]}, {"decision", "allow_once"}})["result"]["ok"],
            true);
  EXPECT_EQ(heard("a", 3), "yes");
  const auto wait_until = [&](const std::string& state) {
    while (phones.event("a", "mobile.chat.turn_state")["state"] != state) continue;
  };
  // The first turn has to be over before the next message, or that would fall into a turn that is
  // still running.
  wait_until("completed");
  const Json more = {{"assistantId", assistant}, {"sessionId", session}, {"content", "sleep 60"}};
  EXPECT_TRUE(phones.call("a", "mobile.chat.send", more).find("result"));
  // Only a turn that runs can be aborted. Without waiting, the abort could arrive before the turn
  // has begun.
  wait_until("running");
  EXPECT_EQ(phones.call("a", "mobile.chat.abort", more)["result"]["aborted"], true);
}

TEST_F(PhonesTest, AreKnownAfterACrash) {
  // The port has to be fixed, since the phone looks for the daemon where it was. With port 0 a new
  // one might be chosen after the restart.
  const ReservedPort port;  // nobody else's while the daemon is away
  configure({{"lanPort", port.number()}});
  pair("a");
  // The epoch is compared with the clock in whole seconds. The loop below lets that second pass,
  // or the daemon started next could get the same epoch.
  const Json before = phones.call("a", "mobile.host.status")["result"];
  while (unix_seconds() == before["epoch"].integer()) sleep_for(50ms);
  ::kill(daemon->id(), SIGKILL);
  start();
  while (daemon->event("mobile-gateway://status-changed")["lanListening"] != true) continue;
  // The phone only greets and doesn't pair again. The daemon was killed without warning, so it
  // must have stored the phone when it was paired.
  EXPECT_EQ(phones("a", "hello")["t"], "auth_ok");
  EXPECT_EQ(phones.call("a", "mobile.host.status")["result"]["hostId"], before["hostId"]);
  // Event 7 was counted in the epoch before the crash. The new daemon can't give what came after
  // it, and says so instead of letting the phone believe that it has missed nothing.
  const Json missed =
      phones.call("a", "mobile.events.sync", {{"afterSeq", 7}, {"epoch", before["epoch"]}});
  EXPECT_EQ(missed["result"]["truncated"], true);
}

// The windows of the application may have begun in one moment, and each daemon counts for itself.
TEST_F(PhonesTest, NoticeThatAnotherWindowHasThem) {
  const ReservedPort port;
  configure({{"lanPort", port.number()}});
  pair("a");
  // Shares the settings and thus the port with the first daemon, which holds it for now. This one
  // can only listen once the first is gone.
  RunningDaemon other(places());
  // An agent waits for the user there.
  model.reply(tool_call("call", "Write", {{"path", (files / "new").string()}, {"content", "x"}}));
  other.result(
      "start_dialog_turn",
      {{"sessionId", session}, {"workspacePath", workspace.string()}, {"userInput", "Write it"}});
  // Asks through whichever daemon has the phones at that moment: first the one that only knows of
  // the question from the other, later the one whose agent asks.
  const auto waiting = [&] {
    return phones.call("a", "mobile.approvals.list")["result"]["pending"];
  };
  while (waiting().array()->empty()) sleep_for(50ms);
  const std::int64_t begun = unix_seconds();
  while (unix_seconds() == begun) sleep_for(50ms);
  ::kill(daemon->id(), SIGKILL);
  while (other.event("mobile-gateway://status-changed")["lanListening"] != true) continue;
  EXPECT_EQ(phones("a", "hello")["t"], "auth_ok");
  const Json status = phones.call("a", "mobile.host.status")["result"];
  // The second daemon takes over after the second in `begun` has passed, so its epoch has to be
  // greater. By that the phone notices that the events are counted anew.
  EXPECT_GT(status["epoch"].integer(), begun);
  EXPECT_EQ(waiting().array()->size(), 1);
}

// What asks the user in a window goes with that, however it ends.
TEST_F(PhonesTest, HearTheEndOfAnotherWindow) {
  pair("a");
  // A daemon that gets SIGTERM can still say goodbye. After SIGKILL it can't, and the daemon with
  // the phones has to find out by itself that the question has nobody behind it.
  for (const int signal : {SIGTERM, SIGKILL}) {
    RunningDaemon other(places());
    const Json questions = JsonArray{{{"question", "Which?"}, {"options", JsonArray()}}};
    model.reply(tool_call("call", "AskUserQuestion", {{"questions", questions}}));
    // Each round has a chat of its own, since the one before was cut off in the middle of a turn.
    const Json chat = other.result("create_session", {{"workspacePath", workspace.string()}});
    other.result("start_dialog_turn", {{"sessionId", chat["sessionId"]},
                                       {"workspacePath", workspace.string()},
                                       {"userInput", "Ask me"}});
    while (phones.event("a", "mobile.approval.changed")["action"] != "created") continue;
    ::kill(other.id(), signal);
    while (phones.event("a", "mobile.chat.turn_state")["state"] != "cancelled") continue;
    EXPECT_EQ(phones.call("a", "mobile.host.status")["result"]["pendingApprovals"], 0);
  }
}

TEST_F(PhonesTest, AreGoneAsSoonAsTheyAreRevoked) {
  const Json relay = phones.open_relay();
  configure({{"relayUrl", relay}});
  while (daemon->event("mobile-gateway://status-changed")["relayConnected"] != true) continue;
  // The word serves both as the name of the phone and as the way by which it connects, so that the
  // device in the list can be checked against it.
  for (const std::string way : {"lan", "relay"}) {
    EXPECT_EQ(pair(way, way), "pair_ok");
    follow(way);
    // The relay ends, and is there again.
    if (way == "relay") {
      phones.close_relay();
      while (daemon->event("mobile-gateway://status-changed")["relayConnected"] != false) continue;
      // The address isn't configured again, so the daemon has to come back to the relay by itself.
      phones.open_relay();
      while (daemon->event("mobile-gateway://status-changed")["relayConnected"] != true) continue;
      EXPECT_EQ(phones(way, "hello")["t"], "auth_ok");
      EXPECT_EQ(phones(way, "hello", {{"again", true}})["t"], "auth_ok");
      follow(way);
    }
    // The stream is held open after this piece. The turn thus still runs when the phone is
    // revoked, and there is more that it could have heard.
    model.reply(event_stream().delta({{"content", "Some secret"}}).hold());
    const Json session = say(way, "Talk");
    EXPECT_EQ(heard(way, 11), "Some secret");
    const Json devices = daemon->result("mobile_gateway_list_devices")["devices"];
    const Json& device = devices.array()->at(0);
    EXPECT_EQ(device["transport"], way);
    EXPECT_EQ(device["clientName"], way);
    daemon->result("mobile_gateway_revoke_device", {{"clientId", device["clientId"]}});
    if (way == "lan") {
      // In the home network the connection itself ends, and gives the reason. Over the relay the
      // phone learns it from a message, as the other branch expects.
      const Json end = phones(way, "end");
      EXPECT_EQ(end["error"]["message"], "device_revoked");
      EXPECT_EQ(end["code"], 1008);
    } else {
      EXPECT_EQ(phones(way, "frame")["message"], "device_revoked");
    }
    // Being cut off isn't enough: the phone must not get in again with what it knows from its
    // pairing.
    EXPECT_EQ(phones(way, "hello")["code"], "untrusted_device");
    // The held answer would never end, so the turn is stopped before the next round.
    daemon->result("cancel_session", {{"sessionId", session}});
  }
  // Shows that the relay has passed on messages at all. Only then does it mean something that the
  // word from the answer never went through it in a readable form.
  EXPECT_TRUE(phones.passed("relay_fwd"));
  EXPECT_FALSE(phones.passed("secret"));
}

// Its part of the events is lost, and nobody else's.
TEST_F(PhonesTest, ThatDontReadDisturbNobody) {
  pair("deaf");
  pair("a");
  follow("deaf");
  follow("a");
  // From here on this phone stays connected but takes nothing more from its connection.
  phones("deaf", "deaf");
  // More than all buffers between here and there can hold.
  const std::vector<std::string> pieces(80, std::string(100'000, 'x'));
  for (int i = 0; i < 3; ++i) {
    model.reply(text(pieces));
    say("a", "Talk");
    // The turn has to end although one of the phones that follow it doesn't read.
    daemon->event("agentic://dialog-turn-completed");
    // The other phone gets every byte. If pieces were dropped for it too, heard() would wait for
    // the rest.
    EXPECT_EQ(heard("a", 8'000'000).size(), 8'000'000);
  }
}

}  // namespace
}  // namespace brask
