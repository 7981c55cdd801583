#include "agent/modes/read_only_guard.h"

#include "agent/tool_effects.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

class ReadOnlyGuard final : public KernelExtension {
 public:
  explicit ReadOnlyGuard(std::string mode) : mode_(std::move(mode)) {}

  std::string_view id() const override { return "brask.readonly_guard"; }

  ToolCallDecision before_tool_call(std::string_view tool, std::string_view, const Json&) override {
    const std::string_view known = canonical_tool(tool);
    if (may_run_anywhere(effect_of(known))) return {};
    // What a tool of a server may do is between the user and the server: see mcp_tools().
    if (is_server_tool(known)) return {};
    return {.blocked = fill_in("tool `{}` is disabled in read-only preset `{}`", tool, mode_)};
  }

 private:
  const std::string mode_;
};

class ToolFilter final : public KernelExtension {
 public:
  ToolFilter(std::string mode, std::vector<std::string> allowed, std::vector<std::string> blocked)
      : mode_(std::move(mode)), allowed_(std::move(allowed)), blocked_(std::move(blocked)) {}

  std::string_view id() const override { return "brask.custom_tool_filter"; }

  bool rules_out(std::string_view tool) const override {
    return lists_tool(blocked_, tool) || !(allowed_.empty() || lists_tool(allowed_, tool));
  }
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view, const Json&) override {
    if (!rules_out(tool)) return {};
    if (lists_tool(blocked_, tool)) {
      return {.blocked = fill_in("tool `{}` is blocked by custom preset `{}`", tool, mode_)};
    }
    return {.blocked =
                fill_in("tool `{}` is not in allowedTools for custom preset `{}`", tool, mode_)};
  }

 private:
  const std::string mode_;
  const std::vector<std::string> allowed_;
  const std::vector<std::string> blocked_;
};

class ServerFilter final : public KernelExtension {
 public:
  ServerFilter(std::string mode, std::vector<std::string> allowed)
      : mode_(std::move(mode)), allowed_(std::move(allowed)) {}

  std::string_view id() const override { return "brask.server_tool_filter"; }

  bool rules_out(std::string_view tool) const override {
    return is_server_tool(tool) && !lists_tool(allowed_, tool);
  }
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view, const Json&) override {
    if (!rules_out(tool)) return {};
    return {.blocked = fill_in("tool `{}` isn't among those of mode `{}`", tool, mode_)};
  }

 private:
  const std::string mode_;
  const std::vector<std::string> allowed_;
};

}  // namespace

bool is_server_tool(std::string_view name) {
  return name.starts_with("mcp_") && !is_builtin_tool(name);
}

std::shared_ptr<KernelExtension> server_filter(std::string mode_id,
                                               std::vector<std::string> allowed) {
  return std::make_shared<ServerFilter>(std::move(mode_id), std::move(allowed));
}

std::string_view canonical_tool(std::string_view name) {
  const std::string lower = to_lower(without_hash(name));
  for (const std::string_view known : {"memory_search", "memory_remember", "memory_forget"}) {
    if (lower == known) return known;
    if (lower.starts_with("mcp_") && lower.ends_with("_" + std::string(known))) return known;
  }
  return name;
}

std::shared_ptr<KernelExtension> read_only_guard(std::string mode_id) {
  return std::make_shared<ReadOnlyGuard>(std::move(mode_id));
}

std::shared_ptr<KernelExtension> tool_filter(std::string mode_id, std::vector<std::string> allowed,
                                             std::vector<std::string> blocked) {
  return std::make_shared<ToolFilter>(std::move(mode_id), std::move(allowed), std::move(blocked));
}

}  // namespace brask
