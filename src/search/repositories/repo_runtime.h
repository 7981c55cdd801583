// RepoRuntime: one open repository. It keeps an eye on the working tree, so that searches find
// what is there now, and does the long work on the index.
#pragma once

#include <cstdint>
#include <filesystem>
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
// All looking is done by one task, the Looker: it takes what has changed, brings the overlay up to
// date, and leaves in `known_` what everybody else may know. Whoever needs the latest asks it for a
// look, and waits.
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
  protocol::response::RepoBaseSnapshotBuilt build(std::string task_id, bool rebuild);

  RepoSearchResult search(const protocol::SearchParams& params);
  protocol::response::GlobCompleted glob(const protocol::GlobParams& params);

  // Ends all that is going on, and makes the index safe. Searches still work, without it.
  // For one task at a time.
  void close();

 private:
  class Looker;
  using View = std::shared_ptr<const WorkspaceQuerySnapshot>;
  enum class Sight {
    none,    // there is no index
    moving,  // the index is on its way to another commit
    clear,   // the view is the working tree as it was when the look began
    failed,
  };
  // What a look is to see again, whether it has heard of changes or not.
  struct Anew {
    bool files;
    bool base;
    bool storage;  // to be made again if somebody has deleted it
  };
  struct Known {
    std::uint64_t asked = 0;  // the number of the last look that was asked for
    std::uint64_t done = 0;
    Anew anew = {};  // for the next one

    // What the last one has seen:
    Sight sight = Sight::none;
    std::string error;          // when it failed
    std::uint64_t changes = 0;  // grows with whatever changes in the working tree
    View view;                  // for searches, as long as the sight is clear
    protocol::RepoStatus status;

    // A commit that the base snapshot couldn't be moved to.
    struct {
      std::string commit;
      Deadline until;
    } out_of_reach;
    bool is_over = false;  // nobody looks any more
  };

  // Asks for a look, and gives its number.
  std::uint64_t ask(Anew anew = {});
  // What is known after that look or a later one; nothing if it takes too long.
  std::optional<Known> look_by(Deadline deadline, Anew anew = {});

  void keep_looking();
  void keep_watching();
  void keep_merging();
  std::string advance(const std::string& commit, const ProgressCallback& report);
  std::string fold_deltas(const ProgressCallback& report);
  // For the end of a task that has changed the base snapshot. Gives the files that differ from it.
  std::uint64_t take_up_changed_base(const ProgressCallback& report);
  void vacuum();
  void refuse_if_closed() const;

  void hear(const protocol::TaskStatus& task);
  void tell_status();
  PathScope scope_of(PathScope scope) const;
  std::vector<std::filesystem::path> beside_index(const PathScope& scope, const View& view) const;

  const RepoSettings settings_;
  const std::string repo_id_;
  const std::string root_;
  const Notify notify_;
  const WorkspaceBaseSnapshotIndex base_index_;
  Watched<bool> merge_wanted_;
  WorkspaceOverlayIndex overlay_;
  WatchFiles watch_;
  Watched<Known> known_;

  // The files that globs have found, as long as nothing changes.
  struct KnownFiles {
    std::uint64_t changes = 0;
    std::map<PathScope, std::vector<std::string>> by_scope;
  };
  Guarded<KnownFiles> known_files_;

  RepoTasks tasks_;
  Task<> looking_, watching_, merging_;
};

}  // namespace brask::search
