// Devices: the user's other machines, and this one among them.
#pragma once

#include <optional>

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "relay/device_record.h"
#include "remote/control/relay_bridge.h"

namespace brask {

struct Devices {
  explicit Devices(Services& services)
      : services(services), device(services.roots.product_home_dir) {}

  void connect(Router& router, Lifecycle& lifecycle);

  Services& services;
  const DeviceRecord device;
  std::optional<RelayBridge> relay;
};

}  // namespace brask
