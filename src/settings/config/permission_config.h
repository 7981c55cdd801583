// The "tool_permissions" section: what agents may do without asking.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "settings/config/only_checked.h"

namespace brask {

enum class PermissionEffect { allow, ask, deny };
constexpr auto words(PermissionEffect) { return std::array{"allow", "ask", "deny"}; }

enum class PermissionApprovalStrategy { interactive, immediate_allow, model };
constexpr auto words(PermissionApprovalStrategy) {
  return std::array{"interactive", "immediate_allow", "model"};
}

enum class PermissionApprovalModelKind { chat, decision };
constexpr auto words(PermissionApprovalModelKind) { return std::array{"chat", "decision"}; }

enum class PermissionApprovalOnAsk { user, reject };
constexpr auto words(PermissionApprovalOnAsk) { return std::array{"user", "reject"}; }

enum class PermissionApprovalOnError { ask, reject };
constexpr auto words(PermissionApprovalOnError) { return std::array{"ask", "reject"}; }

// A rule that keeps files from being read also binds commands that are known to do nothing else.
// Where all commands are allowed, others may still read them.
struct PermissionRule {
  std::string action;
  std::string resource;
  PermissionEffect effect{};

  static void fields(auto& f, auto& it) {
    f("action", it.action, required);
    f("resource", it.resource, required);
    f("effect", it.effect, required);
  }
  bool operator==(const PermissionRule&) const = default;
};

struct PermissionPolicyConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "preset", "full_access");  // agents obey ChosenSettings::permission_preset
    only_checked(f, "rules", std::vector<PermissionRule>());
  }
};

struct PermissionInteractionConfig {
  static void fields(auto& f, auto&) { only_checked(f, "auto_approve_ask", false); }
};

struct PermissionApprovalConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "strategy", PermissionApprovalStrategy::interactive);
    only_checked(f, "model_kind", PermissionApprovalModelKind::chat);
    only_checked(f, "chat_model_id", "fast");
    only_checked(f, "timeout_ms", std::uint64_t{30'000});
    only_checked(f, "on_ask", PermissionApprovalOnAsk::user);
    only_checked(f, "on_error", PermissionApprovalOnError::ask);
  }
};

struct ToolPermissionConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "policy", PermissionPolicyConfig());
    only_checked(f, "interaction", PermissionInteractionConfig());
    only_checked(f, "approval", PermissionApprovalConfig(), omit_if(true));
  }
};

// What the user allows and forbids, for all agents and for each. Unlike the rest of the settings
// rules are never mended: one that is lost would allow what he forbids.
class PermissionRules {
 public:
  PermissionRules() = default;
  explicit PermissionRules(const Json& document);

  // The rules for all agents, then the agent's own. Throws Failure when one of them can't be read.
  std::vector<PermissionRule> of(std::string_view agent) const;

  bool operator==(const PermissionRules&) const = default;

 private:
  struct Listed {
    std::vector<PermissionRule> rules;
    std::string fault;
    bool operator==(const Listed&) const = default;
  };
  static void add(const Json& rules, Listed& to);

  Listed for_all_;
  std::map<std::string, Listed> own_;  // by the present id of the agent
};

}  // namespace brask
