// connect: what the user does so that the daemon reaches another machine.
#pragma once

#include <chrono>

#include "running_daemon.h"
#include "ssh/test_machine.h"

namespace brask {

// Without a name the connection is called like its host.
inline void connect(RunningDaemon& daemon, const TestMachine& machine, const char* name = "",
                    const char* id = "c1") {
  const Json connection{
      {"id", id},
      {"name", name},
      {"host", "127.0.0.1"},
      {"port", machine.port},
      {"username", machine.config().username},
      {"auth", {{"type", "PrivateKey"}, {"keyPath", (machine.files / "user").string()}}}};
  while (daemon.result("ssh_connect", connection)["success"] != true) {
    sleep_for(std::chrono::milliseconds(50));
  }
}

}  // namespace brask
