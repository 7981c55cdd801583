// What agents can ask of the Chief, and tell him.
#include <algorithm>
#include <map>

#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/utf8.h"
#include "chat/live/delivery_target.h"
#include "orchestration/tool_families.h"
#include "orchestration/workspace_scope.h"
#include "work/chief/chief_requests.h"
#include "work/chief/coordinator/alerts.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/local_missions.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/worker_ledger.h"
#include "work/chief/records/chief_failure.h"
#include "work/chief/records/tier_rules.h"
#include "work/chief/runs/assistants.h"

namespace brask {

namespace {

// The Chief's conversation, which is to hear of the result.
std::optional<ChiefDeliveryTarget> delivery_for(const ChiefDesk& desk, const ToolCaller& caller) {
  // A missing session, an unknown one and one without a workspace all give nothing instead of an
  // error, so dispatch and propose_workflow go on without an address for the result.
  if (!caller.session) return std::nullopt;
  try {
    const auto session = desk.sessions.find_metadata(*caller.session);
    if (!session || !session->workspace_id) return std::nullopt;
    // Called for its exception alone. A Failure from it, or from the search above, ends in the
    // catch below and means that there is no address; exceptions of other kinds pass through.
    require_delivery_target(desk.sessions, *caller.session, *session->workspace_id);
    return ChiefDeliveryTarget{*caller.session, *session->workspace_id};
  } catch (const Failure&) {
    return std::nullopt;  // it is somebody else's
  }
}

// The run that the caller works on, when he is one of the Chief's workers.
std::optional<std::string> run_of(const ToolCaller& caller) {
  constexpr std::string_view kWorker = "brask-worker-";
  // A worker's session is named by this prefix and the id of its run: "brask-worker-7f" gives
  // "7f". Dispatch, reinforce and hand_off take a result from here as the sign that a worker is
  // calling, so the prefix must match the one that sessions of workers are given.
  if (!caller.session || !caller.session->starts_with(kWorker)) return std::nullopt;
  return caller.session->substr(kWorker.size());
}

// Leaves out alerts and threads with the words of such an order: they also have its id, or that of
// a worker.
void leave_out_local(ChiefStore& store, auto&... lists) {
  // With nothing in any list there is nothing to leave out, which saves reading the missions and
  // their workers.
  if ((lists.empty() && ...)) return;
  std::vector<std::string> ids;
  // The flag includes missions that are over, since an alert or a thread can still speak of one.
  for (const MissionRecord& mission : store.read(ledger::list_missions, true)) {
    if (!is_for_here(store, mission.id)) continue;
    ids.push_back(mission.id);
    for (const auto& run : store.read(ledger::list_workers_for_mission, mission.id)) {
      ids.push_back(run.id);
    }
  }
  // Looks through the whole record as written, so an id counts wherever it stands, be it a member
  // of its own or part of a sentence. An id that happens to be part of a longer word matches too,
  // which leaves out rather too much than too little.
  const auto is_local = [&](const auto& it) {
    const std::string text = write_record(it);
    return std::ranges::any_of(ids, [&](const auto& id) { return text.find(id) != text.npos; });
  };
  (std::erase_if(lists, is_local), ...);
}

Json inspect(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  ChiefStore& store = desk.chief.store();
  const bool all = arguments["include_terminal"].boolean().value_or(false);
  auto missions = store.read(ledger::list_missions, all);
  // Whoever isn't bound to hearers on this machine doesn't get to see missions that are meant for
  // here. The configuration and the profiles below are the same for all callers.
  if (!caller.hearers().are_here_only()) {
    std::erase_if(missions, [&](const MissionRecord& it) { return is_for_here(store, it.id); });
  }
  return {{"chief", to_json(store.read(ledger::read_chief_config))},
          {"assistants", to_json(store.read(ledger::list_assistant_profiles))},
          {"missions", to_json(missions)}};
}

Json overview(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  const bool sees_local = caller.hearers().are_here_only();
  // The desk is told as well whether local things may be shown. What it gives is still sifted
  // below for callers who may not see them.
  ChiefOverview all = desk.overview(
      read_arguments<OverviewRequest>(arguments, "overview").mission_id, {.local = sees_local});
  if (sees_local) return to_json(all);
  std::map<std::string, bool> is_local;  // by mission, many of which have several records
  const auto leave_out = [&](auto& records, auto mission) {
    std::erase_if(records, [&](const auto& it) {
      // try_emplace puts in false for a mission not met before, and `is_new` tells that the store
      // has yet to be asked. Later records of that mission use the remembered answer: one mission
      // with five workers costs one question, not six.
      const auto [known, is_new] = is_local.try_emplace(std::invoke(mission, it));
      if (is_new) known->second = is_for_here(desk.chief.store(), known->first);
      return known->second;
    });
  };
  // The pointer to a member says where each kind of record has its mission, so one function serves
  // all four lists. They share `is_local`, so what was learned from the missions holds for the
  // workers, too.
  leave_out(all.missions, &MissionRecord::id);
  leave_out(all.workers, &WorkerRunRecord::mission_id);
  leave_out(all.delegations, &DelegationRecord::mission_id);
  leave_out(all.pending_approvals, &ApprovalItem::mission_id);
  // Alerts and threads are sifted by their words instead of by a mission id, which is why they
  // take another way.
  leave_out_local(desk.chief.store(), all.active_alerts, all.active_threads);
  // A draft isn't looked up as a mission but judged by its steps. One step with a wish for hearers
  // on this machine hides the whole draft, since its other steps could give away what it is about.
  std::erase_if(all.workflow_drafts, [](const WorkflowDraftRecord& draft) {
    return std::ranges::any_of(draft.steps, [](const WorkflowDraftStep& step) {
      return step.wish.hearers().are_here_only();
    });
  });
  return to_json(all);
}

Json dispatch(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  auto request = read_arguments<DispatchMissionRequest>(arguments, "dispatch");
  // Set after the arguments were read, so what they may say on these two points gives way to what
  // is known of the caller.
  request.part_of = desk.runs.work_in(caller.session);
  request.wish.local_model = caller.model;
  // Whoever works on such a mission gives it to nobody else.
  if (run_of(caller)) request.caller_tier = AgentTier::worker;
  // Comes after the line that makes a worker's tier `worker`, so a worker who passes "chief" falls
  // under this rule as well. A caller of another tier who names neither a path nor a project, or
  // only empty ones, gets his own root. For the Chief the place stays open.
  if (request.caller_tier != AgentTier::chief && !filled(request.workspace_path) &&
      !filled(request.project_workspace_id)) {
    request.workspace_path = to_utf8(caller.root.native());
  }
  return desk.tell(desk.dispatch(std::move(request), delivery_for(desk, caller)));
}

Json reinforce(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  auto request = read_arguments<ReinforceSquadRequest>(arguments, "reinforce");
  request.local_model = caller.model;
  // Nothing is returned here, so the check can only matter by throwing. It puts a worker's wish
  // for reinforcement under the same rule as delegation from one worker to another.
  if (run_of(caller)) validate_delegation_edge(AgentTier::worker, AgentTier::worker);
  return desk.tell(desk.chief.reinforce(request));
}

// A handoff ends the run, so agents of other projects have no say in it. Assistants lead any.
bool may_hand_off(const ChiefDesk& desk, const ToolCaller& caller, const std::string& worker) {
  ChiefStore& store = desk.chief.store();
  const auto run = store.read(ledger::find_worker, worker);
  // Goes from the run to its mission and on to the mission's workspace. If a link is missing or
  // the path is empty, `place` is empty and there is no project to compare with, so the next test
  // says yes.
  const auto mission = run ? store.read(ledger::find_mission, run->mission_id) : std::nullopt;
  const auto place = mission ? filled(mission->workspace_path) : std::nullopt;
  if (!place) return true;
  const WorkspaceStore& workspaces = desk.sessions.workspaces();
  const WorkspaceScope scope = workspace_scope(workspaces, caller);
  // An assistant is let through without a look at the place. Others need to be allowed to work in
  // the workspace of the mission.
  return scope.is_assistant || may_work_in(workspaces, scope, *place, false);
}

Json hand_off(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  auto handoff = read_arguments<WorkerHandoff>(arguments, "handoff");
  const auto own = run_of(caller);
  // Without a run of his own the caller's id is replaced by the one in the handoff, which equals
  // itself, so this only stops workers. The worker of run "a" is refused when it hands off "b".
  if (own.value_or(handoff.worker_id) != handoff.worker_id) {
    throw ChiefFailure(ChiefFault::forbidden, "A worker can hand off its own run only");
  }
  // A worker has been shown above to speak of its own run, so only other callers need the look at
  // the workspace.
  if (!own && !may_hand_off(desk, caller, handoff.worker_id)) {
    throw ChiefFailure(ChiefFault::forbidden,
                       fill_in("Worker {} belongs to another workspace", handoff.worker_id));
  }
  return desk.tell(desk.runs.record_handoff(std::move(handoff)));
}

Json propose_workflow(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  auto request = read_arguments<UpsertWorkflowDraftRequest>(arguments, "workflow draft");
  // Overwrites whatever the arguments name as the source.
  request.source = "chief";
  // Every step has a wish of its own, so the caller's model has to be put into each of them.
  for (WorkflowDraftStep& step : request.steps) step.wish.local_model = caller.model;
  return desk.tell(desk.chief.upsert_draft(request, delivery_for(desk, caller)));
}

Json distill(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  // The hearers go along, so that the memory knows for whom the caller's words are meant.
  const auto result = desk.chief.memory().distill(
      read_arguments<DistillCooldownRequest>(arguments, "distill"), caller.hearers());
  // A distillation that was skipped is handed back as it is. Only one that did something goes
  // through `tell`.
  return result.skipped_noop ? to_json(result) : desk.tell(result);
}

Json search(const ChiefDesk& desk, const ToolCaller& caller, const Json& arguments) {
  const auto request = read_arguments<ChiefMemorySearchRequest>(arguments, "search");
  // The last argument is the same test by which `overview` decides whether local things may be
  // seen.
  return to_json(desk.search(request, caller.hearers(), caller.hearers().are_here_only()));
}

Json patrol(const ChiefDesk& desk, const ToolCaller& caller, const Json&) {
  auto outcome = desk.patrol();
  // Only the alerts that are listed get sifted. "activeAlertCount" below counts all active ones in
  // the store, so it can be larger than what the caller gets to read.
  if (!caller.hearers().are_here_only()) leave_out_local(desk.chief.store(), outcome.alerts);
  // Read after the patrol has run, so that the count goes with its outcome.
  const auto active =
      desk.chief.store().read(ledger::list_alerts, std::optional(ProactiveAlertStatus::active));
  return {{"surfacedAlerts", to_json(outcome.alerts)},
          {"autoResolvedCount", outcome.auto_resolved},
          {"activeAlertCount", active.size()}};
}

Json dismiss(const ChiefDesk& desk, const ToolCaller&, const Json& arguments) {
  constexpr std::int64_t kShortest = 60;
  const auto request = read_arguments<DismissAlertRequest>(arguments, "dismiss alert");
  ChiefStore& store = desk.chief.store();
  // There are two ways to call this, and they exclude each other: one alert by its id, or
  // dismissAll, which alone may have a kind. So a kind without dismissAll is refused, be it next
  // to an id or on its own.
  if (request.alert_id) {
    if (is_blank(*request.alert_id)) refuse_arguments("alertId must not be empty");
    if (request.dismiss_all)
      refuse_arguments("Provide either alertId or dismissAll=true, not both");
    if (request.kind) refuse_arguments("kind filter can only be used with dismissAll=true");
  } else if (!request.dismiss_all) {
    refuse_arguments("Either alertId or dismissAll=true is required");
  }
  // A missing time counts as the shortest here and passes, yet it is handed on as missing. 59 is
  // refused and 60 passes, as the schema says.
  if (request.snooze_secs.value_or(kShortest) < kShortest) {
    refuse_arguments("snoozeSecs must be at least 60 seconds");
  }
  DismissedAlerts dismissed;
  if (request.dismiss_all) {
    dismissed = dismiss_active_alerts(store, request.kind, request.snooze_secs);
  } else {
    const std::string id(trim(*request.alert_id));
    // Looked up first, so that an unknown id becomes a failure of kind not_found, which run_with
    // turns into the matching code. The id is trimmed before, so " a1 " finds "a1".
    if (!store.read(ledger::find_alert, id))
      throw ChiefFailure(ChiefFault::not_found, "Alert not found: " + id);
    dismissed = dismiss_alert(store, id, request.snooze_secs);
  }
  // dismissAll may find nothing to dismiss. Then nothing has changed and the result goes back
  // without `tell`. A thread that was resolved counts as a change as well.
  const bool is_news = !dismissed.ids.empty() || dismissed.resolved_threads > 0;
  Json result = dismissed.describe(store);
  return is_news ? desk.tell(std::move(result)) : result;
}

Json cancel(const ChiefDesk& desk, const ToolCaller&, const Json& arguments) {
  const auto request = read_arguments<CancelMissionRequest>(arguments, "cancel mission");
  ChiefStore& store = desk.chief.store();
  // Both are needed: `request.mission_id` says whether the member was given, `id` whether there is
  // anything in it. That way an empty id is refused instead of being taken for a missing one, and
  // desk.cancel gets no id only together with clearInterrupted.
  const auto id = filled(request.mission_id);
  if (request.mission_id) {
    if (!id) refuse_arguments("missionId must not be empty");
    if (request.clear_interrupted) {
      refuse_arguments("Provide either missionId or clearInterrupted=true, not both");
    }
  } else if (!request.clear_interrupted) {
    refuse_arguments("Either missionId or clearInterrupted=true is required");
  }
  // What waits for the user's approval is his to reject.
  Json result = to_json(desk.cancel(id, filled(request.reason), [](MissionStatus it) {
    return is_open(it) && it != MissionStatus::needs_approval;
  }));
  // Read after the cancelling, so both numbers say what is left. The interrupted missions are
  // counted within this list, so they are part of the first number, too: three open ones of which
  // one is interrupted give 3 and 1.
  const auto open = store.read(ledger::list_missions, false);
  result.set("remainingActiveMissions", open.size());
  result.set("remainingInterruptedMissions",
             std::ranges::count(open, MissionStatus::interrupted, &MissionRecord::status));
  // When nothing was cancelled there is nothing to announce, just as in `dismiss`.
  return result["cancelledCount"] == 0 ? result : desk.tell(std::move(result));
}

std::vector<PermissionIntent> dismiss_intents(const ToolCaller&, const Json& arguments) {
  // The name has to be the one under which the tool stands in chief_family. It is written out in
  // both places, and so it is for cancelling and dispatching.
  auto intents = usual_intents("super_agent_dismiss_alert", arguments);
  // Works on the bare arguments and doesn't refuse any. An id is named as it is; without one the
  // text is "all", or "all of stalled_worker" with that kind. `dismiss` does the refusing when the
  // call is run.
  const auto alert = arguments["alertId"].text(), kind = arguments["kind"].text();
  intents.push_back(
      CustomIntent{"dismiss_alerts", alert ? std::string(*alert)
                                           : "all" + (kind ? " of " + std::string(*kind) : "")});
  return intents;
}

std::vector<PermissionIntent> cancel_intents(const ToolCaller&, const Json& arguments) {
  auto intents = usual_intents("super_agent_cancel_mission", arguments);
  // Only a real true counts, not a missing member or a text. Cancelling a single mission has no
  // more than the usual intents.
  if (arguments["clearInterrupted"] == Json(true)) {
    intents.push_back(CustomIntent{"cancel_missions", "all that were interrupted"});
  }
  return intents;
}

// The agent of another program has a service of its own, which reads what he is told.
std::vector<PermissionIntent> dispatch_intents(const ChiefDesk& desk, const Json& arguments) {
  auto intents = usual_intents("super_agent_dispatch", arguments);
  const WorkspaceStore& workspaces = desk.sessions.workspaces();
  // The argument may be a name as well as an id. It is resolved first, because the loop below
  // compares ids only.
  const std::string lead =
      resolve_assistant(workspaces, trimmed_text(arguments["leadAssistantId"]).value_or(""), true);
  // Kept in a variable, so that the snapshot lives as long as the loop that goes through what was
  // read from it.
  const auto catalog = workspaces.catalog_snapshot();
  for (const KnownAssistant& it : known_assistants(*catalog)) {
    // The extra intent names the engine, not the assistant, and is added only for an engine that
    // begins with "acp:". When no known assistant has the id, the usual intents are all there is.
    if (it.id == lead && it.engine.starts_with("acp:")) {
      intents.push_back(CustomIntent{"have_agent", it.engine});
    }
  }
  return intents;
}

std::int64_t code_of(ChiefFault fault) {
  // There is no default, so the compiler can point to a fault that was added without a code. What
  // matches no case is reported as an internal error.
  switch (fault) {
    case ChiefFault::not_found:
      return ToolCode::kNotFound;
    case ChiefFault::forbidden:
      return ToolCode::kForbidden;
    case ChiefFault::invalid:
      return JsonRpcError::kInvalidParams;
  }
  return JsonRpcError::kInternal;
}

using ChiefTool = Json (*)(const ChiefDesk&, const ToolCaller&, const Json&);

// Makes a handler of a plain function and turns a ChiefFailure into the error that the caller of a
// tool gets, with its message kept. Other exceptions pass as they are, among them those for
// refused arguments. The handler holds only a reference to the desk, so the desk must outlive the
// family.
auto run_with(const ChiefDesk& desk, ChiefTool run) {
  return [&desk, run](const ToolCaller& caller, const Json& arguments) {
    try {
      return run(desk, caller, arguments);
    } catch (const ChiefFailure& failure) {
      throw JsonRpcError(code_of(failure.fault), failure.what());
    }
  };
}

}  // namespace

// A single tool that only reads, apart from the larger family. Its member is spelled
// "include_terminal", unlike the names in the other schemas, and `inspect` looks for just that
// spelling, so both have to change together.
ToolFamily chief_glance_family(const ChiefDesk& desk) {
  return {{"SuperAgentOverview",
           "Inspect global Brask Super-Agent state: Chief configuration, L1 assistant "
           "capability profiles, and active missions.",
           {{"type", "object"},
            {"properties",
             {{"include_terminal",
               {{"type", "boolean"},
                {"description", "Include completed/cancelled missions (default false)."}}}}},
            {"additionalProperties", false}},
           run_with(desk, inspect)}};
}

ToolFamily chief_family(const ChiefDesk& desk) {
  using namespace schema;
  // Takes a plain function pointer, so a lambda can be given only if it captures nothing, as the
  // one for listing sessions does. The desk reaches it as an argument.
  const auto call = [&desk](ChiefTool run) { return run_with(desk, run); };
  // Used by the steps of a workflow and by a dispatch, so that both accept the same three words.
  const Json policy = one_of({"auto", "reuse", "new"});
  // What one step of a proposed workflow may say. Just three members are required; a step needs
  // its id so that "dependsOnStepIds" of others can name it.
  const Json step = members({{"id", kFilledText},
                             {"title", kFilledText},
                             {"summary", kText},
                             {"leadAssistantId", kFilledText},
                             {"dependsOnStepIds", kTexts},
                             {"doneMeans", kText},
                             {"readonly", kYesOrNo},
                             {"workspacePath", kText},
                             {"modelId", kText},
                             {"reasoningEffort", kText},
                             {"serviceTier", kText},
                             {"fastMode", kYesOrNo},
                             {"presetId", kText},
                             {"targetSessionId", kText},
                             {"sessionPolicy", policy}},
                            {"id", "title", "leadAssistantId"});

  // The entries are filled by position: name, description, schema and handler, then functions that
  // may be left out. Intents stand second among those, and the test at the very end third, so a
  // nullptr has to hold the place of each one skipped before them.
  return {
      {"super_agent_overview",
       "Inspect the global Super-Agent state: Chief config, L1 assistant capability "
       "profiles, all open runs, recent terminal runs, pending approvals and alerts. Pass "
       "missionId for unabridged run records of one mission.",
       members({{"missionId", kFilledText}}), call(overview)},
      {"super_agent_list_sessions",
       "List an L1 assistant's existing historical chat sessions (newest first, optionally "
       "filtered by keyword query) so Chief can inspect prior work and pass targetSessionId "
       "to super_agent_dispatch / super_agent_propose_workflow to continue directly inside "
       "an existing window instead of opening a cold new window.",
       members({{"assistantId", kFilledText},
                {"query", kText},
                {"limit", kCount},
                {"includeArchived", kYesOrNo}},
               {"assistantId"}),
       call([](const ChiefDesk& desk, const ToolCaller&, const Json& arguments) {
         return list_assistant_sessions(desk.sessions, read_arguments<ListAssistantSessionsRequest>(
                                                           arguments, "list sessions"));
       })},
      {"super_agent_dispatch",
       "Dispatch a Solo or Squad mission, or delegate a task to another Brask assistant. Pass "
       "callerTier='chief' to open or continue a real receiving turn in the target assistant "
       "(visible in its sidebar & active worker bar; works with or without a registered project "
       "workspace, and optional workspacePath passes target directory context). To avoid opening "
       "a cold new window when the assistant already has a relevant history thread, call "
       "super_agent_list_sessions first and pass targetSessionId (or sessionPolicy='auto' to "
       "auto-match, 'reuse' to require reuse, 'new' to force a new window). Pass "
       "dependsOnMissionIds (and optional workflowId) to chain cross-assistant missions: "
       "downstream missions stay queued/planned and auto-launch once every upstream mission "
       "completes (or auto-cancel if an upstream mission fails or is cancelled). leadAssistantId "
       "may be an assistant workspace ID, assistantId, or display name (e.g. 'Researcher', "
       "'Coder'). Optional modelId overrides the target assistant's model (e.g. 'gpt-6.2-astra-2' "
       "or 'provider-a/glm-5.3-flash'). Optional reasoningEffort sets thinking intensity (e.g. "
       "'none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'auto'). Optional serviceTier "
       "sets provider speed/service tier (e.g. 'priority', 'ultra_fast', 'fast', 'flex', "
       "'default', 'auto') and fastMode (boolean) toggles ACP fast-mode / kernel priority tier. "
       "Optional presetId selects a Brask kernel harness preset (one of the six full-scenario "
       "core modes: 'standard', 'plan', 'research', 'review', 'autopilot', 'corvale'; retired "
       "modes like 'code'/'verify' map to 'standard'/'autopilot'). Only L0 worktree write workers "
       "(callerTier='assistant' with coder/frontend/verifier) require a Git repository "
       "workspacePath.",
       members({{"callerTier", one_of({"chief", "assistant"})},
                {"leadAssistantId", kFilledText},
                {"title", kFilledText},
                {"summary", kText},
                {"kind", one_of({"solo", "squad"})},
                {"workflowId", kText},
                {"dependsOnMissionIds", kTexts},
                {"itemId", kText},
                {"workspacePath", kText},
                {"projectWorkspaceId", kText},
                {"templateIds", kTexts},
                {"allowedPaths", kTexts},
                {"forbiddenPaths", kTexts},
                {"doneMeans", kText},
                {"modelId", kText},
                {"reasoningEffort", kText},
                {"serviceTier", kText},
                {"fastMode", kYesOrNo},
                {"presetId", kText},
                {"targetSessionId", kText},
                {"sessionPolicy", policy}},
               {"leadAssistantId", "title"}),
       call(dispatch), nullptr,
       [&desk](const ToolCaller&, const Json& arguments) {
         // Needs the desk to find out who leads the mission, so it is wrapped in a lambda. The
         // intents for dismissing and cancelling come from the arguments alone and are given as
         // plain functions.
         return dispatch_intents(desk, arguments);
       }},
      {"super_agent_reinforce",
       "Dynamically pull an extra stateless L0 subagent template into an active squad mission.",
       members({{"missionId", kFilledText},
                {"templateId", kFilledText},
                {"title", kText},
                {"doneMeans", kText}},
               {"missionId", "templateId"}),
       call(reinforce)},
      {"super_agent_handoff",
       "Record a completed or failed L0 worker handoff: compresses findings into L1 "
       "isolated memory, rolls up Track 1 timeline + profile stats, queues unified L2 "
       "approval, and unlocks DAG dependents.",
       members({{"workerId", kFilledText},
                {"summary", kFilledText},
                {"outcome", one_of({"succeeded", "failed", "rejected"})},
                {"filesChanged", kTexts},
                {"diffStats", kText},
                {"pitfalls", kTexts},
                {"suggestCrossAssistant", kText}},
               {"workerId", "summary"}),
       call(hand_off)},
      {"super_agent_chief_search",
       "Search the L2 Chief's global timeline and active decisions (uses FTS5 when vector "
       "switch is OFF, or Hybrid RRF when vector switch is ON).",
       members({{"query", kFilledText}, {"includeSuperseded", kYesOrNo}, {"limit", kCount}},
               {"query"}),
       call(search)},
      {"super_agent_distill_cooldown",
       "Run Track 2 1v1 session cooldown distillation from an L1 assistant into L2 Chief "
       "timeline. Empty signals record a NO-OP watermark without adding noise; supports "
       "superseding stale decisions.",
       members({{"assistantId", kFilledText},
                {"sessionId", kFilledText},
                {"watermarkSeq", {{"type", "integer"}, {"minimum", 0}}},
                {"signals", {{"type", "array"}, {"items", {{"type", "object"}}}}}},
               {"assistantId", "sessionId", "watermarkSeq"}),
       call(distill)},
      {"super_agent_patrol",
       "Run L2 Chief's side-effect-free proactive patrol for cross-assistant write overlap, "
       "stalled workers, and bundled approvals, while auto-closing settled stale alerts.",
       members(), call(patrol)},
      {"super_agent_dismiss_alert",
       "Dismiss or snooze one active proactive Chief alert by alertId, or batch-clear active "
       "alerts with dismissAll=true (optionally filtered by kind). If a dismissed conflict alert "
       "no longer has active concurrency, its conflict thread is resolved automatically.",
       members({{"alertId", kFilledText},
                {"dismissAll", kYesOrNo},
                {"kind",
                 one_of({"cross_assistant_conflict", "stalled_worker", "batch_ready_for_approval",
                         "interrupted_recovery", "cross_domain_suggestion"})},
                {"snoozeSecs", {{"type", "integer"}, {"minimum", 60}}}}),
       call(dismiss), nullptr, dismiss_intents},
      {"super_agent_cancel_mission",
       "Cancel and archive a planned, running, or interrupted Super-Agent mission by missionId "
       "(cascading queued downstream dependents and stopping live runtimes), or batch-clear all "
       "interrupted historical missions with clearInterrupted=true without disturbing unrelated "
       "running tasks.",
       members({{"missionId", kFilledText}, {"reason", kText}, {"clearInterrupted", kYesOrNo}}),
       call(cancel), nullptr, cancel_intents},
      {"super_agent_propose_workflow",
       "Push an editable multi-step workflow blueprint draft onto the Super Agent Mission "
       "Canvas for the user to inspect, adjust (reassign assistants, edit "
       "prompts/dependencies), and launch. Use when the user asks to plan before running or "
       "when a complex fork/join/relay plan benefits from visual review first.",
       members({{"id", kText},
                {"title", kFilledText},
                {"summary", kText},
                {"workspacePath", kText},
                {"projectWorkspaceId", kText},
                {"steps", {{"type", "array"}, {"minItems", 1}, {"items", step}}}},
               {"title", "steps"}),
       call(propose_workflow), nullptr, nullptr,
       // Nothing begins before the user has looked at it.
       [](const ToolCaller&, const Json&) { return true; }}};
}

}  // namespace brask
