#include "base/log/log.h"

#include <poll.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <string>

namespace brask {

namespace {

std::atomic<LogLevel> most_detailed = LogLevel::warning;

// One write, so that lines of several threads don't mix. A standard error that
// takes nothing within a moment loses the line: a reader that has stopped must not
// stop the program.
void write_line(std::string line) {
  for (char& byte : line) {
    if (byte == '\n') byte = ' ';
  }
  line += '\n';
  constexpr int kPatience = 100;
  pollfd output{STDERR_FILENO, POLLOUT, 0};
  if (::poll(&output, 1, kPatience) <= 0) return;
  [[maybe_unused]] const auto written = ::write(STDERR_FILENO, line.data(), line.size());
}

}  // namespace

void log_line(std::string_view text) { write_line("[brask-daemon] " + std::string(text)); }

bool logs(LogLevel level) { return level <= most_detailed; }

void set_log_level(LogLevel level) { most_detailed = level; }

void log(LogLevel level, std::string_view target, std::string_view text) {
  if (!logs(level)) return;
  constexpr std::array kNames = {"error ", "warning ", "info ", "debug "};
  write_line(kNames[static_cast<int>(level)] + std::string(target) + ": " + std::string(text));
}

}  // namespace brask
