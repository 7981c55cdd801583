// What the services do for each other, and what they do when the daemon starts and ends.
#pragma once

#include "daemon/lifecycle.h"
#include "daemon/services.h"

namespace brask {

struct ChangeRecording;
class DaemonCheckpointPort;

// Before anything is asked of them. Both have to live until the last step of the end.
void connect_services(Lifecycle& lifecycle, Services& services);

// Has prompts that wait in queues started from the daemon's start to its end: when all is there
// that could answer them.
void run_waiting_prompts(Lifecycle& lifecycle, Services& services);

// Keeps what an agent changes in that workspace. One on another machine has no checkpoints.
ChangeRecording recording_of(Services& services, const SessionScope& workspace, EventBus events,
                             const std::shared_ptr<DaemonCheckpointPort>& checkpoints);

}  // namespace brask
