// Rate limits: a service that says "too many requests" to one session means all that
// come the same way. They share the pause it asks for.
#pragma once

#include <functional>
#include <limits>
#include <optional>
#include <string>

#include "models/wire/stream_watchdog.h"

namespace brask {

// No service is waited for longer than that, whatever it asks.
inline constexpr Seconds kLongestPause = std::chrono::hours(1);

// What one call may spend on waiting, and has spent.
struct WaitBudget {
  std::optional<double> limit_s;
  double waited_s = 0;
  std::uint64_t throttle_waits = 0;  // of these, for rate limits
  double throttled_s = 0;
  bool is_pause_known = false;  // to whoever listens, since the last attempt has brought it about
  // How long one wait may take, as another model may be free.
  double longest_s = std::numeric_limits<double>::infinity();
  // Whether the user has chosen another way since; asked now and then.
  std::function<bool()> leads_elsewhere = [] { return false; };

  bool allows(double more_s) const {
    return more_s <= longest_s && (!limit_s || waited_s + more_s <= *limit_s);
  }
};

// The user has chosen another way while one was waited for.
struct WayChanged {};

// Names the way to a model: endpoint, format, deployment and account. Nobody can read
// the key out of it.
std::string route_of(const EngineSettings& config, const std::string& endpoint,
                     const std::optional<std::string>& api_key);

// Waits until then, with a beat where one is due. Throws WayChanged.
void wait_on_the_way(Deadline end, const WaitBudget& budget, Heartbeat* heartbeat = nullptr);

// Holds back every request that goes this way, for what the service has said. Of several pauses the
// last end counts. One longer than kLongestPause is no pause: the next request asks the service
// again.
void pause_route(const std::string& route, Seconds pause, const std::string& reason = {});

// Waits for the end of a pause, if there is one, of which `tell` hears first. Throws AttemptError
// when that would take longer than the budget allows, and WayChanged.
void wait_for_route(const std::string& route, WaitBudget& budget, Heartbeat heartbeat,
                    const std::function<void(Seconds, const std::string& reason)>& tell = {});

}  // namespace brask
