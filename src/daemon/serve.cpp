#include "daemon/serve.h"

#include <unistd.h>

#include <exception>
#include <memory>
#include <optional>
#include <ranges>

#include "base/async/task.h"
#include "base/log/log.h"
#include "daemon/event_forwarder.h"
#include "daemon/frames.h"
#include "daemon/request_loop.h"

namespace brask {

namespace {

// Generous, so that they only cut off what would hang for good.
constexpr auto kStepLimit = std::chrono::seconds(30);
constexpr auto kCancelLimit = std::chrono::seconds(2);

// Waits for the end of a task; cancels one that takes too long, and leaves it
// behind, with false, when even that doesn't end it.
bool ends(Task<> task, const std::string& name) {
  if (wait_any(task.end(), at(after(kStepLimit))).index() == 1) {
    log_line(name + " did not stop in time");
    task.cancel();
    if (wait_any(task.end(), at(after(kCancelLimit))).index() == 1) {
      task.abandon();
      return false;
    }
  }
  try {
    task.join();
  } catch (const std::exception& error) {
    log_line(name + " did not stop cleanly: " + error.what());
  }
  return true;
}

Json ready_payload(const Router& router) {
  JsonArray commands;
  for (const auto& name : router.names()) commands.emplace_back(name);
  return {{"commands", std::move(commands)},
          {"maxRequestBytes", kMostRequestBytes},
          {"pid", ::getpid()},
          {"protocolVersion", kProtocolVersion}};
}

}  // namespace

bool serve(int input, LineOutput& output, const Router& router, const EventBus& events,
           Lifecycle& lifecycle) {
  // From before the start, so that its events wait behind the ready line.
  std::optional<EventBus::Receiver> early_events = events.subscribe();
  const auto no_more_events = std::make_shared<Watched<bool>>(false);
  const auto marks = std::make_shared<EventMarks>();
  Task<> forwarder;
  bool all_ended = true;
  std::exception_ptr failure;
  try {
    for (const auto& step : lifecycle.start) step.run();
    if (!lifecycle.ending.get()) {
      output.write(event_line("brask://daemon-ready", ready_payload(router)));
      forwarder =
          spawn([&output, no_more_events, marks, first = *std::move(early_events)]() mutable {
            forward_events(output, std::move(first), *no_more_events, *marks);
          });
      for (const auto& step : lifecycle.later) step.run();
      LineReader requests(input, kMostRequestBytes);
      const auto run_last_steps = [&] {
        for (const auto& step : lifecycle.last_requests) step();
      };
      all_ended = serve_requests(requests, output, router, events, lifecycle.ending,
                                 {.ended = run_last_steps, .write_events = [marks, &events] {
                                    marks->wait_for_events(events);
                                  }});
    }
  } catch (const std::exception&) {
    failure = std::current_exception();
  }
  early_events.reset();

  for (const auto& step : std::views::reverse(lifecycle.stop)) {
    all_ended &= ends(spawn(step.run), step.name);
  }
  no_more_events->set(true);
  if (forwarder) all_ended &= ends(std::move(forwarder), "The event forwarder");

  if (failure) std::rethrow_exception(failure);
  return all_ended;
}

}  // namespace brask
