// The long work of a RepoRuntime: what builds the base snapshot, and keeps it at HEAD and small.
#include <iostream>
#include <utility>

#include "base/failure.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/repositories/repo_runtime.h"

namespace brask::search {

namespace {

using protocol::TaskKind;
using protocol::TaskPhase;

}  // namespace

// Moves the base to the commit by a delta, or builds it whole if that fails. If the build fails as
// well, its error ends the task.
std::string RepoRuntime::advance(const std::string& commit, const ProgressCallback& report) {
  report({TaskPhase::scanning, "Planning commit-to-commit base delta"});
  try {
    const BaseAdvanceResult it =
        base_index_.advance_to_head(commit, settings_.refresh.base_head_cache_entries);
    // The message derives some of its figures: with 10 blobs from git, 7 of them tokenized, and no
    // deleted documents it says filtered=3 and segments=1/0. The progress is 7 out of all changed
    // paths.
    report(
        {TaskPhase::writing,
         fill_in("Advanced {} -> {}: paths={} (add={}, modify={}, delete={}), filtered={}, "
                 "git_blobs={}, tokenized={}, deleted={}, segments={}/{}, delta_bytes={}, "
                 "parent_manifest={}, candidate_manifest={}, cache_hit={}",
                 it.from_head, commit, it.paths(), it.added, it.modified, it.deleted,
                 it.git_blobs() - it.tokenized, it.git_blobs(), it.tokenized, it.deleted_docs,
                 it.tokenized > 0 ? 1 : 0, it.deleted_docs > 0 ? 1 : 0, it.delta_bytes,
                 it.parent_manifest_id, it.candidate_manifest_id, it.cache_hit ? "true" : "false"),
         it.tokenized, it.paths()});
  } catch (const Failure& error) {
    // The old commit may be gone, or the index damaged.
    std::clog << fill_in("quarrix[maintenance][warn] building the base snapshot of {} anew: {}\n",
                         root_, error.what());
    base_index_.build({.on_progress = report});
  }
  // The look comes before the vacuum, so that searches can go over to the new base before old
  // artifacts are cleared away. If the look fails this throws, and nothing is cleared.
  const std::uint64_t differing = take_up_changed_base(report);
  vacuum();
  return fill_in("Published workspace overlay refresh for {} path(s)", differing);
}

std::string RepoRuntime::fold_deltas(const ProgressCallback& report) {
  const std::uint64_t merges = base_index_.compact_base_deltas(
      settings_.delta_limits(), settings_.refresh.base_head_cache_entries);
  // Done even if there was nothing to merge.
  take_up_changed_base(report);
  vacuum();
  return fill_in("compacted base deltas with {} merge tasks", merges);
}

std::uint64_t RepoRuntime::take_up_changed_base(const ProgressCallback& report) {
  report({TaskPhase::refreshing_overlay, "Reconciling workspace overlay with the new base", 0, 2});
  // Asks once, when the lambda is made, and not at each check. A look that was already going on
  // may have seen the old base, so it doesn't count: if the number is 8, look 7 isn't enough, but
  // 9 is.
  const auto is_done = [number = ask({.base = true, .storage = true})](const Known& it) {
    return it.done >= number;
  };
  const Known known = wait_for(known_.until(is_done));
  // The task then counts as failed, although the base itself has been changed.
  if (known.sight == Sight::failed) throw Failure(known.error);
  const std::uint64_t differing = known.status.dirty_files.total();
  report({TaskPhase::refreshing_overlay,
          fill_in("Published workspace overlay refresh for {} path(s)", differing), 2, 2});
  return differing;
}

void RepoRuntime::vacuum() {
  // By now the new base is in use, so an AppError from clearing up is only logged and doesn't fail
  // the task.
  try {
    base_index_.vacuum_base_artifacts();
  } catch (const AppError& error) {
    std::clog << fill_in("quarrix[base-gc][warn] failed to reclaim base artifacts for {}: {}\n",
                         root_, error.what());
  }
}

// Whoever opens a repository with other settings closes it for those who had it open.
void RepoRuntime::refuse_if_closed() const {
  if (!tasks_.is_closed()) return;
  throw AppError(AppError::Kind::protocol,
                 fill_in("repo {} was closed, or opened with other settings meanwhile", repo_id_));
}

protocol::TaskStatus RepoRuntime::start_build(std::string task_id, bool rebuild) {
  // The work runs on after this call has returned, so `rebuild` is copied; the runtime itself must
  // outlive it.
  const auto work = [this, rebuild](const ProgressCallback& report) {
    const BaseSnapshotBuildResult built =
        base_index_.build({.on_progress = report, .force_rebuild = rebuild});
    take_up_changed_base(report);
    // Set by a first build as well as by a rebuild, and only once the look has succeeded.
    known_.update([](Known& it) {
      it.status.last_rebuild_unix_secs = static_cast<std::uint64_t>(unix_seconds());
    });
    return fill_in("{} base snapshot with {} documents", rebuild ? "rebuilt" : "built",
                   built.document_count);
  };
  // If a task of the same kind is at work, that one comes back, with its own id and not the one
  // given here.
  const auto task =
      tasks_.start(std::move(task_id),
                   rebuild ? TaskKind::rebuild_base_snapshot : TaskKind::build_base_snapshot, work);
  if (!task) {
    refuse_if_closed();
    // The task that stood in the way may have ended since, and then the message says "none".
    const auto active = tasks_.active();
    throw AppError(AppError::Kind::protocol, fill_in("repo {} already has a running task: {}",
                                                     repo_id_, active ? active->task_id : "none"));
  }
  tell_status();
  return *task;
}

protocol::response::RepoBaseSnapshotBuilt RepoRuntime::build(std::string task_id, bool rebuild) {
  // Waits for the id that came back, which may be that of a build somebody else has started.
  const protocol::TaskStatus task = tasks_.wait(start_build(std::move(task_id), rebuild).task_id);
  // A task that close() has cancelled is told as a closed repository, any other as "operation
  // cancelled".
  if (task.state == protocol::TaskState::cancelled) refuse_if_closed();
  if (task.state != protocol::TaskState::completed) throw Failure(task.message);
  const View view = known_.get().view;
  // Without a view, or without a git base in it, the count is 0.
  const GitBase* const source = view ? git_base_of(view->base->manifest()) : nullptr;
  return {source ? source->document_count : 0, status()};
}

}  // namespace brask::search
