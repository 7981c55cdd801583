#include "daemon/background_work.h"

#include "work/worker_commands.h"

namespace brask {

BackgroundWork::BackgroundWork(Services& services)
    : workers(services.chats, services.workspaces, services.worker_worktrees, services.events) {}

void BackgroundWork::connect(Router& router, Lifecycle&) { add_worker_commands(router, workers); }

}  // namespace brask
