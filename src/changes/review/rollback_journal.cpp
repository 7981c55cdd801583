#include "changes/review/rollback_journal.h"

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
#include "base/files/entries_in.h"
#include "base/files/file_lock.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/private_directory.h"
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
#include "base/text/os_error.h"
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
  fs::path directory = {};  // of the journals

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

  fs::path note(const char* kind) const { return directory / (id + kind); }
  // Whether the file is the user's, and none of our own: who works in his home has these there,
  // too.
  bool is_users(const fs::path& path) const {
    if (session_dir.empty()) return true;
    if (workspace.empty() || !is_within(path, workspace)) return false;
    const fs::path ours = directory.parent_path();
    return !is_within(path, session_dir) && (is_within(workspace, ours) || !is_within(path, ours));
  }
  std::vector<fs::path> users_files() const {
    std::vector<fs::path> paths;
    for (const File& it : files) {
      if (is_users(it.path)) paths.push_back(it.path);
    }
    return paths;
  }
  bool is_alone(std::size_t index) const { return std::ranges::count(alone, index) > 0; }
  fs::path aside(std::size_t index) const {
    return (is_alone(index) ? directory : files[index].path.parent_path()) /
           (kPutAside + id + "-" + std::to_string(index));
  }
  fs::path fresh(std::size_t index) const { return aside(index) += "-new"; }
  // `written` has the digests of what was written, by index.
  void put_back(std::size_t index, const std::map<std::size_t, std::string>& written) const;
  void clear_aside(std::size_t index) const;
  void with_each(const std::function<void(std::size_t)>& step) const;
};

template struct RecordCode<RollbackJournal>;

namespace {

constexpr const char* kPending = ".pending";
constexpr const char* kDone = ".done";
constexpr const char* kWritten = ".written";

struct RefusedChange : Failure {
  RefusedChange(const std::string& text, std::error_code why) : Failure(text), why(why) {}
  std::error_code why;
};

RefusedChange failure(const std::string& what, const fs::path& path, int error) {
  const std::error_code why(error, std::generic_category());
  return {"Cannot " + what + " '" + path.string() + "': " + why.message(), why};
}

// What is there itself, not what a link names. In a folder that we may not enter there is nothing
// of ours.
std::optional<struct stat> status_of(const fs::path& path) {
  struct stat status;
  if (::lstat(path.c_str(), &status) == 0) return status;
  for (const int error : {ENOENT, ENOTDIR, ELOOP, EACCES}) {
    if (errno == error) return std::nullopt;
  }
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
  if (error && status_of(file)) throw failure("remove", file, error.value());
}
void remove_aside(const fs::path& file_or_directory) {
  std::error_code error;
  fs::remove_all(file_or_directory, error);
  if (error && status_of(file_or_directory))
    throw failure("remove", file_or_directory, error.value());
}

Failure changed(const fs::path& path) {
  return Failure("File changed during rollback: " + path.string());
}

// Whether the change can be made where that is.
bool fits(const FileChange& change, const std::optional<struct stat>& here) {
  return !here || S_ISREG(here->st_mode) ||
         (change.replaces_others && (S_ISDIR(here->st_mode) || S_ISLNK(here->st_mode)));
}

// A folder may be read-only, and a container may have a single file from outside.
bool stands_alone(const fs::path& file) {
  const auto mount_of = [](const fs::path& path) {
    struct statx status = {};
    ::statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_MNT_ID, &status);
    return status.stx_mnt_id;
  };
  const fs::path folder = file.parent_path();
  return ::access(folder.c_str(), W_OK) != 0 || mount_of(file) != mount_of(folder);
}

// Whether a file can leave its folder. One to which things may only be added, and a sticky one with
// somebody else's file, would keep a second name of it for good.
bool can_leave(const fs::path& path, const std::optional<struct stat>& file) {
  struct statx folder = {};
  ::statx(AT_FDCWD, path.parent_path().c_str(), 0, STATX_MODE | STATX_UID, &folder);
  if (folder.stx_attributes & STATX_ATTR_APPEND) return false;
  const uid_t own = ::geteuid();
  return !file || !(folder.stx_mode & S_ISVTX) || own == 0 || own == folder.stx_uid ||
         own == file->st_uid;
}

RollbackJournal journal_of(const RollbackPlan& plan, const fs::path& directory) {
  RollbackJournal journal{.session_dir = plan.session_dir,
                          .session_id = plan.session_id,
                          .leaf = plan.leaf,
                          .workspace = plan.workspace,
                          .undo_id = plan.undo_id,
                          .record = plan.record,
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
    if (!fits(change, status) && !change.may_stay) {
      throw Failure("Not a regular rollback file: '" + change.path.string() + "'");
    }
    const bool is_written = change.content && !change.is_link && status && S_ISREG(status->st_mode);
    if (is_written && (stands_alone(change.path) || !can_leave(change.path, status))) {
      journal.alone.push_back(journal.files.size());
    }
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

// The permissions that the file gets which has these, or those of the one whose place it takes.
mode_t mode_after(const FileChange& change, mode_t now, bool is_copy) {
  now &= 07777;
  if (change.mode && (!is_copy || change.executable)) return *change.mode;
  if (!change.executable) return now;
  return (now & 07666) | (*change.executable ? (now & 0444) >> 2 : 0);
}

// Whose the file is, and who may do what with it: as the one that it takes the place of, if there
// was one.
void adopt(const fs::path& path, const fs::path& old, const FileChange& change) {
  const bool is_copy = !old.empty() && S_ISREG(status_of(old).value().st_mode);
  if (is_copy && old != path && !copy_attributes(old, path)) {
    throw failure("restore the owner of", change.path, EPERM);
  }
  const mode_t now = status_of(path).value().st_mode, mode = mode_after(change, now, is_copy);
  if (mode != (now & 07777) && ::chmod(path.c_str(), mode) != 0)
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
void note_written(const FileLock& notes, std::size_t index, const std::string& digest) {
  write_all(notes.file(), std::to_string(index) + " " + digest + "\n");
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
    if (!is_aside) return;
    remove_file(fresh);
    existed && !has_both_names && !is_written_into ? give_back(aside, path) : remove_file(aside);
  }
  void refuse(const std::error_code& why) {
    const bool is_full = why == std::errc::no_space_on_device || why.value() == EDQUOT;
    if (!wanted.may_stay) throw;
    if (is_full || why == std::errc::io_error) throw failure("change", path, why.value());
    refusal = os_error(why);
    pass_over();
  }
};

// False when the file is passed over.
bool Change::put_aside(const FileState& left) {
  if (!is_written_into && !can_leave(path, here)) throw failure("stage", path, EPERM);
  if (!existed) {
    fs::create_directories(path.parent_path());
    const Descriptor mark(::open(aside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!mark) throw failure("stage", path, errno);
    is_aside = true;
  } else if (is_written_into) {
    is_aside = true;
    copy_file_like(path, fresh);
    wait_for_disk(fresh);
    rename_file(fresh, aside, "stage", path);
  } else {
    has_both_names = S_ISREG(here->st_mode) && ::link(path.c_str(), aside.c_str()) == 0;
    if (!has_both_names) rename_file(path, aside, "stage", path);
    is_aside = true;
  }
  if (existed && wanted.is_expected && !wanted.is_expected(aside)) {
    pass_over();
  } else if (journal.is_users(path) && existed) {
    undo.keep_moved(path, aside, left, wanted.names);
  } else if (journal.is_users(path)) {
    undo.keep(path, {}, left, wanted.names);
  }
  return !has_stayed;
}

void Change::prepare(const FileLock& notes) {
  // A link may lead out of the workspace, also one that has just come back.
  if (journal.is_users(path) && !is_itself(journal.workspace, path)) return stay();
  const FileState left = left_by(wanted);
  here = status_of(path);
  if (existed != here.has_value() || !fits(wanted, here)) return stay();
  const bool is_file = here && S_ISREG(here->st_mode);
  // Somebody may be at work in a folder that doesn't make room.
  if (here && S_ISDIR(here->st_mode) && wanted.is_expected && !wanted.is_expected(path)) {
    return stay();
  }
  is_same = left.stored_at == path || has_same_content(glance(path), left);
  if (is_same && (!is_file || mode_after(wanted, here->st_mode, true) == (here->st_mode & 07777))) {
    if (journal.is_users(path)) undo.keep(path, look_in_place(path), left, wanted.names);
    return;
  }
  // Such a file stays where it is and gets the new text, and what is put aside is a copy.
  is_written_into = is_file && left.exists && !left.link &&
                    (is_same || journal.is_alone(index) || !can_belong_to(*here, fresh));
  if (!put_aside(left)) return;
  if (!left.exists) {
    if (!has_both_names) return;
    const auto alone = lock_directory(path.parent_path());
    return is_saved() ? pass_over() : remove_file(path);
  }
  is_ready = !left.link;
  if (is_same) return;
  note_written(notes, index, digest_of(left));
  write_new(fresh, left, wanted.mode || is_file ? 0600 : 0666);
  if (left.link) place();  // others of the plan may be behind it
}

void Change::place() {
  is_ready = false;
  const auto alone = lock_directory(path.parent_path());
  if (is_written_into) {
    if (!is_untouched(path, *here)) return pass_over();
    if (!is_same) take_place(nullptr, path, read_file(fresh, kAnySize).value());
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

FileLock lock_notes(const RollbackJournal& journal) {
  make_private_directory(journal.directory);
  const fs::path written = journal.note(kWritten);
  Descriptor notes(::open(written.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
  if (!notes) throw failure("write", written, errno);
  return FileLock::acquire(std::move(notes), FileLockMode::exclusive);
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

// The last file first. One that the system holds on to keeps no other waiting: by the time that it
// lets go, somebody may have gone on with those.
void RollbackJournal::with_each(const std::function<void(std::size_t)>& step) const {
  std::string stuck;
  for (std::size_t index = files.size(); index-- > 0;) {
    try {
      step(index);
    } catch (const std::exception& failure) {
      if (stuck.empty()) stuck = failure.what();
    }
  }
  if (!stuck.empty()) throw Failure(stuck);
}

// What a crash or a failure has cut short goes on from where it was.
void RollbackJournal::put_back(std::size_t index,
                               const std::map<std::size_t, std::string>& written) const {
  const fs::path& path = files[index].path;
  const fs::path old = aside(index), own = fresh(index);
  // The files of the session are ours alone.
  const auto is_changed = [&] {
    if (!is_users(path)) return false;
    const auto status = status_of(path);
    if (!status || S_ISDIR(status->st_mode)) return is_alone(index);
    const std::string now = digest_at(path);
    const auto known = written.find(index);
    const bool is_ours = known != written.end() && now == known->second;
    return !is_ours && !(files[index].existed && digest_at(old) == now);
  };
  remove_file(own);
  if (!status_of(old)) return;
  // We remove nothing where a new text is to come: the user has moved the file, and both names
  // would lead to one.
  if (written.contains(index) && !status_of(path) && S_ISREG(status_of(old)->st_mode)) {
    copy_file_like(old, own);
    copy_attributes(old, own);
    wait_for_disk(own);
    rename_file(own, old, "restore", path);
  }
  if (is_changed()) {
    if (!files[index].existed) {
      remove_file(old);
      return;
    }
    const fs::path kept =
        is_alone(index) ? old : fs::path(path.native() + ".before-" + id.substr(0, 8));
    if (kept != old) rename_file(old, kept, "restore", path);
    log_warning("changes", path.string() + " was changed while a rollback was cut short, and " +
                               "stays so; what it held before is " + kept.string());
    return;
  }
  if (!files[index].existed) {
    remove_file(path);
    remove_file(old);
    return;
  }
  // A file and a directory don't take each other's place. A directory that has files by now
  // has something that nobody has told us of.
  if (is_folder(path)) {
    if (!remove_folders(path)) throw failure("restore", path, ENOTEMPTY);
  } else if (is_folder(old)) {
    remove_file(path);
  }
  const auto here = status_of(path);
  if (here && (is_alone(index) || !can_belong_to(*here, own))) {
    take_place(nullptr, path, read_file(old, kAnySize).value());
    const mode_t mode = status_of(old).value().st_mode;
    if (mode != here->st_mode) fs::permissions(path, fs::perms(mode & 07777));
    remove_file(old);
    return;
  }
  rename_file(old, path, "restore", path);
  remove_file(old);  // the second name of a file that is there still
}

void RollbackJournal::clear_aside(std::size_t index) const {
  remove_aside(aside(index));
  const fs::path& path = files[index].path;
  if (files[index].existed && !status_of(path)) remove_empty_folders(workspace, path.parent_path());
}

StayedFiles RollbackJournals::apply(const RollbackPlan& plan) const {
  const CancelShield shield;
  const bool has_session = !plan.session_dir.empty();
  RollbackJournal journal = journal_of(plan, has_session ? directory_ : of_files_);
  if (plan.leaf) {
    const fs::path history = engine_sessions_.of(plan.session_id).history();
    journal.left_leaf = SessionTree::open(history, {}).active_leaf();
  }

  const bool has_own_lock = !has_session || journal.users_files().empty();
  const auto tree = has_own_lock ? std::nullopt : lock_files(plan.workspace);
  const MetadataFiles metadata;
  const auto alone = lock_metadata(metadata, journal);
  const FileLock notes = lock_notes(journal);
  const fs::path pending = journal.note(kPending);
  write_json_file(pending, journal);
  wait_for_disk(journal.directory);
  const auto writing = user_writes_.begin(has_session ? journal.users_files() : plan.his);
  StayedFiles stayed;
  std::unique_ptr<Undo> undo;
  try {
    undo = undos_.begin({plan.session_id, plan.workspace, {}, plan.undo_id});
    make_folders(plan.files);
    std::vector<Change> changes;
    std::vector<fs::path> fresh = {journal.note(kWritten)};
    changes.reserve(plan.files.size());
    for (const FileChange& wanted : plan.files) {
      Change& it = changes.emplace_back(wanted, journal, *undo, changes.size());
      it.attempt_step([&] { it.prepare(notes); });
      if (it.is_ready && !it.is_same) fresh.push_back(it.fresh);
    }
    wait_for_each(fresh);
    std::set<fs::path> folders;
    for (Change& it : changes) {
      if (it.is_ready) it.attempt_step([&] { it.place(); });
      if (it.has_stayed) stayed.emplace(it.path, it.refusal);
      const fs::path folder = it.path.parent_path();
      if (::access(folder.c_str(), R_OK) == 0) folders.insert(folder);
    }
    wait_for_each({folders.begin(), folders.end()});
    undo->save();
    plan.finish(stayed);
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
    rename_file(pending, journal.note(kDone), "commit", pending);
    wait_for_disk(journal.directory);
  } catch (const std::exception& error) {
    throw RecoveryRequired(journal.id, error.what());
  }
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
    return entry->id == *journal.left_leaf;
  });
}

void RollbackJournals::settle(const RollbackJournal& journal) const {
  const fs::path pending = journal.note(kPending), done = journal.note(kDone);
  const bool is_done = status_of(done).has_value();
  if (is_done || is_committed(journal)) {
    if (!is_done) rename_file(pending, done, "commit", pending);  // what decides may change later
    journal.with_each([&](std::size_t index) { journal.clear_aside(index); });
  } else {
    const auto written = read_notes(journal.note(kWritten));
    journal.with_each([&](std::size_t index) { journal.put_back(index, written); });
    const fs::path undo = undos_.directory_of(journal.session_id, journal.undo_id);
    exchange_staged(undo, undo / "again", {});
    user_writes_.forget_half(journal.users_files(), change_time(pending));
    undos_.forget(journal.session_id, journal.undo_id);
  }
  // The journal goes last: nobody looks for anything without it.
  remove_file(journal.note(kWritten));
  remove_file(pending);
  remove_file(done);
}

void RollbackJournals::settle_alone(const RollbackJournal& journal) const {
  // Its disk may be away, or somebody has renamed it.
  if (!journal.workspace.empty() && !is_folder(journal.workspace)) {
    throw failure("find", journal.workspace, ENOENT);
  }
  const bool has_session = !journal.session_dir.empty();
  const auto tree =
      journal.workspace.empty() || !has_session ? std::nullopt : lock_files(journal.workspace);
  std::vector<fs::path> folders;
  for (const RollbackJournal::File& it : journal.files) folders.push_back(it.path.parent_path());
  const auto trees = lock_to_save(has_session ? std::vector<fs::path>() : folders);
  const MetadataFiles metadata;
  const auto alone = lock_metadata(metadata, journal);
  settle(journal);
}

namespace {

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
      path = fs::path(move.follow(path.native()).value_or(path));
    };
    follow(journal->workspace);
    follow(journal->session_dir);
    for (RollbackJournal::File& it : journal->files) follow(it.path);
  }
  journal->directory = file.parent_path();
  const bool has_session = !journal->session_dir.empty();
  if (has_session) validate_session_id(journal->session_id);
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
  // Whoever is at work on the session, or is just making these changes, has one of the three.
  std::optional<FileLock> turns, engine, alone;
  if (const fs::path sessions = journal->session_dir.parent_path(); !sessions.empty()) {
    if (status_of(sessions) && !(turns = try_lock_session(sessions, journal->session_id))) return;
    const EngineSession session = engine_sessions_.of(journal->session_id);
    if (status_of(session.notes()) && !(engine = try_lock_turns(session))) return;
  }
  Descriptor notes(::open(journal->note(kWritten).c_str(), O_RDONLY | O_CLOEXEC));
  if (notes && !(alone = FileLock::try_acquire(std::move(notes), FileLockMode::exclusive))) return;
  // The other may have come to its end until then.
  if (!(journal = read_journal(file, moves))) return;
  settle_alone(*journal);
}

void RollbackJournals::recover_in(const fs::path& directory,
                                  const std::vector<ProjectMove>& moves) const {
  for (const fs::path& file : journals_in(directory)) {
    attempt("changes", "Cannot recover " + file.string(), [&] { recover(file, moves); });
  }
}

void RollbackJournals::recover_files() const { recover_in(of_files_, {}); }

void RollbackJournals::recover(const std::vector<ProjectMove>& moves) const {
  recover_in(directory_, moves);
  recover_in(of_files_, moves);
}

void RollbackJournals::follow(const ProjectMove& move) const {
  recover({move, {project_data(roots_, move.before), project_data(roots_, move.now)}});
}

}  // namespace brask
