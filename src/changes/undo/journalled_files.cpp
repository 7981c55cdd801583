#include "changes/undo/journalled_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <set>

#include "base/async/descriptor.h"
#include "base/files/copy_file.h"
#include "base/files/empty_folders.h"
#include "base/files/read_file.h"
#include "base/files/rename.h"
#include "base/files/take_place.h"
#include "base/files/wait_for_disks.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/os_error.h"

namespace brask {

namespace fs = std::filesystem;

template struct RecordCode<RollbackJournal>;

RefusedChange failure(const std::string& what, const fs::path& path, int error) {
  const std::error_code why(error, std::generic_category());
  return {"Cannot " + what + " '" + path.string() + "': " + why.message(), why};
}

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

void remove_file(const fs::path& file) {
  std::error_code error;
  fs::remove(file, error);
  if (error && status_of(file)) throw failure("remove", file, error.value());
}
namespace {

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

void note_written(const FileLock& notes, std::size_t index, const std::string& digest) {
  write_all(notes.file(), std::to_string(index) + " " + digest + "\n");
}

}  // namespace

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

std::map<std::size_t, std::string> read_notes(const fs::path& file) {
  const std::string text = read_file(file).value_or("");
  std::map<std::size_t, std::string> written;
  for (std::string_view line : split_lines(text)) {
    const auto index = parse_number<std::size_t>(take_until(' ', line));
    if (index) written[*index] = line;
  }
  return written;
}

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

bool JournalledChange::is_saved() const {
  return has_both_names ? !is_untouched(path, *here) : status_of(path).has_value();
}

void JournalledChange::stay() {
  if (!wanted.may_stay) throw changed(path);
  has_stayed = true;
}

void JournalledChange::pass_over() {
  stay();
  undo.drop(path);
  if (!is_aside) return;
  remove_file(fresh);
  existed && !has_both_names && !is_written_into ? give_back(aside, path) : remove_file(aside);
}

void JournalledChange::refuse(const std::error_code& why) {
  const bool is_full = why == std::errc::no_space_on_device || why.value() == EDQUOT;
  if (!wanted.may_stay) throw;
  if (is_full || why == std::errc::io_error) throw failure("change", path, why.value());
  refusal = os_error(why);
  pass_over();
}

// False when the file is passed over.
bool JournalledChange::put_aside(const FileState& left) {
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

void JournalledChange::prepare(const FileLock& notes) {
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

void JournalledChange::place() {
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

}  // namespace brask
