#include "daemon/connect_services.h"

#include "agent/permission/protected_files.h"
#include "agent/permission/written_rules.h"
#include "agent/subagents/subagents.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "changes/checkpoints/checkpoint_port.h"
#include "changes/review/change_recorder.h"
#include "changes/review/committed_edits.h"
#include "changes/worktrees/left_work.h"
#include "changes/worktrees/switched_branch.h"
#include "changes/worktrees/worktree_commands.h"
#include "chat/continuity/handoff.h"
#include "chat/events/event_bridge.h"
#include "chat/live/apply_settings.h"
#include "chat/live/subagent_host.h"
#include "chat/queues/queue_runner.h"
#include "chat/remote/remote_workspace.h"
#include "daemon/other_windows.h"
#include "extensions/agents/subagent_switches.h"
#include "extensions/mcp/mcp_tool.h"
#include "extensions/project_instructions.h"
#include "extensions/skills/skills_extension.h"
#include "memory/memory_extension.h"
#include "models/engine_settings.h"
#include "models/providers/search_settings.h"
#include "settings/config/installer_handoff.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/files/attachments.h"

namespace brask {

namespace {

// What the user has said of a session in a document about all of them.
template <class Document, class Members>
void forget_session(SavedDocument<Document>& saved, Members Document::*members,
                    const std::string& session) {
  if (!(saved.get().get()->*members).contains(session)) return;
  saved.change([&](Document& all) { (all.*members).erase(session); });
}

// The pictures that the user has pasted into a session go when that has been deleted. Its turns
// have them until then.
std::shared_ptr<void> take_pictures(Services& services, const std::string& session) {
  const std::filesystem::path directory = pictures_directory(services.roots);
  std::error_code error;
  std::vector<std::filesystem::path> pictures;
  if (std::filesystem::directory_iterator(directory, error) ==
      std::filesystem::directory_iterator()) {
    return nullptr;
  }
  attempt<Failure>("sessions", "Its pictures stay", [&] {
    for (const DialogTurnData& turn : services.turns.load_whole(session, {})) {
      const Json said = turn.user_message.metadata.value_or(Json());
      for (const Json& image : elements(said["images"])) {
        const auto url = first_text(image, {"data_url", "dataUrl"});
        const auto found = url ? find_picture(directory, *url, turn.timestamp) : std::nullopt;
        if (found) pictures.push_back(*found);
      }
    }
  });
  return std::shared_ptr<void>(nullptr, [&services, session, pictures](void*) {
    std::error_code ignored;
    if (!services.sessions.was_deleted(session)) return;
    for (const auto& picture : pictures) std::filesystem::remove(picture, ignored);
  });
}

SessionScope scope_of(const EngineSettings& config) {
  return {.workspace_id = config.place.workspace_id,
          .workspace_path = config.workdir.text,
          .remote_connection_id = config.place.connection_id};
}

// What conversations have of the other services.
void connect_conversations(Services& services) {
  services.errands.connect_questions([&](const std::string& session) -> std::optional<std::string> {
    for (const auto& asked : services.chats.questions().pending(session)) {
      for (const Json& it : elements(asked.questions)) {
        return std::string(it["question"].text().value_or(""));
      }
    }
    for (const auto& asked : services.chats.permissions().pending(session))
      return asked.description;
    return std::nullopt;
  });
  services.errands.connect_projects([&services](const std::string& directory) {
    return watch_project(services.workspaces, directory, std::ref(services.follow_project));
  });
  SessionParts& parts = services.session_parts;
  parts.settings.push_back([&](EngineSettings& config) {
    add_search_settings(services.config.config()->ai.web_search, *services.credentials.get(),
                        config);
    config.switched_off_tools = switched_off_tools(services.config.config()->ai.agent_profiles);
  });
  parts.extensions.push_back([&services] {
    SubagentHost host = subagent_host(services.config, services.models, services.chats.journals(),
                                      services.chats.helpers(), services.usage, services.events);
    host.instructions = project_instructions;
    return subagents(std::move(host));
  });
  parts.ports.push_back(
      [&](const EngineSettings& config, const EventBus& events, KernelPorts& ports) {
        std::shared_ptr<DaemonCheckpointPort> checkpoints;
        if (const auto directory = config.workdir.here()) {
          checkpoints = std::make_shared<DaemonCheckpointPort>(
              services.checkpoints, services.workspaces, config.place.workspace_id.value_or(""),
              *directory);
        }
        ports.checkpoints = checkpoints;
        ports.will_begin = [&queue = services.turn_queue](const std::string& turn) {
          return queue.will_start(turn);
        };
        ChangeRecording recording = recording_of(services, scope_of(config), events, checkpoints);
        // An assistant may give itself another identity.
        recording.heard = [&services, events](const std::filesystem::path& file) {
          attempt<Failure>("workspaces", "",
                           [&] { sync_identity_for_file_path(services.workspaces, file, events); });
        };
        ports.mutations = std::make_shared<ChangeRecorder>(std::move(recording));
      });
  parts.said_of_commit = [&](const EngineSettings& config, const std::string& session) {
    return said_of_edits_beside(services.reviews, scope_of(config), session, services.events);
  };
  parts.reach = [&ssh = services.ssh](const std::string& connection, const std::string& root,
                                      const std::filesystem::path& session) {
    return std::make_shared<RemoteWorkspacePort>(ssh, connection, root, session);
  };
  parts.find_project = [&services](const std::string& directory) {
    return follow_missing_project(services.workspaces, directory,
                                  std::ref(services.follow_project));
  };
  services.ssh.when_answered([&chats = services.chats](const std::string& connection) {
    chats.answers_again(connection);
  });
  parts.extensions.push_back(project_instructions);
  parts.extensions.push_back(left_work);
  parts.extensions.push_back(switched_branch);
  parts.extensions.push_back([&store = services.sessions] { return handoff_extension(store); });
  services.follow_project.add(services.memory);
  parts.extensions.push_back([&memory = services.memory] { return memory_extension(memory); });
  parts.extensions.push_back([&] { return skills_extension(services.config, services.places); });
  parts.extensions.push_back([&config = services.config] { return subagent_switches(config); });
  parts.extensions.push_back([&hub = services.mcp] { return mcp_tools(hub); });

  services.sessions.add_closer(std::bind_front(take_pictures, std::ref(services)));
  // The last, so that it comes first: nothing that waits starts when the turn before it ends.
  services.sessions.add_closer(std::bind_front(&TurnQueue::hold, &services.turn_queue));
  services.sessions.when_all_deleted(
      std::bind_front(&CheckpointStore::forget, &services.checkpoints));
  services.sessions.when_deleted([&](const std::string& session) {
    services.turn_queue.forget(session);
    services.reviews.forget(session);
    services.memory.forget_session(session);
    for (const std::string& project : services.worktrees.forget(session)) {
      announce_worktrees(services.events, project);
    }
    forget_session(services.goals, &SessionGoalsFile::goals, session);
    forget_session(services.memory_modes, &SessionMemoryModesFile::modes, session);
  });
}

}  // namespace

ChangeRecording recording_of(Services& services, const SessionScope& workspace, EventBus events,
                             const std::shared_ptr<DaemonCheckpointPort>& checkpoints) {
  ChangeRecording recording{.store = services.reviews,
                            .scope = services.reviews.scope_of(workspace),
                            .root = workspace.workspace_path.value(),
                            .events = std::move(events)};
  if (!checkpoints) return recording;
  recording.beside_tool = std::bind_front(&DaemonCheckpointPort::capture_beside_tool, checkpoints);
  recording.kept_until = std::bind_front(&DaemonCheckpointPort::kept_until, checkpoints);
  return recording;
}

void connect_services(Lifecycle& lifecycle, Services& services) {
  services.models.count_replies(
      [&](const EngineSettings& config, const ModelReply& reply, std::string_view request) {
        services.usage.record_soon(
            usage_record(ModelCallUsage::of(std::string(request), config, reply)), services.events);
      });
  services.workspaces.when_changed([&events = services.events](const auto& id, const char* reason) {
    events.emit("workspace-catalog-changed", {{"workspaceId", id}, {"reason", reason}});
  });
  services.follow_project.add(services.checkpoints);
  services.checkpoints.also_keeps = [&rules = services.rules](const std::filesystem::path& top) {
    return protected_files(rules.of("", top), top);
  };
  services.follow_project.add(services.reviews);
  services.follow_project.add(services.rollbacks);
  services.follow_project.add(services.worktrees);
  services.follow_project.add(services.turn_queue);
  services.follow_project.add(
      [&](const ProjectMove& move) { move.follow_in(services.project_permissions.path()); });
  connect_conversations(services);
  services.turns.add_liveness(
      [&queue = services.turn_queue](const auto&, const auto& turn) { return queue.holds(turn); });
  // No chat starts when the hooks can't be read, and none that is misspelt ever runs.
  services.config.add_reader([](const Json& document) -> std::vector<std::string> {
    try {
      check_hooks(ChosenSettings(document));
      return {};
    } catch (const Failure& failure) {
      return {failure.what()};
    }
  });
  services.config.add_reader(faults_in_rules);

  lifecycle.start.push_back(
      {"Data that were moved",
       [&] { follow_moved_data(services.workspaces, std::ref(services.follow_project)); }});
  lifecycle.start.push_back({"The installer's choices", [&] {
                               const auto directory = config_path(services.roots).parent_path();
                               take_installer_handoff(directory, services.config);
                             }});
  lifecycle.later.push_back(
      {"The catalogue of models", [&] { services.known_models.refresh_soon(services.events); }});
  lifecycle.later.push_back(
      {"Working trees of chats", [&] { services.worktrees.keep_all_apart(); }});
  lifecycle.later.push_back(
      {"Old checkpoints", [&] {
         services.checkpoints.start_upkeep(
             [&](const std::string& session) {
               return services.sessions.was_deleted(session) &&
                      !services.sessions.find_metadata(session);
             },
             std::bind_front(&ReviewStore::forget_deleted, &services.reviews));
       }});
  lifecycle.stop.push_back({"Old checkpoints", [&] { services.checkpoints.stop_upkeep(); }});
  lifecycle.start.push_back({"Unfinished rollbacks", [&] { services.rollbacks.recover(); }});

  lifecycle.stop.push_back(
      {"Files from and to other machines", [&] { services.remote_transfers.close(); }});
  lifecycle.stop.push_back({"The uploads", [&] { services.transfers.close(); }});
  lifecycle.stop.push_back({"The search servers", [&] { services.indexes.close(); }});
  lifecycle.stop.push_back({"The watched files", [&] { services.file_watch.close(); }});
  lifecycle.stop.push_back({"The terminals", [&] { services.terminals.close_all(); }});
  lifecycle.stop.push_back({"The usage of models", [&] { services.usage.finish(); }});
  lifecycle.stop.push_back({"The upkeep of memories", [&] { services.memory_upkeep.stop(); }});
  lifecycle.stop.push_back({"The MCP servers", [&] { services.mcp.close_all(services.events); }});
  lifecycle.stop.push_back({"The conversations", [&] { services.chats.close_all(); }});
  lifecycle.stop.push_back({"Answers beside them", [&] {
                              services.side_questions.cancel_all();
                              services.editor_texts.cancel_all();
                            }});
}

namespace {

// A machine that prompts wait for may come back while nobody else speaks with it.
void look_for_machines(Services& services) {
  constexpr Duration kFirst = std::chrono::seconds(5), kLongest = std::chrono::minutes(1);
  std::set<std::string> before;
  for (Duration rest = kFirst;; sleep_for(rest)) {
    std::set<std::string> missed;
    TaskGroup<> looks;
    try {
      for (const auto& [machine, session] : services.turn_queue.out_of_reach()) {
        if (services.ssh.is_refused(machine) || !missed.insert(machine).second) continue;
        looks.spawn([&services, machine] {
          try {
            services.ssh.connected(machine);
            services.chats.answers_again(machine);
          } catch (const Failure&) {
            // The log has it.
          }
        });
      }
    } catch (const std::exception& failure) {  // the next look may be luckier
      log_debug("chat", [&] { return std::string("Nobody knows what waits: ") + failure.what(); });
    }
    rest = missed.empty() || missed != before ? kFirst : std::min(2 * rest, kLongest);
    while (!looks.empty()) wait_for(looks.next());
    before = std::move(missed);
  }
}

}  // namespace

void run_waiting_prompts(Lifecycle& lifecycle, Services& services) {
  lifecycle.later.push_back({"The queue of prompts", [&] {
                               // All else works without them.
                               attempt<Failure>("chat", "", [&] {
                                 for (const auto& [machine, session] :
                                      services.turn_queue.out_of_reach()) {
                                   services.chats.wait_for_machine(machine, session);
                                 }
                               });
                               services.queue_runner = spawn([&] {
                                 const Task<> looking = spawn([&] { look_for_machines(services); });
                                 run_queue(services.turn_queue, services.chats.idle());
                               });
                             }});
  lifecycle.stop.push_back({"The queue of prompts", [&] { services.queue_runner = {}; }});
}

}  // namespace brask
