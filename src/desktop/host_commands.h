// What only the application's window can do, and the daemon passes on to it: keeping the machine
// awake, showing itself, the clipboard, the tools for developers.
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "base/rpc/router.h"
#include "settings/config/config_store.h"

namespace brask {

struct HostControls {
  struct ClipboardImage {
    std::optional<std::string> base64;
    std::optional<std::string> mime_type;
  };
  Guarded<ClipboardImage> clipboard;
  std::atomic<bool> has_picked_element = false;
};

void add_host_commands(Router& router, HostControls& controls, ConfigStore& config);

}  // namespace brask
