// RepoRuntime: one open repository. It keeps an eye on the working tree, so that searches find
// what is there now, and does the long work on the index.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "search/files/path_filter.h"
#include "search/repositories/repo_manager.h"
#include "search/repositories/repo_tasks.h"
#include "search/workspace/base_snapshot.h"
#include "search/workspace/git_workspace.h"
#include "search/workspace/watch_files.h"
#include "search/workspace/workspace_overlay.h"
#include "search/workspace/workspace_search.h"

namespace brask::search {

struct RepoSettings {
  BuildConfig build;
  protocol::RefreshPolicyConfig refresh;

  // How much may lie over the segments that a build has made.
  BaseDeltaMergePolicy delta_limits() const {
    return {refresh.base_delta_max_segments, refresh.base_delta_max_delete_segments,
            refresh.base_delta_max_bytes_ratio};
  }

  bool operator==(const RepoSettings&) const = default;
};

// For any number of tasks. Throws what RepoManager does.
//
// All looking is done by one task: it takes what has changed, brings the overlay up to date, and
// leaves a view for searches. Whoever needs to know the latest asks it for a look, and waits.
class RepoRuntime {
 public:
  RepoRuntime(const GitWorkspace& workspace, RepoSettings settings, Notify notify);
  ~RepoRuntime();

  const RepoSettings& settings() const { return settings_; }
  RepoTasks& tasks() { return tasks_; }
  protocol::RepoStatus status() const;

  // Waits until the repository has been looked at once, whatever came of it.
  protocol::RepoStatus first_look();

  // Waits for a look, at everything if `whole`. Throws what kept it from seeing.
  protocol::RepoStatus refresh(bool whole);

  protocol::TaskStatus start_build(std::string task_id, bool rebuild);
  RepoBuildResult build(std::string task_id, bool rebuild);

  RepoSearchResult search(const protocol::SearchParams& params);
  RepoGlobResult glob(const protocol::GlobParams& params);

  // Ends all that is going on, and makes the index safe. Searches still work, without it.
  // For one task at a time.
  void close();

 private:
  enum class Sight {
    none,    // there is no index
    moving,  // the index is on its way to another commit
    clear,   // the view is the working tree as it was when the look began
    failed,
  };
  struct Looks {
    std::uint64_t asked = 0;  // the number of the last one that was asked for
    std::uint64_t done = 0;
    Sight sight = Sight::none;
    std::string error;          // when it failed
    std::uint64_t changes = 0;  // grows with whatever changes in the working tree
    bool is_over = false;       // nobody looks any more
  };
  using View = std::shared_ptr<const WorkspaceQuerySnapshot>;

  // Asks for a look. Gives what it or a later one has seen, or nothing if that takes too long.
  void ask();
  std::optional<Looks> look_by(Deadline deadline);

  void keep_looking();
  void keep_watching();
  void keep_merging();
  void check_place();
  Sight look();
  void show(const std::optional<std::string>& head);
  void take_up_base();
  bool can_reach(const std::string& commit) const;
  void move_to(const std::string& commit);
  void fold_deltas();
  // For the end of a task that has changed the base snapshot. Gives the files that differ from it.
  std::uint64_t take_up_changed_base(const ProgressCallback& report);
  void vacuum();
  std::string advance(const std::string& commit, const ProgressCallback& report);
  std::string next_task(const char* what);
  void refuse_if_closed() const;

  void hear(const protocol::TaskStatus& task);
  void tell_status();
  PathFilterArgs scope_of(const protocol::PathScope& scope) const;
  std::vector<std::filesystem::path> beside_index(const PathFilterArgs& scope,
                                                  const View& view) const;

  const RepoSettings settings_;
  const std::string repo_id_;
  const std::string root_;
  const Notify notify_;
  const WorkspaceBaseSnapshotIndex base_index_;
  Watched<bool> merge_wanted_;
  WorkspaceOverlayIndex overlay_;
  WatchFiles watch_;

  // For keep_looking() alone.
  std::shared_ptr<const IndexSnapshotReader> base_;
  FileChanges unseen_;  // since the last clear sight
  std::uint64_t changes_ = 0;
  std::string folded_manifest_;  // that has nothing more to fold
  Deadline storage_lost_until_ = kNever;

  // A commit that the base snapshot couldn't be moved to.
  struct OutOfReach {
    std::string commit;
    Deadline until;
  };
  Guarded<OutOfReach> out_of_reach_;
  std::atomic<bool> base_changed_ = true;
  std::atomic<bool> look_at_all_ = false;
  std::atomic<std::uint64_t> own_tasks_ = 0;
  Watched<Looks> looks_;
  Guarded<View> view_;
  Guarded<protocol::RepoStatus> status_;

  // The files that globs have found, as long as nothing changes.
  struct KnownFiles {
    std::uint64_t changes = 0;
    std::map<std::string, std::vector<std::string>> by_scope;
  };
  Guarded<KnownFiles> known_files_;

  RepoTasks tasks_;
  Task<> looking_, watching_, merging_;
};

}  // namespace brask::search
