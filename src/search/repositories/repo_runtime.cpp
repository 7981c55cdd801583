#include "search/repositories/repo_runtime.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <iostream>
#include <iterator>
#include <utility>

#include "base/failure.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/workspace/git_head.h"
#include "search/workspace/head_cache.h"

namespace brask::search {

namespace {

using namespace std::chrono_literals;
using protocol::RepoPhase;
using protocol::TaskKind;

// Changes come in groups: a moment after the first one there are more.
constexpr auto kPauseAfterChange = 50ms;
// Whatever a watch may miss is found by then.
constexpr Duration kWholeLookEvery = 60s;
constexpr Duration kTryAgainAfter = 5s;
constexpr Duration kPauseAfterLoss = 4s;
// Beyond that it is quicker to look at everything.
constexpr std::size_t kMostPaths = 2000;

void add(FileChanges& changes, FileChanges more) {
  std::ranges::move(more.paths, std::back_inserter(changes.paths));
  changes.all = changes.all || more.all || changes.paths.size() > kMostPaths;
  if (changes.all) changes.paths.clear();
}

std::uint64_t seconds_now() { return static_cast<std::uint64_t>(unix_seconds()); }

}  // namespace

RepoRuntime::RepoRuntime(const GitWorkspace& workspace, RepoSettings settings, Notify notify)
    : settings_(std::move(settings)),
      repo_id_(workspace.repo_id()),
      root_(workspace.repo_root.string()),
      notify_(std::move(notify)),
      base_index_(settings_.build, repo_id_),
      overlay_(
          settings_.build, repo_id_,
          {.max_uncommitted_ops = settings_.refresh.overlay_auto_checkpoint_max_uncommitted_ops,
           .on_merge_wanted = [this] { merge_wanted_.set(true); }}),
      watch_(workspace, settings_.build.storage_root,
             settings_.build.corpus_mode == protocol::CorpusModeConfig::no_ignore),
      tasks_(repo_id_, [this](const protocol::TaskStatus& task) { hear(task); }) {
  {
    const auto status = status_.lock();
    status->repo_id = repo_id_;
    status->repo_path = repo_id_;
    status->storage_root = to_utf8(settings_.build.storage_root.string());
    status->base_snapshot_root = to_utf8(base_index_.index_root().string());
    status->workspace_overlay_root =
        to_utf8((settings_.build.storage_root / "workspace-overlay").string());
    status->probe_healthy = true;
  }
  ask();
  // They outlive the request that opens the repository.
  const CancelShield shield;
  looking_ = spawn([this] { keep_looking(); });
  watching_ = spawn([this] { keep_watching(); });
  merging_ = spawn([this] { keep_merging(); });
}

RepoRuntime::~RepoRuntime() { close(); }

void RepoRuntime::close() {
  const CancelShield shield;
  tasks_.close();
  watching_ = {};
  merging_ = {};
  looking_ = {};
  looks_.update(
      [](Looks& looks) { looks = {.error = "the repository was closed", .is_over = true}; });
  if (!overlay_.holds_place()) return;
  try {
    if (overlay_.runtime_stats().uncommitted_ops > 0) overlay_.checkpoint();
  } catch (const std::exception& error) {
    // It is all in the working tree, too.
    std::clog << fill_in(
        "quarrix[overlay][warn] failed to checkpoint workspace overlay during shutdown for {}: "
        "{}\n",
        root_, error.what());
  }
}

void RepoRuntime::ask() {
  looks_.update([](Looks& looks) { ++looks.asked; });
}

std::optional<RepoRuntime::Looks> RepoRuntime::look_by(Deadline deadline) {
  std::uint64_t number = 0;
  looks_.update([&](Looks& looks) { number = ++looks.asked; });
  const auto is_settled = [&](const Looks& looks) {
    return looks.is_over || (looks.done >= number && looks.sight != Sight::moving);
  };
  auto seen = wait_any(looks_.until(is_settled), at(deadline));
  if (seen.index() == 1) return std::nullopt;
  return std::get<0>(std::move(seen));
}

void RepoRuntime::keep_looking() {
  Deadline next_whole_look = Clock::now();
  for (;;) {
    wait_any(looks_.until([](const Looks& it) { return it.asked > it.done; }), at(next_whole_look));
    const std::uint64_t asked = looks_.get().asked;
    const bool is_due = Clock::now() >= next_whole_look;
    if (look_at_all_.exchange(false) || is_due) unseen_.all = true;
    Looks seen{.sight = Sight::failed};
    try {
      seen.sight = look();
      if (is_due) next_whole_look = after(watch_.is_complete() ? kWholeLookEvery : kTryAgainAfter);
    } catch (const std::exception& error) {
      seen.error = error.what();
      next_whole_look = after(kTryAgainAfter);
      {
        const auto status = status_.lock();
        status->probe_healthy = false;
        status->last_error = "background workspace poll failed: " + seen.error;
      }
      tell_status();
    }
    looks_.update([&](Looks& looks) {
      looks.done = asked;
      looks.sight = seen.sight;
      looks.error = std::move(seen.error);
      looks.changes = changes_;
    });
  }
}

void RepoRuntime::keep_watching() {
  for (;;) {
    watch_.wait(kNever);
    ask();
    sleep_for(kPauseAfterChange);
  }
}

void RepoRuntime::keep_merging() {
  for (;;) {
    wait_for(merge_wanted_.until(true));
    merge_wanted_.set(false);
    sleep_for(std::chrono::milliseconds(settings_.refresh.overlay_merge_min_delay_ms));
    try {
      overlay_.run_requested_merge();
    } catch (const std::exception&) {
      // The overlay has told it, and is the same as before.
      sleep_for(std::chrono::milliseconds(settings_.refresh.overlay_merge_retry_delay_ms));
      overlay_.retry_failed_merge();
    }
  }
}

// Who deletes the whole repository may have got no further yet than our files, and must not find
// new ones in his way. A server that clients have started is gone by the end of the pause.
void RepoRuntime::check_place() {
  namespace fs = std::filesystem;
  std::error_code ignored;
  if (!fs::exists(root_, ignored)) throw Failure("the repository is gone: " + root_);
  if (overlay_.holds_place()) {
    storage_lost_until_ = kNever;
    return;
  }
  if (storage_lost_until_ == kNever) storage_lost_until_ = after(kPauseAfterLoss);
  if (Clock::now() < storage_lost_until_) {
    throw Failure("the storage root is gone: " + settings_.build.storage_root.string());
  }
}

RepoRuntime::Sight RepoRuntime::look() {
  check_place();
  FileChanges changes = watch_.take(unseen_.all);
  if (!changes.empty()) ++changes_;
  if (std::ranges::count(changes.paths, root_) > 0) changes.all = true;
  add(unseen_, std::move(changes));
  const auto head = resolve_git_head(root_);
  if (std::exchange(status_.lock()->workspace_head_commit, head) != head) unseen_.all = true;

  // While there is none, another process may build one.
  if (base_changed_.exchange(false) || !base_) take_up_base();
  if (!base_) {
    if (std::exchange(unseen_, {}).all) tell_status();
    return Sight::none;
  }
  if (head && *head != git_base_of(base_->manifest())->head_commit && can_reach(*head)) {
    move_to(*head);
    return Sight::moving;
  }
  const View view = *view_.lock();
  if (!view || view->base != base_ || !unseen_.empty()) {
    std::optional<std::vector<std::string>> scope;
    if (!unseen_.all && view && view->base == base_) scope = unseen_.paths;
    overlay_.refresh(*base_, std::move(scope));
    unseen_ = {};
    show(head);
    if (!view || view->base != base_ || view->overlay != overlay_.snapshot()) tell_status();
  }
  fold_deltas();
  return Sight::clear;
}

// Lets searches see what the overlay has now.
void RepoRuntime::show(const std::optional<std::string>& head) {
  const auto view = std::make_shared<const WorkspaceQuerySnapshot>(
      WorkspaceQuerySnapshot{root_, base_, overlay_.snapshot(), overlay_.places_apart()});
  const View before = std::exchange(*view_.lock(), view);
  const protocol::DirtyFileStats dirty = overlay_.dirty_files();
  const auto status = status_.lock();
  status->phase = dirty.total() > 0 ? RepoPhase::ready_dirty : RepoPhase::ready_clean;
  status->dirty_files = dirty;
  status->overlay_head_commit = head;
  status->overlay_base_manifest_id = base_->manifest().manifest_id;
  status->last_probe_unix_secs = seconds_now();
  status->probe_healthy = true;
  status->last_error = std::nullopt;
}

// Leaves none when there is no base snapshot that can be used.
void RepoRuntime::take_up_base() {
  RepoPhase phase = RepoPhase::missing_base_snapshot;
  std::optional<std::string> error;
  try {
    base_ = base_index_.open_committed();
    if (base_->manifest().generation > 0 && !base_->manifest().source) {
      base_index_.ensure_manifest_source_identity();
      base_ = base_index_.open_committed();
    }
    const GitBase* const source = git_base_of(base_->manifest());
    if (!source || source->repo_root != canonical_repo_root(root_) ||
        source->config_fingerprint != base_snapshot_config_fingerprint(settings_.build)) {
      base_ = nullptr;
    }
  } catch (const AppError& failure) {
    base_ = nullptr;
    const bool is_damaged = failure.kind == AppError::Kind::unsupported_index_format;
    error = is_damaged ? failure.message : failure.what();
    // What is damaged can be built anew; what can't be read won't be any better then.
    if (failure.kind == AppError::Kind::io && failure.error != ENOENT) phase = RepoPhase::degraded;
  }
  if (base_) base_index_.remember_active_head(settings_.refresh.base_head_cache_entries);
  const std::size_t heads = read_head_cache(base_index_.index_root()).size();
  const View before = base_ ? nullptr : std::exchange(*view_.lock(), nullptr);
  if (!base_ && phase == RepoPhase::missing_base_snapshot) overlay_.clear();
  const auto status = status_.lock();
  if (!base_) {
    protocol::RepoStatus without = {.repo_id = status->repo_id,
                                    .repo_path = status->repo_path,
                                    .storage_root = status->storage_root,
                                    .base_snapshot_root = status->base_snapshot_root,
                                    .workspace_overlay_root = status->workspace_overlay_root,
                                    .phase = phase,
                                    .workspace_head_commit = status->workspace_head_commit,
                                    .last_probe_unix_secs = seconds_now(),
                                    .probe_healthy = phase != RepoPhase::degraded,
                                    .last_error = error ? error : status->last_error};
    *status = std::move(without);
    return;
  }
  const Manifest& manifest = base_->manifest();
  const GitBase& source = *git_base_of(manifest);
  status->snapshot_key = "base-git-" + source.head_commit + "-" + source.config_fingerprint;
  status->base_head_commit = source.head_commit;
  status->base_manifest_id = manifest.manifest_id;
  status->base_delta_depth = source.delta_depth;
  status->base_delta_bytes = source.delta_bytes;
  status->base_compaction_recommended = settings_.delta_limits().pick_merge(manifest).has_value();
  status->cached_head_count = heads;
}

bool RepoRuntime::can_reach(const std::string& commit) const {
  const auto out_of_reach = out_of_reach_.lock();
  return out_of_reach->commit != commit || Clock::now() >= out_of_reach->until;
}

void RepoRuntime::hear(const protocol::TaskStatus& task) {
  if (task.state == protocol::TaskState::running) {
    notify_(protocol::notification::Progress{{.task_id = task.task_id,
                                              .workspace_id = task.workspace_id,
                                              .kind = task.kind,
                                              .phase = task.phase,
                                              .message = task.message,
                                              .processed = task.processed,
                                              .total = task.total}});
    return;
  }
  if (task.kind == TaskKind::advance_base_snapshot || task.kind == TaskKind::compact_base_deltas) {
    const auto status = status_.lock();
    if (task.state != protocol::TaskState::cancelled) status->last_maintenance_error = task.error;
  } else if (task.error) {
    status_.lock()->last_error = task.error;
  }
  notify_(protocol::notification::TaskFinished{{task}});
  tell_status();
  ask();
}

void RepoRuntime::tell_status() {
  notify_(protocol::notification::WorkspaceStatusChanged{{repo_id_, status()}});
}

protocol::RepoStatus RepoRuntime::status() const {
  protocol::RepoStatus status = *status_.lock();
  const Looks looks = looks_.get();
  status.workspace_probe_pending = looks.asked > looks.done;
  status.overlay = overlay_.runtime_stats();
  if (const auto task = tasks_.active()) {
    status.active_task_id = task->task_id;
    if (task->kind == TaskKind::build_base_snapshot) {
      status.phase = RepoPhase::building_base_snapshot;
    } else if (task->kind == TaskKind::rebuild_base_snapshot) {
      status.phase = RepoPhase::rebuilding_base_snapshot;
    } else if (task->kind == TaskKind::advance_base_snapshot) {
      status.base_advance_target_head = status.workspace_head_commit;
    }
  }
  return status;
}

protocol::RepoStatus RepoRuntime::first_look() {
  wait_for(looks_.until([](const Looks& looks) { return looks.is_over || looks.done > 0; }));
  return status();
}

protocol::RepoStatus RepoRuntime::refresh(bool whole) {
  if (whole) look_at_all_ = true;
  const auto looks = look_by(kNever);
  if (!looks->error.empty()) throw Failure(looks->error);
  return status();
}

}  // namespace brask::search
