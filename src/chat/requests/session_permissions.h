// DaemonPermissionPort: decides for one session what its tools may do, and asks the user
// about the rest.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/workspace_port.h"
#include "chat/requests/permission_broker.h"
#include "chat/requests/permission_patterns.h"
#include "settings/config/permission_config.h"

namespace brask {

// What binds an agent: lists of which the strictest counts, and only the first can allow anything.
using PermissionRuleLists = std::vector<std::vector<PermissionRule>>;

class DaemonPermissionPort : public PermissionPort {
 public:
  // Where in the session a request is made.
  struct Moment {
    std::string turn_id;
    std::string round_id;
  };

  // Throws Failure when one can't be read: then nothing is allowed.
  using Rules = std::function<PermissionRuleLists(std::string_view agent)>;

  DaemonPermissionPort(std::shared_ptr<DaemonPermissionBroker> broker, std::string session_id,
                       std::string project_id, std::shared_ptr<WorkspacePort> workspace,
                       Rules rules, EventBus events, std::function<Moment()> now)
      : broker_(std::move(broker)),
        session_id_(std::move(session_id)),
        project_id_(std::move(project_id)),
        workspace_(std::move(workspace)),
        rules_(std::move(rules)),
        events_(std::move(events)),
        now_(std::move(now)) {}

  ApprovalDecision authorize(const PermissionRequest& request) override;
  FileTest kept_files(std::string_view tool, const std::string& directory,
                      const std::string& agent) const override;

 private:
  ApprovalDecision decide(const PermissionRequest& request);

  const std::shared_ptr<DaemonPermissionBroker> broker_;
  const std::string session_id_;
  const std::string project_id_;
  const std::shared_ptr<WorkspacePort> workspace_;
  const Rules rules_;
  const EventBus events_;
  const std::function<Moment()> now_;
};

// The same rules for an agent of another program, which tells what it is about to do as it likes.
// For one decision: it looks up only once where a path leads. All throw WorkspaceError when nobody
// can tell that.
class OutsideRules {
 public:
  OutsideRules(PermissionRuleLists rules, std::shared_ptr<WorkspacePort> workspace)
      : rules_(std::move(rules)), workspace_(std::move(workspace)), paths_(workspace_) {}

  // What they say of a call; nothing when they say nothing.
  std::optional<PermissionEffect> effect(std::string_view tool,
                                         const std::vector<PermissionIntent>& intents);
  // The same because of files that its commands show, for an agent that may run all commands.
  std::optional<PermissionEffect> effect_of_shown(const std::vector<PermissionIntent>& intents);

  // Whether an agent that may only read needs nobody's leave for it.
  bool may_run(const std::string& command, const std::string& directory);
  bool may_look_at(const std::string& file, bool searches);

 private:
  const PermissionRuleLists rules_;
  const std::shared_ptr<WorkspacePort> workspace_;
  RealPaths paths_;
};

}  // namespace brask
