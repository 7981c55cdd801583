/*
 * Converts between a stored worker and the working tree or session scope it stands for, and keeps
 * the stored list and the transcripts from growing without end. A worker that is put again keeps
 * its position; those pushed out are handed back to the caller.
 */
#include "work/workers/worker_records.h"

#include <algorithm>
#include <utility>

#include "base/json/record_code.h"
#include "base/text/first_bytes.h"
#include "base/text/shortened.h"

namespace brask {

template struct RecordCode<WorkerSummaryView>;
template struct RecordCode<WorkerReadView>;
template struct RecordCode<WorkerListFilter>;
template struct RecordCode<WorkerStartRequest>;
template struct RecordCode<WorkerSendRequest>;
template struct RecordCode<WorkerStopRequest>;
template struct RecordCode<WorkerReadRequest>;
template struct RecordCode<WorkerWords>;
template struct RecordCode<StoredWorker>;
template struct RecordCode<BraskWorkersFile>;

// Needs project, id and path together; a missing branch becomes empty. The base commit and
// directory that set_worktree() stores aren't passed back here.
std::optional<WorkerWorktree> StoredWorker::worktree() const {
  if (!project || !view.worktree_id || !view.worktree_path) return std::nullopt;
  return WorkerWorktree{*project, *view.worktree_id, *view.worktree_path, view.branch.value_or(""),
                        session_id};
}

void StoredWorker::set_worktree(const WorkerWorktree& tree) {
  view.worktree_id = tree.id;
  view.worktree_path = tree.path;
  view.branch = tree.branch;
  base_commit = tree.base_commit;
  project = tree.project;
  directory = tree.directory;
}

// The directory within the working tree goes before the tree's root, which serves when none is
// known.
SessionScope StoredWorker::scope() const {
  return {.workspace_id = view.workspace_id,
          .workspace_path = directory ? directory : view.worktree_path,
          .project_workspace_path = project};
}

// Points into the vector, so it's good only until the list changes.
const StoredWorker* BraskWorkersFile::find(std::string_view id) const {
  const auto found =
      std::ranges::find(workers, id, [](const StoredWorker& it) { return it.view.id; });
  return found == workers.end() ? nullptr : &*found;
}

std::vector<StoredWorker> BraskWorkersFile::put(const StoredWorker& worker) {
  constexpr std::ptrdiff_t kMostOver = 200;
  if (const StoredWorker* known = find(worker.view.id)) {
    workers[static_cast<std::size_t>(known - workers.data())] = worker;
  } else {
    workers.push_back(worker);
  }
  const auto is_over = [](const StoredWorker& it) { return it.view.is_over(); };
  // Who was over first leaves first, however long he had worked.
  const auto order = [&](const StoredWorker& it) {
    // False sorts before true, so those that are over come first, and among them the smallest
    // updated_at. Workers still going are never chosen while the loop runs.
    return std::pair(!is_over(it), it.view.updated_at);
  };
  std::vector<StoredWorker> left;
  // With 203 that are over, three leave. The worker just put may be among them if its time is the
  // earliest.
  for (auto over = std::ranges::count_if(workers, is_over); over > kMostOver; --over) {
    const auto first = std::ranges::min_element(workers, {}, order);
    left.push_back(std::move(*first));
    workers.erase(first);
  }
  return left;
}

std::string worker_report(std::string_view text) {
  constexpr std::size_t kLongest = 1600;  // in characters
  return excerpt(text, kLongest);
}

void WorkerTranscript::add(std::string_view more) {
  constexpr std::size_t kLongest = 128 * 1024;
  text += more;
  if (text.size() <= kLongest) return;
  // Cuts from the front what last_bytes() doesn't keep of the final 131072 bytes. The mark set
  // below stays, even if later additions cut nothing.
  text.erase(0, text.size() - last_bytes(text, kLongest).size());
  is_cut = true;
}

}  // namespace brask
