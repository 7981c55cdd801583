/*
 * Joins external agents to the daemon's chats. The free functions at the top adapt shared services
 * to what the sessions ask for: a place to work, rules, permissions, checkpoints and a record of
 * changes. The constructor binds them into the parts of the sessions and registers those with the
 * shared conversations, turns and store; connect adds the commands and the background care. Most
 * of these links are functions that hold this or the services, so both must live as long as they
 * can be called. Deleting a chat runs through close, which also clears what Corvale stored.
 */
#include "daemon/external_agents.h"

#include "base/async/fair_guarded.h"
#include "base/log/log.h"
#include "changes/checkpoints/checkpoint_port.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/change_recorder.h"
#include "changes/review/committed_edits.h"
#include "changes/review/remembered_folder.h"
#include "chat/continuity/handoff.h"
#include "chat/live/permission_modes.h"
#include "daemon/connect_services.h"
#include "external_agents/corvale/session_config.h"
#include "external_agents/external_conversation.h"
#include "external_agents/external_session_commands.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/workspace_agent.h"
#include "orchestration/agent_injection.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Where what an agent changes there is on record.
SessionScope review_of(const WorkPlace& place, const SessionScope& scope) {
  SessionScope review{.workspace_id = scope.workspace_id, .workspace_path = place.root.text};
  // Left unset for a place on this machine, so an empty connection never passes for the name of
  // one.
  if (!place.connection.empty()) review.remote_connection_id = place.connection;
  return review;
}

std::string said_of_commit(Services& services, const std::string& session,
                           const AgentPlace& place) {
  return said_of_edits_beside(services.reviews, review_of(place.at, place.scope), session,
                              services.events);
}

// Keeps what an agent changes. It writes by itself; on another machine only the files that it names
// can be looked at.
std::shared_ptr<FileMutationPort> changes(Services& services, const WorkPlace& place,
                                          const SessionScope& scope,
                                          const std::shared_ptr<CheckpointPort>& checkpoints) {
  const SessionScope review = review_of(place, scope);
  // Null when there are no checkpoints, as for a place on another machine, or when the port is of
  // another kind. Both tests below rely on that.
  const auto port = std::dynamic_pointer_cast<DaemonCheckpointPort>(checkpoints);
  ChangeRecording recording = recording_of(services, review, services.events, port);
  // With nothing kept by checkpoints yet, a remembered folder serves as the state to compare with.
  if (port && port->kept_until() == 0) {
    recording.beginning = std::make_shared<RememberedFolder>(recording.root);
  }
  // Shared, so that copies of the function below use one snapshot. The first call fetches it for
  // the turn it names, and later calls reuse it under the lock.
  const auto known = std::make_shared<FairGuarded<std::optional<CheckpointSnapshot>>>();
  recording.before_turn = [&checkpoints = services.checkpoints, known](
                              const TurnOfTool& tool,
                              const fs::path& file) -> std::optional<FileState> {
    const auto then = known->lock();
    if (!*then) {
      // Storing an empty snapshot first means that a call that throws still leaves a value behind,
      // and the next file doesn't ask again.
      then->emplace();  // asked once, also when that fails
      *then =
          checkpoints.at_turn(tool.session_id, tool.turn_id, TurnCheckpointBoundary::before_turn)
              .value_or(CheckpointSnapshot());
    }
    std::error_code error;
    // If the path can't be resolved it becomes empty, and the snapshot is asked for that; no
    // exception arises.
    auto state = file_in_snapshot(**then, fs::weakly_canonical(file, error));
    // Puts the change more than one tick before the moment up to which the snapshot is whole. With
    // 5000 for that moment and a tick of 10 it would be 4989.
    if (state) state->changed_at_ms = (*then)->whole_until() - kClockTick - 1;  // at the latest
    return state;
  };
  return std::make_shared<ChangeRecorder>(std::move(recording));
}

// Removes what Corvale has kept of chats that are gone: all sessions that it ever had for them.
void erase_sessions(const fs::path& sessions, const auto& is_gone) try {
  for (const StoredSession& session : stored_sessions(sessions)) {
    if (is_gone(session)) delete_stored_session(session.directory);
  }
} catch (const std::system_error& error) {  // the next start goes on with it
  log_warning("corvale", error.what());
}

WorkPlace place(Services& services, const SessionScope& scope,
                const std::optional<SessionMetadata>& session, const fs::path& scratch) {
  return work_place(services.workspaces, services.file_routing, scope, session, scratch);
}

AgentRules rules(Services& services, const std::string& session, const AgentPlace& place) {
  return {services.rules.of("", place.at, session), services.chats.workspace_at(place.at, session)};
}

void restore_permissions(Services& services, const std::string& session,
                         const SessionScope& scope) {
  // The fault comes back as a value. Throwing it keeps the caller from going on with permissions
  // that were not restored.
  if (const auto fault = services.chats.permission_modes().restore(session, scope)) {
    throw Failure(*fault);
  }
}

SessionScope find_project(Services& services, const std::string& session,
                          const SessionScope& scope) {
  return services.chats.find_project(session, scope);
}

std::shared_ptr<CheckpointPort> checkpoints(Services& services, const WorkPlace& place,
                                            const SessionScope& scope) {
  // A root on another machine has no directory here. The null port then tells changes that there
  // is no checkpoint to start from.
  const auto directory = place.root.here();
  if (!directory) return nullptr;
  return std::make_shared<DaemonCheckpointPort>(services.checkpoints, services.workspaces,
                                                scope.workspace_id.value_or(""), *directory);
}

}  // namespace

// The functions given to the launcher and the shared services reach the members through this when
// they are called. No agent may therefore be launched before the constructor is through, and the
// object must not move afterwards.
ExternalAgentServices::ExternalAgentServices(Services& all)
    : services(all),
      clients(all.config),
      corvale{.models = all.models,
              .settings = all.config,
              .rules = all.rules,
              .memory = all.memory,
              .sessions = all.roots.user_data_dir / "corvale" / "sessions"},
      agy_accounts(all.roots.user_data_dir / "antigravity_accounts"),
      launcher(
          clients, corvale, all.ssh,
          [this](const AgentLaunch& launch, const AcpClientConfig& client, Command& command) {
            // The environment for our tools goes in first, so the logins get a command that
            // already has it. The launcher receives only what the logins return.
            tell_of_tools(launch, client, command);
            return logins.use(launch, client, command);
          },
          [this](const std::string& session) { return sessions.may_only_read(session); }),
      sessions(parts_of_chats()),
      models(clients, sessions, all.models, logins,
             all.roots.user_data_dir / "acp_model_catalog_cache.json"),
      requirements(all.roots.user_data_dir / "ssh_acp_capabilities.json") {
  all.conversations.add(external_conversations(sessions, all.sessions));
  // A turn counts as alive only while it is the active one of its session; an earlier turn of the
  // same session does not.
  all.turns.add_liveness([this](const std::string& session, const std::string& turn) {
    return sessions.active_turn(session) == turn;
  });
  // The store gets back a handle from close and decides by letting go of it when the cleaning up
  // happens.
  all.sessions.add_closer([this](const std::string& chat) { return close(chat); });
}

// Called while sessions is being constructed, so nothing here may use sessions directly. The
// functions may mention it, since they run later. The same holds for setup_of_agents.
ExternalParts ExternalAgentServices::parts_of_chats() {
  // The functions above, with the services as their first argument.
  const auto of_services = [&all = services](auto function) {
    // Turns place(services, scope, session, scratch) into a function of scope, session and
    // scratch. The services are held by reference, the function by value.
    return [&all, function](const auto&... arguments) { return function(all, arguments...); };
  };
  return {.store = services.sessions,
          .turns = services.turns,
          .journals = services.chats.journals(),
          .idle = services.chats.idle(),
          .permissions = services.chats.permissions(),
          .questions = services.chats.questions(),
          .usage = services.usage,
          .events = services.events,
          .place = of_services(place),
          .agents = setup_of_agents(),
          .rules = of_services(rules),
          .usual_permission =
              [this](const std::string& client) {
                const auto config = clients.find(client);
                // A client that is no longer configured falls back to asking, the choice that
                // grants nothing by itself.
                return config ? config->permission_mode : AcpClientPermissionMode::ask;
              },
          .restore_permissions = of_services(restore_permissions),
          .find_project = of_services(find_project),
          .changes = of_services(changes),
          .checkpoints = of_services(checkpoints),
          .said_of_commit = of_services(said_of_commit),
          .context = {[this](const SessionMetadata& session, const AgentPlace& place,
                             const AgentPrompt& prompt) {
                        return session_context(
                            services.workspaces, services.memory, session, place, prompt, duties,
                            services.models.hearers_in_chat(own_model_of(session)));
                      },
                      [this](const SessionMetadata& session, const AgentPlace& place, const auto&) {
                        return handoff_for(services.sessions, session.session_id, place.scope);
                      }}};
}

// Everything here is looked up at the time of the call, so a changed client configuration counts
// from the next call on. An unknown client has no default model.
AgentSetup ExternalAgentServices::setup_of_agents() {
  return {.launch = [this](const AgentLaunch& launch) { return launcher.start(launch); },
          .greet =
              [this](const AgentLaunch& launch, const acp::InitializeResponse& answer) {
                return launcher.greet(launch, answer);
              },
          .default_model = [this](const std::string& client) -> std::optional<std::string> {
            const auto config = clients.find(client);
            return config ? config->default_model : std::nullopt;
          },
          .workspace_wishes =
              [this](const SessionScope& scope) {
                return workspace_wishes(services.workspaces, scope);
              },
          .account = [this](const AgentLaunch& launch) { return logins.account(launch); },
          .is_elsewhere =
              [this](const AgentLaunch& launch, const std::string& remote_id,
                     const std::string& account) {
                return logins.is_elsewhere(launch, remote_id, account);
              },
          .keep_models =
              [this](const std::string& client, const std::optional<std::string>& account,
                     const std::vector<AcpSessionModelOption>& offered) {
                models.keep(client, account, offered);
              },
          .mcp_servers = [this](const AgentLaunch& launch) { return mcp_servers(launch); }};
}

std::vector<acp::McpServer> ExternalAgentServices::mcp_servers(const AgentLaunch& launch) const {
  const auto ours = tool_server(launch);
  // Without a tool server for this launch the agent gets an empty list, and not an entry that it
  // couldn't reach.
  if (!ours) return {};
  return {{.name = "brask-orchestration",
           .type = "http",
           .url = ours->url,
           .headers = {{"Authorization", "Bearer " + ours->token}}}};
}

// Ends what agents do in a chat that is about to be deleted. What Corvale has kept of it goes when
// that has happened.
std::shared_ptr<void> ExternalAgentServices::close(const std::string& chat) {
  // The agents' work is ended first, and the record is read now because it may be gone once the
  // chat is deleted. A chat known to belong to another client needs no more than this. Without a
  // record it might be Corvale's, so the search goes on.
  auto closed = sessions.close(chat);
  const auto record = services.sessions.find_metadata(chat);
  if (record && AgentFields(*record).client_id() != "corvale") return closed;
  // Old sessions don't say whose they are. The record names the last.
  const auto last = record ? AgentFields(*record).binding().session_id : std::nullopt;
  // The pointer is null on purpose: a shared_ptr runs its deleter all the same when the last owner
  // lets go. The deleter also holds closed, so the sessions' own handle is released only after the
  // files are erased.
  return {nullptr, [this, chat, last, closed](void*) {
            // The handle is also dropped when the deletion didn't go through. Then the chat lives
            // on and keeps its sessions.
            if (!services.sessions.was_deleted(chat)) return;
            erase_sessions(corvale.sessions, [&](const StoredSession& it) {
              // A session that names its chat is judged by that alone. One that doesn't goes only
              // if its directory bears the recorded id: with "s7" as the last, the directory "s7"
              // goes and "s6" stays. With no recorded id none of the unnamed ones match.
              return it.chat ? it.chat == chat : it.directory.filename() == last;
            });
          }};
}

// Some agents start programs of their own, which find our tools by their environment.
void ExternalAgentServices::tell_of_tools(const AgentLaunch& launch, const AcpClientConfig& client,
                                          Command& command) const {
  const AgentHarness* harness = harness_of_client(launch.client_id, client.command);
  // A client without a known harness is not asked about further, as there would be no telling
  // which variables it reads.
  const auto ours = harness ? tool_server(launch) : std::nullopt;
  if (!ours) return;
  for (const auto& [name, value] :
       injected_environment(*harness, launch.place.root.text, *ours, true)) {
    // Replaces a value of the same name that the command has already.
    command.environment[name] = value;
  }
}

void ExternalAgentServices::connect(Router& router, Lifecycle& lifecycle) {
  add_external_session_commands(router, sessions, services.sessions, services.errands);
  let_agents_take_new_sessions(router, sessions, services.workspaces);
  add_account_commands(
      router, {clients, agy_accounts, agy_sign_in, agy_usage, sessions, services.workspaces});
  add_client_commands(router, {clients, sessions, models, requirements, services.ssh});
  lifecycle.later.push_back({"The external agents", [this] {
                               // The care runs in a task of its own, so this step doesn't hold up
                               // the ones after it.
                               caretaker = spawn([this] {
                                 agy_accounts.remove_unfinished();
                                 // A crash may have come between a chat's deletion and this.
                                 erase_sessions(corvale.sessions, [&](const StoredSession& it) {
                                   // A session without a chat is left alone, since nothing shows
                                   // that its chat is gone. The chat must be marked as deleted and
                                   // also have no record, so one that exists under that id keeps
                                   // its sessions.
                                   const std::string chat = it.chat.value_or("");
                                   return !chat.empty() && services.sessions.was_deleted(chat) &&
                                          !services.sessions.find_metadata(chat);
                                 });
                                 sessions.tend_agents();
                               });
                             }});
  lifecycle.stop.push_back({"The external agents", [this] {
                              // The caretaker goes first, because its task works on the sessions
                              // that are ended next.
                              caretaker = {};
                              sessions.end();
                            }});
}

}  // namespace brask
