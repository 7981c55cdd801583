// ShellApproval: lets the client of a Corvale session decide on the commands that the agent runs.
#pragma once

#include <functional>
#include <memory>

#include "agent/permission/judge.h"
#include "agent/workspace_port.h"
#include "external_agents/corvale/session_updates.h"

namespace brask {

// What the user's rules forbid doesn't run, whatever the policy of the session is. Files are read
// unasked unless a rule says something else.
class ShellApproval final : public PermissionPort {
 public:
  using Rules = std::function<PermissionRuleLists()>;

  ShellApproval(CorvaleClient client, std::shared_ptr<WorkspacePort> workspace, Rules rules)
      : client_(std::move(client)), workspace_(std::move(workspace)), rules_(std::move(rules)) {}

  ApprovalDecision authorize(const PermissionRequest& request) override;
  FileTest kept_files(std::string_view tool, const std::string& directory,
                      const std::string& agent) const override;

 private:
  ApprovalDecision ask(const PermissionRequest& request) const;

  const CorvaleClient client_;
  const std::shared_ptr<WorkspacePort> workspace_;
  const Rules rules_;
};

}  // namespace brask
