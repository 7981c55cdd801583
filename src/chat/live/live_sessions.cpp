/*
 * Finds the open session that a request names and passes the request on, or falls back on what is
 * stored. sessions_ is locked just to look something up, and find() hands out shared pointers, so
 * a session can be used while another thread takes it off the map. opening_ holds a lock for each
 * session id, which keeps closing and switching apart; end() expects the caller to hold it.
 * Choices of mode and model are stored first, then given to the session if it's idle. Stopping
 * also reaches turns that are still arriving and helpers in the background.
 */
#include "chat/live/live_sessions.h"

#include <algorithm>
#include <functional>

#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "chat/live/live_session.h"
#include "chat/live/permission_modes.h"
#include "chat/live/session_mode.h"
#include "chat/live/session_model.h"
#include "chat/live/session_parts.h"
#include "chat/requests/session_questions.h"
#include "models/engine_settings.h"
#include "sessions/place/work_place.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"

namespace brask {

LiveSessions::LiveSessions(ConfigStore& config, SessionStore& store, SessionTurns& turns,
                           const DaemonModelCatalog& models, TokenUsage& usage,
                           const FileRouting& files, const BindingRules& rules,
                           const SessionParts& parts)
    : config_(config),
      store_(store),
      turns_(turns),
      models_(std::make_unique<SessionModels>(store, models)),
      modes_(std::make_unique<SessionModes>(store)),
      usage_(usage),
      files_(files),
      rules_(rules),
      parts_(parts),
      permissions_(std::make_shared<DaemonPermissionBroker>(store.workspaces().roots().user_root /
                                                            "chat_ai" / "permission_names.db")),
      permission_modes_(std::make_unique<PermissionModes>(store, *permissions_)),
      questions_(std::make_shared<UserQuestions>(store.workspaces().roots().user_root / "chat_ai" /
                                                 "question_names.db")),
      histories_(store.engine_sessions()) {
  turns_.add_liveness([this](const std::string& session_id, const std::string& turn_id) {
    return owns_turn(session_id, turn_id);
  });
  // Gives the store the held lock itself, so the session can't be opened again as long as the
  // store keeps the result. It calls end() because close() would ask for the same lock.
  store_.add_closer([this](const std::string& session_id) {
    auto alone = opening_.lock(session_id);
    end(session_id);
    return std::make_shared<Closed>(std::move(alone));
  });
  store_.when_deleted([this](const std::string& session_id) {
    journals_.release(session_id);
    permission_modes_->forget(session_id);
    permissions_->revoke(session_id, {}, {}, {});
    models_->forget(session_id);
    modes_->forget(session_id);
    // The pairs are sorted by connection, with the session second, so all have to be looked
    // through.
    std::erase_if(*unreached_.lock(), [&](const auto& it) { return it.second == session_id; });
  });
}

// Done here, while the members still exist: ending a session uses the permissions, the questions
// and the map.
LiveSessions::~LiveSessions() { close_all(); }

std::shared_ptr<LiveSession> LiveSessions::find(const std::string& session_id) const {
  const auto sessions = sessions_.lock();
  const auto found = sessions->find(session_id);
  return found == sessions->end() ? nullptr : found->second.session;
}

// Throws Failure when it isn't.
std::shared_ptr<LiveSession> LiveSessions::find_open(const std::string& session_id) const {
  auto session = find(session_id);
  if (!session) throw Failure("This chat isn't open");
  return session;
}

// Where a session works that has no workspace. None of our own files lie there.
std::filesystem::path LiveSessions::scratch_of(const std::string& session_id) const {
  return store_.engine_sessions().of(session_id).scratch();
}

// Where the session works, or would.
WorkingDirectory LiveSessions::place_of(const std::string& session_id, const SessionScope& scope) {
  {
    // Where an open session works has been settled, whatever `scope` says. The block frees the map
    // before the store is read.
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
                               const std::string& mode, const EventBus& events) {
  modes_->choose(session_id, scope, mode, place_of(session_id, scope), events);
  // The mode is stored by now, so a session that isn't open needs nothing more.
  if (find(session_id)) switch_mode(session_id, mode, events);
}

KernelSessionSummary LiveSessions::switch_mode(const std::string& session_id,
                                               const std::string& mode, const EventBus& events) {
  const auto alone = opening_.lock(session_id);
  const auto session = find_open(session_id);
  // Takes hold even while a turn runs: a mode that only reads limits that turn from here on.
  session->keep_to(modes_->choose(session_id, {}, mode, place_of(session_id, {}), events));
  // Does nothing while the session is busy, and that is no error: a turn brings its own mode when
  // it begins.
  session->while_idle(
      [&](KernelSession& kernel) { kernel.set_mode(agent_mode(mode, kernel.config())); });
  KernelSessionSummary summary = session->summary();
  // While the session is busy its summary still has the old mode, so the chosen one is put in for
  // the caller.
  summary.preset_id = mode;
  return summary;
}

// Another turn that runs or waits keeps the model that it was given.
KernelSessionSummary LiveSessions::use(LiveSession& session, const EngineModel& model) {
  // As with modes, a busy session skips this, and the summary below is filled in with what was
  // chosen.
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
  // choose() comes first: if it throws, the session keeps the model that it has.
  if (const auto session = find(wish.session_id)) use(*session, selected.engine);
  return selected;
}

KernelSessionSummary LiveSessions::switch_model(const std::string& session_id,
                                                const std::string& model, const EventBus& events) {
  // Looked up before anything is stored, so that a session that isn't open fails without a trace.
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
    if (!store_.find_metadata(session_id)) {
      models_->propose(session_id, stored.model);
      request.scope.workspace_path = stored.workspace;
      modes_->propose(session_id, stored.preset_id);
    }
    // Done before opening_ is locked below, since that lock is held while a session is opened. The
    // session may be closed again in between, so it's looked up anew.
    open_session(request, events);
  }
  const auto alone = opening_.lock(session_id);
  const auto session = find_open(session_id);
  const bool switched =
      session->while_idle([&](KernelSession& kernel) { kernel.switch_branch(entry_id, summary); });
  // A mode can wait for the next turn, but a branch can't: the caller has to hear that nothing was
  // switched.
  if (!switched) throw Failure("Cannot switch branch while session is busy");
  return session->summary();
}

std::vector<KernelSessionSummary> LiveSessions::list_sessions() {
  auto all = histories_.list();
  for (KernelSessionSummary& summary : all) {
    // An open session knows better than its file how it stands. One that the stored list lacks
    // isn't added.
    if (const auto session = find(summary.session_id)) summary = session->summary();
  }
  std::ranges::sort(all, {}, &KernelSessionSummary::session_id);
  return all;
}

DialogCancelStatus LiveSessions::cancel_turn(const std::string& session_id,
                                             const std::string& turn_id) {
  // Asked before the session, so that a turn handed over in between is still found there.
  const bool arrives = arriving_.cancel(session_id, turn_id).has_value();
  const auto session = find(session_id);
  if (arrives || helpers_.cancel(session_id, turn_id)) {
    // The turn may have reached the session meanwhile, so it's stopped there too. What the session
    // answers doesn't matter, as something has been cancelled already.
    if (session) session->cancel_turn(turn_id);
    return DialogCancelStatus::cancelled;
  }
  const auto status = session ? session->cancel_turn(turn_id) : DialogCancelStatus::already_settled;
  // Those who work for it in the background would go on without it.
  if (status == DialogCancelStatus::cancelled) helpers_.cancel(session_id);
  return status;
}

std::optional<std::string> LiveSessions::cancel_session(const std::string& session_id) {
  const auto arriving = arriving_.cancel(session_id);
  const auto session = find(session_id);
  // Read before cancel(), which empties the queue. The session's own turn is named first, then one
  // that was arriving, then a helper.
  auto active = session ? session->active_turn() : std::nullopt;
  if (!active) active = arriving;
  if (session) session->cancel();
  // The helpers are cancelled in the first part of the `if`, so that this happens also when
  // `active` is already known.
  if (const auto helper = helpers_.cancel(session_id); !active) active = helper;
  permissions_->clear_turn_modes(session_id);
  permissions_->cancel_session(session_id, "cancelled by user");
  cancel_questions(*questions_, session_id);
  return active;
}

std::string LiveSessions::steer(const std::string& session_id, UserInput input,
                                const EventBus& events) {
  if (const auto session = find(session_id)) {
    // Given as a copy: when no turn takes it, the input is still needed to begin a turn below.
    if (const auto taken = session->steer(input)) return *taken;
  } else if (!store_.find_metadata(session_id)) {
    throw Failure("This chat doesn't exist any more");
  }
  // Copied first, because the input is moved away before the metadata is filled in.
  const std::string text = input.text;
  return start_turn(
      {.session_id = session_id},
      {.id = new_hex_id(), .input = std::move(input), .metadata = {.user_input = text}}, events);
}

std::optional<std::string> LiveSessions::try_steer(const std::string& session_id, UserInput input) {
  const auto session = find(session_id);
  if (!session) return std::nullopt;
  return session->steer(std::move(input));
}

bool LiveSessions::is_open(const std::string& session_id) const {
  return find(session_id) != nullptr;
}

void LiveSessions::require_machine(const std::string& session_id, const Json& request) const {
  if (!names_other_machine(request)) return;
  const auto wanted = first_text(request, {"remoteConnectionId", "remote_connection_id"});
  const auto sessions = sessions_.lock();
  const auto found = sessions->find(session_id);
  // Strict: a request that names another machine has to give its connection, and the session has
  // to be open on just that one.
  if (!wanted || found == sessions->end() || found->second.connection != *wanted) refuse_remote();
}

void LiveSessions::require_machine(const std::string& session_id, const SessionScope& scope) const {
  if (!leads_elsewhere(scope)) return;
  const auto sessions = sessions_.lock();
  const auto found = sessions->find(session_id);
  if (found == sessions->end()) return;  // it can't hear it anyway
  const std::string& connection = found->second.connection;
  const std::string wanted(trim(scope.remote_connection_id.value_or("")));
  // With a session on connection "a", a scope that names "a" or no connection passes, and one that
  // names "b" is refused. An empty connection means this machine, where whatever leads elsewhere
  // is refused.
  if (connection.empty() || (!wanted.empty() && wanted != connection)) refuse_remote();
}

std::optional<std::string> LiveSessions::active_turn(const std::string& session_id) const {
  const auto session = find(session_id);
  // A session that isn't open has no active turn. In the same way the next three answer false for
  // it.
  return session ? session->active_turn() : std::nullopt;
}

bool LiveSessions::owns_turn(const std::string& session_id, const std::string& turn_id) const {
  const auto session = find(session_id);
  return session && session->owns_turn(turn_id);
}

bool LiveSessions::is_at_work(const std::string& session_id) const {
  const auto session = find(session_id);
  return session && session->is_at_work();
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
  // The empty function is there for the wait: a last turn that still tidies up gets a few seconds
  // to let go of the kernel. A busy session is left as it was.
  if (session && !session->while_idle([](KernelSession&) {})) return std::nullopt;
  end(session_id);
  journals_.release(session_id);
  // Handed on still locked, also when the session wasn't open. Who drops it lets others open the
  // session.
  return alone;
}

// With the session's own lock held, so that the last turn has ended before the session can
// be opened again.
void LiveSessions::end(const std::string& session_id) {
  const auto session = find(session_id);
  if (!session) return;
  // Waits for the last turn while the session is still on the map, so that owns_turn() can answer
  // for it until then. What the turn may have left open, such as permissions and questions, is
  // cleared after that.
  session->end();
  permissions_->clear_turn_modes(session_id);
  permissions_->cancel_session(session_id, "session closed");
  cancel_questions(*questions_, session_id);
  // The entry is taken out under the lock but destroyed at the closing brace, when the map is free
  // again.
  const auto gone = sessions_.lock()->extract(session_id);
}

void LiveSessions::close_all() {
  std::vector<std::string> ids;
  // Collected first, since close() locks the map itself.
  for (const auto now = sessions_.lock(); const auto& [id, entry] : *now) ids.push_back(id);
  TaskGroup<> closing;
  // Each in a task of its own, so that a turn that ends slowly doesn't hold up the others.
  for (const auto& id : ids) closing.spawn([this, id] { close(id); });
  while (!closing.empty()) wait_for(closing.next()).join();
}

// Of the sessions that were used last some stay open, and of long ones fewer: in memory each is
// many times as large as its file.
void LiveSessions::close_idle(const std::string& except) {
  constexpr std::size_t kMostIdle = 31;
  constexpr std::uintmax_t kMostBytes = 16 << 20;
  std::vector<std::pair<std::uint64_t, std::string>> idle;
  for (const auto now = sessions_.lock(); const auto& [id, entry] : *now) {
    if (id != except && entry.session->is_idle() && !helpers_.has(id)) {
      // The use comes first in the pair, so sorting from the greatest down puts the latest used in
      // front.
      idle.emplace_back(entry.used, id);
    }
  }
  std::ranges::sort(idle, std::greater());
  std::size_t kept = 0;
  for (std::uintmax_t bytes = 0; kept < std::min(idle.size(), kMostIdle); ++kept) {
    std::error_code gone;
    const auto size =
        std::filesystem::file_size(store_.engine_sessions().of(idle[kept].second).history(), gone);
    // A history whose size can't be read counts as empty, and takes up one of the places all the
    // same.
    bytes += gone ? 0 : size;
    // The limit is 16 MiB. Of files with 10, 5 and 3 MiB the sums are 10, 15 and 18, so two
    // sessions stay and the third is closed with all older ones. A latest one above the limit
    // isn't kept either.
    if (bytes > kMostBytes) break;
  }
  for (std::size_t at = kept; at < idle.size(); ++at) {
    const std::string& id = idle[at].second;
    const auto alone = opening_.lock(id);
    // The list is old by now: a turn may have begun, or somebody may have closed the session. So
    // both are checked again under its lock.
    const auto session = find(id);
    if (session && session->is_idle()) end(id);
  }
}

}  // namespace brask
