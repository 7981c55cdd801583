#include "daemon/phones.h"

#include "daemon/register_commands.h"
#include "phones/gateway_commands.h"

namespace brask {

void Phones::connect(Router& router, Lifecycle& lifecycle) {
  gateway.emplace(services.roots.user_root, kVersion, router, services.events);
  gateway->hear_of(services.others);
  add_mobile_gateway_commands(router, *gateway);
  lifecycle.start.push_back({"Phones", [this] { gateway->start(); }});
  lifecycle.stop.push_back({"Phones", [this] { gateway->close(); }});
}

}  // namespace brask
