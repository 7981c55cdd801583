/*
 * Decides whether a tool of one session may do what it requests. DaemonPermissionPort::authorize
 * goes from the broker's mode to the grants of the session and at last to the user, and the first
 * of these that settles the matter ends it. The helpers turn the intents of a request into what
 * those steps need: whether they only read, what they are called, and whether one is dangerous.
 */
#include "chat/session_permissions.h"

#include <algorithm>
#include <ranges>

#include "agent/workspace/command_safety.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// The resource of an intent, as users see it and grants name it.
struct ResourceName {
  std::string operator()(const ExecShellIntent& it) const { return it.command; }
  std::string operator()(const NetworkIntent& it) const { return it.target; }
  std::string operator()(const SubagentIntent& it) const { return "subagent:" + it.preset_id; }
  std::string operator()(const CustomIntent& it) const { return it.action + ": " + it.detail; }
  // Takes the intents that have no overload of their own, since an exact match that is no template
  // wins. A new kind of intent without a `path` needs its own overload, or this won't compile.
  std::string operator()(const auto& of_path) const { return of_path.path; }
};

std::string resource_of(const PermissionIntent& intent) {
  return std::visit(ResourceName(), static_cast<const PermissionIntent::variant&>(intent));
}

// Intents other than shell commands and read paths, such as network or subagent ones, count as
// more than reading.
bool only_reads(const PermissionIntent& intent) {
  if (const auto* shell = intent.as<ExecShellIntent>()) {
    return classify_command_safety(shell->command, shell->powershell) == CommandSafety::read_only;
  }
  return intent.as<ReadPathIntent>() != nullptr;
}

// Why the user should look twice, if so.
std::optional<std::string> danger_of(const std::vector<PermissionIntent>& intents) {
  // The first dangerous command gives the reason, and those after it aren't looked at.
  for (const auto& intent : intents) {
    const auto* shell = intent.as<ExecShellIntent>();
    if (!shell) continue;
    if (auto reason = classify_dangerous_command(shell->command)) return std::string(*reason);
  }
  return std::nullopt;
}

bool covers(const SessionPermissionGrant& grant, std::string_view tool,
            const std::vector<std::string>& resources) {
  // "*" stands for any tool, and case doesn't matter in the name.
  if (grant.tool_name != "*" && !equal_ignoring_case(grant.tool_name, tool)) return false;
  const std::string_view pattern = trim(grant.resource_pattern.value_or(""));
  return pattern.empty() || pattern == "*" ||
         std::ranges::all_of(resources, [&](const std::string& resource) {
           return resource.find(pattern) != resource.npos;
         });
}

}  // namespace

ApprovalDecision DaemonPermissionPort::authorize(const PermissionRequest& request) {
  // Asked once, so the turn that sets the mode and the round named in the question belong to the
  // same moment.
  const Moment now = now_();
  const auto mode = broker_->effective_mode(session_id_, now.turn_id, request.policy);
  // True for a request without intents as well.
  const bool harmless = std::ranges::all_of(request.intents, only_reads);
  // Reads pass in read-only mode too, so this has to come before the denial below. In `ask` mode
  // even a read goes on to the grants and the user. Full access returns before any look for
  // danger.
  if (mode == DaemonPermissionMode::full_access ||
      (harmless && mode != DaemonPermissionMode::ask)) {
    return ApprovalDecision::approve();
  }
  if (mode == DaemonPermissionMode::read_only) {
    return ApprovalDecision::deny("tool `" + request.tool_name +
                                  "` blocked by read-only permission mode");
  }

  DaemonPermissionBroker::Pending question{.call_id = request.call_id,
                                           .session_id = session_id_,
                                           .round_id = now.round_id,
                                           .project_id = project_id_,
                                           .tool_name = request.tool_name,
                                           .description = request.description,
                                           .intents = request.intents};
  // One name for each intent, in the same order. The grants are matched against these, and the
  // user is shown them.
  std::ranges::transform(request.intents, std::back_inserter(question.resources), resource_of);
  if (const auto danger = danger_of(request.intents)) {
    // No earlier answer covers this.
    question.description = "[HIGH RISK: " + *danger + "] " + question.description;
  } else {
    const auto grants = broker_->grants(session_id_);
    // Goes from the last grant to the first, and the first one met that covers the request
    // decides. With a denial followed by an approval of the same thing, the approval holds.
    for (const auto& grant : std::views::reverse(grants)) {
      if (!covers(grant, request.tool_name, question.resources)) continue;
      if (grant.allow) return ApprovalDecision::approve();
      return ApprovalDecision::deny("denied by session permission rule for `" + request.tool_name +
                                    "`");
    }
  }
  return broker_->ask(std::move(question), events_);
}

}  // namespace brask
