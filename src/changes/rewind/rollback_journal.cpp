#include "changes/rewind/rollback_journal.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <set>
#include <system_error>

#include "agent/history/session_tree.h"
#include "agent/turn/turn_lock.h"
#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/files/change_time.h"
#include "base/files/copy_file.h"
#include "base/files/empty_folders.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/files/rename.h"
#include "base/files/take_place.h"
#include "base/files/wait_for_disks.h"
#include "base/git/tree_lock.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/or_say.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/file_state.h"
#include "changes/review/noted_path.h"
#include "changes/review/staged.h"
#include "sessions/records/session_id.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/session_write_lock.h"
#include "settings/workspace_directories.h"

namespace brask {

namespace fs = std::filesystem;

// While it is named ".pending" nothing has happened for good; ".done" says that all has. The
// switch of the engine's history decides as well, since a crash may come right behind it.
//
// Each file that is changed first gets a second name beside it, and keeps its own until the new one
// is ready: who adds a line meanwhile would begin another file. What can't have two names moves
// there. Where there was none, an empty file at that place tells that the new one is ours. So the
// places say how far it had come. New files are written at a place of their own, where a crash
// leaves nothing that isn't found again. What they hold is noted in ".written" first: a file that
// holds anything else when all is taken back is the user's.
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
  std::optional<std::string> leaf;
  std::optional<std::string> left_leaf;  // where the history was before
  NotedPath workspace;
  std::string undo_id = {};
  fs::path directory = {};  // of the journals

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("session_dir", it.session_dir, required);
    f("session_id", it.session_id, required);
    f("files", it.files, required);
    f("kernel_commit_leaf", it.leaf, null_when_absent);
    f("kernel_left_leaf", it.left_leaf);
    f("workspace", it.workspace);
    f("undo_id", it.undo_id, omit_if(it.undo_id.empty()));
  }

  // Whether the file is the user's, and none of our own: who works in his home has these there,
  // too.
  bool is_in_workspace(const fs::path& path) const {
    if (workspace.empty() || !is_within(path, workspace)) return false;
    const fs::path ours = directory.parent_path();
    return !is_within(path, session_dir) && (is_within(workspace, ours) || !is_within(path, ours));
  }
  std::vector<fs::path> users_files() const {
    std::vector<fs::path> paths;
    for (const File& it : files) {
      if (is_in_workspace(it.path)) paths.push_back(it.path);
    }
    return paths;
  }
  fs::path aside(std::size_t index) const {
    return files[index].path.parent_path() /
           (".brask-rollback-" + id + "-" + std::to_string(index));
  }
  fs::path fresh(std::size_t index) const { return aside(index) += "-new"; }
  // `written` has the digests of what was written, by index.
  void put_back(const std::map<std::size_t, std::string>& written) const;
  void clear_aside() const;
};

template struct RecordCode<RollbackJournal>;

namespace {

constexpr const char* kPending = ".pending";
constexpr const char* kDone = ".done";
constexpr const char* kWritten = ".written";

Failure failure(const std::string& what, const fs::path& path, int error) {
  return Failure("Cannot " + what + " '" + path.string() +
                 "': " + std::generic_category().message(error));
}

// What is there itself, not what a link names.
std::optional<struct stat> status_of(const fs::path& path) {
  struct stat status;
  if (::lstat(path.c_str(), &status) == 0) return status;
  if (errno == ENOENT || errno == ENOTDIR || errno == ELOOP) return std::nullopt;
  throw failure("inspect", path, errno);
}

void rename_file(const fs::path& from, const fs::path& to, const char* what,
                 const fs::path& about) {
  if (::rename(from.c_str(), to.c_str()) != 0) throw failure(what, about, errno);
}

// Also where nothing is.
void remove_file(const fs::path& file) {
  std::error_code error;
  fs::remove(file, error);
  if (error) throw failure("remove", file, error.value());
}
void remove_aside(const fs::path& file_or_directory) {
  std::error_code error;
  fs::remove_all(file_or_directory, error);
  if (error) throw failure("remove", file_or_directory, error.value());
}

Failure changed(const fs::path& path) {
  return Failure("File changed during rollback: " + path.string());
}

RollbackJournal journal_of(const RollbackPlan& plan, const fs::path& directory) {
  RollbackJournal journal{.session_dir = plan.session_dir,
                          .session_id = plan.session_id,
                          .leaf = plan.leaf,
                          .workspace = plan.workspace,
                          .undo_id = plan.undo_id,
                          .directory = directory};
  std::set<fs::path> seen;
  for (const FileChange& change : plan.files) {
    if (!seen.insert(change.path).second) {
      throw Failure("Conflicting rollback records for '" + change.path.string() + "'");
    }
    // What a link leads to isn't there any more once the link has gone.
    bool is_behind_change = false;
    for (fs::path parent = change.path.parent_path(); parent.has_relative_path();
         parent = parent.parent_path()) {
      is_behind_change |= seen.contains(parent);
    }
    const auto status = is_behind_change ? std::nullopt : status_of(change.path);
    const bool fits =
        !status || S_ISREG(status->st_mode) ||
        (change.replaces_others && (S_ISDIR(status->st_mode) || S_ISLNK(status->st_mode)));
    if (!fits) throw Failure("Not a regular rollback file: '" + change.path.string() + "'");
    journal.files.push_back({change.path, status.has_value()});
  }
  return journal;
}

// Whether a new file can belong to the same people as the one that is there. That is tried out at
// a free place beside it: root in a container may give files to nobody but himself.
bool can_belong_to(const struct stat& status, const fs::path& free) {
  const bool is_ours = status.st_uid == ::geteuid() && status.st_gid == ::getegid();
  if (is_ours || !S_ISREG(status.st_mode)) return true;
  const Descriptor file(::open(free.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!file) return true;  // the change itself will tell
  const bool can = ::fchown(file.get(), status.st_uid, status.st_gid) == 0;
  remove_file(free);
  return can;
}

// Whose the file is, and who may do what with it: as the one that it takes the place of, if there
// was one.
void adopt(const fs::path& path, const fs::path& old, const FileChange& change) {
  const bool is_copy = !old.empty() && S_ISREG(status_of(old).value().st_mode);
  if (is_copy && old != path && !copy_attributes(old, path)) {
    throw failure("restore the owner of", change.path, EPERM);
  }
  const struct stat now = status_of(path).value();
  mode_t mode = now.st_mode & 07777;
  if (change.mode && (!is_copy || change.executable)) {
    mode = *change.mode;
  } else if (change.executable) {
    mode = (mode & 07666) | (*change.executable ? (mode & 0444) >> 2 : 0);
  }
  if (mode != (now.st_mode & 07777) && ::chmod(path.c_str(), mode) != 0)
    throw failure("restore the permissions of", change.path, errno);
}

// Puts it at a free place. The disk may have yet to take it.
void write_new(const fs::path& place, const FileState& left, mode_t mode) {
  if (left.link) return fs::create_symlink(*left.link, place);
  if (!left.content) return copy_file_to(left.stored_at, place);
  write_file_at(place, *left.content, mode);
}

// The date that a file had which was gone, and its owner where we may give it to him.
void give_date(const fs::path& path, const fs::path& stored_at) {
  const struct stat old = status_of(stored_at).value();
  const struct timespec times[] = {old.st_atim, old.st_mtim};
  ::utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW);
  if (::geteuid() == 0) ::lchown(path.c_str(), old.st_uid, old.st_gid);
}

// The notes of what was written: "{index} {digest}" on each line. A crash cuts no line but the
// last.
void note_written(const Descriptor& notes, std::size_t index, const std::string& digest) {
  write_all(notes.get(), std::to_string(index) + " " + digest + "\n");
}
std::map<std::size_t, std::string> read_notes(const fs::path& file) {
  const std::string text = read_file(file).value_or("");
  std::map<std::size_t, std::string> written;
  for (std::string_view line : split_lines(text)) {
    const auto index = parse_number<std::size_t>(take_until(' ', line));
    if (index) written[*index] = line;
  }
  return written;
}

// The file stays as somebody has left it, even if he has just replaced it once more. A folder that
// he has made anew lacks what the old one has.
void give_back(const fs::path& aside, const fs::path& path) {
  try {
    rename_to_new(aside, path);
  } catch (const std::system_error& error) {
    if (error.code() != std::errc::file_exists || is_folder(aside)) {
      throw failure("restore", path, error.code().value());
    }
    remove_aside(aside);
  }
}

// Whether the file is as it was at that look.
bool is_untouched(const fs::path& path, const struct stat& then) {
  const auto now = status_of(path);
  return now && now->st_dev == then.st_dev && now->st_ino == then.st_ino &&
         now->st_size == then.st_size && now->st_mtim.tv_sec == then.st_mtim.tv_sec &&
         now->st_mtim.tv_nsec == then.st_mtim.tv_nsec;
}

// One change, in two steps: so the disk is waited for once for all of them, and not for each. What
// is to come lies beside its place until then, and what is there has its second name.
struct Change {
  const FileChange& wanted;
  const RollbackJournal& journal;
  Undo& undo;
  const std::size_t index;
  const bool existed = journal.files[index].existed;
  const fs::path& path = wanted.path;
  const fs::path aside = journal.aside(index), fresh = journal.fresh(index);
  std::optional<struct stat> here = {};
  bool has_both_names = false, is_written_into = false, is_ready = false, has_stayed = false;

  // Does all but putting a new file in its place. Its digest is in the notes then.
  void prepare(const Descriptor& notes);
  // What that has made and noted has to be on the disk.
  void place();

  bool put_aside(const FileState& left);
  // Whether somebody has saved the file just now, or made one where there was none.
  bool is_saved() const {
    return has_both_names ? !is_untouched(path, *here) : status_of(path).has_value();
  }
  void stay() {
    if (!wanted.may_stay) throw changed(path);
    has_stayed = true;
  }
  void pass_over() {
    stay();
    undo.drop(path);
    remove_file(fresh);
    existed && !has_both_names ? give_back(aside, path) : remove_file(aside);
  }
};

// False when the file is passed over.
bool Change::put_aside(const FileState& left) {
  const auto keep_for_undo = [&] {
    if (journal.is_in_workspace(path)) undo.keep_moved(path, aside, left);
  };
  if (!existed) {
    keep_for_undo();
    fs::create_directories(path.parent_path());
    const Descriptor mark(::open(aside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!mark) throw failure("stage", path, errno);
    return true;
  }
  if (is_written_into) {
    copy_file_like(path, fresh);
    wait_for_disk(fresh);
    rename_file(fresh, aside, "stage", path);
  } else {
    has_both_names = here && S_ISREG(here->st_mode) && ::link(path.c_str(), aside.c_str()) == 0;
    if (!has_both_names) rename_file(path, aside, "stage", path);
  }
  try {
    if (wanted.is_expected && !wanted.is_expected(aside)) throw changed(path);
    keep_for_undo();
  } catch (const std::exception&) {
    if (!wanted.may_stay) throw;
    pass_over();
  }
  return !has_stayed;
}

void Change::prepare(const Descriptor& notes) {
  // A link may lead out of the workspace, also one that has just come back.
  if (journal.is_in_workspace(path) &&
      is_behind_link(journal.workspace, path.lexically_relative(journal.workspace))) {
    return stay();
  }
  const FileState left = left_by(wanted);
  here = status_of(path);
  if (existed != here.has_value()) return stay();
  if (!existed && !left.exists) return;
  // Such a file stays where it is and gets the new text, and what is put aside is a copy.
  is_written_into = left.exists && !left.link && here && !can_belong_to(*here, fresh);
  if (!put_aside(left)) return;
  if (!left.exists) {
    if (has_both_names && is_saved()) return pass_over();
    if (has_both_names) remove_file(path);
    return;
  }
  note_written(notes, index, digest_of(left));
  const bool is_private = wanted.mode || (existed && S_ISREG(status_of(aside).value().st_mode));
  try {
    write_new(fresh, left, is_private ? 0600 : 0666);
  } catch (const std::system_error& error) {
    throw failure("write", path, error.code().value());
  }
  is_ready = !left.link;
  if (left.link) place();  // others of the plan may be behind it
}

void Change::place() {
  is_ready = false;
  if (is_written_into) {
    if (read_file(path, kAnySize) != read_file(aside, kAnySize)) return pass_over();
    take_place(nullptr, path, read_file(fresh, kAnySize).value());
    adopt(path, path, wanted);
    return remove_file(fresh);
  }
  if (!wanted.is_link) {
    if (!existed && !wanted.stored_at.empty()) give_date(fresh, wanted.stored_at);
    adopt(fresh, existed ? aside : fs::path(), wanted);
  }
  if (is_saved()) return pass_over();
  rename_file(fresh, path, "write", path);
}

// The folders that have gone with their files, the outer before the inner. Nobody else looks into
// one that was private.
void make_folders(const std::vector<FileChange>& changes) {
  std::map<fs::path, mode_t> folders;
  for (const FileChange& it : changes) {
    const fs::path folder = it.path.parent_path();
    if (it.content && it.folder_mode && !status_of(folder)) folders[folder] = *it.folder_mode;
  }
  for (const auto& [folder, mode] : folders) {
    std::error_code error;  // something may still have to make room
    fs::create_directories(folder.parent_path(), error);
    if (::mkdir(folder.c_str(), 0700) == 0) ::chmod(folder.c_str(), mode);
  }
}

// Nobody saves files of the workspace meanwhile, or keeps a checkpoint that lacks some.
std::optional<FileLock> lock_files(const fs::path& workspace) {
  return lock_tree(workspace, FileLockMode::exclusive,
                   "Nothing was changed: files of this project are still being "
                   "saved or checked out elsewhere. Try again when that has ended");
}

// Nobody else writes what is known of the sessions of that place meanwhile. Their index goes first:
// as long as there is one, nobody looks at the sessions themselves. Whoever reads them next makes
// it anew.
std::optional<MetadataFiles::Lock> lock_metadata(const MetadataFiles& metadata,
                                                 const RollbackJournal& journal) {
  const fs::path sessions = journal.session_dir.parent_path();
  if (!status_of(sessions)) return std::nullopt;
  auto alone = metadata.lock(sessions);
  remove_file(sessions / "index.json");
  return alone;
}

}  // namespace

FileState left_by(const FileChange& change) {
  constexpr std::uintmax_t kLarge = 8 << 20;
  std::error_code error;
  if (!change.content) return {};
  if (change.is_link) return {.exists = true, .link = change.content()};
  const bool is_large =
      !change.stored_at.empty() && fs::file_size(change.stored_at, error) > kLarge;
  if (is_large && !error) return {.exists = true, .stored_at = change.stored_at};
  return {.exists = true, .content = change.content()};
}

std::function<bool(const fs::path&)> expect_digest(std::string digest) {
  return [digest = std::move(digest)](const fs::path& old) { return digest_at(old) == digest; };
}

// What a crash or a failure has cut short goes on from where it was.
void RollbackJournal::put_back(const std::map<std::size_t, std::string>& written) const {
  // The files of the session are ours alone.
  const auto is_users = [&](std::size_t index) {
    const fs::path& path = files[index].path;
    if (!is_in_workspace(path)) return false;
    const auto status = status_of(path);
    if (!status || S_ISDIR(status->st_mode)) return false;
    const std::string now = digest_at(path);
    const auto known = written.find(index);
    const bool is_ours = known != written.end() && now == known->second;
    return !is_ours && !(files[index].existed && digest_at(aside(index)) == now);
  };
  for (std::size_t index = files.size(); index-- > 0;) {
    const fs::path& path = files[index].path;
    const fs::path old = aside(index), own = fresh(index);
    if (!status_of(old)) continue;
    remove_file(own);
    // We remove nothing where a new text is to come: the user has moved the file, and both names
    // would lead to one.
    if (written.contains(index) && !status_of(path) && S_ISREG(status_of(old)->st_mode)) {
      copy_file_like(old, own);
      copy_attributes(old, own);
      wait_for_disk(own);
      rename_file(own, old, "restore", path);
    }
    if (is_users(index)) {
      if (!files[index].existed) {
        remove_file(old);
        continue;
      }
      const fs::path kept = path.native() + ".before-" + id.substr(0, 8);
      rename_file(old, kept, "restore", path);
      log_warning("changes", path.string() + " was changed while a rollback was cut short, and " +
                                 "stays so; what it held before is " + kept.string());
      continue;
    }
    if (!files[index].existed) {
      remove_file(path);
      remove_file(old);
      continue;
    }
    // A file and a directory don't take each other's place. A directory that has files by now
    // has something that nobody has told us of.
    if (is_folder(path)) {
      if (!remove_folders(path)) throw failure("restore", path, ENOTEMPTY);
    } else if (is_folder(old)) {
      remove_file(path);
    }
    if (const auto here = status_of(path); here && !can_belong_to(*here, own)) {
      take_place(nullptr, path, read_file(old, kAnySize).value());
      fs::permissions(path, fs::status(old).permissions());
      remove_file(old);
      continue;
    }
    rename_file(old, path, "restore", path);
    remove_file(old);  // the second name of a file that is there still
  }
}

void RollbackJournal::clear_aside() const {
  for (std::size_t index = 0; index < files.size(); ++index) {
    remove_aside(aside(index));
    const fs::path& path = files[index].path;
    if (files[index].existed && !status_of(path))
      remove_empty_folders(workspace, path.parent_path());
  }
}

void RollbackJournals::apply(const RollbackPlan& plan) const {
  const CancelShield shield;
  RollbackJournal journal = journal_of(plan, directory_);
  const fs::path history = engine_sessions_.of(plan.session_id).history();
  if (plan.leaf) journal.left_leaf = SessionTree::open(history, {}).active_leaf();

  const auto tree = journal.users_files().empty() ? std::nullopt : lock_files(plan.workspace);
  const MetadataFiles metadata;
  const auto alone = lock_metadata(metadata, journal);
  const fs::path pending = directory_ / (journal.id + kPending);
  write_json_file(pending, journal);
  wait_for_disk(directory_);
  const auto writing = user_writes_.begin(journal.users_files());
  std::vector<fs::path> stayed;
  std::unique_ptr<Undo> undo;
  try {
    undo = undos_.begin({plan.session_id, plan.workspace, {}, plan.undo_id});
    const fs::path written = directory_ / (journal.id + kWritten);
    const Descriptor notes(
        ::open(written.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    if (!notes) throw failure("write", written, errno);
    make_folders(plan.files);
    std::vector<Change> changes;
    std::vector<fs::path> fresh = {written};
    changes.reserve(plan.files.size());
    for (const FileChange& it : plan.files) {
      changes.push_back({it, journal, *undo, changes.size()});
      changes.back().prepare(notes);
      if (changes.back().is_ready) fresh.push_back(changes.back().fresh);
    }
    wait_for_each(fresh);
    std::set<fs::path> folders;
    for (Change& it : changes) {
      if (it.is_ready) it.place();
      if (it.has_stayed) stayed.push_back(it.path);
      const fs::path folder = it.path.parent_path();
      if (::access(folder.c_str(), R_OK) == 0) folders.insert(folder);
    }
    wait_for_each({folders.begin(), folders.end()});
    plan.finish(stayed);
    undo->save();
    if (journal.leaf) switch_leaf(journal);
  } catch (const std::exception& error) {
    try {
      settle(journal);
    } catch (const std::exception& stuck) {
      throw RecoveryRequired(
          journal.id, std::string(error.what()) + "; cannot undo staged changes: " + stuck.what());
    }
    throw Failure(error.what());
  }
  try {
    rename_file(pending, directory_ / (journal.id + kDone), "commit", pending);
    wait_for_disk(directory_);
  } catch (const std::exception& error) {
    throw RecoveryRequired(journal.id, error.what());
  }
  attempt("changes", "Deferred cleanup of committed session rollback " + journal.id,
          [&] { settle(journal); });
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
  const fs::path history = engine_sessions_.of(journal.session_id).history();
  if (!journal.leaf || !status_of(history)) return false;
  const SessionTree tree = SessionTree::open(history, {});
  if (!journal.left_leaf) return tree.active_leaf() == *journal.leaf;
  // Others may have gone on from there.
  return std::ranges::none_of(tree.active_branch(), [&](const SessionEntry* entry) {
    return entry->id == *journal.left_leaf;
  });
}

void RollbackJournals::settle(const RollbackJournal& journal) const {
  const fs::path pending = directory_ / (journal.id + kPending);
  const fs::path done = directory_ / (journal.id + kDone);
  if (status_of(done) || is_committed(journal)) {
    journal.clear_aside();
  } else {
    journal.put_back(read_notes(directory_ / (journal.id + kWritten)));
    const fs::path undo = undos_.directory_of(journal.session_id, journal.undo_id);
    exchange_staged(undo, undo / "again", {});
    user_writes_.forget_half(journal.users_files(), change_time(pending));
    undos_.forget(journal.session_id, journal.undo_id);
  }
  // The journal goes last: nobody looks for anything without it.
  remove_file(directory_ / (journal.id + kWritten));
  remove_file(pending);
  remove_file(done);
}

void RollbackJournals::settle_alone(const RollbackJournal& journal) const {
  // Its disk may be away, or somebody has renamed it.
  if (!journal.workspace.empty() && !is_folder(journal.workspace)) {
    throw failure("find", journal.workspace, ENOENT);
  }
  const auto tree = journal.workspace.empty() ? std::nullopt : lock_files(journal.workspace);
  const MetadataFiles metadata;
  const auto alone = lock_metadata(metadata, journal);
  settle(journal);
}

std::vector<fs::path> RollbackJournals::list() const {
  std::vector<fs::path> files;
  if (!status_of(directory_)) return files;
  for (const auto& entry : fs::directory_iterator(directory_)) {
    const fs::path extension = entry.path().extension();
    if (extension == kPending || extension == kDone) files.push_back(entry.path());
  }
  return files;
}

namespace {

// Nothing when somebody else has settled it.
std::optional<RollbackJournal> read_journal(const fs::path& file,
                                            const std::vector<ProjectMove>& moves = {}) {
  auto journal = read_json_file<RollbackJournal>(file);
  if (!journal) return std::nullopt;
  for (const ProjectMove& move : moves) {
    const auto follow = [&](NotedPath& path) {
      path = fs::path(move.follow(path.native()).value_or(path));
    };
    follow(journal->workspace);
    follow(journal->session_dir);
    for (RollbackJournal::File& it : journal->files) follow(it.path);
  }
  journal->directory = file.parent_path();
  validate_session_id(journal->session_id);
  if (file.stem() != journal->id || journal->session_dir.filename() != journal->session_id) {
    throw Failure("Invalid rollback journal '" + file.string() + "'");
  }
  return journal;
}

}  // namespace

void RollbackJournals::settle(const std::string& session_id) const {
  const CancelShield shield;
  for (const fs::path& file : list()) {
    std::optional<RollbackJournal> journal;
    attempt<Failure>("changes", "", [&] { journal = read_journal(file); });
    if (!journal || journal->session_id != session_id) continue;
    or_say("A previous rollback requires recovery; reopen the daemon before retrying",
           [&] { settle_alone(*journal); });
  }
}

void RollbackJournals::recover(const fs::path& file, const std::vector<ProjectMove>& moves) const {
  std::optional<RollbackJournal> journal;
  try {
    journal = read_journal(file, moves);
  } catch (const Failure& unreadable) {
    set_aside(file, unreadable.what());
  }
  if (!journal) return;
  // Whoever is at work on the session, or is just making these changes, has one of the two.
  std::optional<FileLock> turns, engine;
  const fs::path sessions = journal->session_dir.parent_path();
  if (status_of(sessions) && !(turns = try_lock_session(sessions, journal->session_id))) return;
  const EngineSession session = engine_sessions_.of(journal->session_id);
  if (status_of(session.notes()) && !(engine = try_lock_turns(session))) return;
  // The other may have come to its end until then.
  if (!(journal = read_journal(file, moves))) return;
  settle_alone(*journal);
}

void RollbackJournals::recover(const std::vector<ProjectMove>& moves) const {
  attempt<Failure>("changes", "", [&] {
    for (const fs::path& file : list()) {
      attempt("changes", "Cannot recover " + file.string(), [&] { recover(file, moves); });
    }
  });
}

void RollbackJournals::follow(const ProjectMove& move) const {
  recover({move, {project_data(roots_, move.before), project_data(roots_, move.now)}});
}

}  // namespace brask
