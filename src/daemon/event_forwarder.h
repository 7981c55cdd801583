// Carries host events from the bus to the desktop shell.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <set>
#include <vector>

#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "daemon/line_output.h"

namespace brask {

// For answers that must come after the events before them, which take another road.
class EventMarks {
 public:
  // Returns when all that was emitted before is written, or after a second: a shell that reads
  // slowly gets its answers all the same.
  void wait_for_events(const EventBus& events);

  // For the forwarder: whether the event is such a mark, and that it has got there.
  static std::optional<std::uint64_t> mark_in(const HostEvent& event);
  void reach(const std::vector<std::uint64_t>& marks);

 private:
  std::atomic<std::uint64_t> last_ = 0;
  Watched<std::set<std::uint64_t>> awaited_;
};

// Writes every event as a line, those that are waiting already in one go. When
// `stop` turns true it writes what is left and returns. It also returns when the
// output fails: nobody reads any more.
void forward_events(LineOutput& output, EventBus::Receiver events, Watched<bool>& stop,
                    EventMarks& marks);

}  // namespace brask
