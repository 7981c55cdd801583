#include "daemon/register_commands.h"

#include "agent/subagents/subagents.h"
#include "changes/commits/commit_commands.h"
#include "chat/dialog_commands.h"
#include "chat/model_target_commands.h"
#include "daemon/bootstrap_commands.h"
#include "models/channels/channel_commands.h"
#include "models/pools/pool_commands.h"
#include "models/providers/provider_commands.h"
#include "sessions/catalog/catalog_commands.h"
#include "sessions/session_commands.h"
#include "sessions/usage/usage_commands.h"
#include "settings/account_commands.h"
#include "settings/config/config_commands.h"
#include "settings/config/installer_handoff.h"
#include "settings/language_commands.h"
#include "settings/shell_commands.h"
#include "settings/system_commands.h"
#include "terminals/terminal_commands.h"
#include "workspaces/catalog/workspace_commands.h"
#include "workspaces/files/attachments.h"
#include "workspaces/files/explorer_commands.h"
#include "workspaces/files/file_commands.h"
#include "workspaces/look/arrangement_commands.h"
#include "workspaces/look/workspace_icons.h"
#include "workspaces/search/index_commands.h"
#include "workspaces/watching/watch_commands.h"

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
  add_terminal_commands(router, services.terminals);
  add_account_commands(router, services.account);
  add_provider_commands(router, services.config, services.models, services.known_models);
  add_credential_commands(router, services.credentials);
  add_subscription_commands(router, services.subscriptions);
  add_channel_commands(router, services.config, config_path(services.roots));
  add_commit_commands(router, services.models);
  add_workspace_commands(router, services.workspaces);
  add_file_search_commands(router, services.file_searches, services.file_routing);
  add_index_commands(router, services.config, services.workspaces, services.file_routing);
  add_watch_commands(router, services.file_watch, services.file_routing);
  add_transfer_commands(router, services.transfers, services.workspaces, services.file_routing);
  add_file_commands(router, services.file_routing, services.workspaces);
  add_explorer_commands(router, services.file_routing, services.workspaces);
  add_attachment_commands(router, services.roots.user_root / "temp/attachments/images");
  add_arrangement_commands(router, services.workspaces, services.workspace_ext_state,
                           services.file_routing);
  add_workspace_icon_commands(router, services.roots.user_root / "workspace_icons");
  add_session_commands(router, services.sessions, services.config, services.models, services.usage);
  add_session_catalog_commands(router, services.sessions, [&services](const std::string& id) {
    return services.chats.active_turn(id);
  });
  add_usage_commands(router, services.usage, services.config);
  add_model_pool_commands(router, services.pools);
  add_model_target_commands(router, services.pools, services.config, services.sessions,
                            services.models);
  services.chats.add_extension([&models = services.models] {
    return subagents([&models](const std::string& name, CorvaleConfig& config) {
      if (const auto model = models.resolve_model(name)) model->apply_to(config);
    });
  });
  add_dialog_commands(router, services.chats);
  add_history_commands(router, services.chats, services.sessions);
  add_interaction_commands(router, services.chats);
  add_tool_commands(router, services.chats);
  add_permission_mode_commands(router, services.chats);
  add_session_view_commands(router, services.chats, services.sessions);

  lifecycle.stop.push_back({"The conversations", [&] { services.chats.close_all(); }});
  lifecycle.stop.push_back({"The usage of models", [&] { services.usage.finish(); }});
  lifecycle.stop.push_back({"The terminals", [&] { services.terminals.close_all(); }});
  lifecycle.stop.push_back({"The watched files", [&] { services.file_watch.close(); }});
  lifecycle.stop.push_back({"The uploads", [&] { services.transfers.close(); }});
}

}  // namespace brask
