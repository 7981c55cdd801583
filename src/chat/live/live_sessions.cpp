#include "chat/live/live_sessions.h"

#include <algorithm>

#include "agent/workspace/local_workspace.h"
#include "base/crypto/random.h"
#include "base/files/private_directory.h"
#include "base/json/first_member.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "chat/live/apply_settings.h"
#include "chat/live/binding_rules.h"
#include "chat/live/compaction_settings.h"
#include "chat/live/import_stored_turns.h"
#include "chat/live/live_session.h"
#include "chat/live/permission_modes.h"
#include "chat/live/session_mode.h"
#include "chat/live/session_model.h"
#include "chat/live/session_parts.h"
#include "chat/requests/session_permissions.h"
#include "chat/requests/session_questions.h"
#include "models/engine_settings.h"
#include "sessions/place/work_place.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"
#include "sessions/store/turn_files.h"
#include "settings/config/config_store.h"
#include "settings/config/global_config.h"

namespace brask {

namespace {

constexpr std::size_t kMostIdle = 32;

// What a request wants a session of its own to do without asking. "auto" means what it means in the
// settings: nobody is told that it gets more. Who sets the mode of a session reads what he has got.
struct SessionPolicy {
  std::optional<BashPermissionPolicy> shell;
  std::optional<DaemonPermissionMode> mode;

  explicit SessionPolicy(const std::optional<std::string>& word) {
    if (!word) return;
    const std::string known = equal_ignoring_case(trim(*word), "auto") ? "smart" : *word;
    shell = parse_permission_policy(known);
    mode = parse_permission_mode(known);
  }
};

bool is_missing(const WorkingDirectory& directory) {
  const auto here = directory.here();
  std::error_code error;
  return here && !std::filesystem::is_directory(*here, error);
}

}  // namespace

struct LiveSessions::Setup {
  AgentMode mode;
  EngineSettings config;
  std::optional<SessionMetadata> metadata;
  AssistantContext assistant;
  std::shared_ptr<WorkspacePort> workspace;
  std::string connection;    // to where that is
  bool has_chosen_place;     // which counts more than where the session was opened
  std::string turn_id = {};  // that is about to begin
};

// As long as it exists the turn can be cancelled, though no session knows it yet.
class LiveSessions::Arriving {
 public:
  Arriving(Guarded<std::list<Arrival>>& all, const std::string& session, const std::string& turn)
      : all_(all) {
    const auto now = all_.lock();
    place_ = now->insert(now->end(), {session, turn});
  }
  ~Arriving() { all_.lock()->erase(place_); }
  bool is_cancelled() const {
    const auto all = all_.lock();
    return place_->is_cancelled;
  }

 private:
  Guarded<std::list<Arrival>>& all_;
  std::list<Arrival>::iterator place_;
};

LiveSessions::LiveSessions(ConfigStore& config, SessionStore& store,
                           const DaemonModelCatalog& models, TokenUsage& usage,
                           const FileRouting& files, const SessionParts& parts)
    : config_(config),
      store_(store),
      models_(std::make_unique<SessionModels>(store, models)),
      modes_(std::make_unique<SessionModes>(store)),
      usage_(usage),
      files_(files),
      parts_(parts),
      permissions_(std::make_shared<DaemonPermissionBroker>(store.engine_sessions().parent_path() /
                                                            "chat_ai" / "permission_names.db")),
      permission_modes_(std::make_unique<PermissionModes>(store, *permissions_)),
      questions_(std::make_shared<UserQuestions>(store.engine_sessions().parent_path() / "chat_ai" /
                                                 "question_names.db")),
      histories_(store.engine_sessions()) {
  store_.add_turn_liveness([this](const std::string& session_id, const std::string& turn_id) {
    return owns_turn(session_id, turn_id);
  });
  store_.add_closer([this](const std::string& session_id) {
    return std::make_shared<Closed>(forget(session_id));
  });
}

LiveSessions::~LiveSessions() { close_all(); }

std::shared_ptr<LiveSession> LiveSessions::find(const std::string& session_id) const {
  const auto sessions = sessions_.lock();
  const auto found = sessions->find(session_id);
  return found == sessions->end() ? nullptr : found->second.session;
}

// Throws Failure when it isn't.
std::shared_ptr<LiveSession> LiveSessions::find_open(const std::string& session_id) const {
  auto session = find(session_id);
  if (!session) throw Failure("kernel session `" + session_id + "` is not open");
  return session;
}

KernelSessionSummary LiveSessions::open_session(const OpenSessionRequest& request,
                                                const EventBus& events) {
  Setup ready = setup(request, events);
  KernelSessionSummary summary;
  {
    const auto alone = opening_.lock(request.session_id);
    const Entry entry = ensure_open(request, ready, events);
    keep_place(entry, request, ready);
    entry.session->while_idle([&](KernelSession& kernel) {
      kernel.set_config(std::move(ready.config));
      kernel.set_mode(std::move(ready.mode));
    });
    summary = entry.session->summary();
  }
  close_idle(request.session_id);
  return summary;
}

// An open session stays where it is, with all that has been said of it.
void LiveSessions::keep_place(const Entry& entry, const OpenSessionRequest& request, Setup& setup) {
  setup.config.workdir = entry.workdir;
  if (entry.permission_policy) setup.config.permission_policy = *entry.permission_policy;
  (request.names_place() ? setup.assistant : entry.assistant).apply_to(setup.config);
}

std::string LiveSessions::start_turn(const OpenSessionRequest& request, NewTurn turn,
                                     const EventBus& events) {
  std::string id(trim(turn.id));
  if (id.empty()) {
    id = "turn_" + new_uuid();
    std::erase(id, '-');
  }
  // Another window may still show it.
  if (store_.was_deleted(request.session_id) &&
      !store_.find_metadata(request.session_id, request.scope)) {
    throw Failure("Session not found: '" + request.session_id + "'");
  }
  const Arriving arriving(arriving_, request.session_id, id);
  Setup ready = setup(request, events);
  require_model(ready.config);
  {
    const auto alone = opening_.lock(request.session_id);
    ready.turn_id = id;
    const Entry entry = ensure_open(request, ready, events);
    keep_place(entry, request, ready);
    // A chat that nobody has made is found all the same, also when its first turn never ends.
    if (!ready.metadata && !is_internal_session_id(request.session_id)) {
      store_.create_session(
          request.scope, {.session_id = request.session_id, .agent_type = ready.mode.id}, events);
    }
    if (turn.permission) permissions_->give_turn_mode(request.session_id, id, *turn.permission);
    if (turn.is_alone) permissions_->leave_alone(request.session_id, id);
    const auto end = [permissions = permissions_, session = request.session_id, id](void*) {
      permissions->end_turn(session, id);
    };
    const bool is_free =
        KernelSession::try_lock(store_.engine_sessions() / request.session_id).has_value();
    entry.session->submit({.input = {std::move(turn.input.text), std::move(turn.input.images), id},
                           .metadata = std::move(turn.metadata),
                           .mode = std::move(ready.mode),
                           .config = std::move(ready.config),
                           .result = std::move(turn.result),
                           .belongings = std::shared_ptr<void>(nullptr, end),
                           .is_behind_others = !is_free});
    if (arriving.is_cancelled()) entry.session->cancel_turn(id);
  }
  close_idle(request.session_id);
  return id;
}

LiveSessions::Compaction LiveSessions::compact(const OpenSessionRequest& request,
                                               const std::string& turn_id, const EventBus& events) {
  const std::string& id = request.session_id;
  const auto metadata = store_.find_metadata(id, request.scope);
  if (is_external_session(id, metadata)) {
    throw Failure("Native compaction is not supported for an external ACP session");
  }
  Compaction compaction{is_blank(turn_id) ? "compact_" + new_hex_id() : turn_id};
  auto ready = find(id) ? std::nullopt : std::optional(setup(request, events));
  {
    const auto alone = opening_.lock(id);
    auto session = find(id);
    if (session) {
      // The user may have chosen or mended one since the last turn.
      use(*session, models_->for_turn(id, metadata, {}, events));
    } else {
      if (!ready) ready = setup(request, events);  // it has just been closed
      session = ensure_open(request, *ready, events).session;
    }
    compaction.already_applied = !session->compact(
        compaction.turn_id, compaction_settings(config_.config()->chosen.compaction, metadata,
                                                store_.session_config(id, request.scope)));
  }
  close_idle(id);
  return compaction;
}

// With the session's own lock held.
LiveSessions::Entry LiveSessions::ensure_open(const OpenSessionRequest& request, const Setup& setup,
                                              const EventBus& events) {
  // Another process may have deleted it meanwhile.
  if (!std::filesystem::exists(store_.engine_sessions() / request.session_id / "session.jsonl")) {
    end(request.session_id);
  }
  if (permission_modes_->restore(request.session_id, request.scope)) {
    permissions_->set_session_mode(request.session_id, DaemonPermissionMode::ask);
  }
  // An open session stays where it is, as long as that exists and the user hasn't moved it.
  if (const auto session = find(request.session_id)) {
    const WorkingDirectory place = place_of(request.session_id, request.scope);
    if (setup.has_chosen_place && place.text != setup.config.workdir.text) {
      if (!helpers_.has(request.session_id) && session->while_idle([](KernelSession&) {})) {
        end(request.session_id);
      } else if (!setup.turn_id.empty()) {
        throw Failure("This chat has moved to " + setup.config.workdir.text +
                      ". Ask again when what it still does in " + place.text + " has ended");
      }
    } else if (session->is_idle() && is_missing(place)) {
      end(request.session_id);
    }
  }
  {
    const auto sessions = sessions_.lock();
    if (const auto found = sessions->find(request.session_id); found != sessions->end()) {
      // What is meant for another machine can't go there.
      if (!setup.connection.empty() && setup.connection != found->second.connection) {
        refuse_remote();
      }
      found->second.used = ++uses_;
      return found->second;
    }
  }
  // An agent would make the directory, and work there.
  if (!setup.turn_id.empty() && is_missing(setup.config.workdir)) {
    throw Failure("There is no directory " + setup.config.workdir.text);
  }
  Entry entry{open(request, setup, events),
              request.scope,
              setup.config.workdir,
              setup.connection,
              SessionPolicy(request.permission_policy).shell,
              setup.assistant,
              ++uses_};
  sessions_.lock()->emplace(request.session_id, entry);
  return entry;
}

// Where nothing is written down of a session, an open one knows where it belongs. Who names only an
// assistant means his home.
SessionScope LiveSessions::scope_of(const OpenSessionRequest& request,
                                    const std::optional<SessionMetadata>& metadata) const {
  SessionScope scope = request.scope;
  if (scope.names_workspace() || (metadata && (metadata->workspace_id || metadata->workspace_path)))
    return scope;
  if (!metadata) {
    const auto sessions = sessions_.lock();
    const auto found = sessions->find(request.session_id);
    if (found != sessions->end()) return found->second.scope;
  }
  if (const auto& name = request.assistant.id) {
    const auto home = store_.workspaces().find_assistant_workspace(*name);
    if (home) scope.workspace_id = home->id;
  }
  return scope;
}

LiveSessions::Setup LiveSessions::setup(const OpenSessionRequest& request, const EventBus& events) {
  auto metadata = store_.find_metadata(request.session_id, request.scope);
  const SessionScope scope = scope_of(request, metadata);
  const WorkPlace place =
      work_place(store_.workspaces(), files_, scope, metadata, scratch_of(request.session_id));
  // Refuses a session of another workspace: its agent would change files that nobody meant.
  store_.find_native(request.session_id, request.scope);
  EngineSettings config = EngineSettings::fresh();
  // The catalogue knows the key. What the environment has for one service must not reach
  // another.
  config.api_key_env.reset();
  models_
      ->for_turn(request.session_id, metadata,
                 {request.model, request.reasoning_preset, request.service_tier,
                  request.is_passing && metadata, request.takes_stored_model},
                 events)
      .apply_to(config);
  const auto settings = config_.config();
  apply_settings(settings->chosen, config);
  config.compaction = compaction_settings(settings->chosen.compaction, metadata,
                                          store_.session_config(request.session_id, request.scope));
  if (place.root.here() == scratch_of(request.session_id)) {
    std::filesystem::create_directories(*place.root.here());
  }
  auto workspace = workspace_at(place, request.session_id);
  config.workdir = workspace->root();
  if (!place.connection.empty()) config.place.connection_id = place.connection;
  const bool is_told = scope.names_workspace() || !metadata;
  const auto& workspace_id = is_told ? scope.workspace_id : metadata->workspace_id;
  config.place.workspace_id = workspace_id;
  // Who names a directory alone means the project that has it.
  if (!workspace_id && place.project.is_listed) config.place.workspace_id = place.project.id;
  auto assistant = assistant_context(store_.workspaces(), request.assistant, place);
  for (const auto& add : parts_.settings) add(config);
  AgentMode mode = modes_->for_turn(request.session_id, request.scope, metadata,
                                    {request.agent_type, request.is_passing && metadata}, config);
  return {std::move(mode),      std::move(config), std::move(metadata), std::move(assistant),
          std::move(workspace), place.connection,  place.is_chosen};
}

std::shared_ptr<WorkspacePort> LiveSessions::workspace_at(const WorkPlace& place,
                                                          const std::string& session_id) {
  if (const auto here = place.root.here()) return std::make_shared<LocalWorkspacePort>(*here);
  if (!parts_.reach) refuse_remote();
  try {
    return parts_.reach(place.connection, place.root.text, store_.engine_sessions() / session_id);
  } catch (const Failure& failure) {
    wait_for_machine(place.connection, session_id);
    log_warning("chat", failure.what());
    throw MachineUnreachable(failure.what());
  }
}

void LiveSessions::answers_again(const std::string& connection) {
  std::vector<std::string> sessions;
  {
    const auto all = unreached_.lock();
    std::erase_if(*all, [&](const auto& missed) {
      if (missed.first == connection) sessions.push_back(missed.second);
      return missed.first == connection;
    });
  }
  for (std::string& session : sessions) idle_.send(std::move(session));
}

// A chat of another version, or a copy of one, has turns but no history of the engine.
void LiveSessions::import_history(const OpenSessionRequest& request, const Setup& setup) {
  const auto directory = store_.engine_sessions() / request.session_id;
  if (has_history(directory)) return;
  SessionMetadata chat = setup.metadata.value_or(SessionMetadata());
  std::vector<DialogTurnData> turns;
  if (request.legacy_directory) {
    std::filesystem::path older = *request.legacy_directory;
    if (!older.has_filename()) older = older.parent_path();
    chat = {.session_id = older.filename()};
    turns = read_all_session_turns(older.parent_path(), chat.session_id);
  } else if (setup.metadata) {
    turns = store_.load_whole_turns(request.session_id, request.scope);
  }
  // The application may have stored the one that is about to begin.
  std::erase_if(turns, [&](const auto& turn) { return turn.turn_id == setup.turn_id; });
  import_stored_turns(directory, chat, turns,
                      {.workspace_hint = setup.config.workdir.text, .preset_id = setup.mode.id},
                      setup.config.provider);
}

// With the session's own lock held.
std::shared_ptr<LiveSession> LiveSessions::open(const OpenSessionRequest& request,
                                                const Setup& setup, const EventBus& events) {
  const std::string& id = request.session_id;
  if (const auto mode = SessionPolicy(request.permission_policy).mode) {
    // What is forbidden stays so after a restart.
    if (mode == DaemonPermissionMode::read_only) {
      permission_modes_->set(id, request.scope, mode);
    } else {
      permissions_->set_session_mode(id, mode);
    }
  }
  const auto bridge = std::make_shared<DaemonEventBridge>(
      id, events, journals_.get_or_create(id), usage_,
      [&store = store_, scope = request.scope, events, id](
          const std::string& turn, std::uint64_t index, std::uint64_t ended_at_ms) {
        store.complete_native_turn(scope, id, turn, index, ended_at_ms, events);
      });
  make_private_directory(store_.engine_sessions());
  const auto directory = store_.engine_sessions() / id;
  std::filesystem::create_directories(directory);
  import_history(request, setup);
  KernelPorts ports{
      .workspace = setup.workspace,
      .permissions = std::make_shared<DaemonPermissionPort>(
          permissions_, id, setup.config.place.workspace_id.value_or(""), setup.workspace,
          [this, projects = ruling_projects(store_.workspaces(), setup.config.place.workspace_id,
                                            setup.metadata, setup.config.workdir)](
              std::string_view agent) { return binding_rules(config_, parts_, projects, agent); },
          events,
          [bridge] {
            return DaemonPermissionPort::Moment{bridge->active_turn(), bridge->active_round()};
          }),
      .events = bridge,
      .user_input = std::make_shared<DaemonUserInputPort>(questions_, id, events,
                                                          [permissions = permissions_, id, bridge] {
                                                            return permissions->is_alone(
                                                                id, bridge->active_turn());
                                                          }),
      .tool_seconds = [this] { return config_.config()->ai.tool_execution_timeout_secs; }};
  for (const auto& complete : parts_.ports) complete(setup.config, events, ports);
  auto extensions = setup.assistant.persona(setup.config.workdir, request.is_passing);
  for (const auto& make : parts_.extensions) extensions.push_back(make());
  EngineSettings config = setup.config;
  setup.assistant.apply_to(config);
  return std::make_shared<LiveSession>(
      std::make_unique<KernelSession>(directory, id, setup.mode, std::move(config),
                                      std::move(ports), extensions),
      bridge, [this, id] { idle_.send(id); });
}

// Where a session works that has no workspace. None of our own files lie there.
std::filesystem::path LiveSessions::scratch_of(const std::string& session_id) const {
  return store_.engine_sessions() / session_id / "files";
}

// Where the session works, or would.
WorkingDirectory LiveSessions::place_of(const std::string& session_id, const SessionScope& scope) {
  {
    const auto sessions = sessions_.lock();
    const auto found = sessions->find(session_id);
    if (found != sessions->end()) return found->second.workdir;
  }
  try {
    return work_place(store_.workspaces(), files_, scope, store_.find_metadata(session_id, scope),
                      scratch_of(session_id))
        .root;
  } catch (const Failure&) {  // on another machine that nobody knows how to reach
    return {"", true};
  }
}

void LiveSessions::choose_mode(const std::string& session_id, const SessionScope& scope,
                               const std::string& mode) {
  modes_->choose(session_id, scope, mode, place_of(session_id, scope));
  if (find(session_id)) switch_mode(session_id, mode);
}

KernelSessionSummary LiveSessions::switch_mode(const std::string& session_id,
                                               const std::string& mode) {
  const auto alone = opening_.lock(session_id);
  const auto session = find_open(session_id);
  modes_->choose(session_id, {}, mode, place_of(session_id, {}));
  session->while_idle(
      [&](KernelSession& kernel) { kernel.set_mode(agent_mode(mode, kernel.config())); });
  KernelSessionSummary summary = session->summary();
  summary.preset_id = mode;
  return summary;
}

// Another turn that runs or waits keeps the model that it was given.
KernelSessionSummary LiveSessions::use(LiveSession& session, const EngineModel& model) {
  session.while_idle([&](KernelSession& kernel) {
    EngineSettings config = kernel.config();
    model.apply_to(config);
    kernel.set_config(std::move(config));
  });
  KernelSessionSummary summary = session.summary();
  if (model.model) {
    summary.model = model.model->model;
    summary.provider = model.model->provider;
  }
  return summary;
}

ModelSelected LiveSessions::choose_model(const ModelWish& wish, const EventBus& events) {
  ModelSelected selected = models_->choose(wish, events);
  if (const auto session = find(wish.session_id)) use(*session, selected.engine);
  return selected;
}

KernelSessionSummary LiveSessions::switch_model(const std::string& session_id,
                                                const std::string& model, const EventBus& events) {
  const auto session = find_open(session_id);
  return use(*session, models_->switch_to(session_id, model, events));
}

KernelSessionSummary LiveSessions::switch_branch(const std::string& session_id,
                                                 const std::string& entry_id,
                                                 const std::string& summary,
                                                 const EventBus& events) {
  if (!find(session_id)) {
    const auto stored = histories_.active_branch(session_id);
    OpenSessionRequest request{.session_id = session_id};
    // Its record knows best where it belongs, and how the user wants it to work.
    const auto metadata = store_.find_metadata(session_id);
    models_->propose(session_id, metadata, stored.model);
    if (!metadata) {
      request.scope.workspace_path = stored.workspace;
      modes_->propose(session_id, stored.preset_id);
    }
    open_session(request, events);
  }
  const auto alone = opening_.lock(session_id);
  const auto session = find_open(session_id);
  const bool switched =
      session->while_idle([&](KernelSession& kernel) { kernel.switch_branch(entry_id, summary); });
  if (!switched) throw Failure("Cannot switch branch while session is busy");
  return session->summary();
}

std::vector<KernelSessionSummary> LiveSessions::list_sessions() {
  auto all = histories_.list();
  for (KernelSessionSummary& summary : all) {
    if (const auto session = find(summary.session_id)) summary = session->summary();
  }
  std::ranges::sort(all, {}, &KernelSessionSummary::session_id);
  return all;
}

DialogCancelStatus LiveSessions::cancel_turn(const std::string& session_id,
                                             const std::string& turn_id) {
  const bool arrives = cancel_arriving(session_id, turn_id).has_value();
  const auto session = find(session_id);
  if (arrives || helpers_.cancel(session_id, turn_id)) {
    if (session) session->cancel_turn(turn_id);
    return DialogCancelStatus::cancelled;
  }
  return session ? session->cancel_turn(turn_id) : DialogCancelStatus::already_settled;
}

std::optional<std::string> LiveSessions::cancel_arriving(const std::string& session_id,
                                                         const std::string& turn_id) {
  std::optional<std::string> first;
  for (const auto all = arriving_.lock(); Arrival & it : *all) {
    if (it.session_id != session_id || (!turn_id.empty() && it.turn_id != turn_id)) continue;
    it.is_cancelled = true;
    if (!first) first = it.turn_id;
  }
  return first;
}

std::optional<std::string> LiveSessions::cancel_session(const std::string& session_id) {
  const auto arriving = cancel_arriving(session_id);
  const auto session = find(session_id);
  auto active = session ? session->active_turn() : std::nullopt;
  if (!active) active = arriving;
  if (session) session->cancel();
  if (const auto helper = helpers_.cancel(session_id); !active) active = helper;
  permissions_->clear_turn_modes(session_id);
  permissions_->cancel_session(session_id, "cancelled by user");
  cancel_questions(*questions_, session_id);
  return active;
}

std::string LiveSessions::steer(const std::string& session_id, UserInput input,
                                const EventBus& events) {
  return say(session_id, std::move(input), false, events);
}

std::string LiveSessions::say(const std::string& session_id, UserInput input, bool is_follow_up,
                              const EventBus& events) {
  using When = LiveSession::When;
  const auto taken =
      find_open(session_id)->say(input, is_follow_up ? When::after_turn : When::in_running_turn);
  if (taken) return *taken;
  const std::string text = input.text;
  return start_turn(
      {.session_id = session_id},
      {.id = new_hex_id(), .input = std::move(input), .metadata = {.user_input = text}}, events);
}

std::optional<std::string> LiveSessions::try_steer(const std::string& session_id, UserInput input) {
  const auto session = find(session_id);
  if (!session) return std::nullopt;
  return session->say(std::move(input), LiveSession::When::in_running_turn);
}

std::string LiveSessions::queue_follow_up(const std::string& session_id, UserInput input,
                                          const EventBus& events) {
  return say(session_id, std::move(input), true, events);
}

bool LiveSessions::is_open(const std::string& session_id) const {
  return find(session_id) != nullptr;
}

void LiveSessions::require_machine(const std::string& session_id, const Json& request) const {
  if (!names_other_machine(request)) return;
  const auto wanted = first_text(request, {"remoteConnectionId", "remote_connection_id"});
  const auto sessions = sessions_.lock();
  const auto found = sessions->find(session_id);
  if (!wanted || found == sessions->end() || found->second.connection != *wanted) refuse_remote();
}

void LiveSessions::require_machine(const std::string& session_id, const SessionScope& scope) const {
  if (!leads_elsewhere(scope)) return;
  const auto sessions = sessions_.lock();
  const auto found = sessions->find(session_id);
  if (found == sessions->end()) return;  // it can't hear it anyway
  const std::string& connection = found->second.connection;
  const std::string wanted(trim(scope.remote_connection_id.value_or("")));
  if (connection.empty() || (!wanted.empty() && wanted != connection)) refuse_remote();
}

std::optional<std::string> LiveSessions::active_turn(const std::string& session_id) const {
  const auto session = find(session_id);
  return session ? session->active_turn() : std::nullopt;
}

bool LiveSessions::owns_turn(const std::string& session_id, const std::string& turn_id) const {
  const auto session = find(session_id);
  return session && session->owns_turn(turn_id);
}

bool LiveSessions::is_waiting(const std::string& session_id, const std::string& id) const {
  const auto session = find(session_id);
  return session && session->is_waiting(id);
}

void LiveSessions::close(const std::string& session_id) {
  const auto alone = opening_.lock(session_id);
  end(session_id);
}

std::optional<LiveSessions::Closed> LiveSessions::close_if_idle(const std::string& session_id) {
  auto alone = opening_.lock(session_id);
  const auto session = find(session_id);
  if (helpers_.has(session_id)) return std::nullopt;
  if (session && !session->while_idle([](KernelSession&) {})) return std::nullopt;
  end(session_id);
  journals_.release(session_id);
  return alone;
}

// With the session's own lock held, so that the last turn has ended before the session can
// be opened again.
void LiveSessions::end(const std::string& session_id) {
  const auto session = find(session_id);
  if (!session) return;
  session->end();
  permissions_->clear_turn_modes(session_id);
  permissions_->cancel_session(session_id, "session closed");
  cancel_questions(*questions_, session_id);
  const auto gone = sessions_.lock()->extract(session_id);
}

LiveSessions::Closed LiveSessions::forget(const std::string& session_id) {
  for (const auto& tell : parts_.before_deleting) tell(session_id);
  close(session_id);
  for (const auto& tell : parts_.when_deleted) tell(session_id);
  journals_.release(session_id);
  permission_modes_->forget(session_id);
  permissions_->revoke(session_id, {}, {}, {});
  models_->forget(session_id);
  modes_->forget(session_id);
  std::erase_if(*unreached_.lock(), [&](const auto& it) { return it.second == session_id; });
  // Somebody may have opened it again meanwhile.
  auto alone = opening_.lock(session_id);
  end(session_id);
  return alone;
}

void LiveSessions::close_all() {
  std::vector<std::string> ids;
  for (const auto now = sessions_.lock(); const auto& [id, entry] : *now) ids.push_back(id);
  TaskGroup<> closing;
  for (const auto& id : ids) closing.spawn([this, id] { close(id); });
  while (!closing.empty()) wait_for(closing.next()).join();
}

void LiveSessions::close_idle(const std::string& except) {
  std::vector<std::pair<std::uint64_t, std::string>> idle;
  for (const auto now = sessions_.lock(); const auto& [id, entry] : *now) {
    if (id != except && entry.session->is_idle() && !helpers_.has(id)) {
      idle.emplace_back(entry.used, id);
    }
  }
  if (idle.size() < kMostIdle) return;
  std::ranges::sort(idle);
  idle.resize(idle.size() - kMostIdle + 1);
  for (const auto& [used, id] : idle) {
    const auto alone = opening_.lock(id);
    const auto session = find(id);
    if (session && session->is_idle()) end(id);
  }
}

}  // namespace brask
