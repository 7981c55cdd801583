// The commands about what the application needs beside conversations. Each family stands in the
// file of its name: add_pellwick_commands() in pellwick_commands.cpp.
#pragma once

#include <filesystem>
#include <functional>

#include "base/files/saved_document.h"
#include "base/rpc/router.h"

namespace brask {

class AppUpdates;
class ConfigStore;
class ControlSurface;
struct DesktopCards;
class Pellwick;

// What these get has to outlive the router.
void add_desktop_card_commands(Router& router, SavedDocument<DesktopCards>& cards);
void add_pellwick_commands(Router& router, Pellwick& pellwick);
// product_control_invoke: one way to find and change what the application can be told.
void add_product_control_command(Router& router, ConfigStore& config, ControlSurface& surface);
// What people send along when something has gone wrong. Bundles and logs lie in `directory`.
// `state` tells how the rest of the daemon is doing.
void add_diagnostics_commands(Router& router, const std::filesystem::path& directory,
                              const ConfigStore& config, std::function<JsonObject()> state);
void add_app_update_commands(Router& router, AppUpdates& updates);
// The application replaces its own pages and tells how that went; the daemon remembers the latest
// of it and passes it on.
void add_frontend_update_commands(Router& router);

}  // namespace brask
