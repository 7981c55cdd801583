// What the families of commands and the capabilities share. Lives as long as the process.
#pragma once

#include "base/async/task.h"
#include "base/rpc/other_daemons.h"
#include "changes/review/committed_edits.h"
#include "changes/review/review_store.h"
#include "changes/rewind/session_rewind.h"
#include "changes/rollback/session_rollback.h"
#include "changes/worktrees/managed_worktrees.h"
#include "changes/worktrees/worker_worktrees.h"
#include "chat/answers/running_answers.h"
#include "chat/continuity/control_conversation.h"
#include "chat/continuity/goals.h"
#include "chat/continuity/session_upkeep.h"
#include "chat/live/conversation.h"
#include "chat/live/conversation_hold.h"
#include "chat/live/live_sessions.h"
#include "chat/live/session_parts.h"
#include "chat/queues/errands.h"
#include "chat/queues/turn_queue.h"
#include "chat/requests/binding_rules.h"
#include "daemon/other_windows.h"
#include "daemon/project_followers.h"
#include "extensions/mcp/server_hub.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "memory/digest/memory_upkeep.h"
#include "memory/memory_engine.h"
#include "models/catalog/model_catalog.h"
#include "models/pools/model_pools.h"
#include "models/providers/credentials.h"
#include "models/providers/subscriptions.h"
#include "models/public_catalog/catalog_service.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"
#include "settings/account_identity.h"
#include "settings/activity.h"
#include "settings/config/config_store.h"
#include "settings/storage_roots.h"
#include "ssh/remote_transfers.h"
#include "ssh/ssh_hosts.h"
#include "terminals/terminals.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/search/file_search_commands.h"
#include "workspaces/search/workspace_index.h"
#include "workspaces/transfers/transfer_commands.h"
#include "workspaces/watching/file_watch.h"

namespace brask {

struct Services {
  Services(const StorageRoots& roots, const EventBus& events);
  ~Services();

  const StorageRoots roots;
  Activity activity;
  const EventBus events;
  OtherDaemons others{roots.user_root / "daemons", events, concerns_all_windows};
  ConfigStore config{config_path(roots)};
  AccountIdentity account{account_identity_path(roots)};
  PublicCatalogService known_models{roots.user_root / "cache" / "models-dev" / "catalog.json"};
  DaemonModelCatalog models{config, known_models};
  ProviderCredentials credentials{roots.user_root / "chat_ai" / "credentials.json", {kOwnerOnly}};
  SubscriptionAccounts subscriptions{roots.user_root / "chat_ai" / "subscriptions.json"};
  WorkspaceStore workspaces{roots};
  WorkspaceExtState workspace_ext_state{workspace_ext_state_path(roots)};
  SshConnections ssh{roots};
  RemoteTransfers remote_transfers;
  RemoteWorkspaceList remote_workspaces{roots.user_root / "remote_workspaces.json"};
  const SshHosts ssh_hosts{ssh, remote_workspaces};
  const FileRouting file_routing{
      workspaces,
      workspace_ext_state,
      &ssh_hosts,
      [this](const auto& places) { return reviews.user_writes().begin(places); },
      [this](const auto& files) {
        reviews.user_writes().take(files);
        accept_committed(reviews, files, events);
      },
      [this](const auto& from, const auto& to) { reviews.follow_file(from, to); }};
  const ProjectRoots projects{workspaces, workspace_ext_state, file_routing};
  const UserPlaces places{roots};
  FileSearches file_searches;
  OpenedIndexes indexes;
  Transfers transfers;
  FileWatch file_watch;
  SessionStore sessions{workspaces};
  SessionTurns turns{sessions};
  TokenUsage usage{roots};
  ModelPools pools{config, models, roots};
  MemoryEngine memory{roots};
  SessionMemoryModes memory_modes{roots.user_root / "chat_ai" / "session_memory_modes.json"};
  MemoryUpkeep memory_upkeep{
      roots,
      memory,
      sessions,
      turns,
      digest_model(models),
      [this](const auto& model) { return models.hearers_in_chat(model); },
      [this](const auto& session) { return may_remember(memory_modes, session); }};
  McpConfig mcp_config{config, roots.user_root / "config" / "mcp.json"};
  McpHub mcp{mcp_config, workspaces};
  ProjectPermissions project_permissions{project_permissions_path(roots)};
  BindingRules rules{config, project_permissions, workspaces, file_routing};
  SessionParts session_parts;
  LiveSessions chats{config, sessions, turns, models, usage, file_routing, rules, session_parts};
  CheckpointStore checkpoints{roots};
  ReviewStore reviews{sessions, &ssh_hosts, &checkpoints};
  const RollbackJournals rollbacks{roots};
  const FindConversation conversations = engine_conversations(chats, sessions, events);
  TurnQueue turn_queue{roots.user_root / "chat_ai" / "turn_queue.json", conversations, events};
  Errands errands{conversations, turn_queue};
  Task<> queue_runner;
  // Filled before the daemon starts.
  ProjectFollowers follow_project;
  ConversationHold hold{conversations, [this](const std::string& session) {
                          return turn_queue.has_waiting(session);
                        }};
  SessionRewind rewind{checkpoints, reviews, workspaces, sessions, turns, hold, rollbacks};
  RunningAnswers side_questions;
  RunningAnswers editor_texts;
  SessionGoals goals{roots.user_root / "chat_ai" / "session_goals.json"};
  ControlConversation control_conversation{
      roots.user_root / "chat_ai" / "control_conversation.json", {kOwnerOnly}};
  Terminals terminals{workspaces, ssh, [this](const auto& folder, auto begin_ms, auto end_ms) {
                        reviews.user_writes().add_command(folder, begin_ms, end_ms);
                      }};
  ManagedWorktrees worktrees{roots.user_root / "worktrees"};
  // Keeps turns out of a session while its working tree changes. Prompts that wait may go on
  // waiting.
  ConversationHold worktree_hold{conversations, [](const std::string&) { return false; }};
  WorkerWorktrees worker_worktrees;
};

}  // namespace brask
