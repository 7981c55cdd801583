/*
 * Serves the fixed definition of a code review team and turns queue actions into events. The
 * definition is JSON text compiled into the program and parsed anew for each request, so it has no
 * state to guard. A queue action is mapped to a status word, and that word goes out as an event
 * along with the ids of the session and the tool. Nothing is stored here: whoever listens to the
 * event has to act on it, and the caller gets null as an answer.
 */
#include "chat/commands.h"

namespace brask {

namespace {

// The parts refer to each other by plain text, which nothing here checks. "defaultStrategyLevel"
// has to be a key of "strategyProfiles", each profile repeats its key as "level", and the keys of
// "roleDirectives" are the "subagentId" values of the core roles. Whoever renames ReviewWorker has
// to change the role, the three profiles and both id lists at the end, and also the event in
// control_queue, which spells the name out again. A syntax error would show only when the
// definition is asked for, since the compiler sees nothing but a string.
constexpr std::string_view kTeam = R"json({
  "id": "default-review-team",
  "name": "Code Review",
  "description": "One review that can add checks when a specific concern needs more evidence.",
  "warning": "Strict review may take longer and usually consumes more tokens than a standard review.",
  "defaultModel": "fast",
  "defaultStrategyLevel": "normal",
  "defaultExecutionPolicy": {
    "reviewerTimeoutSeconds": 3600,
    "judgeTimeoutSeconds": 2400,
    "reviewerFileSplitThreshold": 20,
    "maxSameRoleInstances": 3,
    "maxRetriesPerRole": 1
  },
  "coreRoles": [
    {
      "key": "worker",
      "subagentId": "ReviewWorker",
      "funName": "Additional check",
      "roleName": "On-demand check",
      "description": "A read-only check used when the main review needs more evidence for a specific concern.",
      "responsibilities": [
        "Check only the question assigned by the main review.",
        "Stay within the selected scope and support conclusions with concrete evidence.",
        "Do not modify files or repeat work already completed by the main review."
      ],
      "accentColor": "var(--color-info)"
    },
    {
      "key": "judge",
      "subagentId": "ReviewJudge",
      "funName": "Independent validation",
      "roleName": "Quality check",
      "description": "A read-only independent check used only when a serious finding, conflicting evidence, or an uncertain conclusion needs validation.",
      "responsibilities": [
        "Confirm or reject disputed findings using concrete evidence.",
        "Check only the claims that need independent validation.",
        "Make sure each retained issue has a safe, practical next step."
      ],
      "accentColor": "var(--color-warning)"
    }
  ],
  "strategyProfiles": {
    "quick": {
      "level": "quick",
      "label": "Quick",
      "summary": "Quick keeps the review concise and adds checks only when a specific concern needs more evidence.",
      "defaultModelSlot": "fast",
      "promptDirective": "Prefer a concise diff-focused pass. Report only high-confidence correctness, security, or regression risks and avoid speculative design rewrites.",
      "roleDirectives": {
        "ReviewWorker": "Answer only the supplied narrow question from direct diff evidence. Do not trace beyond one dependency hop.",
        "ReviewJudge": "Confirm or reject the disputed finding efficiently; reject claims with thin evidence."
      }
    },
    "normal": {
      "level": "normal",
      "label": "Normal",
      "summary": "Normal balances evidence depth with additional checks used only for specific concerns.",
      "defaultModelSlot": "fast",
      "promptDirective": "Perform a practical evidence-backed review and stop investigating once each suspected issue is confirmed or dismissed.",
      "roleDirectives": {
        "ReviewWorker": "Apply the supplied lens to the changed path and its direct contracts. Report only realistic impact with concrete evidence.",
        "ReviewJudge": "Validate each disputed finding and spot-check code only where its evidence needs verification."
      }
    },
    "deep": {
      "level": "deep",
      "label": "Deep",
      "summary": "Deep gives the review and any evidence-driven validation the longest bounded budget.",
      "defaultModelSlot": "primary",
      "promptDirective": "Inspect edge cases, cross-file interactions, failure modes, and remediation tradeoffs before finalizing findings.",
      "roleDirectives": {
        "ReviewWorker": "Apply the supplied lens end-to-end within its exact scope, including relevant failure paths and cross-boundary contracts; do not broaden into unrelated review domains.",
        "ReviewJudge": "Cross-check complex disputed findings and verify that both evidence and suggested remediation are safe."
      }
    }
  },
  "disallowedExtraSubagentIds": [
    "DeepReview", "ReviewArchitecture", "ReviewBusinessLogic", "ReviewFixer", "ReviewFrontend",
    "ReviewGeneral", "ReviewJudge", "ReviewPerformance", "ReviewSecurity", "ReviewWorker"
  ],
  "hiddenAgentIds": ["DeepReview", "ReviewWorker", "ReviewJudge"]
})json";

// Two actions share one result: "cancel" and "skip_optional" both end as "capacity_skipped", so a
// listener can't tell them apart. The match is exact, so "Pause" fails like any unknown word. The
// views point at literals and stay valid after the call.
std::string_view status_after(const std::string& action) {
  if (action == "pause") return "paused_by_user";
  if (action == "continue") return "running";
  if (action == "cancel" || action == "skip_optional") return "capacity_skipped";
  throw Failure("Unsupported deep review queue action: '" + action + "'");
}

// It's the windows of the application that act on the state.
Json control_queue(Call& call) {
  // All that can fail for lack of a value or for an unknown action is read before the event is
  // built, so a refused call tells the windows nothing.
  const std::string session = call.deciding_text("sessionId", "session_id");
  const std::string tool = call.deciding_text("toolId", "tool_id");
  const std::string_view status = status_after(call.deciding_text("action"));
  // The counts are derived from the action and not measured: "continue" gives the status "running"
  // with 1 active reviewer, while "pause" gives "paused_by_user" with 0. The turn is optional and
  // goes out as an empty text when the call doesn't name one.
  call.events().emit(
      "agentic://deep-review-queue-state-changed",
      {{"sessionId", session},
       {"turnId", call.optional_deciding_text("dialogTurnId", "dialog_turn_id").value_or("")},
       {"queueState",
        {{"toolId", tool},
         {"subagentType", "ReviewWorker"},
         {"status", status},
         {"queuedReviewerCount", 0},
         {"activeReviewerCount", status == "running" ? 1 : 0}}}});
  return nullptr;
}

}  // namespace

// The first handler ignores its call, so the answer is the same for every session.
void add_review_team_commands(Router& router) {
  router.add("get_default_review_team_definition", [](Call&) { return parse_json(kTeam); });
  router.add("control_deep_review_queue", control_queue);
}

}  // namespace brask
