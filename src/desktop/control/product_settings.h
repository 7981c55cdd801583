// product_control_invoke: one way to find and change what the application can be told.
#pragma once

#include "desktop/control/control_surface.h"
#include "settings/config/config_store.h"

namespace brask {

void add_product_control_command(Router& router, ConfigStore& config, ControlSurface& surface);

}  // namespace brask
