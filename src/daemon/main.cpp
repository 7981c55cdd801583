// brask-daemon: the local back end of the desktop application.

#include <malloc.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <span>
#include <string>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/replace_file.h"
#include "base/git/apart_tree.h"
#include "base/git/crash_remains.h"
#include "base/git/files_back.h"
#include "base/git/parked.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/process/stop_signals.h"
#include "base/process/tools.h"
#include "daemon/background_work.h"
#include "daemon/capabilities.h"
#include "daemon/commands.h"
#include "daemon/connect_services.h"
#include "daemon/parent_watchdog.h"
#include "daemon/register_commands.h"
#include "daemon/serve.h"
#include "daemon/spare_memory.h"
#include "settings/config/config_backup.h"
#include "settings/half_written_records.h"
#include "settings/missing_home.h"
#include "settings/moved_projects.h"
#include "settings/secret_places.h"
#include "workspaces/catalog/opened_workspaces.h"

namespace brask {
namespace {

// Every step of the end has a limit of its own. This one is for what they can't
// foresee, such as a shell that keeps our output open and reads no more of it.
constexpr auto kLongestEnd = std::chrono::minutes(5);

void watch(const EventBus& events, const StopSignals& signals, Watched<bool>& ending) {
  const auto listening = spawn([&] {
    if (wait_any(signals, ending.until(true)).index() == 0) ending.set(true);
  });
  if (const auto parent = watched_parent()) watch_parent(*parent, events, ending);
  wait_for(ending.until(true));
  sleep_for(kLongestEnd);
  log_line("did not end in time");
  ::_exit(1);
}

// The application wants it from one daemon only, however many it starts.
bool wants_memory_upkeep(int count, char** arguments) {
  const char* shell = std::getenv("BRASK_HOST_SHELL");
  const std::span<char*> all(arguments, static_cast<std::size_t>(count));
  return shell && std::string_view(shell) == "electron" &&
         std::ranges::find(all, std::string_view("--memory2-maintenance")) != all.end();
}

int run_daemon(bool memory_upkeep) {
  // A shell that closes its end makes writes fail instead of killing the daemon.
  ::signal(SIGPIPE, SIG_IGN);
  // So does a file that grows beyond the limit for its size.
  ::signal(SIGXFSZ, SIG_IGN);
  // Pieces of files come in one large request after the other. To get new memory from the system
  // for each takes longer than all that is done with it. A line of 4 MiB needs 8 while it grows.
  ::mallopt(M_MMAP_THRESHOLD, 16 << 20);
  ::mallopt(M_TRIM_THRESHOLD, 32 << 20);
  // Each arena keeps what its threads have freed, and there would be eight for every processor.
  ::mallopt(M_ARENA_MAX, 8);
  forget_lost_temporary_directory();
  provide_home();
  const auto roots = StorageRoots::from_env();
  export_storage_roots(roots);
  record_half_written(roots);
  keep_trust_at(roots);
  TreeInTheMaking::keep_records_in(roots.user_data_dir / "unfinished_trees");

  const EventBus events(4096);
  Lifecycle lifecycle;
  Router router;
  Services services(roots, events);
  Capabilities capabilities(services);
  connect_services(lifecycle, services);
  register_commands(router, lifecycle.ending, services);
  capabilities.connect(router, lifecycle);
  add_health_commands(router, services, capabilities.work);
  run_waiting_prompts(lifecycle, services);
  connect_other_daemons(router, lifecycle, services, capabilities);
  if (memory_upkeep) {
    lifecycle.later.push_back(
        {"The upkeep of memories", [&] { services.memory_upkeep.start(events); }});
  }

  const StopSignals signals;
  const auto watchdog = spawn([&] { watch(events, signals, lifecycle.ending); });
  Task<> cleaning, tools;
  lifecycle.later.push_back(
      {"What was left half done", [&] {
         cleaning = spawn([&] {
           visit_workspaces(services.workspaces, bring_back_texts);
           remove_half_written();
           for (const auto& directory :
                {config_path(roots).parent_path(), roots.user_root, roots.product_home_dir}) {
             remove_unfinished_files(directory);
           }
           remove_old_backups(config_path(roots));
           services.sessions.finish_deletions();
           visit_workspaces(services.workspaces, [roots](const std::string& place) {
             follow_project(roots, place, place);  // links may lead elsewhere today
             remove_crash_remains(place);
             forget_apart_trees(place);
             mend_spared(place);
           });
           for (const WorkerSummaryView& it : capabilities.work.workers.list({})) {
             const std::string tree = it.worktree_path.value_or("");
             attempt("git", "The files of " + tree + " are away", [&] { bring_files_back(tree); });
           }
           // Nothing goes while a git of the user's runs there, which is mostly done soon.
           for (const int pause : {10, 30, 120}) {
             sleep_for(std::chrono::seconds(pause));
             visit_workspaces(services.workspaces,
                              [](const std::string& place) { remove_crash_remains(place); });
           }
         });
       }});
  // The user's shell may take seconds for the answer, and the first turn needs it.
  lifecycle.later.push_back(
      {"The user's search path", [&] { tools = spawn([] { tool_directories(); }); }});
  LineOutput output(STDOUT_FILENO);
  const auto sparing = spawn([&] { give_back_memory(output); });
  try {
    if (!serve(STDIN_FILENO, output, router, events, lifecycle)) ::_exit(0);
  } catch (const std::exception& error) {
    log_line(std::string("fatal stdio server error: ") + error.what());
    ::_exit(1);
  }
  return 0;
}

}  // namespace
}  // namespace brask

int main(int count, char** arguments) {
  try {
    return brask::run_daemon(brask::wants_memory_upkeep(count, arguments));
  } catch (const brask::Failure& failure) {
    brask::log_line(failure.what());
    return 1;
  }
}
