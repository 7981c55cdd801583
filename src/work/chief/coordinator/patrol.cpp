/*
 * Goes once over the ledger's missions, workers, delegations and approvals and raises alerts for
 * what needs attention: overlapping writes, long silence, approvals piling up, and missions whose
 * upstream has stopped. It first refreshes missions and settles outdated alerts, and then takes
 * the scene that most checks read. The checks collect findings in memory, and these are written in
 * a single change at the end. The outcome holds the alerts settled and those the ledger has
 * raised.
 */
#include "work/chief/coordinator/patrol.h"

#include <algorithm>
#include <set>

#include "base/json/as_list.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "work/chief/coordinator/alerts.h"
#include "work/chief/coordinator/scene.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/records/ledger_time.h"

namespace brask {

namespace {

using ledger::AlertSubject;

// The set has sorted the texts and removed duplicates, which keeps alert keys built from them the
// same whatever order the records came in.
std::vector<std::string> sorted_texts(std::set<std::string> texts) {
  return {texts.begin(), texts.end()};
}

std::vector<std::string> one_or_none(const std::optional<std::string>& text) {
  return text ? std::vector{*text} : std::vector<std::string>();
}

// One round of the Chief.
class Patrol {
 public:
  // The limit is fixed once for the round, so all records are measured against the same moment.
  // With a threshold of 600 seconds at 12:00:00, it is 11:50:00.
  Patrol(ChiefStore& store, const ChiefConfig& config)
      : store_(store),
        config_(config),
        stalled_before_(ledger_time_after(-config.stall_threshold_secs)) {}

  // Meant to be called once per Patrol, as it moves the outcome out at the end.
  PatrolOutcome run() {
    refresh_missions();
    const auto conflicts = find_write_conflicts(store_);
    // Settles old alerts before new ones are raised, and uses the same conflicts that are told
    // below, so the two can't disagree within a round.
    outcome_.auto_resolved = reconcile_stale_alerts(store_, conflicts);
    // Taken after the refresh, so that the checks see missions in their refreshed state.
    const Scene scene(store_);
    for (const auto& [key, conflict] : conflicts) tell_conflict(key, conflict);
    for (const auto& [directory, pairs] : scene.shared_directories()) {
      tell_directory(directory, pairs);
    }
    for (const WorkerRunRecord& run : scene.workers) tell_silence(run);
    for (const DelegationRecord& it : scene.delegations) tell_silence(it, scene.missions);
    tell_approvals();
    for (const MissionRecord& it : scene.missions) tell_blocked(it);
    // With nothing found, the store isn't changed here at all.
    if (!findings_.empty()) store_.change([this](Database& database) { write(database); });
    return std::move(outcome_);
  }

 private:
  ProactiveAlert alert(ProactiveAlertKind kind, std::string key) const {
    return new_alert(config_, kind, std::move(key));
  }
  void raise(ProactiveAlert alert, AlertSubject subject = {}) {
    findings_.push_back({std::move(alert), std::move(subject), {}});
  }
  // For alerts that come with a thread. People, items and time are copied from the alert, so
  // callers needn't fill them in, and this has to happen before the alert is moved.
  void raise(ProactiveAlert alert, ActiveThreadEntry thread) {
    thread.assistant_ids = alert.related_assistant_ids;
    thread.item_ids = alert.related_item_ids;
    thread.status = ActiveThreadStatus::conflict;
    thread.updated_at = alert.created_at;
    findings_.push_back({std::move(alert), {}, std::move(thread)});
  }
  void write(Database& database) {
    for (const auto& [alert, subject, thread] : findings_) {
      // The thread is brought up to date even if the ledger raises no alert for it.
      if (thread) ledger::upsert_active_thread(database, *thread);
      // An alert the ledger doesn't return stays out of the outcome, so the outcome may be shorter
      // than the findings.
      if (auto raised = ledger::raise_alert(database, alert, subject)) {
        outcome_.alerts.push_back(*std::move(raised));
      }
    }
  }

  // A mission may run on in the ledger when nobody works on it any more.
  void refresh_missions() {
    // Has a scene of its own, since refreshing may change what the later one shows.
    const Scene scene(store_);
    std::set<std::string> busy;
    for (const WorkerRunRecord& run : scene.workers) {
      // A superseded run doesn't keep its mission busy, as another has taken its place.
      if (!run.superseded_by) busy.insert(run.mission_id);
    }
    for (const DelegationRecord& it : scene.delegations) {
      if (is_live(it.status)) busy.insert(it.mission_id);
    }
    for (const MissionRecord& mission : scene.missions) {
      if (mission.status != MissionStatus::running || busy.contains(mission.id)) continue;
      // One attempt per mission, so that a Failure in one doesn't keep the rest from being
      // refreshed.
      attempt<Failure>("chief",
                       fill_in("Super-Agent patrol skipped refresh for mission {}", mission.id),
                       [&] { store_.change(ledger::refresh_mission, mission.id); });
    }
  }

  void tell_conflict(const std::string& key, const WriteConflict& it) {
    const auto& [first, second, repository, path] = it;
    std::set<std::string> items;
    // The two workers may share an item or have none; the set names a shared one once.
    for (const auto& item : {first.item_id, second.item_id}) {
      if (item) items.insert(*item);
    }
    auto found =
        alert(ProactiveAlertKind::cross_assistant_conflict, std::string(AlertKey::kScope) + key);
    found.title = "Worker write overlap on " + path;
    found.summary = fill_in(
        "Workers {} ({}) and {} ({}) both request write access to {} in repository {}. Their write "
        "scopes cannot be reserved together.",
        first.worker_id, first.lead_assistant_id, second.worker_id, second.lead_assistant_id, path,
        repository.string());
    found.related_assistant_ids = sorted_texts({first.lead_assistant_id, second.lead_assistant_id});
    found.related_item_ids = sorted_texts(items);
    found.requires_user_approval = true;
    found.draft_action = Json{{"action", "align_scope"},
                              {"path", path},
                              {"repository", repository.string()},
                              {"workerIds", JsonArray{first.worker_id, second.worker_id}}};
    // Alert and thread are both derived from the conflict's key, so the same overlap leads to the
    // same pair in the next round.
    raise(found, ActiveThreadEntry{.id = thread_of_scope(key),
                                   .title = "Overlapping write scope on " + path,
                                   .conflict_note = found.summary});
  }

  // Expects at least one pair, as the path shown is taken from the first.
  void tell_directory(const std::string& directory, const Scene::Pairs& pairs) {
    std::set<std::string> ids;
    for (const auto& [delegation, mission] : pairs) ids.insert(delegation->target_assistant_id);
    const auto assistants = sorted_texts(ids);
    const std::string shown = pairs[0].second->workspace_path.value_or(directory);
    // The assistants are part of the alert's key but not of the thread's id: when another one
    // joins in the same directory, the key is new while the thread stays the same.
    auto found =
        alert(ProactiveAlertKind::cross_assistant_conflict,
              fill_in("{}{}:{}", AlertKey::kDirectory, directory, joined(assistants, "+")));
    found.title = "Cross-assistant workspace overlap on " + shown;
    found.summary = fill_in(
        "Assistants {} are running independent delegations in the same directory ({}). Coordinate "
        "file ownership to avoid overwrites.",
        joined(assistants, " & "), shown);
    found.related_assistant_ids = assistants;
    for (const auto& [delegation, mission] : pairs) {
      if (mission->item_id) found.related_item_ids.push_back(*mission->item_id);
    }
    found.draft_action = Json{{"action", "align_scope"}, {"path", shown}};
    raise(found, ActiveThreadEntry{
                     .id = thread_of_directory(directory),
                     .title = "Concurrent delegations in " + shown,
                     .conflict_note = fill_in("Assistants ({}) are concurrently working on {}",
                                              joined(assistants, ", "), shown)});
  }

  // A time that nobody can read says nothing.
  bool is_silent(const std::string& updated_at) const {
    // Such a time counts as not silent, so it raises no alert.
    const auto time = from_rfc3339(updated_at);
    // Both sides are compared as text, so the time read is first written in the ledger's own form.
    // With a limit of 11:50:00, 11:49:59 is silent and 11:50:00 isn't yet.
    return time && ledger_time(*time) < stalled_before_;
  }

  void tell_silence(const WorkerRunRecord& run) {
    if (run.status != WorkerRunStatus::running || !is_silent(run.updated_at)) return;
    auto found = alert(ProactiveAlertKind::stalled_worker, std::string(AlertKey::kRun) + run.id);
    found.title = fill_in("Worker {} appears stalled", run.role_name);
    found.summary = fill_in("Task '{}' under {} has had no progress since {}.", run.title,
                            run.lead_assistant_id, run.updated_at);
    found.related_assistant_ids = {run.lead_assistant_id};
    found.related_item_ids = one_or_none(run.item_id);
    found.requires_user_approval = true;
    found.draft_action = Json{{"action", "steer_or_restart"}, {"workerId", run.id}};
    // The update time goes along with the alert, so the ledger knows which state of the run was
    // judged silent.
    raise(found, {AlertSubject::Kind::run, run.id, run.updated_at});
  }

  void tell_silence(const DelegationRecord& it, const std::vector<MissionRecord>& missions) {
    // Queued and waiting delegations may be quiet for long without being stalled.
    if ((it.status != DelegationStatus::starting && it.status != DelegationStatus::running) ||
        !is_silent(it.updated_at)) {
      return;
    }
    auto found = alert(ProactiveAlertKind::stalled_worker,
                       std::string(AlertKey::kDelegation) + it.delegation_id);
    found.title = fill_in("Delegation '{}' appears stalled", it.title);
    found.summary = fill_in(
        "Delegation to {} has had no update since {}. Inspect the live session or cancel/retry.",
        it.target_assistant_id, it.updated_at);
    found.related_assistant_ids = {it.target_assistant_id};
    const auto mission = std::ranges::find(missions, it.mission_id, &MissionRecord::id);
    // A mission that isn't in the scene leaves the items empty; the alert is raised all the same.
    if (mission != missions.end()) found.related_item_ids = one_or_none(mission->item_id);
    found.draft_action = Json{{"action", "inspect_delegation"},
                              {"missionId", it.mission_id},
                              {"delegationId", it.delegation_id}};
    raise(found, {AlertSubject::Kind::delegation, it.delegation_id, it.updated_at});
  }

  void tell_approvals() {
    const auto pending = store_.read(ledger::list_approvals, ApprovalStatus::pending);
    // A single approval is no batch.
    if (pending.size() < 2) return;
    std::set<std::string> ids, assistants;
    std::vector<std::string> items;
    for (const ApprovalItem& it : pending) {
      ids.insert(it.id);
      assistants.insert(it.lead_assistant_id);
      if (it.item_id) items.push_back(*it.item_id);
    }
    // The key lists the sorted ids: pending b and a give batch_ready:a,b. Once another approval
    // joins or one is decided, the key differs and it is a new alert.
    auto found = alert(ProactiveAlertKind::batch_ready_for_approval,
                       "batch_ready:" + joined(sorted_texts(ids), ","));
    // Replaces the severity that alert() has set.
    found.severity = "info";
    found.title = fill_in("{} deliverable(s) ready for unified Chief review", pending.size());
    found.summary = fill_in(
        "Consolidated across {} assistant(s). Review and approve in one batch or drill down "
        "individually.",
        assistants.size());
    found.related_assistant_ids = sorted_texts(assistants);
    found.related_item_ids = std::move(items);
    found.draft_action = Json{{"action", "open_unified_approval_inbox"},
                              {"approvalIds", as_list(sorted_texts(ids))}};
    raise(found);
  }

  void tell_blocked(const MissionRecord& it) {
    if (it.status != MissionStatus::planned) return;
    // Starts from all upstreams and takes out those that can still deliver or already have. With a
    // completed, b failed and c gone, b and c remain.
    std::vector<std::string> lost = it.depends_on_mission_ids;
    std::erase_if(lost, [&](const std::string& id) {
      // Read one by one from the store, not looked up in the scene.
      const auto upstream = store_.read(ledger::find_mission, id);
      return upstream && upstream->status != MissionStatus::failed &&
             upstream->status != MissionStatus::cancelled;
    });
    if (lost.empty()) return;
    auto found = alert(ProactiveAlertKind::stalled_worker, std::string(AlertKey::kBlocked) + it.id);
    found.title = fill_in("Queued mission '{}' is blocked by stopped upstream", it.title);
    found.summary = fill_in(
        "Mission '{}' is still planned, but upstream dependency ({}) failed, was cancelled, or "
        "no longer exists.",
        it.title, joined(lost, ", "));
    found.related_assistant_ids = {it.lead_assistant_id};
    found.related_item_ids = one_or_none(it.item_id);
    found.requires_user_approval = true;
    found.draft_action = Json{{"action", "cancel_blocked_downstream"},
                              {"missionId", it.id},
                              {"upstreamMissionIds", as_list(lost)}};
    raise(found);
  }

  ChiefStore& store_;
  // Refers to the config in run_chief_patrol, which has to outlive this object.
  const ChiefConfig& config_;
  const std::string stalled_before_;
  // Something to be written: an alert with the record it judges, or with the thread it belongs to.
  // An alert may also stand without either.
  struct Finding {
    ProactiveAlert alert;
    AlertSubject subject;
    std::optional<ActiveThreadEntry> thread;
  };
  std::vector<Finding> findings_;  // are written together
  PatrolOutcome outcome_;
};

}  // namespace

PatrolOutcome run_chief_patrol(ChiefStore& store) {
  const ChiefConfig config = store.read(ledger::read_chief_config);
  // When switched off, the round ends before anything else is read or changed: no refresh and no
  // settling of old alerts either.
  if (!config.proactive_enabled) return {};
  return Patrol(store, config).run();
}

}  // namespace brask
