// How the LiveSessions open a session, and begin turns in it.
#include <sys/stat.h>

#include "agent/turn/turn_lock.h"
#include "agent/workspace/local_workspace.h"
#include "base/crypto/random.h"
#include "base/files/is_within.h"
#include "base/files/private_directory.h"
#include "base/log/log.h"
#include "base/net/proxy_login.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "chat/live/apply_settings.h"
#include "chat/live/compaction_settings.h"
#include "chat/live/conversation.h"
#include "chat/live/import_stored_turns.h"
#include "chat/live/live_session.h"
#include "chat/live/live_sessions.h"
#include "chat/live/permission_modes.h"
#include "chat/live/session_mode.h"
#include "chat/live/session_model.h"
#include "chat/live/session_parts.h"
#include "chat/live/turns_port.h"
#include "chat/requests/binding_rules.h"
#include "chat/requests/session_permissions.h"
#include "chat/requests/session_questions.h"
#include "models/engine_settings.h"
#include "sessions/place/work_place.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_state.h"
#include "sessions/store/session_store.h"
#include "sessions/store/turn_files.h"
#include "settings/config/config_store.h"
#include "workspaces/catalog/renamed_projects.h"

namespace brask {

namespace {

// What a request wants a session of its own to do without asking. "auto" means what it means in the
// settings: nobody is told that it gets more. Who sets the mode of a session reads what he has got.
struct SessionPolicy {
  // Kept in the Entry of the session, where keep_place puts it above the policy of the settings.
  // It stays empty if the request names none.
  std::optional<BashPermissionPolicy> shell;
  // Used once, by open(), to set the mode of the session. Without a word both members stay empty,
  // and the settings decide.
  std::optional<DaemonPermissionMode> mode;

  explicit SessionPolicy(const std::optional<std::string>& word) {
    if (!word) return;
    // " Auto " becomes "smart" for both parsers. Another word reaches them as it was written,
    // blanks and capitals included.
    const std::string known = equal_ignoring_case(trim(*word), "auto") ? "smart" : *word;
    shell = parse_permission_policy(known);
    mode = parse_permission_mode(known);
  }
};

// A directory on another machine has no path here and so never counts as missing. The error code
// keeps a failed look from throwing, and such a directory counts as missing.
bool is_missing(const WorkingDirectory& directory) {
  const auto here = directory.here();
  std::error_code error;
  return here && !std::filesystem::is_directory(*here, error);
}

// 0 for one that is missing, or on another machine.
std::uint64_t number_of(const WorkingDirectory& directory) {
  const auto here = directory.here();
  struct stat found;
  // A directory keeps its inode number when it is renamed, and another one made under the old name
  // has a different number while the first still exists. The path alone couldn't tell them apart.
  return here && ::stat(here->c_str(), &found) == 0 ? found.st_ino : 0;
}

}  // namespace

// What a session is to work with from its next turn on.
struct LiveSessions::Setup {
  AgentMode mode;
  EngineSettings config;
  // Empty for a chat that has no record. start_turn then makes one, unless the id is internal.
  std::optional<SessionMetadata> metadata;
  AssistantContext assistant;
  std::shared_ptr<WorkspacePort> workspace;
  WorkPlace place;
  // Empty when a session is only opened or compacted. ensure_open refuses a missing or abandoned
  // directory only for a turn, so a chat can still be opened without one.
  std::string turn_id = {};  // of the turn that is about to begin, if any
};

KernelSessionSummary LiveSessions::open_session(const OpenSessionRequest& request,
                                                const EventBus& events) {
  // This may have to reach another machine, so it is done before the session is locked. What it
  // finds is fitted to an open session afterwards, by keep_place.
  Setup ready = setup(request, events);
  KernelSessionSummary summary;
  {
    // Without this lock two callers could both find the session closed and each build one over the
    // same directory.
    const auto alone = opening_.lock(request.session_id);
    const Entry entry = ensure_open(request, ready, events);
    keep_place(entry, request, ready);
    // If a turn is running, the function isn't called, and that turn keeps the config and mode it
    // began with. The new ones are then dropped, as the next turn brings its own.
    entry.session->while_idle([&](KernelSession& kernel) {
      kernel.set_config(std::move(ready.config));
      kernel.set_mode(std::move(ready.mode));
    });
    summary = entry.session->summary();
  }
  // This comes after the lock of the session is released, and makes up for the one just opened by
  // closing others that are idle.
  close_idle(request.session_id);
  return summary;
}

// An open session stays where it is, with all that has been said of it.
void LiveSessions::keep_place(const Entry& entry, const OpenSessionRequest& request, Setup& setup) {
  // The setup was made from the request and the records, so its directory may differ from the one
  // where the open session works. The assistant is replaced only by a request that names a place,
  // otherwise the one from the opening stays.
  setup.config.workdir = entry.workdir;
  if (entry.permission_policy) {  // whatever the settings say
    setup.config.permission_policy = *entry.permission_policy;
    // The guards are asked for again later, which would bring back the policy of the settings. So
    // the function is wrapped: the session's own policy is fixed in it, while the hooks still come
    // fresh from the settings.
    setup.config.latest_guards = [own = *entry.permission_policy,
                                  latest = std::move(setup.config.latest_guards)] {
      return ShellGuards{own, latest().hooks};
    };
  }
  (request.names_place() ? setup.assistant : entry.assistant).apply_to(setup.config);
}

// Turns the paths of a project that has moved into where it lies now. It looks for a local path to
// start from: the root of the known workspace, else the path in the request, else the one in the
// record. A remote place is returned as it came.
SessionScope LiveSessions::find_project(const std::string& session_id, SessionScope scope) const {
  if (!parts_.find_project || scope.is_remote()) return scope;
  const auto known = store_.workspaces().find_workspace_any(scope.workspace_id.value_or(""));
  if (known && known->has_remote_identity()) return scope;
  std::optional<std::string> place = known ? known->root_path : scope.workspace_path;
  if (!place) {
    const auto metadata = store_.find_metadata(session_id, scope);
    if (metadata && !metadata->remote_connection_id) place = metadata->workspace_path;
  }
  const auto move = place ? parts_.find_project(*place) : std::nullopt;
  if (!move) return scope;
  // Each path is asked for by itself and replaced only if the move has an answer for it, so one
  // that the move doesn't concern stays.
  for (auto* const path : {&scope.workspace_path, &scope.project_workspace_path}) {
    if (const auto now = move->follow(path->value_or(""))) *path = now;
  }
  return scope;
}

// Returns the id as soon as the turn has been handed to the session, not when it has ended. The
// order matters: the turn is made known, its project and record are settled, the setup is read
// from them, and only then is the session locked and used.
std::string LiveSessions::start_turn(OpenSessionRequest request, NewTurn turn,
                                     const EventBus& events) {
  Laps laps;
  std::string id(trim(turn.id));
  if (id.empty()) {
    id = "turn_" + new_uuid();
    // The dashes of the UUID go, while the underscore after "turn" stays.
    std::erase(id, '-');
  }
  // Another window may still show it.
  if (store_.was_deleted(request.session_id) &&
      !store_.find_metadata(request.session_id, request.scope)) {
    // Without this a turn for a deleted session would open it again and make a new record for it
    // further down.
    throw Failure("Session not found: '" + request.session_id + "'");
  }
  const bool is_from_user = !turn.is_news && !turn.result;
  if (is_from_user) try_proxy_logins_again();
  // From here to the end of the function a cancellation finds the turn, though no session has it
  // yet. It must stand before setup(), which can take long.
  const ArrivingTurns::Turn arriving(arriving_, request.session_id, id);
  request.scope = find_project(request.session_id, std::move(request.scope));
  // Settling may change what is stored about the place of the chat, so it comes before setup()
  // reads that. Whether it did is needed below, to end a session opened at the old place.
  const bool has_moved = store_.settle(request.session_id, request.scope).has_value();
  turns_.settle_revert(request.session_id, request.scope, id);
  Setup ready = setup(request, events);
  laps.end("settings and workspace");
  // Throws if no usable model was found. It has to come before the next call, which takes
  // catalog_model_id for granted.
  models_->require_model(ready.config);
  models_->let_hear(request.session_id, ready.metadata, request.terms,
                    *ready.config.catalog_model_id, Hearers(ready.config.address()));
  {
    const auto alone = opening_.lock(request.session_id);
    const auto open = has_moved ? find(request.session_id) : nullptr;
    // An idle session is ended here so that ensure_open builds it anew after the move. A busy one
    // is left alone, and ensure_open decides what becomes of the turn.
    if (open && open->while_idle([](KernelSession&) {})) end(request.session_id);
    // From here on the setup counts as one for a turn: ensure_open gets stricter about the
    // directory, and an import leaves out a stored turn with this id.
    ready.turn_id = id;
    const Entry entry = ensure_open(request, ready, events);
    keep_place(entry, request, ready);
    // A chat that nobody has made is found all the same, also when its first turn never ends.
    if (!ready.metadata && !is_internal_session_id(request.session_id)) {
      // The id of the mode is read here because the mode itself is moved away in the submit below.
      // The record has to exist before that too, as the turn may begin at once.
      store_.create_session(
          request.scope, {.session_id = request.session_id, .agent_type = ready.mode.id}, events);
    }
    if (const auto mode = request.terms.permission) {
      // Given before the turn is submitted, so its first tool call already finds the mode. It is
      // bound to the turn's id and doesn't change that of the session.
      permissions_->give_turn_mode(request.session_id, id, *mode);
    }
    if (request.terms.is_alone) permissions_->leave_alone(request.session_id, id);
    // Takes back what the turn was allowed. It holds its own copies, because it runs when the turn
    // is done with its belongings, long after this function has returned.
    const auto end = [permissions = permissions_, session = request.session_id, id](void*) {
      permissions->end_turn(session, id);
    };
    laps.end("opening the chat");
    // The members are filled in the order written, so is_awaited is read from the result before
    // that is moved. belongings points to nothing: a shared_ptr calls its deleter for null as
    // well, so end runs when the last copy goes, however the turn has ended.
    entry.session->submit({.input = {.text = std::move(turn.input.text),
                                     .images = std::move(turn.input.images),
                                     .turn_id = id,
                                     .is_news = turn.is_news,
                                     .is_awaited = turn.result != nullptr,
                                     .written_at = turn.input.written_at,
                                     .laps = std::move(laps)},
                           .metadata = std::move(turn.metadata),
                           .mode = std::move(ready.mode),
                           .config = std::move(ready.config),
                           .result = std::move(turn.result),
                           .belongings = std::shared_ptr<void>(nullptr, end)});
    // A cancellation during the setup could only be noted, as the session didn't know the turn.
    // Now that it does, the note is carried out, and the turn ends like one cancelled later.
    if (arriving.is_cancelled()) entry.session->cancel_turn(id);
  }
  close_idle(request.session_id);
  return id;
}

LiveSessions::Compaction LiveSessions::compact(const OpenSessionRequest& request,
                                               const std::string& turn_id, const EventBus& events) {
  const std::string& id = request.session_id;
  const auto metadata = store_.find_metadata(id, request.scope);
  // Refused before a revert is settled or a model chosen, so the external session stays untouched.
  if (is_external_session(id, metadata)) {
    throw Failure("Native compaction is not supported for an external ACP session");
  }
  turns_.settle_revert(id, request.scope);
  const EngineModel chosen = models_->for_turn(id, metadata, {}, events);
  // A missing model isn't refused here. The compaction still begins, and its failure is reported
  // in the events of its turn.
  if (const auto& model = chosen.model) {
    models_->let_hear(id, metadata, {}, model->catalog_model_id, Hearers(model->address()));
  }
  // A blank id is replaced by a new one, but a given id is used as it is, without trimming.
  Compaction compaction{is_blank(turn_id) ? "compact_" + new_hex_id() : turn_id};
  // An open session needs no setup, so the work is saved. As it isn't locked yet, the answer may
  // be out of date a moment later, and the session is looked up again under the lock.
  auto ready = find(id) ? std::nullopt : std::optional(setup(request, events));
  {
    const auto alone = opening_.lock(id);
    auto session = find(id);
    if (session) {
      // The user may have chosen or mended one since the last turn.
      use(*session, chosen);
    } else {
      if (!ready) ready = setup(request, events);  // it has just been closed
      session = ensure_open(request, *ready, events).session;
    }
    compaction.already_applied =
        !session->compact(compaction.turn_id,
                          compaction_settings(config_.config()->chosen.compaction, metadata,
                                              session_config(store_, id, request.scope)),
                          *models_);
  }
  close_idle(id);
  return compaction;
}

// With the session's own lock held.
LiveSessions::Entry LiveSessions::ensure_open(const OpenSessionRequest& request, const Setup& setup,
                                              const EventBus& events) {
  // Another process may have deleted it meanwhile.
  if (!std::filesystem::exists(store_.engine_sessions().of(request.session_id).history())) {
    // A session whose history file is gone is ended, so that the code below opens a new one
    // instead of returning what refers to deleted files. A session opened for the first time comes
    // through here too, as it has no such file yet.
    end(request.session_id);
  }
  // This comes before open(), so a mode that the request itself brings is set afterwards and isn't
  // covered by the restored one.
  if (permission_modes_->restore(request.session_id, request.scope)) {
    permissions_->set_session_mode(request.session_id, DaemonPermissionMode::ask);
  }
  // An open session stays where it is, as long as that exists and the user hasn't moved it.
  if (const auto session = find(request.session_id)) {
    // This is where the open session works now, while setup.config.workdir is where it should
    // work. The branches below compare the two.
    const WorkingDirectory place = place_of(request.session_id, request.scope);
    // Whether somebody has put another directory there.
    const auto is_another = [&] {
      // The number is read before the map is locked, so a slow disk doesn't hold up the other
      // sessions. A missing directory gives 0 and so differs from one that was there. For a remote
      // place both numbers are 0, and it stays the same.
      const std::uint64_t now = number_of(place);
      const auto sessions = sessions_.lock();
      const auto found = sessions->find(request.session_id);
      return found != sessions->end() && found->second.directory != now;
    };
    if (setup.place.is_chosen && place.text != setup.config.workdir.text) {
      // It may be ended only if neither a turn nor a helper of it is still at work in the old
      // place. If it can't be, a turn is refused, while a mere opening goes on with the session
      // where it is.
      if (!helpers_.has(request.session_id) && session->while_idle([](KernelSession&) {})) {
        end(request.session_id);
      } else if (!setup.turn_id.empty()) {
        throw Failure("This chat has moved to " + setup.config.workdir.text +
                      ". Ask again when what it still does in " + place.text + " has ended");
      }
    } else if (session->is_idle()) {
      // The session is at rest, so it can simply be ended and is opened again below, in the
      // directory that bears the name now.
      if (is_another()) end(request.session_id);
    } else if (!setup.turn_id.empty() &&
               (is_missing(place) || (place.text != setup.config.workdir.text && is_another()))) {
      // Say the chat works in /app, which is renamed to /app-old before a new /app is made. Then
      // place is /app, the setup says /app-old, and the inode number has changed. The turn must
      // not join the one that still runs.
      throw ConversationBusy(place.text +
                             " isn't there any more. Ask again when what this chat still does "
                             "there has ended");
    }
  }
  {
    const auto sessions = sessions_.lock();
    // Looked up anew, since the branches above may have ended the session. The entry is returned
    // as a copy, which can be used after the map is unlocked.
    if (const auto found = sessions->find(request.session_id); found != sessions->end()) {
      // What is meant for another machine can't go there.
      if (!setup.place.connection.empty() && setup.place.connection != found->second.connection) {
        // A request that leads to no connection passes, so only a place on a different machine is
        // refused.
        refuse_remote();
      }
      // A counter serves as the time of use: the higher number belongs to the session used later.
      found->second.used = ++uses_;
      return found->second;
    }
  }
  // An agent would make the directory, and work there.
  if (!setup.turn_id.empty() && is_missing(setup.config.workdir)) {
    throw Failure("There is no directory " + setup.config.workdir.text);
  }
  // The values in the braces are worked out from left to right, so open() comes first. If it
  // throws, nothing gets into the map. The inode number is taken last, for later comparison with
  // what lies under the same path.
  Entry entry{open(request, setup, events),
              request.scope,
              setup.config.workdir,
              setup.place.connection,
              SessionPolicy(request.permission_policy).shell,
              setup.assistant,
              ++uses_,
              number_of(setup.config.workdir)};
  // emplace wouldn't replace an entry. There is none at this point, as the lookup above found
  // nothing and the session's lock is still held.
  sessions_.lock()->emplace(request.session_id, entry);
  return entry;
}

// Where nothing is written down of a session, an open one knows where it belongs. Who names only an
// assistant means his home.
SessionScope LiveSessions::scope_of(const OpenSessionRequest& request,
                                    const std::optional<SessionMetadata>& metadata) const {
  // If the request names a workspace, that counts. If only the record does, the scope is returned
  // as it is, and work_place gets the record beside it.
  SessionScope scope = request.scope;
  if (scope.names_workspace() || (metadata && (metadata->workspace_id || metadata->workspace_path)))
    return scope;
  if (!metadata) {
    const auto sessions = sessions_.lock();
    const auto found = sessions->find(request.session_id);
    if (found != sessions->end()) return found->second.scope;
  }
  // Reached only when neither the request, the record nor an open session without a record has
  // told the place. An unknown assistant leaves the scope as it was.
  if (const auto& name = request.assistant.id) {
    const auto home = store_.workspaces().find_assistant_workspace(*name);
    if (home) scope.workspace_id = home->id;
  }
  return scope;
}

// Gathers all that a session needs without changing one that is open, so it can run without the
// session's lock. Later steps build on earlier ones: the place leads to the workspace, and the
// finished config to the mode.
LiveSessions::Setup LiveSessions::setup(const OpenSessionRequest& request, const EventBus& events) {
  auto metadata = store_.find_metadata(request.session_id, request.scope);
  const SessionScope scope = scope_of(request, metadata);
  WorkPlace place =
      work_place(store_.workspaces(), files_, scope, metadata, scratch_of(request.session_id));
  // Refuses a session of another workspace: its agent would change files that nobody meant.
  store_.find_native(request.session_id, request.scope);
  EngineSettings config = EngineSettings::fresh();
  // The catalogue knows the key. What the environment has for one service must not reach
  // another.
  config.api_key_env.reset();
  // The order decides who wins: the model fills the config first, then the user's settings are
  // applied, and the functions in parts_.settings come last and may still change it.
  models_->for_turn(request.session_id, metadata, request.terms, events).apply_to(config);
  models_->follow_choice(request.session_id, config);
  const auto settings = config_.config();
  apply_settings(*settings, config);
  // This is a function and not a value, so a change of the settings also reaches a session that
  // already has its config.
  config.latest_guards = [this] { return shell_guards(*config_.config()); };
  config.compaction =
      compaction_settings(settings->chosen.compaction, metadata,
                          session_config(store_, request.session_id, request.scope));
  // Only the scratch directory of the session is made here. A missing project directory stays
  // missing, and ensure_open then refuses a turn in it.
  if (place.root.here() == scratch_of(request.session_id)) {
    std::filesystem::create_directories(*place.root.here());
  }
  auto workspace = workspace_at(place, request.session_id);
  // The port may write its root differently from the place that was looked up. Both get the port's
  // form, because ensure_open later compares directories by their text.
  place.root = config.workdir = workspace->root();
  if (!place.connection.empty()) config.place.connection_id = place.connection;
  // The request decides about the workspace if it names one or if there is no record, otherwise
  // the record does. A request that names a path without an id therefore doesn't get the id of the
  // record.
  const bool is_told = scope.names_workspace() || !metadata;
  const auto& workspace_id = is_told ? scope.workspace_id : metadata->workspace_id;
  config.place.workspace_id = workspace_id;
  // Who names a directory alone means the project that has it.
  if (!workspace_id && place.project.is_listed) config.place.workspace_id = place.project.id;
  auto assistant = assistant_context(store_.workspaces(), request.assistant, place);
  for (const auto& add : parts_.settings) add(config);
  // Worked out before the return, as it reads the config and metadata that are moved away there.
  AgentMode mode =
      modes_->for_turn(request.session_id, request.scope, metadata, request.terms, config);
  return {std::move(mode),      std::move(config),    std::move(metadata),
          std::move(assistant), std::move(workspace), std::move(place)};
}

std::shared_ptr<WorkspacePort> LiveSessions::workspace_at(const WorkPlace& place,
                                                          const std::string& session_id) {
  if (const auto here = place.root.here()) {
    // The check keeps a reference to these workspaces, so the store has to outlive the port.
    const WorkspaceStore& workspaces = store_.workspaces();
    // A conversation still names the places that projects had before somebody renamed them. What is
    // in its own directory is for it to make, whatever was a project there.
    return std::make_shared<LocalWorkspacePort>(
        *here, [&workspaces, root = *here](const auto& file) {
          const auto catalog = workspaces.catalog_snapshot();
          for (const auto& [left, project] : catalog->left_places) {
            // Suppose the session works in /new. A file in /old, which a project has left, is
            // checked. One in /new/sub is not, even if a project once lay there, since that is
            // within the session's own root. If the root is itself a place that was left, its
            // files are checked too.
            if (is_within(file, left) && (left == root || !is_within(left, root))) {
              require_project_at(workspaces, left);
            }
          }
        });
  }
  if (!parts_.reach) refuse_remote();
  try {
    // Only a Failure is caught and turned into MachineUnreachable, so callers can tell a silent
    // machine from other trouble. Anything else thrown here passes through as it is.
    return parts_.reach(place.connection, place.root.text, store_.engine_sessions().of(session_id));
  } catch (const Failure& failure) {
    // Noted before the throw, since the note is how answers_again finds the sessions to wake when
    // the connection is back.
    wait_for_machine(place.connection, session_id);
    log_warning("chat", failure.what());
    throw MachineUnreachable(failure.what());
  }
}

void LiveSessions::answers_again(const std::string& connection) {
  std::vector<std::string> sessions;
  {
    const auto all = unreached_.lock();
    // The matching sessions are taken out and collected in one go, so a second call for the same
    // connection doesn't send them again.
    std::erase_if(*all, [&](const auto& missed) {
      if (missed.first == connection) sessions.push_back(missed.second);
      return missed.first == connection;
    });
  }
  // Sent after the lock is released, so a receiver that tries at once and fails can be noted
  // again. They go the same way as sessions whose turn has ended, and whoever waits for idle()
  // hears of both.
  for (std::string& session : sessions) idle_.send(std::move(session));
}

// A chat of another version, or a copy of one, has turns but no history of the engine.
void LiveSessions::import_history(const OpenSessionRequest& request, const Setup& setup) {
  const auto directory = store_.engine_sessions().of(request.session_id);
  // An import happens at most once: as soon as the engine has a history of its own, stored turns
  // are no longer looked at.
  if (has_history(directory)) return;
  SessionMetadata chat = setup.metadata.value_or(SessionMetadata());
  std::vector<DialogTurnData> turns;
  // An older directory named in the request goes before the turns of the chat itself, and replaces
  // its metadata with nothing but the older id.
  if (request.legacy_directory) {
    std::filesystem::path older = *request.legacy_directory;
    // For "/chats/old/" the file name is empty and the parent path is "/chats/old". After this
    // line the last part is the id, and what is before it is where the turns are read from.
    if (!older.has_filename()) older = older.parent_path();
    chat = {.session_id = older.filename()};
    turns = read_all_session_turns(older.parent_path(), chat.session_id);
  } else if (setup.metadata) {
    turns = turns_.load_whole(request.session_id, request.scope);
  }
  // The application may have stored the one that is about to begin.
  std::erase_if(turns, [&](const auto& turn) { return turn.turn_id == setup.turn_id; });
  // Also called with an empty list, as for a new chat or one whose only stored turn is the one
  // about to begin.
  import_stored_turns(directory, chat, turns,
                      {.workspace_hint = setup.config.workdir.text, .preset_id = setup.mode.id},
                      setup.config.provider);
}

// With the session's own lock held.
std::shared_ptr<LiveSession> LiveSessions::open(const OpenSessionRequest& request,
                                                const Setup& setup, const EventBus& events) {
  const std::string& id = request.session_id;
  // A request without a policy leaves the mode as ensure_open restored it. Reading only is set
  // together with the scope, so it can be found again there, while other modes go to permissions_
  // alone.
  if (const auto mode = SessionPolicy(request.permission_policy).mode) {
    // What is forbidden stays so after a restart.
    if (mode == DaemonPermissionMode::read_only) {
      permission_modes_->set(id, request.scope, mode);
    } else {
      permissions_->set_session_mode(id, mode);
    }
  }
  // The common directory is made private first, before the one of the session is put into it.
  make_private_directory(store_.engine_sessions().directory);
  const auto directory = store_.engine_sessions().of(id);
  // Made before the ports because several share it: it takes the events of the session and also
  // tells the other ports which turn and round are under way.
  const auto bridge = std::make_shared<DaemonEventBridge>(
      id, events, journals_.get_or_create(id), usage_, [directory] { return has_turn(directory); });
  std::filesystem::create_directories(directory);
  // The stored turns have to be in the directory before the KernelSession is built on it below.
  import_history(request, setup);
  // Functions in these ports outlive this call, so they hold copies of the id, place and config.
  // Those that also hold this need the LiveSessions to outlive the session.
  KernelPorts ports{
      .workspace = setup.workspace,
      .permissions = std::make_shared<DaemonPermissionPort>(
          permissions_, id, setup.config.place.workspace_id.value_or(""), setup.workspace,
          [this, id, place = setup.place](std::string_view agent) {
            // Looked up when permission is asked, for the agent that asks, so the rules aren't
            // fixed at the opening.
            return rules_.of(agent, place, id);
          },
          events,
          [bridge] {
            return DaemonPermissionPort::Moment{bridge->active_turn(), bridge->active_round()};
          },
          [this, id, config = setup.config] {
            return parts_.said_of_commit ? parts_.said_of_commit(config, id) : "";
          }),
      .events = bridge,
      .user_input = std::make_shared<DaemonUserInputPort>(questions_, id, events,
                                                          [permissions = permissions_, id, bridge] {
                                                            // Whether nobody is there to answer was noted for a
                                                            // single turn by start_turn, so it is looked up with
                                                            // the turn that runs when the question comes.
                                                            return permissions->is_alone(
                                                                id, bridge->active_turn());
                                                          }),
      .turns = std::make_shared<DaemonTurnsPort>(turns_, id, request.scope, events, bridge),
      .tool_seconds = [this] { return config_.config()->ai.tool_execution_timeout_secs; }};
  // These run after the usual ports are filled in, so they can add to them or put others in their
  // place.
  for (const auto& complete : parts_.ports) complete(setup.config, events, ports);
  auto extensions = setup.assistant.persona(setup.config.workdir, request.terms.is_passing);
  for (const auto& make : parts_.extensions) extensions.push_back(make());
  // A copy, because the caller still needs the setup: keep_place and the submit use its config
  // after the session has been opened.
  EngineSettings config = setup.config;
  setup.assistant.apply_to(config);
  // The LiveSession takes over the kernel and shares the bridge. Its last argument is how a
  // session that comes to rest gets its id to those who wait for idle().
  return std::make_shared<LiveSession>(
      std::make_unique<KernelSession>(directory, id, setup.mode, std::move(config),
                                      std::move(ports), extensions),
      bridge, [this, id] { idle_.send(id); });
}

}  // namespace brask
