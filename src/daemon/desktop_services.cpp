#include "daemon/desktop_services.h"

#include "daemon/register_commands.h"
#include "desktop/browsers/browser_commands.h"
#include "desktop/updates/update_commands.h"
#include "settings/config/config_transfer.h"

namespace brask {

namespace {

std::filesystem::path own_program() {
  std::error_code error;
  return std::filesystem::read_symlink("/proc/self/exe", error);
}

}  // namespace

DesktopServices::DesktopServices(Services& services)
    : config(services.config),
      updates(services.roots.user_root / "updates", own_program(), kVersion),
      browsers(services.roots.user_data_dir, services.config) {}

void DesktopServices::connect(Router& router, Lifecycle& lifecycle) {
  add_config_transfer_commands(router, config, kVersion);
  add_app_update_commands(router, updates);
  add_frontend_update_commands(router);
  add_browser_commands(router, browsers);
  lifecycle.stop.push_back({"Browsers", [&] { browsers.close(); }});
  lifecycle.stop.push_back({"A download of an update", [&] { updates.close(); }});
}

}  // namespace brask
