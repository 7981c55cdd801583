/*
 * Adds lines to the two logs of a session, one for programs and one for people. Both go through
 * append, which opens the file anew for each line and keeps no state, so any thread may call it.
 * Failures to open or write end there and don't reach the caller.
 */
#include "external_agents/corvale/session_log.h"

#include <fcntl.h>

#include <chrono>
#include <system_error>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/time/wall_clock.h"

namespace brask {

void CorvaleLog::journal(std::string_view kind, JsonObject entry) const {
  const std::chrono::duration<double> now = std::chrono::system_clock::now().time_since_epoch();
  entry.set("kind", kind);
  entry.set("ts", now.count());
  append("journal.jsonl", write_json(std::move(entry)));
}

void CorvaleLog::note(std::string_view text) const {
  append("harness.log", "[" + local_now("%Y-%m-%d %H:%M:%S") + "] " + std::string(text));
}

void CorvaleLog::append(const char* file, const std::string& line) const {
  const CancelShield shield;
  std::error_code error;
  std::filesystem::create_directories(directory_, error);
  // O_APPEND puts each line at the end, whoever else writes. A link in place of the file isn't
  // followed; the line is lost then.
  const Descriptor log(::open((directory_ / file).c_str(),
                              O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
  if (!log) return;
  try {
    write_all(log.get(), line + "\n");
  } catch (const std::system_error&) {
    // Such as a full disk.
  }
}

}  // namespace brask
