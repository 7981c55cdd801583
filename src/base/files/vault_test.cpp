/*
 * Runs Vault on real files in a temporary directory: what it stores and with which rights, what it
 * refuses to overwrite or follow, and how it fares with a failed write or a second process.
 * Damaged files are put there directly, past the vault, and errors are compared as the text of the
 * whole failure chain. One test is no check at all but the program that the last one starts as the
 * other process.
 */
#include "base/files/vault.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <fstream>

#include "base/async/wait.h"
#include "base/failure.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

class VaultTest : public testing::Test {
 protected:
  void put(const std::string& name, const std::string& content) {
    std::ofstream(directory_ / name) << content;
  }

  // Catches Failure only; another kind of exception passes through and fails the test.
  std::string failure_of(std::function<void()> work) {
    try {
      work();
      return "none";
    } catch (const Failure& failure) {
      return failure.chain();
    }
  }

  // Declared before the vault, whose paths are built from it.
  const TemporaryDirectory directory_;
  const Vault vault_{directory_ / "accounts.key", directory_ / "accounts.json"};
};

TEST_F(VaultTest, KeepsSecretsForTheOwnerAlone) {
  EXPECT_EQ(vault_.get("a"), std::nullopt);
  // Looking for a secret must not make a key.
  EXPECT_FALSE(std::filesystem::exists(directory_ / "accounts.key"));
  vault_.set("a", "first");
  vault_.set("a", "second");
  // The length is given since the text would otherwise end at its zero byte. Neither byte could
  // stand in JSON as it is, so this also covers the base64.
  vault_.set("b", std::string("\0\xFF", 2));
  EXPECT_EQ(vault_.get("a"), "second");
  EXPECT_EQ(vault_.get("b"), std::string("\0\xFF", 2));
  EXPECT_EQ(vault_.get("A"), std::nullopt);
  EXPECT_THAT(*read_file(directory_ / "accounts.json"),
              testing::AllOf(testing::StartsWith("{\n  \"version\": 1,\n  \"entries\": {\n"),
                             testing::Not(testing::HasSubstr("second"))));
  for (const char* name : {"accounts.key", "accounts.json", "accounts.lock"}) {
    struct stat status;
    ASSERT_EQ(::stat((directory_ / name).c_str(), &status), 0) << name;
    EXPECT_EQ(status.st_mode & 0777, 0600u) << name;
  }
  vault_.remove("a");
  vault_.remove("a");
  EXPECT_EQ(vault_.get("a"), std::nullopt);
  vault_.remove("b");
  EXPECT_FALSE(std::filesystem::exists(directory_ / "accounts.json"));
}

TEST_F(VaultTest, NeverWritesOverWhatItCannotRead) {
  const std::string key = (directory_ / "accounts.key").string();
  const std::string file = (directory_ / "accounts.json").string();
  // The first case has no entries either, which is allowed, so it gets as far as the version
  // check.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {R"({"version":2})", "unsupported local credential vault version 2 at " + file},
      {"{}",
       "parse local credential vault " + file + ": missing field `version` at line 1 column 3"},
  };
  for (const auto& [content, failure] : cases) {
    put("accounts.json", content);
    EXPECT_EQ(failure_of([&] { vault_.set("a", "x"); }), failure);
    EXPECT_EQ(failure_of([&] { vault_.get("a"); }), failure);
    EXPECT_EQ(read_file(file), content);
  }
  // The failed set() calls above have already made a key, as set() does that before it reads the
  // vault. So get() comes as far as decoding, where "AAAA" gives three bytes.
  put("accounts.json", R"({"version":1,"entries":{"a":"AAAA"}})");
  EXPECT_EQ(failure_of([&] { vault_.get("a"); }),
            "decrypt local credential vault entry: local credential entry is too short");
  put("accounts.key", "31 bytes are one byte too few..");
  EXPECT_EQ(failure_of([&] { vault_.set("a", "x"); }),
            "invalid local credential key length at " + key + ": expected 32, got 31");
  vault_.set_aside("It is damaged");
  vault_.set("a", "x");
  EXPECT_EQ(vault_.get("a"), "x");
}

TEST_F(VaultTest, FollowsNoPlantedLink) {
  put("elsewhere", "");
  for (const char* name : {"accounts.lock", "accounts.key", "accounts.json"}) {
    std::filesystem::remove(directory_ / name);
    std::filesystem::create_symlink(directory_ / "elsewhere", directory_ / name);
    // These are the system's words for ELOOP, which opening with O_NOFOLLOW gives for a link.
    EXPECT_THAT(failure_of([&] { vault_.set("a", "x"); }), testing::HasSubstr("symbolic links"));
    std::filesystem::remove(directory_ / name);
  }
  EXPECT_EQ(read_file(directory_ / "elsewhere"), "");
}

// As on a full disk, the system takes a part of the key and refuses the rest. Half a
// key left behind would make the vault useless for good.
TEST_F(VaultTest, GetsItsKeyOnceThereIsRoom) {
  rlimit before{};
  ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &before), 0);
  // The key has 32 bytes, so 16 fit and the rest is refused. Only the soft limit is lowered, since
  // that can be raised again without privileges.
  const rlimit small{.rlim_cur = 16, .rlim_max = before.rlim_max};
  // By default this signal ends the process; ignored, it leaves the write to fail with EFBIG.
  const auto handler = ::signal(SIGXFSZ, SIG_IGN);
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
  const std::string failure = failure_of([&] { vault_.set("a", "secret"); });
  ::setrlimit(RLIMIT_FSIZE, &before);
  ::signal(SIGXFSZ, handler);

  EXPECT_THAT(failure, testing::StartsWith("create local credential key "));
  // Had the 16 bytes stayed, read_key() would now refuse them for their length.
  vault_.set("a", "secret");
  EXPECT_EQ(vault_.get("a"), "secret");
}

// Stores one secret after the other until it is killed, and reports each. It rests in
// between, since the lock doesn't go by turns.
TEST(OtherProcessTest, DISABLED_StoresSecrets) {
  const auto directory = OtherProcess::argument();
  const Vault vault(directory / "accounts.key", directory / "accounts.json");
  for (int i = 0;; ++i) {
    vault.set("theirs", std::to_string(i));
    // Reported only after set() has returned, so a number that was reported must be found in the
    // vault.
    OtherProcess::report(std::to_string(i));
    sleep_for(std::chrono::milliseconds(2));
  }
}

TEST_F(VaultTest, LosesNothingToAnotherProcessNorToItsSuddenEnd) {
  for (int round = 0; round < 5; ++round) {
    OtherProcess other("OtherProcessTest.DISABLED_StoresSecrets", directory_.path());
    std::string last;
    for (int i = 0; i < 10; ++i) {
      // Both processes rewrite the same file under different names, so a write based on stale
      // entries would lose the other's secret.
      vault_.set("ours", std::to_string(i));
      last = other.next_report();
      EXPECT_EQ(vault_.get("ours"), std::to_string(i));
    }
    other.kill();
    // The other may have stored more after its last report that was read: after a 7, both 7 and 8
    // are right.
    EXPECT_GE(std::stoi(vault_.get("theirs").value()), std::stoi(last));
  }
}

}  // namespace
}  // namespace brask
