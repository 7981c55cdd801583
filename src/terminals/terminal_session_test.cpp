#include "terminals/terminal_session.h"

#include <gtest/gtest.h>

#include "base/time/wall_clock.h"

namespace brask {
namespace {

// A disk that is busy takes its time for what is noted when a command is over.
TEST(TerminalSession, LetsNoKeyWaitForTheDisk) {
  Watched<bool> is_over, is_typed;
  const auto note = [&](const auto&, std::uint64_t, std::uint64_t end_ms) {
    if (end_ms > static_cast<std::uint64_t>(unix_milliseconds())) return;
    is_over.set(true);
    wait_any(is_typed.until(true), at(after(std::chrono::seconds(5))));
  };
  TerminalSession session({.id = "1",
                           .shell = {ShellType::from_executable("/bin/bash"), "/bin/bash"},
                           .directory = "/",
                           .note_command = note},
                          EventBus(32));
  session.begin();
  while (session.history(std::nullopt)["data"].text().value_or("").empty()) {
    sleep_for(std::chrono::milliseconds(10));  // until the shell is there
  }
  session.write("true\r");
  wait_for(is_over.until(true));
  const Deadline begun = Clock::now();
  session.write("true\r");
  EXPECT_LT(Clock::now() - begun, std::chrono::seconds(3));
  is_typed.set(true);
}

}  // namespace
}  // namespace brask
