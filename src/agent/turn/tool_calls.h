// run_tool_calls: everything that a model's reply asks for, from the permission to the
// last result.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "agent/turn/batch_observation.h"
#include "agent/turn/turn_log.h"

namespace brask {

struct ToolResult {
  ToolOutput output;
  // Told once the result is safe. Nothing for a call that reached no tool.
  std::optional<kernel::ToolFinished> finished;
  std::optional<FactReceipt> facts = {};
  BatchObservation observation = {};
  bool is_interrupted = false;      // the turn was cancelled before the call began
  std::shared_ptr<void> rest = {};  // see KernelPorts::rests
};

// Runs the calls in their order, those that allow it side by side. Each gets a result
// whatever happens, and `keep` hears of them one by one, in the order of the calls. When
// the turn is cancelled, running calls end and the rest isn't begun; this returns then
// all the same, and the next wait throws. `keep` is never interrupted.
void run_tool_calls(const std::vector<ExtractedToolCall>& calls, const TurnLog& turn,
                    const std::function<void(const ExtractedToolCall&, ToolResult)>& keep);

}  // namespace brask
