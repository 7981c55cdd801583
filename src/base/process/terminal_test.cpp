#include "base/process/terminal.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <chrono>
#include <string>

#include "base/process/child.h"
#include "base/process/process_group.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

// A shell without anybody's settings, in a window of its own.
class ShellInATerminal : public testing::Test {
 protected:
  void type(const std::string& keys) { write_all(shell_.terminal.get(), keys); }

  // What appears up to a text, or to the end.
  std::string see(const std::string& text) {
    std::array<char, 4096> buffer;
    const bool in_time = within(60s, [&] {
      while (unseen_.find(text) == unseen_.npos) {
        const std::size_t size = read_terminal(shell_.terminal, buffer);
        if (size == 0) return;
        unseen_.append(buffer.data(), size);
      }
    });
    EXPECT_TRUE(in_time) << "no '" << text << "' in: " << unseen_;
    const std::size_t end = std::min(unseen_.find(text), unseen_.size());
    const std::string seen = unseen_.substr(0, end + text.size());
    unseen_.erase(0, seen.size());
    return seen;
  }

  std::string unseen_;

  Child shell_{{.program = "bash",
                .arguments = {"--norc", "--noprofile", "--noediting", "-i"},
                .environment = {{"PS1", "ready> "}, {"TERM", "dumb"}},
                .terminal = TerminalSize{.columns = 100, .rows = 30}}};
};

TEST_F(ShellInATerminal, HasWhatAPersonExpects) {
  // "no job control" would stand before the first prompt.
  EXPECT_EQ(see("ready> ").find("job control"), std::string::npos);
  type("stty size\n");
  see("30 100");
  resize_terminal(shell_.terminal, {.columns = 70, .rows = 20});
  type("stty size\n");
  see("20 70");

  // What is typed shows before anybody reads it, so the program has to say that it runs.
  const std::string program = "sh -c 'echo runs=$((1+1)); exec sleep 1000'\n";
  type(program);
  see("runs=2\r\n");
  type("\x03");
  see("ready> ");
  type("echo status=$?\n");
  see("status=130");

  type(program);
  see("runs=2\r\n");
  type("\x1A");  // Ctrl-Z
  see("Stopped");
  see("ready> ");
  type("exit 7\nexit 7\n");  // the first is only warned of the stopped program
  see("nothing more");
  EXPECT_EQ(shell_.wait().code, 7);
}

TEST_F(ShellInATerminal, HangsUpWithoutTouchingWhatIsToStay) {
  see("ready> ");
  // It ignores the signal from its very beginning; "nohup" would have to get that far first.
  type("trap '' HUP; sleep 1000 >/dev/null 2>&1 & trap - HUP; sleep 1001 &\n");
  type("echo pids=$(jobs -p | tr '\\n' ' ')=\n");
  const std::string seen = see(" =\r\n");
  int stays = 0, goes = 0;
  ASSERT_EQ(std::sscanf(seen.c_str() + seen.rfind("pids="), "pids=%d %d", &stays, &goes), 2);
  shell_.hang_up(5s);
  for (const Deadline soon = after(30s); is_alive(goes) && Clock::now() < soon;) sleep_for(1ms);
  EXPECT_FALSE(is_alive(goes));
  EXPECT_EQ(::kill(stays, SIGKILL), 0);
}

}  // namespace
}  // namespace brask
