// Starts what waits in the queue as soon as a session is free.
#pragma once

#include <functional>
#include <string>

#include "base/async/channel.h"
#include "chat/queues/turn_queue.h"

namespace brask {

// Runs until it's cancelled. `idle` names each session that has nothing left to do, and `ended`
// hears of it when what waits there has begun; it never fails. What processes leave that die goes
// on as well, at first of those that are gone already.
void run_queue(TurnQueue& turns, Channel<std::string>& idle,
               const std::function<void(const std::string& session)>& ended);

}  // namespace brask
