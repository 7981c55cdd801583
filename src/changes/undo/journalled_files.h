// How each file of a rollback journal changes, and gets back what it held.
#pragma once

#include <sys/stat.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/file_lock.h"
#include "base/files/is_within.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/undo/file_state.h"
#include "changes/undo/noted_path.h"
#include "changes/undo/rollback_journal.h"

namespace brask {

// While it is named ".pending" nothing has happened for good; ".done" says that all has. The
// switch of the engine's history decides as well, or the record of what was decided on edits, since
// a crash may come right behind it.
//
// Each file that is changed first gets a second name beside it, and keeps its own until the new one
// is ready: who adds a line meanwhile would begin another file. What can't have two names moves
// there. Where there was none, an empty file at that place tells that the new one is ours. So the
// places say how far it had come. New files are written at a place of their own, where a crash
// leaves nothing that isn't found again. What they hold is noted in ".written" first: a file that
// holds anything else when all is taken back is the user's. Whoever makes these changes, or takes
// them back, has the notes locked.
struct RollbackJournal {
  struct File {
    static constexpr bool array_only = true;

    NotedPath path;
    bool existed = false;

    static void fields(auto& f, auto& it) {
      f("path", it.path, required);
      f("existed", it.existed, required);
    }
  };

  std::string id = new_uuid();
  NotedPath session_dir;
  std::string session_id;
  std::vector<File> files;
  // Those of them beside which nothing can be put, as in a folder of others. They get the new text
  // themselves, and what is put aside lies with the journal.
  std::vector<std::uint64_t> alone = {};
  std::optional<std::string> leaf;
  std::optional<std::string> left_leaf;  // where the history was before
  NotedPath workspace;
  std::string undo_id = {};
  NotedPath record = {};
  std::filesystem::path directory = {};  // of the journals

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("session_dir", it.session_dir, required);
    f("session_id", it.session_id, required);
    f("files", it.files, required);
    f("alone", it.alone, omit_if(it.alone.empty()));
    f("kernel_commit_leaf", it.leaf, null_when_absent);
    f("kernel_left_leaf", it.left_leaf);
    f("workspace", it.workspace);
    f("undo_id", it.undo_id, omit_if(it.undo_id.empty()));
    f("record", it.record, omit_if(it.record.empty()));
  }

  std::filesystem::path note(const char* kind) const { return directory / (id + kind); }
  // Whether the file is the user's, and none of our own: who works in his home has these there,
  // too.
  bool is_users(const std::filesystem::path& path) const {
    if (session_dir.empty()) return true;
    if (workspace.empty() || !is_within(path, workspace)) return false;
    const std::filesystem::path ours = directory.parent_path();
    return !is_within(path, session_dir) && (is_within(workspace, ours) || !is_within(path, ours));
  }
  std::vector<std::filesystem::path> users_files() const {
    std::vector<std::filesystem::path> paths;
    for (const File& it : files) {
      if (is_users(it.path)) paths.push_back(it.path);
    }
    return paths;
  }
  bool is_alone(std::size_t index) const { return std::ranges::count(alone, index) > 0; }
  std::filesystem::path aside(std::size_t index) const {
    return (is_alone(index) ? directory : files[index].path.parent_path()) /
           (kPutAside + id + "-" + std::to_string(index));
  }
  std::filesystem::path fresh(std::size_t index) const { return aside(index) += "-new"; }
  // `written` has the digests of what was written, by index.
  void put_back(std::size_t index, const std::map<std::size_t, std::string>& written) const;
  void clear_aside(std::size_t index) const;
  void with_each(const std::function<void(std::size_t)>& step) const;
};

// What the system refuses.
struct RefusedChange : Failure {
  RefusedChange(const std::string& text, std::error_code why) : Failure(text), why(why) {}
  std::error_code why;
};

RefusedChange failure(const std::string& what, const std::filesystem::path& path, int error);

// What is there itself, not what a link names. In a folder that we may not enter there is nothing
// of ours.
std::optional<struct stat> status_of(const std::filesystem::path& path);
void rename_file(const std::filesystem::path& from, const std::filesystem::path& to,
                 const char* what, const std::filesystem::path& about);
// Also where nothing is.
void remove_file(const std::filesystem::path& file);

// Throws Failure when such a change can't be made.
RollbackJournal journal_of(const RollbackPlan& plan, const std::filesystem::path& directory);

// The notes of what was written: "{index} {digest}" on each line. A crash cuts no line but the
// last.
inline constexpr const char* kWritten = ".written";
std::map<std::size_t, std::string> read_notes(const std::filesystem::path& file);

// The folders that have gone with their files, the outer before the inner. Nobody else looks into
// one that was private.
void make_folders(const std::vector<FileChange>& changes);

// One change, in two steps: so the disk is waited for once for all of them, and not for each. What
// is to come lies beside its place until then, and what is there has its second name.
struct JournalledChange {
  const FileChange& wanted;
  const RollbackJournal& journal;
  Undo& undo;
  const std::size_t index;
  const bool existed = journal.files[index].existed;
  const std::filesystem::path& path = wanted.path;
  const std::filesystem::path aside = journal.aside(index), fresh = journal.fresh(index);
  std::optional<struct stat> here = {};
  bool is_same = false;  // but for its permissions
  bool is_aside = false, has_both_names = false, is_written_into = false, is_ready = false;
  bool has_stayed = false;
  std::string refusal = {};

  // Does all but putting a new file in its place. Its digest is in the notes then.
  void prepare(const FileLock& notes);
  // What that has made and noted has to be on the disk.
  void place();
  // What the system refuses for one file keeps no other from going back.
  void attempt_step(const auto& step) {
    try {
      step();
    } catch (const RefusedChange& refused) {
      refuse(refused.why);
    } catch (const std::system_error& refused) {
      refuse(refused.code());
    }
  }

  bool put_aside(const FileState& left);
  // Whether somebody has saved the file just now, or made one where there was none.
  bool is_saved() const;
  void stay();
  void pass_over();
  void refuse(const std::error_code& why);
};

}  // namespace brask
