#include "work/chief/coordinator/patrol.h"

#include <algorithm>
#include <limits>
#include <map>
#include <set>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/without_slashes.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/delegation_ledger.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/worker_claims.h"
#include "work/chief/records/ledger_time.h"

namespace brask {

namespace {

using ledger::AlertSubject;
using std::chrono::system_clock;
using Conflicts = std::map<std::string, WriteConflict>;

constexpr std::string_view kScope = "conflict:", kDirectory = "dir_conflict:", kRun = "stalled:",
                           kDelegation = "stalled_delegation:", kBlocked = "blocked_downstream:";

// Throws Failure when there is no such time.
std::string time_after(std::int64_t seconds) {
  constexpr std::int64_t kMost = 100LL * 365 * 24 * 3600;
  if (seconds > kMost || seconds < -kMost) {
    throw Failure(fill_in("{} seconds are too long a time", seconds));
  }
  return ledger_time(system_clock::now() + std::chrono::seconds(seconds));
}

// "/repo" for " \repo/ ". Empty when it names none.
std::string normalize_conflict_dir(std::string_view path) {
  std::string directory(trim(path));
  std::ranges::replace(directory, '\\', '/');
  directory.resize(without_slashes_at_end(directory).size());
  return directory;
}

std::string thread_of_scope(const std::string& conflict) {
  return "thr_conflict_" + sha256_hex(conflict, 12);
}
std::string thread_of_directory(const std::string& directory) {
  return "thr_dir_conflict_" + sha256_hex(directory, 12);
}

// Delegations that work in one directory.
using Pairs = std::vector<std::pair<const DelegationRecord*, const MissionRecord*>>;
std::map<std::string, Pairs> find_shared_directories(
    const std::vector<MissionRecord>& missions, const std::vector<DelegationRecord>& delegations) {
  std::map<std::string, Pairs> groups;
  for (const DelegationRecord& it : delegations) {
    const auto mission = std::ranges::find(missions, it.mission_id, &MissionRecord::id);
    if (!is_live(it.status) || mission == missions.end()) continue;
    const std::string directory = normalize_conflict_dir(mission->workspace_path.value_or(""));
    if (!directory.empty()) groups[directory].emplace_back(&it, &*mission);
  }
  // Those of one assistant, or of one workflow, know of each other.
  std::erase_if(groups, [](const auto& group) {
    std::set<std::string> assistants;
    std::set<std::optional<std::string>> workflows;
    for (const auto& [delegation, mission] : group.second) {
      assistants.insert(delegation->target_assistant_id);
      workflows.insert(mission->workflow_id);
    }
    return assistants.size() < 2 || (workflows.size() == 1 && *workflows.begin());
  });
  return groups;
}

std::optional<std::string> directory_of(const ProactiveAlert& alert) {
  if (!alert.dedup_key.starts_with(kDirectory)) return std::nullopt;
  const Json action = alert.draft_action.value_or(Json());
  std::string directory = normalize_conflict_dir(action["path"].text().value_or(""));
  if (directory.empty()) {
    const std::string_view rest = std::string_view(alert.dedup_key).substr(kDirectory.size());
    directory = normalize_conflict_dir(rest.substr(0, rest.rfind(':')));
  }
  return filled(directory);
}

std::optional<std::string> scope_of(const ProactiveAlert& alert) {
  if (!alert.dedup_key.starts_with(kScope)) return std::nullopt;
  const std::string rest = alert.dedup_key.substr(kScope.size());
  return filled(rest.starts_with("scope:") ? rest : rest.substr(0, rest.rfind(':')));
}

// The thread that goes with an alert about a conflict.
std::optional<std::string> thread_of(const ProactiveAlert& alert) {
  if (const auto directory = directory_of(alert)) return thread_of_directory(*directory);
  const auto scope = scope_of(alert);
  return scope ? std::optional(thread_of_scope(*scope)) : std::nullopt;
}
// Those of the conflicts that there are.
std::set<std::string> threads_of(const std::map<std::string, Pairs>& directories,
                                 const Conflicts& conflicts) {
  std::set<std::string> threads;
  for (const auto& shared : directories) threads.insert(thread_of_directory(shared.first));
  for (const auto& conflict : conflicts) threads.insert(thread_of_scope(conflict.first));
  return threads;
}

// All that is going on.
struct Scene {
  std::vector<MissionRecord> missions;        // that are open
  std::vector<DelegationRecord> delegations;  // that aren't over
  std::vector<WorkerRunRecord> workers;       // the same

  explicit Scene(SuperAgentStore& store) {
    store.look([&](Database& database) {
      missions = ledger::list_missions(database, false);
      delegations = ledger::list_delegations(database, false);
      workers = ledger::list_workers(database, false);
      return 0;
    });
  }
};

std::uint64_t dismiss_stale(SuperAgentStore& store, const std::optional<Conflicts>& known) {
  const auto alerts = store.read(ledger::list_alerts, ProactiveAlertStatus::active);
  const auto threads = store.read(ledger::list_open_threads);
  const auto matters = [](const ProactiveAlert& it) {
    return it.kind == ProactiveAlertKind::cross_assistant_conflict ||
           it.kind == ProactiveAlertKind::stalled_worker ||
           it.kind == ProactiveAlertKind::interrupted_recovery ||
           it.kind == ProactiveAlertKind::batch_ready_for_approval;
  };
  const auto is_conflict = [](const ActiveThreadEntry& it) {
    return it.status == ActiveThreadStatus::conflict;
  };
  if (std::ranges::none_of(alerts, matters) && std::ranges::none_of(threads, is_conflict)) return 0;

  const Scene scene(store);
  const auto directories = find_shared_directories(scene.missions, scene.delegations);
  const bool about_scopes =
      std::ranges::any_of(alerts,
                          [](const auto& it) { return it.dedup_key.starts_with(kScope); }) ||
      std::ranges::any_of(threads,
                          [](const auto& it) { return it.id.starts_with("thr_conflict_"); });
  const Conflicts conflicts = known          ? *known
                              : about_scopes ? find_write_conflicts(store)
                                             : Conflicts();
  const auto current = threads_of(directories, conflicts);

  const auto still = [&](Database& database, const ProactiveAlert& alert) {
    const Json action = alert.draft_action.value_or(Json());
    // The id behind the beginning of the key, or else in what is proposed.
    const auto subject = [&](std::string_view beginning, const char* member) {
      if (alert.dedup_key.starts_with(beginning)) return alert.dedup_key.substr(beginning.size());
      return std::string(action[member].text().value_or(""));
    };
    if (alert.kind == ProactiveAlertKind::cross_assistant_conflict) {
      const auto thread = thread_of(alert);
      return !thread || current.contains(*thread);
    }
    const auto any_of = [&](const char* member, const auto& is_open) {
      const JsonArray* const ids = action[member].array();
      return !ids || std::ranges::any_of(*ids, [&](const Json& id) {
        return is_open(std::string(id.text().value_or("")));
      });
    };
    if (alert.kind == ProactiveAlertKind::interrupted_recovery) {
      return any_of("workerIds", [&](const std::string& id) {
        const auto run = ledger::find_worker(database, id);
        if (run) return run->status == WorkerRunStatus::interrupted && !run->superseded_by;
        const auto delegation = ledger::find_delegation(database, id);
        return delegation && delegation->status == DelegationStatus::interrupted;
      });
    }
    if (alert.kind == ProactiveAlertKind::batch_ready_for_approval) {
      return any_of("approvalIds", [&](const std::string& id) {
        const auto approval = ledger::find_approval(database, id);
        return approval && (approval->status == ApprovalStatus::pending ||
                            approval->status == ApprovalStatus::needs_review);
      });
    }
    if (alert.dedup_key.starts_with(kBlocked)) {
      const auto found = std::ranges::find(scene.missions, alert.dedup_key.substr(kBlocked.size()),
                                           &MissionRecord::id);
      return found != scene.missions.end() && found->status == MissionStatus::planned;
    }
    if (const std::string id = subject(kDelegation, "delegationId"); !id.empty()) {
      const auto found = std::ranges::find(scene.delegations, id, &DelegationRecord::delegation_id);
      return found != scene.delegations.end() && (found->status == DelegationStatus::starting ||
                                                  found->status == DelegationStatus::running);
    }
    if (const std::string id = subject(kRun, "workerId"); !id.empty()) {
      const auto found = std::ranges::find(scene.workers, id, &WorkerRunRecord::id);
      return found != scene.workers.end() && found->status == WorkerRunStatus::running;
    }
    return true;
  };

  std::vector<ProactiveAlert> stale = alerts;
  // In one go: alerts name many approvals, and everybody wants to read the store.
  store.look([&](Database& database) {
    return std::erase_if(
        stale, [&](const auto& alert) { return !matters(alert) || still(database, alert); });
  });
  std::vector<std::string> over;
  for (const ActiveThreadEntry& thread : threads) {
    const bool is_ours =
        thread.id.starts_with("thr_dir_conflict_") || thread.id.starts_with("thr_conflict_");
    if (is_conflict(thread) && is_ours && !current.contains(thread.id)) over.push_back(thread.id);
  }
  if (stale.empty() && over.empty()) return 0;
  const std::string before = time_after(-1);  // so that it may come again at once
  return store.change([&](Database& database) {
    std::uint64_t count = 0;
    for (const ProactiveAlert& it : stale) {
      count += ledger::set_alert_status(database, it.id, ProactiveAlertStatus::dismissed, before);
      if (const auto thread = thread_of(it)) ledger::resolve_active_thread(database, *thread);
    }
    for (const std::string& id : over) count += ledger::resolve_active_thread(database, id);
    return count;
  });
}

std::vector<std::string> sorted_texts(std::set<std::string> texts) {
  return {texts.begin(), texts.end()};
}

std::vector<std::string> one_or_none(const std::optional<std::string>& text) {
  return text ? std::vector{*text} : std::vector<std::string>();
}

Json texts(const std::vector<std::string>& list) { return JsonArray(list.begin(), list.end()); }

// One round.
class Patrol {
 public:
  Patrol(SuperAgentStore& store, const ChiefConfig& config)
      : store_(store), config_(config), stalled_before_(time_after(-config.stall_threshold_secs)) {}

  PatrolOutcome run() {
    refresh_missions();
    const Conflicts conflicts = find_write_conflicts(store_);
    outcome_.auto_resolved = dismiss_stale(store_, conflicts);
    const Scene scene(store_);
    for (const auto& [key, conflict] : conflicts) tell_conflict(key, conflict);
    for (const auto& [directory, pairs] :
         find_shared_directories(scene.missions, scene.delegations)) {
      tell_directory(directory, pairs);
    }
    for (const WorkerRunRecord& run : scene.workers) tell_silence(run);
    for (const DelegationRecord& it : scene.delegations) tell_silence(it, scene.missions);
    tell_approvals();
    for (const MissionRecord& it : scene.missions) tell_blocked(it);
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
  void raise(ProactiveAlert alert, ActiveThreadEntry thread) {
    thread.assistant_ids = alert.related_assistant_ids;
    thread.item_ids = alert.related_item_ids;
    thread.status = ActiveThreadStatus::conflict;
    thread.updated_at = alert.created_at;
    findings_.push_back({std::move(alert), {}, std::move(thread)});
  }
  void write(Database& database) {
    for (const auto& [alert, subject, thread] : findings_) {
      if (thread) ledger::upsert_active_thread(database, *thread);
      if (auto raised = ledger::raise_alert(database, alert, subject)) {
        outcome_.alerts.push_back(*std::move(raised));
      }
    }
  }

  // A mission may run on in the ledger when nobody works on it any more.
  void refresh_missions() {
    const Scene scene(store_);
    std::set<std::string> busy;
    for (const WorkerRunRecord& run : scene.workers) {
      if (!run.superseded_by) busy.insert(run.mission_id);
    }
    for (const DelegationRecord& it : scene.delegations) {
      if (is_live(it.status)) busy.insert(it.mission_id);
    }
    for (const MissionRecord& mission : scene.missions) {
      if (mission.status != MissionStatus::running || busy.contains(mission.id)) continue;
      try {
        store_.change(ledger::refresh_mission, mission.id);
      } catch (const Failure& failure) {
        log_warning("chief", fill_in("Super-Agent patrol skipped refresh for mission {}: {}",
                                     mission.id, failure.what()));
      }
    }
  }

  void tell_conflict(const std::string& key, const WriteConflict& it) {
    const auto& [first, second, repository, path] = it;
    std::set<std::string> items;
    for (const auto& item : {first.item_id, second.item_id}) {
      if (item) items.insert(*item);
    }
    auto found = alert(ProactiveAlertKind::cross_assistant_conflict, std::string(kScope) + key);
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
    raise(found, ActiveThreadEntry{.id = thread_of_scope(key),
                                   .title = "Overlapping write scope on " + path,
                                   .conflict_note = found.summary});
  }

  void tell_directory(const std::string& directory, const Pairs& pairs) {
    std::set<std::string> ids;
    for (const auto& [delegation, mission] : pairs) ids.insert(delegation->target_assistant_id);
    const auto assistants = sorted_texts(ids);
    const std::string shown = pairs[0].second->workspace_path.value_or(directory);
    auto found = alert(ProactiveAlertKind::cross_assistant_conflict,
                       fill_in("{}{}:{}", kDirectory, directory, joined(assistants, "+")));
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
    const auto time = from_rfc3339(updated_at);
    return time && ledger_time(*time) < stalled_before_;
  }

  void tell_silence(const WorkerRunRecord& run) {
    if (run.status != WorkerRunStatus::running || !is_silent(run.updated_at)) return;
    auto found = alert(ProactiveAlertKind::stalled_worker, std::string(kRun) + run.id);
    found.title = fill_in("Worker {} appears stalled", run.role_name);
    found.summary = fill_in("Task '{}' under {} has had no progress since {}.", run.title,
                            run.lead_assistant_id, run.updated_at);
    found.related_assistant_ids = {run.lead_assistant_id};
    found.related_item_ids = one_or_none(run.item_id);
    found.requires_user_approval = true;
    found.draft_action = Json{{"action", "steer_or_restart"}, {"workerId", run.id}};
    raise(found, {AlertSubject::Kind::run, run.id, run.updated_at});
  }

  void tell_silence(const DelegationRecord& it, const std::vector<MissionRecord>& missions) {
    if ((it.status != DelegationStatus::starting && it.status != DelegationStatus::running) ||
        !is_silent(it.updated_at)) {
      return;
    }
    auto found =
        alert(ProactiveAlertKind::stalled_worker, std::string(kDelegation) + it.delegation_id);
    found.title = fill_in("Delegation '{}' appears stalled", it.title);
    found.summary = fill_in(
        "Delegation to {} has had no update since {}. Inspect the live session or cancel/retry.",
        it.target_assistant_id, it.updated_at);
    found.related_assistant_ids = {it.target_assistant_id};
    const auto mission = std::ranges::find(missions, it.mission_id, &MissionRecord::id);
    if (mission != missions.end()) found.related_item_ids = one_or_none(mission->item_id);
    found.draft_action = Json{{"action", "inspect_delegation"},
                              {"missionId", it.mission_id},
                              {"delegationId", it.delegation_id}};
    raise(found, {AlertSubject::Kind::delegation, it.delegation_id, it.updated_at});
  }

  void tell_approvals() {
    const auto pending = store_.read(ledger::list_approvals, ApprovalStatus::pending);
    if (pending.size() < 2) return;
    std::set<std::string> ids, assistants;
    std::vector<std::string> items;
    for (const ApprovalItem& it : pending) {
      ids.insert(it.id);
      assistants.insert(it.lead_assistant_id);
      if (it.item_id) items.push_back(*it.item_id);
    }
    auto found = alert(ProactiveAlertKind::batch_ready_for_approval,
                       "batch_ready:" + joined(sorted_texts(ids), ","));
    found.severity = "info";
    found.title = fill_in("{} deliverable(s) ready for unified Chief review", pending.size());
    found.summary = fill_in(
        "Consolidated across {} assistant(s). Review and approve in one batch or drill down "
        "individually.",
        assistants.size());
    found.related_assistant_ids = sorted_texts(assistants);
    found.related_item_ids = std::move(items);
    found.draft_action =
        Json{{"action", "open_unified_approval_inbox"}, {"approvalIds", texts(sorted_texts(ids))}};
    raise(found);
  }

  void tell_blocked(const MissionRecord& it) {
    if (it.status != MissionStatus::planned) return;
    std::vector<std::string> lost = it.depends_on_mission_ids;
    std::erase_if(lost, [&](const std::string& id) {
      const auto upstream = store_.read(ledger::find_mission, id);
      return upstream && upstream->status != MissionStatus::failed &&
             upstream->status != MissionStatus::cancelled;
    });
    if (lost.empty()) return;
    auto found = alert(ProactiveAlertKind::stalled_worker, std::string(kBlocked) + it.id);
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
                              {"upstreamMissionIds", texts(lost)}};
    raise(found);
  }

  SuperAgentStore& store_;
  const ChiefConfig& config_;
  const std::string stalled_before_;
  struct Finding {
    ProactiveAlert alert;
    AlertSubject subject;
    std::optional<ActiveThreadEntry> thread;
  };
  std::vector<Finding> findings_;  // are written together
  PatrolOutcome outcome_;
};

// Sets alerts aside for a while. Threads about what is over go with them.
std::vector<DismissedAlert> dismiss(SuperAgentStore& store,
                                    const std::vector<ProactiveAlert>& alerts,
                                    std::optional<std::int64_t> snooze_secs) {
  constexpr std::int64_t kShortest = 60;
  const auto usual = store.read(ledger::read_chief_config).patrol_cooldown_secs;
  const std::string until = time_after(std::max(snooze_secs.value_or(usual), kShortest));
  const auto status = snooze_secs ? ProactiveAlertStatus::snoozed : ProactiveAlertStatus::dismissed;
  std::set<std::string> current;
  if (std::ranges::any_of(alerts, [](const auto& it) { return thread_of(it).has_value(); })) {
    const Scene scene(store);
    current = threads_of(find_shared_directories(scene.missions, scene.delegations),
                         find_write_conflicts(store));
  }
  return store.change([&](Database& database) {
    std::vector<DismissedAlert> dismissed;
    for (const ProactiveAlert& it : alerts) {
      DismissedAlert& one = dismissed.emplace_back();
      one.updated = ledger::set_alert_status(database, it.id, status, until);
      const auto thread = thread_of(it);
      if (one.updated && thread && !current.contains(*thread)) {
        one.resolved_threads = ledger::resolve_active_thread(database, *thread);
      }
    }
    return dismissed;
  });
}

}  // namespace

ProactiveAlert new_alert(const ChiefConfig& config, ProactiveAlertKind kind, std::string key) {
  return {.id = "alt_" + new_hex_id(),
          .kind = kind,
          .dedup_key = std::move(key),
          .severity = "warning",
          .created_at = ledger_time(),
          .cooldown_until = time_after(config.patrol_cooldown_secs)};
}

PatrolOutcome run_chief_patrol(SuperAgentStore& store) {
  const ChiefConfig config = store.read(ledger::read_chief_config);
  if (!config.proactive_enabled) return {};
  return Patrol(store, config).run();
}

std::uint64_t reconcile_stale_alerts(SuperAgentStore& store) {
  return dismiss_stale(store, std::nullopt);
}

DismissedAlert dismiss_alert(SuperAgentStore& store, const std::string& id,
                             std::optional<std::int64_t> snooze_secs) {
  const auto alert = store.read(ledger::find_alert, id);
  return alert ? dismiss(store, {*alert}, snooze_secs)[0] : DismissedAlert();
}

DismissAlertsResult dismiss_active_alerts(SuperAgentStore& store,
                                          std::optional<ProactiveAlertKind> kind,
                                          std::optional<std::int64_t> snooze_secs) {
  DismissAlertsResult result;
  auto alerts = store.read(ledger::list_alerts, ProactiveAlertStatus::active);
  std::erase_if(alerts, [&](const ProactiveAlert& it) { return kind && it.kind != *kind; });
  const auto dismissed = dismiss(store, alerts, snooze_secs);
  for (std::size_t at = 0; at < alerts.size(); ++at) {
    result.resolved_conflict_threads += dismissed[at].resolved_threads;
    if (dismissed[at].updated) result.dismissed_alert_ids.push_back(alerts[at].id);
  }
  result.dismissed_count = result.dismissed_alert_ids.size();
  result.active_alerts = store.read(ledger::list_alerts, ProactiveAlertStatus::active);
  result.active_alert_count = result.active_alerts.size();
  return result;
}

}  // namespace brask
