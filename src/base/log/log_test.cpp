/*
 * Checks what the log writes by putting a pipe in the place of standard error. The fixture swaps
 * it in before each test and puts the old one back afterwards; written gives what has gathered in
 * between.
 */
#include "base/log/log.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <limits.h>
#include <unistd.h>

#include <array>
#include <string>
#include <utility>

namespace brask {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::SizeIs;
using testing::StartsWith;

// Standard error is a pipe that nobody reads before the test does.
class LogTest : public testing::Test {
 protected:
  // A second descriptor for the real standard error, without which the destructor couldn't bring
  // it back.
  LogTest() : before_(::dup(STDERR_FILENO)) {
    std::array<int, 2> ends;
    EXPECT_EQ(::pipe(ends.data()), 0);
    output_ = ends[0];
    ::dup2(ends[1], STDERR_FILENO);
    ::close(ends[1]);
  }
  ~LogTest() override {
    ::dup2(before_, STDERR_FILENO);
    ::close(before_);
    ::close(output_);
  }

  // Standard error keeps the writing end open, so an ordinary read of the emptied pipe would wait
  // forever. Without blocking, it fails instead and ends the loop.
  std::string written() {
    ::fcntl(output_, F_SETFL, O_NONBLOCK);
    std::string all;
    std::array<char, 4096> some;
    for (ssize_t size; (size = ::read(output_, some.data(), some.size())) > 0;) {
      all.append(some.data(), static_cast<std::size_t>(size));
    }
    return all;
  }

  int output_ = -1;

 private:
  const int before_;
};

TEST_F(LogTest, WritesOneLineForEachMessage) {
  log_line("no longer running");
  log_warning("files", "can't read\na file");
  // Debug lines are off by default, so the function that makes the text must not be called.
  log_debug("files", []() -> std::string {
    ADD_FAILURE() << "a text was made that nobody wants";
    return "";
  });
  EXPECT_EQ(written(),
            "[brask-daemon] no longer running\n"
            "warning files: can't read a file\n");
}

TEST_F(LogTest, GoesOnWhenNobodyReads) {
  const std::string accents = [] {
    std::string text;
    while (text.size() < 5000) text += "é";
    return text;
  }();
  // The pipe holds less than this.
  for (int i = 0; i < 20; ++i) log_error("test", accents);
  const std::string lines = written();
  const std::string first = lines.substr(0, lines.find('\n') + 1);
  EXPECT_THAT(first,
              AllOf(StartsWith("error test: éé"), EndsWith("é…\n"), SizeIs(testing::Le(PIPE_BUF))));
  // The lines are all alike, so a remainder would mean that one was written in part when the pipe
  // was full.
  EXPECT_EQ(lines.size() % first.size(), 0u);
}

// output_ becomes -1 so that the destructor doesn't close the same number again.
TEST_F(LogTest, GoesOnWhenTheReaderIsGone) {
  ::close(std::exchange(output_, -1));
  log_error("test", "unheard");
}

}  // namespace
}  // namespace brask
