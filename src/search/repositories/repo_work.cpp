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

// For a commit that couldn't be reached.
constexpr auto kTryAgainAfter = std::chrono::minutes(1);

}  // namespace

// Moves the base snapshot there behind our back; another look follows.
void RepoRuntime::move_to(const std::string& commit) {
  const auto active = tasks_.active();
  if (active && active->kind != TaskKind::compact_base_deltas) return;
  const auto move = [this, commit](const ProgressCallback& report) {
    try {
      return advance(commit, report);
    } catch (const std::exception&) {
      // Searches do with the old one meanwhile.
      *out_of_reach_.lock() = {commit, after(kTryAgainAfter)};
      throw;
    }
  };
  if (tasks_.start(next_task("advance"), TaskKind::advance_base_snapshot, move)) tell_status();
}

std::string RepoRuntime::advance(const std::string& commit, const ProgressCallback& report) {
  report({TaskPhase::scanning, "Planning commit-to-commit base delta"});
  try {
    const BaseAdvanceResult it =
        base_index_.advance_to_head(commit, settings_.refresh.base_head_cache_entries);
    report(
        {TaskPhase::writing,
         fill_in("Advanced {} -> {}: paths={} (add={}, modify={}, delete={}), filtered={}, "
                 "git_blobs={}, tokenized={}, deleted={}, segments={}/{}, delta_bytes={}, "
                 "parent_manifest={}, candidate_manifest={}, cache_hit={}",
                 it.from_head, it.to_head, it.paths, it.added, it.modified, it.deleted, it.filtered,
                 it.git_blobs, it.tokenized, it.deleted_docs, it.live_segments_added,
                 it.delete_segments_added, it.delta_bytes, it.parent_manifest_id,
                 it.candidate_manifest_id, it.cache_hit ? "true" : "false"),
         it.tokenized, it.paths});
  } catch (const Failure& error) {
    // The old commit may be gone, or the index damaged.
    std::clog << fill_in("quarrix[maintenance][warn] building the base snapshot of {} anew: {}\n",
                         root_, error.what());
    base_index_.build({.on_progress = report});
  }
  const std::uint64_t differing = take_up_changed_base(report);
  vacuum();
  return fill_in("Published workspace overlay refresh for {} path(s)", differing);
}

// When there are too many, and as long as it brings something.
void RepoRuntime::fold_deltas() {
  const std::string& manifest = base_->manifest().manifest_id;
  const bool has_many = status_.lock()->base_compaction_recommended;
  if (!has_many || folded_manifest_ == manifest || tasks_.active()) return;
  const auto fold = [this](const ProgressCallback& report) {
    const std::uint64_t merges = base_index_.compact_base_deltas(
        settings_.delta_limits(), settings_.refresh.base_head_cache_entries);
    take_up_changed_base(report);
    vacuum();
    return fill_in("compacted base deltas with {} merge tasks", merges);
  };
  if (tasks_.start(next_task("compact"), TaskKind::compact_base_deltas, fold)) {
    folded_manifest_ = manifest;
  }
}

std::uint64_t RepoRuntime::take_up_changed_base(const ProgressCallback& report) {
  report({TaskPhase::refreshing_overlay, "Reconciling workspace overlay with the new base", 0, 2});
  base_changed_ = true;
  std::uint64_t number = 0;
  looks_.update([&](Looks& looks) { number = ++looks.asked; });
  const Looks looks = wait_for(looks_.until([&](const Looks& it) { return it.done >= number; }));
  if (looks.sight == Sight::failed) throw Failure(looks.error);
  const std::uint64_t differing = status_.lock()->dirty_files.total();
  report({TaskPhase::refreshing_overlay,
          fill_in("Published workspace overlay refresh for {} path(s)", differing), 2, 2});
  return differing;
}

void RepoRuntime::vacuum() {
  try {
    base_index_.vacuum_base_artifacts();
  } catch (const AppError& error) {
    std::clog << fill_in("quarrix[base-gc][warn] failed to reclaim base artifacts for {}: {}\n",
                         root_, error.what());
  }
}

std::string RepoRuntime::next_task(const char* what) {
  return fill_in("auto:{}:{}:{}", what, repo_id_, ++own_tasks_);
}

// Whoever opens a repository with other settings closes it for those who had it open.
void RepoRuntime::refuse_if_closed() const {
  if (!tasks_.is_closed()) return;
  throw AppError(AppError::Kind::protocol,
                 fill_in("repo {} was closed, or opened with other settings meanwhile", repo_id_));
}

protocol::TaskStatus RepoRuntime::start_build(std::string task_id, bool rebuild) {
  const auto work = [this, rebuild](const ProgressCallback& report) {
    const BaseSnapshotBuildResult built =
        base_index_.build({.on_progress = report, .force_rebuild = rebuild});
    take_up_changed_base(report);
    status_.lock()->last_rebuild_unix_secs = static_cast<std::uint64_t>(unix_seconds());
    return fill_in("{} base snapshot with {} documents", rebuild ? "rebuilt" : "built",
                   built.document_count);
  };
  const auto task =
      tasks_.start(std::move(task_id),
                   rebuild ? TaskKind::rebuild_base_snapshot : TaskKind::build_base_snapshot, work);
  if (!task) {
    refuse_if_closed();
    const auto active = tasks_.active();
    throw AppError(AppError::Kind::protocol, fill_in("repo {} already has a running task: {}",
                                                     repo_id_, active ? active->task_id : "none"));
  }
  tell_status();
  return *task;
}

RepoBuildResult RepoRuntime::build(std::string task_id, bool rebuild) {
  const protocol::TaskStatus task = tasks_.wait(start_build(std::move(task_id), rebuild).task_id);
  if (task.state == protocol::TaskState::cancelled) refuse_if_closed();
  if (task.state != protocol::TaskState::completed) throw Failure(task.message);
  const View view = *view_.lock();
  const GitBase* const source = view ? git_base_of(view->base->manifest()) : nullptr;
  return {source ? source->document_count : 0, status()};
}

}  // namespace brask::search
