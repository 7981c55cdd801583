// The run of a worker: one turn, in a working tree of its own if it writes.
#include <atomic>

#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "changes/worktrees/add_worktree.h"
#include "changes/worktrees/worker_commits.h"
#include "work/chief/records/ledger_time.h"
#include "work/chief/runs/chief_runs.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

// Readonly beats the preset, and the preset beats the template. The template is trimmed and
// lowered first: " Verifier " gives "autopilot", and an unknown one gives "standard".
std::string mode_of(const WorkerRunRecord& run) {
  if (run.mandate.readonly) return "research";
  if (const auto preset = filled(run.mandate.wish.preset_id)) return *preset;
  const std::string kind = to_lower(trim(run.template_id));
  return kind == "researcher" ? "research" : kind == "verifier" ? "autopilot" : "standard";
}

}  // namespace

// Gives the worker its tree: none if the run uses none, the one it already has after a check, or
// else a new one. What is to be said of others' work goes into the second parameter, which
// run_worker adds to the report.
std::optional<WorkerWorktree> ChiefRuns::prepare_worktree(const ClaimedWorker& claimed,
                                                          std::string& others) {
  const WorkerRunRecord& run = claimed.run;
  if (!run.uses_worktree) return std::nullopt;
  WorkerWorktree tree = chief_.worktree_of(run);
  // The path from the claim takes precedence over the recorded project, but only if it isn't
  // empty.
  tree.project = filled(claimed.workspace_path).value_or(tree.project);
  if (!tree.path.empty()) {
    const WorkerWorktree known = WorkerWorktrees::verify(tree);
    // The check comes first and then the separation from the project, both before anything in the
    // tree is touched.
    keep_apart(known.path, known.project);
    others = worktrees_.take_out_others(tree);
    return tree;
  }
  if (tree.project.empty()) {
    throw Failure(
        "Write worker requires a Git project workspace path to create an isolated worktree");
  }
  // Writes the tree into the ledger. It is handed to create instead of being called on the result,
  // so the recording is part of creating.
  const auto note = [&](const WorkerWorktree& it) {
    store_.change(ledger::attach_worker_worktree, run.id, it.id, it.path, it.branch);
  };
  const WorkerWorktree made = worktrees_.create({.place = tree.project,
                                                 .worker_id = run.id,
                                                 .branch = run.title,
                                                 .base_ref = {},
                                                 .left_branch = tree.branch},
                                                note);
  // Only id, path and branch are taken over; the project stays the one settled above.
  tree.id = made.id;
  tree.path = made.path;
  tree.branch = made.branch;
  others = made.missed;
  return tree;
}

void ChiefRuns::tell_worker(const WorkerRunRecord& run, JsonObject news) {
  news.set("workerId", run.id);
  news.set("missionId", run.mission_id);
  events_.emit(kChiefUpdated, std::move(news));
}

// Settles the engine first, since the terms depend on it, then the place of work, and last the
// account of an earlier run, which needs that place.
ConversationPrompt ChiefRuns::prompt_for(const ClaimedWorker& claimed, const Live& live,
                                         const std::optional<WorkspaceInfoDto>& lead,
                                         const std::optional<WorkerWorktree>& tree) {
  const WorkerRunRecord& run = claimed.run;
  std::string engine = run.engine;
  // Looks at the engine's present value, so it can be asked again after the engine has changed.
  // "acp: x" is looked up as "x"; an engine without the prefix is never missing.
  const auto is_missing = [&] {
    constexpr std::string_view kAgent = "acp:";
    return engine.starts_with(kAgent) &&
           !has_agent_(std::string(trim(std::string_view(engine).substr(kAgent.size()))));
  };
  // Blank, "readonly" and an agent that isn't there all mean the same: the run takes over an
  // engine by way of its lead.
  if (is_blank(engine) || equal_ignoring_case(trim(engine), "readonly") || is_missing()) {
    const auto agent = lead ? lead->external_agent() : std::nullopt;
    engine = chief_.inherited_engine(run.lead_assistant_id,
                                     agent ? std::optional("acp:" + *agent) : std::nullopt);
  }
  // What was said to a model on this machine no other program's service hears.
  if (is_missing() || run.mandate.wish.local_model) engine = "Standard";
  // The prefix with nothing after it names no agent, so such a run gets a mode instead.
  const bool is_external = engine.starts_with("acp:") && !is_blank(engine.substr(4));
  ConversationPrompt prompt{.turn_id = live.turn_id,
                            .input = {run.mandate.execution_prompt()},
                            .shown_text = run.mandate.goal,
                            .terms = terms_of(run.mandate, is_external ? engine : mode_of(run)),
                            .metadata = Json{{"sessionRelationship", {{"kind", "subagent"}}}}};
  prompt.terms.part_of = work_of(run.mission_id);
  // Besides what the mission gives, the run's own id marks the turn as part of its work.
  prompt.terms.part_of.push_back(run.id);
  if (lead) prompt.scope.workspace_id = lead->id;
  if (tree) {
    // The project may be a folder of the repository, which the tree has as a whole.
    prompt.scope.workspace_path = folder_in_tree(tree->path, tree->project).native();
    // The worker works in the tree, but the scope still names the project that the tree was made
    // from.
    prompt.scope.project_workspace_path = tree->project;
  } else {
    const auto place = filled(claimed.workspace_path);
    // Without a tree the claim's path comes first, then the lead's root; with neither, the path
    // stays unset.
    prompt.scope.workspace_path = place ? place : lead ? filled(lead->root_path) : std::nullopt;
  }
  if (const auto& before = run.mandate.resumed_from) {
    // Each run has a session of its own, so the jobs are looked up under the earlier run's
    // session, not this one's.
    prompt.input.text += tell_interruption(prompt.scope.workspace_path.value_or(""), std::nullopt,
                                           jobs_.tell_news(WorkerRunRecord::session_of(*before)));
  }
  return prompt;
}

ErrandWatcher ChiefRuns::watcher_for(const Live& live, const WorkerRunRecord& run,
                                     const ConversationPrompt& prompt,
                                     DelegationProgress& progress) {
  ErrandWatcher watcher = watcher_for(live, prompt, progress);
  // The time of the next note lives in the closure, hence mutable. The first event is noted at
  // once, and those of the following ten seconds are dropped.
  watcher.went_on = [this, &run, next_note = Clock::now()]() mutable {
    if (Clock::now() < next_note) return;
    next_note = after(std::chrono::seconds(10));  // the ledger takes no more
    const auto receipt = chief_.note_activity(run.id, ledger_time());
    if (receipt && receipt->cleared_stall) tell_worker(run);
  };
  // Meanwhile the worker says nothing, which is no silence that the user has to hear of.
  const auto waits_for_jobs = std::make_shared<std::atomic<bool>>(false);
  watcher.waits = [waits_for_jobs](const auto&, const auto&) { *waits_for_jobs = true; };
  watcher.goes_on = [waits_for_jobs] { *waits_for_jobs = false; };
  watcher.may_go_on = [this, &run, waits_for_jobs] {
    // No events need come while jobs are awaited, so activity is noted from here to keep the run
    // from looking stalled.
    if (*waits_for_jobs) chief_.note_activity(run.id, ledger_time());
    follow_item(run.mission_id);
    // Another daemon may have given the run up.
    const auto now = store_.read(ledger::find_worker, run.id);
    // Unlike with a delegation, a record that is gone doesn't end the run; only a status that is
    // no longer live does.
    return !now || is_live(now->status);
  };
  watcher.held_up = [this, &run](const std::string& what) {
    store_.change(ledger::hold_up_worker, run.id, store_.epoch(), what);
    tell(run.id);
    tell_worker(run);
  };
  return watcher;
}

// Takes a claimed run from its start to its settled end: tree, prompt, turn, settling, and then
// the tree's removal if it is due. A wish is a later request to the same worker; it replaces the
// text of the mandate for this turn.
void ChiefRuns::run_worker(const ClaimedWorker& claimed, Live& live,
                           const std::optional<std::string>& wish) {
  const WorkerRunRecord& run = claimed.run;
  // Closes the books on the runtime. It is called on every way out but one: a cancellation of a
  // run that nobody stopped passes by without it.
  const auto finish = [&] {
    const CancelShield shield;
    chief_.runtime_finished(run.id);
    tell(run.id);
    tell_worker(run);
  };
  if (!chief_.begin_worker(run.id)) return finish();
  tell(run.id);
  std::optional<WorkerWorktree> tree;
  std::string others;  // what they have done there before, or not done, in words
  try {
    const auto lead = sessions_.workspaces().find_assistant_workspace(run.lead_assistant_id);
    try {
      tree = prepare_worktree(claimed, others);
    } catch (const std::exception& failure) {
      const CancelShield shield;
      // If the run was stopped, whoever did so has its status in hand, so none is written over it.
      if (!live.stopped) {
        // What others have done before isn't lost: somebody can go on there later.
        chief_.settle_exit(
            run.id, filled(run.branch) ? WorkerRunStatus::interrupted : WorkerRunStatus::failed,
            std::string("Isolated worktree setup failed: ") + failure.what());
      }
      return finish();
    }
    ConversationPrompt prompt = prompt_for(claimed, live, lead, tree);
    if (wish) {
      // Replaces the whole input, including any account of an interruption. The goal is no longer
      // shown, as it isn't what is being asked now.
      prompt.input = {*wish};
      prompt.shown_text.reset();
    }
    if (tree) {
      tell_worker(
          run, {{"worktreeId", tree->id}, {"worktreePath", tree->path}, {"branch", tree->branch}});
    }
    // A copy, because the engine in use can differ from the recorded one, and the handoff should
    // name the former. It is read from the prompt before that is moved away.
    WorkerRunRecord ran = run;  // by whom it was in the end
    const bool is_external = prompt.terms.agent_type.value_or("").starts_with("acp:");
    ran.engine = is_external ? *prompt.terms.agent_type : "Standard";
    store_.change(ledger::note_engine, run.id, ran.engine);
    tell(run.id);

    const std::string session = WorkerRunRecord::session_of(run.id);
    DelegationProgress progress;
    const ErrandWatcher watcher = watcher_for(live, run, prompt, progress);
    WatchedResult result;
    try {
      result = run_watched(errands_, events_, session, std::move(prompt), watcher);
    } catch (const std::exception& failure) {
      result = {{TurnResult::End::failed, failure.what()}};
    }
    throw_if_cancelled();
    // Comes after the last check for cancellation: up to there a cancelled run throws, from here
    // on settling is carried through to the end.
    const CancelShield shield;
    // The project may have another name by now.
    if (const auto known = tree ? store_.read(ledger::find_worker, run.id) : std::nullopt) {
      // If the record is gone, the tree prepared above is kept.
      tree = chief_.worktree_of(*known);
    }
    // If a follow-up fails with "timeout", the run still counts as completed: the report says that
    // the last request isn't done, names "timeout" and repeats the earlier summary.
    if (wish && result.end != TurnResult::End::completed) {
      // What he had delivered is still the user's to decide on.
      result = {{TurnResult::End::completed,
                 fill_in("What was asked for last isn't done: {}\n{}", result.text,
                         run.handoff ? run.handoff->summary : "")}};
    }
    // Added after the replacement above, so it isn't lost with the text that was replaced.
    result.text += others;
    live.settle = [this, ran, result, tree, lead] { settle_worker(ran, result, tree, lead); };
    live.settle();
    // Emptied once it has run, so nobody holding live can settle again through it.
    live.settle = nullptr;
    // Settling has changed the status, so it is read anew. Only stopped and completed runs give up
    // their tree; failed and interrupted ones keep it.
    const auto now = store_.read(ledger::find_worker, run.id);
    if (now &&
        (now->status == WorkerRunStatus::stopped || now->status == WorkerRunStatus::completed)) {
      chief_.end_worktree(*now);
    }
    finish();
  } catch (const Cancelled&) {
    // The daemon ends: whoever comes next finds all as it is. Otherwise somebody has stopped the
    // run, and takes care of the rest.
    if (live.stopped) finish();
    throw;
  }
}

// Writes the outcome only while the run is live, so a second call, or one after somebody else has
// settled it, does nothing.
void ChiefRuns::settle_worker(const WorkerRunRecord& run, const WatchedResult& result,
                              const std::optional<WorkerWorktree>& tree,
                              const std::optional<WorkspaceInfoDto>& lead) {
  const auto now = store_.read(ledger::find_worker, run.id);
  if (!now || !is_live(now->status)) return;
  // Trouble that may pass leaves no handoff, and nothing is committed: the run is merely
  // interrupted.
  if (result.may_pass) {
    return chief_.settle_exit(run.id, WorkerRunStatus::interrupted, result.text);
  }
  WorkerHandoff handoff{.worker_id = run.id,
                        .mission_id = run.mission_id,
                        .lead_assistant_id = run.lead_assistant_id,
                        .engine = run.engine,
                        .outcome = HandoffOutcome::succeeded,
                        .summary = result.text};
  if (result.end == TurnResult::End::cancelled) {
    handoff.outcome = HandoffOutcome::rejected;
    // Replaces whatever text the turn had, while a failed turn keeps its own as the summary.
    handoff.summary = "Worker execution cancelled";
  } else if (result.end == TurnResult::End::failed) {
    handoff.outcome = HandoffOutcome::failed;
  } else if (is_blank(result.text)) {
    handoff.summary = "Completed worker task: " + run.title;
  }
  // Has to come first: it adds files, figures and text to the handoff, which is then moved away.
  if (tree) save_changes(run, *tree, handoff);
  try {
    chief_.record_handoff(std::move(handoff), lead ? filled(lead->root_path) : std::nullopt);
  } catch (const std::exception& failure) {
    // What has been done stays, and somebody can go on there.
    chief_.settle_exit(run.id, WorkerRunStatus::interrupted,
                       std::string("Handoff settlement failed: ") + failure.what());
  }
}

// Commits what a worker has done, and says in his report what that is.
void ChiefRuns::save_changes(const WorkerRunRecord& run, const WorkerWorktree& tree,
                             WorkerHandoff& handoff) {
  // Others' work is taken out before comparing, so the figures describe the tree as it is after
  // that.
  handoff.summary += worktrees_.take_out_others(tree);
  try {
    // Whatever the worker says of it: the user decides by these figures.
    auto differences = worker_differences(tree);
    handoff.files_changed = std::move(differences.files);
    handoff.diff_stats = filled(differences.statistics);
  } catch (const Failure&) {
    // There is nothing to compare.
  }
  // A handoff without an outcome counts as succeeded. After any other outcome the changes stay
  // uncommitted in the tree.
  if (handoff.outcome.value_or(HandoffOutcome::succeeded) != HandoffOutcome::succeeded) return;
  // Nothing of the branch is merged until somebody has seen to that.
  attempt("chief", fill_in("Super-Agent worker {} auto-commit failed before handoff", run.id),
          [&] { worktrees_.commit_all(tree.path, kOwnCommit + run.title); });
}

// Takes a handoff that comes from outside settle_worker. Changes are saved only if the run is live
// and has a tree. The lead on record beats the one named in the handoff, which counts only for an
// unknown run.
ApprovalItem ChiefRuns::record_handoff(WorkerHandoff handoff) {
  const auto run = store_.read(ledger::find_worker, handoff.worker_id);
  if (run && run->uses_worktree && is_live(run->status) && filled(run->worktree_path)) {
    save_changes(*run, chief_.worktree_of(*run), handoff);
  }
  const auto lead = sessions_.workspaces().find_assistant_workspace(
      run ? run->lead_assistant_id : handoff.lead_assistant_id);
  return chief_.record_handoff(std::move(handoff), lead ? filled(lead->root_path) : std::nullopt);
}

}  // namespace brask
