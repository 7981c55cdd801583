// The commands with which the application manages the user's phones.
#pragma once

#include "base/rpc/router.h"
#include "phones/mobile_gateway.h"

namespace brask {

void add_mobile_gateway_commands(Router& router, MobileGatewayManager& gateway);

}  // namespace brask
