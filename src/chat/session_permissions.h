// DaemonPermissionPort: decides for one session what its tools may do, and asks the user
// about the rest.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "chat/permission_broker.h"

namespace brask {

class DaemonPermissionPort : public PermissionPort {
 public:
  // Where in the session a request is made.
  struct Moment {
    std::string turn_id;
    std::string round_id;
  };

  DaemonPermissionPort(std::shared_ptr<DaemonPermissionBroker> broker, std::string session_id,
                       std::string project_id, EventBus events, std::function<Moment()> now)
      : broker_(std::move(broker)),
        session_id_(std::move(session_id)),
        project_id_(std::move(project_id)),
        events_(std::move(events)),
        now_(std::move(now)) {}

  ApprovalDecision authorize(const PermissionRequest& request) override;

 private:
  const std::shared_ptr<DaemonPermissionBroker> broker_;
  const std::string session_id_;
  const std::string project_id_;
  const EventBus events_;
  const std::function<Moment()> now_;
};

}  // namespace brask
