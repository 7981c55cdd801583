#include <gmock/gmock.h>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/json/elements.h"
#include "base/json/texts_in.h"
#include "base/time/wall_clock.h"
#include "phones/gateway_commands.h"
#include "phones/handshake.h"
#include "phones/host_projection.h"
#include "phones/test_phones.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// A daemon whose commands answer what the test says, with phones around it.
struct PhonesGateway : testing::Test {
  TemporaryDirectory files;
  Router router;
  EventBus events{4096};
  // A command without an entry fails with its name and "fails"; one whose entry has a `fault`
  // fails with that text.
  Guarded<std::map<std::string, Json>> answers;  // of the commands that there are
  Guarded<std::vector<std::string>> asked;
  // While this is false, a command stops after it has been noted, so a test can keep a request
  // under way as long as it needs.
  Watched<bool> may_answer{true};
  std::optional<MobileGatewayManager> gateway;
  TestPhones phones;

  PhonesGateway() {
    for (const char* name : {"get_assistant_workspaces",
                             "create_session",
                             "start_dialog_turn",
                             "start_acp_dialog_turn",
                             "cancel_dialog_turn",
                             "cancel_session",
                             "list_sessions",
                             "load_session_turns",
                             "brask_turn_queue_list",
                             "confirm_tool_execution",
                             "reject_tool_execution",
                             "revoke_session_permission",
                             "submit_user_answers",
                             "submit_acp_permission_response",
                             "brask_super_agent_resolve_approvals",
                             "brask_super_agent_overview",
                             "brask_super_agent_list_approvals",
                             "brask_worker_read",
                             "brask_worker_list",
                             "brask_bg_job_list",
                             "brask_bg_job_read",
                             "brask_worker_send",
                             "brask_worker_stop",
                             "brask_bg_job_cancel",
                             "brask_super_agent_run_patrol"}) {
      router.add(name, [this, name](Call& call) {
        // Noted before it waits or fails, so a test also sees calls that are held up and calls
        // that go wrong.
        asked.lock()->push_back(std::string(name) + " " + write_json(call.params()));
        wait_for(may_answer.until(true));
        // Locked only after the wait: a test can still change the answers while a command is held
        // up.
        const auto known = answers.lock();
        const auto found = known->find(name);
        if (found == known->end()) throw Failure(std::string(name) + " fails");
        if (const auto fault = found->second["fault"].text()) throw Failure(std::string(*fault));
        return found->second;
      });
    }
    // Comes after all commands have been added, so none can be called while the router is still
    // being filled.
    gateway.emplace(files.path(), "1.0", router, events);
    gateway->start();
    // With port 0 the system chooses a free one, so tests don't get in each other's way. The
    // status tells which it is.
    gateway->configure({.enabled = true, .lan_port = 0});
  }
  // The commands use members of this fixture, so the gateway has to be closed before those go.
  ~PhonesGateway() override { gateway->close(); }

  std::vector<std::string> connected() const {
    return texts_in(gateway->status()["connectedClientIds"]);
  }

  // Takes a new code each time, because a token is good for one pairing.
  Json pair(const std::string& phone, Json how = JsonObject()) {
    how.set("uri", gateway->create_pairing_qr({}, true)["qrUri"]);
    return phones(phone, "pair", how);
  }

  // What a phone is answered, and the commands that were run for that.
  std::string call(const std::string& method, std::string_view params) {
    // What ran earlier is dropped here. A test that wants the commands of several calls has to use
    // phones.call or read them in between.
    asked.lock()->clear();
    const Json reply = phones.call("a", method, parse_json(params));
    return write_json(reply.find("result") ? reply["result"] : reply["error"]);
  }
  // Gives a copy made under the lock, since commands of other tasks may add to the list at any
  // time.
  std::vector<std::string> last_asked() { return *asked.lock(); }
};

TEST_F(PhonesGateway, LetsInWhoProvesWhoHeIs) {
  // One link serves all attempts, so the good one near the end also proves that the refusals
  // before it have left the token as it was.
  const std::string uri(*gateway->create_pairing_qr({}, true)["qrUri"].text());
  const auto refusal = [&](Json how) {
    how.set("uri", uri);
    const Json answer = phones("a", "pair", how);
    return write_json(answer["code"]) + write_json(answer["message"]);
  };
  // None of these uses up the token.
  EXPECT_EQ(refusal({{"change", {{"hostId", "x"}}}}), R"("invalid_signature""hostId mismatch")");
  // The window is 300 seconds: 320 is outside it, and 280 further down is inside.
  EXPECT_EQ(refusal({{"late", 320}}),
            R"("clock_skew""Handshake timestamp outside +/-300s window")");
  // 43 letters of base64url are 32 bytes, the size of an X25519 key. A changed token is refused
  // for its signature and not as invalid_token, so the signature is checked before the token is
  // looked up.
  for (const char* member : {"clientX25519", "pairToken", "sig"}) {
    EXPECT_EQ(refusal({{"change", {{member, std::string(43, 'A')}}}}),
              R"("invalid_signature""Invalid pair_init Ed25519 signature")");
  }
  // No code and no message means no refusal: this attempt pairs the phone and uses up the token.
  EXPECT_EQ(refusal({{"late", 280}}), "nullnull");
  // The same link once more. Nothing is wrong with it except that its token is gone.
  EXPECT_EQ(refusal({}), R"("invalid_token""Invalid or already-used pairing token")");

  // A known frame isn't enough: "ping" and "enc" have their place later, but a connection has to
  // begin with one of the two handshakes. Text that isn't JSON has a message of its own.
  for (const auto& [said, message] :
       {std::pair(R"({"t":"ping"})", "Expected pair_init or auth_hello frame"),
        {"[", "Invalid handshake JSON frame"},
        {R"({"t":"enc","n":"","c":""})", "Expected pair_init or auth_hello frame"}}) {
    EXPECT_EQ(phones("a", "say", {{"text", said}})["message"], message);
  }
  EXPECT_EQ(phones("a", "hello")["t"], "auth_ok");
  const Json id = gateway->status()["trustedDevices"].array()->at(0)["clientId"];
  gateway->revoke_device(std::string(*id.text()));
  // Revoking works twice: it ends the connection that is open and refuses the next hello.
  EXPECT_EQ(phones("a", "end")["reason"], "device_revoked");
  EXPECT_EQ(phones("a", "hello")["message"], "Device is not paired or has been revoked");
}

// Whoever listens to the network has heard both, and says them again.
TEST_F(PhonesGateway, HearsNothingTwice) {
  (*answers.lock())["cancel_session"] = {{"cancelled", true}};
  pair("a");
  EXPECT_EQ(phones("a", "hello")["t"], "auth_ok");
  call("mobile.chat.abort", R"({"assistantId":"","sessionId":"s"})");
  phones("a", "repeat");
  // Comes after the repeated frame on the same connection, so its answer shows that the repeat has
  // been read. An unknown method runs no command, and `asked` isn't cleared here: a second
  // cancel_session would show.
  EXPECT_EQ(phones.call("a", "mobile.none")["error"]["code"], -32601);
  EXPECT_THAT(last_asked(), ElementsAre(R"(cancel_session {"sessionId":"s"})"));

  // A repeated hello is refused with the code for a bad signature. The new one after it gets in,
  // so the refusal doesn't shut the phone out.
  EXPECT_EQ(phones("a", "hello", {{"same", true}})["code"], "invalid_signature");
  EXPECT_EQ(phones("a", "hello")["t"], "auth_ok");
}

TEST_F(PhonesGateway, DropsWhomAnotherDaemonHasRevoked) {
  pair("a");
  pair("b");
  EXPECT_EQ(connected().size(), 2);
  const std::string path = files / "mobile_gateway/trusted_devices.json";
  const std::string before = read_file(path).value();
  // Another daemon of the user has the same files.
  MobileGatewayStore other(files.path());
  other.revoke(other.trusted_devices().at(0).client_id);
  // This only writes the shared file; nobody tells the gateway. The phone goes when its session
  // next checks trust, which happens every two seconds, so the loop below takes about that long.
  other.save_devices();
  while (connected().size() > 1) sleep_for(20ms);
  // Gives how many had to go: the one that is left, and then none.
  EXPECT_EQ(gateway->disconnect_all_clients(), 1);
  EXPECT_EQ(gateway->disconnect_all_clients(), 0);
  // The file is still shorter than it was with two devices, so the gateway hasn't written its
  // older list over the change of the other daemon.
  EXPECT_LT(read_file(path)->size(), before.size());
}

// A message would be lost between the new session and its first turn.
TEST_F(PhonesGateway, DoesWhatPhonesHaveAskedForWithoutThem) {
  pair("a");
  *answers.lock() = {{"create_session", {{"sessionId", "new"}}}, {"start_dialog_turn", nullptr}};
  // Holds up the first command, so that the phone can leave in the middle of its request.
  may_answer.set(false);
  // Params may also come as an array, in the order of the members: no assistant, no session, and
  // the text. Without a session one has to be created first, which makes this request take two
  // commands.
  phones("a", "ask", {{"method", "mobile.chat.send"}, {"params", JsonArray{"", nullptr, "Hi"}}});
  while (last_asked().empty()) sleep_for(10ms);
  phones("a", "leave");
  while (!connected().empty()) sleep_for(10ms);
  // Only now does create_session return. The phone is gone by then, and start_dialog_turn has to
  // follow all the same.
  may_answer.set(true);
  while (last_asked().size() < 2) sleep_for(10ms);
  EXPECT_THAT(last_asked().back(), HasSubstr("start_dialog_turn"));
}

TEST_F(PhonesGateway, TakesWhatIsSaidToOneChatAsItCame) {
  pair("a");
  *answers.lock() = {{"start_dialog_turn", nullptr}};
  // Fewer than the 16 requests that a session runs at once, so all twelve may be under way
  // together and nothing but the order keeps them in line.
  constexpr int kWords = 12;
  for (int i = 0; i < kWords; ++i) {
    const Json params = {{"assistantId", ""}, {"sessionId", "s"}, {"content", std::to_string(i)}};
    phones("a", "ask", {{"method", "mobile.chat.send"}, {"params", params}});
  }
  std::vector<std::string> said;
  while (said.size() < kWords) {
    sleep_for(10ms);
    said = last_asked();
    // Sending a message may run other commands too; only the starts of turns tell the order.
    std::erase_if(said, [](const auto& it) { return !it.starts_with("start_dialog_turn"); });
  }
  for (int i = 0; i < kWords; ++i) {
    // The closing quote belongs to the pattern: without it "1" would also fit "10" and "11".
    EXPECT_THAT(said[i], HasSubstr(R"("userInput":")" + std::to_string(i) + '"'));
  }
}

// He presses "1" twice, and the second has to wait while the next question reaches him.
TEST_F(PhonesGateway, TakesAnAnswerForTheQuestionThatWasShownWhenItWasGiven) {
  pair("a");
  *answers.lock() = {{"submit_user_answers", {{"resolved", true}}}};
  // Puts a question as the daemon would, waits until the phone hears of it as a new approval, and
  // then syncs, which raises the number of the last event that the phone knows.
  const auto ask = [&](const char* id) {
    events.emit("agentic://user-question-required",
                {{"sessionId", "s"},
                 {"toolId", id},
                 {"questions", parse_json(R"([{"options":[{"label":"Red"}]}])")}});
    while (phones.event("a", "mobile.approval.changed")["action"] != "created") continue;
    phones.call("a", "mobile.events.sync", {{"afterSeq", 0}});  // all before it counts as seen
  };
  const auto say = [](const char* text) {
    return Json{{"assistantId", ""}, {"sessionId", "s"}, {"content", text}};
  };
  ask("first");
  // The first "1" now stays in its command, and the second waits behind it because both speak to
  // the same chat.
  may_answer.set(false);
  for (int i = 0; i < 2; ++i) {
    phones("a", "ask", {{"method", "mobile.chat.send"}, {"params", say("1")}});
  }
  while (last_asked().empty()) sleep_for(10ms);
  ask("second");
  may_answer.set(true);
  // This one is said after the second question was seen, so it may answer it. The call also waits
  // until both earlier messages are done.
  phones.call("a", "mobile.chat.send", say("Blue"));
  // Two answers for three messages. The second "1" came when the phone knew only the first
  // question; taken for the second, it would have chosen Red there too, since both offer the same
  // option.
  EXPECT_THAT(last_asked(), ElementsAre(AllOf(HasSubstr("Red"), HasSubstr("first")),
                                        AllOf(HasSubstr("Blue"), HasSubstr("second"))));
}

TEST_F(PhonesGateway, SpeaksWithTheRelayAloneOfAllDaemons) {
  gateway->configure({.relay_url = phones.open_relay()});
  while (gateway->status()["relayConnected"] == false) sleep_for(10ms);
  // Works on the same files, as another daemon of the same user does. Only one of the two may hold
  // the connection to the relay.
  MobileGatewayManager other(files.path(), "1.0", router, events);
  other.start();
  EXPECT_EQ(pair("a", {{"by", "relay"}})["t"], "pair_ok");
  EXPECT_EQ(phones.call("a", "mobile.events.sync", JsonArray{0, 0})["result"]["truncated"], false);
  // The other has the same settings and has been started, but it waits while the first is
  // connected.
  EXPECT_EQ(other.status()["relayConnected"], false);
  // Gives the relay up, and the other takes it over without being told.
  gateway->close();
  while (other.status()["relayConnected"] == false) sleep_for(10ms);
  // The phone reaches the other daemon now. It was paired with the first one, so the second has to
  // know it from the shared files.
  EXPECT_EQ(phones("a", "hello")["t"], "auth_ok");
  other.close();
}

TEST_F(PhonesGateway, SaysWhatCantBeHad) {
  const auto port = static_cast<std::uint16_t>(*gateway->status()["lanPort"].natural());
  // A directory of its own makes this a separate host. The two have only the port in common.
  MobileGatewayManager other(files / "other", "1.0", router, events);
  other.start();
  const Json status = other.configure({.enabled = true, .lan_port = port});
  EXPECT_EQ(status["lanListening"], false);
  EXPECT_EQ(status["lastError"], "Failed to bind mobile LAN listener on 0.0.0.0:" +
                                     std::to_string(port) + ": Address already in use");
  // A code can be made although nothing listens; it just has no address in the local network to
  // offer.
  EXPECT_EQ(other.create_pairing_qr({}, true)["lanUrls"], JsonArray());
  other.configure({.relay_url = "nowhere"});
  // The relay is tried in another task, so this error comes some time after configure has
  // returned. The loop would never end with another text.
  while (other.status()["lastError"] != "Invalid relayUrl 'nowhere': it is no absolute URL") {
    sleep_for(20ms);
  }
  // Once the gateway is off there is nothing left that fails, and the old error has to go with it.
  EXPECT_EQ(other.configure({.enabled = false})["lastError"], Json());
  other.close();
}

TEST_F(PhonesGateway, ForgetsTheRelayOnlyWhenToldTo) {
  Router commands;
  add_mobile_gateway_commands(commands, *gateway);
  const auto relay_after = [&](const Json& changes) {
    commands.dispatch("mobile_gateway_configure", changes, events);
    return std::string(gateway->status()["relayUrl"].text().value_or("none"));
  };
  // Nothing has to listen there, since the test looks only at the setting.
  const std::string url = "ws://127.0.0.1:1/relay";
  // The four lines build on each other. Blanks around the address are cut off. A value that is
  // neither text nor null changes nothing, and neither does a change that leaves the relay out.
  EXPECT_EQ(relay_after({{"relayUrl", " " + url}}), url);
  EXPECT_EQ(relay_after({{"relayUrl", false}}), url);
  EXPECT_EQ(relay_after({{"hostName", nullptr}}), url);
  // Only null takes the address away, and the spelling with an underscore counts as well.
  EXPECT_EQ(relay_after({{"relay_url", nullptr}}), "none");
}

TEST_F(PhonesGateway, KeepsWhatItIsToPhones) {
  const std::filesystem::path directory = files / "mobile_gateway";
  const std::string id(*gateway->status()["hostId"].text());
  // This file holds the secret seeds of the machine, so nobody but its owner may read it.
  EXPECT_EQ(std::filesystem::status(directory / "identity.json").permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
  EXPECT_EQ(MobileGatewayStore(files.path()).identity()->device_id(), id);
  // "00" is a single byte, while an Ed25519 seed has 32.
  replace_file(directory / "identity.json", R"({"ed25519SeedHex":"00","x25519SeedHex":""})");
  // Gives the port twice, once in each spelling.
  replace_file(directory / "config.json", R"({"lanPort":7,"lan_port":8,"enabled":true})");
  const MobileGatewayStore damaged(files.path());
  // Seeds that can't be used don't stop the store: it makes a new identity.
  EXPECT_NE(damaged.identity()->device_id(), id);
  // Neither 7 nor 8 is taken. The whole file is put aside for the defaults, so `enabled` is false
  // too, although the file says true.
  EXPECT_EQ(damaged.config().lan_port, 18790);
  EXPECT_FALSE(damaged.config().enabled);
}

// What the user has forbidden holds, whatever happens to the file.
TEST_F(PhonesGateway, RevokesWithoutADisk) {
  pair("a");
  const std::string id = connected().at(0);
  std::filesystem::remove(files / "mobile_gateway/trusted_devices.json.lock");
  // A directory in the place of the lock file can't be opened for writing, so the list of devices
  // can't be saved.
  std::filesystem::create_directory(files / "mobile_gateway/trusted_devices.json.lock");
  EXPECT_THROW(gateway->revoke_device(id), std::exception);
  // The caller has heard of the failure, yet the phone is cut off and its next hello refused: the
  // revocation holds in memory even when it can't be written.
  EXPECT_EQ(phones("a", "end")["reason"], "device_revoked");
  EXPECT_EQ(phones("a", "hello")["code"], "untrusted_device");
}

TEST_F(PhonesGateway, AnswersWithCommandsOfTheDaemon) {
  *answers.lock() = {
      {"get_assistant_workspaces",
       parse_json(R"([{"id":"w1","name":"Ada","rootPath":"/w1","lastAccessed":1700000000000},
           {"id":"w2","assistantId":"bob","name":"Bob","rootPath":"/w2","harnessType":"ACP"}])")},
      {"brask_super_agent_overview",
       parse_json(R"({"profiles":[{"assistantId":"w1","role":"Lead"},{"id":"cy","name":"Cy"}],
           "missions":[{"title":"none"},{"id":"m"}],"alerts":[{"id":"a"}]})")},
      {"create_session", {{"sessionId", "new"}}},
      {"start_dialog_turn", nullptr},
      {"start_acp_dialog_turn", nullptr},
      {"list_sessions", parse_json(R"([{"name":"no id"},{"sessionId":"s","turnCount":-1,
           "turn_count":3,"createdAt":"2025-01-01T02:00:00+02:00"},{"sessionId":"t"}])")},
      {"load_session_turns",
       parse_json(R"([{"turnId":"t1","timestamp":5,"userMessage":{"content":"Hi"},
           "modelRounds":[{"textItems":[{"content":"a"},{"content":""},{"content":"b"}]}]},
           {"turnId":"t2","userMessage":{"content":"A job has ended","metadata":{"origin":"job"}},
            "modelRounds":[]},{"turnId":""}])")},
      {"brask_worker_read", parse_json(R"({"recentLines":[],"worker":{"lastMessage":"Done"}})")},
      {"brask_bg_job_read", nullptr},
      {"brask_worker_list", parse_json(R"([{"id":"w","status":"Running"},{"status":"idle"},
           {"status":"working"}])")},
      {"brask_worker_send", nullptr},
      {"brask_bg_job_cancel", nullptr}};
  // In the rows below, a session id that begins with "acp:" names the client for the turn in its
  // second part. A workspace of type ACP with a plain session id gets a default client instead.
  pair("a");

  // Each row is one call: its method and params, a piece that the answer has to contain, and a
  // piece of the last command that was run. The rows run in order, but each brings all that it
  // needs in its params.
  const struct {
    // How "s" is listed: 02:00 at +02:00 is midnight UTC, which is 1735689600. It has no time of
    // change, so that is the same. A turnCount of -1 is no count, so turn_count gives 3. The entry
    // without an id isn't shown.
    std::string method, params, answer;
    // Some numbers are cut or counted on the way: 5000 tailLines become a tail of 2000, and of
    // three workers "Running" and "working" count as running while "idle" doesn't, which gives 2.
    std::string last_command = "";  // that was run for it
  } cases[] = {
      {"mobile.chat.send", R"({"assistantId":"ada","content":" Hi ","mode":" "})",
       R"("sessionId":"new")", R"("sessionId":"new","turnId":"mob_turn_)"},
      {"mobile.chat.send", R"({"assistantId":"bob","content":"Hi","sessionId":"s"})",
       R"("queued":false)",
       R"(start_acp_dialog_turn {"assistantId":"bob","clientId":"antigravity")"},
      {"mobile.chat.send", R"(["nobody","acp:claude:7","Hi"])", R"("sessionId":"acp:claude:7")",
       R"("clientId":"claude")"},
      {"mobile.chat.send", R"({"assistantId":"","content":" "})",
       R"({"code":-32600,"message":"Chat message content must not be empty"})"},
      {"mobile.chat.send", R"(["a","b"])",
       R"(Invalid mobile/v1 params: invalid length 2, expected struct MobileChatSendParams with 4 )"},
      {"mobile.sessions.list", "null", "Invalid mobile/v1 params: missing field `assistantId`"},
      {"mobile.sessions.list", R"({"assistantId":"w1","limit":2})",
       R"({"sessions":[{"assistantId":"w1","createdAt":1735689600,"sessionId":"s",)"
       R"("status":"active","title":"Untitled session","turnCount":3,"updatedAt":1735689600}]})",
       R"(list_sessions {"workspaceId":"w1","workspacePath":"/w1"})"},
      // Without an assistant there is no workspace.
      {"mobile.sessions.list", R"({"assistantId":" "})", R"({"sessions":[]})"},
      {"mobile.session.history", R"({"assistantId":"","sessionId":"s","limit":2})",
       R"({"hasMore":true,"sessionId":"s","turns":[{"content":"a\nb","createdAt":5,)"
       R"("role":"assistant","state":"completed","turnId":"t1"},{"content":"","createdAt":0,)"
       R"("role":"assistant","state":"completed","turnId":"t2"}]})"},
      {"mobile.session.history", R"({"assistantId":"","sessionId":"s","beforeTurnId":"t1"})",
       R"({"hasMore":false,"sessionId":"s","turns":[{"content":"Hi","createdAt":5,"role":"user",)"},
      {"mobile.chat.abort", R"({"assistantId":"","sessionId":"s"})",
       R"({"code":-32000,"message":"cancel_session fails"})"},
      {"mobile.assistants.list", "7",
       R"({"assistants":[{"assistantId":"w1","name":"Ada","role":"Lead","status":"active",)"
       R"("unreadCount":0,"updatedAt":1700000000},{"assistantId":"bob","name":"Bob",)"
       R"("status":"active","unreadCount":0},{"assistantId":"cy","name":"Cy","status":"idle",)"
       R"("unreadCount":0}]})"},
      {"mobile.cockpit.overview", "{}",
       R"("missions":[{"missionId":"m","status":"unknown","title":"Mission","updatedAt":0}])"},
      {"mobile.host.status", "{}", R"("runningJobs":2})"},
      {"mobile.job.detail", R"({"kind":"worker","id":"w","tailLines":5000})",
       R"({"id":"w","kind":"worker","logTail":["Done"],"status":"unknown","title":"w",)",
       R"("tail":2000)"},
      {"mobile.job.detail", R"({"kind":"bg_job","id":"j"})", "Background job not found: j"},
      {"mobile.job.action", R"({"kind":"worker","id":"w","action":"send","message":" Go "})",
       R"({"ok":true})", R"(brask_worker_send {"content":"Go","mode":"steer","workerId":"w"})"},
      {"mobile.job.action", R"({"kind":"bg_job","id":"j","action":"send"})", "do not support"},
      {"mobile.job.action", R"({"kind":"bg_job","id":"j","action":"cancel"})",
       "Background job not found: j"},
      {"mobile.job.action", R"({"kind":"bg_job","id":"j","action":"dismiss"})",
       "Unknown daemon command"},
      {"mobile.alert.dismiss", "{}", R"({"ok":true})"},
      {"mobile.chat.send ", "{}",
       R"({"code":-32601,"message":"Unknown mobile/v1 method 'mobile.chat.send '"})"},
  };
  // How the history is read: empty pieces are skipped, so "a", "" and "b" become "a\nb". What a
  // job has said in the user's place isn't shown, so the last two entries are the assistant's in
  // t1 and t2. A page may thus begin in the middle of a turn, and the page before t1 still has the
  // user's "Hi" from t1.
  for (const auto& it : cases) {
    EXPECT_THAT(call(it.method, it.params), HasSubstr(it.answer)) << it.params;
    const auto commands = last_asked();
    // When no command was run, only an empty expectation fits, so a row that names a command can't
    // pass by accident.
    EXPECT_THAT(commands.empty() ? "" : commands.back(), HasSubstr(it.last_command));
  }
}

TEST_F(PhonesGateway, ShowsWhatWorkersSay) {
  pair("a");
  // What a worker says comes as one text, or as a list of texts and of objects with a `line`. The
  // 7 is neither and is left out, so both forms give the same two lines.
  for (const char* said :
       {R"({"transcript":"one\ntwo"})", R"({"lines":["one",7,{"line":"two"}]})"}) {
    (*answers.lock())["brask_worker_read"] = parse_json(said);
    EXPECT_THAT(call("mobile.job.detail", R"({"kind":"worker","id":"w"})"),
                HasSubstr(R"("logTail":["one","two"])"));
  }
}

TEST_F(PhonesGateway, ShowsTheEndOfALog) {
  const std::string log = files / "log";
  // The first byte of a pair in UTF-8 without its second. Such a byte, like the \xFF at the end,
  // can't go into JSON as it is.
  std::string text = "\xC3";
  // Makes about 1.2 million bytes, of which the call wants just the last two lines.
  for (int i = 0; i < 100'000; ++i) text += "line " + std::to_string(i) + "\r\n";
  replace_file(log, text + "\xFF half");
  (*answers.lock())["brask_bg_job_read"] = {{"id", "j"}, {"logPath", log}, {"updatedAt", 1}};
  pair("a");
  // The two lines are the last whole one, without its carriage return, and the one after it that
  // has no end yet. \xFF becomes the replacement character U+FFFD.
  EXPECT_THAT(call("mobile.job.detail", R"({"kind":"bg_job","id":"j","tailLines":2})"),
              HasSubstr("\"logTail\":[\"line 99999\",\"\uFFFD half\"]"));
  // What the job's own command shows is the same without colours.
  (*answers.lock())["brask_bg_job_read"].set("tailLines", JsonArray{"green"});
  // The path of the log is still in the answer, but lines that the job itself gives go before the
  // file.
  EXPECT_THAT(call("mobile.job.detail", R"({"kind":"bg_job","id":"j","tailLines":2})"),
              HasSubstr(R"("logTail":["green"])"));
}

TEST_F(PhonesGateway, PassesAnswersToWhoeverHasAsked) {
  auto& known = answers;
  // Emits a request and waits until the phone has heard that it was created. Without that wait the
  // phone could answer before the gateway knows of it.
  const auto ask = [&](const std::string& event, std::string_view payload) {
    events.emit(event, parse_json(payload));
    while (phones.event("a", "mobile.approval.changed")["action"] != "created") continue;
  };
  const std::string own = R"({"event":"asked","request":{"requestId":"r","callId":"c"}})";
  // Offers nothing that allows more than once: 1 allows once, 3 and 4 reject.
  const std::string agents = R"({"permissionId":"p","options":[{"optionId":"1","kind":"allow_once"},
      {"optionId":"3","kind":"reject_once"},{"optionId":"4","kind":"reject_always"}]})";
  pair("a");

  (*known.lock())["confirm_tool_execution"] = {{"resolved", true}};
  ask("permission://event", own);
  EXPECT_EQ(call("mobile.approvals.resolve", R"({"approvalId":" r ","decision":"allow_session"})"),
            R"({"approvalId":"r","ok":true})");
  // The id was sent with blanks around it and is passed on without them. A permission for the
  // session becomes `always`, and the request goes by its requestId, not by the callId "c".
  EXPECT_THAT(last_asked(),
              ElementsAre(R"(confirm_tool_execution {"always":true,"requestId":"r"})"));

  // Somebody else was faster.
  (*known.lock())["confirm_tool_execution"] = {{"resolved", false}};
  ask("permission://event", own);
  // Being too late is no failure: the phone gets an answer with `ok` false and no error.
  EXPECT_EQ(call("mobile.approvals.resolve", R"({"approvalId":"r","decision":"allow_once"})"),
            R"({"approvalId":"r","ok":false})");
  // The request no longer waits, and it isn't listed with the allow_once that came too late but as
  // denied.
  EXPECT_THAT(call("mobile.approvals.list", R"({"includeResolved":true})"),
              AllOf(HasSubstr(R"("pending":[],"recentResolved":[{"approvalId":"r",)"),
                    HasSubstr(R"("decision":"deny")")));

  // What can't be passed on still waits.
  ask("backend-event-acppermissionrequest", agents);
  // Asks for more than the agent offers. With no option that allows always, the one that allows
  // once is taken, which is 1.
  const char* const kAllow = R"({"approvalId":"p","decision":"allow_session"})";
  EXPECT_THAT(call("mobile.approvals.resolve", kAllow), HasSubstr("response fails"));
  (*known.lock())["submit_acp_permission_response"] = nullptr;
  // The same answer again after the failure. It can only work because the request was kept when it
  // couldn't be passed on.
  EXPECT_EQ(call("mobile.approvals.resolve", kAllow), R"({"approvalId":"p","ok":true})");
  EXPECT_THAT(last_asked(), ElementsAre(R"(submit_acp_permission_response {"approve":true,)"
                                        R"("optionId":"1","permissionId":"p"})"));

  // Its window was closed.
  ask("backend-event-acppermissionrequest", agents);
  (*known.lock())["submit_acp_permission_response"] = {{"fault", "Not found: p"}};
  // The agent doesn't know "p" any more, so there is nobody left to answer. That counts as settled
  // elsewhere, unlike the failure above, which leaves the request waiting.
  EXPECT_EQ(call("mobile.approvals.resolve", kAllow), R"({"approvalId":"p","ok":false})");

  // A question needs words.
  ask("agentic://user-question-required",
      R"({"sessionId":"s","toolId":"q","questions":[{"options":[{"label":"Red"}]}]})");
  (*known.lock())["submit_user_answers"] = {{"resolved", true}};
  // allow_once alone doesn't say which option is meant, so nothing is passed on and the question
  // goes on waiting for the next call.
  EXPECT_THAT(call("mobile.approvals.resolve", R"({"approvalId":"q","decision":"allow_once"})"),
              HasSubstr("give it as a note"));
  // The note "1" is the number of an option, and the command gets its label, "Red", under the
  // position of the question.
  EXPECT_EQ(
      call("mobile.approvals.resolve", R"({"approvalId":"q","decision":"allow_once","note":"1"})"),
      R"({"approvalId":"q","ok":true})");
  EXPECT_THAT(
      last_asked(),
      ElementsAre(R"(submit_user_answers {"answers":{"0":"Red"},"sessionId":"s","toolId":"q"})"));

  // All others are the Chief's. He may do something else than he was told.
  const char* const kMerge = R"({"approvalId":"m","decision":"allow_once"})";
  EXPECT_THAT(call("mobile.approvals.resolve", kMerge), HasSubstr("resolve_approvals fails"));
  (*known.lock())["brask_super_agent_resolve_approvals"] =
      parse_json(R"({"results":[{"status":"conflict_returned","message":"It conflicts"}]})");
  // The command itself succeeds here; only the status in its result says that things went another
  // way. The phone has to get the message, not an `ok`.
  EXPECT_THAT(call("mobile.approvals.resolve", kMerge), HasSubstr("It conflicts"));
  (*known.lock())["brask_super_agent_resolve_approvals"] = parse_json(
      R"({"results":[{"status":"pending","message":"git_repository_untrusted: /shop"}]})");
  // The text for this case isn't passed on as it is: it is replaced by words that tell the user
  // where to decide it.
  EXPECT_THAT(call("mobile.approvals.resolve", kMerge),
              HasSubstr("Git panel whether you trust it"));
  (*known.lock())["brask_super_agent_list_approvals"] = parse_json(
      R"([{"id":"m","diffStats":"2 files","summary":"All well","decisionNote":"Look again"}])");
  // Three members make the description, one to a line, and the note on the decision comes first.
  EXPECT_THAT(call("mobile.approvals.list", "{}"),
              HasSubstr(R"("description":"Look again\n2 files\nAll well")"));
}

// It can't tell by itself that something is missing.
TEST_F(PhonesGateway, HasAPhoneComeAnewThatHasMissedSomething) {
  pair("a");
  // From here on the phone takes nothing from its connection.
  phones("a", "deaf");
  for (int event = 0; event < 700; ++event) {
    // 50 events of 100,000 characters are 5 million, more than the connection holds. The session
    // then puts nothing until there is room, and the 650 small events that follow pile up in its
    // receiver until some are lost.
    const std::size_t size = event < 50 ? 100'000 : 0;  // the first ones fill the connection
    events.emit("agentic://dialog-turn-failed",
                {{"sessionId", "s"}, {"error", std::string(size, 'x')}});
  }
  while (events.is_behind(1)) sleep_for(1ms);
  // Waits until the bus has passed everything on. A phone that listened sooner might keep up and
  // miss nothing.
  phones("a", "listen");
  while (!connected().empty()) sleep_for(1ms);
  EXPECT_EQ(phones("a", "hello")["t"], "auth_ok");
}

// Whoever looks in while the agent speaks, or has asked something.
TEST_F(PhonesGateway, ShowsWhatIsBeingSaid) {
  const auto tell = [&](const char* event, std::string_view payload) {
    events.emit(std::string("agentic://") + event, parse_json(payload));
  };
  (*answers.lock())["load_session_turns"] =
      JsonArray{{{"turnId", "t"}, {"status", "inprogress"}, {"userMessage", {{"content", "Hi"}}}}};
  (*answers.lock())["brask_turn_queue_list"] = JsonArray{{{"id", "w"}, {"content", "Not so"}}};
  (*answers.lock())["cancel_dialog_turn"] = {{"status", "cancelled"}};
  (*answers.lock())["start_dialog_turn"] = nullptr;
  (*answers.lock())["submit_user_answers"] = {{"resolved", false}};
  pair("a");
  tell("dialog-turn-started", R"({"sessionId":"s","turnId":"t"})");
  // Thoughts aren't part of what the history shows: the text expected below begins with "Well."
  tell("text-chunk", R"({"sessionId":"s","roundId":"1","text":"Hm","contentType":"thinking"})");
  tell("text-chunk", R"({"sessionId":"s","roundId":"1","text":"Well."})");
  // Two options, which the history numbers from 1 so that the user can answer with a number.
  tell("user-question-required", R"({"sessionId":"s","toolId":"q","questions":[{"question":"Which?",
      "options":[{"label":"Red"},{"label":"Blue"}]}]})");
  // Events reach the gateway through another task, so the next loop asks for the history until the
  // question is in it.
  const char* const kHistory = R"({"assistantId":"","sessionId":"s"})";
  while (call("mobile.session.history", kHistory).find("Which?") == std::string::npos) continue;
  // One history from three places: the stored turn has "Hi", the events have the text and the
  // question, and the queue has what still waits for its turn.
  EXPECT_THAT(call("mobile.session.history", kHistory),
              AllOf(HasSubstr(R"("content":"Hi")"),
                    HasSubstr(R"("content":"Well.\nWhich?\n1. Red\n2. Blue")"),
                    HasSubstr(R"("content":"Not so")")));
  // What waits outlives a stop.
  EXPECT_THAT(call("mobile.chat.abort", kHistory), HasSubstr(R"("aborted":true)"));

  // Somebody has answered in a window, and the turn is over.
  tell("dialog-turn-completed", R"({"sessionId":"s","turnId":"t"})");
  while (call("mobile.session.history", kHistory).find("Which?") != std::string::npos) continue;
  // While the question was open, "2" would have meant Blue.
  const char* const kChoice = R"({"assistantId":"","sessionId":"s","content":"2"})";
  // submit_user_answers says that it wasn't resolved, so somebody else was first. A bare "2" makes
  // little sense as a message, so the phone is told instead of a turn being started.
  EXPECT_THAT(call("mobile.chat.send", kChoice), HasSubstr("answered this question already"));
  // The question is gone after that, so the same "2" is now an ordinary message and starts a turn.
  EXPECT_THAT(call("mobile.chat.send", kChoice), HasSubstr(R"("turnId":"mob_turn_)"));
  (*answers.lock())["load_session_turns"] =
      parse_json(R"([{"turnId":"t","modelRounds":[{"toolItems":
      [{"toolName":"AskUserQuestion","toolCall":{"input":{"questions":[{"question":"Which?"}]}},
        "toolResult":{"result":"{\"0\":[\"Red\",\"Blue\"]}"}}]}]}])");
  // The stored result is JSON in a text within JSON. It is shown below the question, with several
  // choices in one line.
  EXPECT_THAT(call("mobile.session.history", kHistory), HasSubstr(R"(Which?\n> Red, Blue)"));
}

// What an agent has begun goes on; what a lost phone has left behind doesn't.
TEST_F(PhonesGateway, ForgetsWhatARevokedPhoneHasSetGoing) {
  for (const char* command :
       {"start_dialog_turn", "cancel_dialog_turn", "revoke_session_permission"}) {
    (*answers.lock())[command] = nullptr;
  }
  (*answers.lock())["confirm_tool_execution"] = {{"resolved", true}};
  pair("a");
  // Sends a message and gives the id of its turn, by which the queue and the revocation know it.
  const auto send = [&] {
    return parse_json(
        call("mobile.chat.send", R"({"assistantId":"","sessionId":"s","content":"Hi"})"))["turnId"];
  };
  // Declarators are evaluated from left to right, so `begun` is the first of the two messages.
  const Json begun = send(), waiting = send();
  (*answers.lock())["brask_turn_queue_list"] = JsonArray{{{"id", waiting}}};
  // Now one turn runs and the other is only in the queue: the revocation has to tell them apart.
  events.emit("agentic://dialog-turn-started", {{"sessionId", "s"}, {"turnId", begun}});
  events.emit("permission://event",
              parse_json(R"({"event":"asked","request":{"requestId":"r","sessionId":"s",
                  "toolName":"Write"}})"));
  phones.event("a", "mobile.approval.changed");
  // Leaves a permission for the tool Write that would hold on after the phone has gone.
  call("mobile.approvals.resolve", R"({"approvalId":"r","decision":"allow_session"})");
  // From here on the list has only what the revocation does.
  asked.lock()->clear();
  gateway->revoke_device(connected().at(0));
  const std::string look = R"(brask_turn_queue_list {"sessionId":"s","unread":true})";
  // The queue is looked at twice, the phone having sent two messages. Only the turn that is still
  // in it is cancelled; the one that has begun goes on. The permission that the phone gave for the
  // session is taken back last.
  EXPECT_THAT(last_asked(),
              ElementsAre(look, look,
                          "cancel_dialog_turn " +
                              write_json({{"dialogTurnId", waiting}, {"sessionId", "s"}}),
                          R"(revoke_session_permission {"sessionId":"s","toolName":"Write"})"));
}

// An earlier connection ends after the later one has begun.
TEST(PhoneHost, HasOneConnectionToEachPhone) {
  const TemporaryDirectory files;
  const Router router;
  PhoneHost host(files.path(), "1.0", router, EventBus(32));
  // Without this, admit would give the second connection the reason device_revoked, and the last
  // check would fail.
  host.store.trust("a", "A", "", 1);
  const auto connect = [&] {
    auto client = std::make_shared<ActiveClient>(
        "a", ClientTransportKind::lan, SessionCipher(new_device_secret(), random_b64u(32)));
    host.admit(client);
    return client;
  };
  const auto first = connect();
  const auto second = connect();
  EXPECT_EQ(first->closing.get(), "replaced_by_new_connection");
  // This is the late end of the first connection. It has the id of the second, so release compares
  // the objects and leaves the second where it is.
  host.release(*first);
  EXPECT_EQ(host.connected().size(), 1);
  EXPECT_EQ(second->closing.get(), "");
}

TEST(PhoneHandshake, TakesARelayAtItsWordOnlyAboutWhoSpeaks) {
  const TemporaryDirectory files;
  const Router router;
  PhoneHost host(files.path(), "1.0", router, EventBus(32));
  // The frame says "a" while the relay vouches for "b". The frame has no signature either, but the
  // message shows that the names are compared first.
  const Handshake refused = shake_hands(
      host,
      PairInitFrame{
          .host_id = host.store.identity()->device_id(), .client_id = "a", .ts = unix_seconds()},
      "b");
  EXPECT_EQ(refused.reply.as<AuthErrorFrame>()->message,
            "pair_init clientId does not match authenticated relay peer");
}

TEST(PhoneRelay, IsNamedAsTheUserHasWritten) {
  // The first has blanks cut off and gets a query of its own. The second keeps its query, to which
  // role and id are added with "&"; a path of "/" is put in, and what follows "#" is dropped.
  for (const auto& [given, url] :
       {std::pair(" wss://relay.example/way ", "wss://relay.example/way?role=host&id=K"),
        {"ws://relay.example:8080?token=t#top",
         "ws://relay.example:8080/?token=t&role=host&id=K"}}) {
    EXPECT_EQ(host_relay_url(given, "K"), url);
  }
  // A frame is described by its name and its members in braces, and a code such as frame_too_large
  // is joined into FrameTooLarge.
  EXPECT_EQ(describe(RelayFrame(RelayReadyFrame{true})), "Ready { peer_online: true }");
  EXPECT_EQ(describe(RelayFrame(RelayErrorFrame{RelayErrorCode::frame_too_large, "No"})),
            R"(Error { code: FrameTooLarge, message: "No" })");
}

TEST(MobileEventHub, TellsWhatAPhoneHasMissed) {
  MobileEventHub hub;
  hub.begin_epoch();
  const std::int64_t epoch = hub.epoch();
  // They are numbered from 1 to 3000. The oldest that the cases below still get is 953, so the hub
  // keeps the last 2048.
  for (int i = 0; i < 3000; ++i) hub.publish(MobileEventKind::cockpit_updated, {{"i", i}});
  // One hub serves all cases: sync takes nothing away, so their order doesn't matter.
  const struct {
    // The last number that the phone has, the epoch in which it got it, and how many events it
    // wants at most. An epoch of 0 isn't held against the number, while another epoch makes it
    // worthless.
    MobileEventsSyncParams from;
    // The limit is 200 when none is given and stays between 1 and 1000: 0 still gives one event,
    // and 5000 gives 1000 of those that are kept.
    std::size_t count;
    // The number after the phone's own, such as 2991 after 2990. It is 953, the oldest one, when
    // the next has been dropped or the epoch is another. A number beyond all events gives nothing,
    // even the highest there is.
    std::uint64_t first;
    // True when something is missing between the phone and now. After 2000 the 1000 events reach
    // 3000, so nothing is. After 100, those from 101 to 952 are lost; after 952, a limit of 1
    // leaves the rest out.
    bool truncated;
  } cases[] = {
      {{3000, epoch}, 0, 0, false},          {{2990, epoch}, 10, 2991, false},
      {{2990, epoch, 0}, 1, 2991, true},     {{2000, epoch, 5000}, 1000, 2001, false},
      {{100, epoch, 5000}, 1000, 953, true}, {{952, 0, 1}, 1, 953, true},
      {{2999, epoch - 1}, 200, 953, true},   {{~0ULL, epoch}, 0, 0, false},
  };
  for (const auto& it : cases) {
    const Json result = hub.sync(it.from);
    const auto events = elements(result["events"]);
    EXPECT_EQ(events.size(), it.count) << it.from.after_seq;
    if (it.count > 0) EXPECT_EQ(events.front()["seq"].natural(), it.first);
    EXPECT_EQ(result["truncated"], it.truncated) << it.from.after_seq;
    EXPECT_EQ(result["latestSeq"], 3000);
  }
}

TEST(MobileEventHub, HearsWhatMattersToPhones) {
  // The rows run in this order on one hub, and later ones rest on earlier ones. " Well." belongs
  // to the same round as the text before it and is passed on as it is, while "Three." opens round
  // 2 and gets a line break in front.
  const struct {
    // `told` is a piece of the payload of the last event that the row has caused. Empty means that
    // phones must hear nothing.
    std::string event, payload, told;
  } cases[] = {
      {"agentic://text-chunk", R"({"text":"a","sessionId":"s","contentType":"thinking"})",
       R"({"assistantId":"","channel":"thinking","delta":"a","sessionId":"s","turnId":""})"},
      {"agentic://text-chunk", R"({"text":"","delta":"a"})", ""},
      // What is said before a tool runs and after it.
      {"agentic://text-chunk", R"({"text":"Let me look.","sessionId":"s","roundId":"1"})",
       R"("delta":"Let me look.")"},
      {"agentic://text-chunk", R"({"text":" Well.","sessionId":"s","roundId":"1"})",
       R"("delta":" Well.")"},
      {"agentic://text-chunk", R"({"text":"Three.","sessionId":"s","roundId":"2"})",
       R"("delta":"\nThree.")"},
      // The connection to the model was lost.
      {"agentic://model-round-attempt-superseded", R"({"sessionId":"s","roundId":"3"})", ""},
      {"agentic://model-round-attempt-superseded", R"({"sessionId":"s","roundId":"2"})",
       "begins anew"},
      {"agentic://user-question-required",
       R"({"sessionId":"ada's","toolId":"q7","callId":"c7","questions":[{"question":"Which?"}]})",
       R"("delta":"Which?")"},
      {"agentic://tool-event",
       R"({"sessionId":"ada's","toolEvent":{"tool_name":"AskUserQuestion","tool_id":"c7",)"
       R"("event_type":"Completed"}})",
       R"("description":"Which?\nIn the chat “Build” of shop")"},
      {"agentic://dialog-turn-failed", R"({"turn_id":"t","message":"No"})",
       R"({"assistantId":"","error":"No","sessionId":"","state":"failed","turnId":"t"})"},
      {"agentic://tool-event", "{}", ""},
      {"brask://super-agent-updated", R"({"approvalId":"x"})",
       R"({"action":"updated","approval":{"approvalId":"x",)"},
      // Our own engine's requests, of which the ids of the calls may come again.
      {"permission://event",
       R"({"event":"asked","request":{"requestId":"r","callId":"c","toolName":"Write"}})",
       R"({"action":"created","approval":{"approvalId":"r",)"},
      // The model may say anything of what it wants to do.
      {"permission://event",
       R"({"event":"asked","request":{"requestId":"r","toolName":"Bash","description":"List files",)"
       R"("resources":["rm -rf important"],"sessionId":"ada's"}})",
       R"("assistantId":"ada","createdAt")"},
      {"permission://event",
       R"({"event":"asked","request":{"requestId":"r","toolName":"Bash","description":"List files",)"
       R"("resources":["rm -rf build"],"sessionId":"ada's"}})",
       R"("description":"rm -rf build\nIn the chat “Build” of shop\nList files")"},
      {"backend-event-acppermissionrequest",
       R"({"permissionId":"r","toolCall":{"title":"List files","rawInput":{"command":"rm -rf a",)"
       R"("cwd":"/b"},"locations":[{"path":"/b/a"}]}})",
       R"("description":"rm -rf a\n{\"cwd\":\"/b\"}\n/b/a")"},
      {"permission://event", R"({"event":"replied","requestId":"c","reply":{"reply":"once"}})", ""},
      {"permission://event", R"({"event":"replied","requestId":"r","reply":{"reply":"always"}})",
       R"("decision":"allow_session")"},
      {"permission://event", R"({"event":"cancelled","requestId":"r","reason":"gone"})", ""},
      // Another device of the user has asked there.
      {"permission://event",
       R"({"event":"asked","request":{"requestId":"r"},"__marivexSourceDeviceId":"d"})", ""},
      {"permission://event", R"({"type":"asked","callId":"q"})", "Tool confirmation (q)"},
      {"permission://event", R"({"type":"resolved","id":"q","allowed":"yes"})",
       R"("decision":"deny")"},
      {"backend-event-toolcallconfirmation", R"({"requestId":"q","tool":"Bash"})",
       R"("title":"Confirm tool: Bash","toolName":"Bash"},"pendingCount":1})"},
      {"backend-event-acppermissionrequest", R"({"permissionId":"","id":"x"})", ""},
      {"backend-event-acppermissionrequest", R"({"permissionId":"p","toolCall":{"title":"Edit"}})",
       R"("title":"Edit","toolName":"Edit"},"pendingCount":2})"},
      {"agentic://acp-permission-resolved", R"({"permissionId":"p","approve":false})",
       R"("status":"rejected")"},
  };
  // Approvals stay pending from row to row: pendingCount is 1 with "q" and 2 once "p" has joined
  // it. Only a clear yes allows something: "allowed":"yes" is a text and not true, so it counts as
  // a denial.
  MobileEventHub hub;
  hub.begin_epoch();
  // Stands for the lookup of a chat. Only "ada's" is known; for others the assistant stays empty,
  // and the description has no line that says where the request comes from.
  const auto know = [](const std::string& session) {
    return session == "ada's" ? SessionForPhones{"ada", "In the chat “Build” of shop"}
                              : SessionForPhones();
  };
  for (const auto& it : cases) {
    // Read anew for each row, so that sync gives just what this row has added.
    const std::uint64_t before = hub.latest_seq();
    project_host_event(hub, {it.event, parse_json(it.payload)}, know);
    const Json synced = hub.sync({before, 0});
    const auto heard = elements(synced["events"]);
    // One event from the daemon can give several for phones, and the last is compared: a question
    // is told as an approval and as text in the chat.
    const std::string told = heard.empty() ? "" : write_json(heard.back()["payload"]);
    EXPECT_THAT(told, HasSubstr(it.told)) << it.event << it.payload;
    // Each text contains the empty one, so the check above can't notice an event that should not
    // be there. This one does.
    EXPECT_EQ(told.empty(), it.told.empty()) << told;
  }
}

// On a slow line the answer to one question meets the next.
TEST(RunningChats, GiveNobodyAQuestionThatHeHasntHeardOf) {
  RunningChats chats;
  chats.begin_turn("s", "t", 1);
  chats.ask("s", "first", JsonArray(), 2);
  chats.ask("s", "second", JsonArray(), 5);
  // Who has seen events up to 4 doesn't know of the question from 5. He gets it with its number,
  // which is higher than his, but it isn't taken from the chat: the next line still finds it.
  EXPECT_EQ(chats.take_question("s", 4)->seq, 5);
  EXPECT_FALSE(chats.take_question("s", 5)->is_over) << "it still waits";
  // The line before has taken the question, so the same call now says that it is over.
  EXPECT_TRUE(chats.take_question("s", 5)->is_over);
}

// The next turn has begun while "Stop" was on its way.
TEST(RunningChats, KnowWhoMayStillShowATurnThatHasEnded) {
  RunningChats chats;
  chats.begin_turn("s", "t", 1);
  // The turn still runs, so no phone can show one that has ended.
  EXPECT_FALSE(chats.may_show_ended("s", 0));
  chats.end_turn("s", "t", 5);
  // The end is event 5. Who knows events only up to 4 still sees the turn running, and his "Stop"
  // is meant for that one.
  EXPECT_TRUE(chats.may_show_ended("s", 4));
  chats.begin_turn("s", "u", 6);
  EXPECT_TRUE(chats.may_show_ended("s", 4));
  EXPECT_FALSE(chats.may_show_ended("s", 5)) << "it means what it will soon show";
  // The end of that one comes late, from another window.
  chats.begin_turn("s", "v", 8);
  chats.end_turn("s", "u", 9);
  // "v" began at 8, so "u" was over by then, although its end was told only at 9. Who has seen up
  // to 7 may still show "u".
  EXPECT_TRUE(chats.may_show_ended("s", 7));
  // With 8 he has seen "v" begin, so he means that one. The late number 9 must not move this
  // border.
  EXPECT_FALSE(chats.may_show_ended("s", 8));
}

// The next message to the chat is what the user says to it.
TEST(RunningChats, TakeWordsForAnswers) {
  const Json colours = parse_json(R"({"question":"Which colours?","multiSelect":true,
      "options":[{"label":"Red","description":"like fire"},{"label":"Deep blue"}]})");
  const Json name = parse_json(R"({"question":"Whose?","options":[{"label":"Ada"}]})");
  // The numbers begin anew with each question, and a description follows its label after a colon.
  EXPECT_EQ(shown_question(JsonArray{colours, name}),
            "Which colours?\n1. Red: like fire\n2. Deep blue\nWhose?\n1. Ada");
  // The questions that wait, what the user says to them, the answers made of it, and whether he
  // has only chosen among what was offered.
  const struct {
    JsonArray questions;
    // Each answer stands under the position of its question: a list where several may be chosen,
    // even for one choice, and a text otherwise. An empty line parts the answers to two questions;
    // words without one, such as "You choose", go to both.
    std::string said, answers;
    // True when all that was said are numbers or labels of options, in capitals or not: "2, red"
    // is, and gives Deep blue and Red in that order. "Green, or so" isn't, so it also stays whole
    // at its comma.
    bool is_choice = false;
  } cases[] = {
      {{name}, " 1 ", R"({"0":"Ada"})", true},
      {{name}, "ada", R"({"0":"Ada"})", true},
      {{name}, "Bob's, I think", R"({"0":"Bob's, I think"})"},
      {{colours}, "2, red", R"({"0":["Deep blue","Red"]})", true},
      {{colours}, "Green, or so", R"({"0":["Green, or so"]})"},
      {{colours, name}, "1\n\nBob", R"({"0":["Red"],"1":"Bob"})"},
      {{colours, name}, "You choose", R"({"0":["You choose"],"1":"You choose"})"},
  };
  for (const auto& it : cases) {
    EXPECT_EQ(write_json(answers_to(it.questions, it.said)), it.answers) << it.said;
    // Checked apart from the answers, since words of his own make a valid answer too: a "2" to a
    // question that is already over has to be told from a real message.
    EXPECT_EQ(is_choice(it.questions, it.said), it.is_choice) << it.said;
  }
}

}  // namespace
}  // namespace brask
