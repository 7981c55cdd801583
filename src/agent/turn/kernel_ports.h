// KernelPorts: the way out of a session: to files, to the user, to whoever listens.
#pragma once

#include <memory>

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
};

}  // namespace brask
