/*
 * Changes the files of a rollback so that all of it holds or none, and brings to an end what a
 * crash has cut short. apply() writes a ".pending" journal, changes the files, switches the
 * history if asked to, and renames the journal to ".done". settle() then clears what was put
 * aside, or puts it back when nothing was committed. Recovery reads the journals that are left,
 * takes the locks that apply() would hold, and ends in the same settle(). The tree is locked
 * before the metadata on both ways.
 */
#include "changes/undo/rollback_journal.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <set>

#include "agent/history/session_tree.h"
#include "agent/turn/turn_lock.h"
#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/files/change_time.h"
#include "base/files/drive_answers.h"
#include "base/files/entries_in.h"
#include "base/files/file_lock.h"
#include "base/files/json_file.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/wait_for_disks.h"
#include "base/git/tree_lock.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/undo/journalled_files.h"
#include "changes/undo/staged.h"
#include "sessions/records/session_id.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/session_write_lock.h"
#include "settings/workspace_directories.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kPending = ".pending";
constexpr const char* kDone = ".done";

// Nobody saves files of the workspace meanwhile, or keeps a checkpoint that lacks some.
std::optional<FileLock> lock_files(const fs::path& workspace) {
  return lock_tree(workspace, FileLockMode::exclusive,
                   "Nothing was changed: files of this project are still being "
                   "saved or checked out elsewhere. Try again when that has ended");
}

FileLock lock_notes(const RollbackJournal& journal) {
  make_private_directory(journal.directory);
  const fs::path written = journal.note(kWritten);
  // Between opening and locking, another process may have removed the notes. The lock would then
  // be on a file that no name leads to, and would keep nobody out, so they are opened anew.
  for (;;) {
    Descriptor notes(::open(written.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    if (!notes) throw failure("write", written, errno);
    FileLock lock = FileLock::acquire(std::move(notes), FileLockMode::exclusive);
    if (lock.is_at(written)) return lock;  // see remove_notes_alone()
  }
}

// Nobody else writes what is known of the sessions of that place meanwhile. Their index goes first:
// as long as there is one, nobody looks at the sessions themselves. Whoever reads them next makes
// it anew.
std::optional<MetadataFiles::Lock> lock_metadata(const MetadataFiles& metadata,
                                                 const RollbackJournal& journal) {
  const fs::path sessions = journal.session_dir.parent_path();
  // Without a session the directory is empty, and so is its parent: nothing is found there, and
  // neither a lock is taken nor an index removed.
  if (!status_of(sessions)) return std::nullopt;
  auto alone = metadata.lock(sessions);
  remove_file(sessions / "index.json");
  return alone;
}

}  // namespace

// Returns the files that were passed over, with what the system said if it refused them. Failure
// means that settle() has ended the journal; RecoveryRequired means that the journal is still
// there to be settled.
StayedFiles RollbackJournals::apply(const RollbackPlan& plan) const {
  const CancelShield shield;
  const bool has_session = !plan.session_dir.empty();
  // This throws before anything is written. It notes which files exist while no lock is held yet,
  // so prepare() looks again and doesn't touch one that has come or gone since.
  RollbackJournal journal = journal_of(plan, has_session ? directory_ : of_files_);
  if (plan.leaf) {
    const fs::path history = engine_sessions_.of(plan.session_id).history();
    // Has to be read before the switch: is_committed() later tells by this leaf whether the
    // history has left its old branch.
    journal.left_leaf = SessionTree::open(history, {}).active_leaf();
  }

  const bool has_own_lock = !has_session || journal.users_files().empty();
  const auto tree = has_own_lock ? std::nullopt : lock_files(plan.workspace);
  const MetadataFiles metadata;
  const auto alone = lock_metadata(metadata, journal);
  const FileLock notes = lock_notes(journal);
  const fs::path pending = journal.note(kPending);
  // The journal and its name have to be on the disk before the first file changes. Otherwise a
  // crash could leave files put aside that no journal tells of.
  write_json_file(pending, journal);
  wait_for_disk(journal.directory);
  const auto writing = user_writes_.begin(has_session ? journal.users_files() : plan.his);
  StayedFiles stayed;
  std::unique_ptr<Undo> undo;
  try {
    undo = undos_.begin({plan.session_id, plan.workspace, {}, plan.undo_id});
    make_folders(plan.files);
    std::vector<JournalledChange> changes;
    std::vector<fs::path> fresh = {journal.note(kWritten)};
    changes.reserve(plan.files.size());
    for (const FileChange& wanted : plan.files) {
      // The size is taken before the new element counts, so the first change gets index 0. The
      // order is that of journal.files, and by this index the places and the notes are found.
      JournalledChange& it = changes.emplace_back(wanted, journal, *undo, changes.size());
      it.attempt_step([&] { it.prepare(notes); });
      if (it.is_ready && !it.is_same) fresh.push_back(it.fresh);
    }
    // New texts and their digests have to be there before place() renames anything. A crash could
    // otherwise leave a name with half a text, or a file without a noted digest, which put_back()
    // would take for the user's.
    wait_for_each(fresh);
    std::set<fs::path> folders;
    for (JournalledChange& it : changes) {
      if (it.is_ready) it.attempt_step([&] { it.place(); });
      if (it.has_stayed) stayed.emplace(it.path, it.refusal);
      const fs::path folder = it.path.parent_path();
      // A new name lasts only once its folder is on the disk. A folder that is gone or can't be
      // read can't be opened for that, and is left out instead of failing the whole rollback.
      if (::access(folder.c_str(), R_OK) == 0) folders.insert(folder);
    }
    wait_for_each({folders.begin(), folders.end()});
    undo->save();
    plan.finish(stayed);
    // Comes after all the rest because is_committed() goes by it: when an earlier step throws, the
    // history is still on its old branch and the files are put back.
    if (journal.leaf) switch_leaf(journal);
  } catch (const std::exception& error) {
    try {
      settle(journal);
    } catch (const std::exception& stuck) {
      // with_each() goes on past a file that is stuck and throws at the end, so settle() doesn't
      // come to removing the journal. A later recovery finds it with the files that are left.
      throw RecoveryRequired(
          journal.id, std::string(error.what()) + "; cannot undo staged changes: " + stuck.what());
    }
    throw Failure(error.what());
  }
  try {
    rename_file(pending, journal.note(kDone), "commit", pending);
    wait_for_disk(journal.directory);
  } catch (const std::exception& error) {
    // The files aren't put back here, since the history may have switched already. What is left is
    // decided by the name of the journal, or by is_committed() if it is still pending.
    throw RecoveryRequired(journal.id, error.what());
  }
  // The rollback holds by now, so trouble with the cleanup mustn't look like a failed one. A
  // ".done" that stays is found again by recover_in().
  attempt("changes", "Deferred cleanup of committed session rollback " + journal.id,
          [&] { settle(journal); });
  return stayed;
}

// The last step that can fail.
void RollbackJournals::switch_leaf(const RollbackJournal& journal) const {
  const EngineSession session = engine_sessions_.of(journal.session_id);
  go_on_from(*journal.leaf, session);
  // The model has forgotten the turns all the same.
  attempt("changes", "", [&] { wait_for_disk(session.history()); });
}

// Whether a journal that is still pending has come to the end.
bool RollbackJournals::is_committed(const RollbackJournal& journal) const {
  // Where a record is named it alone decides, by having the undo's id in its text, and the history
  // isn't asked.
  if (!journal.record.empty()) {
    const std::string record = read_file(journal.record, kAnySize).value_or("");
    return record.find(journal.undo_id) != std::string::npos;
  }
  const fs::path history = engine_sessions_.of(journal.session_id).history();
  if (!journal.leaf || !status_of(history)) return false;
  const SessionTree tree = SessionTree::open(history, {});
  if (!journal.left_leaf) return tree.active_leaf() == *journal.leaf;
  // Others may have gone on from there.
  return std::ranges::none_of(tree.active_branch(), [&](const SessionEntry* entry) {
    // Say the history was A-B-C-D and went back to B. The active branch is then A-B, or A-B-E
    // after another turn, and lacks D: committed. Before the switch it still has D.
    return entry->id == *journal.left_leaf;
  });
}

// Can be run again after it was cut short: put_back() leaves a file alone when nothing of it lies
// aside, and the journal goes only after each file has had its turn without an error.
void RollbackJournals::settle(const RollbackJournal& journal) const {
  const fs::path pending = journal.note(kPending), done = journal.note(kDone);
  const bool is_done = status_of(done).has_value();
  if (is_done || is_committed(journal)) {
    // If somebody went back to the old branch later, is_committed() would say no, and a second run
    // would put old files over the new ones. The name ".done" rules that out.
    if (!is_done) rename_file(pending, done, "commit", pending);  // what decides may change later
    journal.with_each([&](std::size_t index) { journal.clear_aside(index); });
  } else {
    const auto written = read_notes(journal.note(kWritten));
    journal.with_each([&](std::size_t index) { journal.put_back(index, written); });
    const fs::path undo = undos_.directory_of(journal.session_id, journal.undo_id);
    exchange_staged(undo, undo / "again", {});
    // The time is that of the journal's own file, so this has to run before it is removed below.
    user_writes_.forget_half(journal.users_files(), change_time(pending));
    undos_.forget(journal.session_id, journal.undo_id);
  }
  // The notes go last: whoever still finds the journal has to find them locked.
  remove_file(pending);
  // Usually just one of the two names exists, which remove_file() accepts. After a crash behind
  // this line only the notes are left, and remove_notes_alone() takes those.
  remove_file(done);
  remove_file(journal.note(kWritten));
}

void RollbackJournals::settle_alone(const RollbackJournal& journal) const {
  // Its disk may be away, or somebody has renamed it.
  if (!journal.workspace.empty() && !is_folder(journal.workspace)) {
    // Throwing keeps the journal for another time. Going on would find nothing put aside, take
    // that for settled and remove it.
    throw failure("find", journal.workspace, ENOENT);
  }
  const bool has_session = !journal.session_dir.empty();
  const auto tree =
      journal.workspace.empty() || !has_session ? std::nullopt : lock_files(journal.workspace);
  std::vector<fs::path> folders;
  for (const RollbackJournal::File& it : journal.files) folders.push_back(it.path.parent_path());
  // Without a session it is the folders of the files that are locked, in place of the workspace.
  const auto trees = lock_to_save(has_session ? std::vector<fs::path>() : folders);
  const MetadataFiles metadata;
  const auto alone = lock_metadata(metadata, journal);
  settle(journal);
}

namespace {

// A daemon may have died between its notes and the journal that they belong to.
void remove_notes_alone(const fs::path& directory) {
  for (const fs::path& notes : entries_in(directory)) {
    const auto has_journal = [&] {
      return status_of(fs::path(notes).replace_extension(kPending)) ||
             status_of(fs::path(notes).replace_extension(kDone));
    };
    if (notes.extension() != kWritten || has_journal()) continue;
    const auto alone = FileLock::try_acquire(notes);
    // Asked again under the lock, because a journal may have been written since the first look.
    // apply() holds this lock from before it writes one, so none can be on its way now.
    if (alone && !has_journal()) remove_file(notes);
  }
}

std::vector<fs::path> journals_in(const fs::path& directory) {
  std::vector<fs::path> files = entries_in(directory);
  std::erase_if(files, [](const fs::path& it) {
    return it.extension() != kPending && it.extension() != kDone;
  });
  return files;
}

// Nothing when somebody else has settled it.
std::optional<RollbackJournal> read_journal(const fs::path& file,
                                            const std::vector<ProjectMove>& moves = {}) {
  auto journal = read_json_file<RollbackJournal>(file);
  if (!journal) return std::nullopt;
  for (const ProjectMove& move : moves) {
    const auto follow = [&](NotedPath& path) {
      // A path that the move doesn't concern stays as it is. The next move starts from the result
      // of this one.
      path = fs::path(move.follow(path.native()).value_or(path));
    };
    follow(journal->workspace);
    follow(journal->session_dir);
    for (RollbackJournal::File& it : journal->files) follow(it.path);
  }
  // The directory isn't in the JSON, and note() and aside() build their places from it.
  journal->directory = file.parent_path();
  const bool has_session = !journal->session_dir.empty();
  if (has_session) validate_session_id(journal->session_id);
  // The names of the notes and of what was put aside are made from the id. "ab.pending" therefore
  // has to hold the id "ab", or the files of another journal would be touched.
  if (file.stem() != journal->id ||
      (has_session && journal->session_dir.filename() != journal->session_id)) {
    throw Failure("Invalid rollback journal '" + file.string() + "'");
  }
  return journal;
}

}  // namespace

void RollbackJournals::settle(const std::string& session_id) const {
  const CancelShield shield;
  for (const fs::path& file : journals_in(directory_)) {
    std::optional<RollbackJournal> journal;
    // One that can't be read is skipped here, so it doesn't block a session that it may not belong
    // to.
    attempt<Failure>("changes", "", [&] { journal = read_journal(file); });
    if (!journal || journal->session_id != session_id) continue;
    or_say("A previous rollback requires recovery; reopen the daemon before retrying",
           [&] { settle_alone(*journal); });
  }
}

void RollbackJournals::recover(const fs::path& file, const std::vector<ProjectMove>& moves,
                               const Counts& counts) const {
  std::optional<RollbackJournal> journal;
  try {
    journal = read_journal(file, moves);
  } catch (const Failure& unreadable) {
    set_aside(file, unreadable.what());
  }
  // Also the way out after an unreadable journal was set aside.
  if (!journal || !counts(*journal)) return;
  require_answers({journal->workspace, journal->session_dir});
  // Whoever is at work on the session, or is just making these changes, has one of the three.
  std::optional<FileLock> turns, engine, alone;
  if (const fs::path sessions = journal->session_dir.parent_path(); !sessions.empty()) {
    // The locks are declared outside this block so that they last until settle_alone() has
    // returned. A lock that somebody else holds is no error: the journal waits for the next
    // recovery.
    if (status_of(sessions) && !(turns = try_lock_session(sessions, journal->session_id))) return;
    const EngineSession session = engine_sessions_.of(journal->session_id);
    if (status_of(session.notes()) && !(engine = try_lock_turns(session))) return;
  }
  Descriptor notes(::open(journal->note(kWritten).c_str(), O_RDONLY | O_CLOEXEC));
  // apply() holds this one from before the journal is written until it returns. Where there are no
  // notes, there is nothing to lock and recovery goes on.
  if (notes && !(alone = FileLock::try_acquire(std::move(notes), FileLockMode::exclusive))) return;
  // The other may have come to its end until then.
  if (!(journal = read_journal(file, moves))) return;
  settle_alone(*journal);
}

void RollbackJournals::recover_in(const fs::path& directory, const std::vector<ProjectMove>& moves,
                                  const Counts& counts) const {
  attempt("changes", "Notes stay that have no journal", [&] { remove_notes_alone(directory); });
  for (const fs::path& file : journals_in(directory)) {
    attempt("changes", "Cannot recover " + file.string(), [&] { recover(file, moves, counts); });
  }
}

void RollbackJournals::recover_files(const fs::path& workspace) const {
  const fs::path real = without_links(workspace);
  recover_in(of_files_, {}, [&](const RollbackJournal& journal) {
    return std::ranges::any_of(std::array{workspace, real}, [&](const fs::path& it) {
      // Either may lie within the other: for "/a/b", journals of "/a" and of "/a/b/c" both count.
      // The journal may name the workspace with or without its links, so both forms are tried.
      return is_within(it, journal.workspace) || is_within(journal.workspace, it);
    });
  });
}

void RollbackJournals::recover(const std::vector<ProjectMove>& moves) const {
  recover_in(directory_, moves);
  recover_in(of_files_, moves);
}

void RollbackJournals::follow(const ProjectMove& move) const {
  // The project's data has a place that depends on its path, so it moves as well. With both moves,
  // paths in the project and paths in its data are followed.
  recover({move, {project_data(roots_, move.before), project_data(roots_, move.now)}});
}

}  // namespace brask
