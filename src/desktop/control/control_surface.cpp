/*
 * Hands a request to the window as an event and blocks the caller until the window's report comes
 * back through another command. The two sides meet in the map of waiting requests: present()
 * enters an id, and whoever takes the entry out, be it report(), detach() or the timeout, decides
 * how the wait ends. The window has to be attached first. The lock on the state is never held
 * while a task waits for a report.
 */
#include "desktop/control/control_surface.h"

#include <utility>

#include "base/crypto/random.h"
#include "base/json/required_text.h"

namespace brask {

namespace {

constexpr std::size_t kMostWaiting = 128;

std::string id_in(const Json& report) { return required_text(report, {"requestId", "request_id"}); }

}  // namespace

Json ControlSurface::present(const JsonObject& request, const EventBus& events) {
  const std::string id = new_uuid();
  const auto mine = std::make_shared<Waiting>();
  {
    // The check and the entry share one lock, so that detach() can't slip in between and leave a
    // request that nobody will end. With 128 waiting, the next is refused.
    const auto state = state_.lock();
    if (!state->is_ready) throw Failure("Product control surface is unavailable");
    if (state->waiting.size() >= kMostWaiting) {
      throw Failure("Too many pending presentation requests");
    }
    state->waiting.emplace(id, mine);
  }
  // Gone with the wait, so that a late report fails instead of being lost.
  const struct Place {
    Guarded<State>& state;
    const std::string& id;
    ~Place() { state.lock()->waiting.erase(id); }
  } place{state_, id};
  JsonObject event = request;
  event.set("requestId", id);
  // Sent only after the entry is in the map, because the report may come before emit() returns.
  events.emit("agentic://marivex-control-request", std::move(event));
  const auto reported = mine->until([](const auto& report) { return report.has_value(); });
  // Index 1 means that the time is up. If erase() then finds nothing, report() or detach() has
  // already taken the entry and is about to set it, so the outcome is awaited instead of a timeout
  // being thrown.
  if (wait_any(reported, at(after(std::chrono::seconds(20)))).index() == 1 &&
      state_.lock()->waiting.erase(id) > 0) {
    throw Failure("Timed out waiting for product control presentation");
  }
  const auto report = wait_for(reported);  // it has come, or comes right now
  if (report->fault) throw Failure(*report->fault);
  return report->result;
}

void ControlSurface::attach(std::uint64_t version) {
  const auto state = state_.lock();
  state->is_ready = true;
  state->version = version;
}

void ControlSurface::detach() {
  std::map<std::string, std::shared_ptr<Waiting>> waiting;
  {
    const auto state = state_.lock();
    // Taking the whole map under the lock makes these requests unknown to report(), so a late
    // report can't compete with the fault set below.
    waiting = std::exchange(state->waiting, {});
    state->is_ready = false;
    state->version = 0;
  }
  for (const auto& [id, each] : waiting) {
    each->set(Report{.fault = "Product control surface detached"});
  }
}

void ControlSurface::report(const Json& report) {
  const std::string id = id_in(report);
  // Checked before the entry is taken out: a report without the flag leaves its request pending,
  // and a proper one can still follow.
  const auto success = report["success"].boolean();
  if (!success) throw Failure("Missing success flag");
  Report told;
  if (*success) {
    told.result = report["result"];
  } else {
    told.fault = report["error"].text().value_or("Presentation request failed");
  }
  std::shared_ptr<Waiting> waiting;
  {
    const auto state = state_.lock();
    // Empty for an id that is unknown, timed out or already reported, so a second report for the
    // same request fails.
    const auto found = state->waiting.extract(id);
    if (!found) throw Failure("Product control request is no longer pending");
    waiting = found.mapped();
    state->reports = std::min(state->reports + 1, kMostWaiting);
  }
  waiting->set(std::move(told));
}

void ControlSurface::note(const Json& report) {
  id_in(report);
  const auto state = state_.lock();
  state->notes = std::min(state->notes + 1, kMostWaiting);
}

Json ControlSurface::counts() const {
  const auto state = state_.lock();
  return {{"surfaceReady", state->is_ready},
          {"creationApiVersion", state->version},
          {"controlResults", state->reports},
          {"ideResults", state->notes}};
}

void add_control_surface_commands(Router& router, ControlSurface& surface) {
  router.add("mark_marivex_control_surface_ready", [&](Call& call) {
    surface.attach(
        first_natural(call.params(), {"creationApiVersion", "creation_api_version"}).value_or(0));
    return Json();
  });
  router.add("mark_marivex_control_surface_unready", urgent(), [&](Call&) {
    surface.detach();
    return Json();
  });
  router.add("report_marivex_control_result", urgent(), [&](Call& call) {
    surface.report(call.params());
    return Json();
  });
  router.add("report_ide_control_result", [&](Call& call) {
    surface.note(call.params());
    return Json();
  });
}

}  // namespace brask
