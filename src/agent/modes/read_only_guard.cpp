#include "agent/modes/read_only_guard.h"

#include <algorithm>
#include <array>

#include "agent/subagents/subagent_catalog.h"
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"

namespace brask {

namespace {

bool contains(const auto& names, std::string_view name) {
  return std::ranges::any_of(names, [&](const auto& it) { return equal_ignoring_case(it, name); });
}

class ReadOnlyGuard final : public KernelExtension {
 public:
  ReadOnlyGuard(std::string mode, std::vector<std::string> helpers)
      : mode_(std::move(mode)), helpers_(std::move(helpers)) {}

  std::string_view id() const override { return "brask.readonly_guard"; }

  void on_mount(ExtensionMountCtx& session) override { workspace_ = session.config.workdir.here(); }

  ToolCallDecision before_tool_call(std::string_view tool, std::string_view,
                                    const Json& arguments) override {
    if (equal_ignoring_case(tool, "AgentSpawn")) return before_spawning(arguments);
    constexpr std::array kBlocked = {
        "Write",           "Edit",         "Delete",        "ExecCommand",     "bash",
        "RunCode",         "InitSpark",    "FinalizeSpark", "InvokeSparkTool", "SaveCustomPreset",
        "memory_remember", "memory_forget"};
    if (!contains(kBlocked, canonical_tool(tool))) return {};
    return {.blocked = fill_in("tool `{}` is disabled in read-only preset `{}`", tool, mode_)};
  }

 private:
  // Other agents have tools of their own.
  ToolCallDecision before_spawning(const Json& arguments) const {
    const std::string agent(
        trim(first_member(arguments, {"agent", "agent_type"}).text().value_or("")));
    const auto known = load_subagent_catalog(workspace_);
    const auto found = known.find(agent);
    const bool may_help = helpers_.empty() || contains(helpers_, agent);
    if (may_help && found != known.end() && found->second.readonly) return {};
    return {.blocked = fill_in("subagent `{}` is disabled in read-only preset `{}`", agent, mode_)};
  }

  const std::string mode_;
  const std::vector<std::string> helpers_;
  std::optional<std::filesystem::path> workspace_;
};

class ToolFilter final : public KernelExtension {
 public:
  ToolFilter(std::string mode, std::vector<std::string> allowed, std::vector<std::string> blocked)
      : mode_(std::move(mode)), allowed_(std::move(allowed)), blocked_(std::move(blocked)) {}

  std::string_view id() const override { return "brask.custom_tool_filter"; }

  ToolCallDecision before_tool_call(std::string_view tool, std::string_view, const Json&) override {
    if (contains(blocked_, tool)) {
      return {.blocked = fill_in("tool `{}` is blocked by custom preset `{}`", tool, mode_)};
    }
    if (allowed_.empty() || contains(allowed_, tool)) return {};
    return {.blocked =
                fill_in("tool `{}` is not in allowedTools for custom preset `{}`", tool, mode_)};
  }

 private:
  const std::string mode_;
  const std::vector<std::string> allowed_;
  const std::vector<std::string> blocked_;
};

}  // namespace

std::string_view canonical_tool(std::string_view name) {
  const std::string lower = to_lower(name);
  for (const std::string_view known : {"memory_search", "memory_remember", "memory_forget"}) {
    if (lower == known) return known;
    if (lower.starts_with("mcp_") && lower.ends_with("_" + std::string(known))) return known;
  }
  return name;
}

std::shared_ptr<KernelExtension> read_only_guard(std::string mode_id,
                                                 std::vector<std::string> helpers) {
  return std::make_shared<ReadOnlyGuard>(std::move(mode_id), std::move(helpers));
}

std::shared_ptr<KernelExtension> tool_filter(std::string mode_id, std::vector<std::string> allowed,
                                             std::vector<std::string> blocked) {
  return std::make_shared<ToolFilter>(std::move(mode_id), std::move(allowed), std::move(blocked));
}

}  // namespace brask
