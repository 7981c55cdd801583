/*
 * Keeps the status of one open repository current while clients ask, files change and tasks run. A
 * request for a look gets a number, and whoever needs the result waits until the state in `known_`
 * has reached that number or says that the repository is over. One background loop turns file
 * events into such requests, and another merges the overlay when it wants that. Tasks report
 * through hear(), which records errors, notifies clients and asks for another look. Closing ends
 * this work before it wakes those who wait.
 */
#include "search/repositories/repo_runtime.h"

#include <chrono>
#include <iostream>
#include <utility>

#include "base/failure.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"

namespace brask::search {

namespace {

using protocol::RepoPhase;
using protocol::TaskKind;

// Changes come in groups: a moment after the first one there are more. Who deletes a whole tree
// shouldn't find us writing in it; searches don't wait for that.
constexpr auto kPauseAfterChange = std::chrono::milliseconds(50);

}  // namespace

// The callbacks and loops keep `this`, so the object must stay in its place. One look counts as
// asked for from the start, and first_look() waits for it.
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
      known_({.asked = 1,
              .status = {.repo_id = repo_id_,
                         .repo_path = repo_id_,
                         .storage_root = to_utf8(settings_.build.storage_root.string()),
                         .base_snapshot_root = to_utf8(base_index_.index_root().string()),
                         .workspace_overlay_root =
                             to_utf8((settings_.build.storage_root / "workspace-overlay").string()),
                         .probe_healthy = true}}),
      tasks_(repo_id_, [this](const protocol::TaskStatus& task) { hear(task); }) {
  // They outlive the request that opens the repository.
  const CancelShield shield;
  // Started in the body, when the members they use have been initialized.
  looking_ = spawn([this] { keep_looking(); });
  watching_ = spawn([this] { keep_watching(); });
  merging_ = spawn([this] { keep_merging(); });
}

RepoRuntime::~RepoRuntime() { close(); }

void RepoRuntime::close() {
  const CancelShield shield;
  tasks_.close();
  // The loops for watching and merging have no exit of their own; they end when their handles are
  // given up.
  watching_ = {};
  merging_ = {};
  looking_ = {};
  known_.update([](Known& it) {
    // Settles every condition that look_by() and first_look() wait for, so nobody hangs on a
    // closed repository; refresh() then throws this text.
    it.done = it.asked;
    it.sight = Sight::none;
    it.error = "the repository was closed";
    it.is_over = true;
  });
  // Without its place the overlay writes nothing, so a deleted folder isn't made again.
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

std::uint64_t RepoRuntime::ask(Anew anew) {
  std::uint64_t number = 0;
  known_.update([&](Known& it) {
    // Wishes add up, so one look can serve several callers. If `asked` was 4, this caller gets 5
    // and waits for `done` to reach 5; a look for an earlier number isn't enough.
    it.anew.files |= anew.files;
    it.anew.base |= anew.base;
    it.anew.storage |= anew.storage;
    number = ++it.asked;
  });
  return number;
}

std::optional<RepoRuntime::Known> RepoRuntime::look_by(Deadline deadline, Anew anew) {
  anew.storage = true;
  // Asks once, as the lambda is made. Files still in motion keep the caller waiting even when the
  // number is reached.
  const auto is_settled = [number = ask(anew)](const Known& it) {
    return it.is_over || (it.done >= number && it.sight != Sight::moving);
  };
  auto seen = wait_any(known_.until(is_settled), at(deadline));
  // The second alternative is the deadline, so null means that time ran out.
  if (seen.index() == 1) return std::nullopt;
  return std::get<0>(std::move(seen));
}

void RepoRuntime::keep_watching() {
  for (;;) {
    watch_.wait(kNever);
    sleep_for(kPauseAfterChange);
    ask();
  }
}

void RepoRuntime::keep_merging() {
  for (;;) {
    wait_for(merge_wanted_.until(true));
    // Cleared before the merge, so that a wish that comes during it starts another round.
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

void RepoRuntime::hear(const protocol::TaskStatus& task) {
  if (task.state == protocol::TaskState::running) {
    notify_(protocol::notification::Progress{{task}});
    return;
  }
  const bool is_upkeep =
      task.kind == TaskKind::advance_base_snapshot || task.kind == TaskKind::compact_base_deltas;
  known_.update([&](Known& it) {
    // An error of other work stays until the next one replaces it. For upkeep a success clears the
    // old error, as the empty value is assigned too, while a cancelled task changes nothing.
    if (!is_upkeep && task.error) it.status.last_error = task.error;
    if (is_upkeep && task.state != protocol::TaskState::cancelled) {
      it.status.last_maintenance_error = task.error;
    }
  });
  notify_(protocol::notification::TaskFinished{{task}});
  tell_status();
  // What the task did may have changed the status, so it is looked at again.
  ask();
}

void RepoRuntime::tell_status() {
  notify_(protocol::notification::WorkspaceStatusChanged{{repo_id_, status()}});
}

protocol::RepoStatus RepoRuntime::status() const {
  // A copy, so the details of the moment added below never get into the shared state.
  Known known = known_.get();
  protocol::RepoStatus& status = known.status;
  status.workspace_probe_pending = known.asked > known.done;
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
  // `status` is a reference into a local object, so without the move it would be copied.
  return std::move(status);
}

protocol::RepoStatus RepoRuntime::first_look() {
  wait_for(known_.until([](const Known& it) { return it.is_over || it.done > 0; }));
  return status();
}

protocol::RepoStatus RepoRuntime::refresh(bool whole) {
  // With no deadline the result is never null, so it is used unchecked.
  const auto known = look_by(kNever, {.files = whole});
  if (!known->error.empty()) throw Failure(known->error);
  return status();
}

}  // namespace brask::search
