#include "daemon/chief.h"

#include "work/chief/chief_context.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/commands.h"

namespace brask {

ChiefServices::ChiefServices(Services& services, BackgroundWork& work)
    : store(services.roots.user_data_dir / "brask_super_agent.db"),
      memory(services.roots, store, services.memory),
      coordinator(store, memory, services.worker_worktrees),
      runs(coordinator, services.worker_worktrees, services.errands, services.sessions, work.jobs,
           work.items, services.events),
      desk{coordinator, runs, services.sessions, services.events},
      supervisor(desk, services.roots.user_data_dir / "chief_rounds.role") {
  work.workers.add(runs);
  runs.connect_workers([&workers = work.workers](const std::string& mission) {
    return workers.has_parts_of(mission);
  });
  services.sessions.when_deleted([this](const std::string& id) { memory.forget_session(id); });
  services.follow_project.add(
      [this](const ProjectMove& move) { store.change(ledger::follow_project, move); });
  services.rules.orders = [this](const std::string& session) {
    return store.read(ledger::list_ordered_projects, session);
  };
  services.session_parts.extensions.push_back([this] { return chief_introduction(desk); });
}

void ChiefServices::connect(Router& router, Lifecycle& lifecycle) {
  add_chief_commands(router, desk);
  lifecycle.later.push_back({"The Chief", [this] { supervisor.start(); }});
  lifecycle.stop.push_back({"The Chief", [this] {
                              // A round may wait for a repository in which a worker begins.
                              runs.close();
                              supervisor.stop();
                              runs.close();  // what the last round has begun
                            }});
}

}  // namespace brask
