// AllowedCalls: the calls of the daemon's own tools that the user has allowed when his agent asked
// him. The agent makes them through a server, where he needn't be asked again.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/guarded.h"
#include "external_agents/client/acp_tools.h"

namespace brask {

// For any thread.
class AllowedCalls {
 public:
  void note(const acp::PermissionRequest& request, const acp::PermissionResponse& answer);
  // From now on he has allowed this call, however often it comes. Another text is another call.
  void allow_always(std::string_view tool, const Json& arguments);

  // How the user has allowed this call, if he has: always, or once and hasn't seen it made yet.
  std::optional<acp::PermissionKind> take(std::string_view tool, const Json& arguments);

 private:
  struct Allowed {
    std::string name;           // as the agent calls the tool
    std::optional<Json> input;  // nothing for all calls of the tool
    acp::PermissionKind how;
  };
  Guarded<std::vector<Allowed>> allowed_;
};

}  // namespace brask
