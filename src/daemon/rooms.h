// RoomServices: rooms of several people with their agents.
#pragma once

#include <optional>

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "rooms/collaboration.h"

namespace brask {

struct RoomServices {
  explicit RoomServices(Services& services) : services(services) {}

  void connect(Router& router, Lifecycle& lifecycle);

  Services& services;
  std::optional<Collaboration> collaboration;  // nothing when this device's identity is damaged
};

}  // namespace brask
