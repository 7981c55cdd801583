/*
 * Wraps a limit in an extension that looks up the current one at each tool call, and gives the
 * default decision when there is none.
 */
#include "agent/turn/late_limit.h"

namespace brask {

namespace {

class LateGuard final : public KernelExtension {
 public:
  explicit LateGuard(LateLimit limit) : limit_(std::move(limit)) {}

  std::string_view id() const override { return "brask.late_guard"; }
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view call,
                                    const Json& arguments) override {
    // Copies the pointer, so that the limit decides after the lock has ended.
    const auto limit = *limit_->lock();
    return limit ? limit->before_tool_call(tool, call, arguments) : ToolCallDecision();
  }

 private:
  const LateLimit limit_;
};

}  // namespace

std::shared_ptr<KernelExtension> keep_to(LateLimit limit) {
  return std::make_shared<LateGuard>(std::move(limit));
}

}  // namespace brask
