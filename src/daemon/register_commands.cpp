#include "daemon/register_commands.h"

#include <string>

#include "agent/permission/judge.h"
#include "agent/workspace/local_workspace.h"
#include "base/json/first_member.h"
#include "changes/checkpoints/checkpoint_commands.h"
#include "changes/commits/commit_commands.h"
#include "changes/git/git_commands.h"
#include "changes/review/review_commands.h"
#include "changes/worktrees/worktree_commands.h"
#include "chat/answers/answer_commands.h"
#include "chat/commands.h"
#include "chat/continuity/trajectory.h"
#include "chat/remote/agent_commands.h"
#include "daemon/commands.h"
#include "extensions/commands.h"
#include "extensions/mcp/mcp_commands.h"
#include "memory/memory_commands.h"
#include "models/commands.h"
#include "sessions/commands.h"
#include "settings/commands.h"
#include "settings/config/global_config.h"
#include "settings/managed_runtimes.h"
#include "ssh/commands.h"
#include "terminals/terminal_commands.h"
#include "workspaces/catalog/workspace_commands.h"
#include "workspaces/commands.h"
#include "workspaces/files/attachments.h"
#include "workspaces/files/file_commands.h"

namespace brask {

void register_commands(Router& router, Watched<bool>& ending, Services& services) {
  add_bootstrap_commands(router, kVersion, ending);
  add_config_commands(router, services.config);
  add_language_commands(router, services.config);
  add_system_commands(router, services.roots);
  add_shell_commands(router, services.roots, kVersion);
  add_terminal_commands(router, services.terminals);
  add_account_commands(router, services.account);
  add_provider_commands(router, services.config, services.models, services.known_models,
                        services.activity);
  add_ssh_commands(router, services.ssh);
  add_remote_file_commands(router, services.ssh);
  add_remote_transfer_commands(router, services.ssh, services.remote_transfers);
  add_remote_workspace_commands(router, services.ssh, services.remote_workspaces);
  add_credential_commands(router, services.credentials);
  add_subscription_commands(router, services.subscriptions);
  add_channel_commands(router, services.config, services.models, config_path(services.roots));
  const auto kept = [&services](const std::string& repository) {
    const auto workspace = std::make_shared<LocalWorkspacePort>(repository);
    return files_kept_by(services.rules.of("", repository), "Read", RealPaths(workspace), true);
  };
  const auto chat_model = [&services](const std::string& repository) -> std::optional<std::string> {
    const std::string project = project_of(services.workspaces, repository).root;
    for (const auto& chat : services.sessions.list_sessions({.workspace_path = project})) {
      if (auto model = own_model_of(chat)) return model;
    }
    return std::nullopt;
  };
  add_commit_commands(router, services.models, services.config, services.file_routing,
                      {kept, chat_model});
  add_diff_commands(router, services.file_routing);
  const auto active_turn = [&find = services.conversations](const std::string& session) {
    return find(session)->active_turn();
  };
  add_review_commands(router, services.reviews, [active_turn](const std::string& session) {
    return active_turn(session).has_value();
  });
  add_git_commands(router, services.file_routing);
  add_worktree_commands(router, services.worktrees, services.sessions, services.file_routing,
                        services.worktree_hold);
  add_workspace_commands(
      router, services.workspaces,
      [&config = services.config] { return config.config()->chosen.language.value_or("en-US"); },
      std::ref(services.follow_project));
  add_file_search_commands(router, services.file_searches, services.file_routing);
  add_index_commands(router, services.config, services.file_routing, services.indexes);
  add_watch_commands(router, services.file_watch, services.file_routing);
  add_transfer_commands(router, services.transfers, services.workspaces, services.file_routing);
  add_file_commands(router, services.file_routing, services.workspaces);
  add_explorer_commands(router, services.file_routing, services.workspaces);
  add_html_preview_commands(router, services.file_routing, services.workspaces,
                            services.workspace_ext_state);
  add_attachment_commands(router, pictures_directory(services.roots), services.activity);
  add_arrangement_commands(router, services.workspaces, services.workspace_ext_state,
                           services.file_routing);
  remove_indexes_with_workspaces(router, services.workspaces);
  add_workspace_icon_commands(router, services.roots.user_root / "workspace_icons");
  add_session_commands(router, services.sessions, services.turns, services.config, services.models,
                       services.usage, services.file_routing);
  add_session_catalog_commands(router, services.sessions, services.turns, services.usage,
                               active_turn);
  add_usage_commands(router, services.usage, services.models);
  add_model_pool_commands(router, services.pools);
  add_model_target_commands(router, services.pools, services.config, services.chats);
  add_checkpoint_commands(router, services.checkpoints, services.workspaces);
  add_rewind_command(router, services.rewind);
  add_rollback_command(router, services.sessions, services.rewind);
  for (const char* name : {"rewind_session_to_turn", "rollback_session_to_turn"}) {
    router.wrap(name, [&upkeep = services.memory_upkeep](Call& call, const Handler& run) {
      Json answer = run(call);
      upkeep.follow_turns_of(
          first_text(call.params(), {"sessionId", "session_id"}).value_or(""),
          first_text(call.params(), {"targetTurnId", "target_turn_id"}).value_or(""), answer);
      return answer;
    });
  }
  add_memory_commands(router, services.memory, services.workspaces);
  add_skill_commands(router, services.config, services.places, services.projects);
  add_skill_market_commands(router, services.config, services.places, services.projects,
                            ManagedRuntimes(runtimes_root(services.roots)));
  add_agent_commands(router, services.config, services.places, services.projects);
  add_mode_commands(router, services.config, services.places, services.projects);
  add_instruction_commands(router, services.places, services.projects);
  add_hook_commands(router, services.places, services.projects);
  add_mcp_server_commands(router, services.mcp_config, services.mcp);
  add_mcp_content_commands(router, services.mcp_config, services.mcp);
  add_mcp_login_commands(router, services.mcp_config, services.mcp);
  add_dialog_commands(router, services.chats, services.conversations, services.errands);
  add_goal_commands(router, services.goals, services.sessions);
  add_control_conversation_commands(router, services.control_conversation,
                                    services.roots.user_root / "control-conversation",
                                    services.activity);
  add_project_permission_commands(router, services.project_permissions, services.file_routing);
  add_session_upkeep_commands(router, services.sessions, services.memory_modes,
                              services.roots.product_home_dir / "memory");
  add_review_team_commands(router);
  add_trajectory_commands(router, services.turns);
  add_init_commands(router, services.chats, services.sessions, services.turns, services.config);
  add_answer_commands(router, {services.side_questions, services.editor_texts,
                               services.chats.journals(), services.sessions, services.turns,
                               services.models, services.usage, services.activity});
  add_queue_commands(router, services.turn_queue, services.sessions);
  add_history_commands(router, services.chats, services.sessions);
  add_interaction_commands(router, services.chats);
  add_tool_commands(router, services.chats,
                    AgentCommands(services.ssh, services.sessions.engine_sessions()));
  add_direct_tool_commands(router, services.workspaces, services.activity);
  add_permission_mode_commands(router, services.chats, services.conversations);
  add_session_view_commands(router, services.chats, services.conversations, services.sessions,
                            services.turns);
}

}  // namespace brask
