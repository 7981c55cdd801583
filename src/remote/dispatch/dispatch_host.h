// DispatchHost: a machine that runs our jobs, as far as we speak to it.
#pragma once

#include <functional>
#include <string>

#include "base/async/deadline.h"
#include "base/json/json.h"
#include "remote/control/relay_bridge.h"
#include "remote/dispatch/dispatch_records.h"
#include "ssh/ssh_connections.h"

namespace brask {

struct DispatchHost {
  // With its name for people.
  DispatchTarget target;
  // What it answers to a request. Throws Failure.
  std::function<Json(const std::string& method, const Json& params, Duration time)> call;

  // The target, with another workspace on that machine.
  DispatchTarget with_workspace(const std::string& path) const;
};

inline constexpr auto kDispatchCallTime = std::chrono::seconds(110);

// Both throw Failure for a machine that can't run jobs.
DispatchHost find_ssh_host(const SshConnections& connections, const std::string& connection_id);
// `verify` asks the relay whether the device is there.
DispatchHost find_device_host(RelayBridge& relay, const std::string& device_id, bool verify);

// What a device is sent, and what its reply holds. The latter throws Failure.
Json device_request(const std::string& method, const Json& params);
Json read_device_reply(const std::string& method, const Json& params, const std::string& reply);

}  // namespace brask
