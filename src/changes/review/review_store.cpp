/*
 * Finds the directory of records that belongs to a request, and holds its lock while they are
 * read, changed and saved. scope_of() chooses among the ids by which a workspace may be known,
 * hold() takes the locks, and open() gives an OpenReview, which takes the cached ReviewFiles out
 * of the store and puts them back if nothing is left unsaved. Changes go through edit() and
 * forget(), which note what save() has to write; save_and_clean() then also removes the blobs that
 * nothing names any more.
 */
#include "changes/review/review_store.h"

#include <sys/stat.h>

#include <algorithm>
#include <iterator>
#include <system_error>

#include "base/files/change_time.h"
#include "base/files/copy_file.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/log/attempt.h"
#include "base/text/charset.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "changes/review/command_losses.h"
#include "changes/undo/file_state.h"
#include "changes/undo/rollback_journal.h"
#include "changes/undo/turn_steps.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/project.h"
#include "workspaces/catalog/renamed_projects.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kDigestLength = 64;

std::set<std::string> named_contents(const ReviewIndex& index) {
  std::set<std::string> named;
  for (const auto& [id, session] : index.sessions) named.merge(contents_of(session.operations));
  return named;
}

// The name of a content ends with its digest, so that one is known that a power cut has cut short.
// Those of the first versions don't.
bool is_whole(const std::string& blob_id, const FileState& blob) {
  // For "a-b-c" this is "c". Without a '-', rfind() gives npos, and npos + 1 wraps to 0, so the
  // whole name is taken.
  const std::string_view digest = std::string_view(blob_id).substr(blob_id.rfind('-') + 1);
  return digest.size() != kDigestLength ||
         digest == (blob.content ? digest_of(blob) : digest_at(blob.stored_at));
}

// How a path stands in for the id of a workspace: links resolved, no slash at the end.
std::string review_id_of_path(const std::string& path) {
  // scopes_of() leaves out an empty id.
  if (is_blank(path)) return "";
  std::string id = canonical_workspace_root_norm(path);
  while (id.size() > 1 && id.ends_with('/')) id.pop_back();
  return id;
}

// The records are for all working trees of a project, and that of the first worker soon goes.
std::string lasting_place(const ReviewScope& scope) {
  const fs::path place = scope.workspace_path;
  const bool is_linked = !scope.is_remote && place.is_absolute() && linked_tree_around(place);
  return is_linked ? main_directory(place).native() : scope.workspace_path;
}

}  // namespace

// Records that were found by listing directories are known by the directory's name alone, which
// then is the key as it stands.
std::string ReviewScope::key() const {
  return directory_name.empty() ? readable_key(workspace_id) : directory_name;
}

ReviewScope ReviewStore::scope_of(const Json& request) {
  const auto text = [&](MemberNames names) { return filled_deciding_text(request, names); };
  return scope_of({.workspace_id = text({"workspaceId", "workspace_id"}),
                   .workspace_path = deciding_path(request, {"workspacePath", "workspace_path"}),
                   .remote_connection_id = text({"remoteConnectionId", "remote_connection_id"}),
                   .remote_ssh_host = text({"remoteSshHost", "remote_ssh_host"})},
                  text({"sessionId", "session_id"}).value_or(""));
}

// What the request names goes before what the stored session says, and a path that is still
// lacking comes from the catalog. From these a list of candidates is made, the usual one first. If
// records on disk leave a choice, the first candidate that has edits of the session wins.
ReviewScope ReviewStore::scope_of(const SessionScope& named, const std::string& session_id) {
  SessionMetadata session;
  if (!is_blank(session_id)) {
    attempt<Failure>("changes", "No such session is ever stored", [&] {
      session = sessions_.find_metadata(session_id, named).value_or(session);
    });
  }
  const auto first = [](const auto& one, const auto& other) { return filled(one ? one : other); };
  const auto id = first(named.workspace_id, session.workspace_id);
  auto path = first(named.workspace_path, session.workspace_path);
  const auto connection = first(named.remote_connection_id, session.remote_connection_id);
  const auto workspace = workspaces().find_workspace_any(id.value_or(""));
  if (!path && workspace) path = workspace->root_path;

  std::vector<ReviewScope> scopes;
  if (connection || named.is_remote() || (workspace && workspace->has_remote_identity())) {
    if (id) scopes.push_back({*id, path.value_or(""), true, connection});
    // Connection "c1" and path "/srv/app" give the id "c1:/srv/app".
    if (connection && path) scopes.push_back({*connection + ":" + *path, *path, true, connection});
  } else if (path) {
    scopes = scopes_of(id, *path);
  }
  // Nobody may have said that the path is another machine's.
  if (others_ && path) {
    for (const OpenedRemoteDirectory& it : others_->opened()) {
      if (it.path != *path || (connection && it.connection != *connection)) continue;
      if (it.workspace_id) scopes.push_back({*it.workspace_id, it.path, true, it.connection});
      scopes.push_back({it.connection + ":" + it.path, it.path, true, it.connection});
    }
  }
  if (scopes.empty()) return {.workspace_id = id.value_or("default")};

  // This has to be a copy, since the list grows and shrinks below.
  const ReviewScope usual = scopes[0];
  // Who names the machine and a path may not know the id by which the agent's work is on record.
  if (usual.is_remote && !is_blank(session_id)) {
    for (const fs::path& records : all_records()) {
      if (!fs::exists(ReviewFiles::edits_path(records, session_id))) continue;
      scopes.push_back({"", usual.workspace_path, true, connection, records.filename()});
    }
  }
  // Records that don't exist yet can't hold the session, and opening them would only take locks
  // for nothing.
  std::erase_if(scopes, [&](const auto& it) { return !fs::exists(directory_of(it)); });
  const bool is_clear = scopes.empty() || (scopes.size() == 1 && scopes[0].key() == usual.key());
  if (is_clear) return usual;
  for (const ReviewScope& it : scopes) {
    // The opened review is a temporary, so its lock is released before the next candidate is
    // opened.
    if (!is_blank(session_id) && open(it).index().sessions.contains(session_id)) return it;
  }
  // What another machine has under the same path is only found by a session's edits.
  return scopes[0].is_remote == usual.is_remote ? scopes[0] : usual;
}

// The order is that of preference: the id that was given, that of a listed project, the root of
// the project, the path itself. With no id given, the path /w/app/src in a listed project "p1"
// with root /w/app gives "p1", "/w/app" and "/w/app/src", if no links are involved. An id that
// comes up twice is added once.
std::vector<ReviewScope> ReviewStore::scopes_of(const std::optional<std::string>& workspace_id,
                                                const std::string& workspace_path) const {
  std::vector<ReviewScope> scopes;
  const auto add = [&](const std::string& id) {
    const auto is_same = [&](const ReviewScope& it) { return it.workspace_id == id; };
    if (!id.empty() && std::ranges::none_of(scopes, is_same)) {
      scopes.push_back({id, workspace_path});
    }
  };
  add(workspace_id.value_or(""));
  const Project project = project_of(workspaces(), workspace_path);
  if (project.is_listed) add(project.id);
  add(review_id_of_path(project.root));
  add(review_id_of_path(workspace_path));
  return scopes;
}

std::map<fs::path, ReviewScope> ReviewStore::scopes_around(const std::set<fs::path>& files) const {
  std::set<fs::path> folders;
  for (const fs::path& file : files) {
    // For /a/b/c.txt this visits /a/b and /a, and stops at the root, which has no relative part.
    for (fs::path at = file.parent_path(); at.has_relative_path(); at = at.parent_path()) {
      // A folder that is in the set already has brought all its parents along.
      if (!folders.insert(at).second) break;
    }
  }
  std::map<fs::path, ReviewScope> scopes;
  for (const fs::path& folder : folders) {
    for (const ReviewScope& it : scopes_of(std::nullopt, folder)) {
      // Several folders may lead to the same records. Going by directory lists these once, with
      // the scope found first.
      if (fs::exists(directory_of(it))) scopes.emplace(directory_of(it), it);
    }
  }
  return scopes;
}

ReviewStore::Hold ReviewStore::hold(const std::vector<ReviewScope>& scopes) {
  std::set<std::string> keys;  // in one order for everybody
  // The set also drops doubles, so no lock is asked for twice: the keys b, a, b are locked as a,
  // b.
  for (const ReviewScope& scope : scopes) keys.insert(scope.key());
  Hold hold;
  for (const std::string& key : keys) {
    hold.turns_.push_back(turns_.lock(key));
    hold.locks_.push_back(lock_json_file(directory_ / key));
  }
  return hold;
}

std::vector<fs::path> ReviewStore::all_records() const {
  std::vector<fs::path> all = entries_in(directory_);
  std::error_code error;
  // What can't be looked at counts as no directory and is left out.
  std::erase_if(all, [&](const fs::path& it) { return !fs::is_directory(it, error); });
  return all;
}

// The caller holds the lock of the records. The files change beneath any cached ReviewFiles, which
// notice it by the stamps at their next read().
void ReviewStore::follow(const fs::path& records, const ProjectMove& move) {
  move.follow_in(records / "index.json");
  for (const fs::path& it : entries_in(records / "edits")) {
    if (it.extension() == ".json") move.follow_in(it);
  }
}

void ReviewStore::follow_file(const fs::path& from, const fs::path& to) {
  attempt("changes", "The edits of " + from.string() + " keep its old name", [&] {
    const ProjectMove move{from.lexically_normal(), to.lexically_normal()};
    // The file has moved already, so the records are looked for around its new place. They are
    // held one after the other, never two at once.
    for (const auto& [records, scope] : scopes_around({to})) {
      const Hold held = hold({scope});
      follow(records, move);
      TurnSteps::follow(records, {move});
    }
    // Nobody else has removed what was in the folder.
    std::vector<fs::path> gone;
    for (const auto& [file, loss] : lost_with(to).kept) {
      // With `from` /w/a and `to` /w/b, the file /w/b/x/y.txt gives /w/a/x/y.txt.
      gone.push_back(from / file.lexically_relative(to));
    }
    user_writes_.take(gone);
  });
}

void ReviewStore::follow(const ProjectMove& move) {
  move.follow_in(user_writes_.file());
  undos_.follow(move);
  for (const fs::path& records : all_records()) {
    // hold() needs only the key, and the directory's name is one, so nothing has to be read before
    // the lock is taken.
    const Hold held = hold({ReviewScope{.directory_name = records.filename()}});
    follow(records, move);
    for (const fs::path& it : entries_in(records / "steps")) {
      if (it.extension() == ".json") move.follow_in(it);
    }
  }
  // Where the workspace had no id, it went by its path.
  const ReviewScope before{.workspace_id = move.before}, now{.workspace_id = move.now};
  std::error_code error;
  // Records that the new path already has are not replaced. Where the workspace had an id there is
  // nothing to rename, so an error here is ignored.
  if (!fs::exists(directory_of(now), error))
    fs::rename(directory_of(before), directory_of(now), error);
}

void ReviewStore::forget(const std::string& session_id) {
  for (const fs::path& records : all_records()) {
    attempt("changes", "Edits of " + session_id + " stay", [&] {
      // As in a look at all that is kept, nobody is held up by the records of other sessions. Most
      // say nothing of this one, and are long.
      const std::string index = read_json_text(records / "index.json").value_or("");
      // One of four signs is enough: a file of edits, a file of steps, contents that are still
      // coming, or the id in the index, which may still hold old edits. The quotes keep "s1" from
      // being found in "s12".
      const bool may_know = fs::exists(ReviewFiles::edits_path(records, session_id)) ||
                            fs::exists(TurnSteps::path(records, session_id)) ||
                            !entries_in(ReviewFiles::coming_contents(records)).empty() ||
                            index.find('"' + session_id + '"') != index.npos;
      if (!may_know) return;
      // The index may be lost that says whose these are. Edits that are being taken back go back
      // first, with all that this needs.
      OpenReview review = open({.directory_name = records.filename()});
      TurnSteps::retire(records, session_id);
      // forget() does nothing for a session that isn't in the index. edit() puts it there first,
      // so that save() removes its file in any case.
      review.edit(session_id);
      review.forget(session_id);
      review.save_and_clean();
    });
  }
  undos_.forget_chat(session_id);
}

void ReviewStore::forget_deleted() {
  for (const fs::path& records : all_records()) {
    attempt("changes", "Steps of deleted chats stay", [&] { TurnSteps::forget_retired(records); });
  }
  undos_.forget_old_chats();
}

// A caller that already holds the scope passes its hold, which several reviews can share. Such a
// hold has to include this scope, as it is used without a look.
OpenReview ReviewStore::open(const ReviewScope& scope, std::shared_ptr<const Hold> held) {
  if (!held) held = std::make_shared<const Hold>(hold({scope}));
  return {*this, scope, std::move(held)};
}

OpenReview::OpenReview(ReviewStore& store, const ReviewScope& scope,
                       std::shared_ptr<const ReviewStore::Hold> held)
    : store_(store), hold_(std::move(held)), scope_(scope), directory_(store.directory_of(scope)) {
  const std::string key = scope.key();
  {
    const auto all = store.known_.lock();
    // Taken out of the cache, the records belong to this review alone. The cache is locked only
    // for this moment, not while files are read. If anything below throws, they are gone from
    // memory and the next review reads them from disk.
    if (auto* const known = all->find(key)) files_ = std::move(*known);
    all->erase(key);
  }
  if (!files_) files_ = std::make_unique<ReviewFiles>(directory_);
  for (const auto& [path, why] : files_->read()) {
    // Where no session has a file of its own, all was in this one: the contents go along, which
    // nothing would name any more.
    const bool is_all = path.parent_path() == directory_ && !fs::exists(directory_ / "edits");
    set_aside(is_all ? directory_ : path, why);
  }
  // Whoever has asked so far may have known no more than the id.
  const auto learn = [&](auto& known, const auto& told) {
    // The comparison has to come before the assignment, and |= keeps what an earlier call has
    // found.
    is_index_unsaved_ |= known != told;
    known = told;
  };
  ReviewIndex& index = files_->index;
  if (index.workspace_id.empty()) learn(index.workspace_id, scope.workspace_id);
  if (index.workspace_path.empty()) learn(index.workspace_path, lasting_place(scope));
  // Id and path are filled in once and then stay, whereas a connection is replaced by one that the
  // scope names.
  if (scope.connection_id) learn(index.connection_id, scope.connection_id);
  // A caller may not have known that the files are elsewhere. From here on the record decides, so
  // that no file of the same path on this machine is touched.
  if (index.connection_id) scope_.is_remote = true;
  if (scope_.is_remote) return;
  // A daemon may have died while files were going back.
  RollbackJournals(store.workspaces().roots()).recover_files(index.workspace_path);
  take_up_lost_edits();
}

OpenReview::~OpenReview() {
  // Only what matches the disk goes back into the cache. After a failed save the changes are
  // dropped with this object. Members are destroyed after this body, so the hold still lasts while
  // the records are put back.
  if (files_ && unsaved_.empty() && !is_index_unsaved_) {
    store_.known_.lock()->put(scope_.key(), std::move(files_));
  }
}

// Adds the session if there is none, and has save() write it even if the caller then changes
// nothing. The reference stays good while other sessions come and go, as a std::map doesn't move
// its elements, but not beyond forget() of this one.
SessionEdits& OpenReview::edit(const std::string& session_id) {
  unsaved_.insert(session_id);
  SessionEdits& session = files_->index.sessions[session_id];
  session.session_id = session_id;
  return session;
}

bool OpenReview::forget(const std::string& session_id) {
  const auto session = index().sessions.find(session_id);
  if (session == index().sessions.end()) return false;
  // The id stays noted though the session goes: save() finds no such session and removes its file.
  unsaved_.insert(session_id);
  files_->index.sessions.erase(session_id);
  return true;
}

void OpenReview::save() {
  // If this throws, the notes of what is unsaved stay, and the destructor won't cache these
  // records.
  files_->save(unsaved_, is_index_unsaved_);
  unsaved_.clear();
  is_index_unsaved_ = false;
}

void OpenReview::save_and_clean() {
  // Saving comes first, so that no content is removed while the records on disk still name it. If
  // it fails, nothing is removed.
  save();
  auto named = named_contents(index());
  // Chats may go back beyond what the user has accepted.
  for (const auto& [id, session] : index().sessions) {
    named.merge(contents_of(TurnSteps::read(directory_, id).steps));
  }
  std::error_code error;  // what can't be removed now goes another time
  for (const fs::path& it : entries_in(ReviewFiles::coming_contents(directory_))) {
    // Only those of a process that was killed get old.
    constexpr std::uint64_t kDay = 24 * 60 * 60 * 1000;
    // What changed 25 hours ago goes, and what changed 23 hours ago stays, since its writer may
    // still be at work.
    if (change_time(it) + kDay < now_ms()) fs::remove(it, error);
  }
  for (const char* const place : {"blobs", "blobs/edits"}) {
    for (const fs::path& it : entries_in(directory_ / place)) {
      // The stem of "x-1.dat" is the blob id "x-1". "blobs" has folders in it as well, which must
      // stay.
      if (!named.contains(it.stem().native()) && !fs::is_directory(it, error)) {
        fs::remove(it, error);
      }
    }
  }
}

// The same path on this machine would be a different file, so a remote one is refused before a
// place is made of it.
fs::path OpenReview::resolve(const std::string& file_path) const {
  if (scope_.is_remote) {
    throw Failure(fill_in("File '{}' is on another machine", file_path));
  }
  return place_of(file_path);
}

// Null means that the files are on this machine. If they are elsewhere but nobody can say where,
// it throws.
std::unique_ptr<const RemoteHost> OpenReview::machine() const {
  if (!scope_.is_remote) return nullptr;
  if (!store_.others_ || !index().connection_id) {
    throw Failure("These files are on another machine that isn't known");
  }
  return store_.others_->find(*index().connection_id);
}

void OpenReview::require_workspace() const {
  const std::string& root = index().workspace_path;
  if (!scope_.is_remote && root.starts_with('/')) require_project_at(store_.workspaces(), root);
  require_disk();
}

// Tells a folder that was emptied from the bare mount point of a disk that is away. If a step left
// a file in the folder, removing it later would have changed the folder after that step. So a
// folder that last changed at 10000 can't be the one where a step left a file at 15000, and this
// throws. A step at 11500 proves nothing, being within the 2000 that times may be off. A folder
// that is missing or unreadable passes.
void OpenReview::require_disk() const {
  constexpr std::uint64_t kInexact = 2000;  // some disks know only every other second
  const fs::path root = index().workspace_path;
  std::error_code error;
  if (scope_.is_remote || !root.is_absolute() || !fs::is_empty(root, error) || error) return;
  // Whoever removes a file from a folder changes that.
  const std::uint64_t changed = change_time(root / ".");
  for (const TurnSteps& all : TurnSteps::read_since(directory_, changed)) {
    const bool is_another = std::ranges::any_of(all.steps, [&](const TurnStep& it) {
      return it.file_path && !it.after.empty() && it.ended_at_ms > changed + kInexact &&
             is_within(place_of(*it.file_path), root);
    });
    if (is_another) {
      throw Failure(fill_in("The folder {} is empty. Is its disk connected?", root.native()));
    }
  }
}

fs::path OpenReview::place_of(const std::string& file_path) const {
  if (!file_path.starts_with('/') && !index().workspace_path.starts_with('/')) {
    throw Failure(fill_in("File '{}' is in a workspace that isn't known", file_path));
  }
  // An absolute `file_path` replaces the root here. With the root /w, "src/../a.c" gives /w/a.c.
  return (fs::path(index().workspace_path) / file_path).lexically_normal();
}

// Looks for the form in which an edit has the path: first in the working tree of whoever asks,
// then as it was named, then under the recorded root. Asked from /w/two, "a.c" is /w/two/a.c if
// that was edited, even if /w/a.c was too. If no form is known, the name comes back unchanged.
std::string OpenReview::recorded_path(const std::string& named) const {
  const auto is_known = [&](const std::string& path) { return first_edit(path) != nullptr; };
  // The edits in all working trees of a project are here.
  if (!scope_.is_remote && !named.starts_with('/') && scope_.workspace_path.starts_with('/')) {
    const std::string asked = resolved_path(scope_.workspace_path, named);
    if (is_known(asked)) return asked;
  }
  if (scope_.is_remote || is_known(named)) return named;
  const std::string resolved = resolved_path(index().workspace_path, named);
  return is_known(resolved) ? resolved : named;
}

bool OpenReview::is_same_file(const std::string& a, const std::string& b) const {
  if (a == b) return true;
  const auto name = [](std::string_view path) { return path.substr(path.rfind('/') + 1); };
  if (name(a) != name(b)) return false;
  // Many files may be called "index.ts", and each is compared with all others.
  const auto is_normal = [](std::string_view path) {
    // A hidden file such as /w/.env fails this test too, but that only costs the longer comparison
    // below.
    return path.starts_with('/') && path.find("//") == path.npos && path.find("/.") == path.npos;
  };
  // Two normal paths that differ as text are different files. What is left are pairs such as
  // "src/a.c" and "/w/src/a.c" with the root /w. Links aren't resolved.
  if (is_normal(a) && is_normal(b)) return false;
  const fs::path root = index().workspace_path;
  return (root / a).lexically_normal() == (root / b).lexically_normal();
}

// Gives edits the same number if they are on the same file, even across moves. Say e1 edits a.c,
// e2 moves it to b.c, and e3 makes a new a.c. e1 gets 0, e2 takes over the 0 of a.c, and e3 gets
// 2, because a.c had been left. The numbers come from the count of edits so far, so they may have
// gaps.
std::map<std::string, std::size_t> OpenReview::files_of_edits(const std::string& session_id) const {
  const fs::path root = index().workspace_path;
  std::map<fs::path, std::size_t> last;  // which file was last at each place
  std::set<fs::path> left;               // the places from which one was moved
  std::map<std::string, std::size_t> files;
  for (const OperationRecord& it : edits_of(session_id)) {
    const fs::path here = (root / it.file_path).lexically_normal();
    if (it.moved_from) {
      last[here] = last.try_emplace(*it.moved_from, files.size()).first->second;
      left.insert(*it.moved_from);
    } else if (left.contains(here) || !last.contains(here)) {
      last[here] = files.size();
    }
    // Something is at this place again, so later edits here belong to it.
    left.erase(here);
    files[it.operation_id] = last[here];
  }
  return files;
}

std::function<bool(const OperationRecord&)> OpenReview::edits_file(
    const std::string& session_id, const std::string& file_path) const {
  const auto files = files_of_edits(session_id);
  std::optional<std::size_t> file;
  for (const OperationRecord& it : edits_of(session_id)) {
    // The loop goes on to the last match, so a path means the file that was there last. In the
    // example of files_of_edits(), a.c stands for e3 alone, and b.c for e1 and e2.
    if (is_same_file(it.file_path, file_path)) file = files.at(it.operation_id);
  }
  // The numbers are copied into the function, so it still works once the edits are changed or
  // removed. If no edit matched, `file` is empty and the answer is false for every edit.
  return [=](const OperationRecord& it) {
    const auto known = files.find(it.operation_id);
    return known != files.end() && known->second == file;
  };
}

// Works out what the file held before the edits that are still up for review, from the steps of
// all chats in the order they ended. A step counts as open if an edit of the same file has the
// same time in milliseconds.
std::optional<RecordedState> OpenReview::baseline_of(const std::string& file_path) const {
  const fs::path place = (fs::path(index().workspace_path) / file_path).lexically_normal();
  auto steps = steps_of_others(TurnSteps::read_of_chats(directory_), "", place, 0);
  std::ranges::stable_sort(steps, {}, &TurnStep::ended_at_ms);
  const auto is_open = [&](const TurnStep& step) {
    return std::ranges::any_of(index().sessions, [&](const auto& session) {
      return std::ranges::any_of(session.second.operations, [&](const OperationRecord& it) {
        return it.time_ms() == step.ended_at_ms && is_same_file(it.file_path, file_path);
      });
    });
  };
  std::optional<std::string> text;  // its digest
  for (const TurnStep& it : steps) {
    if (!text) text = it.before;
    // Say the file held A, an accepted step made it B, and one still open made it C: the result is
    // B. A later accepted step that made it D gives D.
    if (!it.is_gone && !is_open(it)) text = it.after;
  }
  if (!text) return std::nullopt;
  RecordedState then{.existed = !text->empty()};
  for (const std::string& it : contents_of(std::vector<TurnStep>{{.after = *text}}))
    then.blob_id = it;
  return then;
}

// Looks through all sessions, since each is in order only within itself. The pointer leads into
// the index and is good until the edits of that session change.
const OperationRecord* OpenReview::first_edit(const std::string& file_path) const {
  const OperationRecord* first = nullptr;
  for (const auto& [id, session] : index().sessions) {
    for (const OperationRecord& it : session.operations) {
      if (!is_same_file(it.file_path, file_path)) continue;
      if (!first || it.time() < first->time()) first = &it;
    }
  }
  return first;
}

const std::vector<OperationRecord>& OpenReview::edits_of(const std::string& session_id) const {
  // Lets a session without edits be answered by reference too.
  static const std::vector<OperationRecord> none;
  const auto session = index().sessions.find(session_id);
  return session == index().sessions.end() ? none : session->second.operations;
}

const OperationRecord& OpenReview::edit_of(const std::string& session_id,
                                           const std::string& id) const {
  const auto& all = edits_of(session_id);
  const auto found = std::ranges::find(all, id, &OperationRecord::operation_id);
  if (found == all.end()) throw Failure("Operation not found: " + id);
  return *found;
}

const OperationRecord* OpenReview::last_edit(const std::string& session_id,
                                             const std::string& file_path) const {
  const auto& all = edits_of(session_id);
  // Edits are in the order they were done, so the first match from the end is the latest.
  const auto last = std::find_if(all.rbegin(), all.rend(), [&](const OperationRecord& it) {
    return is_same_file(it.file_path, file_path);
  });
  return last == all.rend() ? nullptr : &*last;
}

fs::path OpenReview::blob_path(const std::string& blob_id) const {
  const fs::path name = blob_id;
  // The id comes from a record and becomes part of a path, so it has to be one plain name. "../x"
  // and "a/b" differ from their own filename() and are refused.
  if (name.filename() != name || name.empty() || name == "." || name == "..") {
    throw Failure("Invalid snapshot blob identity");
  }
  const fs::path apart = ReviewFiles::content_apart(directory_, blob_id);
  // A content that is in neither folder gets its path in the older one, where the caller then
  // finds nothing.
  return fs::exists(apart) ? apart : ReviewFiles::content_path(directory_, blob_id);
}

std::vector<TurnSteps> OpenReview::steps_since(std::uint64_t moment) const {
  auto all = TurnSteps::read_since(directory_, moment);
  // What the user wrote is added like one more session, so that callers needn't treat it apart.
  all.push_back(store_.user_writes_.since(moment));
  return all;
}

std::vector<TurnStep> OpenReview::steps_of_others(const std::vector<TurnSteps>& all,
                                                  const std::string& session_id,
                                                  const fs::path& place,
                                                  std::uint64_t since) const {
  // Steps may name the file by its real path or by one through links, so both are compared below.
  const fs::path real = without_links(place);
  std::vector<TurnStep> theirs;
  for (const TurnSteps& session : all) {
    if (session.session_id == session_id) continue;
    std::ranges::copy_if(session.steps, std::back_inserter(theirs), [&](const TurnStep& it) {
      // A step that ended up to one tick before `since` still counts, as clocks are no finer than
      // that.
      return it.file_path && since <= it.end() + kClockTick &&
             (real == *it.file_path || is_same_file(*it.file_path, place));
    });
  }
  return theirs;
}

RecordedState OpenReview::keep(const FileState& state) {
  RecordedState kept{state.exists, std::nullopt, state.link, state.mode};
  const bool is_stored = !state.stored_at.empty();
  // A missing file, a link and a file that couldn't be read get no blob. For a link, where it
  // leads is on record instead.
  if (!state.exists || state.link || (!state.content && !is_stored)) return kept;
  const std::string digest = digest_of(state);
  kept.blob_id = content_of(digest);
  const fs::path path = ReviewFiles::content_apart(directory_, *kept.blob_id);
  // The same content is stored once. Its digest is taken again from the disk, so that a damaged
  // copy isn't relied on.
  if (digest_at(path) == digest) return kept;
  fs::remove(path);  // it was damaged
  fs::create_directories(path.parent_path());
  // The text in memory is written if there is no stored file, or if that has another size and so
  // isn't the same content.
  if (state.content && !(is_stored && fs::file_size(state.stored_at) == state.content->size())) {
    replace_file(path, *state.content, {kOwnerOnly});
  } else if (is_within(state.stored_at, directory_) && fs::hard_link_count(state.stored_at) == 1) {
    keep_file_at(state.stored_at, path);
    // The file came with permissions of its own. Those that matter are in `kept.mode`, and the
    // blob is for the owner only.
    fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write);
  } else {  // whoever writes the file by another name of it would write what is kept
    copy_file_to(state.stored_at, path);
  }
  return kept;
}

FileState OpenReview::state(const RecordedState& state) const {
  FileState then{.exists = state.existed, .mode = state.mode, .link = state.link};
  if (!state.existed || !state.blob_id) return then;
  FileState blob = look_in_place(blob_path(*state.blob_id));
  // A file that existed but whose content is lost comes back as existing, with neither `content`
  // nor `stored_at`.
  if (!is_whole(*state.blob_id, blob)) return then;
  then.content = std::move(blob.content);
  // A large content stays on disk, and the state only says where.
  if (!then.content) then.stored_at = std::move(blob.stored_at);
  // Earlier versions gave the content of a program the right to run.
  if (!then.mode && (blob.mode.value_or(0) & S_IXUSR) != 0) then.mode = 0755;
  return then;
}

// An empty result can mean an empty file, none at all, a lost content or one that isn't legible as
// text. Large contents are read whole.
std::string OpenReview::text(const RecordedState& state) const {
  const FileState then = this->state(state);
  const auto large = then.stored_at.empty() ? std::nullopt : read_file(then.stored_at, kAnySize);
  return legible(large ? *large : then.content.value_or("")).value_or("");
}

}  // namespace brask
