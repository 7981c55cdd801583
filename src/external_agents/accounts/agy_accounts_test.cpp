/*
 * Checks the sign-in, the list of accounts, the quotas and the reading of identities together. The
 * fixture writes a shell script that plays the agent: it prints a link, waits for one line on its
 * input and writes a login, or prints quotas as JSON. The tests drive real child processes through
 * AgySignIn and AgyUsage and then look at what is left on the disk. Most steps build on the
 * accounts and directories that earlier steps of the same test have left, so their order matters.
 */
#include "external_agents/accounts/agy_accounts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/crypto/encoding.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "external_agents/accounts/agy_sign_in.h"
#include "external_agents/accounts/agy_usage.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::StartsWith;

const std::string kCallback = "https://agent.test/oauth-callback";
const std::string kLink =
    "https://accounts.google.com/o/oauth2/v2/auth?response_type=code&state=s&redirect_uri="
    "https%3A%2F%2Fagent.test%2Foauth-callback";

TEST(AgySignIn, TakesOnlyWhatBelongsToASignIn) {
  // Only the first occurrence is replaced, and the part has to be there: find would otherwise give
  // npos, and replace would throw.
  const auto replaced = [](std::string text, const std::string& part, const std::string& by) {
    return text.replace(text.find(part), part.size(), by);
  };
  // The white space and the carriage return around the link are trimmed, and the callback comes
  // out percent-decoded.
  EXPECT_EQ(SignInLink::read("  " + kLink + "\r")->callback, kCallback);
  // Each line breaks one rule of an otherwise good link. With "&state=t" added there are two
  // states, and a parameter that occurs twice counts as missing, just as one that was left out.
  for (const std::string& line :
       {replaced(kLink, "https", "http"), replaced(kLink, "google.com", "google.com.evil.test"),
        replaced(kLink, "google.com/", "google.com:444/"), replaced(kLink, "v2/auth", "v2/other"),
        replaced(kLink, "&state=s", ""), kLink + "&state=t", kLink + "#x", "See " + kLink,
        replaced(kLink, "=code", "=token"), replaced(kLink, "oauth-callback", "else")}) {
    EXPECT_FALSE(SignInLink::read(line)) << line;
  }

  // An answer is either the bare code, with white space around it allowed, or the whole callback
  // address with exactly one code; other parameters such as x=1 don't matter.
  for (const std::string& answer :
       {std::string(" 4/0Ab-c_d.e~f= "), kCallback + "?code=4%2F0&x=1"}) {
    EXPECT_TRUE(read_sign_in_answer(answer, kCallback)) << answer;
  }
  // A semicolon isn't among the characters that a bare code may have. The addresses fail because
  // one has no code, one has two, and one leads to another host than the link named.
  for (const std::string& answer :
       {std::string(), std::string("a b"), std::string("a\nb"), std::string("a;b"),
        kCallback + "?error=no", kCallback + "?code=a&code=b",
        std::string("https://other.test/oauth-callback?code=a")}) {
    EXPECT_FALSE(read_sign_in_answer(answer, kCallback)) << answer;
  }
}

// With an agent that lets in whoever says "good", as ann@example.org.
struct AgyAccountsTest : testing::Test {
  // The order of these members matters: the sign-in refers to the accounts and the usage, and all
  // of them work below this directory. Being declared first, it's destroyed last.
  const TemporaryDirectory files;
  AgyAccounts accounts{files / "accounts"};
  AgyUsage usage{accounts};
  AgySignIn sign_in{accounts, usage};
  AcpClientConfig client{.command = files / "agy"};

  AgyAccountsTest() {
    // In "acp", $4 is the home that start() puts after --gemini-dir. The agent refuses if it sees
    // an API key in its environment, though the fixture sets one for the whole process, so the
    // sign-in has to keep it away. In "usage", the login must lie below ~, which works only if
    // HOME points to the copy made for the question. The weekly window comes first and one
    // fraction is above 1, to test sorting and clamping.
    std::ofstream(files / "agy")
        << "#!/bin/sh\n"
           "case $1 in\n"
           "acp)\n"
           "  echo 'Open this:'\n  echo '"
        << kLink
        << "'\n"
           "  read -r answer; [ \"$answer\" = good ] || exit 1\n"
           "  [ -z \"$GEMINI_API_KEY$GOOGLE_API_KEY\" ] || exit 1\n"
           "  mkdir -p \"$4/$6\"\n"
           "  echo \"{\\\"email\\\": \\\"${NAME:-ann}@example.org\\\"}\" "
           "> \"$4/$6/antigravity-oauth-token\" ;;\n"
           "usage)\n"
           "  grep -q ann ~/.gemini/antigravity-cli/* || exit 1\n"
           "  echo '{\"status\": \"SUCCESS\", \"command\": {\"name\": "
           "\"usage\", \"data\": {\"groups\": [{\"buckets\": [{\"window\": "
           "\"weekly\", \"remaining_fraction\": 0.25}, {\"window\": "
           "\"5h\", \"remaining_fraction\": 1.2}]}]}}}' ;;\n"
           "esac\n";
    // The stream above was a temporary, so the script is complete and closed by now. It can't be
    // started before it is executable.
    fs::permissions(files / "agy", fs::perms::owner_all);
    ::setenv("GEMINI_API_KEY", "inherited", 1);
  }
  // The environment belongs to the whole process, so the key would otherwise reach the tests that
  // run later.
  ~AgyAccountsTest() override { ::unsetenv("GEMINI_API_KEY"); }

  // Polls the flow, so start() must have been called before: without a flow there is nothing to
  // dereference. The flow is read once more for the result and may then be further than the one
  // that satisfied the condition.
  SignInFlow until(bool (*done)(const SignInFlow&)) const {
    while (!done(*sign_in.flow())) sleep_for(std::chrono::milliseconds(2));
    return *sign_in.flow();
  }
  // Goes through a whole flow. It has to wait for the link before it answers, since complete()
  // refuses an answer while the flow is still starting.
  SignInFlow answer(const std::string& text, const std::optional<std::string>& home = {}) {
    const std::string id = sign_in.start(client, home).id;
    EXPECT_EQ(until([](const SignInFlow& it) {
                return it.phase != SignInPhase::starting;
              }).verification_url,
              kLink);
    sign_in.complete(id, text);
    return until([](const SignInFlow& it) { return !it.is_active(); });
  }
  // Without the directory the iterator is at its end at once, thanks to the error code, and the
  // count is 0 instead of an exception.
  std::size_t homes() const {
    std::error_code error;
    return std::distance(fs::directory_iterator(files / "accounts/homes", error), {});
  }
};

TEST_F(AgyAccountsTest, SignsInAndOut) {
  EXPECT_EQ(answer("good").phase, SignInPhase::signed_in);
  const SavedAccount ann = accounts.load().accounts.at(0);
  EXPECT_EQ(ann.identity.email, "ann@example.org");
  EXPECT_EQ(accounts.load().active, ann.id);

  // Who fails or gives up leaves nothing behind, also where he has chosen the place.
  EXPECT_EQ(answer("bad").error, "antigravity.code_rejected");
  fs::create_directory(files / "mine");
  // This directory was there before, so only what the login has put into it is removed and the
  // directory itself stays, empty.
  EXPECT_EQ(answer("bad", files / "mine").phase, SignInPhase::failed);
  EXPECT_TRUE(fs::is_empty(files / "mine"));
  // The flow that is going on holds the lease, so neither a second start nor a switch of accounts
  // gets through until it has ended.
  const std::string flow = sign_in.start(client, {}).id;
  EXPECT_THROW(sign_in.start(client, {}), AgyFailure);
  EXPECT_THROW(accounts.switch_to(client, ann.id), AgyFailure);
  // cancel() returns only after the home has been tidied up, so the homes can be counted right
  // away. The one that is left is ann's.
  EXPECT_EQ(sign_in.cancel(flow).phase, SignInPhase::cancelled);
  EXPECT_EQ(homes(), 1u);
  // But what the user has put there meanwhile is his.
  for (const char* place : {"mine", "new"}) {
    // "mine" exists already and "new" is made by start(). Both survive, because a directory that
    // isn't empty can't be removed without its content.
    const std::string own = sign_in.start(client, files / place).id;
    std::ofstream(files / place / "notes.txt") << "mine";
    sign_in.cancel(own);
    EXPECT_TRUE(fs::remove(files / place / "notes.txt"));
    EXPECT_TRUE(fs::is_empty(files / place));
  }
  // A process has died before it could save the account.
  fs::create_directories(files / "accounts/homes/lost/antigravity-cli");
  {
    // While somebody holds the lease, a home without an account may belong to a sign-in under way,
    // so both ann's and the lost one stay. Once the lease is free, only the lost one goes.
    const FileLock alone = accounts.lease();
    accounts.remove_unfinished();
    EXPECT_EQ(homes(), 2u);
  }
  accounts.remove_unfinished();
  EXPECT_EQ(homes(), 1u);
  EXPECT_TRUE(fs::exists(AgyAccounts::token_file(ann.gemini_dir)));

  // The same person gets the new login for the account that is there, another one a new account.
  client.env["NAME"] = "ANN";
  EXPECT_EQ(answer("good").phase, SignInPhase::signed_in);
  EXPECT_EQ(accounts.load().accounts.size(), 1u);
  EXPECT_THAT(read_file(AgyAccounts::token_file(ann.gemini_dir)).value(), HasSubstr("ANN"));
  client.env["NAME"] = "bob";
  EXPECT_EQ(answer("good", files / "mine").phase, SignInPhase::signed_in);
  EXPECT_EQ(accounts.load().accounts.size(), 2u);

  std::string capitals = ann.id;
  for (char& c : capitals) c = static_cast<char>(std::toupper(c));
  // An id is found in any case, but the list keeps its own spelling, as the next line checks. Bob
  // was active until here, since the latest sign-in makes its account the active one.
  accounts.switch_to(client, capitals);
  EXPECT_EQ(accounts.load().active, ann.id);
  const std::string bob = accounts.load().accounts.at(1).id;
  const auto nobody = [](const SavedAccount&) { return false; };
  // Ann is active and bob is still there, so she can't be removed. Bob can't either while the
  // callback says true for him.
  EXPECT_THROW(accounts.remove(client, ann.id, nobody), AgyFailure);
  EXPECT_THROW(accounts.remove(client, bob, [](const SavedAccount&) { return true; }), AgyFailure);
  accounts.remove(client, bob, nobody);
  EXPECT_TRUE(fs::exists(AgyAccounts::token_file(files / "mine")));  // the user's own place
  EXPECT_EQ(accounts.load().accounts.size(), 1u);

  // Who has taken an account's home for himself since gets another one.
  client.gemini_dir = ann.gemini_dir;
  client.env["NAME"] = "ann";
  // The address is ann's again, but her home is now the client's own gemini_dir and no longer
  // counts as isolated. So the login isn't put there, and a second account is made.
  EXPECT_EQ(answer("good").phase, SignInPhase::signed_in);
  EXPECT_EQ(accounts.load().accounts.size(), 2u);
}

TEST_F(AgyAccountsTest, KeepsKeysToItself) {
  const std::string key = "AIza-secret-key";
  // The white space around the key is dropped, as the environment below shows, whereas a key with
  // a space inside is refused.
  accounts.set_api_key(client, " " + key + "\n", {});
  EXPECT_THROW(accounts.set_api_key(client, "two words", {}), AgyFailure);
  Command command{.program = "agy", .environment = {{"AGY_ACCOUNT", "mine"}}};
  const std::string used = accounts.use(client, command);
  const std::string home = accounts.load().accounts.at(0).gemini_dir;
  EXPECT_EQ(command.environment["GEMINI_API_KEY"], key);
  EXPECT_EQ(command.environment["GEMINI_HOME"], home);
  EXPECT_FALSE(command.environment.contains("AGY_ACCOUNT"));
  EXPECT_EQ(used, accounts.load().accounts.at(0).id);
  // The key may reach the agent by its environment, but it mustn't stand in plain text in any
  // regular file below the directory.
  for (const auto& entry : fs::recursive_directory_iterator(files.path())) {
    if (entry.is_regular_file()) {
      EXPECT_EQ(read_file(entry.path())->find(key), std::string::npos) << entry.path();
    }
  }
  // What the user does with that agent himself is nothing that we touch.
  ::setenv("HOME", files.path().c_str(), 1);
  // HOME is the temporary directory by now, so the first two places are the user's own .gemini and
  // something inside it. The others are the root, a path with ".." in it and a relative one.
  for (const fs::path& home : {files / ".gemini", files / ".gemini/below", fs::path("/"),
                               files / "accounts/../x", fs::path("relative")}) {
    EXPECT_THROW(accounts.set_api_key(client, key, home), AgyFailure) << home;
  }
  // An active account can't go while another is left, but the only one can. Its home was made for
  // it and goes too, unlike one that the user has chosen.
  accounts.remove(client, used, [](const SavedAccount&) { return false; });
  EXPECT_FALSE(fs::exists(home)) << "there is no other to which he could switch first";
}

TEST_F(AgyAccountsTest, TellsWhatIsLeft) {
  EXPECT_EQ(usage.of(client, {}, false).status, "signed_out");
  answer("good");
  const auto now = usage.of(client, {}, false);
  ASSERT_EQ(now.status, "ok") << now.message.value_or("");
  const JsonArray& buckets = *now.groups.at(0)["buckets"].array();
  ASSERT_EQ(buckets.size(), 2u);
  // The script told the weekly window first, yet 5h leads. Its fraction of 1.2 is clamped to 100
  // percent, and 0.25 left of the week gives 75 percent used.
  EXPECT_EQ(buckets[0]["window"], "5h");
  EXPECT_EQ(buckets[0]["remainingPercent"].number(), 100);
  EXPECT_EQ(buckets[1]["usedPercent"].number(), 75);
  EXPECT_EQ(now.account_email, "ann@example.org");
  EXPECT_TRUE(usage.of(client, {}, false).cached);
  // Who has signed in anew isn't told to do so.
  fs::remove(AgyAccounts::token_file(accounts.load().accounts.at(0).gemini_dir));
  // Asking anew passes over the cached quotas and finds that the login is gone. That answer would
  // now hold for 30 seconds, but the sign-in below expires it, so the next question reaches the
  // agent.
  EXPECT_EQ(usage.of(client, {}, true).status, "signed_out");
  answer("good");
  EXPECT_EQ(usage.of(client, {}, false).status, "ok");
  // It's known after a restart, also when the agent can't tell any more.
  fs::remove(files / "agy");
  AgyUsage later(accounts);
  // A missing agent is told to the caller but not stored, so the last good quotas remain in
  // known().
  EXPECT_EQ(later.of(client, {}, true).status, "cli_missing");
  EXPECT_EQ(later.known().at(*now.account_id).status, "ok");
  // Nothing is left of an account that is removed, its login least of all.
  const fs::path copies = files / "accounts/usage-homes";
  EXPECT_FALSE(fs::is_empty(copies));
  later.forget(*now.account_id);
  EXPECT_TRUE(fs::is_empty(copies));
  // A new object has nothing in memory, so this shows that the account is gone from the disk as
  // well.
  EXPECT_TRUE(AgyUsage(accounts).known().empty());

  const struct {
    const char* errors;
    const char* status;
    const char* message;
  } cases[] = {
      {"Error: Please sign in first", "signed_out", "当前账号登录凭据已失效"},
      {"Verify your account", "unsupported", "该账号"},
      {"error: unrecognized subcommand 'usage'", "update_required", "请将 agy 升级"},
      {"a\nError: the network is down\n\n", "unavailable", "：the network is down"},
      {"", "unavailable", "点击刷新重试"},
  };
  // The words are found in any case and anywhere in the text. When none fits, the last line that
  // isn't blank is quoted without its "Error:".
  for (const auto& it : cases) {
    const auto failure = read_agy_usage_failure(it.errors);
    EXPECT_EQ(failure.status, it.status) << it.errors;
    EXPECT_THAT(*failure.message, HasSubstr(it.message));
  }
}

TEST(GoogleIdentity, IsReadFromAnyFormOfALogin) {
  // The claims sit between two dots in the id_token, while an older address and name stand beside
  // the token. So the result shows which of the two places was read.
  const auto token = [](const std::string& claims) {
    return "{\"token\": {\"id_token\": \"h." + to_base64url(claims) +
           ".s\"}, \"email\": \"old@example.org\", \"name\": \"Old\"}";
  };
  const std::string good = token(
      R"({"iss": "https://accounts.google.com", "sub": "1", "email": "a@b.c", "email_verified": true,
          "name": "Ann"})");
  const GoogleIdentity ann{"a@b.c", "Ann"};
  const GoogleIdentity old{"old@example.org", "Old"};
  EXPECT_EQ(read_google_identity(good), ann);
  EXPECT_EQ(read_google_identity("go-keyring-base64:" + to_base64(good)), ann);
  EXPECT_EQ(read_google_identity(" go-keyring-encoded:" + to_hex(good) + "\n"), ann);
  // Claims from another issuer don't count, so the address and the name beside the token are
  // taken.
  EXPECT_EQ(read_google_identity(token(R"({"iss": "https://evil.test", "sub": "1", "name": "X"})")),
            old);
  // An object without a usable address or name still gives an identity, an empty one, whereas text
  // that isn't an object gives none at all.
  EXPECT_EQ(read_google_identity(R"({"email": "no address", "name": ""})"), GoogleIdentity());
  EXPECT_FALSE(read_google_identity("[]"));
}

}  // namespace
}  // namespace brask
