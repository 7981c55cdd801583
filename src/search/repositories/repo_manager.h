// RepoManager: the repositories that are open, and all that clients can ask about them.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "search/protocol/requests.h"
#include "search/protocol/responses.h"
#include "search/query/search_results.h"

namespace brask::search {

class RepoRuntime;

// Hears what clients may want to know. Called on any task, also on several at once; must not wait.
using Notify = std::function<void(const protocol::Notification&)>;

// The results have the lines of a search in `line_match_files` only.
struct RepoSearchResult {
  std::string repo_id;
  protocol::SearchBackend backend{};
  protocol::RepoStatus status;
  SearchResults results;
};

// For any number of tasks. Everything throws Failure, and its text is for the client: AppError,
// or what git_queries.h throws. A `repo_id` is in every status, a `task_id` in every task.
class RepoManager {
 public:
  explicit RepoManager(Notify notify);
  ~RepoManager();  // as shutdown_all()

  // Opens the repository that a path lies in, or finds it open. One that was opened with
  // other settings is closed first. Doesn't build an index.
  protocol::RepoStatus open_repo(const protocol::OpenRepoParams& params);

  // The same, and builds the index if there is none.
  protocol::response::RepoEnsured ensure_repo(const protocol::OpenRepoParams& params);

  // One that is open, for whatever concerns it alone.
  std::shared_ptr<RepoRuntime> repo(const std::string& repo_id) const;

  // Builds the index, or makes sure that it is there; `rebuild` builds it anew in any case.
  // One waits, the other gives the task that does it.
  protocol::response::RepoBaseSnapshotBuilt build_base_snapshot(const std::string& repo_id,
                                                                bool rebuild);
  protocol::TaskStatus start_build_base_snapshot(const std::string& repo_id, bool rebuild);

  protocol::TaskStatus get_task_status(const std::string& task_id) const;
  bool cancel_task(const std::string& task_id);  // false when it was cancelled before
  bool has_active_tasks() const;

  // Ends what is going on in a repository, and waits for that.
  void close_repo(const std::string& repo_id);
  void shutdown_all();

 private:
  using Repos = std::map<std::string, std::shared_ptr<RepoRuntime>>;

  std::shared_ptr<RepoRuntime> find(const std::string& repo_id) const;
  std::shared_ptr<RepoRuntime> take_out(const std::string& repo_id);
  std::shared_ptr<RepoRuntime> open(const protocol::OpenRepoParams& params);
  std::string next_task();
  // Of the repository that has the task.
  auto with_task(const std::string& task_id, const auto& ask) const;

  const Notify notify_;
  KeyedMutex<std::string> opening_;
  Guarded<Repos> repos_;
  std::atomic<std::uint64_t> last_task_ = 0;
};

}  // namespace brask::search
