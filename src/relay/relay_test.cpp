#include <gmock/gmock.h>

#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/files/vault.h"
#include "base/net/http_server.h"
#include "relay/account_api.h"
#include "relay/account_session.h"
#include "relay/github_proof.h"
#include "relay/message_encoding.h"
#include "relay/test_relay.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

const std::string kHere(32, 'a');
const std::string kOther = TestRelay::kDevice;

std::unique_ptr<AccountSession> sign_in(const TestRelay& relay, const std::string& device = kHere) {
  static const TemporaryDirectory files;
  static int sessions = 0;
  const Secret secret = new_device_secret();
  const AuthResponse account =
      relay_login(relay.url(), {.access_token = "github",
                                .device_id = device,
                                .device_name = "Here",
                                .public_key = to_base64(AgreementKey(secret).public_key())});
  return std::make_unique<AccountSession>(RelayAccess{relay.url(), account.token}, account.user_id,
                                          secret, files / std::to_string(++sessions));
}

template <class Event>
Event next(RelayClient& client) {
  for (;;) {
    auto event = client.events().take();
    if (!event) throw Failure("No such event");
    if (auto* wanted = std::get_if<Event>(&*event)) return std::move(*wanted);
  }
}

TEST(Relay, CarriesQuestionsThatItCantRead) {
  const TestRelay relay;
  const auto session = sign_in(relay);
  relay("answers", {{"answers", JsonArray{{{"number", 1}}, {{"number", 2}}}}});
  // The first one can't know yet that the other device reads what is compressed.
  for (const bool compressed : {false, true}) {
    const Json question = {{"secret", std::string(1'000'000, 'x')}, {"again", compressed}};
    const Json answer = parse_json(session->call(kOther, write_json(question), 20s));
    EXPECT_EQ(answer, (Json{{"number", compressed ? 2 : 1}}));
    const Json heard = relay("heard");
    EXPECT_EQ(heard["from"], Json(kHere));
    EXPECT_EQ(heard["compressed"], Json(compressed));
    EXPECT_TRUE(heard["command"] == question);
  }
  EXPECT_EQ(relay.passed("secret") + relay.passed("xxxxx"), 0);

  // Somebody else may speak as the other device, until the user says that it has new keys.
  relay("rotate");
  relay("answers", {{"answers", JsonArray{{{"number", 3}}}}});
  for (int times = 0; times < 2; ++times) {
    EXPECT_THAT(failure_of([&] { session->call(kOther, "{}", 20s); }),
                HasSubstr("has another key than before"));
  }
  session->remove_device(kOther);
  EXPECT_EQ(session->call(kOther, "{}", 20s), R"({"number": 3})");
}

TEST(Relay, BringsWhatOtherDevicesWant) {
  const TestRelay relay;
  const auto session = sign_in(relay);
  RelayClient client(session->access(), true);
  EXPECT_EQ(client.device_id(), kHere);
  EXPECT_EQ(next<RelayPresence>(client).devices.size(), 2);

  for (const bool offload : {false, true}) {
    auto answer = spawn([&] {
      return relay("ask", {{"to", kHere},
                           {"command", {{"cmd", "ping"}, {"text", std::string(300, 'y')}}},
                           {"compressed", true},
                           {"offload", offload}});
    });
    const DeviceMessage message = next<DeviceMessage>(client);
    ASSERT_TRUE(message.is_request());
    const std::string text =
        session->open(message.source(), message.params(), AccountSession::Role::controller);
    EXPECT_THAT(text, HasSubstr(std::string(300, 'y')));
    message.answer(session->seal_answer(message.source(),
                                        R"({"pong":")" + std::string(300, 'z') + "\"}", true));
    EXPECT_EQ(answer.join(),
              (Json{{"answer", {{"pong", std::string(300, 'z')}}}, {"compressed", true}}));
  }
  EXPECT_EQ(relay.passed("yyyyy") + relay.passed("zzzzz"), 0);

  client.connection()->tell(kOther, session->seal_news(kOther, R"({"news":1})"));
  EXPECT_EQ(relay("heard")["command"], (Json{{"news", 1}}));
  EXPECT_EQ(failure_of([&] { session->seal_news(kHere + "b", "{}"); }),
            "No such device (HTTP 404 Not Found)");
}

TEST(Relay, BringsAllThatWasAskedForHoweverMuchThatIs) {
  const TestRelay relay;
  const auto session = sign_in(relay);
  constexpr std::size_t kCalls = 8;
  const Json answer = {{"text", std::string(200'000, 'x')}};
  relay("answers", {{"answers", JsonArray(kCalls, answer)}});
  relay("slow", {{"seconds", 0.2}});
  TaskGroup<std::string> calls;
  for (std::size_t i = 0; i < kCalls; ++i) {
    calls.spawn([&] { return session->call(kOther, "{}", 20s); });
  }
  while (!calls.empty()) EXPECT_TRUE(parse_json(wait_for(calls.next()).join()) == answer);
}

TEST(Relay, IsFoundAgainUntilItRefuses) {
  const TestRelay relay;
  const auto session = sign_in(relay);
  RelayClient client(session->access(), true);
  relay("rest");
  next<RelayDisconnected>(client);
  EXPECT_EQ(failure_of([&] { client.connection(); }),
            "Relay is disconnected; request was not submitted");
  relay("wake");
  next<RelayConnected>(client);
  EXPECT_EQ(relay("state")["online"], Json(JsonArray{kHere}));
  EXPECT_EQ(failure_of([&] {
              RelayClient({relay.url() + "/lost", "token"}, false);
            }),
            "The server refused the WebSocket with status 404");

  relay("reject");
  const std::string refusal =
      "Relay authentication rejected: unauthorized (HTTP 401); sign in again";
  EXPECT_EQ(next<RelayRejected>(client).message, refusal);
  EXPECT_THROW(client.connection(), PermanentAuthRejection);
  EXPECT_THROW(RelayClient(session->access(), false), PermanentAuthRejection);
  EXPECT_THROW(list_relay_devices(relay.url(), session->access().token), RelayUnauthorized);
}

TEST(Relay, MakesNothingOfWhatMakesNoSense) {
  const std::string magic = "\xFFOZ\x01", size{'\0', '\x10', '\0', '\0'};
  const std::pair<std::string, std::string> cases[] = {
      {"\xFF", "Unknown Relay message encoding"},
      {magic + "abc", "Incomplete Relay encoding header"},
      {magic + std::string(4, '\0'), "Invalid Relay decoded size"},
      {magic + "\x01" + std::string(2, '\0') + "\x04", "Invalid Relay decoded size"},
      {magic + size + "abc", "Invalid Relay Zstd frame"},
      {"a\xC0", "The message is no valid UTF-8"}};
  for (const auto& [bytes, fault] : cases) {
    EXPECT_EQ(failure_of([&] { decode_relay_message(bytes); }), fault);
  }
  const std::string text(5000, 'a');
  const std::string encoded = encode_relay_message(text, true);
  EXPECT_LT(encoded.size(), 100);
  EXPECT_EQ(decode_relay_message(encoded), text);
  EXPECT_EQ(failure_of([&] { decode_relay_message(encoded + "a"); }),
            "Trailing data in Relay Zstd message");
  // It claims one more, and one less, than there is.
  for (const int difference : {1, -1}) {
    std::string wrong = encoded;
    wrong[4] = static_cast<char>(wrong[4] + difference);
    EXPECT_EQ(failure_of([&] { decode_relay_message(wrong); }), "Relay decoded size mismatch");
  }
}

TEST(Relay, AsksForAnAccountBeforeItsService) {
  const TemporaryDirectory home;
  ::setenv("HOME", home.path().c_str(), 1);
  EXPECT_EQ(failure_of(github_proof), "Sign in to continue");
}

TEST(Relay, TakesTheSignInThatTheApplicationHasRenewedMeanwhile) {
  const TemporaryDirectory home;
  ::setenv("HOME", home.path().c_str(), 1);
  const auto directory = home / "Library/Application Support/brask/data";
  std::filesystem::create_directories(directory);
  const Vault vault(directory / ".market_credentials_vault.key",
                    directory / "market_credentials_vault.json");
  const auto store = [&](const char* name, std::int64_t end) {
    vault.set("github-oauth", write_json({{"accessToken", name},
                                          {"accessExpiresAt", end},
                                          {"refreshToken", name},
                                          {"refreshExpiresAt", 4102444800}}));
  };
  store("old", 1);
  const HttpServer service([&](const HttpCall& call) -> HttpAnswer {
    if (call.path() == "/auth/refresh") store("new", 4102444800);
    if (call.header("Authorization") != "Bearer new") return {.status = 401};
    return {.body = R"({"user": {"githubId": 7, "login": "ada", "avatarUrl": ""},
                        "isAdmin": false})"};
  });
  ::setenv("BRASK_ACCOUNT_API_URL", service.url().c_str(), 1);
  EXPECT_EQ(github_proof().access_token, "new");
}

TEST(Relay, LosesCallsWithTheirSession) {
  const TestRelay relay;
  const auto session = sign_in(relay);
  const auto silent = sign_in(relay, std::string(32, 'b'));
  RelayClient other(silent->access(), true);  // which never answers
  auto call =
      spawn([&] { return failure_of([&] { session->call(std::string(32, 'b'), "{}", 60s); }); });
  next<DeviceMessage>(other);
  session->retire();
  EXPECT_EQ(call.join(), "Relay account session retired");
  EXPECT_EQ(failure_of([&] { session->call(kOther, "{}", 60s); }), "Relay account session retired");
}

}  // namespace
}  // namespace brask
