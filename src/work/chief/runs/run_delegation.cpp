// A mission that an assistant works on alone, in a session of his.
#include "agent/modes/agent_modes.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/runs/chief_runs.h"
#include "work/chief/runs/delegation_session.h"
#include "work/workers/terminal_provider_error.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

bool ChiefRuns::delegation_goes_on(const DelegationRecord& delegation) {
  const auto now = store_.read(ledger::find_delegation, delegation.delegation_id);
  const auto mission = store_.read(ledger::find_mission, delegation.mission_id);
  return now && (is_live(now->status) || now->status == DelegationStatus::queued) &&
         !(mission && is_closed(mission->status));
}

void ChiefRuns::run_delegation(const ledger::ClaimedDelegation& claimed, Live& live) {
  const auto& [delegation, workspace_path, mandate] = claimed;
  const std::string& id = delegation.delegation_id;
  const auto tell_status = [&](std::string_view status) {
    tell(id);
    events_.emit(kChiefUpdated,
                 {{"delegationId", id}, {"missionId", delegation.mission_id}, {"status", status}});
  };
  const auto settle = [&](DelegationStatus status, const std::string& report) {
    const CancelShield shield;
    chief_.transition(id, status, report);
    tell_status(to_word(status));
  };
  if (!delegation_goes_on(delegation)) return;

  const auto assistant =
      sessions_.workspaces().find_assistant_workspace(delegation.target_assistant_id);
  if (!assistant) {
    return settle(DelegationStatus::failed,
                  "Unknown assistant workspace: " + delegation.target_assistant_id);
  }
  // The session lies with its assistant, wherever it works.
  const SessionScope home{.workspace_id = assistant->id,
                          .workspace_path = filled(assistant->root_path)};
  const auto project = filled(workspace_path) ? filled(workspace_path) : home.workspace_path;

  const ExecutionWish wish = mandate.wish.normalized();
  DelegationSession session;
  ConversationPrompt prompt;
  try {
    session = choose_delegation_session(sessions_, home, delegation, mandate);
    std::optional<std::string> agent;  // of another program
    if (session.known) {
      if (session.known->agent_type.starts_with("acp:")) agent = session.known->agent_type;
    } else if (assistant->external_agent()) {
      agent = "acp:" + *assistant->external_agent();
    } else if (delegation.engine.value_or("").starts_with("acp:")) {
      agent = delegation.engine;
    }
    const std::optional<std::string> mode =
        mandate.readonly ? std::optional<std::string>("research")
        : wish.preset_id ? std::optional(mode_id(*wish.preset_id))
        : session.known  ? std::nullopt
                         : std::optional(mode_id(""));
    prompt = {.turn_id = live.turn_id,
              .input = {mandate.execution_prompt()},
              .shown_text = mandate.goal,
              .scope = home,
              .agent_type = agent ? agent : mode,
              .model = wish.model_id,
              .reasoning_preset = wish.reasoning_effort,
              .service_tier = wish.service_tier,
              .fast_mode = wish.fast_mode,
              .permission = mandate.readonly ? DaemonPermissionMode::read_only
                                             : DaemonPermissionMode::full_access};
    if (!session.known && !agent) {
      JsonObject custom;
      if (wish.reasoning_effort) custom.set("reasoningPreset", *wish.reasoning_effort);
      if (wish.service_tier) custom.set("serviceTier", *wish.service_tier);
      SessionMetadata record{.session_id = session.id,
                             .session_name = delegation.title,
                             .agent_type = mode.value_or("Standard"),
                             .model_name = wish.model_id.value_or(""),
                             .project_workspace_id = filled(delegation.project_workspace_id),
                             .project_workspace_path = project};
      if (!custom.empty()) record.custom_metadata = std::move(custom);
      sessions_.create_session(home, std::move(record), events_);
    }
  } catch (const Failure& failure) {
    return settle(DelegationStatus::failed, failure.what());
  }
  if (!delegation_goes_on(delegation)) return;
  // The work itself may be elsewhere.
  if (project && project != home.workspace_path) {
    prompt.input.text += "\nProject directory: " + *project;
  }

  if (mandate.resumed_from) {
    prompt.input.text +=
        tell_interruption(project.value_or(""), "HEAD", jobs_.tell_news(session.id));
  }
  store_.change(
      ledger::bind_delegation, id,
      ledger::DelegationBinding{
          .target_workspace_id = assistant->id,
          .project_workspace_id = delegation.project_workspace_id,
          .session_id = session.id,
          .turn_id = live.turn_id,
          .engine = prompt.agent_type ? *prompt.agent_type : mode_id(session.known->agent_type),
          .reused_session = session.known.has_value()});
  if (!chief_.transition(id, DelegationStatus::running, std::nullopt)) return;
  tell(id);
  events_.emit(
      kChiefUpdated,
      {{"delegationId", id}, {"missionId", delegation.mission_id}, {"sessionId", session.id}});

  DelegationProgress progress;
  ErrandWatcher watcher = watcher_for(live, prompt, progress);
  watcher.went_on = [&] {
    const auto receipt =
        store_.change(ledger::record_delegation_activity, id, session.id, live.turn_id, progress);
    if (!receipt) return;
    events_.emit(kChiefUpdated, {{"kind", "delegation_progress"},
                                 {"updatedAt", receipt->updated_at},
                                 {"clearedStall", receipt->cleared_stall},
                                 {"missionId", delegation.mission_id},
                                 {"delegationId", id},
                                 {"sessionId", session.id},
                                 {"turnId", live.turn_id},
                                 {"progress", to_json(progress)}});
  };
  watcher.may_go_on = [&] { return delegation_goes_on(delegation); };
  watcher.waits = [&](const TurnResult& last, const std::vector<std::string>& jobs) {
    if (jobs.empty() || last.end != TurnResult::End::completed) return;
    if (!chief_.wait_for_jobs(id, last.text, jobs)) return;
    tell(id);
    events_.emit(kChiefUpdated, {{"delegationId", id},
                                 {"missionId", delegation.mission_id},
                                 {"status", "waiting"},
                                 {"waitingJobIds", JsonArray(jobs.begin(), jobs.end())}});
  };
  watcher.goes_on = [&] {
    chief_.go_on(id);
    tell_status("running");
  };
  watcher.held_up = [&](const std::string& what) {
    chief_.transition(id, what.empty() ? DelegationStatus::running : DelegationStatus::waiting,
                      what);
    tell_status(what.empty() ? "running" : "waiting");
  };
  const std::string engine = prompt.agent_type.value_or("");
  WatchedResult result;
  try {
    result = run_watched(errands_, events_, session.id, std::move(prompt), watcher);
  } catch (const std::exception& failure) {
    result = {{TurnResult::End::failed, failure.what()}};
  }
  throw_if_cancelled();
  if (!delegation_goes_on(delegation)) return;
  if (result.may_pass) return settle(DelegationStatus::interrupted, result.text);
  if (result.end == TurnResult::End::cancelled) {
    return settle(DelegationStatus::cancelled, "Delegation cancelled");
  }
  // The agent has never seen that job come to its end, whatever it says.
  if (const auto job = jobs_.stopped_for(live.turn_id)) {
    return settle(DelegationStatus::failed,
                  fill_in("Interrupted: background wake job {} was cancelled and session {} could "
                          "not be woken; the delegation never observed a completed run, so "
                          "downstream stays blocked.",
                          *job, session.id));
  }
  const bool failed =
      result.end == TurnResult::End::failed || detect_terminal_provider_error(engine, result.text);
  settle(
      failed ? DelegationStatus::failed : DelegationStatus::completed,
      is_blank(result.text) && !failed ? "Completed delegation: " + delegation.title : result.text);
}

}  // namespace brask
