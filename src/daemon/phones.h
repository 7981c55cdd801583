// Phones: those of the user that he has paired with this machine.
#pragma once

#include <optional>

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "phones/mobile_gateway.h"

namespace brask {

struct Phones {
  explicit Phones(Services& services) : services(services) {}

  void connect(Router& router, Lifecycle& lifecycle);

  Services& services;
  std::optional<MobileGatewayManager> gateway;
};

}  // namespace brask
