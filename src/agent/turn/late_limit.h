// LateLimit: what the user forbids while a turn runs already.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "base/async/guarded.h"

namespace brask {

// Asked about each call from then on, also about those of agents that help. For any thread, and for
// several sessions.
class LateLimit final : public KernelExtension {
 public:
  // Null when nothing is forbidden any more.
  void set(std::shared_ptr<KernelExtension> limit) { *limit_.lock() = std::move(limit); }

  std::string_view id() const override { return "brask.late_limit"; }
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view call,
                                    const Json& arguments) override {
    const auto limit = *limit_.lock();
    return limit ? limit->before_tool_call(tool, call, arguments) : ToolCallDecision();
  }

 private:
  Guarded<std::shared_ptr<KernelExtension>> limit_;
};

}  // namespace brask
