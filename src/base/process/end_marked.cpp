/*
 * Asks the processes that carry a variable and are meant to end, kills those that stay, and tells
 * when the first one found had started.
 */
#include "base/process/end_marked.h"

#include "base/async/wait.h"
#include "base/process/child.h"

namespace brask {

std::optional<std::int64_t> end_marked(const std::string& variable,
                                       const std::function<bool(const MarkedProcess&)>& is_meant) {
  constexpr auto kNextLook = std::chrono::milliseconds(20);
  const auto left = [&] {
    auto all = processes_with(variable);
    std::erase_if(all, [&](const MarkedProcess& it) { return !is_meant(it); });
    return all;
  };
  const auto begun = left();
  if (begun.empty()) return std::nullopt;
  for (const int signal : {SIGTERM, SIGKILL}) {
    // Looked up anew for each signal, so what was started meanwhile gets it too.
    for (const MarkedProcess& it : left()) ::kill(it.id, signal);
    for (const Deadline latest = after(kTidyUp); !left().empty() && Clock::now() < latest;) {
      sleep_for(kNextLook);
    }
  }
  return begun.front().started_at;
}

}  // namespace brask
