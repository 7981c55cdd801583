/*
 * Brings the server's file into our log a whole line at a time. relay() reads the file again,
 * skips the first told_ bytes and gives each further line to relay_daemon_stderr_line(), which
 * moves the level out of the text.
 */
#include "workspaces/search/server_log.h"

#include <system_error>

#include "base/files/read_file.h"
#include "base/log/log.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

void ServerLog::relay() {
  std::error_code error;
  const auto size = std::filesystem::file_size(file_, error);
  if (error || size == told_) return;
  std::string text;
  try {
    text = read_file(file_).value_or("");
  } catch (const std::system_error& unreadable) {
    return log_warning("quarrix", unreadable.what());
  }
  // An unfinished last line waits for the next call. Without a newline, rfind gives npos, and npos
  // + 1 is 0, so nothing is left.
  text.resize(text.rfind('\n') + 1);
  if (text.size() < told_ || !text.starts_with(first_line_)) told_ = 0;
  first_line_ = text.substr(0, text.find('\n') + 1);
  for (const auto line : split_lines(std::string_view(text).substr(told_))) {
    relay_daemon_stderr_line(line);
  }
  told_ = text.size();
}

void relay_daemon_stderr_line(std::string_view line) {
  constexpr std::string_view kMark = "quarrix[";
  line = trim(line);
  if (line.empty()) return;
  const std::size_t area_end = line.find("][");
  // Without "][" this search starts at npos and finds nothing, so the line goes to debug.
  const std::size_t level_end = line.find("] ", area_end == line.npos ? area_end : area_end + 2);
  if (line.starts_with(kMark) && level_end != line.npos) {
    const std::string_view word = line.substr(area_end + 2, level_end - area_end - 2);
    const auto level = log_level_named(word);
    if (level && level != LogLevel::off) {
      return log(*level, "quarrix",
                 std::string(line.substr(0, area_end)) + std::string(line.substr(level_end)));
    }
  }
  log(LogLevel::debug, "quarrix", line);
}

}  // namespace brask
