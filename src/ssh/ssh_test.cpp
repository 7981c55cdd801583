#include <gmock/gmock.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/http_client.h"
#include "base/net/test_server.h"
#include "base/process/child.h"
#include "ssh/client_config.h"
#include "ssh/remote_files.h"
#include "ssh/ssh_connections.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(SshConfig, KnowsWhatHoldsForAHost) {
  const std::string text =
      "Port 1\nHost web db !old\n HostName = 10.0.0.1\n User deploy # admin\n Port abc\n Port "
      "2222\n"
      "Match all\n User nobody\nhost *\n User admin\n ForwardAgent yes\nHost lone !lone\n";
  const auto hosts = ssh_config_hosts(text);
  ASSERT_EQ(hosts.size(), 3U);  // "lone" is there through the pattern for all
  EXPECT_EQ(
      hosts[0],
      (SshConfigEntry{
          .host = "web", .hostname = "10.0.0.1", .port = 2222, .user = "deploy", .agent = true}));
  EXPECT_EQ(find_ssh_host(text, "old")->user, "admin");
}

TEST(SshEndpoint, NeverLooksLikeAnOption) {
  const auto fault = [](SshConnectionConfig config) {
    return failure_of([&] { CommandTarget::of(config, {}); });
  };
  for (const char* host : {"[::1]", "fe80::1", "192.168.1.20", "build-01.example"}) {
    EXPECT_EQ(fault({.host = host}), "") << host;
  }
  for (const char* host : {"", "-oProxyCommand=x", "a b", "host:22", "[myhost]"}) {
    EXPECT_EQ(fault({.host = host}), "Invalid SSH endpoint") << host;
  }
  EXPECT_EQ(fault({.host = "a", .username = "-x"}), "Invalid SSH endpoint");
  EXPECT_EQ(fault({.host = "a", .proxy_jump = "jump1,user@jump2:2222,[2001:db8::1]:22"}), "");
  for (const char* jump : {"a,", "@a", "u@", "a:0", "a:", "a:70000", "-a", "2001:db8::1"}) {
    EXPECT_EQ(fault({.host = "a", .proxy_jump = jump}), "Invalid SSH endpoint") << jump;
  }
}

// A real server of our own, which lets in whoever has the key.
class SshTest : public testing::Test {
 protected:
  void SetUp() override {
    const auto key = [&](const char* name) {
      const auto made = run({.program = "ssh-keygen",
                             .arguments = {"-q", "-t", "ed25519", "-N", "", "-f", files / name}});
      ASSERT_TRUE(made.status.success()) << made.errors;
    };
    key("host");
    key("user");
    ::mkdir("/run/sshd", 0755);  // for servers that run as root
    std::ofstream(files / "sshd") << "HostKey " << (files / "host").string()
                                  << "\nAuthorizedKeysFile " << (files / "user.pub").string()
                                  << "\nStrictModes no\nUsePAM no\nPidFile none\nSetEnv HOME="
                                  << files.path().string() << "\n";
    std::ofstream(files / "config")
        << "UserKnownHostsFile " << (files / "known").string() << "\nLogLevel ERROR\n";
    ::setenv("BRASK_SSH_CONFIG_PATH", (files / "config").c_str(), 1);
    // A port that is free now.
    port = static_cast<std::uint16_t>(TestServer([](auto&) {}).port());
    server.emplace(Command{.program = "/usr/sbin/sshd",
                           .arguments = {"-D", "-e", "-f", files / "sshd", "-p",
                                         std::to_string(port), "-o", "ListenAddress=127.0.0.1"}});
    for (int tries = 0; tries < 100; ++tries) {
      result = connections.connect(config());
      if (result.success) return;
      sleep_for(std::chrono::milliseconds(50));
    }
    FAIL() << result.error.value_or("");
  }

  SshConnectionConfig config() const {
    return {.id = "c1",
            .host = "127.0.0.1",
            .port = port,
            .username = ::getpwuid(::geteuid())->pw_name,
            .auth = PrivateKeyAuth{.key_path = files / "user"}};
  }

  TemporaryDirectory files;
  std::uint16_t port = 0;
  std::optional<Child> server;
  SshConnections connections{StorageRoots::from_user_root(files.path())};
  SshConnectionResult result;
};

TEST_F(SshTest, ReachesFilesOfTheOtherSide) {
  const RemoteFiles there(connections.target("c1"));
  const std::string path = files / "it's here/a b.sh", bytes("x\0\xFF\n", 4);
  there.write(path, bytes);
  EXPECT_EQ(read_file(path), bytes);
  EXPECT_EQ(there.read(path), bytes);
  ::chmod(path.c_str(), 0750);
  const std::string link = files / "link";
  std::filesystem::create_symlink(path, link);
  there.write(link, "new");
  EXPECT_EQ(read_file(path), "new");
  EXPECT_TRUE(std::filesystem::is_symlink(link));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0750));

  const auto listed = there.list(files / "it's here");
  ASSERT_EQ(listed.size(), 1U);
  EXPECT_EQ(listed[0].path, path);
  EXPECT_EQ(listed[0].size, 3U);
  EXPECT_TRUE(there.look_at(link)->is_symlink);
  EXPECT_FALSE(there.look_at(files / "none"));
  EXPECT_THAT(failure_of([&] { there.rename(path, files.path()); }), HasSubstr("is a directory"));
  EXPECT_THAT(failure_of([&] { there.write(files.path(), ""); }), HasSubstr("Is a directory"));
  there.remove(files / "it's here", true);
  EXPECT_FALSE(there.exists(path));
  EXPECT_THAT(failure_of([&] { there.remove("//", true); }), HasSubstr("root of the machine"));
}

TEST_F(SshTest, SavedConnectionsHaveNoSecretsAndOthersStay) {
  const auto file = files / "ssh_connections.json";
  ASSERT_EQ(connections.saved().size(), 1U);
  EXPECT_TRUE(connections.saved()[0].last_connected);
  std::string text = *read_file(file);
  text.insert(text.find('[') + 1, R"({"id": "old", "kind": "of another version"},)");
  std::ofstream(file) << text;
  connections.save(config());
  EXPECT_THAT(*read_file(file), HasSubstr("of another version"));
  EXPECT_EQ(connections.saved().size(), 1U);

  connections.disconnect("c1");
  EXPECT_EQ(failure_of([&] { connections.target("c1"); }), "SSH connection 'c1' is not connected");
  // Somebody else answers there now.
  std::string known = *read_file(files / "known");
  known.replace(known.rfind(' ') + 30, 6, "AAAAAA");
  std::ofstream(files / "known") << known;
  EXPECT_THAT(connections.connect(config()).error.value_or(""), HasSubstr("verification failed"));
}

TEST_F(SshTest, APortLeadsToTheOtherSide) {
  TestServer behind([](TestServer::Connection& client) {
    while (!client.request().empty()) client.answer("hello");
  });
  const auto forward = connections.forwards.start(
      {.connection_id = "c1", .remote_port = static_cast<std::uint16_t>(behind.port())},
      connections.target("c1"));
  const HttpClient http;
  const auto ask = [&] {
    return http.send({.url = "http://127.0.0.1:" + std::to_string(forward.local_port)})
        .read_all(100);
  };
  EXPECT_EQ(ask(), "hello");
  EXPECT_EQ(connections.forwards.list("c1")[0].total_connections, 1U);
  connections.disconnect(std::nullopt);
  EXPECT_THROW(ask(), HttpError);
}

}  // namespace
}  // namespace brask
