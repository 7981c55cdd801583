#include "settings/account_identity.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/json/json.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

class AccountIdentityTest : public testing::Test {
 protected:
  void TearDown() override { ::unsetenv("BRASK_ACCOUNT_API_URL"); }

  const TemporaryDirectory files;
  const std::filesystem::path path = files / "account_identity.json";
  const EventBus events{64};
};

TEST_F(AccountIdentityTest, SignsInOnceTheUserIsDoneInTheBrowser) {
  std::atomic<bool> done = false;
  std::string asked;
  TestServer service([&](TestServer::Connection& connection) {
    while (!(asked = connection.request()).empty()) {
      if (done) {
        connection.answer(R"({"user": {"githubId": 42, "login": "jo", "avatarUrl": ""}})");
      } else {
        connection.send("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n");
      }
    }
  });
  ::setenv("BRASK_ACCOUNT_API_URL", (service.url() + "// ").c_str(), 1);
  std::ofstream(path) << R"({"hint": {"username": "jo", "relay_url": "r"}, "tokenExpired": true})";

  AccountIdentity account(path);
  EXPECT_TRUE(account.identity().token_expired);
  const auto start = [&] { return account.start_sign_in(); };
  const Json begun = start();
  const std::string id(*begun["transactionId"].text());
  EXPECT_EQ(begun["authorizationUrl"],
            service.url("") + "/auth/desktop/authorize?transactionId=" + id);
  EXPECT_NE(start()["transactionId"], id);
  EXPECT_EQ(account.poll_sign_in(id, events), SignInStatus::pending);
  done = true;
  auto heard = events.subscribe();
  EXPECT_EQ(account.poll_sign_in(id, events), SignInStatus::authorized);
  EXPECT_EQ(std::get<0>(wait_for(heard))->payload, (Json{{"status", "signed-in"}}));
  EXPECT_EQ(failure_of([&] { account.poll_sign_in(id, events); }),
            "GitHub authorization transaction was not found.");

  const auto stored = AccountIdentity(path).identity();
  EXPECT_EQ(stored.me->user_id(), "42");
  EXPECT_EQ(stored.hint->username, "jo");
  EXPECT_FALSE(stored.token_expired);

  const std::string abandoned(*start()["transactionId"].text());
  account.sign_out(events);
  EXPECT_NE(failure_of([&] { account.poll_sign_in(abandoned, events); }), "");
  EXPECT_EQ(parse_json(read_file(path).value()),
            parse_json(R"({"hint": null, "me": null, "tokenExpired": false})"));
}

TEST_F(AccountIdentityTest, NamesTheUser) {
  struct Case {
    std::optional<std::string> account;
    std::int64_t github;
    const char* login;
    std::optional<std::string> id;
  };
  const Case cases[] = {
      {" a1 ", 42, "jo", "a1"}, {" ", 42, "jo", "42"}, {{}, 0, " jo ", "jo"}, {{}, 0, " ", {}}};
  for (const auto& [account, github, login, id] : cases) {
    const MarketMe me{.user = {.github_id = github, .account_id = account, .login = login}};
    EXPECT_EQ(me.user_id(), id);
  }
}

}  // namespace
}  // namespace brask
