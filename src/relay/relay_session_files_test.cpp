#include "relay/relay_session_files.h"

#include <gmock/gmock.h>

#include "base/async/task.h"
#include "base/crypto/encoding.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/time/wall_clock.h"
#include "relay/test_relay.h"

namespace brask {
namespace {

CurrentAccountSession session(const std::string& relay, const std::string& token) {
  return {.token = token,
          .user_id = "7",
          .master_key_b64 = to_base64(std::string(32, 'k')),
          .relay_url = relay,
          .device_id = std::string(32, 'a')};
}

std::optional<std::string> token_in(const RelaySessionFiles& files) {
  const auto stored = files.load();
  return stored ? std::optional(stored->token) : std::nullopt;
}

TEST(RelaySessionFiles, LetNobodyBeSignedInWithoutKnowing) {
  const TestRelay relay;
  const TemporaryDirectory directory;
  const RelaySessionFiles files(directory / "relay");
  EXPECT_EQ(token_in(files), std::nullopt);
  EXPECT_FALSE(std::filesystem::exists(directory / "relay"));

  // The relay of the first one can't be reached any more, which costs the second one nothing.
  files.replace(session("http://127.0.0.1:1/relay", "lost"));
  files.replace(session(relay.url(), "first"));
  files.replace(session(relay.url(), "second"));
  EXPECT_EQ(token_in(files), "second");
  EXPECT_THROW(files.deliver_revocations(), RevocationUnconfirmed);
  EXPECT_EQ(relay("state")["revoked"], Json(JsonArray{"first"}));

  files.clear_rejected("first");
  EXPECT_EQ(token_in(files), "second");
  files.retire(RelaySessionFiles::Live{relay.url(), "7", "second"});
  EXPECT_EQ(token_in(files), std::nullopt);
  EXPECT_THROW(files.deliver_revocations(), RevocationUnconfirmed);
  EXPECT_EQ(relay("state")["revoked"], Json(JsonArray{"first", "second"}));
  for (const auto& file : std::filesystem::directory_iterator(directory / "relay")) {
    const std::string bytes = read_file(file.path()).value_or("");
    EXPECT_EQ(bytes.find("lost"), std::string::npos) << file.path();
  }
}

TEST(RelaySessionFiles, WaitForNoRelayThatIsGoneForGood) {
  const TestRelay relay;
  const TemporaryDirectory directory;
  const RelaySessionFiles files(directory.path());
  files.replace(session("http://192.168.1.5/", "old"));
  files.replace(session(relay.url(), "first"));
  files.retire(std::nullopt);
  EXPECT_NO_THROW(files.deliver_revocations());
}

TEST(RelaySessionFiles, StartAnewWithWhatCantBeRead) {
  for (const std::string& other_key : {std::string(32, 'x'), std::string("cut")}) {
    const TemporaryDirectory directory;
    const RelaySessionFiles files(directory.path());
    files.replace(session("https://r.example/relay", "a"));
    files.retire(std::nullopt);
    files.replace(session("https://r.example/relay", "b"));
    for (const char* name : {"account_session.key", "pending_revocations.key"}) {
      replace_file(directory / name, other_key);
    }
    EXPECT_EQ(token_in(files), std::nullopt);
    files.replace(session("https://r.example/relay", "c"));
    EXPECT_EQ(token_in(files), "c");
  }
}

// A network may rename a notebook, and a service may run without the name of its user.
TEST(RelaySessionFiles, WaitForTheMachineToHaveItsOldNameAgain) {
  const TestRelay relay;
  const TemporaryDirectory directory;
  const RelaySessionFiles files(directory.path());
  ::setenv("USERNAME", "ada", 1);
  files.replace(session(relay.url(), "first"));
  files.replace(session(relay.url(), "second"));
  ::setenv("USERNAME", "service", 1);
  EXPECT_EQ(token_in(files), std::nullopt);
  EXPECT_NO_THROW(files.deliver_revocations());
  ::setenv("USERNAME", "ada", 1);
  EXPECT_EQ(token_in(files), "second");
  files.deliver_revocations();
  EXPECT_EQ(relay("state")["revoked"], Json(JsonArray{"first"}));

  // Who signs in or out meanwhile has decided.
  ::setenv("USERNAME", "service", 1);
  EXPECT_THROW(files.retire(std::nullopt), RevocationUnconfirmed);
  ::setenv("USERNAME", "ada", 1);
  EXPECT_EQ(token_in(files), std::nullopt);
  ::unsetenv("USERNAME");
}

TEST(RelaySessionFiles, KeepOneKeyForEachAccount) {
  const TemporaryDirectory directory;
  const RelaySessionFiles files(directory.path());
  const std::string relay = "https://r.example/relay", device(32, 'a');
  TaskGroup<std::string> tasks;
  for (int i = 0; i < 8; ++i) {
    tasks.spawn([&] { return std::string(files.device_secret(relay, "7", device)); });
  }
  std::string key = wait_for(tasks.next()).join();
  while (!tasks.empty()) EXPECT_EQ(wait_for(tasks.next()).join(), key);
  // Several daemons find it damaged at the same moment.
  for (const auto& file : std::filesystem::directory_iterator(directory / "device-keys")) {
    if (file.path().extension() == ".key") replace_file(file.path(), "cut");
  }
  for (int i = 0; i < 8; ++i) {
    tasks.spawn([&] { return std::string(files.device_secret(relay, "7", device)); });
  }
  key = wait_for(tasks.next()).join();
  while (!tasks.empty()) EXPECT_EQ(wait_for(tasks.next()).join(), key);
  for (const std::string same : {"https://r.example/relay/", "https://R.example/v/1.0.2?v=1.1"}) {
    EXPECT_EQ(std::string(files.device_secret(same, "7", device)), key);
    EXPECT_EQ(files.known_keys(same, "7"), files.known_keys(relay, "7"));
  }
  EXPECT_NE(std::string(files.device_secret(relay, "8", device)), key);

  // The relay knows this machine under another id. To others it's still the same.
  files.replace(session(relay, "a"));
  files.record_authenticated_device("a", std::string(32, 'b'));
  files.retire(std::nullopt);
  EXPECT_EQ(std::string(files.device_secret(relay, "7", std::string(32, 'b'))),
            std::string(32, 'k'));
}

}  // namespace
}  // namespace brask
