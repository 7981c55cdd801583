// KernelPorts: the way out of a session: to files, to the user, to whoever listens.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "agent/permission.h"
#include "agent/tool.h"
#include "agent/turn/kernel_event.h"

namespace brask {

struct KernelPorts {
  std::shared_ptr<WorkspacePort> workspace;
  std::shared_ptr<PermissionPort> permissions;
  std::shared_ptr<EventSinkPort> events;
  std::shared_ptr<CheckpointPort> checkpoints = nullptr;  // may be missing, like the next ones
  std::shared_ptr<FileMutationPort> mutations = nullptr;
  std::shared_ptr<UserInputPort> user_input = nullptr;
  // Whether something will wake that session, so that its agent needn't stay at work until then.
  std::function<bool(const std::string& session_id)> will_be_woken = nullptr;
};

}  // namespace brask
