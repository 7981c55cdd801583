// Starts what waits in the queue as soon as a session is free.
#pragma once

#include <string>

#include "base/async/channel.h"
#include "chat/queues/turn_queue.h"

namespace brask {

// Runs until it's cancelled. `idle` names each session that has nothing left to do. What processes
// leave that die goes on as well, at first of those that are gone already.
void run_queue(TurnQueue& turns, Channel<std::string>& idle);

}  // namespace brask
