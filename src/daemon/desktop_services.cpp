/*
 * Builds the desktop's own services on top of the shared ones and hooks them to the daemon. The
 * constructor hands each service its paths and settings; connect then registers the commands with
 * the router and gives the lifecycle what has to be started or closed. The handlers reach the
 * members through this, so the object must stay in place for as long as the router or a lifecycle
 * step can call them. state gathers figures from both layers for the diagnostics commands.
 */
#include "daemon/desktop_services.h"

#include <algorithm>

#include "daemon/register_commands.h"
#include "desktop/browsers/browser_commands.h"
#include "extensions/mcp/mcp_tool.h"
#include "settings/config/config_transfer.h"

namespace brask {

namespace {

// The link in /proc names the running executable. When it can't be read the result is an empty
// path and not an exception, so the constructor goes on.
std::filesystem::path own_program() {
  std::error_code error;
  return std::filesystem::read_symlink("/proc/self/exe", error);
}

}  // namespace

DesktopServices::DesktopServices(Services& services)
    : services(services),
      updates(services.roots.user_root / "updates", own_program(), kVersion),
      browsers(services.roots.user_data_dir, services.config),
      pellwick(services.roots.user_data_dir / "pellwick", own_program(), services.config),
      external_control(services.roots.user_root / "desktop_external_control.json",
                       services.workspaces),
      character_packs(services.roots.user_root),
      dictation(services.roots.user_data_dir, services.roots.user_root, services.config),
      cards(services.roots.user_root / "desktop_cards.json") {}

// How everything is, for diagnostics.
JsonObject DesktopServices::state() const {
  std::size_t opened = 0;
  // The catalogue reports trouble by throwing. Only a Failure is turned into a count of 0 here;
  // any other exception leaves the method, and with it the whole report.
  try {
    opened = services.workspaces.catalog_snapshot()->opened().size();
  } catch (const Failure&) {
    // Without a catalogue nothing is opened.
  }
  return {{"appVersion", kVersion},
          {"openedWorkspaceCount", opened},
          {"fileWatch", services.file_watch.status()},
          {"recursiveWatchCount", services.file_watch.recursive_count()},
          // The application still asks for these figures of a former client for agents; external
          // agents tell of themselves.
          {"acp",
           {{"clientsTracked", 0},
            {"activeSessions", 0},
            {"downloadedAdapters", 0},
            {"permissionDecisions", 0}}},
          {"controlHost", control_surface.counts()},
          {"uploadedImageCount", services.activity.images_uploaded.load()},
          {"hasDropPreviewTarget", services.activity.has_drop_target.load()},
          {"hasPickedElement", host.has_picked_element.load()}};
}

void DesktopServices::connect(Router& router, Lifecycle& lifecycle) {
  ConfigStore& config = services.config;
  add_config_transfer_commands(router, config, kVersion,
                               [this] { return services.mcp_config.document(); });
  add_app_update_commands(router, updates);
  add_frontend_update_commands(router);
  // The browsers get functions and not Pellwick itself, so each question is answered from the
  // state at the moment of the call.
  browsers.drive_with({.is_on = [this] { return pellwick.is_on(); },
                       .connect =
                           [this](const std::string& address) {
                             pellwick.connect(address, false, services.events);
                           },
                       .has_tools =
                           [this] {
                             // Only the end of the name is compared, so a prefix before the tool's
                             // own name does no harm: "x_workflow_run" counts, "workflow_run_x"
                             // doesn't.
                             return std::ranges::any_of(*services.mcp.tools(), [](const auto& it) {
                               return it->name().ends_with("workflow_run");
                             });
                           },
                       .helper = [this] { return pellwick.helper(); }});
  add_browser_commands(router, browsers);
  add_pellwick_commands(router, pellwick);
  add_voice_commands(router, dictation);
  add_desktop_card_commands(router, cards);
  add_character_pack_commands(router, character_packs);
  add_diagnostics_commands(router, services.roots.user_root, config, [this] { return state(); });
  add_host_commands(router, host, config);
  add_control_surface_commands(router, control_surface);
  add_product_control_command(router, config, control_surface);
  router.add("desktop_external_control", [&](Call& call) { return external_control.run(call); });

  // What is put in later runs when the lifecycle gets to it, so connect itself starts nothing.
  // Both later steps have a counterpart in stop; the downloads have a stop alone, as no step here
  // begins them.
  lifecycle.later.push_back({"The control by other programs", [&] { external_control.start(); }});
  lifecycle.stop.push_back({"The control by other programs", [&] { external_control.close(); }});
  lifecycle.later.push_back({"Browsers", [&] { browsers.start(); }});
  lifecycle.stop.push_back({"Browsers", [&] { browsers.close(); }});
  lifecycle.stop.push_back({"A download of an update", [&] { updates.close(); }});
  lifecycle.stop.push_back({"Downloads of speech models", [&] { dictation.models.close(); }});
}

}  // namespace brask
