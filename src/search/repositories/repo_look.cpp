// The one task of a RepoRuntime that looks at the working tree and the base snapshot.
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <iterator>
#include <utility>

#include "base/failure.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "search/index/app_error.h"
#include "search/repositories/repo_runtime.h"
#include "search/workspace/git_head.h"
#include "search/workspace/head_cache.h"

namespace brask::search {

namespace {

using namespace std::chrono_literals;
using protocol::RepoPhase;
using protocol::RepoStatus;
using protocol::TaskKind;

// Whatever a watch may miss is found by then.
constexpr Duration kWholeLookEvery = 60s;
constexpr Duration kTryAgainAfter = 5s;
constexpr Duration kPauseAfterLoss = 4s;
// For a commit that couldn't be reached.
constexpr Duration kTryToMoveAgainAfter = 60s;
// Beyond that it is quicker to look at everything.
constexpr std::size_t kMostPaths = 2000;

void add(FileChanges& changes, FileChanges more) {
  std::ranges::move(more.paths, std::back_inserter(changes.paths));
  changes.all = changes.all || more.all || changes.paths.size() > kMostPaths;
  if (changes.all) changes.paths.clear();
}

std::uint64_t seconds_now() { return static_cast<std::uint64_t>(unix_seconds()); }

}  // namespace

// Its members are all that one look leaves for the next, and nobody else's business.
class RepoRuntime::Looker {
 public:
  explicit Looker(RepoRuntime& repo) : repo_(repo) {}

  // Looks whenever somebody asks, and from time to time, until it is cancelled.
  void run();

 private:
  void check_place(bool may_make);
  Sight look(bool may_make_place);
  void take_up_base();
  void show(OverlayState overlay);
  void move_to(const std::string& commit);
  void fold_deltas();
  std::string next_task(const char* what);

  RepoRuntime& repo_;
  std::shared_ptr<const IndexSnapshotReader> base_;  // of the index; nothing when there is none
  bool is_base_old_ = false;
  std::optional<std::string> head_;
  View view_;           // the last one that was clear
  FileChanges unseen_;  // since then
  std::uint64_t changes_ = 0;
  std::uint64_t tasks_ = 0;      // that it has begun
  std::string folded_manifest_;  // that has nothing more to fold
  Deadline storage_lost_until_ = kNever;
};

void RepoRuntime::keep_looking() { Looker(*this).run(); }

void RepoRuntime::Looker::run() {
  for (Deadline next_whole_look = Clock::now();;) {
    wait_any(repo_.known_.until([](const Known& it) { return it.asked > it.done; }),
             at(next_whole_look));
    const bool is_due = Clock::now() >= next_whole_look;
    std::uint64_t asked = 0;
    Anew anew = {};
    repo_.known_.update([&](Known& it) {
      asked = it.asked;
      std::swap(anew, it.anew);
    });
    unseen_.all |= anew.files || is_due;
    is_base_old_ |= anew.base;
    Sight sight = Sight::failed;
    std::string error;
    try {
      sight = look(anew.storage);
      if (is_due) {
        next_whole_look = after(repo_.watch_.is_complete() ? kWholeLookEvery : kTryAgainAfter);
      }
    } catch (const std::exception& failure) {
      error = failure.what();
      ++changes_;  // there may be some that this look didn't come to
      next_whole_look = after(kTryAgainAfter);
      repo_.known_.update([&](Known& it) {
        it.status.probe_healthy = false;
        it.status.last_error = "background workspace poll failed: " + error;
      });
      repo_.tell_status();
    }
    repo_.known_.update([&](Known& it) {
      it.done = asked;
      it.sight = sight;
      it.error = std::move(error);
      it.changes = changes_;
    });
  }
}

// Who deletes the whole repository may have got no further yet than our files, and must not find
// new ones in his way. So they are made only for somebody who asks, and not at once: a server that
// clients have started is gone by the end of the pause.
void RepoRuntime::Looker::check_place(bool may_make) {
  namespace fs = std::filesystem;
  std::error_code ignored;
  if (!fs::exists(repo_.root_, ignored)) throw Failure("the repository is gone: " + repo_.root_);
  if (repo_.overlay_.holds_place()) {
    storage_lost_until_ = kNever;
    return;
  }
  if (storage_lost_until_ == kNever) storage_lost_until_ = after(kPauseAfterLoss);
  if (!may_make || Clock::now() < storage_lost_until_) {
    throw Failure("the storage root is gone: " + repo_.settings_.build.storage_root.string());
  }
  repo_.overlay_.take_place();
}

RepoRuntime::Sight RepoRuntime::Looker::look(bool may_make_place) {
  check_place(may_make_place);
  FileChanges changes = repo_.watch_.take(unseen_.all);
  if (!changes.empty()) ++changes_;
  if (std::ranges::count(changes.paths, repo_.root_) > 0) changes.all = true;
  add(unseen_, std::move(changes));
  const auto head = resolve_git_head(repo_.root_);
  if (std::exchange(head_, head) != head) {
    unseen_.all = true;
    repo_.known_.update([&](Known& it) { it.status.workspace_head_commit = head; });
  }

  // While there is none, another process may build one.
  if (std::exchange(is_base_old_, false) || !base_) take_up_base();
  if (!base_) {
    if (std::exchange(unseen_, {}).all) repo_.tell_status();
    return Sight::none;
  }
  if (head && *head != git_base_of(base_->manifest())->head_commit) {
    const auto out_of_reach = repo_.known_.get().out_of_reach;
    if (out_of_reach.commit != *head || Clock::now() >= out_of_reach.until) {
      move_to(*head);
      return Sight::moving;
    }
  }
  const bool is_same_base = view_ && view_->base == base_;
  if (!is_same_base || !unseen_.empty()) {
    WorkspaceOverlayIndex::Scope scope;
    if (!unseen_.all && is_same_base) scope = unseen_.paths;
    show(repo_.overlay_.refresh(*base_, scope));
    unseen_ = {};
  }
  fold_deltas();
  return Sight::clear;
}

// Lets searches see what the overlay has now.
void RepoRuntime::Looker::show(OverlayState overlay) {
  const auto& [snapshot, dirty_files, apart, too_large] = overlay;
  const View before = std::exchange(
      view_, std::make_shared<const WorkspaceQuerySnapshot>(repo_.root_, base_, snapshot, apart));
  repo_.known_.update([&](Known& it) {
    it.view = view_;
    it.status.phase = dirty_files.total() > 0 ? RepoPhase::ready_dirty : RepoPhase::ready_clean;
    it.status.dirty_files = dirty_files;
    it.status.too_large_files = std::nullopt;
    if (!too_large.empty()) it.status.too_large_files = {too_large.size(), too_large.front()};
    it.status.overlay_head_commit = head_;
    it.status.overlay_base_manifest_id = base_->manifest().manifest_id;
    it.status.last_probe_unix_secs = seconds_now();
    it.status.probe_healthy = true;
    it.status.last_error = std::nullopt;
  });
  const bool is_new = !before || before->base != base_ || before->overlay != snapshot;
  if (is_new) repo_.tell_status();
}

// Leaves none when there is no base snapshot that can be used.
void RepoRuntime::Looker::take_up_base() {
  const WorkspaceBaseSnapshotIndex& index = repo_.base_index_;
  const RepoSettings& settings = repo_.settings_;
  RepoPhase phase = RepoPhase::missing_base_snapshot;
  std::optional<std::string> error;
  try {
    base_ = index.open_committed();
    if (base_->manifest().generation > 0 && !base_->manifest().source) {
      index.ensure_manifest_source_identity();
      base_ = index.open_committed();
    }
    const GitBase* const source = git_base_of(base_->manifest());
    if (!source || source->repo_root != canonical_repo_root(repo_.root_) ||
        source->config_fingerprint != base_snapshot_config_fingerprint(settings.build)) {
      base_ = nullptr;
    }
  } catch (const AppError& failure) {
    base_ = nullptr;
    const bool is_damaged = failure.kind == AppError::Kind::unsupported_index_format;
    error = is_damaged ? failure.message : failure.what();
    // What is damaged can be built anew; what can't be read won't be any better then.
    if (failure.kind == AppError::Kind::io && failure.error != ENOENT) phase = RepoPhase::degraded;
  }
  if (!base_) {
    const View before = std::exchange(view_, nullptr);
    if (phase == RepoPhase::missing_base_snapshot) repo_.overlay_.clear();
    repo_.known_.update([&](Known& it) {
      it.view = nullptr;
      it.status = {.repo_id = it.status.repo_id,
                   .repo_path = it.status.repo_path,
                   .storage_root = it.status.storage_root,
                   .base_snapshot_root = it.status.base_snapshot_root,
                   .workspace_overlay_root = it.status.workspace_overlay_root,
                   .phase = phase,
                   .workspace_head_commit = it.status.workspace_head_commit,
                   .last_probe_unix_secs = seconds_now(),
                   .probe_healthy = phase != RepoPhase::degraded,
                   .last_error = error ? error : it.status.last_error};
    });
    return;
  }
  index.remember_active_head(settings.refresh.base_head_cache_entries);
  const std::size_t heads = read_head_cache(index.index_root()).size();
  const Manifest& manifest = base_->manifest();
  const GitBase& source = *git_base_of(manifest);
  const bool has_many_deltas = settings.delta_limits().pick_merge(manifest).has_value();
  repo_.known_.update([&](Known& it) {
    it.status.snapshot_key = "base-git-" + source.head_commit + "-" + source.config_fingerprint;
    it.status.base_head_commit = source.head_commit;
    it.status.base_manifest_id = manifest.manifest_id;
    it.status.base_delta_depth = source.delta_depth;
    it.status.base_delta_bytes = source.delta_bytes;
    it.status.base_compaction_recommended = has_many_deltas;
    it.status.cached_head_count = heads;
  });
}

std::string RepoRuntime::Looker::next_task(const char* what) {
  return fill_in("auto:{}:{}:{}", what, repo_.repo_id_, ++tasks_);
}

// Moves the base snapshot there behind our back; another look follows.
void RepoRuntime::Looker::move_to(const std::string& commit) {
  const auto active = repo_.tasks_.active();
  if (active && active->kind != TaskKind::compact_base_deltas) return;
  const auto move = [&repo = repo_, commit](const ProgressCallback& report) {
    try {
      return repo.advance(commit, report);
    } catch (const std::exception&) {
      // Searches do with the old one meanwhile.
      repo.known_.update([&](Known& it) {
        it.out_of_reach = {commit, after(kTryToMoveAgainAfter)};
      });
      throw;
    }
  };
  if (repo_.tasks_.start(next_task("advance"), TaskKind::advance_base_snapshot, move)) {
    repo_.tell_status();
  }
}

// When there are too many, and as long as it brings something.
void RepoRuntime::Looker::fold_deltas() {
  const std::string& manifest = base_->manifest().manifest_id;
  const bool has_many = repo_.known_.get().status.base_compaction_recommended;
  if (!has_many || folded_manifest_ == manifest || repo_.tasks_.active()) return;
  const auto fold = [&repo = repo_](const ProgressCallback& report) {
    return repo.fold_deltas(report);
  };
  if (repo_.tasks_.start(next_task("compact"), TaskKind::compact_base_deltas, fold)) {
    folded_manifest_ = manifest;
  }
}

}  // namespace brask::search
