// answer_calls: has tools do what a reply of the model asks for, and tells the model and the user
// what came of it.
#pragma once

#include <vector>

#include "agent/turn/batch_observation.h"
#include "agent/turn/turn_log.h"

namespace brask {

// Each call gets an answer in the history, in the order of the calls, whatever happens. When the
// turn is cancelled this returns all the same, and the next wait throws.
std::vector<BatchObservation> answer_calls(const TurnLog& turn,
                                           const std::vector<ExtractedToolCall>& calls);

// A call that an extension makes, of which the model hears nothing.
OwnToolCall run_own_call(const TurnLog& turn, const ExtractedToolCall& call);

}  // namespace brask
