// What `quarrix` says of itself, of an open repository and of a task.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "search/protocol/requests.h"

namespace brask::search::protocol {

struct ServerInfo {
  std::string name;
  std::string version;

  // One list of keys serves whatever `f` does with them. `it` is a template parameter, so the same
  // function takes a const object as well as one that is to be filled.
  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("version", it.version, required);
  }
};

// Each flag starts as false, so a feature has to be switched on by whoever fills this in. One that
// is forgotten there is told as not offered. A new flag needs its line in fields() too, or it
// stays out of the message.
struct ServerCapabilities {
  bool workspace_open = false;
  bool workspace_ensure = false;
  bool workspace_list = false;
  bool workspace_refresh = false;
  bool base_snapshot_build = false;
  bool base_snapshot_rebuild = false;
  bool task_status = false;
  bool task_cancel = false;
  bool search_query = false;
  bool glob_query = false;
  bool progress_notifications = false;
  bool status_notifications = false;

  static void fields(auto& f, auto& it) {
    f("workspace_open", it.workspace_open, required);
    f("workspace_ensure", it.workspace_ensure, required);
    f("workspace_list", it.workspace_list, required);
    f("workspace_refresh", it.workspace_refresh, required);
    f("base_snapshot_build", it.base_snapshot_build, required);
    f("base_snapshot_rebuild", it.base_snapshot_rebuild, required);
    f("task_status", it.task_status, required);
    f("task_cancel", it.task_cancel, required);
    f("search_query", it.search_query, required);
    f("glob_query", it.glob_query, required);
    f("progress_notifications", it.progress_notifications, required);
    f("status_notifications", it.status_notifications, required);
  }
};

struct SearchProtocolCapabilities {
  std::vector<SearchModeConfig> search_modes;

  static void fields(auto& f, auto& it) { f("search_modes", it.search_modes, required); }
};

// words() lists the names in the same order as the phases stand here. A new phase has to go into
// both at the same place: ready_dirty has the value 4, and the word at index 4 is "ready_dirty".
enum class RepoPhase {
  opening,
  missing_base_snapshot,
  building_base_snapshot,
  ready_clean,
  ready_dirty,  // the working tree differs from the base snapshot
  rebuilding_base_snapshot,
  degraded,  // last_error says why
};
// The value passed in is not looked at; its type picks the overload. The length of the array
// follows from the number of words, so a forgotten word is no error at this place.
constexpr auto words(RepoPhase) {
  return std::array{"opening",     "missing_base_snapshot", "building_base_snapshot",
                    "ready_clean", "ready_dirty",           "rebuilding_base_snapshot",
                    "degraded"};
}

// Files of the working tree that differ from the base snapshot.
struct DirtyFileStats {
  std::uint64_t modified = 0;
  std::uint64_t deleted = 0;
  std::uint64_t new_files = 0;

  // The sum holds if a file is counted under one kind only: 2 modified, 1 deleted and 3 new files
  // make 6. It isn't among the fields, so a reader of the message adds them up.
  std::uint64_t total() const { return modified + deleted + new_files; }

  static void fields(auto& f, auto& it) {
    f("modified", it.modified, required, usize);
    f("deleted", it.deleted, required, usize);
    // `new` is a keyword in C++, so the member has to be called differently from its key.
    f("new", it.new_files, required, usize);
  }
};

// Files of the working tree that no search looks into, since they are larger than it may be.
struct TooLargeFiles {
  std::uint64_t count = 0;
  std::string first;

  // RepoStatus holds this record as an optional, so having no record at all is different from
  // having one with a count of 0 and an empty `first`.
  static void fields(auto& f, auto& it) {
    f("count", it.count, required, usize);
    f("first", it.first, required);
  }
};

// The overlay is the index of what differs from the base snapshot.
struct WorkspaceOverlayStatus {
  std::optional<std::string> base_manifest_id;
  std::uint64_t committed_seq_no = 0;
  std::uint64_t last_seq_no = 0;
  std::uint64_t uncommitted_ops = 0;
  std::uint64_t pending_docs = 0;
  std::uint64_t active_segments = 0;
  std::uint64_t active_delete_segments = 0;
  bool merge_requested = false;
  bool merge_running = false;
  std::uint64_t merge_attempts = 0;
  std::uint64_t merge_completed = 0;
  std::uint64_t merge_failed = 0;
  std::optional<std::string> last_merge_error;

  // Counts of docs and segments are marked usize; sequence numbers, operations and merge counts
  // are not, though their C++ type is the same. So the mark for a new field can't be read off its
  // type.
  static void fields(auto& f, auto& it) {
    f("base_manifest_id", it.base_manifest_id);
    f("committed_seq_no", it.committed_seq_no, required);
    f("last_seq_no", it.last_seq_no, required);
    f("uncommitted_ops", it.uncommitted_ops, required);
    f("pending_docs", it.pending_docs, required, usize);
    f("active_segments", it.active_segments, required, usize);
    f("active_delete_segments", it.active_delete_segments, required, usize);
    f("merge_requested", it.merge_requested, required);
    f("merge_running", it.merge_running, required);
    f("merge_attempts", it.merge_attempts, required);
    f("merge_completed", it.merge_completed, required);
    f("merge_failed", it.merge_failed, required);
    f("last_merge_error", it.last_merge_error);
  }
};

// Paths are texts here: what isn't UTF-8 in them was replaced. Times are seconds since 1970.
struct RepoStatus {
  std::string repo_id;
  std::string repo_path;
  std::string storage_root;
  std::string base_snapshot_root;
  std::string workspace_overlay_root;
  // A status that nobody has filled in yet says `opening`, and so doesn't pass for a repository
  // that is ready.
  RepoPhase phase = RepoPhase::opening;
  std::optional<std::string> snapshot_key;
  std::optional<std::string> base_head_commit;
  std::optional<std::string> workspace_head_commit;
  std::optional<std::string> overlay_head_commit;
  std::optional<std::string> overlay_base_manifest_id;
  // The overlay record below has a base_manifest_id of its own. Nothing in this struct makes the
  // two agree, so whoever fills it in has to set both.
  std::optional<std::string> base_manifest_id;
  std::uint32_t base_delta_depth = 0;
  std::uint64_t base_delta_bytes = 0;
  std::optional<std::string> base_advance_target_head;  // while the base snapshot moves there
  std::uint64_t cached_head_count = 0;
  bool base_compaction_recommended = false;
  // An optional, since 0 would be a real time, the start of 1970, and not "has not happened".
  std::optional<std::uint64_t> last_probe_unix_secs;
  std::optional<std::uint64_t> last_rebuild_unix_secs;
  DirtyFileStats dirty_files;
  std::optional<TooLargeFiles> too_large_files;
  std::optional<std::string> active_task_id;
  bool probe_healthy = false;
  bool workspace_probe_pending = false;
  std::optional<std::string> last_error;
  // Kept apart from last_error, which is the one that explains `degraded`.
  std::optional<std::string> last_maintenance_error;
  std::optional<WorkspaceOverlayStatus> overlay;

  // Optionals come in two kinds: those marked null_when_absent, such as snapshot_key, and those
  // with no mark, such as base_head_commit. The difference belongs to the message format, so it
  // has to be kept when fields are moved or copied.
  static void fields(auto& f, auto& it) {
    f("repo_id", it.repo_id, required);
    f("repo_path", it.repo_path, required);
    f("storage_root", it.storage_root, required);
    f("base_snapshot_root", it.base_snapshot_root, required);
    f("workspace_overlay_root", it.workspace_overlay_root, required);
    f("phase", it.phase, required);
    f("snapshot_key", it.snapshot_key, null_when_absent);
    f("base_head_commit", it.base_head_commit);
    f("workspace_head_commit", it.workspace_head_commit);
    f("overlay_head_commit", it.overlay_head_commit);
    f("overlay_base_manifest_id", it.overlay_base_manifest_id);
    f("base_manifest_id", it.base_manifest_id);
    // Plain values without `required`, like this one, need a default that reads well when the key
    // is missing: 0 for the numbers, false for the flags.
    f("base_delta_depth", it.base_delta_depth);
    f("base_delta_bytes", it.base_delta_bytes);
    f("base_advance_target_head", it.base_advance_target_head);
    f("cached_head_count", it.cached_head_count, usize);
    f("base_compaction_recommended", it.base_compaction_recommended);
    f("last_probe_unix_secs", it.last_probe_unix_secs, null_when_absent);
    f("last_rebuild_unix_secs", it.last_rebuild_unix_secs, null_when_absent);
    f("dirty_files", it.dirty_files, required);
    f("too_large_files", it.too_large_files);
    f("active_task_id", it.active_task_id, null_when_absent);
    f("probe_healthy", it.probe_healthy, required);
    f("workspace_probe_pending", it.workspace_probe_pending);
    f("last_error", it.last_error, null_when_absent);
    f("last_maintenance_error", it.last_maintenance_error);
    f("overlay", it.overlay);
  }
};

enum class TaskKind {
  build_base_snapshot,
  rebuild_base_snapshot,
  advance_base_snapshot,  // to a newer commit
  compact_base_deltas,
  refresh_workspace,
};
// Same rule as for RepoPhase: the words stand in the order of the enumerators.
constexpr auto words(TaskKind) {
  return std::array{"build_base_snapshot", "rebuild_base_snapshot", "advance_base_snapshot",
                    "compact_base_deltas", "refresh_workspace"};
}

enum class TaskState { queued, running, completed, failed, cancelled };
constexpr auto words(TaskState) {
  return std::array{"queued", "running", "completed", "failed", "cancelled"};
}

// There is no value for "not in a phase", which is why TaskStatus holds this as an optional.
enum class TaskPhase { scanning, tokenizing, writing, finalizing, refreshing_overlay };
constexpr auto words(TaskPhase) {
  return std::array{"scanning", "tokenizing", "writing", "finalizing", "refreshing_overlay"};
}

struct TaskStatus {
  std::string task_id;
  std::string workspace_id;  // the repo_id of its repository
  // A default TaskStatus reads as a queued build_base_snapshot. Whoever creates a task has to set
  // the kind, as a forgotten one looks just like a real one.
  TaskKind kind = TaskKind::build_base_snapshot;
  TaskState state = TaskState::queued;
  std::optional<TaskPhase> phase;
  std::string message;
  std::uint64_t processed = 0;
  // Unset means that the total isn't known, which is not the same as 0. A share can be worked out
  // only when it is there and above 0: 30 processed of 120 is a quarter.
  std::optional<std::uint64_t> total;
  std::uint64_t started_unix_secs = 0;
  std::uint64_t updated_unix_secs = 0;
  std::optional<std::uint64_t> finished_unix_secs;
  bool cancellable = false;
  std::optional<std::string> error;

  static void fields(auto& f, auto& it) {
    f("task_id", it.task_id, required);
    f("workspace_id", it.workspace_id, required);
    f("kind", it.kind, required);
    f("state", it.state, required);
    f("phase", it.phase, null_when_absent);
    f("message", it.message, required);
    f("processed", it.processed, required, usize);
    f("total", it.total, usize, null_when_absent);
    f("started_unix_secs", it.started_unix_secs, required);
    f("updated_unix_secs", it.updated_unix_secs, required);
    f("finished_unix_secs", it.finished_unix_secs, null_when_absent);
    f("cancellable", it.cancellable, required);
    f("error", it.error, null_when_absent);
  }
};

}  // namespace brask::search::protocol
