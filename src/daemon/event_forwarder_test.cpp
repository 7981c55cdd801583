/*
 * Runs the forwarder against a real pipe and compares the bytes that come out. One helper covers
 * the cases in which everything is emitted before the stop; the test of the order of answers keeps
 * the forwarder running and reads line by line.
 */
#include "daemon/event_forwarder.h"

#include <gtest/gtest.h>

#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/rpc/line_reader.h"
#include "daemon/frames.h"

namespace brask {
namespace {

// What the forwarder makes of events that were emitted before it is told to stop.
std::string forwarded(std::size_t ring, const std::vector<HostEvent>& emitted) {
  // The receiver has to subscribe before the events are emitted, or it would not see them. stop is
  // true from the outset, so the forwarder drains the queue and returns.
  auto pipe = make_pipe();
  const EventBus bus(ring);
  auto receiver = bus.subscribe();
  for (const auto& event : emitted) bus.emit(event.name, event.payload);
  Watched<bool> stop(true);
  // It runs beside the reader because a pipe holds only so much: with long output the writer would
  // block until somebody reads. Closing the write end is what lets the loop below see the end.
  const auto forwarder = spawn([&] {
    LineOutput output(pipe.write.get());
    EventMarks marks;
    forward_events(output, std::move(receiver), stop, marks);
    pipe.write.close();
  });
  std::string all(1 << 20, '\0');
  std::size_t size = 0;
  while (const std::size_t count = read_some(pipe.read.get(), std::span(all).subspan(size))) {
    size += count;
  }
  return all.substr(0, size);
}

TEST(EventForwarder, WritesEverythingThatIsQueuedBeforeItStops) {
  std::vector<HostEvent> events;
  std::string lines;
  // The payloads alone come to 495,000 bytes, so the size limit splits them into several batches,
  // yet they fit the helper's buffer of 1,048,576.
  for (int i = 0; i < 100; ++i) {
    events.push_back({"test://" + std::to_string(i), std::string(i * 100, 'x')});
    lines += event_line(events.back().name, events.back().payload);
  }
  EXPECT_EQ(forwarded(4096, events), lines);
  EXPECT_EQ(forwarded(4096, {}), "");
}

TEST(EventForwarder, LetsAnswersComeAfterTheEventsBeforeThem) {
  auto pipe = make_pipe();
  const EventBus bus(4096);
  Watched<bool> stop;
  EventMarks marks;
  LineOutput output(pipe.write.get());
  const auto forwarder = spawn([&, receiver = bus.subscribe()]() mutable {
    forward_events(output, std::move(receiver), stop, marks);
  });
  LineReader lines(pipe.read.get(), 1000);
  for (int i = 0; i < 200; ++i) {
    bus.emit("test://event", i);
    marks.wait_for_events(bus);
    // Written straight to the output, past the bus. Without the wait before it, this line could
    // arrive ahead of the event.
    output.put("answer\n");
    EXPECT_EQ(std::get<std::string>(wait_for(lines)) + "\n", event_line("test://event", i));
    EXPECT_EQ(std::get<std::string>(wait_for(lines)), "answer");
  }
}

TEST(EventForwarder, TellsHowManyEventsWereLost) {
  std::vector<HostEvent> events;
  // Forty events in a ring of 32 push out the first 8, numbers 0 to 7. So the notice says 8, and
  // the first event after it is number 8.
  for (int i = 0; i < 40; ++i) events.push_back({"test://" + std::to_string(i), i});
  const std::string lines = forwarded(32, events);
  const std::string lagged =
      R"({"jsonrpc":"2.0","method":"host/event","params":{"event":"brask://event-stream-lagged",)"
      R"("payload":{"dropped":8,"droppedCount":8,"reason":"broadcast_lag"}}})"
      "\n";
  EXPECT_EQ(lines.substr(0, lagged.size()), lagged);
  EXPECT_EQ(lines.substr(lagged.size(), 80), event_line("test://8", 8).substr(0, 80));
}

}  // namespace
}  // namespace brask
