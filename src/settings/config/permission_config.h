// The "tool_permissions" section: what agents may do without asking.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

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
  std::string preset = "full_access";  // what agents obey is ChosenSettings::permission_preset
  std::vector<PermissionRule> rules;

  static void fields(auto& f, auto& it) {
    f("preset", it.preset);
    f("rules", it.rules);
  }
  bool operator==(const PermissionPolicyConfig&) const = default;
};

struct PermissionInteractionConfig {
  bool auto_approve_ask = false;

  static void fields(auto& f, auto& it) { f("auto_approve_ask", it.auto_approve_ask); }
  bool operator==(const PermissionInteractionConfig&) const = default;
};

struct PermissionApprovalConfig {
  PermissionApprovalStrategy strategy = PermissionApprovalStrategy::interactive;
  PermissionApprovalModelKind model_kind = PermissionApprovalModelKind::chat;
  std::string chat_model_id = "fast";
  std::uint64_t timeout_ms = 30'000;
  PermissionApprovalOnAsk on_ask = PermissionApprovalOnAsk::user;
  PermissionApprovalOnError on_error = PermissionApprovalOnError::ask;

  static void fields(auto& f, auto& it) {
    f("strategy", it.strategy);
    f("model_kind", it.model_kind);
    f("chat_model_id", it.chat_model_id);
    f("timeout_ms", it.timeout_ms);
    f("on_ask", it.on_ask);
    f("on_error", it.on_error);
  }
  bool operator==(const PermissionApprovalConfig&) const = default;
};

struct ToolPermissionConfig {
  PermissionPolicyConfig policy;
  PermissionInteractionConfig interaction;
  PermissionApprovalConfig approval;

  static void fields(auto& f, auto& it) {
    f("policy", it.policy);
    f("interaction", it.interaction);
    f("approval", it.approval, omit_if(it.approval == PermissionApprovalConfig()));
  }
  bool operator==(const ToolPermissionConfig&) const = default;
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
