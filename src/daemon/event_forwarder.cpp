#include "daemon/event_forwarder.h"

#include <system_error>

#include "daemon/frames.h"

namespace brask {

namespace {

constexpr int kMostEvents = 32;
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
  auto won = wait_any(stop.until(true), events);
  auto received = won.index() == 0 ? events.try_take() : std::move(std::get<1>(won));
  if (received && std::holds_alternative<Closed>(*received)) return std::nullopt;
  return received;
}

}  // namespace

void forward_events(LineOutput& output, EventBus::Receiver events, Watched<bool>& stop) {
  std::string batch;
  while (auto event = next_event(events, stop)) {
    batch.clear();
    batch.reserve(kBufferSize);
    for (int count = 1; event && !std::holds_alternative<Closed>(*event); ++count) {
      append_event(batch, *event);
      if (count == kMostEvents || batch.size() > kFullBatch) break;
      event = events.try_take();
    }
    try {
      output.write(batch);
    } catch (const std::system_error&) {
      return;
    }
    if (batch.capacity() > kLargestKeptBuffer) batch = std::string();
  }
}

}  // namespace brask
