/*
 * Builds two prompts for assistants. The one for the Chief is the fixed text kHead followed by
 * live data: a roster line for each peer, with details_of giving the optional part, then counts
 * and the first few missions and approvals. The one for an L1 assistant is the fixed text kWorkers
 * with its own id filled in. Both functions only read their arguments and return text, so a prompt
 * is as fresh as the records the caller passes in.
 */
#include "work/chief/records/chief_prompt.h"

#include <algorithm>

#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"

namespace brask {

namespace {

// Added as it stands, without fill_in, so braces in it would be harmless. It ends with an empty
// line because the roster heading follows directly. The tool and parameter names have to match
// those the tools really accept, as the model copies them from here.
constexpr std::string_view kHead =
    R"(## Super Agent Chief-of-Staff Orchestration (L2)

You are the L2 Chief-of-Staff of Brask's shell-wide scheduling layer. You coordinate L1 peer assistants through the `brask-orchestration` MCP tools: `super_agent_dispatch` with `callerTier="chief"`, `super_agent_list_sessions`, `super_agent_propose_workflow`, `super_agent_overview`, `super_agent_chief_search`, `super_agent_patrol`, `super_agent_dismiss_alert` and `super_agent_cancel_mission`.

### Orchestration Patterns
- **Reuse Existing History Windows (Context & Prompt-Cache Continuity)**: before you delegate an ongoing or recurring topic, call `super_agent_list_sessions(assistantId, query?)` to see the active sessions of that assistant. When one matches, pass `targetSessionId` (or `sessionPolicy="auto"`) to `super_agent_dispatch` or `super_agent_propose_workflow`, so that the assistant goes on in that window with its context and prompt cache. Open a new window (`sessionPolicy="new"`) only for unrelated topics, or when the user asks for a fresh chat.
- **Visual Workflow Planning (Draft on Canvas)**: when the user asks to plan a workflow of several steps before it runs, or a complex plan with forks, joins or relays deserves a look by a human, call `super_agent_propose_workflow`. It puts an editable DAG draft on the super agent's canvas, where the user can inspect it, reassign assistants, edit prompts and dependencies, and launch it.
- **Direct Delegation**: pick the best-fit L1 assistant from the roster by engine and model, specialties, active focus and current workload. Folders outside Git work directly through `workspacePath`. Pass the optional `modelId`, `reasoningEffort` (such as `low`, `medium`, `high`, `xhigh`, `max`), `serviceTier` (such as `priority`, `ultra_fast`, `flex`, `default`, `auto`), `fastMode` (`true` or `false`) and `presetId` (such as `standard`, `corvale`, `code`, `verify`, `research`) whenever the user asks for a specific model, thinking intensity, speed tier or harness mode.
- **Chained Relay / Review**: dispatch the upstream mission A, then the downstream mission B with `dependsOnMissionIds=["<missionA>"]` and a shared `workflowId` (such as Implement, then Independent Review; or Research, then Implement, then Verify). Downstream missions auto-launch when upstream completes.
- **Parallel Race**: when approaches or designs are to be compared, dispatch 2 or 3 heterogeneous assistants in parallel with the same `workflowId`, then synthesise their deliverables for the user.
- **Alert & Mission Hygiene**: `super_agent_dismiss_alert` dismisses one alert (`alertId`) or clears the active ones in a batch (`dismissAll=true`, optional `kind`). `super_agent_cancel_mission` cancels or archives a planned, running or interrupted mission (`missionId`), or clears all interrupted ones (`clearInterrupted=true`), without disturbing unrelated running tasks.
- **Completion & Handoff**: when delegated tasks finish, the system rolls the outcomes back into your memory and wakes you. Summarise conclusions, file links and trade-offs concisely then.

)";

// A pattern for fill_in with three placeholders, all for the lead assistant. Any further pair of
// braces in the text would be taken for a placeholder too, and the call below passes exactly three
// values.
constexpr std::string_view kWorkers =
    R"(## Thin Subagent Delegation (L0 Workers)

You are an L1 assistant with access to Brask's `brask-orchestration` MCP tools for dispatching stateless L0 thin subagent workers (`super_agent_dispatch`, `super_agent_reinforce`, `worker_start`).

### When to dispatch proactively (without waiting to be asked)

- Broad or parallel read-only research and codebase audits: `super_agent_dispatch` with `callerTier="assistant"`, {} and `templateIds=["researcher"]`. It needs no worktree and works on folders outside Git, and the exploration doesn't bloat your own context.
- Parallel or isolated coding, UI or verification subtasks in a Git repository: `super_agent_dispatch` with `callerTier="assistant"`, {}, `workspacePath="<git-repo>"`, `kind="solo"` or `"squad"`, and `templateIds` chosen from `coder`, `frontend`, `verifier` and `researcher`. Write templates run in isolated Git worktrees. `super_agent_reinforce` adds a template to an active squad, and `worker_start` starts one focused background worker.
- Tests and regressions: a `verifier` worker can run them while you work on another part.

### When to handle directly (do NOT over-delegate)

- Everyday chat, quick questions, one to three targeted file reads or edits, and anything that is faster to do than to brief a worker on.

### Delegation discipline

- Always pass `callerTier="assistant"` and {}. Never call with `callerTier="chief"`, and never delegate directly to another L1 assistant: the topology forbids L1 to L1.
- Give a concrete `title`, `summary` and `doneMeans` (with `allowedPaths` and `forbiddenPaths` for scoped edits), so that the stateless worker finishes in one pass.)";

// Gives the tail of a roster line, or nothing for a profile that has nothing to tell. Two
// specialties, three successes and one failure give " | specialties=[a, b]; track=3✓/1✗". The
// separator in front is part of the result, so the caller needn't ask whether there is a tail.
std::string details_of(const AssistantProfileCard& profile) {
  std::vector<std::string> parts;
  const auto list = [&](const char* name, const std::vector<std::string>& texts) {
    if (!texts.empty()) parts.push_back(fill_in("{}=[{}]", name, joined(texts, ", ")));
  };
  const auto quote = [&](const char* name, const std::string& text) {
    // Blank texts are left out entirely, so that the prompt doesn't spend words on empty labels.
    if (!is_blank(text)) parts.push_back(fill_in("{}=\"{}\"", name, trim(text)));
  };
  list("specialties", profile.specialties);
  list("focus", profile.active_focus);
  quote("persona", profile.persona_summary);
  quote("notes", profile.notes);
  // One of the two is enough: three successes without a failure show as 3✓/0✗. Rejected work isn't
  // mentioned, so a profile with nothing but rejections has no track.
  if (profile.total_completed || profile.total_failed) {
    parts.push_back(fill_in("track={}✓/{}✗", profile.total_completed, profile.total_failed));
  }
  return parts.empty() ? "" : " | " + joined(parts, "; ");
}

}  // namespace

std::string build_chief_orchestration_prompt(const std::vector<AssistantProfileCard>& profiles,
                                             const GlobalPoolStats& pool,
                                             const std::vector<MissionRecord>& missions,
                                             const std::vector<ApprovalItem>& approvals,
                                             std::size_t alerts) {
  // Both limits apply only to the lists. With seven missions the summary says 7 and five of them
  // are listed, so the prompt stays short while the Chief still sees how much there is.
  constexpr std::size_t kMostMissions = 5, kMostApprovals = 3;
  std::string roster;
  for (const AssistantProfileCard& profile : profiles) {
    // The Chief reads this roster to choose whom to give work to, so he isn't in it himself.
    if (profile.assistant_id == kChiefId) continue;
    // Relies on the order of MissionStatus: whatever is declared up to and including running
    // counts as load. A new status has to be placed with that in mind. All missions passed in are
    // counted, not just the five listed below.
    const auto load = std::ranges::count_if(missions, [&](const MissionRecord& mission) {
      return mission.lead_assistant_id == profile.assistant_id &&
             mission.status <= MissionStatus::running;
    });
    const auto model = filled(profile.model_id);
    // A profile without engine, model or work gives "- **Helper** (`id=a1`, Standard, idle)"; with
    // a model and two missions the middle reads "Standard / m1, busy:2". The model brings its own
    // slash, so none is left over when it is missing.
    roster +=
        fill_in("- **{}** (`id={}`, {}{}, {}){}\n", profile.display_name, profile.assistant_id,
                filled(profile.engine).value_or("Standard"), model ? " / " + *model : "",
                load ? "busy:" + std::to_string(load) : "idle", details_of(profile));
  }
  // Also reached when the Chief's own profile is the only one. The heading then still has a line
  // below it.
  if (roster.empty()) roster = "- No peer L1 assistants registered yet.\n";

  std::string text(kHead);
  text += "### Live Assistant Roster (Dynamic Profiles)\n" + roster + "\n### Live Queue Snapshot\n";
  // The numbers are the sizes of what was passed in, whatever the status of each record, so the
  // caller has to select the active missions and the pending approvals beforehand.
  text += fill_in(
      "- Active missions: {} | Pending approvals: {} | Active alerts: {} | Write slots: {}/{}\n",
      missions.size(), approvals.size(), alerts, pool.active_write_workers,
      pool.max_concurrent_write_workers);
  // Takes the first ones in the caller's order, without sorting, so the most important should come
  // first. The min keeps the index inside a shorter list.
  for (std::size_t at = 0; at < std::min(missions.size(), kMostMissions); ++at) {
    const MissionRecord& it = missions[at];
    text += fill_in("  - [{}] {} (`{}` -> `{}`)\n", to_word(it.status), it.title, it.id,
                    it.lead_assistant_id);
  }
  // The kind is shown instead of the status, as it tells the Chief what sort of decision the user
  // is facing.
  for (std::size_t at = 0; at < std::min(approvals.size(), kMostApprovals); ++at) {
    const ApprovalItem& it = approvals[at];
    text += fill_in("  - [approval:{}] {} (`{}`)\n", to_word(it.kind), it.title, it.id);
  }
  return text;
}

std::string build_l1_subagent_delegation_prompt(const std::optional<std::string>& assistant_id) {
  const auto id = filled(assistant_id);
  // With an id the model gets the exact parameter to copy; without one it is told which parameter
  // to fill in from what it knows of itself. Both forms bring their own backticks, which is why
  // the pattern has none around its placeholders.
  const std::string lead = id ? "`leadAssistantId=\"" + *id + "\"`"
                              : "your own `leadAssistantId` (assistant ID or display name)";
  // The same text three times, once for each place in kWorkers that names the lead.
  return fill_in(kWorkers, lead, lead, lead);
}

}  // namespace brask
