// Opens a repository with the server that all clients of its storage root share, and starts
// that server when there is none.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "search/protocol/requests.h"
#include "search/protocol/status.h"

namespace brask::search {

struct ManagedRepo {
  std::string addr;  // of the server
  std::string repo_id;
  protocol::RepoStatus status;
  std::optional<std::uint64_t> indexed_docs;  // when a base snapshot was built for this
};

// Both wait for a server as long as one could be starting, and then for its answer. They throw
// std::system_error or Failure, and Cancelled at once.
ManagedRepo open_managed_repo(const protocol::OpenRepoParams& params);
ManagedRepo ensure_managed_repo(const protocol::OpenRepoParams& params);

}  // namespace brask::search
