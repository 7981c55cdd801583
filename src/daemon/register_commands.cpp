#include "daemon/register_commands.h"

#include "agent/subagents/subagents.h"
#include "chat/dialog_commands.h"
#include "daemon/bootstrap_commands.h"
#include "sessions/session_commands.h"
#include "settings/account_commands.h"
#include "settings/config/config_commands.h"
#include "settings/config/installer_handoff.h"
#include "settings/language_commands.h"
#include "settings/shell_commands.h"
#include "settings/system_commands.h"
#include "workspaces/catalog/workspace_commands.h"

namespace brask {

void register_commands(Router& router, Lifecycle& lifecycle, Services& services) {
  lifecycle.start.push_back({"The installer's choices", [&] {
                               const auto directory = config_path(services.roots).parent_path();
                               take_installer_handoff(directory, services.config);
                             }});

  add_bootstrap_commands(router, kVersion, lifecycle.ending);
  add_config_commands(router, services.config);
  add_language_commands(router, services.config);
  add_system_commands(router, services.roots);
  add_shell_commands(router, services.roots, kVersion);
  add_account_commands(router, services.account);
  add_workspace_commands(router, services.workspaces);
  add_session_commands(router, services.sessions);
  services.chats.add_extension([&services] {
    return subagents([&services](const std::string& name, CorvaleConfig& config) {
      if (const auto model = DaemonModelCatalog(services.config).resolve_model(name)) {
        model->apply_to(config);
      }
    });
  });
  add_dialog_commands(router, services.chats);
  add_history_commands(router, services.chats, services.sessions);
  add_interaction_commands(router, services.chats);
  add_permission_mode_commands(router, services.chats);
  add_session_view_commands(router, services.chats, services.sessions);

  lifecycle.stop.push_back({"The conversations", [&] { services.chats.close_all(); }});
}

}  // namespace brask
