// RemoteTransfers: whole files on their way between this machine and another, for somebody who
// watches them and may change his mind.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <variant>

#include "base/async/cancel.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/containers/bounded_lru_map.h"
#include "ssh/command_target.h"

namespace brask {

// How many bytes have moved, and of how many; 0 while nobody knows.
using TransferProgress = std::function<void(std::uint64_t moved, std::uint64_t total)>;

// Each file is in its place when it is whole; until then there is the old one. All throw Failure,
// std::system_error, or Cancelled, and leave nothing half done beside it then.
void download_file(const CommandTarget& from, const std::string& remote, const std::string& local,
                   const TransferProgress& progress);
// Uploads a file; a directory as well if the target is this machine: its files join those that are
// there. Gives whether it was a directory.
bool upload_path(const std::string& local, const CommandTarget& to, const std::string& remote,
                 const TransferProgress& progress);

// For any number of tasks.
class RemoteTransfers {
 public:
  // Runs the work of a transfer, which can be cancelled by its id. False when it was. Throws
  // Failure when it may not begin, or the id is in use.
  bool run(const std::string& id, const std::function<void()>& work);

  // Returns when the transfer has ended. One that is yet to come is refused, once.
  void cancel(const std::string& id);

  // Ends all, and lets none begin.
  void close();

 private:
  struct Transfer {
    CancelToken token;
    Watched<bool> done;
  };
  struct State {
    std::map<std::string, std::shared_ptr<Transfer>> running;
    BoundedLruMap<std::string, std::monostate> refused{256};
    bool is_closed = false;
  };
  Guarded<State> state_;
};

}  // namespace brask
