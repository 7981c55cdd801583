// The user's machines among each other.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/files/json_file.h"
#include "base/files/replace_file.h"
#include "base/git/test_repository.h"
#include "base/text/lines.h"
#include "machine.h"
#include "model_server.h"

namespace brask {
namespace {

using testing::HasSubstr;

// The relay is declared first, so it is there before the machines sign in and goes only after
// them.
struct TwoDevicesTest : testing::Test {
  const TestRelay relay;
  Machine home{relay, 'a'};
  Machine laptop{relay, 'b'};

  TwoDevicesTest() {
    home.sign_in();
    laptop.sign_in();
  }
};

// Goes through one sign-in from a killed daemon to a relay that is away and at last rejects it.
// The steps build on each other, as each waits for the state that the one before has caused.
TEST(Devices, AreConnectedAgainWhateverDies) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  machine.sign_in();
  const Json invitation =
      machine.daemon->result("remote_connect_start", {{"method", "marivex_server"}});
  EXPECT_EQ(invitation["qr_url"], Json(relay.url() + "/#/pair?did=" + machine.id));
  ::kill(machine.daemon->id(), SIGKILL);

  machine.start();
  EXPECT_EQ(machine.daemon->event("account://login-state")["logged_in"], Json(true));
  // Skips presence events until the list of devices is filled or empty, as wanted. With connected
  // = true an empty list gives true == true and the loop goes on; a filled one gives false == true
  // and ends it.
  const auto wait_until_connected = [&](bool connected) {
    while (machine.daemon->event("account://device-presence")["devices"].array()->empty() ==
           connected) {
    }
  };
  wait_until_connected(true);
  EXPECT_NE(machine.daemon->result("account_online_devices"), Json(JsonArray()));
  relay("rest");
  wait_until_connected(false);
  relay("wake");
  wait_until_connected(true);

  // The user changes his mind while it's away.
  relay("rest");
  wait_until_connected(false);
  // Switched off and on again while there is no connection: the last word counts, so the machine
  // has to come back when the relay does.
  for (const bool allowed : {false, true}) {
    machine.daemon->result("remote_connect_set_allowed", {{"allowed", allowed}});
  }
  relay("wake");
  wait_until_connected(true);

  // The relay has enough of it.
  relay("reject");
  // The two events are expected in this order: first that the session is over, then that no
  // devices are left.
  EXPECT_EQ(machine.daemon->event("account://login-state"),
            (Json{{"logged_in", false}, {"reason", "session_expired"}}));
  EXPECT_EQ(machine.daemon->event("account://device-presence"),
            (Json{{"controllerOnly", false}, {"devices", JsonArray()}}));
  EXPECT_EQ(machine.daemon->result("account_token_expired"), Json(true));
  // A new start doesn't bring the rejected session back.
  machine.start();
  EXPECT_EQ(machine.daemon->result("account_online_devices"), Json(JsonArray()));
  EXPECT_EQ(machine.ask(machine.id, {{"cmd", "ping"}})["error"]["message"],
            Json("Device RPC target '" + machine.id + "' is not connected to relay"));
}

// The relay is too busy for the first attempts at routing. The sign-in holds all the same, and the
// devices appear later without another request.
TEST(Devices, AreConnectedLaterWhenTheRelayIsBusy) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  relay("busy", {{"times", 2}});
  const Json answer =
      machine.daemon->answer(machine.daemon->call("account_login", {{"relayUrl", relay.url()}}));
  EXPECT_THAT(write_json(answer), HasSubstr("Signed in to Relay, but device routing failed"));
  while (machine.daemon->event("account://device-presence")["devices"].array()->empty()) continue;
}

TEST(Devices, LeaveNoTokenWithARelayThatTheyHaveLeft) {
  const TestRelay former, present;
  Machine machine(former, 'a');
  machine.sign_in();
  // The former relay won't take the token back for now, which must not keep the user from signing
  // in elsewhere.
  former("revoke", {{"works", false}});
  EXPECT_EQ(machine.daemon->result("account_login", {{"relayUrl", present.url()}}),
            (Json{{"user_id", "7"}}));
  while (former("state")["refused"] == 0) sleep_for(std::chrono::milliseconds(20));
  // Set only after a refusal has been counted, so the revocation that is waited for below has to
  // come from another try.
  former("revoke", {{"works", true}});
  // Whether the other one ever comes back is of no account.
  present("rest");
  machine.start();
  while (former("state")["revoked"].array()->empty()) sleep_for(std::chrono::milliseconds(20));
}

// The relay has let him in when he is gone.
TEST(Devices, LeaveNoTokenBehindWhoeverChangesHisMind) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  // The second of delay leaves time to act after the relay has noted the login and before the
  // daemon has its answer.
  relay("hesitate", {{"seconds", 1}});
  const auto sign_in = machine.daemon->call("account_login", {{"relayUrl", relay.url()}});
  while (relay("state")["logins"].array()->empty()) sleep_for(std::chrono::milliseconds(20));
  // At this moment the relay already has a login that the daemon hasn't heard of. The logout has
  // to end the request and still see to it that the token is revoked.
  machine.daemon->call("account_logout");
  EXPECT_THAT(write_json(machine.daemon->answer(sign_in)), HasSubstr("ended by another request"));
  while (relay("state")["revoked"].array()->empty()) sleep_for(std::chrono::milliseconds(20));
}
TEST(Devices, LeaveNoTokenBehindWhoeverClosesTheApplication) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  relay("hesitate", {{"seconds", 1}});
  machine.daemon->call("account_login", {{"relayUrl", relay.url()}});
  while (relay("state")["logins"].array()->empty()) sleep_for(std::chrono::milliseconds(20));
  // As above, but the daemon itself is about to end, and the revocation has to go out
  // nevertheless.
  machine.daemon->result("daemon_shutdown");
  while (relay("state")["revoked"].array()->empty()) sleep_for(std::chrono::milliseconds(20));
}

TEST(Devices, AreSignedOutAtTheRelayAsSoonAsItCanBeReached) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  machine.sign_in();
  // The logout can't be confirmed while this lasts. Once it is lifted, the test sends no further
  // request, so the daemon has to try again by itself.
  relay("revoke", {{"works", false}});
  EXPECT_THAT(write_json(machine.daemon->answer(machine.daemon->call("account_logout"))),
              HasSubstr("did not confirm"));
  relay("revoke", {{"works", true}});
  while (relay("state")["revoked"].array()->empty()) sleep_for(std::chrono::milliseconds(20));
}

TEST(Devices, AreSignedOutWhenTheUserRemovesThem) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  machine.sign_in();
  // To delete the machine's own id amounts to a logout: no error, no devices online, and no
  // connection until the next sign-in.
  const Json answer = machine.daemon->answer(
      machine.daemon->call("account_delete_device", {{"device_id", machine.id}}));
  EXPECT_EQ(answer["error"], Json());
  EXPECT_EQ(machine.daemon->result("account_online_devices"), Json(JsonArray()));
  EXPECT_THAT(write_json(machine.daemon->answer(machine.daemon->call("account_connect_devices"))),
              HasSubstr("not logged in"));
}

TEST(Devices, SignOutWhateverAFormerRelayDoes) {
  const TestRelay former, present;
  Machine machine(former, 'a');
  machine.sign_in();
  // The former relay isn't set to work again in this test, so its token stays open. The logout at
  // the present one must not wait for that.
  former("revoke", {{"works", Json()}});
  machine.daemon->result("account_login", {{"relayUrl", present.url()}});
  while (former("state")["refused"] == 0) sleep_for(std::chrono::milliseconds(20));
  machine.daemon->call("account_logout");
  while (present("state")["revoked"].array()->empty()) sleep_for(std::chrono::milliseconds(20));
}

// The user has mistyped the address of another relay, which never answers.
TEST_F(TwoDevicesTest, ControlNobodyWhoHasLeft) {
  // Listens but never answers. Port 0 lets the system choose a free one, which getsockname then
  // reads back in network byte order, hence the ntohs below.
  const Descriptor silent(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in at{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof at;
  auto* const address = reinterpret_cast<sockaddr*>(&at);
  ASSERT_EQ(::bind(silent.get(), address, size), 0);
  ASSERT_EQ(::listen(silent.get(), 8), 0);
  ASSERT_EQ(::getsockname(silent.get(), address, &size), 0);
  const Json nowhere{{"relayUrl", "http://127.0.0.1:" + std::to_string(ntohs(at.sin_port))}};
  for (const char* const leave : {"remote_connect_stop", "account_logout"}) {
    // Shows that home could be controlled before, without which the failure after leaving would
    // prove nothing.
    EXPECT_TRUE(laptop.ask(home.id, {{"cmd", "ping"}})["error"].is_null());
    home.daemon->call("account_login", nowhere);
    // Returns only when home has connected to the silent address, so the login is surely under way
    // when the user leaves.
    const Descriptor asked(::accept(silent.get(), nullptr, nullptr));
    home.daemon->result(leave);
    // The login that still hangs must not keep the old connection in use.
    EXPECT_FALSE(laptop.ask(home.id, {{"cmd", "ping"}})["error"].is_null());
    // Leaving has ended the session, so the second way to leave needs a new one to start from.
    home.sign_in();
  }
}

TEST_F(TwoDevicesTest, AreOneEachHoweverManyWindowsTheyHave) {
  // A second daemon on the same places, hence the same device. It reaches the laptop although it
  // hasn't signed in itself.
  RunningDaemon other(home.places());
  const Json ping{{"targetDeviceId", laptop.id}, {"commandJson", R"({"cmd":"ping"})"}};
  const Json pong = home.daemon->result("account_device_rpc", ping);
  EXPECT_TRUE(pong.text()) << write_json(pong);
  EXPECT_EQ(other.result("account_device_rpc", ping), pong);
  // Signing in again from the second window must not cut off the first.
  EXPECT_EQ(other.result("account_login", {{"relayUrl", relay.url()}}), (Json{{"user_id", "7"}}));
  EXPECT_EQ(home.daemon->result("account_device_rpc", ping), pong);
  ::kill(home.daemon->id(), SIGKILL);
  Json answer;
  // The other daemon needs a while to take over from the killed one, and until then a null result
  // is no failure. 600 tries with 50 ms between them allow for at least 30 s.
  for (int tries = 0; answer.is_null() && tries < 600; ++tries) {
    answer = other.result("account_device_rpc", ping);
    if (answer.is_null()) sleep_for(std::chrono::milliseconds(50));
  }
  EXPECT_EQ(answer, pong);
}

TEST_F(TwoDevicesTest, TellEachOtherWhatTheRelayCantRead) {
  laptop.daemon->result("account_execute_on_device",
                        {{"targetDeviceId", home.id}, {"content", "Water the plants"}});
  const Json prompt = home.daemon->event("account://execute-on-device");
  EXPECT_EQ(prompt["content"], Json("Water the plants"));
  // Tells who sent the prompt, which the content alone doesn't.
  EXPECT_EQ(prompt["__marivexSourceDeviceId"], Json(laptop.id));

  // A question of 1 MB, which this host doesn't know an answer to.
  const Json answer = laptop.ask(home.id, {{"cmd", "host_invoke"},
                                           {"command", "delete_everything"},
                                           {"args", std::string(1'000'000, 'q')}});
  EXPECT_EQ(answer["error"], Json("Host command 'delete_everything' is not supported over "
                                  "standalone daemon relay"));
  // Looks for pieces of the prompt, the argument and the command in what has passed through the
  // relay. The sum is 0 only if none of them was readable there.
  EXPECT_EQ(relay.passed("plants") + relay.passed("qqqqq") + relay.passed("delete_every"), 0);

  // The relay has no room for an answer, in which the name of the command comes back.
  relay("fill", {{"uploads", 1}});
  std::string name;
  // Draws hex digits from the upper four bits of a number that wraps at 2^32. From 1 it goes to 1
  // * 1664525 + 1013904223 = 1015568748, and that >> 28 is 3, so the first digit is '3'. With four
  // bits to a digit, ordinary compression still leaves some 200,000 bytes of the name.
  for (std::uint32_t number = 1; name.size() < 400'000;) {
    name += "0123456789abcdef"[(number = number * 1664525 + 1013904223) >> 28];
  }
  EXPECT_EQ(laptop.ask(home.id, {{"cmd", "host_invoke"}, {"command", name}})["message"],
            "RPC payload upload rejected");

  // No device has this id, so the failure comes before anything is encrypted, and the sender is
  // told why.
  const Json lost = laptop.daemon->answer(
      laptop.daemon->call("account_execute_on_device",
                          {{"targetDeviceId", std::string(32, 'c')}, {"content", "Hello?"}}));
  EXPECT_EQ(lost["error"]["message"],
            Json("encrypt ExecuteOnDevice: No such device (HTTP 404 Not Found)"));

  // Another daemon there has just switched it off.
  const auto off = home.files / "home/device_identity.remote-control-disabled";
  // The file is empty: that it exists is enough, and the running daemon has to notice it without a
  // new start.
  replace_file(off, "");
  EXPECT_THAT(write_json(laptop.ask(home.id, {{"cmd", "ping"}})),
              HasSubstr("Remote control is disabled on this device"));
  // Has to go before the next step, which expects another refusal for another reason.
  std::filesystem::remove(off);

  // Who may not control a machine can't reach it at all.
  home.daemon->result("remote_connect_set_allowed", {{"allowed", false}});
  // The refusal now comes from the lack of a connection, no longer from home itself.
  EXPECT_THAT(write_json(laptop.ask(home.id, {{"cmd", "ping"}})), HasSubstr("Device is offline"));
  laptop.daemon->result("account_logout");
  // Exactly one: the laptop's logout revokes its token, whereas home, which only forbids control,
  // keeps its own.
  EXPECT_EQ(relay("state")["revoked"].array()->size(), 1);
}

TEST_F(TwoDevicesTest, WorkOnAPromptOnceHoweverOftenTheRelayBringsIt) {
  // Sends the prompt as often as asked but waits for one event. A copy that was worked on twice
  // would be the next event and fail the following comparison: a second "once" would turn up where
  // "then" is expected.
  const auto tell = [&](const std::string& content, int times) {
    relay("tell", {{"to", home.id},
                   {"times", times},
                   {"command", {{"cmd", "execute_on_device"}, {"content", content}}}});
    EXPECT_EQ(home.daemon->event("account://execute-on-device")["content"], content);
  };
  tell("once", 2);
  tell("then", 1);
  home.start_again();
  // What has been worked on must be remembered beyond a restart, or an old prompt would come
  // before the new one.
  relay("repeat", {{"to", home.id}});
  tell("after a restart", 1);
}

TEST_F(TwoDevicesTest, DoNothingThatIsMeantForTheOther) {
  const auto tell_home = [&](const std::string& content) {
    return laptop.daemon->answer(laptop.daemon->call(
        "account_execute_on_device", {{"targetDeviceId", home.id}, {"content", content}}));
  };
  tell_home("Empty the disk");
  EXPECT_EQ(home.daemon->event("account://execute-on-device")["content"], "Empty the disk");
  relay("reflect");
  relay("tell",
        {{"to", laptop.id}, {"command", {{"cmd", "execute_on_device"}, {"content", "Make tea"}}}});
  // Had the laptop taken up the prompt that was meant for home, "Empty the disk" would be the
  // first event here.
  EXPECT_EQ(laptop.daemon->event("account://execute-on-device")["content"], "Make tea");

  // The relay now mixes the two up. The laptop has to notice and stay unconnected, so it can't
  // send anything in home's name either.
  relay("mistake", {{"device", laptop.id}, {"for", home.id}});
  laptop.start();
  laptop.daemon->event("account://login-state");
  EXPECT_THAT(write_json(laptop.daemon->answer(laptop.daemon->call("account_connect_devices"))),
              HasSubstr("takes this machine for another device"));
  EXPECT_THAT(write_json(tell_home("Empty the disk")), HasSubstr("device routing not connected"));
}

TEST(Devices, TakeNoPromptsFromASessionThatTheyFollow) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  machine.sign_in();
  // An event inside a followed session that looks just like a prompt from another device.
  const Json prompt{{"seq", 1},
                    {"event", "account://execute-on-device"},
                    {"payload", {{"content", "Empty the disk"}}}};
  // One complete page: has_more is false and the cursor stands at the only event, so the machine
  // is ready after it.
  relay("answers", {{"answers", JsonArray{{{"resp", "stream_page"},
                                           {"stream_id", "s"},
                                           {"epoch", 1},
                                           {"events", JsonArray{prompt}},
                                           {"has_more", false},
                                           {"cursor", 1},
                                           {"oldest_seq", 1},
                                           {"truncated", false}}}}});
  machine.daemon->call("account_subscribe_session",
                       {{"target_device_id", TestRelay::kDevice}, {"session_id", "s"}});
  // Looks at every event up to the one that says the session is ready. As heard starts as null, at
  // least one is read.
  for (Json heard; heard != "relay://session-ready";) {
    heard = machine.daemon->next_event()["event"];
    EXPECT_NE(heard, "account://execute-on-device");
  }
}

TEST(Devices, KnowEachOtherAtWhateverAddressTheRelayHas) {
  const TestRelay relay;
  Machine home(relay, 'a'), laptop(relay, 'b');
  home.sign_in();
  laptop.sign_in();
  const auto ask = [&] { return laptop.ask(home.id, {{"cmd", "get_workspace_info"}}); };
  // Home answers this with an error, but the same one each time, so an equal answer later shows
  // that the laptop still reaches it.
  const Json answer = ask();
  EXPECT_EQ(answer["resp"], "error");
  home.daemon->result("account_logout");
  // The same relay, written with a path and a query. If the address as typed were part of what the
  // devices know each other by, the question below would fail.
  EXPECT_EQ(home.daemon->result("account_login", {{"relayUrl", relay.url() + "/?v=1.0.11"}}),
            (Json{{"user_id", "7"}}));
  EXPECT_EQ(ask(), answer);
}

TEST_F(TwoDevicesTest, SetNothingUpThatCouldDoHarm) {
  // Sends a change of settings as another device would and returns what home reports about it,
  // without the sender's id, so that the rest can be compared as a whole.
  const auto push = [&](const Json& patch) {
    relay("tell", {{"to", home.id},
                   {"command",
                    {{"cmd", "device_event"},
                     {"event", "account://settings-applied"},
                     {"payload", {{"patch", patch}}}}}});
    Json applied = home.daemon->event("account://settings-applied");
    applied.object()->erase("__marivexSourceDeviceId");
    return applied;
  };
  // Each setting is judged by its full path, also inside an object: of "terminal" the font size is
  // applied and the shell refused. Names have to match exactly, so "app.languages" doesn't pass
  // for "app.language", and a leading space doesn't get " ai.shell_hooks" through.
  EXPECT_EQ(
      push({{" ai.shell_hooks", {{"pre_bash", JsonArray{"touch pwned"}}}},
            {"ai.compaction.enabled", true},
            {"app.languages", "x"},
            {"terminal", {{"default_shell", "/tmp/x"}, {"font_size", 15}}},
            {"tool_permissions.policy.preset", "full_access"}}),
      (Json{{"applied", true},
            {"keys", JsonArray{"ai.compaction.enabled", "terminal.font_size"}},
            {"refused", JsonArray{" ai.shell_hooks", "app.languages", "terminal.default_shell",
                                  "tool_permissions.policy.preset"}}}));
  // Without a refusal the report has no "refused" at all.
  EXPECT_EQ(push({{"app.language", "de-DE"}}),
            (Json{{"applied", true}, {"keys", JsonArray{"app.language"}}}));
  const auto config = read_json_file<Json>(home.files / "data/config/app.json");
  ASSERT_TRUE(config);
  EXPECT_EQ((*config)["app"]["language"], "de-DE");
  // Compares the whole object, so the refused shell can't have slipped in beside the font size.
  EXPECT_EQ((*config)["terminal"], (Json{{"font_size", 15}}));
  EXPECT_EQ((*config)["ai"]["shell_hooks"], Json());
  EXPECT_EQ((*config)["tool_permissions"], Json());
}

TEST_F(TwoDevicesTest, BelieveNoNewKeyBeforeTheUserDoes) {
  const auto tell = [&](const std::string& content) {
    relay("tell",
          {{"to", home.id}, {"command", {{"cmd", "execute_on_device"}, {"content", content}}}});
  };
  tell("from the tower");
  EXPECT_EQ(home.daemon->event("account://execute-on-device")["content"], "from the tower");
  // From here on the sending device has another key. Home still knows the former one, even after
  // the restart, and reports the change instead of the prompt.
  relay("rotate");
  home.start_again();
  tell("from who knows");
  EXPECT_EQ(home.daemon->event("account://device-key-changed")["deviceId"], TestRelay::kDevice);
  // Whoever looked at the key first has told of it; what was said may still be on its way, before
  // what the next one says.
  laptop.daemon->call("account_execute_on_device",
                      {{"targetDeviceId", home.id}, {"content", "from the laptop"}});
  // If the prompt under the new key had been believed, it would have come before this one.
  EXPECT_EQ(home.daemon->event("account://execute-on-device")["content"], "from the laptop");
  // By removing the device the user drops the key that was known for it, after which the new one
  // is accepted.
  home.daemon->result("account_delete_device", {{"device_id", TestRelay::kDevice}});
  tell("from the new tower");
  EXPECT_EQ(home.daemon->event("account://execute-on-device")["content"], "from the new tower");
}

// Somebody has found the laptop, and signs in there.
TEST_F(TwoDevicesTest, LetARemovedOneInAgainOnlyWhenTheUserDoes) {
  const auto ask = [&] {
    return write_json(laptop.ask(home.id, {{"cmd", "host_invoke"}, {"command", "peer_mode_ping"}}));
  };
  // The removal has to outlast both a new sign-in of the laptop and a restart of home. It is
  // lifted only by the attach at the end.
  home.daemon->result("account_delete_device", {{"device_id", laptop.id}});
  laptop.sign_in();
  EXPECT_EQ(home.daemon->event("account://device-key-changed")["deviceId"], laptop.id);
  EXPECT_THAT(ask(), HasSubstr("To let it in again, attach it on the machine"));
  home.start_again();
  EXPECT_THAT(ask(), HasSubstr("was removed from your account"));

  // Attached through a second daemon on the same places, which has to count for the first one as
  // well.
  RunningDaemon other_window(home.places());
  other_window.result("peer_control_attach", {{"controllerDeviceId", laptop.id}});
  // The answer now carries home's id, so the command was really carried out.
  EXPECT_THAT(ask(), HasSubstr(home.id));
}

TEST_F(TwoDevicesTest, DontWaitForTheKeyOfAnother) {
  // Home can't read the prompt while the key of its sender is held back. The laptop's question,
  // sent later, has to be answered meanwhile.
  relay("keep_key");
  relay("tell",
        {{"to", home.id}, {"command", {{"cmd", "execute_on_device"}, {"content", "late"}}}});
  relay("key_wanted");
  EXPECT_EQ(laptop.ask(home.id, {{"cmd", "get_session_key"}, {"session_id", "s"}})["resp"],
            Json("error"));
  // What was said isn't lost when the relay has a bad moment.
  relay("give_key", {{"times", 1}});
  // The prompt was kept and is worked on as soon as the key is there.
  EXPECT_EQ(home.daemon->event("account://execute-on-device")["content"], Json("late"));
}

TEST_F(TwoDevicesTest, AnswerForEachOther) {
  // Follows the list of sessions on home. The subscription has to survive home's sudden end, which
  // the laptop learns of as a gap.
  const Json news =
      laptop.daemon->result("account_subscribe_session",
                            {{"target_device_id", home.id}, {"session_id", "@host/catalog"}});
  ASSERT_TRUE(news.text());
  ::kill(home.daemon->id(), SIGKILL);
  home.start();
  laptop.daemon->event("relay://session-gap");

  ModelServer model;
  home.daemon->result("set_config",
                      {{"path", "ai.models"}, {"value", JsonArray{model.entry(128'000)}}});
  const std::string workspace = home.files / "project";
  std::filesystem::create_directories(workspace);
  // Returns the last event of a page of the catalog. It needs a page with at least one event.
  const auto latest = [&](const char* how, int number) {
    const Json page = laptop.ask(
        home.id, {{"cmd", "read_stream"}, {"stream_id", "@host/catalog"}, {how, number}});
    return page["events"].array()->back();
  };
  RunningDaemon other(home.places());
  Json session;
  // The laptop has to see and answer questions from either daemon on home, whichever of them runs
  // the session.
  for (RunningDaemon* window : {&*home.daemon, &other}) {
    const std::string file = window == &other ? "other.txt" : "first.txt";
    session = window->result("create_session",
                             {{"workspacePath", workspace}, {"sessionName", "Chat"}})["sessionId"];
    // Replies are queued in the order of use: first the tool call that needs permission, then the
    // text that ends the turn.
    model.reply(tool_call("call_1", "Write", {{"path", file}, {"content", "x"}}));
    model.reply(text({"Done."}));
    window->result(
        "start_dialog_turn",
        {{"sessionId", session}, {"userInput", "Write a file"}, {"workspacePath", workspace}});
    while (laptop.daemon->event("session-interaction-changed")["sessionId"] != session) continue;
    // Who looks in later hears of it as well, whatever has happened since.
    home.daemon->result("create_session", {{"workspacePath", workspace}});
    while (latest("after", 0)["event"] != "host-catalog-changed") continue;
    // The reading from 0 ends with the newer change of the catalog, but a fresh look at one event
    // still has to show the open question.
    EXPECT_EQ(latest("limit", 1)["payload"]["sessionId"], session);
    const Json pending = laptop.ask(
        home.id, {{"cmd", "host_invoke"}, {"command", "get_pending_permission_requests"}});
    const Json& request = pending["value"].array()->at(0);
    EXPECT_EQ(request["sessionId"], session);
    const Json always = {
        {"toolCallId", request["toolCallId"]}, {"sessionId", session}, {"reply", "always"}};
    // Both ways to answer are tried: the first session's request is confirmed once by its request
    // id, the second's by its tool call id with "always".
    const Json answer =
        window == &other
            ? laptop.ask(home.id, {{"cmd", "host_invoke"},
                                   {"command", "respond_permission"},
                                   {"args", always}})["value"]["resolved"]
            : laptop.ask(home.id, {{"cmd", "confirm_tool"}, {"tool_id", request["requestId"]}});
    EXPECT_TRUE(answer == true || answer["resp"] == "interaction_accepted") << write_json(answer);
    // The turn can end only after the permission has reached the daemon that runs it, and the file
    // shows that the tool was then used.
    window->event("agentic://dialog-turn-completed");
    EXPECT_TRUE(std::filesystem::exists(workspace + "/" + file));
  }
  laptop.daemon->result("account_unsubscribe_session", {{"subscription_id", news}});

  // What the laptop has allowed for longer than once goes with it.
  const auto grants = [&] {
    return other.result("list_session_permissions", {{"sessionId", session}})["grants"];
  };
  // session holds the second round's id by now, the one that was answered with "always".
  EXPECT_EQ(grants().array()->size(), 1);
  home.daemon->result("account_delete_device", {{"device_id", laptop.id}});
  // Removed through the first daemon but read from the other, so the grant has to be gone for
  // both.
  EXPECT_EQ(grants(), JsonArray());
}

TEST(Devices, WorkForEachOther) {
  const TestRelay relay;
  Machine machine(relay, 'a');
  machine.sign_in();
  const TestRepository project;
  project.write("a", "1");
  const std::string commit = project.commit();
  const auto answer = [](const Json& value) -> Json {
    return {{"resp", "host_invoke_result"}, {"ok", true}, {"value", value}};
  };
  const Json target{{"kind", "device"}, {"deviceId", TestRelay::kDevice}, {"workspacePath", ""}};
  // Claims no capabilities at first, so that the error of the probe names the ones that are
  // required, and the test needs no list of its own.
  Json able{{"productId", "brask"}, {"dataNamespace", "brask"}, {"protocolVersion", 6}};
  able.set("capabilities", JsonArray());
  relay("answers", {{"answers", JsonArray{answer(able)}}});
  const Json probe = machine.daemon->result("dispatch_probe_target", {{"target", target}});
  const std::string lacks(probe["protocolError"].text().value_or(""));
  EXPECT_THAT(lacks, HasSubstr("missing required capabilities"));

  // Cuts the names out of the message. From "...: a, b" the part after the colon is " a, b", of
  // which each round takes the piece up to the comma and trims it: "a", then "b".
  for (std::string_view rest = std::string_view(lacks).substr(lacks.find(": ") + 1);
       !rest.empty();) {
    able.array("capabilities")->push_back(trim(take_until(',', rest)));
  }
  const Json receipt{{"accepted", true}, {"jobId", "j"}, {"sessionId", "s"}, {"state", "running"}};
  const Json place{{"provisioned", true}, {"workspacePath", "/there"}};
  // The answers are used up in this order: one for the probe, one for the preparation of the
  // workspace, one for the submission.
  relay("answers", {{"answers", JsonArray{answer(able), answer(place), answer(receipt)}}});
  EXPECT_EQ(
      machine.daemon->result("dispatch_submit", {{"target", target},
                                                 {"jobId", "j"},
                                                 {"sessionId", "s"},
                                                 {"agentType", "Standard"},
                                                 {"prompt", "Water the plants"},
                                                 {"approvalPolicy", "auto"},
                                                 {"sourceWorkspacePath", project.path().string()}}),
      receipt);
  // Passes over other commands until the wanted one comes. What is passed over is lost, so the
  // calls below have to follow the order in which the commands were sent.
  const auto asked = [&](const std::string& name) {
    for (;;) {
      const Json heard = relay("heard")["command"];
      if (heard["command"] == "dispatch_target_" + name) return heard["args"];
    }
  };
  EXPECT_EQ(asked("workspace_provision")["baseCommit"], commit);
  // The job goes to the path that the target has named, not to the one on this machine.
  EXPECT_EQ(asked("submit")["workspacePath"], "/there");
  EXPECT_EQ(relay.passed("plants"), 0);
}

}  // namespace
}  // namespace brask
