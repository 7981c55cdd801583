// Opens a repository with the server that all clients of its storage root share, and starts
// that server when there is none.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/async/deadline.h"
#include "search/protocol/requests.h"
#include "search/protocol/status.h"

namespace brask::search {

struct ManagedRepo {
  std::string addr;  // of the server
  std::string repo_id;
  protocol::RepoStatus status;
  std::optional<std::uint64_t> indexed_docs;  // when a base snapshot was built for this
};

// The server outlives us, and ends when nobody has needed it for long. One that is there but
// busy is waited for, however long it takes, unless within() says otherwise; one that doesn't come
// up within QUARRIX_DAEMON_START_TIMEOUT_MS is an error. `program` is what is started then; without
// it, what QUARRIX_DAEMON_BIN names, or our own program. Both throw Failure, and Cancelled at once.
ManagedRepo open_managed_repo(const protocol::OpenRepoParams& params,
                              const std::filesystem::path& program = {});
ManagedRepo ensure_managed_repo(const protocol::OpenRepoParams& params);

// Ends the server of a storage root, if there is one. Whoever needs it again gets a new one. A
// server that doesn't answer for so long is killed. Throws Failure.
void end_managed_server(const std::filesystem::path& storage_root,
                        Duration patience = std::chrono::seconds(2));

// Ends the server of a storage root, and deletes all that is there. False when there was nothing.
// Throws Failure.
bool remove_managed_storage(const std::filesystem::path& storage_root);

}  // namespace brask::search
