// product_control_invoke: one way to find and change what the application can be told.
#pragma once

#include <functional>

#include "desktop/control/control_surface.h"
#include "settings/config/config_store.h"

namespace brask {

// `prevent_sleep` hears when that setting has been changed here.
void add_product_control_command(Router& router, ConfigStore& config, ControlSurface& surface,
                                 std::function<void(bool)> prevent_sleep);

}  // namespace brask
