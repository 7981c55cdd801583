// PortForwards: ports of this machine that lead to ports behind a connected one.
#pragma once

#include <map>
#include <memory>

#include "base/async/descriptor.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "ssh/command_target.h"

namespace brask {

class PortForwards {
 public:
  // Takes another port when the wanted one is taken. Throws Failure.
  PortForward start(const PortForwardRequest& request, const CommandTarget& target);
  // Returns when nothing of the forward runs any more. Throws Failure when there is none of that
  // id.
  void stop(const std::string& id);
  // Stops those of one connection, or all of them.
  void stop_all(const std::optional<std::string>& connection);
  std::vector<PortForward> list(const std::optional<std::string>& connection) const;

 private:
  struct Forward {
    Guarded<PortForward> record;
    Descriptor listener;
    Task<> accepting;
  };
  Guarded<std::map<std::string, std::shared_ptr<Forward>>> all_;
};

}  // namespace brask
