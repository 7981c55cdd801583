#include "base/log/log.h"

#include <limits.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <string>
#include <utility>

#include "base/text/first_bytes.h"

namespace brask {

namespace {

std::atomic<LogLevel> most_detailed = LogLevel::warning;

// One write, so that lines of several threads don't mix. A reader that has stopped
// must not stop the program: what standard error doesn't take within a moment is
// lost. A pipe that is ready takes PIPE_BUF bytes at once, and may block on more, so
// a longer line is cut.
void write_line(std::string line) {
  std::ranges::replace(line, '\n', ' ');
  constexpr std::size_t kLongest = PIPE_BUF - 1;
  if (line.size() > kLongest) {
    constexpr std::string_view kCut = "…";
    line.resize(first_bytes(line, kLongest - kCut.size()).size());
    line += kCut;
  }
  line += '\n';
  constexpr int kPatience = 100;
  pollfd output{STDERR_FILENO, POLLOUT, 0};
  if (::poll(&output, 1, kPatience) <= 0) return;
  [[maybe_unused]] const auto written = ::write(STDERR_FILENO, line.data(), line.size());
}

}  // namespace

void log_line(std::string_view text) { write_line("[brask-daemon] " + std::string(text)); }

std::optional<LogLevel> log_level_named(std::string_view word) {
  using enum LogLevel;
  static constexpr std::pair<std::string_view, LogLevel> kNames[] = {
      {"off", off},   {"error", error}, {"warn", warning},
      {"info", info}, {"debug", debug}, {"trace", debug}};
  for (const auto& [name, level] : kNames) {
    const bool is_same = std::ranges::equal(word, name, {}, [](char c) {
      return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    });
    if (is_same) return level;
  }
  return std::nullopt;
}

bool logs(LogLevel level) { return level <= most_detailed; }

void set_log_level(LogLevel level) { most_detailed = level; }

void log(LogLevel level, std::string_view target, std::string_view text) {
  if (!logs(level)) return;
  constexpr std::array kNames = {"", "error ", "warning ", "info ", "debug "};
  write_line(kNames[static_cast<int>(level)] + std::string(target) + ": " + std::string(text));
}

}  // namespace brask
