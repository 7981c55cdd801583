// UnkeptFiles: tells an agent what its commands have destroyed for good where nobody has read a
// question about them.
#pragma once

#include <functional>
#include <string>

#include "agent/permission/losses.h"
#include "base/async/guarded.h"

namespace brask {

// Of a session.
class UnkeptFiles {
 public:
  // Before a command that may change any file, such as a script. The result is for when it's over,
  // and says what has changed by then that no checkpoint has, as it's too large; or may still, if
  // the command `runs_on` behind its call. Null when there is nothing to lose.
  std::function<std::string()> watch(const ExecShellIntent& command, const WorkingDirectory& root,
                                     const std::string& turn_id, bool runs_on);

 private:
  LeftOut at_turn(const std::string& turn_id, const std::filesystem::path& top);

  // Git takes a while, so it's asked once a turn. What is made in that is the agent's own.
  struct Found {
    std::string turn_id;
    LeftOut files;
  };
  Guarded<Found> found_;
};

}  // namespace brask
