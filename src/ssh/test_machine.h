// TestMachine: what tests reach as another machine: a real server on this one, which lets in
// whoever has its key.
#pragma once

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <optional>
#include <stdexcept>

#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "base/process/child.h"
#include "base/process/run.h"
#include "ssh/ssh_connections.h"

namespace brask {

class TestMachine {
 public:
  // Throws when there can't be one.
  TestMachine() {
    for (const char* name : {"host", "user"}) {
      run({.program = "ssh-keygen",
           .arguments = {"-q", "-t", "ed25519", "-N", "", "-f", files / name}});
    }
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
                                         std::to_string(port), "-o", "ListenAddress=127.0.0.1"},
                           .never_outlives_us = true});
  }

  // Connects as "c1".
  void connect(SshConnections& connections) const {
    SshConnectionResult result;
    for (int tries = 0; tries < 100; ++tries) {
      result = connections.connect(config());
      if (result.success) return;
      sleep_for(std::chrono::milliseconds(50));
    }
    throw std::runtime_error(result.error.value_or(""));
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
};

}  // namespace brask
