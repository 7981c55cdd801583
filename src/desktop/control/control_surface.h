// ControlSurface: the part of the application's own window that does what only a window can.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/json/json.h"
#include "base/rpc/router.h"

namespace brask {

// For any number of tasks.
class ControlSurface {
 public:
  // Sends the request to the window as "agentic://marivex-control-request" and gives what the
  // window reports. Throws Failure when there is none, or no report within 20 seconds.
  Json present(const JsonObject& request, const EventBus& events);

  void attach(std::uint64_t version);
  // Whoever waits for a report fails.
  void detach();
  // What the window says of a request. Throws Failure when nobody waits for it any more.
  void report(const Json& report);
  // What the window says by itself, and nobody waits for.
  void note(const Json& report);

  // For diagnostics.
  Json counts() const;

 private:
  struct Report {
    Json result;
    std::optional<std::string> fault;
  };
  using Waiting = Watched<std::optional<Report>>;
  struct State {
    std::map<std::string, std::shared_ptr<Waiting>> waiting;  // by the ids of requests
    bool is_ready = false;
    std::uint64_t version = 0;
    std::size_t reports = 0;
    std::size_t notes = 0;
  };

  Guarded<State> state_;
};

void add_control_surface_commands(Router& router, ControlSurface& surface);

}  // namespace brask
