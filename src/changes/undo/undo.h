// Undo: what somebody takes back can come back itself, with one call. Whoever puts files back or
// removes them has this keep first what is there.
//
//   const UndoScope scope{.session_id = id, .root = workspace};
//   undos.replace(scope, files, machine);   // keeps what they held
//   undos.bring_back(id, scope.id);
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "settings/project_move.h"
#include "settings/storage_roots.h"
#include "workspaces/files/remote_host.h"

namespace brask {

std::string new_undo_id();

struct UndoScope {
  std::string session_id;
  std::filesystem::path root;                     // folders in here go with their last file
  std::optional<std::string> connection_id = {};  // to the machine of the files, if not this one
  std::string id = new_undo_id();                 // by which it is called back
  // What changes on record with the files, if anything does: it has the `id` as soon as all is
  // done.
  std::filesystem::path record = {};
};

// How the names of files begin that are aside as long as others take their places; see
// RollbackJournals.
inline constexpr const char* kPutAside = ".brask-rollback-";

// A file that is to hold something else.
struct Replacement {
  std::filesystem::path place;
  FileState present, wanted;
  std::set<std::filesystem::path> names = {};  // by which others have it on record as well
  bool is_his = false;                         // the user counts as having written that
};

struct UndoRecord;

// Nothing is left of one that was never saved. To one that is there more is added. All throw
// Failure or std::system_error when something can't be kept; then it must not go.
class Undo {
 public:
  Undo(std::filesystem::path directory, UndoScope scope);
  Undo(const Undo&) = delete;
  Undo& operator=(const Undo&) = delete;
  ~Undo();

  // What stands at a place that is about to hold `left`. Gives the same state, which lasts whatever
  // becomes of the place. Others may have the file on record by the
  // `names` that it had before.
  FileState keep(const std::filesystem::path& place, FileState present, const FileState& left,
                 const std::set<std::filesystem::path>& names = {});
  // The same of a file, a link or a whole folder that was moved to `now` and goes for good.
  void keep_moved(const std::filesystem::path& place, const std::filesystem::path& now,
                  const FileState& left, const std::set<std::filesystem::path>& names = {});
  // Forgets a place that stays as it is after all.
  void drop(const std::filesystem::path& place);
  void save();
  void forget();

 private:
  const std::filesystem::path directory_;
  const std::unique_ptr<UndoRecord> record_;
  std::vector<std::filesystem::path> written_;  // and may not be on the disk yet
  bool is_saved_ = false;
};

// Keeps plain copies of what files held that stay as they are, in the directory of an undo: people
// find them there, and nobody else takes them. Gives their places, by the names of the files.
using HeldTexts = std::map<std::string, std::vector<FileState>>;
std::map<std::string, std::vector<std::string>> keep_copies(const HeldTexts& held,
                                                            const std::filesystem::path& undo);

// Those of all sessions, for any number of tasks and processes.
class Undos {
 public:
  explicit Undos(const StorageRoots& roots, const RemoteHosts* others = nullptr)
      : roots_(roots), directory_(roots.user_root / "undo"), others_(others) {}

  std::unique_ptr<Undo> begin(UndoScope scope) const;

  // Gives all of these what they are to hold, and keeps what they held: here by RollbackJournals,
  // on another machine one after the other. Those that hold something else than they did stay, and
  // those that the system refuses to change. Gives them with what it says, first to `finish`, which
  // is the last step.
  using Stayed = std::map<std::filesystem::path, std::string>;
  Stayed replace(
      const UndoScope& scope, std::vector<Replacement> files, const RemoteHost* machine,
      const std::function<void(const Stayed&)>& finish = [](const auto&) {}) const;

  bool has(const std::string& session_id, const std::string& id) const;

  // Gives all files of one what they held, with what somebody has written since. Those stay where
  // he has changed the same lines. What that replaces is kept as well.
  struct BroughtBack {
    std::vector<std::string> restored, removed;       // paths below the root, or absolute
    std::map<std::string, std::string> reasons = {};  // why these are left
    std::string undo_id;
    std::set<std::filesystem::path> back = {};   // all that is as it was
    std::set<std::filesystem::path> names = {};  // these, and those that they had before
  };
  BroughtBack bring_back(
      const std::string& session_id, const std::string& id,
      const std::function<void(BroughtBack&)>& finish = [](const auto&) {},
      const std::filesystem::path& on_record = {}) const;  // see UndoScope
  // The files of this machine that it is about.
  std::vector<std::filesystem::path> places(const std::string& session_id,
                                            const std::string& id) const;

  // Also what others have on record with them.
  void follow(const ProjectMove& move) const;
  void forget(const std::string& session_id, const std::string& id) const;
  // For when a chat was deleted. One of its undos may have the only copy of what the user has saved
  // while a command ran, so files of up to 10 MB still come back by them for 30 days, and nothing
  // else does.
  void forget_chat(const std::string& session_id) const;
  void forget_old_chats() const;

  // Where one of them lies, and what others keep with it.
  std::filesystem::path directory_of(const std::string& session_id, const std::string& id) const;

 private:
  const StorageRoots roots_;
  const std::filesystem::path directory_;
  const RemoteHosts* const others_;
};

}  // namespace brask
