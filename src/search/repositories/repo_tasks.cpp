/*
 * Runs the work of one repository, one piece at a time, on a task of its own, and keeps a status
 * of each piece. start() makes room, enters the new piece in `state_` and spawns run(), which does
 * the work, turns its outcome into a last status and tells the listener. The other methods find
 * the same entries by id or as the active one. `running_` is held through all of start(), even
 * while it waits, but `state_` only for moments, because run() needs it to come to an end.
 */
#include "search/repositories/repo_tasks.h"

#include <malloc.h>

#include <exception>
#include <system_error>
#include <utility>

#include "base/failure.h"
#include "base/time/wall_clock.h"

namespace brask::search {

namespace {

using protocol::TaskKind;
using protocol::TaskState;
using protocol::TaskStatus;

constexpr std::size_t kMostKnown = 100;

std::uint64_t now() { return static_cast<std::uint64_t>(unix_seconds()); }

// What is more urgent ends what is less so.
int urgency(TaskKind kind) {
  if (kind == TaskKind::compact_base_deltas) return 0;
  return kind == TaskKind::advance_base_snapshot ? 1 : 2;
}

bool is_over(const TaskStatus& status) {
  return status.state != TaskState::queued && status.state != TaskState::running;
}

}  // namespace

std::optional<TaskStatus> RepoTasks::start(std::string task_id, TaskKind kind, Work work) {
  const auto running = running_.lock();
  while (const auto active = this->active()) {
    if (active->kind == kind) return active;
    // At equal urgency the one at work stays: a rebuild that is asked for during a build gets
    // nothing, while either of them would end an advance.
    if (urgency(active->kind) >= urgency(kind)) return std::nullopt;
    cancel(active->task_id);
    wait(active->task_id);
  }

  const auto entry = std::make_shared<Entry>();
  const TaskStatus queued{.task_id = std::move(task_id),
                          .workspace_id = repo_id_,
                          .kind = kind,
                          .started_unix_secs = now(),
                          .updated_unix_secs = now(),
                          .cancellable = true};
  entry->status.set(queued);
  {
    const auto state = state_.lock();
    // Asked under the same lock that enters the task: close() either finds the entry as the active
    // one and cancels it, or has set the flag before and nothing is entered.
    if (state->is_closed) return std::nullopt;
    state->active = entry;
    state->all.push_back(entry);
    if (state->all.size() > kMostKnown) state->all.pop_front();
  }
  // The new task runs under the token of its entry, so that cancel() reaches it and a cancelled
  // caller doesn't take it along.
  const UseToken its_own(entry->token);
  try {
    *running = spawn([this, entry, work = std::move(work)] { run(*entry, work); });
  } catch (const std::system_error&) {
    // The system has no thread left. Others may try again.
    const auto state = state_.lock();
    // An entry that never runs would stay active for ever, and later calls would wait for its end.
    state->active = nullptr;
    std::erase(state->all, entry);
    throw;
  }
  return queued;
}

void RepoTasks::run(Entry& entry, const Work& work) {
  // Gives a copy of the status as this edit has left it, for the listener.
  const auto change = [&](const auto& edit) {
    TaskStatus changed;
    entry.status.update([&](TaskStatus& status) {
      edit(status);
      status.updated_unix_secs = now();
      changed = status;
    });
    return changed;
  };
  const ProgressCallback report = [&](const IndexProgress& progress) {
    listener_(change([&](TaskStatus& status) {
      status.phase = progress.phase;
      status.message = progress.message;
      status.processed = progress.processed;
      status.total = progress.total;
    }));
  };
  change([](TaskStatus& status) { status.state = TaskState::running; });
  TaskState end = TaskState::completed;
  std::string message;
  try {
    message = work(report);
  } catch (const Cancelled&) {
    // Kept apart from failure: `error` is only set for a failed task.
    end = TaskState::cancelled;
    message = "operation cancelled";
  } catch (const std::exception& error) {
    end = TaskState::failed;
    message = error.what();
  }
  // Building an index takes far more memory than searching it, and would keep it for ever.
  ::malloc_trim(0);
  // The place is freed before the end is told. The other way round, somebody who has waited for
  // the end and starts work of the same kind could be given the finished task.
  state_.lock()->active = nullptr;
  listener_(change([&](TaskStatus& status) {
    status.state = end;
    status.message = message;
    if (end == TaskState::failed) status.error = message;
    status.finished_unix_secs = now();
    status.cancellable = false;
  }));
}

std::shared_ptr<RepoTasks::Entry> RepoTasks::entry(const std::string& task_id) const {
  const auto state = state_.lock();
  for (const auto& entry : state->all) {
    if (entry->status.get().task_id == task_id) return entry;
  }
  return nullptr;
}

std::optional<TaskStatus> RepoTasks::find(const std::string& task_id) const {
  const auto found = entry(task_id);
  if (!found) return std::nullopt;
  return found->status.get();
}

std::optional<TaskStatus> RepoTasks::active() const {
  const auto active = state_.lock()->active;
  if (!active) return std::nullopt;
  return active->status.get();
}

TaskStatus RepoTasks::wait(const std::string& task_id) const {
  const auto found = entry(task_id);
  if (!found) throw Failure("protocol error: unknown task_id: " + task_id);
  return wait_for(found->status.until(is_over));
}

std::optional<bool> RepoTasks::cancel(const std::string& task_id) {
  const auto found = entry(task_id);
  if (!found) return std::nullopt;
  if (found->is_cancelled.exchange(true)) return false;
  // Read before the token is cancelled, since the task may then end and clear it. For a finished
  // task it is already false, so cancelling that gives false too.
  const bool works = found->status.get().cancellable;
  found->token.cancel();
  return works;
}

void RepoTasks::close() {
  const CancelShield shield;
  state_.lock()->is_closed = true;
  if (const auto active = this->active()) cancel(active->task_id);
  *running_.lock() = {};
}

}  // namespace brask::search
