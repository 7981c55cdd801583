/*
 * Decides whether a tool call may run: by the rules first, and by the user where they leave it
 * open. authorize turns the session's policy into a mode for judge and acts on the verdict; ask
 * puts the question to the client and waits for the answer. Whatever goes wrong on the way, be it
 * rules that can't be followed or a question that fails, ends in a denial with its reason.
 */
#include "external_agents/corvale/shell_approval.h"

#include <algorithm>

namespace brask {

ApprovalDecision ShellApproval::authorize(const PermissionRequest& request) {
  using Mode = DaemonPermissionMode;
  const bool runs = std::ranges::any_of(request.intents, [](const PermissionIntent& intent) {
    return intent.as<ExecShellIntent>() != nullptr;
  });
  // An empty function would throw when called, so it is tested first. It is asked at each call,
  // since the client's wish may change within a session.
  const bool judges_all = client_.judges_all && client_.judges_all();
  // The policy is about commands only, so a call without one gets full access as its mode and
  // depends on the rules alone. With auto_approve and a client that judges all, a command falls to
  // Mode::ask.
  const bool allows_all =
      !runs || (request.policy == BashPermissionPolicy::auto_approve && !judges_all);
  const bool is_smart = request.policy == BashPermissionPolicy::smart;
  Verdict verdict;
  try {
    const PermissionRuleLists rules = rules_();
    RealPaths paths(workspace_);
    verdict = judge({.mode = allows_all ? Mode::full_access
                             : is_smart ? Mode::auto_approve
                                        : Mode::ask,
                     .rules = rules,
                     .needs_user = request.needs_user,
                     .looked_in_vain = request.looked_in_vain},
                    request.tool_name, request.intents, request.reads, paths);
  } catch (const Failure& failure) {
    return ApprovalDecision::deny(std::string("the permission rules can't be followed: ") +
                                  failure.what());
  }
  if (verdict.effect == PermissionEffect::deny) return ApprovalDecision::deny(verdict.why);
  // Leave from the rules isn't enough for a call with a danger noted; that one goes on to the
  // user.
  if (verdict.effect == PermissionEffect::allow && request.danger.empty()) {
    return ApprovalDecision::approve(verdict.unasked);
  }
  // Has to come before ask: such a call is denied without a question, and the reason tells the
  // model how to get one.
  if (request.led_on_from) {
    return ApprovalDecision::deny("the user has to be asked first, by a call for just that");
  }
  return ask(request);
}

ApprovalDecision ShellApproval::ask(const PermissionRequest& request) const {
  constexpr std::string_view kAllow = "allow_once";
  constexpr std::string_view kReject = "reject_once";
  // Starts out as a call that reads, and becomes a command once a shell intent is found below.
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
    // An outcome without a selected option is no consent. Of the options, only the id of "Allow
    // once" approves, so an id that wasn't offered denies too.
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
