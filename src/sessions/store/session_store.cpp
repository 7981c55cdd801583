/*
 * Creates, finds, changes, moves and deletes sessions, whose records lie in the directories that a
 * scope leads to. The usual path is to check the id, complete the scope, find the directory, and
 * read and write under the lock of its metadata. Other processes may work on the same directories,
 * so settle() and delete_sessions() look again under the lock at what they saw before it. A
 * deletion closes what runs, keeps turns out, removes the records and marks the ids, and then
 * removes the conversations; finish_deletions() goes on with what was cut off.
 */
#include "sessions/store/session_store.h"

#include <algorithm>
#include <chrono>
#include <ranges>

#include "agent/turn/session_meta.h"
#include "agent/turn/turn_lock.h"
#include "base/async/cancel.h"
#include "base/json/path_text.h"
#include "base/log/attempt.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_id.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/session_helpers.h"
#include "sessions/store/session_title.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/stored_sessions.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

Failure not_found(const std::string& session_id) {
  return Failure("Session not found: '" + session_id + "'");
}

// Blank text counts as missing, so a name of three spaces becomes the usual one.
std::string trimmed_or(std::string_view text, std::string_view usual) {
  return std::string(is_blank(text) ? usual : trim(text));
}

// Callers pass the copy that they hand out and don't write it back, so a workspace id added here
// isn't stored.
void complete_for_display(const fs::path& directory, const SessionScope& scope,
                          SessionMetadata& session) {
  show_title(directory, session);
  if (!session.workspace_id) session.workspace_id = scope.workspace_id;
}

SessionCatalog catalog_in(const StoredSessions& stored, fs::path directory, SessionScope scope) {
  SessionCatalog catalog{.bucket = SessionDirectories::bucket_of(directory),
                         .scope = std::move(scope),
                         .sessions = stored.metadata.read_all(directory)};
  // Moved in last, since the initializers above still read the directory.
  catalog.directory = std::move(directory);
  return catalog;
}

std::string set_title(SessionStore& store, const std::string& session_id, const SessionScope& scope,
                      std::string_view title, bool by_user) {
  const auto change = [&](SessionMetadata& session) {
    if (by_user) {
      session.set_custom("titleUserEdited", true);
      session.set_custom("titleSource", "text");
    } else if (session.custom("titleUserEdited").boolean() == true) {
      // The user's own title stays. Nothing is written then, and the caller gets the name that was
      // there.
      return false;
    } else if (session.custom("titleSource").is_null()) {
      session.set_custom("titleSource", "generated");
    }
    session.set_custom("titleKey", Json());
    session.set_custom("titleParams", Json());
    session.session_name = title;
    // A stored time ahead of this clock stays, so a new title can't make a session look older.
    session.last_active_at = std::max(session.last_active_at, now_ms());
    return true;
  };
  return store.change_session(session_id, scope, change).session_name;
}

}  // namespace

SessionStore::SessionStore(const WorkspaceStore& workspaces)
    : stored_(std::make_unique<StoredSessions>(workspaces)) {}
SessionStore::~SessionStore() = default;

const WorkspaceStore& SessionStore::workspaces() const { return stored_->directories.workspaces(); }
const Watched<std::uint64_t>& SessionStore::revision() const {
  return stored_->metadata.revision();
}
const EngineSessions& SessionStore::engine_sessions() const { return stored_->engine; }

std::optional<fs::path> SessionStore::find_directory(const std::string& session_id,
                                                     const SessionScope& scope) {
  // A bad id throws here, before it is looked for; an id that is merely unknown gives nothing.
  validate_session_id(session_id);
  return stored_->directories.find(session_id, stored_->directories.complete(scope));
}

// An id that already has a record gets that record back, with no write and no event, so the call
// can be repeated. The wishes of the second caller are dropped then.
SessionMetadata SessionStore::create_session(SessionScope scope, SessionMetadata wanted,
                                             const EventBus& events) {
  if (wanted.session_id.empty()) wanted.session_id = new_session_id();
  validate_session_id(wanted.session_id);
  scope = stored_->directories.complete(std::move(scope));
  {
    const fs::path directory = stored_->directories.for_writing(scope);
    // Held from the look to the write, so that two windows can't both find the id free and create
    // it.
    const auto lock = stored_->metadata.lock(directory);
    if (auto existing = stored_->metadata.read(directory, wanted.session_id)) {
      if (!existing->workspace_id) existing->workspace_id = scope.workspace_id;
      return *std::move(existing);
    }
    wanted.session_name = trimmed_or(wanted.session_name, kNewSessionTitle);
    wanted.agent_type = trimmed_or(wanted.agent_type, SessionMetadata().agent_type);
    wanted.created_at = wanted.last_active_at = now_ms();
    // Fills gaps only: a place that the caller put into the wanted record wins over the scope,
    // although the scope has chosen the directory.
    scope.fill(wanted);
    stored_->metadata.write(directory, wanted);
  }
  // The block has ended, so listeners hear of a session that is written and no longer locked.
  emit_session_created(events, wanted);
  return wanted;
}

std::optional<SessionMetadata> SessionStore::find_metadata(const std::string& session_id,
                                                           const SessionScope& scope) {
  const auto directory = find_directory(session_id, scope);
  auto session = directory ? stored_->metadata.read(*directory, session_id) : std::nullopt;
  if (session) complete_for_display(*directory, scope, *session);
  return session;
}

// Reads the record under the lock and lets the callback change it there, so no change of another
// window gets lost in between. The callback returns false when there is nothing to write; the
// session comes back either way.
SessionMetadata SessionStore::change_session(const std::string& session_id,
                                             const SessionScope& scope,
                                             const std::function<bool(SessionMetadata&)>& change) {
  if (const auto directory = find_directory(session_id, scope)) {
    const auto lock = stored_->metadata.lock(*directory);
    if (auto session = stored_->metadata.read(*directory, session_id)) {
      if (change(*session)) stored_->metadata.write(*directory, *session);
      return *std::move(session);
    }
  }
  // Reached without a directory as well as with one in which the record can't be found.
  throw not_found(session_id);
}

std::vector<SessionMetadata> SessionStore::list_sessions(SessionScope scope) {
  const SessionCatalog all = catalog(std::move(scope));
  std::vector<SessionMetadata> sessions;
  for (const SessionRecord& session : all.sessions) {
    if (!session->published_in_history()) continue;
    // The title is looked up where the session lies, which may be another directory than the
    // catalog's own.
    complete_for_display(all.directory_of(session->session_id), all.scope,
                         sessions.emplace_back(*session));
  }
  std::ranges::sort(sessions, latest_first);
  return sessions;
}

SessionCatalog SessionStore::catalog(SessionScope scope) {
  scope = stored_->directories.complete(std::move(scope));
  const auto directories = stored_->directories.all_of(scope);
  // Needs at least one directory from all_of(), as front() of an empty list is undefined. The
  // scope is moved away here, so the loop below uses the catalog's.
  SessionCatalog catalog{.bucket = SessionDirectories::bucket_of(directories.front()),
                         .directory = directories.front(),
                         .scope = std::move(scope)};
  for (const fs::path& directory : directories) {
    for (SessionRecord& session : stored_->sessions_in(directory, catalog.scope)) {
      // Notes just the sessions outside the first directory: with "a" in d1 and "b" in d2, the map
      // holds b and d2. The id has to be read before the next line moves the record.
      if (directory != catalog.directory) catalog.elsewhere[session->session_id] = directory;
      catalog.sessions.push_back(std::move(session));
    }
  }
  return catalog;
}

std::vector<SessionCatalog> SessionStore::catalogs() {
  std::vector<SessionCatalog> all;
  for (const fs::path& directory : stored_->directories.all()) {
    // Each directory is tried by itself, so one that fails is left out and the others are still
    // listed.
    attempt("sessions", "", [&] {
      all.push_back(catalog_in(*stored_, directory, stored_->directories.scope_of(directory)));
    });
  }
  return all;
}

std::optional<SessionCatalog> SessionStore::catalog_with(const std::string& session_id,
                                                         SessionScope scope) {
  validate_session_id(session_id);
  scope = stored_->directories.complete(std::move(scope));
  auto directory = stored_->directories.find(session_id, scope);
  if (!directory) return std::nullopt;
  return catalog_in(*stored_, *std::move(directory), std::move(scope));
}

std::string SessionStore::rename_session(const std::string& session_id, std::string_view title,
                                         const SessionScope& scope) {
  validate_session_id(session_id);
  if (is_blank(title)) throw Failure("Session title cannot be empty");
  return set_title(*this, session_id, scope, trim(title), true);
}

// Returns the title that holds afterwards, which is the old one when the user has chosen it. An
// unknown session throws for an ordinary title, but gives the usual new title when kImageTitle was
// suggested.
std::string SessionStore::suggest_title(const std::string& session_id, std::string_view title,
                                        const SessionScope& scope) {
  validate_session_id(session_id);
  title = trim(title);
  if (title.empty()) throw Failure("Session title cannot be empty");
  if (title != kImageTitle) return set_title(*this, session_id, scope, title, false);
  // A message with nothing but pictures says little, and one of the next may say more.
  const auto session = find_metadata(session_id, scope);
  const auto directory = find_directory(session_id, scope);
  if (!session || !directory) return std::string(kNewSessionTitle);
  const auto better = title_of_session(*directory, session_id);
  // Without anything better in the conversation, nothing is written and the present name stands.
  return better ? set_title(*this, session_id, scope, *better, false) : session->session_name;
}

void SessionStore::set_archived(const std::string& session_id, const SessionScope& scope,
                                bool archived) {
  change_session(session_id, scope, [&](SessionMetadata& session) {
    const auto wanted = archived ? SessionStatus::archived : SessionStatus::active;
    // exchange() gives the status from before, so archiving what is archived already returns false
    // and writes nothing.
    return std::exchange(session.status, wanted) != wanted;
  });
}

std::size_t SessionStore::archive_all(const SessionScope& scope, const EventBus& events) {
  const SessionScope complete = stored_->directories.complete(scope);
  std::size_t count = 0;
  for (const fs::path& directory : stored_->directories.all_of(complete)) {
    if (!fs::exists(directory)) continue;
    const auto lock = stored_->metadata.lock(directory);
    std::vector<SessionMetadata> sessions;
    for (const SessionRecord& session : stored_->sessions_in(directory, complete)) {
      if (!session->visible_in_navigation() || session->session_kind != SessionKind::standard) {
        continue;
      }
      sessions.push_back(*session);
      sessions.back().status = SessionStatus::archived;
    }
    // The changed records of a directory go out in one write, under the same lock as the reading,
    // so no change made in between is overwritten.
    if (!sessions.empty()) stored_->metadata.write(directory, sessions);
    for (const SessionMetadata& it : sessions) emit_session_changed(events, it.session_id);
    count += sessions.size();
  }
  return count;
}

// With fields, those of the given record are merged into the stored one; without them, or without
// a stored record, the given one is saved as a whole. An existing session that is saved whole
// sends no event.
void SessionStore::save_metadata(SessionMetadata session,
                                 const std::optional<UiSessionMetadataFields>& fields,
                                 SessionScope scope, const EventBus& events) {
  validate_session_id(session.session_id);
  if (fields && fields->empty()) throw Failure("At least one session metadata field is required");
  const auto fill_in = [](std::optional<std::string>& member, const auto& text) {
    if (!member) member = filled(text);
  };
  // The scope of the caller wins, and the record helps out where it is silent, so that the
  // directory can be found from the record alone.
  fill_in(scope.workspace_id, session.workspace_id);
  if (!scope.workspace_path) scope.workspace_path = path_text(session.workspace_path);
  fill_in(scope.remote_connection_id, session.remote_connection_id);
  fill_in(scope.remote_ssh_host, session.remote_ssh_host);
  scope = stored_->directories.complete(std::move(scope));

  bool is_new = false, is_marked = false;
  {
    const auto [directory, lock] = stored_->lock_to_save(session.session_id, scope);
    auto stored = stored_->metadata.read(directory, session.session_id);
    is_new = !stored;
    // A window that hasn't heard of the deletion may still save, and mustn't bring the session
    // back. The creation time tells such a late save from a new session of the same id.
    if (is_new && stored_->deletions.has(session.session_id, session.created_at)) return;
    if (stored && fields) {
      const Json before = to_json(*stored);
      merge_ui_metadata(*stored, session, *fields);
      // Compared as JSON, so a merge that changes nothing sends no event, though the record is
      // written all the same.
      is_marked = before != to_json(*stored);
      session = *std::move(stored);
    } else {
      forget_own_mark(session);
      // Zero counts as missing. The stored time comes first, so that a save without one doesn't
      // make an old session new.
      if (session.created_at == 0) session.created_at = stored ? stored->created_at : now_ms();
      if (session.last_active_at == 0) session.last_active_at = now_ms();
      session.agent_type = trimmed_or(session.agent_type, SessionMetadata().agent_type);
      scope.fill(session);
      // Once a subagent, a session stays one: a caller that saves a whole record without knowing
      // this can't turn it into a chat of its own. A stored relationship wins over the given one
      // for the same reason.
      if (stored && stored->session_kind == SessionKind::subagent) {
        session.session_kind = SessionKind::subagent;
        if (stored->relationship) session.relationship = stored->relationship;
      }
    }
    stored_->metadata.write(directory, session);
  }
  if (is_new) emit_session_created(events, session);
  if (is_marked) emit_session_changed(events, session.session_id);
}

// Runs the closers from last to first. The results have to be held for as long as the session must
// stay closed; delete_sessions() lets go of them after it has dealt with the conversations.
std::vector<std::shared_ptr<void>> SessionStore::close(const std::string& session_id) const {
  std::vector<std::shared_ptr<void>> closed;
  for (const CloseSession& close : closers_ | std::views::reverse) {
    closed.push_back(close(session_id));
  }
  return closed;
}

// First come those that take all ids at once, then the others for each id. Each is tried by
// itself, so one that fails doesn't keep the rest from forgetting.
void SessionStore::forget(const std::vector<std::string>& session_ids) const {
  const auto try_all = [](const auto& forgetters, const auto& gone, const std::string& name) {
    for (const auto& forget : forgetters) {
      attempt("sessions", "Not all of " + name + " is forgotten",
              [&] { forget(gone); });  // that brings no chat back
    }
  };
  try_all(all_forgetters_, session_ids, joined(session_ids, ", "));
  for (const std::string& id : session_ids) try_all(forgetters_, id, id);
}

bool SessionStore::was_deleted(const std::string& session_id) const {
  // Control sessions don't count as deleted, whatever is marked for their ids.
  return !is_control_session_id(session_id) && stored_->deletions.has(session_id);
}

void SessionStore::delete_session(const std::string& session_id, const SessionScope& scope,
                                  const EventBus& events) {
  const auto directory = find_directory(session_id, scope);
  if (!directory) {
    // Kept in a variable so that the session stays closed until its conversation is gone.
    const auto closed = close(session_id);
    stored_->deletions.add(session_id);
    forget({session_id});
    // Else a new session of that id would go on with the old conversation.
    delete_engine_session(stored_->engine.of(session_id));
    return;
  }
  // Another window may be taking the session back, and would leave half of it here.
  const auto wait = [](const EngineSession& session) {
    constexpr std::chrono::seconds kPatience(30);
    // Waits up to 30 seconds for a turn to end. If it doesn't, the throw leaves delete_sessions()
    // before any record is removed.
    auto alone = within(kPatience, [&] { return wait_for_turn(session); });
    if (!alone) throw Failure("This chat is still at work in another window. Stop it there first");
    return alone;
  };
  delete_sessions(
      *directory, {session_id}, wait, [](const auto&) { return true; }, events);
}

std::size_t SessionStore::delete_archived(const SessionScope& scope, const EventBus& events) {
  const SessionScope complete = stored_->directories.complete(scope);
  // Asked twice: here to collect the ids, and by delete_sessions() under the lock, as a session
  // may have left the archive by then. One that several connections claim is kept, since it may
  // belong to another workspace.
  const auto is_archived = [&](const SessionMetadata& session) {
    return session.status == SessionStatus::archived && !session.is_hidden_from_user_lists() &&
           !stored_->homes.is_claimed_by_several(session);
  };
  std::size_t count = 0;
  for (const fs::path& directory : stored_->directories.all_of(complete)) {
    std::vector<std::string> ids;
    for (const SessionRecord& session : stored_->sessions_in(directory, complete)) {
      if (is_archived(*session)) ids.push_back(session->session_id);
    }
    // Each is locked until it is gone, and a process may only have so many files open.
    constexpr std::size_t kAtOnce = 100;
    while (!ids.empty()) {
      // Batches come from the end, so erasing them moves no other id: 250 ids go as 100, 100 and
      // 50. Those that were passed over leave the list too, so the loop ends.
      const auto next = ids.end() - static_cast<std::ptrdiff_t>(std::min(ids.size(), kAtOnce));
      count += delete_sessions(directory, {next, ids.end()}, try_lock_turns, is_archived, events);
      ids.erase(next, ids.end());
    }
  }
  return count;
}

// Works on families: a session goes together with its helpers or stays with them. Returns the
// number of families, so a session with two helpers counts as one. The order of locks matters
// here, as each step may need what a later one would hold.
std::size_t SessionStore::delete_sessions(
    const fs::path& directory, std::vector<std::string> ids, const KeepTurnsOut& keep_turns_out,
    const std::function<bool(const SessionMetadata&)>& is_wanted, const EventBus& events) {
  const auto all = stored_->metadata.read_all(directory);
  const auto any_turn = [](const std::string&) { return true; };
  // A map, so an id given twice is deleted and counted once.
  std::map<std::string, std::vector<std::string>> families;  // each with its helpers
  for (std::string& id : ids) {
    auto helpers = helpers_of(id, all, any_turn);
    families.emplace(std::move(id), std::move(helpers));
  }
  // Ending what goes on in them takes locks of its own.
  std::vector<std::vector<std::shared_ptr<void>>> closed;
  for (const auto& [id, helpers] : families) {
    closed.push_back(close(id));
    for (const std::string& helper : helpers) closed.push_back(close(helper));
  }
  // What runs in this process has ended, so whatever goes on belongs to another one. It may need
  // the lock of the metadata to end.
  std::vector<FileLock> alone;
  // True drops the family, which then keeps its records: a turn of another process goes on there.
  // Without notes there is nothing to lock, and the family stays in the deletion. The locks in
  // "alone" are held until the method returns.
  std::erase_if(families, [&](const auto& family) {
    const EngineSession session = stored_->engine.of(family.first);
    try {
      if (!fs::exists(session.notes())) return false;
      auto lock = keep_turns_out(session);
      if (lock) alone.push_back(*std::move(lock));
      return !lock;
    } catch (const std::system_error& error) {
      // Another window may be at work there, unless it has just deleted the session.
      if (error.code() != std::errc::no_such_file_or_directory) throw;
      // The file vanished between the check and the lock, so no turn is left to wait for and the
      // rest can still be cleared away.
      return false;
    }
  });
  std::vector<std::string> gone;
  {
    const auto lock = stored_->metadata.lock(directory);
    // Others may have taken one out of the archive since.
    std::erase_if(families, [&](const auto& family) {
      const auto session = stored_->metadata.read(directory, family.first);
      // A session without a record stays in, so that what is left of its conversation goes too.
      return session && !is_wanted(*session);
    });
    for (const auto& [id, helpers] : families) {
      gone.push_back(id);
      gone.insert(gone.end(), helpers.begin(), helpers.end());
    }
    // First, since this may fail: then nothing has happened to the conversations.
    stored_->metadata.remove(directory, gone);
    // A window may be waiting for the lock to save one of them.
    for (const std::string& id : gone) stored_->deletions.add(id);
  }
  bool is_done = true;
  forget(gone);
  for (const std::string& id : gone) {
    // The &= runs the attempt for each id even after a failure, so one stubborn conversation
    // doesn't keep the others.
    is_done &= attempt<fs::filesystem_error>("sessions", "", [&] {
      delete_engine_session(stored_->engine.of(id));
    });  // the next start goes on with it
  }
  closed.clear();
  for (const std::string& id : gone) emit_session_deleted(events, id);
  // Swept only when all conversations are gone: finish_deletions() asks metadata.removed() for
  // what is left to do in this directory.
  if (is_done) stored_->metadata.sweep(directory);
  return families.size();
}

// Works in two passes: over the conversations whose ids are marked as deleted, then over the
// records that each directory lists as removed. Both skip an id that some directory still has.
void SessionStore::finish_deletions() {
  // Another window may have been killed before it removed them.
  std::error_code error;
  // With an error code, a directory that can't be opened gives no entries instead of throwing.
  for (const auto& entry : fs::directory_iterator(stored_->engine.directory, error)) {
    const std::string id = entry.path().filename();
    if (!stored_->deletions.has(id) || stored_->directories.find(id, {})) continue;
    // Whoever works without a record may have begun another conversation of that id since.
    std::error_code gone;
    const auto written = fs::last_write_time(stored_->engine.of(id).history(), gone);
    // For an id deleted at 100, a history written at 105 is a newer conversation and stays.
    // Without a history there is no such sign, and the rest is removed.
    if (!gone && !stored_->deletions.has(id, written)) continue;
    attempt("sessions", "", [&] {
      if (!has_turn(stored_->engine.of(id))) delete_engine_session(stored_->engine.of(id));
    });  // the next start goes on with it
  }
  // After the loop above, which still asks for the marks.
  stored_->deletions.sweep();
  for (const fs::path& directory : stored_->directories.all()) {
    attempt<Failure>("sessions", "", [&] {
      for (const std::string& id : stored_->metadata.removed(directory)) {
        if (stored_->directories.find(id, {})) continue;
        forget({id});
        delete_engine_session(stored_->engine.of(id));
      }
      // Not reached when a deletion above throws, so the next start finds the same ids again.
      stored_->metadata.sweep(directory);
    });
  }
}

// For a session, its directory has to exist already. Without one, the directory of the workspace
// is meant, and is made when missing.
fs::path SessionStore::storage_directory(const SessionScope& scope,
                                         const std::optional<std::string>& session_id) {
  if (!scope.workspace_id && !scope.workspace_path) throw Failure("Workspace ID is required");
  if (session_id) {
    const auto directory = find_directory(*session_id, scope);
    if (directory) return *directory / *session_id;
    throw Failure("The session has no stored directory in this workspace");
  }
  fs::path directory = stored_->directories.of(stored_->directories.complete(scope));
  std::error_code error;
  fs::create_directories(directory, error);
  if (error) throw Failure("Failed to create session storage directory: " + error.message());
  return directory;
}

bool SessionStore::belongs_to(const SessionMetadata& session, const SessionScope& scope) const {
  return stored_->homes.fits(session, stored_->directories.complete(scope));
}

// Moves a session to the scope that new_home() names and returns its new record. Nothing means
// that it stayed, either because it belongs where it is or because it can't be moved just now.
std::optional<SessionMetadata> SessionStore::settle(const std::string& session_id,
                                                    const SessionScope& scope) {
  validate_session_id(session_id);
  const SessionScope complete = stored_->directories.complete(scope);
  const auto before = stored_->directories.find(session_id, complete);
  const auto known = before ? stored_->metadata.read(*before, session_id) : std::nullopt;
  const auto place = known ? stored_->homes.new_home(*known, complete) : std::nullopt;
  if (!place) return std::nullopt;

  const fs::path after = stored_->directories.for_writing(*place);
  fs::create_directories(after);
  // The lesser path is locked first, whichever way the session goes. Two windows moving sessions
  // between d1 and d2 in opposite directions both begin with d1, so neither waits for the other
  // forever.
  const auto first = stored_->metadata.lock(std::min(*before, after));
  const auto second = *before == after
                          ? std::nullopt
                          : std::optional(stored_->metadata.lock(std::max(*before, after)));
  const auto writer = try_lock_session(*before, session_id);
  auto session = stored_->metadata.read(*before, session_id);
  // Within one directory the session has to be there still; for a move, the new place has to be
  // free. Otherwise, or when somebody else is writing, all stays as it is.
  if (!writer || !session || fs::exists(after / session_id) != (*before == after)) {
    return std::nullopt;
  }
  // fill() leaves alone what is set, so the old places have to go first or they would win over the
  // new ones.
  for (auto* member :
       {&session->workspace_id, &session->workspace_path, &session->project_workspace_id,
        &session->project_workspace_path, &session->remote_connection_id, &session->remote_ssh_host,
        &session->workspace_hostname}) {
    member->reset();
  }
  // Asks the record read earlier, as the remote members of this one have just been cleared.
  if (!is_elsewhere(*known)) session->execution_target.reset();
  place->fill(*session);
  if (*before != after) {
    std::error_code ignored;
    fs::remove(*before / "index.json", ignored);  // which is made anew from what is there
    // Follows the removal of the index, so no old index goes on naming a session that has left.
    fs::rename(*before / session_id, after / session_id);
  }
  // Written last, under both locks, into the directory where the session now lies.
  stored_->metadata.write(after, *session);
  return session;
}

}  // namespace brask
