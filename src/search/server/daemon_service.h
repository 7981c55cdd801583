// DaemonService: the repositories that a server has open, and all of its clients.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "search/protocol/requests.h"
#include "search/repositories/repo_manager.h"
#include "search/server/outbox.h"

namespace brask::search {

// For any number of tasks.
class DaemonService {
 public:
  DaemonService();

  // From now on the client gets the notifications it wants, as long as its outbox lives.
  void add_client(const std::shared_ptr<Outbox>& client);

  // Does what a client asks for. Then the answer is in its outbox, if it wants one, and may
  // tell what went wrong.
  void handle(const protocol::RequestEnvelope& envelope, Outbox& client);

  bool has_active_tasks() const { return repos_.has_active_tasks(); }
  // How many tasks have ended.
  const Watched<std::uint64_t>& ended_tasks() const { return ended_tasks_; }

  // Set when a client says so, or by whoever runs the server: it is to end.
  Watched<bool> ending;

 private:
  void tell(const protocol::Notification& notification);

  Guarded<std::vector<std::weak_ptr<Outbox>>> clients_;
  Watched<std::uint64_t> ended_tasks_;
  RepoManager repos_;  // ends first: until then it tells of its work
};

}  // namespace brask::search
