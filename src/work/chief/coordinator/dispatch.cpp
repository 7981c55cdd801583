// How missions begin.
#include <algorithm>
#include <filesystem>

#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/chief/ledger/overview_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/write_scope.h"
#include "work/chief/records/chief_failure.h"
#include "work/chief/records/ledger_time.h"
#include "work/chief/records/tier_rules.h"

namespace brask {

namespace {

// Null for an unknown id: choose_templates skips such an id, reinforce refuses it.
const SubagentTemplate* find_template(const std::string& id) {
  const auto& all = builtin_subagent_templates();
  const auto found = std::ranges::find(all, id, &SubagentTemplate::id);
  return found == all.end() ? nullptr : &*found;
}

// Turns the requested ids into the workers to create, and is never empty. Unknown ids drop out
// before the cases below are told apart, so a squad of one known and one unknown id is treated
// like a squad of one.
std::vector<SubagentTemplate> choose_templates(const std::vector<std::string>& ids, bool squad) {
  std::vector<SubagentTemplate> chosen;
  for (const std::string& id : ids) {
    if (const SubagentTemplate* const it = find_template(id)) chosen.push_back(*it);
  }
  // Both are dereferenced unchecked on each call, even when the request names other templates, so
  // the builtin list has to keep these two ids.
  const SubagentTemplate& coder = *find_template("coder");
  const SubagentTemplate& verifier = *find_template("verifier");
  // A solo mission takes the first known template and ignores the rest.
  if (!squad) return {chosen.empty() ? coder : chosen[0]};
  if (chosen.empty()) return {coder, verifier};
  if (chosen.size() > 1) return chosen;
  // A verifier alone would have nothing to verify, so a coder goes in front of it. Any other
  // single template gets the verifier behind it.
  if (chosen[0].id == verifier.id) return {coder, verifier};
  return {chosen[0], verifier};
}

// Builds one run in memory; storing it is up to the caller. The caller also sets layers,
// dependencies and any title other than the mission's.
WorkerRunRecord new_run(const MissionRecord& mission, const SubagentTemplate& kind,
                        WorkerMandate mandate, const std::string& now) {
  constexpr std::size_t kMark = 4;  // digits that tell workers of one role apart
  WorkerRunRecord run;
  const std::string digits = new_hex_id();
  run.id = "wrk_" + digits;
  run.mission_id = mission.id;
  run.lead_assistant_id = mission.lead_assistant_id;
  run.item_id = mission.item_id;
  run.template_id = kind.id;
  // Id and role name share their digits: with digits starting 3fa9, the id starts wrk_3fa9 and the
  // role name ends in -3fa9.
  run.role_name = kind.role_prefix + "-" + digits.substr(0, kMark);
  run.title = mission.title;
  run.engine = kind.engine;
  run.uses_worktree = kind.uses_worktree;
  if (kind.uses_worktree) run.claim_key = item_claim_key(mission.item_id, run.id);
  run.mandate = std::move(mandate);
  // The template has the last word on these two, whatever the mandate said before. They have to
  // follow the move above, which would overwrite them.
  run.mandate.isolate_worktree = kind.uses_worktree;
  run.mandate.readonly = kind.readonly;
  run.started_at = run.updated_at = now;
  return run;
}

// Sets up a squad in two layers: those that look at others' work are in layer 1 and wait for all
// of layer 0. A solo mission has one run, in layer 0.
std::vector<WorkerRunRecord> new_squad(const MissionRecord& mission,
                                       const std::vector<SubagentTemplate>& templates,
                                       const WorkerMandate& mandate) {
  const bool squad = mission.kind == MissionKind::squad;
  std::vector<WorkerRunRecord> runs;
  std::vector<std::string> first;
  for (const SubagentTemplate& kind : templates) {
    WorkerRunRecord run = new_run(mission, kind, mandate, mission.created_at);
    if (squad) run.title += " · " + kind.label;
    // The first run gets layer 0 even if its template looks at others, so there is something that
    // can begin. Templates that look at others: no, yes, yes give layers 0, 1, 1.
    run.layer = squad && !runs.empty() && kind.looks_at_others() ? 1 : 0;
    if (run.layer == 0) first.push_back(run.id);
    runs.push_back(std::move(run));
  }
  // Needs a second pass, because a layer 0 run may be listed after a layer 1 run, and that one has
  // to wait for it too.
  for (WorkerRunRecord& run : runs) {
    if (run.layer == 1) run.depends_on = first;
  }
  return runs;
}

// Trims before comparing, so " a", "a" and "" give a single "a".
std::vector<std::string> distinct_ids(const std::vector<std::string>& given) {
  std::vector<std::string> ids;
  for (const std::string& id : given) {
    const std::string trimmed(trim(id));
    if (!trimmed.empty()) add_once(ids, trimmed);
  }
  return ids;
}

}  // namespace

void ChiefCoordinator::schedule() {
  // Without a hand to start workers, delegations aren't claimed here either. The same holds until
  // reconciled_ is set.
  if (!reconciled_ || !hands_.start_worker) return;
  // What is claimed has to be started, whoever has asked for it.
  const CancelShield shield;
  attempt("chief", "Super-Agent could not claim runnable workers", [&] {
    // The claim is in the ledger before the start is tried. Each start has its own attempt inside
    // begin(), so one that fails doesn't keep the others from starting.
    for (const ClaimedWorker& it : claim_runnable_workers(store_)) {
      begin(it.run.id, [&] { hands_.start_worker(it); });
    }
  });
  // Apart from the workers, so that trouble in claiming those doesn't hold up delegations.
  attempt("chief", "Super-Agent could not claim runnable delegations", [&] {
    for (const auto& it : store_.change(ledger::claim_runnable_delegations, store_.epoch())) {
      begin(it.delegation.delegation_id, [&] { hands_.start_delegation(it); });
    }
  });
}

// Where there is no thread left, the rest of what was claimed begins all the same.
void ChiefCoordinator::begin(const std::string& id, const std::function<void()>& start) {
  if (attempt("chief", fill_in("Can't begin {} now", id), start)) return;
  // Has its own attempt, so that a failure here doesn't break off the caller's loop over the
  // remaining claims.
  attempt("chief", "Super-Agent could not give back what it had claimed",
          [&] { give_back(store_, id); });
}

ChiefConfig ChiefCoordinator::update_config(const ChiefConfigPatch& patch) {
  // Read, patch and save share one change of the store; split up, a patch saved in between could
  // be overwritten with older values.
  const auto config = store_.change([&](Database& database) {
    ChiefConfig now = ledger::read_chief_config(database);
    patch.apply_to(now);
    ledger::save_chief_config(database, now);
    return now;
  });
  // Comes after the change, so that claiming begins with the new settings already stored.
  schedule();
  return config;
}

ChiefOverview ChiefCoordinator::overview(const std::optional<std::string>& mission_id,
                                         ledger::TimelineWish timeline) {
  constexpr std::size_t kEntries = 20, kLongest = 256;
  ChiefOverview all;
  // All that comes from the ledger is read within one look; templates and vector settings don't
  // come from there and are added afterwards.
  store_.look([&](Database& database) {
    all = ledger::read_overview(database, mission_id);
    all.chief_config = ledger::read_chief_config(database);
    all.pool_stats = ledger::read_pool_stats(database);
    all.profiles = ledger::list_assistant_profiles(database);
    all.workflow_drafts = ledger::list_open_drafts(database);
    all.recent_timeline = ledger::list_timeline(database, timeline, kEntries);
  });
  // Summaries are shortened on the copy that is handed out; the ledger keeps its own.
  for (GlobalTimelineEntry& it : all.recent_timeline) {
    it.summary = ledger::text_preview(it.summary, kLongest);
  }
  all.templates = builtin_subagent_templates();
  all.vector_config = memory_.vectors.view();
  return all;
}

// Who writes has to say where, before anybody waits for him.
void ChiefCoordinator::require_write_scope(const std::optional<std::string>& workspace,
                                           const WorkerMandate& mandate) const {
  const auto path = filled(workspace);
  // The checks go from cheap to costly, and each relies on the one before: a path, an existing
  // directory, its repository, a commit, and then the scope.
  if (!path) {
    throw Failure(
        "写任务需要明确的项目路径，请先打开并选择 Git 项目 / Select a Git project before "
        "dispatching a write task");
  }
  std::error_code error;
  // Relative paths are refused outright, as they would depend on where this process runs. With the
  // error argument, a directory that can't be examined counts as missing instead of throwing a
  // filesystem error.
  if (!path->starts_with('/') || !std::filesystem::is_directory(*path, error)) {
    throw Failure("写任务的项目目录不存在 / Write-task project directory does not exist: " + *path);
  }
  const ScopeRepository repository = resolve_git_common_dir(*path);
  // In a repository without commits HEAD names a branch that doesn't exist yet, and this command
  // fails. A worktree needs a commit to check out.
  if (!run_git(*path, {"rev-parse", "--verify", "--quiet", "HEAD^{commit}"}).status.success()) {
    throw Failure(
        "写任务需要项目至少有一次提交 / Make a first commit before dispatching a write task: " +
        *path);
  }
  // Built and dropped at once: what matters is whether the constructor accepts these paths.
  WriteScope(repository, mandate.allowed_paths, mandate.forbidden_paths);
}

// Pairs a mission with the delegation that carries it, without storing either. The mission's
// status decides the delegation's: planned becomes queued, anything else becomes starting. Both
// dispatch and launch_draft rely on that to know what to begin at once.
ledger::PlannedMission ChiefCoordinator::plan_delegation(
    MissionRecord mission, WorkerMandate mandate,
    const std::optional<std::string>& project_workspace_id) {
  mission.delegated_by_chief = true;
  const DelegationRecord delegation{.delegation_id = "dlg_" + new_hex_id(),
                                    .mission_id = mission.id,
                                    .target_assistant_id = mission.lead_assistant_id,
                                    .project_workspace_id = project_workspace_id,
                                    .status = mission.status == MissionStatus::planned
                                                  ? DelegationStatus::queued
                                                  : DelegationStatus::starting,
                                    .title = mission.title,
                                    .summary = mission.summary,
                                    .execution = DelegationExecutionOptions::from(mandate),
                                    .created_at = mission.created_at,
                                    .updated_at = mission.created_at};
  // The delegation has already copied what it needs from mission and mandate, so both can be moved
  // now.
  return {std::move(mission), {delegation, std::move(mandate), store_.epoch()}};
}

// Checks everything, stores the mission, then starts it in one of two ways. From the Chief it
// becomes a delegation to the lead assistant, with no worker runs; from an assistant it becomes
// worker runs and no delegation.
DispatchMissionResult ChiefCoordinator::dispatch(
    const DispatchMissionRequest& request, const std::optional<ChiefDeliveryTarget>& delivery) {
  const AgentTier caller = request.caller_tier.value_or(AgentTier::assistant);
  const bool by_chief = caller == AgentTier::chief;
  // A missing caller tier counts as assistant, so the edge checked is then assistant to worker.
  validate_delegation_edge(caller, by_chief ? AgentTier::assistant : AgentTier::worker);

  const std::string now = ledger_time();
  MissionRecord mission;
  mission.id = "msn_" + new_hex_id();
  mission.lead_assistant_id = require_non_empty("leadAssistantId", request.lead_assistant_id);
  mission.title = require_non_empty("title", request.title);
  mission.summary = request.summary.value_or("");
  mission.item_id = request.item_id;
  mission.workspace_path = request.workspace_path;
  mission.part_of = request.part_of;
  mission.created_at = mission.updated_at = now;
  // Copied at dispatch, so the mission holds the limit that was configured at this moment.
  mission.max_retries = store_.read(ledger::read_chief_config).max_retry_rounds;
  // Without a given kind, the raw number of ids decides, unknown ones included: "coder" plus an
  // unknown id makes a squad, which choose_templates then fills up to coder and verifier.
  mission.kind = request.kind.value_or(request.template_ids.size() > 1 ? MissionKind::squad
                                                                       : MissionKind::solo);
  const auto templates = choose_templates(request.template_ids, mission.kind == MissionKind::squad);

  WorkerMandate mandate;
  mandate.goal = mission.title;
  mandate.summary = mission.summary;
  mandate.allowed_paths = request.allowed_paths;
  mandate.forbidden_paths = request.forbidden_paths;
  mandate.done_means =
      request.done_means.value_or("Verify the result against the mission and report the evidence");
  mandate.wish = request.wish.normalized();
  // Concerns assistants alone, since a dispatch from the Chief creates no workers here that could
  // need a worktree.
  if (!by_chief && std::ranges::any_of(templates, &SubagentTemplate::uses_worktree)) {
    require_write_scope(request.workspace_path, mandate);
  }

  mission.status = MissionStatus::running;
  mission.workflow_id = filled(request.workflow_id);
  mission.depends_on_mission_ids = distinct_ids(request.depends_on_mission_ids);
  // One upstream that hasn't completed is enough to turn running into planned. Missing, failed or
  // cancelled upstreams refuse the whole dispatch before anything is stored.
  for (const std::string& id : mission.depends_on_mission_ids) {
    const auto upstream = store_.read(ledger::find_mission, id);
    if (!upstream) throw ChiefFailure(ChiefFault::not_found, "Upstream mission not found: " + id);
    if (upstream->status == MissionStatus::failed || upstream->status == MissionStatus::cancelled) {
      throw Failure(fill_in("Cannot depend on upstream mission {} in terminal state {}", id,
                            to_word(upstream->status)));
    }
    // The first upstream settles the workflow unless the request named one. If upstream msn_a has
    // no workflow itself, its own id msn_a becomes the workflow id.
    if (!mission.workflow_id) mission.workflow_id = upstream->workflow_id.value_or(upstream->id);
    if (upstream->status != MissionStatus::completed) mission.status = MissionStatus::planned;
  }
  mission.artifacts = request.artifacts;
  for (MissionArtifact& artifact : mission.artifacts) {
    // Ids and times that came with the request are kept; blank ones are filled in.
    if (is_blank(artifact.id)) artifact.id = "art_" + new_hex_id();
    if (is_blank(artifact.created_at)) artifact.created_at = now;
  }

  if (!by_chief) {
    auto runs = new_squad(mission, templates, mandate);
    // Stored before schedule(), which finds its work in the ledger. The runs returned are those
    // built here, not read back after the claim.
    store_.change(ledger::insert_mission, mission, runs, std::nullopt);
    schedule();
    return {std::move(mission), std::move(runs), {}};
  }
  // Refused before the ledger is written, so that no delegation is stored which this host couldn't
  // start.
  if (!hands_.start_delegation) {
    throw Failure("This host does not support receiving delegated turns");
  }
  mandate.chief_delivery = delivery;
  // Read-only has to be asked for through the ids: with none named this is false, and one writing
  // template among several makes it false too.
  mandate.readonly =
      !request.template_ids.empty() && std::ranges::all_of(templates, &SubagentTemplate::readonly);
  const CancelShield shield;  // what has begun in the ledger begins
  // Mission and mandate are moved from here on; what follows has to read them from planned.
  auto planned =
      plan_delegation(std::move(mission), std::move(mandate), request.project_workspace_id);
  const DelegationRecord delegation = planned.start.delegation;
  store_.change(ledger::insert_mission, planned.mission, std::vector<WorkerRunRecord>(),
                std::optional(planned.start));
  // A queued one is left to schedule(), which claims it when it is runnable. One stored as
  // starting needs no claim and begins right here; begin() gives it back if that fails.
  if (delegation.status == DelegationStatus::queued) {
    schedule();
  } else {
    begin(delegation.delegation_id, [&] {
      hands_.start_delegation(
          {delegation, planned.mission.workspace_path, std::move(planned.start.mandate)});
    });
  }
  return {std::move(planned.mission), {}, delegation};
}

// Adds one worker to a mission that is still open. Every check comes before the ledger is changed.
WorkerRunRecord ChiefCoordinator::reinforce(const ReinforceSquadRequest& request) {
  const auto mission = store_.read(ledger::find_mission, request.mission_id);
  if (!mission)
    throw ChiefFailure(ChiefFault::not_found, "Mission not found: " + request.mission_id);
  if (is_closed(mission->status)) {
    throw Failure("Cannot reinforce a terminal mission: " + mission->id);
  }
  const SubagentTemplate* const kind = find_template(request.template_id);
  if (!kind) throw Failure("Unknown subagent template: " + request.template_id);

  auto mandate = store_.read(ledger::delegation_mandate, mission->id);
  // The mandate comes from the delegation if there is one, else from the first worker, else from
  // the mission's title and summary alone.
  if (!mandate) {
    const auto runs = store_.read(ledger::list_workers_for_mission, mission->id);
    mandate = runs.empty() ? WorkerMandate{.goal = mission->title, .summary = mission->summary}
                           : runs[0].mandate;
  }
  if (kind->uses_worktree) require_write_scope(mission->workspace_path, *mandate);
  // Applies to missions delegated by the Chief; in others, a read-only mandate taken from the
  // first worker doesn't rule out a writing one.
  if (mandate->readonly && !kind->readonly && mission->delegated_by_chief) {
    throw Failure("Cannot add a write worker to a read-only delegation");
  }
  // The delivery target belongs to the delegation and must not pass to an extra worker along with
  // the copied mandate.
  mandate->chief_delivery.reset();
  if (request.done_means) mandate->done_means = *request.done_means;
  if (request.local_model) mandate->wish.local_model = request.local_model;
  WorkerRunRecord run = new_run(*mission, *kind, *std::move(mandate), ledger_time());
  run.title = filled(request.title) ? *request.title : mission->title + " · " + kind->label;
  run.layer = kind->looks_at_others() ? 1 : 0;
  // The ledger's version replaces the one built here. It is returned as it was before schedule(),
  // so a claim made there doesn't show in it.
  run = store_.change(ledger::reinforce_mission, run);
  schedule();
  return run;
}

}  // namespace brask
