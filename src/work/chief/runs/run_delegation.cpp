// A mission that an assistant works on alone, in a session of his.
#include "agent/modes/agent_modes.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/records/tier_rules.h"
#include "work/chief/runs/chief_runs.h"
#include "work/chief/runs/delegation_session.h"
#include "work/workers/terminal_provider_error.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

namespace {

// That of another program; nothing when our own engine works on it.
std::optional<std::string> external_agent(const DelegationRecord& delegation,
                                          const DelegationSession& session,
                                          const WorkspaceInfoDto& assistant) {
  // An agent type without the prefix means our own engine, hence nothing.
  const auto if_external = [](const std::optional<std::string>& agent) {
    return agent && agent->starts_with("acp:") ? agent : std::nullopt;
  };
  // A known session settles the matter by its own agent type: if that isn't external, neither the
  // assistant's agent nor the delegation's engine is asked.
  if (session.known) return if_external(session.known->agent_type);
  // The assistant's agent is named without the prefix, so "x" becomes "acp:x"; the delegation's
  // engine has to bring its prefix along.
  if (const auto agent = assistant.external_agent()) return "acp:" + *agent;
  return if_external(delegation.engine);
}

// Agent and mode share one place in the terms, and the agent wins, so the mode chosen here counts
// only for our own engine.
ConversationPrompt delegation_prompt(const WorkerMandate& mandate, const DelegationSession& session,
                                     const std::optional<std::string>& agent) {
  const ExecutionWish wish = mandate.wish.normalized();
  // Readonly beats the preset, whatever was wished for. A known session with neither gets no mode,
  // and run_delegation then takes the engine from the session's record. A new session has no such
  // record, so it needs a mode here.
  const auto mode = mandate.readonly ? std::optional<std::string>("research")
                    : wish.preset_id ? std::optional(mode_id(*wish.preset_id))
                    : session.known  ? std::nullopt
                                     : std::optional(mode_id(""));
  return {.input = {mandate.execution_prompt()},
          .shown_text = mandate.goal,
          .terms = terms_of(mandate, agent ? agent : mode)};
}

SessionMetadata new_session(const std::string& id, const DelegationRecord& delegation,
                            const ConversationPrompt& prompt,
                            const std::optional<std::string>& project) {
  // Takes agent type and model from the finished prompt, so the stored session agrees with what
  // its first turn is run with.
  SessionMetadata session{.session_id = id,
                          .session_name = delegation.title,
                          .agent_type = prompt.terms.agent_type.value_or("Standard"),
                          .model_name = prompt.terms.model.value_or(""),
                          .project_workspace_id = filled(delegation.project_workspace_id),
                          .project_workspace_path = project};
  JsonObject custom;
  if (prompt.terms.reasoning_preset) custom.set("reasoningPreset", *prompt.terms.reasoning_preset);
  if (prompt.terms.service_tier) custom.set("serviceTier", *prompt.terms.service_tier);
  // Custom metadata stays unset, rather than an empty object, when neither preset nor tier is
  // given.
  if (!custom.empty()) session.custom_metadata = std::move(custom);
  return session;
}

}  // namespace

// Reads the ledger anew, as the record passed in is only a copy from the time of the claim. A
// delegation that is gone doesn't go on; a missing mission doesn't stop it, only a closed one
// does. Queued counts too, because run_delegation asks before it has set the status to running.
bool ChiefRuns::delegation_goes_on(const DelegationRecord& delegation) {
  const auto now = store_.read(ledger::find_delegation, delegation.delegation_id);
  const auto mission = store_.read(ledger::find_mission, delegation.mission_id);
  return now && (is_live(now->status) || now->status == DelegationStatus::queued) &&
         !(mission && is_closed(mission->status));
}

// Puts both ids into the news, so callers pass only what has changed.
void ChiefRuns::tell_delegation(const DelegationRecord& delegation, JsonObject news) {
  news.set("delegationId", delegation.delegation_id);
  news.set("missionId", delegation.mission_id);
  events_.emit(kChiefUpdated, std::move(news));
}

void ChiefRuns::tell_status(const DelegationRecord& delegation, std::string_view status) {
  tell(delegation.delegation_id);
  tell_delegation(delegation, {{"status", status}});
}

void ChiefRuns::settle_delegation(const DelegationRecord& delegation, DelegationStatus status,
                                  const std::string& report) {
  // Lives to the end of the method, so it covers both the change in the ledger and the news of it.
  const CancelShield shield;
  chief_.transition(delegation.delegation_id, status, report);
  tell_status(delegation, to_word(status));
}

// Leads a claimed delegation to its outcome: choose the session, build the prompt, bind both to
// the turn in the ledger, set the status to running, run, settle. The ledger is asked again before
// the start, after the session is ready and after the run; if the delegation no longer goes on,
// the method returns and leaves the status as somebody else has set it.
void ChiefRuns::run_delegation(const ledger::ClaimedDelegation& claimed, Live& live) {
  const auto& [delegation, workspace_path, mandate] = claimed;
  const std::string& id = delegation.delegation_id;
  if (!delegation_goes_on(delegation)) return;
  const auto assistant =
      sessions_.workspaces().find_assistant_workspace(delegation.target_assistant_id);
  if (!assistant) {
    return settle_delegation(delegation, DelegationStatus::failed,
                             "Unknown assistant workspace: " + delegation.target_assistant_id);
  }
  // The session lies with its assistant, wherever it works.
  const SessionScope home{.workspace_id = assistant->id,
                          .workspace_path = filled(assistant->root_path)};
  // The claim's workspace comes first, then the assistant's own root; with neither there is no
  // project at all.
  const auto project = filled(workspace_path) ? filled(workspace_path) : home.workspace_path;

  DelegationSession session;
  ConversationPrompt prompt;
  try {
    session = choose_delegation_session(sessions_, home, delegation, mandate);
    const auto agent = external_agent(delegation, session, *assistant);
    prompt = delegation_prompt(mandate, session, agent);
    // Only a new session for our own engine is created here. For an external agent the id is
    // merely passed on, and a known session exists already.
    if (!session.known && !agent) {
      sessions_.create_session(home, new_session(session.id, delegation, prompt, project), events_);
    }
  } catch (const Failure& failure) {
    // A named session that belongs elsewhere, or a reuse wish that nothing fits, ends up here,
    // with the thrown text as the report.
    return settle_delegation(delegation, DelegationStatus::failed, failure.what());
  }
  if (!delegation_goes_on(delegation)) return;
  // The same turn id goes into the prompt, the binding and the later question about stopped jobs,
  // which is what ties the three together.
  prompt.turn_id = live.turn_id;
  prompt.scope = home;
  prompt.terms.part_of = work_of(delegation.mission_id);
  // The work itself may be elsewhere.
  if (project && project != home.workspace_path) {
    // With home "/a" and project "/b" the agent is told of "/b"; if the project fell back to home,
    // the line is left out.
    prompt.input.text += "\nProject directory: " + *project;
  }
  if (mandate.resumed_from) {
    // Must come before the prompt is moved into run_watched, as must all else that changes it. The
    // jobs asked about are those of the chosen session.
    prompt.input.text +=
        tell_interruption(project.value_or(""), "HEAD", jobs_.tell_news(session.id));
  }
  const auto agent = prompt.terms.agent_type;
  // Bound before the status becomes running, so whoever sees it running also finds its session and
  // turn.
  store_.change(
      ledger::bind_delegation, id,
      ledger::DelegationBinding{.target_workspace_id = assistant->id,
                                .project_workspace_id = delegation.project_workspace_id,
                                .session_id = session.id,
                                .turn_id = live.turn_id,
                                .engine = agent ? *agent : mode_id(session.known->agent_type),
                                .reused_session = session.known.has_value()});
  // The ledger has the last word: if it refuses the transition, no turn is started and nothing is
  // settled.
  if (!chief_.transition(id, DelegationStatus::running, std::nullopt)) return;
  tell(id);
  tell_delegation(delegation, {{"sessionId", session.id}});

  // The watcher's callbacks keep a reference to this, so it is declared before the watcher and has
  // to outlive the run.
  DelegationProgress progress;
  const std::string engine = agent.value_or("");
  // The prompt is read here and moved away below; the order can't be swapped.
  ErrandWatcher watcher = watcher_for(live, delegation, session.id, prompt, progress);
  watcher.place = project;
  WatchedResult result;
  try {
    result = run_watched(errands_, events_, session.id, std::move(prompt), watcher);
  } catch (const std::exception& failure) {
    // An exception becomes a failed result, so it passes the same checks and the same settling as
    // a turn that reports its own failure.
    result = {{TurnResult::End::failed, failure.what()}};
  }
  // A cancelled run leaves here by exception, before its result can be written to the ledger.
  throw_if_cancelled();
  if (!delegation_goes_on(delegation)) return;
  // The agent has never seen that job come to its end, whatever it says.
  const auto job = jobs_.stopped_for(live.turn_id);
  // Even a completed turn is turned into a failed one if its job was stopped. Results that are
  // cancelled, or whose trouble may pass, keep their own end, as these are settled in other ways.
  if (job && !result.may_pass && result.end != TurnResult::End::cancelled) {
    result = {{TurnResult::End::failed,
               fill_in("Interrupted: background wake job {} was cancelled and session {} could "
                       "not be woken; the delegation never observed a completed run, so "
                       "downstream stays blocked.",
                       *job, session.id)}};
  }
  // Holds copies of the delegation, the result and the engine, so it doesn't depend on the locals
  // of this method.
  live.settle = [this, delegation, result, engine] {
    settle_delegation(delegation, result, engine);
  };
  live.settle();
}

// Extends the general watcher with what a delegation keeps in the ledger. The callbacks refer to
// live, delegation and progress rather than copying them, so all three must outlive the watcher.
ErrandWatcher ChiefRuns::watcher_for(const Live& live, const DelegationRecord& delegation,
                                     const std::string& session, const ConversationPrompt& prompt,
                                     DelegationProgress& progress) {
  ErrandWatcher watcher = watcher_for(live, prompt, progress);
  watcher.went_on = [this, &live, &delegation, &progress, session] {
    // Progress is read by reference at each call, so the ledger gets the figures of that moment.
    // Without a receipt nothing is told.
    const auto receipt = store_.change(ledger::record_delegation_activity, delegation.delegation_id,
                                       session, live.turn_id, progress);
    if (!receipt) return;
    tell_delegation(delegation, {{"kind", "delegation_progress"},
                                 {"updatedAt", receipt->updated_at},
                                 {"clearedStall", receipt->cleared_stall},
                                 {"sessionId", session},
                                 {"turnId", live.turn_id},
                                 {"progress", to_json(progress)}});
  };
  // Asks the ledger each time, so a mission closed elsewhere also brings this run to an end.
  watcher.may_go_on = [this, &delegation] {
    follow_item(delegation.mission_id);
    return delegation_goes_on(delegation);
  };
  watcher.waits = [this, &delegation](const TurnResult& last,
                                      const std::vector<std::string>& jobs) {
    // Only a completed turn that leaves jobs behind is waiting; a failed or cancelled one is left
    // to the settling, jobs or not.
    if (jobs.empty() || last.end != TurnResult::End::completed) return;
    if (!chief_.transition(delegation.delegation_id, DelegationStatus::waiting,
                           deferred_waiting_report(last.text, jobs))) {
      return;
    }
    tell(delegation.delegation_id);
    tell_delegation(delegation, {{"status", "waiting"},
                                 {"waitingJobIds", JsonArray(jobs.begin(), jobs.end())}});
  };
  watcher.goes_on = [this, &delegation] {
    chief_.go_on(delegation.delegation_id);
    tell_status(delegation, "running");
  };
  watcher.held_up = [this, &delegation](const std::string& what) {
    // An empty text means that the obstacle is gone: "" leads to running, while "no connection"
    // leads to waiting with that as the report.
    const auto status = what.empty() ? DelegationStatus::running : DelegationStatus::waiting;
    chief_.transition(delegation.delegation_id, status, what);
    tell_status(delegation, to_word(status));
  };
  return watcher;
}

// Turns the result into a final status, and the order of the checks counts: a failure that may
// pass is interrupted, not failed, as may_pass is asked first.
void ChiefRuns::settle_delegation(const DelegationRecord& delegation, const WatchedResult& result,
                                  const std::string& engine) {
  using enum DelegationStatus;
  if (result.may_pass) return settle_delegation(delegation, interrupted, result.text);
  if (result.end == TurnResult::End::cancelled) {
    settle_delegation(delegation, cancelled, "Delegation cancelled");
    // Cancelling reaches further than the other outcomes: the mission's parts are stopped too,
    // after the delegation itself is settled.
    return stop_parts_of(delegation.mission_id, "Delegation cancelled");
  }
  // A turn can end as completed with a provider's error as its text, so the text is checked before
  // it is taken for a report.
  if (result.end == TurnResult::End::failed ||
      detect_terminal_provider_error(engine, result.text)) {
    return settle_delegation(delegation, failed, result.text);
  }
  settle_delegation(
      delegation, completed,
      is_blank(result.text) ? "Completed delegation: " + delegation.title : result.text);
}

}  // namespace brask
