/*
 * Keeps the table of open repositories and passes each request on to the runtime it concerns. The
 * table's lock is held just long enough to look up, copy or change entries; shared pointers then
 * keep a runtime alive while a caller builds, waits or closes outside that lock. Opening also
 * takes a lock per repository id, so that two requests can't both open the same one. Task ids come
 * from one counter for all repositories, which is why a task can be sought by its id alone.
 */
#include "search/repositories/repo_manager.h"

#include <cmath>
#include <iostream>
#include <utility>

#include "search/index/app_error.h"
#include "search/repositories/keep_out_of_git.h"
#include "search/repositories/repo_runtime.h"

namespace brask::search {

namespace {

AppError unknown_repo(const std::string& repo_id) {
  return {AppError::Kind::protocol, "unknown repo_id: " + repo_id};
}

}  // namespace

RepoManager::RepoManager(Notify notify) : notify_(std::move(notify)) {}

RepoManager::~RepoManager() { shutdown_all(); }

// This and take_out() give null when the repository isn't open.
std::shared_ptr<RepoRuntime> RepoManager::find(const std::string& repo_id) const {
  const auto repos = repos_.lock();
  const auto found = repos->find(repo_id);
  return found == repos->end() ? nullptr : found->second;
}

std::shared_ptr<RepoRuntime> RepoManager::repo(const std::string& repo_id) const {
  auto found = find(repo_id);
  if (!found) throw unknown_repo(repo_id);
  return found;
}

std::shared_ptr<RepoRuntime> RepoManager::take_out(const std::string& repo_id) {
  const auto repos = repos_.lock();
  // Of two callers that close the same repository, one gets the runtime and the other null,
  // because the entry leaves the table under the lock.
  auto taken = repos->extract(repo_id);
  return taken ? std::move(taken.mapped()) : nullptr;
}

std::shared_ptr<RepoRuntime> RepoManager::open(const protocol::OpenRepoParams& params) {
  const GitWorkspace workspace = GitWorkspace::discover(params.repo_path);
  const double ratio = params.refresh.base_delta_max_bytes_ratio;
  // Infinity and NaN are refused like negative numbers, and 0 passes. This comes before the
  // lookup, so a refused request leaves a repository that is open as it was.
  if (!std::isfinite(ratio) || ratio < 0) {
    throw AppError(AppError::Kind::protocol,
                   "base_delta_max_bytes_ratio must be a finite non-negative number");
  }
  RepoSettings settings{.refresh = params.refresh};
  // Assigns just the RepoConfig part of the build settings. The paths below come from the
  // workspace, so a request for a subfolder compares equal to one for the root.
  static_cast<protocol::RepoConfig&>(settings.build) = params.config;
  settings.build.repo_path = workspace.repo_root;
  settings.build.storage_root = workspace.storage_root(params.storage_root);
  settings.build = settings.build.normalized();

  const std::string repo_id = workspace.repo_id();
  // Held until the new runtime is in the table.
  const auto turn = opening_.lock(repo_id);
  if (const auto before = find(repo_id)) {
    if (before->settings() == settings) return before;
    // Somebody else may be closing it just now.
    if (const auto taken = take_out(repo_id)) taken->close();
  }
  try {
    keep_out_of_git(workspace.repo_root, settings.build.storage_root);
  } catch (const std::exception& error) {
    // The index serves all the same, though git shows its files.
    std::clog << "quarrix[repo][warn] git isn't told to ignore " +
                     settings.build.storage_root.string() + ": " + error.what() + "\n";
  }
  const auto opened = std::make_shared<RepoRuntime>(workspace, std::move(settings), notify_);
  // emplace() wouldn't replace an entry, but an older one with other settings has been taken out
  // above.
  repos_.lock()->emplace(repo_id, opened);
  return opened;
}

protocol::RepoStatus RepoManager::open_repo(const protocol::OpenRepoParams& params) {
  return open(params)->first_look();
}

protocol::response::RepoEnsured RepoManager::ensure_repo(const protocol::OpenRepoParams& params) {
  const auto repo = open(params);
  protocol::RepoStatus status = repo->first_look();
  // A braced list is evaluated from left to right, so the id is copied before the status is moved
  // away.
  if (status.snapshot_key) return {status.repo_id, std::move(status), std::nullopt};
  auto [documents, built] = repo->build(next_task(), false);
  return {built.repo_id, std::move(built), documents};
}

std::string RepoManager::next_task() { return "task-" + std::to_string(++last_task_); }

protocol::response::RepoBaseSnapshotBuilt RepoManager::build_base_snapshot(
    const std::string& repo_id, bool rebuild) {
  return repo(repo_id)->build(next_task(), rebuild);
}

protocol::TaskStatus RepoManager::start_build_base_snapshot(const std::string& repo_id,
                                                            bool rebuild) {
  return repo(repo_id)->start_build(next_task(), rebuild);
}

// Asks on a copy of the table, so `ask` runs without the lock. An empty answer means that the
// repository doesn't have the task; a false inside an answer still counts as one. As the return
// type is deduced, the definition must stand before its callers.
auto RepoManager::with_task(const std::string& task_id, const auto& ask) const {
  const Repos repos = *repos_.lock();
  for (const auto& [repo_id, repo] : repos) {
    if (auto answer = ask(repo->tasks())) return *answer;
  }
  throw AppError(AppError::Kind::protocol, "unknown task_id: " + task_id);
}

protocol::TaskStatus RepoManager::get_task_status(const std::string& task_id) const {
  return with_task(task_id, [&](const RepoTasks& tasks) { return tasks.find(task_id); });
}

bool RepoManager::cancel_task(const std::string& task_id) {
  return with_task(task_id, [&](RepoTasks& tasks) { return tasks.cancel(task_id); });
}

bool RepoManager::has_active_tasks() const {
  const Repos repos = *repos_.lock();
  for (const auto& [repo_id, repo] : repos) {
    if (repo->tasks().active()) return true;
  }
  return false;
}

void RepoManager::close_repo(const std::string& repo_id) {
  // Taken out first, so that new requests no longer find a repository that is closing.
  const auto closed = take_out(repo_id);
  if (!closed) throw unknown_repo(repo_id);
  closed->close();
}

void RepoManager::shutdown_all() {
  // Leaves an empty table behind, so the destructor finds nothing more to close after an explicit
  // call.
  const Repos repos = std::exchange(*repos_.lock(), {});
  for (const auto& [repo_id, repo] : repos) repo->close();
}

}  // namespace brask::search
