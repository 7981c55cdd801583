#include "changes/checkpoints/capture.h"

#include <fcntl.h>
#include <sys/stat.h>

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
#include "base/files/half_written.h"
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
  if (!Cage::exists() && is_strange(*git)) return kRefused;
  if (!find_tool("git")) return "git_not_started";
  if (git->top != git->own) return git->top == workspace ? nullptr : kPart;
  return git_setting(git->own / "config", "core", "bare") == "true" ? "bare_repository" : kNoTree;
}

constexpr const char* kMissing = "missing_worktree_entry";
constexpr const char* kDirectory = "directory";

// What a file holds and whether it can be run; or why neither counts.
struct ReadFile {
  std::string bytes;
  std::uint32_t permissions = 0;
  std::uint64_t changed_at_ms = 0;
  std::string fault = {};
};

ReadFile read_regular_file(const fs::path& path, std::uint64_t limit, const char* too_large) {
  struct stat status;
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!file) {
    if (errno == ELOOP) return {.fault = CheckpointOmission::kLink};
    return {.fault = errno == ENOENT || errno == ENOTDIR ? kMissing : "unreadable"};
  }
  if (::fstat(file.get(), &status) != 0) return {.fault = "unreadable"};
  if (S_ISDIR(status.st_mode)) return {.fault = kDirectory};
  if (!S_ISREG(status.st_mode)) return {.fault = "not_a_regular_file"};
  try {
    return {read_open(file, limit), status.st_mode & 07777, change_time(status)};
  } catch (const std::system_error& error) {
    return {.fault = error.code() == std::errc::file_too_large ? too_large : "unreadable"};
  }
}

// As JSON can have them.
std::vector<std::string> shown(const std::vector<std::string>& ignored) {
  constexpr std::size_t kMost = 200;
  std::vector<std::string> names;
  if (ignored.size() > kMost) return names;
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
  KnownTexts(const std::string& store, const CheckpointSnapshot& last) {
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
  std::optional<std::string> find(const std::string& digest) const {
    const auto found = by_digest_.find(digest);
    return found == by_digest_.end() ? std::nullopt : std::optional(found->second);
  }

 private:
  std::set<std::string> ids_;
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

  // Whether the checkpoint has it.
  bool add(const WorkingTreeStatus::Change& change) {
    if (!is_utf8(change.path)) return omit(to_utf8(change.path), "non_utf8_path");
    const CaptureLimits limits = limits_for(change.path);
    if (now_.files.size() >= limits.files) return omit(change.path, "file_count_exhausted");
    if (used_ >= limits.all_files) return omit(change.path, "total_budget_exhausted");
    if (change.is_directory) return omit(change.path, "file_count_exhausted");
    if (!is_inner_path(change.path)) return omit(change.path, "invalid_path");
    ReadFile read = read_regular_file(
        workspace_ / change.path, change.untracked ? limits.untracked_file : limits.tracked_file,
        change.untracked ? "untracked_file_too_large" : "tracked_file_too_large");
    std::error_code error;
    const fs::path link = limits.all_since ? fs::read_symlink(workspace_ / change.path, error) : "";
    const bool is_link = !link.empty() && !is_behind_link(workspace_, change.path);
    if (is_link) read = {.bytes = link, .changed_at_ms = change_time(workspace_ / change.path)};
    if (change.deleted && is_behind_link(workspace_, change.path)) read.fault = kMissing;
    // A directory may have taken its place. What is in there has changes of its own.
    if (change.deleted && (read.fault == kMissing || read.fault == kDirectory)) {
      now_.files.push_back({.path = change.path,
                            .mode = CheckpointFileRecord::kPlain,
                            .deleted = true,
                            .staged = change.staged,
                            .in_conflict = change.in_conflict});
      return true;
    }
    if (read.fault == kDirectory) read.fault = "not_a_regular_file";
    if (!read.fault.empty()) return omit(change.path, read.fault);
    const std::size_t size = read.bytes.size();
    const std::string digest = sha256_hex(read.bytes);
    const auto known = known_.find(digest);
    if (used_ + size > limits.all_files || (!known && written_ + size > room_for(limits))) {
      return omit(change.path, "total_budget_exhausted");
    }
    used_ += size;
    if (!known) written_ += size;
    now_.files.push_back({.path = change.path,
                          .sha256 = digest,
                          .blob_oid = known,
                          .bytes = size,
                          .mode = is_link                     ? CheckpointFileRecord::kLink
                                  : (read.permissions & 0111) ? CheckpointFileRecord::kProgram
                                                              : CheckpointFileRecord::kPlain,
                          .permissions = is_link ? std::nullopt : std::optional(read.permissions),
                          .changed_at_ms = read.changed_at_ms,
                          .identity = file_identity(workspace_ / change.path),
                          .untracked = change.untracked,
                          .staged = change.staged,
                          .in_conflict = change.in_conflict});
    if (!now_.files.back().blob_oid) now_.files.back().blob_oid = add_text(read.bytes);
    return true;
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

    const std::string told = git_in(
        *now_.store, {"-c", "pack.compression=1", "fast-import", "--quiet", "--force", "--done"},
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

  CaptureLimits limits_for(const std::string& path) const {
    const std::uint64_t changed = change_time(workspace_ / path);
    // Files don't tell when they were removed.
    const bool is_old = changed > 0 && changed + kSlack < limits_.all_since.value_or(0);
    CaptureLimits limits = limits_;
    if (is_old) limits.all_since.reset();
    if (!limits.all_since) return limits;
    limits.files = kMostFiles;
    limits.all_files = 1 << 30;
    limits.untracked_file = limits.tracked_file = limits.all_files / 2;
    return limits;
  }

  CheckpointSnapshot& now_;
  const fs::path& workspace_;
  const CaptureLimits& limits_;
  const std::uint64_t room_;
  std::uint64_t used_ = 0, written_ = 0;  // bytes of all files, and of new texts
  const KnownTexts known_;
  std::string blobs_;  // new texts
  std::size_t marks_ = 0;
  std::map<std::string, std::string> staged_;  // git's ids of what is staged, and where it is
};

// Whether nothing has changed since a snapshot was made, or was last seen to be like the workspace.
bool holds_still(const CheckpointSnapshot& last, const std::vector<std::string>& hidden) {
  const fs::path workspace = last.workspace_path;
  // A power cut may have emptied what was kept before we have started; and a clock that was set
  // back says nothing.
  if (last.whole_until() <= kStarted || last.whole_until() > change_time_from_now()) return false;
  if (!has_exact_times(workspace)) return false;
  const std::uint64_t since = last.whole_until();
  std::set<std::string_view> kept;
  for (const CheckpointFileRecord& it : last.files) kept.insert(it.path);
  // These may lie in folders that git ignores. Who removes one changes the folder around it.
  for (const std::string& path : hidden) {
    if (!kept.contains(path) && change_time(workspace / path) > 0) return false;
    for (fs::path at = workspace / path; at != workspace; at = at.parent_path()) {
      if (change_time(at) >= since) return false;
    }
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
  if (is_known && holds_still(*last, hidden)) return *last;
  auto changes = spawn([&] {
    const GitOptions noting{.changes = limits.permissions && is_new_to_git(*git)};
    return limits.all_since
               ? working_tree_status(workspace, kMostFiles, UINT64_MAX, noting)
               : working_tree_status(workspace, limits.files, limits.all_files / 2, noting);
  });
  auto tracked = spawn([&] {
    if (!limits.permissions) return;
    look_at_tracked_files(workspace, now);
    note_names(now, kMostTags);
  });
  auto unchanged =
      spawn([&] { return limits.permissions ? untold_files(*git) : std::set<std::string>(); });
  now.repository = git->shared;
  const std::string format =
      git_setting(now.repository + "/config", "extensions", "objectformat").value_or("sha1");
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
    now.git_head = status.head;
    now.git_branch = status.branch;
    now.under_way = status.under_way;
    now.checkpoint_ref = ref_name(session_id, checkpoint_id);
    now.store = store;
    const fs::space_info disk = fs::space(store, error);
    Capture capture(now, workspace, limits, error ? UINT64_MAX : disk.available, known.join());
    for (const auto& change : status.changes) {
      if (is_for_checkpoints(change.path)) capture.add(change);
    }
    // The smallest first: a large one leaves the others their room.
    std::set<std::pair<std::uintmax_t, std::string>> ignored, untold;
    const auto add = [&](auto& sorted, const auto& paths) {
      for (const std::string& it : paths) sorted.emplace(fs::file_size(workspace / it, error), it);
    };
    add(untold, unchanged.join());
    add(untold, hidden);
    add(ignored, status.ignored);
    std::uintmax_t room = limits.ignored_files;
    for (const auto& it : ignored) {
      if (it.first > room || !is_for_checkpoints(it.second)) continue;
      room -= std::min(room, it.first + 10'000);  // each has a record of its own
      untold.insert(it);
    }
    for (const auto& [size, path] : untold) {
      const bool is_told =
          std::ranges::binary_search(status.changes, path, {}, &WorkingTreeStatus::Change::path);
      if (is_told || !fs::is_regular_file(fs::symlink_status(workspace / path, error)) ||
          is_behind_link(workspace, path)) {
        continue;
      }
      const bool is_kept = capture.add({.path = path, .untracked = true});
      if (is_kept) std::erase(status.ignored, path);
      if (!is_kept && ignored.contains({size, path})) now.omissions.pop_back();  // they tell of it
    }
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
    now.ignored = shown(status.ignored);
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

LeftOut left_out_of_checkpoints(const fs::path& top) {
  const CaptureLimits limits;
  const WorkingTreeStatus status = working_tree_status(top, limits.files, limits.all_files / 2,
                                                       {.time = std::chrono::seconds(5)});
  LeftOut left_out;
  CheckpointSnapshot now;
  Capture capture(now, top, limits, UINT64_MAX, {});
  for (const auto& change : status.changes) {
    const bool is_kept = is_for_checkpoints(change.path) && capture.add(change);
    if (!is_kept) left_out.insert(top / change.path);
  }
  for (const std::string& path : status.ignored) left_out.insert(top / path);
  return left_out;
}

}  // namespace brask
