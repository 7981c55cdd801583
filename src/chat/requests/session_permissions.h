// DaemonPermissionPort: decides for one session what its tools may do, and asks the user
// about the rest.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/permission/judge.h"
#include "agent/workspace_port.h"
#include "chat/requests/permission_broker.h"
#include "chat/requests/unkept_files.h"
#include "settings/config/permission_config.h"

namespace brask {

class DaemonPermissionPort : public PermissionPort {
 public:
  // Where in the session a request is made.
  struct Moment {
    std::string turn_id;
    std::string round_id;
  };

  // Throws Failure when one can't be read: then nothing is allowed.
  using Rules = std::function<PermissionRuleLists(std::string_view agent)>;

  // `said_of_commit` gives what the user has to know before the session commits what it has edited.
  DaemonPermissionPort(std::shared_ptr<DaemonPermissionBroker> broker, std::string session_id,
                       std::string project_id, std::shared_ptr<WorkspacePort> workspace,
                       Rules rules, EventBus events, std::function<Moment()> now,
                       std::function<std::string()> said_of_commit)
      : broker_(std::move(broker)),
        session_id_(std::move(session_id)),
        project_id_(std::move(project_id)),
        workspace_(std::move(workspace)),
        rules_(std::move(rules)),
        events_(std::move(events)),
        now_(std::move(now)),
        said_of_commit_(std::move(said_of_commit)) {}

  ApprovalDecision authorize(const PermissionRequest& request) override;
  FileTest kept_files(std::string_view tool, const std::string& directory,
                      const std::string& agent) const override;

 private:
  ApprovalDecision decide(const PermissionRequest& request);
  DaemonPermissionBroker::Pending question_about(const PermissionRequest& request,
                                                 const std::vector<PermissionIntent>& intents,
                                                 const Verdict& verdict, const Moment& now,
                                                 RealPaths& paths) const;
  PermissionRuleLists rules_for(const PermissionRequest& request) const;

  const std::shared_ptr<DaemonPermissionBroker> broker_;
  const std::string session_id_;
  const std::string project_id_;
  const std::shared_ptr<WorkspacePort> workspace_;
  const Rules rules_;
  const EventBus events_;
  const std::function<Moment()> now_;
  const std::function<std::string()> said_of_commit_;
  UnkeptFiles unkept_;
};

}  // namespace brask
