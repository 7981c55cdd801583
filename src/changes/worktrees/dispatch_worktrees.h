// DispatchWorktrees: working trees from which dispatched jobs start on other machines. Each shows a
// project as it was when the job was sent, on a branch of its own; the user's own checkout stays as
// it is.
#pragma once

#include <optional>
#include <string>

#include "base/rpc/event_bus.h"
#include "sessions/store/session_store.h"
#include "settings/config/config_store.h"

namespace brask {

struct DispatchWorktreeWish {
  std::string request_id;               // the same one gets the same working tree
  std::string project;                  // a path in the checkout that the job is about
  std::optional<std::string> base_ref;  // HEAD otherwise
  std::string claim;                    // who needs it. As long as somebody does, it stays
  std::string task;                     // how its branch ends
  bool copy_local_changes = false;      // with what isn't committed
};

struct DispatchWorktree {
  std::string id;
  std::string project;  // the main checkout of the repository
  std::string path;
  std::string branch;
};

// For any number of tasks and daemons. They lie where "app.worktrees" says; "config/worktrees.json"
// in the runtime directory of the project knows them.
class DispatchWorktrees {
 public:
  // Both have to outlive it.
  DispatchWorktrees(const ConfigStore& config, SessionStore& sessions)
      : config_(config), sessions_(sessions) {}

  // Removes old ones that nobody needs, has changed or works in. Throws Failure, and leaves nothing
  // behind then.
  DispatchWorktree create(const DispatchWorktreeWish& wish, const EventBus& events) const;
  // Whoever had that claim doesn't need it any more.
  void release(const std::string& project, const std::string& id, const std::string& claim) const;

 private:
  void remove_old(const std::string& project, std::uint64_t kept, const std::string& newest) const;

  const ConfigStore& config_;
  SessionStore& sessions_;
};

}  // namespace brask
