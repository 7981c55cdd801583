#include "changes/checkpoints/capture.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <map>
#include <optional>
#include <set>
#include <system_error>
#include <tuple>
#include <utility>

#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/crypto/hash.h"
#include "base/files/change_time.h"
#include "base/files/disk_room.h"
#include "base/files/half_written.h"
#include "base/files/is_within.h"
#include "base/files/made_again.h"
#include "base/files/read_open.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/parked.h"
#include "base/git/trusted.h"
#include "base/log/attempt.h"
#include "base/process/cage.h"
#include "base/process/tools.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/git_then.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/portable_path.h"
#include "changes/checkpoints/snapshot_names.h"
#include "changes/checkpoints/working_tree.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Not what agents remember of a project: other chats write there too, so no turn takes it back. Nor
// what we put there for a moment only, such as a folder that is being copied.
bool is_for_checkpoints(const fs::path& path) {
  return !path.native().starts_with(".brask/memory/") &&
         std::ranges::none_of(path, [](const fs::path& name) {
           return name.native().starts_with(".brask-rollback-") || is_half_written(name.native());
         });
}

constexpr const char* kPart = "workspace_not_repository_root";
// Git refuses to change it: it belongs to another user, or is a stranger's and there is no cage.
constexpr const char* kRefused = "untrusted_repository";

// Why a directory is no whole working tree of git, by the nearest repository; null when it is one.
const char* fault_of(const fs::path& workspace, const std::optional<GitDirectories>& git) {
  constexpr const char* kNoTree = "not_a_git_workspace";
  std::error_code error;
  if (!git || !fs::exists(git->own / "HEAD", error)) return kNoTree;
  if (is_of_another_tree(*git)) return kNoTree;
  if (!Cage::exists() && is_strange(*git, ItsPrograms::all_but_hooks)) return kRefused;
  if (!find_tool("git")) return "git_not_started";
  if (git->top != git->own) return git->top == workspace ? nullptr : kPart;
  return git_setting(git->own / "config", "core.bare") == "true" ? "bare_repository" : kNoTree;
}

constexpr const char* kMissing = "missing_worktree_entry";
constexpr const char* kDirectory = "directory";

// What a file holds and whether it can be run; or why neither counts.
struct ReadFile {
  std::string bytes = {};  // unless it was only looked at
  std::uint64_t size = 0;
  std::uint32_t permissions = 0;
  std::uint64_t changed_at_ms = 0;
  std::string fault = {};
};

ReadFile read_regular_file(const fs::path& path, std::uint64_t limit, const char* too_large,
                           bool only_looks) {
  struct stat status;
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!file) {
    if (errno == ELOOP) return {.fault = CheckpointOmission::kLink};
    return {.fault = errno == ENOENT || errno == ENOTDIR ? kMissing : "unreadable"};
  }
  if (::fstat(file.get(), &status) != 0) return {.fault = "unreadable"};
  if (S_ISDIR(status.st_mode)) return {.fault = kDirectory};
  if (!S_ISREG(status.st_mode)) return {.fault = "not_a_regular_file"};
  const auto size = static_cast<std::uint64_t>(status.st_size);
  if (size > limit) return {.fault = too_large};
  if (only_looks) return {.size = size};
  try {
    std::string bytes = read_open(file, limit);
    const std::uint64_t read = bytes.size();
    return {std::move(bytes), read, status.st_mode & 07777, change_time(status)};
  } catch (const std::system_error& error) {
    return {.fault = error.code() == std::errc::file_too_large ? too_large : "unreadable"};
  }
}

// As JSON can have them. They are stored with each turn, so not very many; who goes back needs all.
std::vector<std::string> shown(const std::vector<std::string>& ignored, bool goes_back) {
  constexpr std::size_t kMost = 2000;
  std::vector<std::string> names;
  if (ignored.size() > kMost && !goes_back) return names;
  for (const std::string& path : ignored) names.push_back(to_utf8(path));
  return names;
}

// Git's id of what was staged of a file; empty when it had no text.
std::string staged_id(const CheckpointFileRecord& file) {
  const std::string staged = file.staged.value_or("");
  return has_text(staged) ? std::string(id_of(staged)) : "";
}

const auto kStarted = static_cast<std::uint64_t>(unix_milliseconds());

// What our repository has of an earlier checkpoint: git is told their names, and not all these
// texts once more.
class KnownTexts {
 public:
  KnownTexts() = default;
  // Asks git of those that it may have lost, as by a power cut.
  KnownTexts(const std::string& store, const CheckpointSnapshot& last)
      : last_(&last),
        // A power cut before we have started may have emptied files, and left their times.
        has_times_(last.whole_until() > kStarted && has_exact_times(last.workspace_path)) {
    std::set<std::string> ids;
    for (const CheckpointFileRecord& file : last.files) {
      if (file.blob_oid) ids.insert(*file.blob_oid);
      ids.insert(staged_id(file));
    }
    ids.erase("");
    std::string names, told;
    for (const std::string& id : ids) {
      const bool is_new = change_time(object_file(store, id)) > kStarted;
      (is_new ? told : names).append(id) += '\n';
    }
    if (!names.empty()) {
      told +=
          git_in(store, {"cat-file", "--batch-check=%(objectname)"}, {.input = std::move(names)});
    }
    // Behind one that is missing stands a word.
    for (const std::string_view id : split_lines(told)) {
      if (ids.contains(std::string(id))) ids_.emplace(id);
    }
    for (const CheckpointFileRecord& file : last.files) {
      by_path_.emplace(file.path, &file);
      if (!file.blob_oid || !file.sha256) continue;
      if (has(*file.blob_oid)) {
        by_digest_.emplace(*file.sha256, *file.blob_oid);
      } else {
        has_all_ = false;
      }
    }
  }

  // Whether the files of that checkpoint can still be read.
  bool has_all() const { return has_all_; }
  bool has(const std::string& id) const { return ids_.contains(id); }
  // What that checkpoint has of a file which is still the same and hasn't changed since. Null where
  // somebody has to read it.
  const CheckpointFileRecord* find_unchanged(const fs::path& workspace,
                                             const std::string& path) const {
    const auto found = by_path_.find(path);
    if (found == by_path_.end() || !has_times_ || last_->workspace_path != workspace)
      return nullptr;
    const CheckpointFileRecord& file = *found->second;
    const bool is_whole = file.permissions && file.blob_oid && has(*file.blob_oid) &&
                          file.changed_at_ms + kClockTick < last_->whole_until();
    const bool is_same = is_whole && change_time(workspace / path) == file.changed_at_ms &&
                         file_identity(workspace / path) == file.identity;
    return is_same ? &file : nullptr;
  }
  std::optional<std::string> find(const std::string& digest) const {
    const auto found = by_digest_.find(digest);
    return found == by_digest_.end() ? std::nullopt : std::optional(found->second);
  }

 private:
  const CheckpointSnapshot* last_ = nullptr;
  bool has_times_ = false;
  std::set<std::string> ids_;
  std::map<std::string_view, const CheckpointFileRecord*> by_path_;
  std::map<std::string, std::string> by_digest_;
  bool has_all_ = true;
};

// Of files that are taken whatever the limits say.
constexpr std::size_t kMostFiles = 50'000;
constexpr std::uint64_t kSlack = 100;   // ms
constexpr std::size_t kMostTags = 300;  // they are stored with each turn

// Collects the files of a checkpoint, and writes them all with one run of git.
class Capture {
 public:
  // Puts them into `now`. `room` is what the repository's disk has left, in bytes.
  Capture(CheckpointSnapshot& now, const fs::path& workspace, const CaptureLimits& limits,
          std::uint64_t room, KnownTexts known)
      : now_(now), workspace_(workspace), limits_(limits), room_(room), known_(std::move(known)) {}
  // Only finds out what there is room for.
  Capture(CheckpointSnapshot& now, const fs::path& workspace, const CaptureLimits& limits)
      : now_(now), workspace_(workspace), limits_(limits), only_looks_(true) {}

  // Whether the checkpoint has it. What git ignores keeps to the usual limits.
  bool add(const WorkingTreeStatus::Change& change, bool is_ignored = false) {
    if (!is_utf8(change.path)) return omit(to_utf8(change.path), "non_utf8_path");
    const CaptureLimits limits = limits_for(change.path, is_ignored);
    if (now_.files.size() >= limits.files) return omit(change.path, "file_count_exhausted");
    if (used_ >= limits.all_files) return omit(change.path, "total_budget_exhausted");
    if (change.is_directory) return omit(change.path, "file_count_exhausted");
    if (!is_inner_path(change.path)) return omit(change.path, "invalid_path");
    const auto* const same =
        change.deleted ? nullptr : known_.find_unchanged(workspace_, change.path);
    if (same && used_ + same->bytes <= limits.all_files) return take(change, *same);
    ReadFile read = read_regular_file(
        workspace_ / change.path, change.untracked ? limits.untracked_file : limits.tracked_file,
        change.untracked ? "untracked_file_too_large" : "tracked_file_too_large", only_looks_);
    std::error_code error;
    const fs::path link = limits.all_since ? fs::read_symlink(workspace_ / change.path, error) : "";
    const bool is_link = !link.empty() && !is_behind_link(workspace_, change.path);
    if (is_link) {
      read = {.bytes = link,
              .size = link.native().size(),
              .changed_at_ms = change_time(workspace_ / change.path)};
    }
    if (change.deleted && is_behind_link(workspace_, change.path)) read.fault = kMissing;
    // A directory may have taken its place. What is in there has changes of its own.
    if (change.deleted && (read.fault == kMissing || read.fault == kDirectory)) {
      return take(change, {.mode = CheckpointFileRecord::kPlain, .deleted = true});
    }
    if (read.fault == kDirectory) read.fault = "not_a_regular_file";
    if (!read.fault.empty()) return omit(change.path, read.fault);
    const std::uint64_t size = read.size;
    if (only_looks_ && used_ + size <= limits.all_files) return take(change, {.bytes = size});
    const std::string digest = sha256_hex(read.bytes);
    const auto known = known_.find(digest);
    if (used_ + size > limits.all_files || (!known && written_ + size > room_for(limits))) {
      return omit(change.path, "total_budget_exhausted");
    }
    if (!known) written_ += size;
    return take(change, {.sha256 = digest,
                         .blob_oid = known ? *known : add_text(read.bytes),
                         .bytes = size,
                         .mode = is_link                     ? CheckpointFileRecord::kLink
                                 : (read.permissions & 0111) ? CheckpointFileRecord::kProgram
                                                             : CheckpointFileRecord::kPlain,
                         .permissions = is_link ? std::nullopt : std::optional(read.permissions),
                         .changed_at_ms = read.changed_at_ms,
                         .identity = file_identity(workspace_ / change.path)});
  }

  // The same of a file of which git doesn't tell.
  bool add_untold(const std::string& path, bool is_ignored = false) {
    std::error_code error;
    const bool is_large = fs::file_size(workspace_ / path, error) > limits_.untold_file && !error;
    if (is_large && !known_.find_unchanged(workspace_, path)) {
      return omit(path, "untracked_file_too_large");
    }
    return add({.path = path, .untracked = true}, is_ignored);
  }

  // Adds what somebody may miss in places that git ignores, but for files that are there already.
  // Gives what there is no room for. That is no omission: nobody expects it.
  std::vector<std::string> add_ignored(const std::vector<std::string>& places,
                                       const std::set<std::string>& there) {
    auto [files, rest] = dear_among_ignored(workspace_, places, limits_.ignored_files);
    for (std::string& path : files) {
      if (there.contains(path) || !is_for_checkpoints(path)) continue;
      if (add_untold(path, true)) continue;
      if (limits_.untold_file == UINT64_MAX) now_.omissions.pop_back();
      rest.push_back(std::move(path));
    }
    return std::move(rest);
  }

  // Whether the commit of another snapshot has all of this one.
  bool is_in(const CheckpointSnapshot& last) const {
    const auto identity = [](const CheckpointFileRecord& it) {
      return std::tie(it.path, it.sha256, it.mode, it.deleted, it.untracked, it.staged,
                      it.in_conflict);
    };
    const auto omission = [](const CheckpointOmission& it) { return std::tie(it.path, it.reason); };
    return last.checkpoint_commit && known_.has_all() &&
           last.workspace_path == now_.workspace_path && last.git_head == now_.git_head &&
           last.git_branch == now_.git_branch && last.under_way == now_.under_way &&
           last.parked == now_.parked &&
           std::ranges::equal(last.files, now_.files, {}, identity, identity) &&
           std::ranges::equal(last.omissions, now_.omissions, {}, omission, omission);
  }

  // Makes a commit with all that the user's own commit lacks.
  void write(const std::string& message) {
    add_staged_texts();
    const std::string commit = ":" + std::to_string(marks_ + 1);
    std::string stream = std::move(blobs_);
    stream += "commit " + *now_.checkpoint_ref + "\nmark " + commit +
              "\ncommitter Brask Checkpoint <checkpoint@brask.local> " +
              std::to_string(unix_seconds()) + " +0000\n";
    add_data(stream, message);
    stream += "deleteall\n";
    if (now_.git_head) stream += "M 160000 " + *now_.git_head + " \"head\"\n";
    std::string questions, gone;
    for (const CheckpointFileRecord& file : now_.files) {
      if (file.deleted) {
        gone += file.path + '\n';
        continue;
      }
      add_file(stream, file, "files/" + file.path);
      if (is_mark(file)) questions += "get-mark " + *file.blob_oid + "\n";
    }
    for (const auto& [id, text] : staged_) {
      stream += "M 100644 " + text + " \"staged/" + id + "\"\n";
    }
    if (!gone.empty()) {
      stream += "M 100644 inline \"gone\"\n";
      add_data(stream, gone);
    }
    stream += "\n" + questions + "get-mark " + commit + "\nls " + commit + " \"\"\ndone\n";

    // Git writes a few objects twice: in a pack first, and then each in a file of its own.
    constexpr std::size_t kLarge = 1 << 20;
    const std::string unpacks =
        std::string("fastimport.unpackLimit=") + (stream.size() > kLarge ? "1" : "100");
    const std::string told = git_in(*now_.store,
                                    {"-c", "pack.compression=1", "-c", unpacks, "fast-import",
                                     "--depth=0", "--quiet", "--force", "--done"},
                                    {.changes = true, .input = std::move(stream)});
    const auto answers = split_lines(told);
    std::size_t answer = 0;
    const auto next = [&] {
      if (answer == answers.size()) throw Failure("git operation failed: no answer");
      return answers[answer++];
    };
    for (auto& file : now_.files) {
      if (is_mark(file)) file.blob_oid = next();
    }
    now_.checkpoint_commit = next();
    now_.index_digest = id_of_tree(next());
  }

 private:
  bool take(const WorkingTreeStatus::Change& change, CheckpointFileRecord file) {
    file.path = change.path;
    file.untracked = change.untracked;
    file.staged = change.staged;
    file.in_conflict = change.in_conflict;
    used_ += file.bytes;
    now_.files.push_back(std::move(file));
    return true;
  }

  // Gives git a text, and what it is called until git has named it.
  std::string add_text(std::string_view text) {
    const std::string mark = ":" + std::to_string(++marks_);
    blobs_ += "blob\nmark " + mark + "\n";
    add_data(blobs_, text);
    return mark;
  }
  static bool is_mark(const CheckpointFileRecord& file) {
    return file.blob_oid && file.blob_oid->starts_with(':');
  }

  // What is staged git would forget in time, once something else is.
  void add_staged_texts() {
    std::vector<std::string> missing;
    for (const auto& file : now_.files) {
      const std::string id = staged_id(file);
      if (id.empty()) continue;
      if (known_.has(id)) {
        staged_.emplace(id, id);
      } else {
        missing.push_back(id);
      }
    }
    attempt<Failure>("changes", "What is staged isn't kept", [&] {
      const Blobs staged(workspace_, missing, {.output = limits_.all_files});
      for (std::size_t at = 0; at < missing.size(); ++at) {
        const auto& text = staged.texts()[at];
        if (text && !staged_.contains(missing[at])) staged_.emplace(missing[at], add_text(*text));
      }
    });
  }

  bool omit(std::string path, std::string reason) {
    now_.omissions.push_back({std::move(path), std::move(reason)});
    return false;
  }

  // An agent may have filled the disk. What is small is kept all the same.
  std::uint64_t room_for(const CaptureLimits& limits) const {
    constexpr std::uint64_t kSmall = 2 << 20;
    if (limits.all_since) return room_ / 2;
    return std::max(room_ - std::min(room_, kLeftToUser), std::min(room_, kSmall)) / 2;
  }

  CaptureLimits limits_for(const std::string& path, bool is_ignored) const {
    const std::uint64_t changed = change_time(workspace_ / path);
    // Files don't tell when they were removed.
    const bool is_old = changed > 0 && changed + kSlack < limits_.all_since.value_or(0);
    CaptureLimits limits = limits_;
    if (is_old || is_ignored) limits.all_since.reset();
    if (!limits.all_since) return limits;
    limits.files = kMostFiles;
    limits.all_files = 1 << 30;
    limits.untracked_file = limits.tracked_file = limits.all_files / 2;
    return limits;
  }

  CheckpointSnapshot& now_;
  const fs::path& workspace_;
  const CaptureLimits& limits_;
  const std::uint64_t room_ = UINT64_MAX;
  const bool only_looks_ = false;
  std::uint64_t used_ = 0, written_ = 0;  // bytes of all files, and of new texts
  const KnownTexts known_ = {};
  std::string blobs_;  // new texts
  std::size_t marks_ = 0;
  std::map<std::string, std::string> staged_;  // git's ids of what is staged, and where it is
};

// Whether nothing has changed since a snapshot was made, or was last seen to be like the workspace.
bool holds_still(const CheckpointSnapshot& last) {
  const fs::path workspace = last.workspace_path;
  // A power cut may have emptied what was kept before we have started; and a clock that was set
  // back says nothing.
  if (last.whole_until() <= kStarted || last.whole_until() > change_time_from_now() ||
      std::abs(last.started_at_ms - started_at_ms()) > kStartInexact) {
    return false;
  }
  if (!has_exact_times(workspace)) return false;
  const std::uint64_t since = last.whole_until();
  const std::set<std::string> ignored(last.ignored.begin(), last.ignored.end());
  const auto is_unchanged = [&](const std::string& path) {
    fs::path place = path;
    while (!place.empty() && !ignored.contains(place)) place = place.parent_path();
    if (place.empty()) return true;  // that is looked at below
    // Who adds or removes a file changes the folder around it.
    for (fs::path at = path; !at.empty(); at = at.parent_path()) {
      if (change_time(workspace / at) >= since) return false;
    }
    return true;
  };
  if (!std::ranges::all_of(last.files, is_unchanged, &CheckpointFileRecord::path) ||
      !std::ranges::all_of(last.omissions, is_unchanged, &CheckpointOmission::path)) {
    return false;
  }
  // Where git ignores very many places, nobody has noted which, and all of them would be looked at.
  constexpr auto kSoonerThanGit = std::chrono::milliseconds(200);
  return within(kSoonerThanGit, [&] { return is_unchanged_since(since, workspace, last.ignored); })
      .value_or(false);
}

}  // namespace

CheckpointSnapshot capture_workspace(const fs::path& path, const fs::path& repositories,
                                     const std::string& session_id,
                                     const std::string& checkpoint_id, const CaptureLimits& limits,
                                     const std::vector<std::string>& hidden,
                                     const CheckpointSnapshot* last, bool keeps_last) {
  std::error_code error;
  const fs::path workspace = fs::canonical(path, error);
  if (error) {
    throw Failure("checkpoint io failed for " + to_utf8(path.native()) + ": " + error.message());
  }
  if (!fs::is_directory(workspace)) {
    throw Failure("invalid workspace path: workspace is not a directory: " +
                  to_utf8(workspace.native()));
  }
  CheckpointSnapshot now{.workspace_path = to_utf8(workspace.native())};
  const auto git = nearest_repository(workspace);
  if (const char* const fault = fault_of(workspace, git)) {
    now.unavailable_reason = fault;
    if (fault == kPart) {
      note_git(now);
      note_staged(now, git->top);
      if (limits.permissions) note_names(now, kMostTags);
    }
    return now;
  }
  now.looked_at_ms = change_time_from_now();
  // The next turn waits for this, so all questions are asked at once. In the middle of one it's
  // about a place that is known, and mostly there is nothing to write.
  const bool is_known = keeps_last && last && last->store && last->workspace_path == workspace;
  if (is_known && holds_still(*last)) return *last;
  auto changes = spawn([&] {
    const GitOptions noting{.changes = limits.permissions && is_new_to_git(*git)};
    return limits.all_since
               ? working_tree_status(workspace, kMostFiles, UINT64_MAX, noting)
               : working_tree_status(workspace, limits.files, limits.all_files / 2, noting);
  });
  auto tracked = spawn([&] {
    if (!limits.permissions) return;
    now.permissions = permissions_of_files(*git);
    note_names(now, kMostTags);
  });
  // A command may tell git to overlook a file that had changes, or change one of those.
  auto unchanged = spawn([&] { return untold_files(*git, limits.permissions); });
  now.repository = git->shared;
  const std::string format =
      git_setting(now.repository + "/config", "extensions.objectformat").value_or("sha1");
  attempt("changes", "Git may forget what is parked",
          [&] { spare_parked(workspace, ref_name(session_id, "parked")); });
  try {
    const std::string store = own_repository(repositories, format);
    const FileLock writing = lock_texts(store);
    if (last && last->store != store) last = nullptr;
    auto known = spawn([&] { return last ? KnownTexts(store, *last) : KnownTexts(); });
    WorkingTreeStatus status = changes.join();
    auto head_tree = spawn([&]() -> std::optional<std::string> {
      if (last && last->git_head == status.head) return last->head_tree;
      if (!status.head) return std::nullopt;
      return keep_tree(workspace, session_id, *status.head);
    });
    note_git(now, *git, status.head);
    now.checkpoint_ref = ref_name(session_id, checkpoint_id);
    now.store = store;
    Capture capture(now, workspace, limits, disk_room(store), known.join());
    for (const auto& change : status.changes) {
      if (is_for_checkpoints(change.path)) capture.add(change);
    }
    // The smallest first: a large one leaves the others their room.
    std::set<std::pair<std::uintmax_t, std::string>> untold;
    std::set<std::string> names = unchanged.join();
    names.insert(hidden.begin(), hidden.end());
    for (const std::string& it : names) untold.emplace(fs::file_size(workspace / it, error), it);
    for (const auto& [size, path] : untold) {
      const bool is_told =
          std::ranges::binary_search(status.changes, path, {}, &WorkingTreeStatus::Change::path);
      if (is_told || !fs::is_regular_file(fs::symlink_status(workspace / path, error)) ||
          is_behind_link(workspace, path)) {
        continue;
      }
      capture.add_untold(path);
    }
    capture.add_ignored(status.ignored, names);
    const bool is_same = last && capture.is_in(*last);
    if (is_same && keeps_last) return *last;
    if (is_same && add_ref(*now.checkpoint_ref, *last)) {
      now.checkpoint_commit = last->checkpoint_commit;
      now.index_digest = last->index_digest;
    } else {
      capture.write("brask checkpoint " + checkpoint_id + " for session " + session_id);
    }
    now.captured_at_ms = change_time_from_now();
    now.head_tree = head_tree.join();
    if (now.files.empty() && now.head_tree) now.index_digest = now.head_tree;
    using enum TurnWorkspaceCheckpointQuality;
    now.quality = now.omissions.empty() ? exact : tracked_only;
    now.ignored = shown(status.ignored, limits.all_since.has_value());
    tracked.join();
    return now;
  } catch (const GitError& failure) {
    if (is_ownership_refusal(failure.about)) {
      CheckpointSnapshot none{.workspace_path = now.workspace_path};
      none.unavailable_reason = kRefused;
      return none;
    }
    if (!mend_own_repository(repositories, format)) {
      throw Failure(std::string("git operation failed: ") + failure.about);
    }
  }
  return capture_workspace(path, repositories, session_id, checkpoint_id, limits, hidden);
}

namespace {

// Whether another repository there, such as a submodule, has all that is in it. A tree of the same
// repository is kept by itself.
bool is_looked_after(const fs::path& place, const fs::path& top) {
  const auto git = is_there(place / ".git") ? git_directories(place) : std::nullopt;
  const auto around = git ? git_directories(top) : std::nullopt;
  bool is_clean = around && git->shared == around->shared;
  if (!git || is_clean) return is_clean;
  attempt("changes", "Can't look into " + place.string(), [&] {
    is_clean = working_tree_status(place, 0, 0, {.time = std::chrono::seconds(1)}).changes.empty();
  });
  return is_clean;
}

// Whether a link leads to what only lies elsewhere, such as tables on a larger disk.
bool leads_out(const fs::path& link, const fs::path& top) {
  std::error_code error;
  if (!fs::is_symlink(link, error)) return false;
  const fs::path target = fs::canonical(link, error);
  return !error && !is_within(target, top) && !is_made_again(target) &&
         std::ranges::find(target, fs::path(".cache")) == target.end() &&
         ::access(target.c_str(), W_OK) == 0;
}

}  // namespace

Unkept unkept_by_checkpoints(const fs::path& top) {
  const CaptureLimits limits;
  const WorkingTreeStatus status = working_tree_status(top, limits.files, limits.all_files / 2,
                                                       {.time = std::chrono::seconds(5)});
  Unkept unkept;
  CheckpointSnapshot now;
  Capture capture(now, top, limits);
  const auto miss = [&](const fs::path& place) {
    if (!is_made_again(place) && !is_looked_after(place, top)) unkept.missed.insert(place);
  };
  for (const auto& change : status.changes) {
    const bool counts = is_for_checkpoints(change.path);
    if (counts && capture.add(change)) continue;
    unkept.all.insert(top / change.path);
    const bool is_link = counts && now.omissions.back().is_link();
    if (counts && (!is_link || leads_out(top / change.path, top))) miss(top / change.path);
  }
  for (const std::string& path : capture.add_ignored(status.ignored, {})) miss(top / path);
  for (const std::string& path : status.ignored) {
    const fs::path place = top / path;
    unkept.all.insert(place);
    const bool is_elsewhere = is_there(place / ".git") || leads_out(place, top);
    if (is_elsewhere && !path.starts_with(".brask")) miss(place);
  }
  return unkept;
}

}  // namespace brask
