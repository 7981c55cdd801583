/*
 * Decides by name whether a tool may run, for modes that only read and for modes with lists of
 * their own. Three factories each wrap their test in a function that returns the reason for a
 * refusal or nothing, and one extension class applies it. The filters by list also hide what they
 * refuse; the read-only guard leaves it visible and blocks the call.
 */
#include "agent/modes/read_only_guard.h"

#include <functional>
#include <optional>
#include <utility>

#include "agent/tool_effects.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

// Why a tool mustn't run, if so.
using Refusal = std::function<std::optional<std::string>(std::string_view tool)>;

class ToolRule final : public KernelExtension {
 public:
  // `hides` says that the model isn't told of such a tool at all.
  ToolRule(std::string_view id, bool hides, Refusal refusal)
      : id_(id), hides_(hides), refusal_(std::move(refusal)) {}

  std::string_view id() const override { return id_; }
  bool rules_out(std::string_view tool) const override { return hides_ && refusal_(tool); }
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view, const Json&) override {
    return {.blocked = refusal_(tool)};
  }

 private:
  // A view, not a copy: the text has to outlive the rule, as the literals passed below do.
  const std::string_view id_;
  const bool hides_;
  const Refusal refusal_;
};

}  // namespace

bool is_server_tool(std::string_view name) {
  return name.starts_with("mcp_") && !is_builtin_tool(name);
}

std::shared_ptr<KernelExtension> server_filter(std::string mode_id,
                                               std::vector<std::string> allowed) {
  // Copies the mode and the list, since the rule outlives this call. An empty list gets no special
  // treatment, unlike in tool_filter().
  const auto refusal = [=](std::string_view tool) -> std::optional<std::string> {
    if (!is_server_tool(tool) || lists_tool(allowed, tool)) return std::nullopt;
    return fill_in("tool `{}` isn't among those of mode `{}`", tool, mode_id);
  };
  return std::make_shared<ToolRule>("brask.server_tool_filter", true, refusal);
}

std::string_view canonical_tool(std::string_view name) {
  const std::string lower = to_lower(without_hash(name));
  for (const std::string_view known : {"memory_search", "memory_remember", "memory_forget"}) {
    if (lower == known) return known;
    // `mcp_x_memory_remember` becomes `memory_remember`. Any other name goes back as given, not in
    // lower case, as a view of the caller's text.
    if (lower.starts_with("mcp_") && lower.ends_with("_" + std::string(known))) return known;
  }
  return name;
}

std::shared_ptr<KernelExtension> read_only_guard(std::string mode_id) {
  const auto refusal = [=](std::string_view tool) -> std::optional<std::string> {
    // Without this step `mcp_x_memory_remember` would pass as a server's tool; so the effect of
    // `memory_remember` decides.
    const std::string_view known = canonical_tool(tool);
    // What a tool of a server may do is between the user and the server: see mcp_tools().
    if (may_run_anywhere(effect_of(known)) || is_server_tool(known)) return std::nullopt;
    return fill_in("tool `{}` is disabled in read-only preset `{}`", tool, mode_id);
  };
  return std::make_shared<ToolRule>("brask.readonly_guard", false, refusal);
}

std::shared_ptr<KernelExtension> tool_filter(std::string mode_id, std::vector<std::string> allowed,
                                             std::vector<std::string> blocked) {
  const auto refusal = [=](std::string_view tool) -> std::optional<std::string> {
    // Tested first, so a tool on both lists is refused.
    if (lists_tool(blocked, tool)) {
      return fill_in("tool `{}` is blocked by custom preset `{}`", tool, mode_id);
    }
    if (allowed.empty() || lists_tool(allowed, tool)) return std::nullopt;
    return fill_in("tool `{}` is not in allowedTools for custom preset `{}`", tool, mode_id);
  };
  return std::make_shared<ToolRule>("brask.custom_tool_filter", true, refusal);
}

}  // namespace brask
