/*
 * Moves events from the bus to the output in batches and lets other threads wait until their
 * events are written. A waiter emits a numbered mark behind its events; the forwarder takes marks
 * out of the stream and reports them once the batch around them is written. Marks and events share
 * one queue, and that order is what makes the guarantee hold.
 */
#include "daemon/event_forwarder.h"

#include <system_error>

#include "daemon/frames.h"

namespace brask {

namespace {

constexpr int kMostEvents = 32;
constexpr std::string_view kMark = "daemon://mark";  // which nobody gets to read
constexpr std::size_t kFullBatch = 65'535;
constexpr std::size_t kBufferSize = 4096;
constexpr std::size_t kLargestKeptBuffer = 131'072;

using Received = Broadcast<HostEvent>::Received;
using Closed = Broadcast<HostEvent>::Closed;

void append_event(std::string& batch, const Received& received) {
  if (const auto* lagged = std::get_if<Broadcast<HostEvent>::Lagged>(&received)) {
    batch += event_line(
        "brask://event-stream-lagged",
        {{"dropped", lagged->lost}, {"droppedCount", lagged->lost}, {"reason", "broadcast_lag"}});
  } else {
    const HostEvent& event = *std::get<0>(received);
    batch += event_line(event.name, event.payload);
  }
}

// The next event, or nothing when there will be none.
std::optional<Received> next_event(EventBus::Receiver& events, Watched<bool>& stop) {
  // When stop wins, only what is queued already is taken, and an empty queue ends the forwarding.
  // Without stop this blocks until an event comes.
  auto won = wait_any(stop.until(true), events);
  auto received = won.index() == 0 ? events.try_take() : std::move(std::get<1>(won));
  if (received && std::holds_alternative<Closed>(*received)) return std::nullopt;
  return received;
}

}  // namespace

void EventMarks::wait_for_events(const EventBus& events) {
  constexpr auto kPatience = std::chrono::seconds(1);
  const std::uint64_t mark = ++last_;
  // The mark must be in the set before it is emitted. Otherwise the forwarder could reach it
  // first, and the wait would run its full second.
  awaited_.update([&](auto& all) { all.insert(mark); });
  events.emit(kMark, mark);
  wait_any(awaited_.until([&](const auto& all) { return !all.contains(mark); }),
           at(after(kPatience)));
  // After a timeout the mark is still in the set and has to go; after a normal end this changes
  // nothing.
  reach({mark});
}

std::optional<std::uint64_t> EventMarks::mark_in(const HostEvent& event) {
  return event.name == kMark ? event.payload.natural() : std::nullopt;
}

void EventMarks::reach(const std::vector<std::uint64_t>& marks) {
  awaited_.update([&](auto& all) {
    for (const std::uint64_t mark : marks) all.erase(mark);
  });
}

void forward_events(LineOutput& output, EventBus::Receiver events, Watched<bool>& stop,
                    EventMarks& marks) {
  std::string batch;
  std::vector<std::uint64_t> reached;
  while (auto event = next_event(events, stop)) {
    batch.clear();
    batch.reserve(kBufferSize);
    reached.clear();
    for (int count = 1; event && !std::holds_alternative<Closed>(*event); ++count) {
      const auto* told = std::get_if<0>(&*event);
      if (const auto mark = told ? EventMarks::mark_in(**told) : std::nullopt) {
        reached.push_back(*mark);
      } else {
        append_event(batch, *event);
      }
      // Marks count too. A hundred small events that are queued go out in four writes: 32, 32, 32
      // and 4. The size is checked after appending, so one large event may go well past the limit.
      if (count == kMostEvents || batch.size() > kFullBatch) break;
      event = events.try_take();
    }
    try {
      if (!batch.empty()) output.write(batch);
    } catch (const std::system_error&) {
      // The marks of this batch stay unreported, so whoever waits for them goes on after the
      // second.
      return;
    }
    // Only after the write: reported earlier, an answer could overtake its events.
    if (!reached.empty()) marks.reach(reached);
    // clear keeps the capacity, so one huge event would otherwise hold its memory until the end.
    if (batch.capacity() > kLargestKeptBuffer) batch = std::string();
  }
}

}  // namespace brask
