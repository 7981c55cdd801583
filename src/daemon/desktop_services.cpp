#include "daemon/desktop_services.h"

#include "daemon/register_commands.h"
#include "desktop/browsers/browser_commands.h"
#include "desktop/control/product_settings.h"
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
      browsers(services.roots.user_data_dir, services.config),
      external_control(services.roots.user_root / "desktop_external_control.json",
                       services.workspaces) {}

void DesktopServices::connect(Router& router, Lifecycle& lifecycle) {
  add_config_transfer_commands(router, config, kVersion);
  add_app_update_commands(router, updates);
  add_frontend_update_commands(router);
  add_browser_commands(router, browsers);
  add_host_commands(router, host, config);
  add_control_surface_commands(router, control_surface);
  add_product_control_command(router, config, control_surface,
                              [&](bool enabled) { host.prevent_sleep = enabled; });
  router.add("desktop_external_control", [&](Call& call) { return external_control.run(call); });

  lifecycle.start.push_back({"The control by other programs", [&] { external_control.start(); }});
  lifecycle.stop.push_back({"The control by other programs", [&] { external_control.close(); }});
  lifecycle.stop.push_back({"Browsers", [&] { browsers.close(); }});
  lifecycle.stop.push_back({"A download of an update", [&] { updates.close(); }});
}

}  // namespace brask
