/*
 * Finds the search server's program, opens a repository with it and asks it about its index. A
 * WorkspaceIndex keeps just the root, the address and the repository's id; each question goes
 * through ask(), which makes a client for it and sets a time limit. OpenedIndexes remembers what
 * was opened, relays the server's log before each opening, and in close() ends the idle servers
 * side by side.
 */
#include "workspaces/search/workspace_index.h"

#include <stdlib.h>

#include <chrono>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/async/task.h"
#include "base/files/own_place.h"
#include "base/git/ignore_line.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/or_say.h"
#include "base/process/find_program.h"
#include "search/client/daemon_client.h"
#include "search/client/managed_daemon.h"
#include "search/workspace/git_workspace.h"
#include "settings/config/global_config.h"

namespace brask {

namespace {

namespace fs = std::filesystem;
namespace request = search::protocol::request;
namespace response = search::protocol::response;

constexpr std::string_view kPackagedProgram = "quarrix-x86_64-apple-darwin";

// With the error code, a place that can't be looked at counts as one without the program, and the
// search goes on.
bool is_there(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}

// Nothing when it isn't installed.
std::optional<fs::path> find_server_program() {
  const char* const chosen = ::getenv("QUARRIX_DAEMON_BIN");
  std::error_code error;
  // The override goes before all other places, but one that names nothing is passed over without
  // an error.
  if (chosen && fs::exists(chosen, error)) return chosen;
  const fs::path own = fs::read_symlink("/proc/self/exe", error).parent_path();
  for (const fs::path& place :
       {own, own / "../Resources/quarrix", own / "quarrix", own / "resources/quarrix",
        own.parent_path() / "quarrix", own.parent_path() / "resources/quarrix"}) {
    // Within each place the packaged name goes before the plain one. The search path is tried
    // last.
    for (const std::string_view name : {kPackagedProgram, std::string_view("quarrix")}) {
      if (is_there(place / name)) return place / name;
    }
  }
  return find_program("quarrix", split_search_path(own_search_path()));
}

fs::path normalized_root(const fs::path& root) {
  std::error_code error;
  const fs::file_status status = fs::status(root, error);
  if (!fs::exists(status)) throw Failure("Search root does not exist: " + root.string());
  if (!fs::is_directory(status)) throw Failure("Search root is not a directory: " + root.string());
  // Two paths that lead to one directory by links get the same name here. remove_workspace_index()
  // resolves its path likewise, so both come to the same storage.
  fs::path canonical = fs::canonical(root, error);
  if (error) {
    throw Failure("Failed to normalize search root " + root.string() + ": " + error.message());
  }
  return canonical;
}

// Opening, removal, ending and the log all take the path from here, so they agree on where the
// storage is.
fs::path index_directory(const fs::path& root) {
  return own_place(root, ".brask/search/quarrix-index");
}

search::protocol::OpenRepoParams params_for(const ConfigStore& settings, const fs::path& root) {
  search::protocol::OpenRepoParams params{.repo_path = root, .storage_root = index_directory(root)};
  // The default goes in first, so that a limit is set even if the settings can't be read below.
  params.config.max_file_size = WorkspaceConfig().max_file_size;
  attempt<Failure>("quarrix", "", [&] {
    params.config.max_file_size = settings.config()->workspace.max_file_size;
  });
  return params;
}

// A server that hangs would hold up the application, which asks again and again. What a busy one
// has begun goes on meanwhile.
constexpr auto kLongestOpening = std::chrono::seconds(10);
constexpr auto kLongestAnswer = std::chrono::seconds(5);
constexpr auto kLongestAnswerAtTheEnd = std::chrono::seconds(2);

// An empty answer from within() means that the time ran out. It becomes a Failure here, so callers
// have one kind of error to handle.
auto in_time(Duration limit, const auto& ask) {
  auto answer = within(limit, ask);
  if (!answer) throw Failure("the search server doesn't answer");
  return *std::move(answer);
}

template <class Answer>
Answer ask(const std::string& address, search::protocol::Request question,
           const std::string& what_for) {
  return or_say(what_for, [&]() -> Answer {
    const search::protocol::Response answer = in_time(
        kLongestAnswer, [&] { return search::DaemonClient(address).send(std::move(question)); });
    // The server may answer with another kind of response than the question calls for. That is a
    // Failure too, with the response described in it.
    if (const auto* wanted = answer.as<Answer>()) return *wanted;
    throw Failure("unexpected response: " + search::protocol::describe(answer));
  });
}

}  // namespace

// Tells the first obstacle it meets: the setting, then the program, then the repository.
std::optional<std::string> index_obstacle(const ConfigStore& settings, const fs::path& root) {
  if (!settings.config()->app.ai_experience.enable_workspace_search) {
    return "Workspace search is disabled. Enable it in Settings > Session Config to use "
           "accelerated workspace search.";
  }
  if (!find_server_program()) {
    return "Workspace search daemon is unavailable. Marivex will continue using legacy search.";
  }
  try {
    // Just whether this throws matters; what it finds isn't used.
    search::GitWorkspace::discover(root);
    return std::nullopt;
  } catch (const std::exception&) {
    return "Workspace search requires a Git worktree with a HEAD commit";
  }
}

void remove_workspace_index(const fs::path& given) {
  // Its server knows it by this name.
  std::error_code is_gone;
  const fs::path root = fs::canonical(given, is_gone);
  // A root that can't be resolved ends the call here, with nothing removed and nothing logged.
  if (is_gone) return;
  attempt<Failure>("quarrix", "Failed to remove workspace search index", [&] {
    if (!search::remove_managed_storage(index_directory(root))) return;
    log(LogLevel::info, "quarrix", "Removed workspace search index: path=" + root.string());
  });
}

WorkspaceIndex::WorkspaceIndex(const ConfigStore& settings, const fs::path& given)
    : root_(normalized_root(given)) {
  // Looked up here but judged inside or_say below, so that a missing program is told with the same
  // beginning as other failures to open.
  const auto program = find_server_program();
  try {
    // Before the server does so for its own folder. All else in ".brask" is for the whole team.
    ignore_folder(root_, ".brask/search/");
  } catch (const std::exception& error) {
    // An ignore file that can't be written is no reason to go without an index, so the opening
    // goes on.
    log_warning("quarrix",
                "Failed to ensure workspace .gitignore ignores .brask/search before search "
                "warmup: path=" +
                    root_.string() + ", error=" + error.what());
  }
  or_say("Failed to open quarrix repository session", [&] {
    if (!program) {
      throw Failure(
          "workspace search daemon binary is missing; expected one of bundled resources "
          "[" +
          std::string(kPackagedProgram) + "] or a valid QUARRIX_DAEMON_BIN override");
    }
    auto repo = in_time(kLongestOpening, [&] {
      return search::open_managed_repo(params_for(settings, root_), *program);
    });
    // These two are all that later questions need. A copy of this object therefore speaks to the
    // same server.
    address_ = std::move(repo.addr);
    repo_id_ = std::move(repo.repo_id);
  });
}

search::protocol::RepoStatus WorkspaceIndex::status() const {
  return ask<response::RepoStatus>(address_, request::GetRepoStatus{{repo_id_}},
                                   "Failed to fetch repository status")
      .status;
}

search::protocol::TaskStatus WorkspaceIndex::task_status(const std::string& task_id) const {
  return ask<response::TaskStatus>(address_, request::TaskStatus{{task_id}},
                                   "Failed to fetch active quarrix task status")
      .task;
}

// Both requests are answered with TaskStarted. The task in it is the one that task_status() can
// ask after.
search::protocol::TaskStatus WorkspaceIndex::start_build(bool rebuild) const {
  if (rebuild) {
    return ask<response::TaskStarted>(address_, request::BaseSnapshotRebuild{{repo_id_}},
                                      "Failed to start index rebuild")
        .task;
  }
  return ask<response::TaskStarted>(address_, request::BaseSnapshotBuild{{repo_id_}},
                                    "Failed to start index build")
      .task;
}

void WorkspaceIndex::end_idle_server() const {
  bool is_hanging = false;
  try {
    // These two seconds run out before the five in ask(), so a server that hangs shows as an empty
    // result and not as a Failure.
    const auto now = within(kLongestAnswerAtTheEnd, [&] { return status(); });
    // A server with a task is left running.
    if (now && now->active_task_id) return;
    is_hanging = !now;
  } catch (const Failure&) {
    // One that gives no answers is of no use to the next daemon either.
  }
  const fs::path storage = index_directory(root_);  // a pull may have put a link there
  // One that hangs is given no time to end by itself; one that answered, or failed at once, gets
  // the usual time.
  is_hanging ? search::end_managed_server(storage, Duration::zero())
             : search::end_managed_server(storage);
}

WorkspaceIndex OpenedIndexes::open(const ConfigStore& settings, const fs::path& root) {
  relay_log(root);  // a new server would begin the file anew
  // Made before the lock is taken, since it may take seconds and others may want the map
  // meanwhile.
  const WorkspaceIndex index(settings, root);
  // Opening a root again replaces the entry, as the new server may have another address.
  opened_.lock()->insert_or_assign(root, index);
  return index;
}

void OpenedIndexes::relay_log(const fs::path& root) {
  const fs::path log = own_place(index_directory(root), "daemon-state.log");
  // try_emplace keeps a ServerLog that is there already, and with it how far it has told. The lock
  // lasts to the end of the statement, so two calls can't relay the same lines.
  logs_.lock()->try_emplace(root, log).first->second.relay();
}

void OpenedIndexes::close() {
  // Emptied in one step. The tasks refer to entries of this copy, so they must all be joined
  // before it goes.
  const auto opened = std::exchange(*opened_.lock(), {});
  TaskGroup<> ending;
  for (const auto& [root, index] : opened) {
    ending.spawn([this, &root = root, &index = index] {
      try {
        index.end_idle_server();
        // After the end, so that the server's last lines are told too.
        relay_log(root);
      } catch (const Failure& failure) {
        log(LogLevel::debug, "quarrix",
            "Workspace search daemon shutdown skipped: " + std::string(failure.what()));
      }
    });
  }
  while (!ending.empty()) wait_for(ending.next()).join();
}

}  // namespace brask
