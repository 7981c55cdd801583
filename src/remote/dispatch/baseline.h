// What a job on another machine begins with: a commit, and how that gets there.
#pragma once

#include <optional>
#include <string>

#include "changes/worktrees/dispatch_worktrees.h"
#include "remote/dispatch/dispatch_host.h"

namespace brask {

struct DispatchBaseline {
  DispatchWorktree worktree;
  std::string commit;
  std::optional<std::string> remote_url;  // from which the other machine may fetch by itself

  // The same for all jobs about one repository.
  std::string repository_key() const;
};

// Commits what isn't committed in the working tree, if that is wanted. Throws Failure.
DispatchBaseline make_baseline(const DispatchWorktree& worktree, bool with_changes);

// Has the host make a working tree of its own with that commit, and sends what it lacks for it.
// Gives its path there. Throws Failure; the same may be tried again, and goes on then.
std::string provision_workspace(const DispatchHost& host, const DispatchBaseline& baseline,
                                const std::string& job_id, std::uint64_t protocol_version);

}  // namespace brask
