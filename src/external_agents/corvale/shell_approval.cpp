#include "external_agents/corvale/shell_approval.h"

#include <algorithm>

#include "agent/workspace/command_safety.h"
#include "chat/requests/permission_patterns.h"

namespace brask {

ApprovalDecision ShellApproval::authorize(const PermissionRequest& request) {
  std::vector<PermissionRule> rules;
  std::optional<PermissionEffect> rule;
  std::vector<PermissionIntent> intents = request.intents;
  for (const std::string& path : request.reads) intents.push_back(ReadPathIntent{path});
  try {
    rules = rules_();
    RealPaths paths(workspace_);
    rule = effect_of(rules, request.tool_name, intents, paths);
  } catch (const Failure& failure) {
    return ApprovalDecision::deny(std::string("the permission rules can't be followed: ") +
                                  failure.what());
  }
  if (rule == PermissionEffect::deny) {
    return ApprovalDecision::deny("denied by permission rule for `" + request.tool_name + "`");
  }
  const bool asks = rule == PermissionEffect::ask || request.needs_user;
  const bool runs = std::ranges::any_of(
      intents, [](const PermissionIntent& intent) { return intent.as<ExecShellIntent>(); });
  if (!asks) {
    if (!runs || rule == PermissionEffect::allow) return ApprovalDecision::approve();
    if (request.policy == BashPermissionPolicy::auto_approve &&
        !(client_.judges_all && client_.judges_all())) {
      return ApprovalDecision::approve();
    }
    if (request.policy == BashPermissionPolicy::smart && only_reads(request, rules)) {
      return ApprovalDecision::approve();
    }
  }
  if (request.led_on_from) {
    return ApprovalDecision::deny("the user has to be asked first, by a call for just that");
  }
  return ask(request);
}

// And no file that a rule keeps from being read.
bool ShellApproval::only_reads(const PermissionRequest& request,
                               const std::vector<PermissionRule>& rules) const {
  const auto kept = files_kept_by(rules, "Read", RealPaths(workspace_), true);
  return std::ranges::all_of(request.intents, [&](const PermissionIntent& intent) {
    const auto* shell = intent.as<ExecShellIntent>();
    return shell &&
           classify_command_safety(shell->command, shell->powershell) == CommandSafety::read_only &&
           !workspace_->may_do_more_than_read(shell->command, shell->workdir, kept);
  });
}

ApprovalDecision ShellApproval::ask(const PermissionRequest& request) const {
  constexpr std::string_view kAllow = "allow_once";
  constexpr std::string_view kReject = "reject_once";
  acp::ToolCallUpdate call{.id = request.call_id,
                           .title = request.description,
                           .kind = acp::ToolKind::read,
                           .status = acp::ToolStatus::pending};
  for (const PermissionIntent& intent : request.intents) {
    const auto* shell = intent.as<ExecShellIntent>();
    if (!shell) continue;
    call.kind = acp::ToolKind::execute;
    call.content = {{acp::ToolText{acp::TextContent{"$ " + shell->command}}}};
    call.raw_input = {
        {"command", shell->command}, {"cwd", shell->workdir}, {"description", request.description}};
    break;
  }
  const acp::PermissionRequest question{
      client_.session_id,
      std::move(call),
      {{std::string(kAllow), "Allow once", acp::PermissionKind::allow_once},
       {std::string(kReject), "Reject once", acp::PermissionKind::reject_once}}};
  try {
    const auto answer = from_json<acp::PermissionResponse>(
        client_.peer.request("session/request_permission", to_json(question)));
    const auto* selected = answer.outcome.as<acp::PermissionSelected>();
    if (!selected) return ApprovalDecision::deny("permission request cancelled");
    return selected->option_id == kAllow ? ApprovalDecision::approve()
                                         : ApprovalDecision::deny("user rejected the command");
  } catch (const Failure& failure) {
    return ApprovalDecision::deny(std::string("permission check failed: ") + failure.what());
  }
}

PermissionPort::FileTest ShellApproval::kept_files(std::string_view tool, const std::string&,
                                                   const std::string&) const {
  return files_kept_by(rules_(), tool, RealPaths(workspace_), true);
}

}  // namespace brask
