// TestMachine: what tests reach as another machine: a real server on this one, which lets in
// whoever has its key.
#pragma once

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <fstream>
#include <optional>
#include <stdexcept>

#include "base/files/copy_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/reserved_port.h"
#include "base/net/sockets/connect.h"
#include "base/process/child.h"
#include "base/process/run.h"
#include "ssh/ssh_connections.h"

namespace brask {

class TestMachine {
 public:
  // Throws when there can't be one.
  TestMachine() : TestMachine("", "") {}

  // One that has the files of `directory` at `path`, where this machine has others, and keys of its
  // own. Only root can make such a machine.
  TestMachine(const std::filesystem::path& directory, const std::filesystem::path& path)
      : directory_(directory), path_(path) {
    for (const char* name : {"host", "user"}) {
      run({.program = "ssh-keygen",
           .arguments = {"-q", "-t", "ed25519", "-N", "", "-f", files / name}});
    }
    ::mkdir("/run/sshd", 0755);  // for servers that run as root
    std::ofstream(files / "sshd")
        << "HostKey " << (files / "host").string() << "\nAuthorizedKeysFile "
        << (files / "user.pub").string() << "\nTrustedUserCAKeys " << (files / "user.pub").string()
        << "\nLogLevel VERBOSE\nStrictModes no\nPermitRootLogin yes\nUsePAM no\nPidFile none"
        << "\nSetEnv HOME=" << files.path().string() << "\n";
    std::ofstream(files / "config")
        << "UserKnownHostsFile " << (files / "known").string() << "\nLogLevel ERROR\n";
    ::setenv("BRASK_SSH_CONFIG_PATH", (files / "config").c_str(), 1);
    start_server();
  }

  // Again, after `server` was dropped. It listens then.
  void start_server() {
    Command command{.program = "/usr/sbin/sshd",
                    .arguments = {"-D", "-E", files / "log", "-f", files / "sshd", "-p",
                                  std::to_string(port), "-o", "ListenAddress=127.0.0.1"},
                    .never_outlives_us = true,
                    // A session there stays for as long as the client of a killed daemon does. It
                    // would hold our own errors open, and whoever reads these would wait for it.
                    .pipe_errors = true};
    if (!path_.empty()) {
      constexpr const char* kMount =
          R"(mount --bind "$1" "$2" && mount --bind "$3" /etc/ssh && shift 3 && exec "$@")";
      const auto keys = files / "keys";
      std::filesystem::create_directory(keys);
      const auto shown = keys / "ssh_host_ed25519_key.pub";
      if (!std::filesystem::exists(shown)) copy_file_like(files / "host.pub", shown);
      command.arguments.insert(
          command.arguments.begin(),
          {"-m", "sh", "-c", kMount, "sh", directory_, path_, keys, command.program});
      command.program = "unshare";
    }
    server.emplace(command);
    for (;;) {
      try {
        connect_to(reserved.address());
        return;
      } catch (const std::system_error&) {
        const auto won = wait_any(server->end(), at(after(std::chrono::milliseconds(5))));
        if (won.index() != 0) continue;
        std::array<char, 1000> said;
        const std::size_t size = read_some(server->errors.get(), said);
        throw std::runtime_error("The other machine doesn't start: " +
                                 std::string(said.data(), size));
      }
    }
  }

  // Connects as "c1".
  void connect(SshConnections& connections) const { connect(connections, config()); }
  static void connect(SshConnections& connections, const SshConnectionConfig& config,
                      const SshConnections::Secrets& secrets = {}) {
    const SshConnectionResult result = connections.connect(config, secrets);
    if (!result.success) throw std::runtime_error(result.error.value_or(""));
  }

  // How often somebody has come to its door, whether or not he was let in.
  int visits() const {
    std::ifstream log(files / "log");
    int count = 0;
    for (std::string line; std::getline(log, line);) count += line.starts_with("Connection from ");
    return count;
  }

  SshConnectionConfig config() const {
    return {.id = "c1",
            .host = "127.0.0.1",
            .port = port,
            .username = ::getpwuid(::geteuid())->pw_name,
            .auth = PrivateKeyAuth{.key_path = files / "user"},
            // Also when this machine has much to do.
            .options = SshConnectionOptions{.connect_timeout_secs = 60}};
  }

  TemporaryDirectory files;
  const ReservedPort reserved;
  const std::uint16_t port = reserved.number();
  std::optional<Child> server;

 private:
  const std::filesystem::path directory_, path_;
};

}  // namespace brask
