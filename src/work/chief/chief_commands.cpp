/*
 * Gives the commands of the Chief to a router, each a small function that reads its request, asks
 * the desk, the Chief or the store, and returns Json. Reading goes through store().read() with a
 * function of the ledger. Many commands that change something pass their news to desk.tell(),
 * which also gives back the answer, and some do so only if something has really changed. One
 * command that is handled elsewhere is wrapped, so that the Chief can take over a key that is set
 * there.
 */
#include "base/log/attempt.h"
#include "base/text/filled.h"
#include "work/chief/chief_desk.h"
#include "work/chief/chief_requests.h"
#include "work/chief/coordinator/alerts.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/timeline_ledger.h"
#include "work/chief/runs/assistants.h"
#include "work/commands.h"

namespace brask {

namespace {

// The last field isn't from the desk. It is added to each answer, whatever mission was asked for.
Json overview(const ChiefDesk& desk, const Call& call) {
  const auto request = call.read_or_default<OverviewRequest>();
  Json all = to_json(desk.overview(request.mission_id));
  all.set("supportsQueuedExecutionEdits", true);
  return all;
}

// The default depends on the form of the request: {} lists all, a request that is no object
// doesn't. If the field is there it has to be true, so null or "yes" count as false.
Json list_missions(const ChiefDesk& desk, const Call& call) {
  const Json* const wish = call.params().find("includeTerminal");
  const bool all = call.params().object() && (!wish || wish->boolean().value_or(false));
  return to_json(desk.chief.store().read(ledger::list_missions, all));
}

// Unlike with the missions, {} leaves "includeTerminal" false here. Only a plain true lists all.
Json list_workers(const ChiefDesk& desk, const Call& call) {
  const bool all = call.params()["includeTerminal"].boolean().value_or(false);
  return to_json(desk.chief.store().read(ledger::list_workers, all));
}

Json list_timeline(const ChiefDesk& desk, const Call& call) {
  constexpr std::uint32_t kUsual = 40, kMost = 200;
  const auto request = call.read_leniently<ListTimelineRequest>();
  // Nothing asked gives 40, 0 gives 1 and 500 gives 200.
  const std::uint64_t limit = std::clamp(request.limit.value_or(kUsual), 1U, kMost);
  return to_json(desk.chief.store().read(
      ledger::list_timeline, ledger::TimelineWish{.superseded = request.include_superseded},
      limit));
}

Json list_approvals(const ChiefDesk& desk, const Call& call) {
  return to_json(desk.chief.store().read(ledger::list_approvals,
                                         call.read_leniently<ListApprovalsRequest>().status));
}

Json update_queued_execution(const ChiefDesk& desk, const Call& call) {
  const auto request = call.read<UpdateQueuedExecutionRequest>();
  const bool updated = desk.chief.store().change(ledger::update_queued_execution, request);
  // A change that found nothing to update isn't told, but the caller still learns of it by
  // "updated": false.
  if (updated) desk.tell(Json{{"delegationId", request.delegation_id}});
  return {{"updated", updated}};
}

Json cancel_mission(const ChiefDesk& desk, const Call& call) {
  const auto request = call.read<CancelMissionRequest>();
  // "clearInterrupted" wins: with both given, the mission's id is ignored. The desk then gets no
  // id, which is allowed only in this case.
  const auto id = request.clear_interrupted ? std::nullopt : filled(request.mission_id);
  if (!id && !request.clear_interrupted) {
    throw Failure("Missing 'missionId' parameter (or set 'clearInterrupted': true)");
  }
  Json result = to_json(desk.cancel(id, request.reason));
  // Listeners get only the ids of what was cancelled, the caller gets the whole result.
  desk.tell(Json{{"cancelledMissionIds", result["cancelledMissionIds"]},
                 {"cancelledWorkerIds", result["cancelledWorkerIds"]}});
  return result;
}

Json resolve_approvals(const ChiefDesk& desk, const Call& call) {
  const auto request = call.read<ResolveApprovalsRequest>();
  // The result is told and answered in one go, as tell() returns what the caller shall have.
  return desk.tell(desk.resolve(request.approval_ids, request.decision, request.note));
}

Json reconcile_startup(const ChiefDesk& desk, const Call&) {
  const auto interrupted = desk.reconcile().interrupted;
  // Told even if no worker was interrupted.
  desk.tell(Json{{"reconciled", true}});
  return {{"interruptedWorkers", to_json(interrupted)}};
}

// One field carries two kinds of id. Those that begin with "dlg_" name a delegation, of which
// nothing but the id is passed on. For others the Chief gets the whole request.
Json resume(const ChiefDesk& desk, const Call& call) {
  const auto request = call.read<ResumeWorkerRequest>();
  return request.worker_id.starts_with("dlg_")
             ? desk.tell(desk.chief.resume_delegation(request.worker_id))
             : desk.tell(desk.chief.resume(request));
}

Json dismiss_alert(const ChiefDesk& desk, const Call& call) {
  const auto request = call.read<DismissAlertRequest>();
  ChiefStore& store = desk.chief.store();
  // Dismissing all comes first and needs no "alertId": one that is given is not looked at. The
  // kind and the snooze time are passed on, and the answer describes what was dismissed, beside
  // "updated".
  if (request.dismiss_all) {
    const auto dismissed = dismiss_active_alerts(store, request.kind, request.snooze_secs);
    Json result = dismissed.describe(store);
    result.set("updated", desk.tell(Json(!dismissed.ids.empty())));
    return result;
  }
  if (!filled(request.alert_id)) throw Failure("Missing 'alertId' parameter");
  // Written with its namespace to mean the function on the store, as the one around it has the
  // same name.
  const auto dismissed = brask::dismiss_alert(store, *request.alert_id, request.snooze_secs);
  // "updated" is true if at least one alert was dismissed. That value is told also when it is
  // false.
  return {{"updated", desk.tell(Json(!dismissed.ids.empty()))}};
}

Json search(const ChiefDesk& desk, const Call& call) {
  const auto request = call.read<ChiefMemorySearchRequest>();
  return to_json(desk.search(request, Hearers::as_chosen(), true));
}

Json distill_cooldown(const ChiefDesk& desk, const Call& call) {
  const auto result =
      desk.chief.memory().distill(call.read<DistillCooldownRequest>(), Hearers::as_chosen());
  // When there was nothing to do the caller is answered, but nobody else is told.
  return result.skipped_noop ? to_json(result) : desk.tell(result);
}

Json discard_draft(const ChiefDesk& desk, const Call& call) {
  // Only the id is read from the request, which has the same type as that for launching a draft. A
  // draft that wasn't discarded brings no event.
  const bool discarded = desk.chief.discard_draft(call.read<DraftRequest>().draft_id);
  if (discarded) desk.tell(Json{{"discardedDraft", true}});
  return {{"discarded", discarded}};
}

// The names are what callers send, so changing one breaks them. A new command needs only a line
// here, since the registration goes through the whole table.
constexpr struct {
  const char* name;
  // A plain function pointer, so the lambdas below can't capture anything. All they need has to
  // come from the desk and the call.
  Json (*answer)(const ChiefDesk& desk, const Call& call);
  // Commands that say nothing here get the default. Those that save name what they save, "chief"
  // or "embeddings", and cancelling is marked as urgent.
  Taking taking = {};
} kCommands[] = {
    {"brask_super_agent_overview", overview},
    {"brask_super_agent_get_chief_config",
     [](const ChiefDesk& desk, const Call&) {
       return to_json(desk.chief.store().read(ledger::read_chief_config));
     }},
    {"brask_super_agent_update_chief_config",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(desk.chief.update_config(call.read<ChiefConfigPatch>()));
     },
     saves("chief")},
    {"brask_super_agent_list_sessions",
     [](const ChiefDesk& desk, const Call& call) {
       return list_assistant_sessions(desk.sessions, call.read<ListAssistantSessionsRequest>());
     }},
    {"brask_super_agent_list_timeline", list_timeline},
    {"brask_super_agent_list_missions", list_missions},
    {"brask_super_agent_list_workers", list_workers},
    {"brask_super_agent_list_approvals", list_approvals},
    {"brask_super_agent_list_profiles",
     [](const ChiefDesk& desk, const Call&) {
       return to_json(desk.chief.store().read(ledger::list_assistant_profiles));
     }},
    {"brask_super_agent_dispatch_mission",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(desk.dispatch(call.read<DispatchMissionRequest>(), {}));
     }},
    {"brask_super_agent_update_queued_execution", update_queued_execution, saves("chief")},
    {"brask_super_agent_cancel_mission", cancel_mission, urgent()},
    {"brask_super_agent_reinforce_squad",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(desk.chief.reinforce(call.read<ReinforceSquadRequest>()));
     }},
    {"brask_super_agent_record_handoff",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(desk.runs.record_handoff(call.read<WorkerHandoff>()));
     }},
    {"brask_super_agent_resolve_approvals", resolve_approvals},
    {"brask_super_agent_reconcile_startup", reconcile_startup},
    {"brask_super_agent_resume_worker", resume},
    {"brask_super_agent_run_patrol",
     [](const ChiefDesk& desk, const Call&) {
       // Hands back only the alerts from what the patrol returns, and tells nothing itself.
       return Json{{"surfacedAlerts", to_json(desk.patrol().alerts)}};
     }},
    {"brask_super_agent_dismiss_alert", dismiss_alert},
    {"brask_super_agent_chief_search", search},
    {"brask_super_agent_distill_cooldown", distill_cooldown},
    {"brask_super_agent_update_profile",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(
           desk.chief.memory().update_profile(call.read<UpdateAssistantProfileRequest>()));
     },
     saves("chief")},
    {"brask_super_agent_upsert_workflow_draft",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(desk.chief.upsert_draft(call.read<UpsertWorkflowDraftRequest>()));
     },
     saves("chief")},
    {"brask_super_agent_discard_workflow_draft", discard_draft, saves("chief")},
    {"brask_super_agent_launch_workflow_draft",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(desk.launch(call.read<DraftRequest>().draft_id));
     }},
    {"brask_super_agent_vector_config_get",
     [](const ChiefDesk& desk, const Call&) {
       return to_json(desk.chief.memory().vectors.view());
     }},
    {"brask_super_agent_vector_config_set",
     [](const ChiefDesk& desk, const Call& call) {
       return desk.tell(desk.chief.memory().vectors.change(call.read<VectorModelConfigWrite>()));
     },
     saves("embeddings")}};

// What the user sets for the memories may be what the Chief lacks.
Json set_embeddings(const ChiefDesk& desk, Call& call, const Handler& set) {
  // The setting itself comes first. If it throws, the Chief takes over nothing, and the caller
  // gets that error.
  Json answer = set(call);
  // The fields may stand in "config" or directly in the request: {"config": {"apiKey": "k"}} and
  // {"apiKey": "k"} both give "k".
  const Json* const inner = call.params().find("config");
  const auto key = trimmed_text((inner ? *inner : call.params())["apiKey"]);
  // By now the setting is made and its answer is ready, so a Failure from here on must not reach
  // the caller in its place.
  attempt<Failure>("chief", "Can't take over the key of the memories", [&] {
    // Without a key nothing is asked of the Chief, and if following it brings no news, nothing is
    // told.
    if (const auto news = key ? desk.chief.memory().vectors.follow_memories(*key) : std::nullopt) {
      desk.tell(*news);
    }
  });
  return answer;
}

}  // namespace

// The handlers keep a reference to the desk, so it has to live as long as the router may call
// them. The function pointers are copied out of the table.
void add_chief_commands(Router& router, const ChiefDesk& desk) {
  for (const auto& it : kCommands) {
    router.add(it.name, it.taking,
               [&desk, answer = it.answer](Call& call) { return answer(desk, call); });
  }
  // `set` is the handler that the command had before. It is passed along so that the wrapper can
  // run it first and return its answer unchanged.
  router.wrap("memory_cloud_embedding_set_config",
              [&desk](Call& call, const Handler& set) { return set_embeddings(desk, call, set); });
}

}  // namespace brask
