#include "daemon/background_work.h"

#include "work/items/item_commands.h"
#include "work/worker_commands.h"

namespace brask {

BackgroundWork::BackgroundWork(Services& services)
    : items(services.roots.user_data_dir / "brask_items.db"),
      workers(services.chats, services.workspaces, services.worker_worktrees, services.events) {}

void BackgroundWork::connect(Router& router, Lifecycle&) {
  add_item_commands(router, items);
  add_worker_commands(router, workers);
}

}  // namespace brask
