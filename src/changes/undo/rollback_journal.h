// RollbackJournals: changes many files at once, and the history of a session with them if that goes
// back. It all happens, or nothing, also when the daemon dies in the middle of it.
//
//   const auto held = hold.try_hold(id);                  // SessionHold
//   const auto lock = try_lock_session(sessions, id);     // nobody writes its turns
//   journals.settle(id);                                  // whatever a dead daemon has left
//   journals.apply({.session_id = id, .session_dir = sessions / id, .files = …, .leaf = …});
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "agent/tool.h"
#include "base/failure.h"
#include "changes/undo/undo.h"
#include "changes/undo/user_writes.h"
#include "settings/project_move.h"
#include "settings/storage_roots.h"

namespace brask {

// What becomes of a file. One that is there has to be a regular file.
struct FileChange {
  std::filesystem::path path;
  // Gives what the file is to hold, when its turn comes. Without it there is to be no file.
  std::function<std::string()> content = {};
  // A file that has the same. Where none is there, the new one gets its date and its owner as well.
  std::filesystem::path stored_at = {};
  // The permissions of its folder, if that isn't there either.
  std::optional<std::uint32_t> folder_mode = {};
  // Whether there is to be a link that leads to `content`.
  bool is_link = false;
  // Whether those who may read the file may run it. Otherwise it keeps the permissions it has.
  std::optional<bool> executable = {};
  // The permissions that the file had, if they are known. One that is there gets them only together
  // with `executable`.
  std::optional<std::uint32_t> mode = {};
  // Whether `old` is what the change was made for. It gets the file that was there, by another
  // name. One that somebody saves after that isn't expected, and neither is one that has come
  // since.
  std::function<bool(const std::filesystem::path& old)> is_expected = {};
  // A link, or a whole directory, may make room for the file. `is_expected` gets it then.
  bool replaces_others = false;
  // Whether the file is passed over when it isn't what is expected, or the system refuses to change
  // it. Else nothing changes at all.
  bool may_stay = false;
  // By which others have the file on record, for the undo.
  std::set<std::filesystem::path> names = {};
};

// What the change is to leave, but for the permissions. A large file isn't read.
FileState left_by(const FileChange& change);

// What has this digest, as digest_at() tells it.
std::function<bool(const std::filesystem::path&)> expect_digest(std::string digest);

// Files that were passed over, with what the system says where it has refused to change them.
using StayedFiles = std::map<std::filesystem::path, std::string>;

struct RollbackPlan {
  std::string session_id;
  // Where the session's turns are stored; the engine's directory of it when there are none. Empty
  // when only files change: these may lie anywhere, and whoever calls keeps checkouts out of them.
  std::filesystem::path session_dir = {};
  // Directories in here that lose their last file go as well.
  std::filesystem::path workspace = {};
  std::vector<FileChange> files = {};  // in this order, and each path once
  // Of these, those that the user counts as having written, when only files change. Else that's
  // all in the workspace.
  std::vector<std::filesystem::path> his = {};
  // The entry after which the engine's history of the session is to go on.
  std::optional<std::string> leaf = {};
  // By which what the files of the workspace held comes back; see Undo.
  std::string undo_id = new_undo_id();
  // Where `finish` writes that id last, if it does: then it has all happened. See UndoScope.
  std::filesystem::path record = {};
  // The last step, when all files are in place but for those that were passed over. If it throws,
  // or the daemon dies before its end, they all go back, and so does what it has noted for
  // exchange_staged() in the directory of the undo.
  std::function<void(const StayedFiles& stayed)> finish = [](const auto&) {};
};

// Some of it has happened and can't be taken back now. The next start of a daemon settles it.
struct RecoveryRequired : Failure {
  RecoveryRequired(std::string mutation_id, const std::string& reason)
      : Failure(reason), mutation_id(std::move(mutation_id)) {}
  std::string mutation_id;
};

struct RollbackJournal;

// Whoever calls settle() or apply() holds the session, as above, unless only files change. No
// cancel interrupts them.
class RollbackJournals {
 public:
  explicit RollbackJournals(const StorageRoots& roots)
      : roots_(roots),
        directory_(roots.user_root / "rollback-transactions"),
        of_files_(directory_ / "files"),
        undos_(roots),
        user_writes_(roots),
        engine_sessions_(EngineSessions::below(roots.user_root)) {}

  // Ends or takes back what was left half done in a session. Throws Failure when that's not
  // possible; nothing else may be put back in the session then.
  void settle(const std::string& session_id) const;

  // Throws Failure when nothing has changed, else RecoveryRequired.
  StayedFiles apply(const RollbackPlan& plan) const;

  // The same as settle() for all sessions, when a daemon starts. Those that somebody is at work
  // on are left alone. What can't be settled is told in the log, and never keeps the daemon from
  // starting.
  void recover(const std::vector<ProjectMove>& moves = {}) const;
  // Only where nothing but files was to change, for who is about to look at some of a workspace.
  // What was left in others waits: the disk of one may be away, and hold him up.
  void recover_files(const std::filesystem::path& workspace) const;
  // The same for a project that was renamed before anybody could do it.
  void follow(const ProjectMove& move) const;

 private:
  void switch_leaf(const RollbackJournal& journal) const;
  bool is_committed(const RollbackJournal& journal) const;
  void settle(const RollbackJournal& journal) const;
  void settle_alone(const RollbackJournal& journal) const;  // with the locks that apply() has
  using Counts = std::function<bool(const RollbackJournal& journal)>;
  void recover_in(
      const std::filesystem::path& directory, const std::vector<ProjectMove>& moves,
      const Counts& counts = [](const auto&) { return true; }) const;
  void recover(const std::filesystem::path& file, const std::vector<ProjectMove>& moves,
               const Counts& counts) const;

  const StorageRoots roots_;
  const std::filesystem::path directory_;
  const std::filesystem::path of_files_;  // for those that change nothing else
  const Undos undos_;
  mutable UserWrites user_writes_;  // what goes back is his doing
  const EngineSessions engine_sessions_;
};

}  // namespace brask
