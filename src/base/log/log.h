// Diagnostics on standard error, for people.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

// One line that begins with the daemon's name: for what its owner should know,
// such as a file that can't be read or why it ends.
void log_line(std::string_view text);

enum class LogLevel { off, error, warning, info, debug };

// What a setting calls "off", "error", "warn", "info", "debug" or "trace", in any case. Nothing for
// other words.
std::optional<LogLevel> log_level_named(std::string_view word);

// Whether lines of that level are written. Warnings and errors are, unless told otherwise.
bool logs(LogLevel level);
void set_log_level(LogLevel level);

// For everything else. The target names the part of the program that speaks. A
// line that can't be written is lost; nothing waits for it or fails.
void log(LogLevel level, std::string_view target, std::string_view text);

inline void log_error(std::string_view target, std::string_view text) {
  log(LogLevel::error, target, text);
}
inline void log_warning(std::string_view target, std::string_view text) {
  log(LogLevel::warning, target, text);
}

// For lines that cost something to make: `text()` is called only when they are written.
template <class Text>
void log_debug(std::string_view target, Text text) {
  if (logs(LogLevel::debug)) log(LogLevel::debug, target, text());
}

}  // namespace brask
