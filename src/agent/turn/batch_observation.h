// observe_call: what a tool call has shown, so that a model that repeats itself is noticed.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "agent/tool.h"

namespace brask {

struct BatchObservation {
  std::string tool;
  // Two calls have the same when they asked for the same and got the same. How long they
  // took and where their output is kept makes no difference.
  std::uint64_t digest = 0;
  bool failed = false;
  bool changed_workspace = false;
  bool reached_tool = false;
  // It has waited for something, or tells of something that is still at work: the same call may
  // soon have another answer.
  bool is_waiting = false;
};

bool may_change_workspace(const std::vector<PermissionIntent>& intents);

// The observation of a call that has ended, however it did. `output` is all of it, before it's cut.
BatchObservation observe_call(const std::string& tool, Json arguments,
                              const std::vector<PermissionIntent>& intents,
                              const ToolOutput& output);

}  // namespace brask
