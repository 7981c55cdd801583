#include "daemon/parent_watchdog.h"

#include <unistd.h>

#include <cstdlib>
#include <limits>

#include "base/async/ticker.h"
#include "base/log/log.h"
#include "base/process/process_group.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

std::optional<std::uint32_t> watched_parent() {
  const char* value = std::getenv("BRASK_PARENT_PID");
  if (!value) return std::nullopt;
  const auto parent = parse_number<std::uint32_t>(trim(value));
  if (!parent || *parent == 0 || *parent == static_cast<std::uint32_t>(::getpid())) {
    return std::nullopt;
  }
  return parent;
}

void watch_parent(std::uint32_t parent, const EventBus& events, Watched<bool>& ending) {
  const pid_t id = parent > std::numeric_limits<pid_t>::max() ? 0 : static_cast<pid_t>(parent);
  Ticker beat(std::chrono::seconds(2));
  do {
    if (wait_any(ending.until(true), beat).index() == 0) return;
  } while (is_alive(id));
  log_line("parent process " + std::to_string(parent) + " is no longer running; shutting down");
  events.emit("brask://daemon-shutdown", {{"parentPid", parent}, {"reason", "parent_exited"}});
  ending.set(true);
}

}  // namespace brask
