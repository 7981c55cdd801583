// What holds for the shell commands of agents: who allows them, their environment, and the user's
// hooks around them.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

// How shell commands are authorised.
enum class BashPermissionPolicy { smart, always_ask, auto_approve };
constexpr auto words(BashPermissionPolicy) {
  return std::array{"smart", "always_ask", "auto_approve"};
}
// Also takes "ask", "auto" and "allow", in any case.
std::optional<BashPermissionPolicy> parse_permission_policy(std::string_view name);

// The environment of the shells that tools start.
struct ShellEnvPolicy {
  std::string inherit = "all";  // or "core", or "none"
  bool ignore_default_excludes = true;
  std::vector<std::string> exclude;
  std::vector<std::string> include_only;
  std::map<std::string, std::string> set;

  static void fields(auto& f, auto& it) {
    f("inherit", it.inherit);
    f("ignore_default_excludes", it.ignore_default_excludes);
    f("exclude", it.exclude, omit_if(it.exclude.empty()));
    f("include_only", it.include_only, omit_if(it.include_only.empty()));
    f("set", it.set, omit_if(it.set.empty()));
  }
  bool operator==(const ShellEnvPolicy&) const = default;
};

struct TimedHook {
  static constexpr bool object_only = true;

  std::string command;
  double timeout_s = 15;

  static void fields(auto& f, auto& it) {
    f("command", it.command, required);
    f("timeout_s", it.timeout_s);
  }
  bool operator==(const TimedHook&) const = default;
};

// A command line alone, or with a limit.
struct HookSpec : Untagged<std::string, TimedHook> {
  using Untagged::Untagged;
};

// Shell commands of the user that run at certain moments of a session.
struct HooksConfig {
  std::vector<HookSpec> on_session_start;
  std::vector<HookSpec> pre_bash;
  std::vector<HookSpec> post_bash;
  std::vector<HookSpec> post_turn;

  static void fields(auto& f, auto& it) {
    f("on_session_start", it.on_session_start);
    f("pre_bash", it.pre_bash);
    f("post_bash", it.post_bash);
    f("post_turn", it.post_turn);
  }
  bool empty() const {
    return on_session_start.empty() && pre_bash.empty() && post_bash.empty() && post_turn.empty();
  }
  bool operator==(const HooksConfig&) const = default;
};

}  // namespace brask
