/*
 * Finds out which alerts and conflict threads are still true, and sets the others aside. The
 * subject of an alert is taken from its key or its proposed action, and for a conflict turned into
 * the id of a thread; that is compared with the present scene. Judging comes first, and the writes
 * then go into one change of the store. What is set aside on request stays away for a time, while
 * a stale alert gets a cooldown in the past.
 */
#include "work/chief/coordinator/alerts.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/text/filled.h"
#include "work/chief/coordinator/scene.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/delegation_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/worker_ledger.h"
#include "work/chief/records/ledger_time.h"

namespace brask {

namespace {

using Conflicts = std::map<std::string, WriteConflict>;

std::optional<std::string> directory_of(const ProactiveAlert& alert) {
  if (!alert.dedup_key.starts_with(AlertKey::kDirectory)) return std::nullopt;
  // The path in the proposed action goes first; the key is cut up only when there is none.
  const Json action = alert.draft_action.value_or(Json());
  std::string directory = normalize_conflict_dir(action["path"].text().value_or(""));
  if (directory.empty()) {
    const std::string_view rest =
        std::string_view(alert.dedup_key).substr(AlertKey::kDirectory.size());
    // Drops what follows the last colon: "/src/app:x" behind the beginning gives "/src/app".
    // Without a colon rfind() returns npos, and the whole rest is taken.
    directory = normalize_conflict_dir(rest.substr(0, rest.rfind(':')));
  }
  return filled(directory);
}

std::optional<std::string> scope_of(const ProactiveAlert& alert) {
  if (!alert.dedup_key.starts_with(AlertKey::kScope)) return std::nullopt;
  const std::string rest = alert.dedup_key.substr(AlertKey::kScope.size());
  // A rest that begins with "scope:" is the scope itself and keeps its colons, so "scope:a:b"
  // stays whole. Any other loses its last piece: "a:b" becomes "a".
  return filled(rest.starts_with("scope:") ? rest : rest.substr(0, rest.rfind(':')));
}

// The thread that goes with an alert about a conflict.
std::optional<std::string> thread_of(const ProactiveAlert& alert) {
  if (const auto directory = directory_of(alert)) return thread_of_directory(*directory);
  const auto scope = scope_of(alert);
  return scope ? std::optional(thread_of_scope(*scope)) : std::nullopt;
}

// Whether what an alert is about still goes on. `conflicts` has the threads of all conflicts now.
bool goes_on(const ProactiveAlert& alert, Database& database, const Scene& scene,
             const std::set<std::string>& conflicts) {
  const Json action = alert.draft_action.value_or(Json());
  // The id behind the beginning of the key, or else in what is proposed.
  const auto subject = [&](std::string_view beginning, const char* member) {
    if (alert.dedup_key.starts_with(beginning)) return alert.dedup_key.substr(beginning.size());
    return std::string(action[member].text().value_or(""));
  };
  if (alert.kind == ProactiveAlertKind::cross_assistant_conflict) {
    const auto thread = thread_of(alert);
    // An alert whose thread can't be made out is kept, as nothing shows that it is over.
    return !thread || conflicts.contains(*thread);
  }
  if (alert.kind == ProactiveAlertKind::batch_ready_for_approval) {
    const JsonArray* const ids = action["approvalIds"].array();
    // One open approval is enough to keep the alert. Without a list it stays too, but an empty
    // list ends it.
    return !ids || std::ranges::any_of(*ids, [&](const Json& id) {
      const auto approval = ledger::find_approval(database, std::string(id.text().value_or("")));
      return approval && (approval->status == ApprovalStatus::pending ||
                          approval->status == ApprovalStatus::needs_review);
    });
  }
  if (alert.dedup_key.starts_with(AlertKey::kBlocked)) {
    const auto found = std::ranges::find(
        scene.missions, alert.dedup_key.substr(AlertKey::kBlocked.size()), &MissionRecord::id);
    // The alert ends when the mission has left the planned state or is no longer in the scene.
    return found != scene.missions.end() && found->status == MissionStatus::planned;
  }
  // The first id found decides: an alert with a delegation isn't checked for its worker any more.
  // An empty id means that the alert isn't about a delegation.
  if (const std::string id = subject(AlertKey::kDelegation, "delegationId"); !id.empty()) {
    const auto found = std::ranges::find(scene.delegations, id, &DelegationRecord::delegation_id);
    return found != scene.delegations.end() && (found->status == DelegationStatus::starting ||
                                                found->status == DelegationStatus::running);
  }
  if (const std::string id = subject(AlertKey::kRun, "workerId"); !id.empty()) {
    const auto found = std::ranges::find(scene.workers, id, &WorkerRunRecord::id);
    return found != scene.workers.end() && found->status == WorkerRunStatus::running;
  }
  return true;
}

// Sets alerts aside for a while. Threads about what is over go with them.
DismissedAlerts dismiss(ChiefStore& store, const std::vector<ProactiveAlert>& alerts,
                        std::optional<std::int64_t> snooze_secs) {
  constexpr std::int64_t kShortest = 60;
  const auto usual = store.read(ledger::read_chief_config).patrol_cooldown_secs;
  // A snooze of 10 seconds becomes 60. Without one the usual cooldown counts, with the same lower
  // limit.
  const std::string until = ledger_time_after(std::max(snooze_secs.value_or(usual), kShortest));
  const auto status = snooze_secs ? ProactiveAlertStatus::snoozed : ProactiveAlertStatus::dismissed;
  std::set<std::string> current;
  // Conflicts are looked for only if an alert has a thread; otherwise `current` stays empty and is
  // never asked. This comes before the change, as both searches go to the store themselves.
  if (std::ranges::any_of(alerts, [](const auto& it) { return thread_of(it).has_value(); })) {
    current = conflict_threads(Scene(store), find_write_conflicts(store));
  }
  return store.change([&](Database& database) {
    DismissedAlerts dismissed;
    for (const ProactiveAlert& it : alerts) {
      // An alert whose status wasn't set is not reported, and its thread is left as it is.
      if (!ledger::set_alert_status(database, it.id, status, until)) continue;
      dismissed.ids.push_back(it.id);
      const auto thread = thread_of(it);
      // While the conflict goes on its thread stays open, even though the alert is out of sight.
      if (thread && !current.contains(*thread)) {
        dismissed.resolved_threads += ledger::resolve_active_thread(database, *thread);
      }
    }
    return dismissed;
  });
}

}  // namespace

std::string ledger_time_after(std::int64_t seconds) {
  // 3,153,600,000 seconds either way, more than 32 bits hold, hence the LL. The limit keeps the
  // sum within the range of the clock; negative values are allowed and give a time in the past.
  constexpr std::int64_t kMost = 100LL * 365 * 24 * 3600;
  return ledger_time(std::chrono::system_clock::now() +
                     std::chrono::seconds(std::clamp(seconds, -kMost, kMost)));
}

// The key should start with one of the AlertKey beginnings if the alert is to be matched with its
// subject later: directory_of(), scope_of() and goes_on() read it from there.
ProactiveAlert new_alert(const ChiefConfig& config, ProactiveAlertKind kind, std::string key) {
  return {.id = "alt_" + new_hex_id(),
          .kind = kind,
          .dedup_key = std::move(key),
          .severity = "warning",
          .created_at = ledger_time(),
          .cooldown_until = ledger_time_after(config.patrol_cooldown_secs)};
}

// Gives the number of alerts dismissed plus that of the threads resolved by themselves. Conflicts
// that the caller already has can be passed as `known`, which spares a second search.
std::uint64_t reconcile_stale_alerts(ChiefStore& store, const std::optional<Conflicts>& known) {
  const auto alerts = store.read(ledger::list_alerts, ProactiveAlertStatus::active);
  const auto threads = store.read(ledger::list_open_threads);
  // Alerts of other kinds are never ended here.
  const auto matters = [](const ProactiveAlert& it) {
    return it.kind == ProactiveAlertKind::cross_assistant_conflict ||
           it.kind == ProactiveAlertKind::stalled_worker ||
           it.kind == ProactiveAlertKind::batch_ready_for_approval;
  };
  const auto is_conflict = [](const ActiveThreadEntry& it) {
    return it.status == ActiveThreadStatus::conflict;
  };
  // With nothing to judge, neither the scene nor the conflicts are worked out.
  if (std::ranges::none_of(alerts, matters) && std::ranges::none_of(threads, is_conflict)) return 0;

  const Scene scene(store);
  const bool about_scopes =
      std::ranges::any_of(
          alerts, [](const auto& it) { return it.dedup_key.starts_with(AlertKey::kScope); }) ||
      std::ranges::any_of(threads,
                          [](const auto& it) { return it.id.starts_with("thr_conflict_"); });
  // Write conflicts matter only to scopes. If no alert or thread is about one, an empty map does.
  const Conflicts conflicts = known          ? *known
                              : about_scopes ? find_write_conflicts(store)
                                             : Conflicts();
  const auto current = conflict_threads(scene, conflicts);

  // Begins with all active alerts; the ones that don't matter here or still go on are then taken
  // out.
  std::vector<ProactiveAlert> stale = alerts;
  // In one go: alerts name many approvals, and everybody wants to read the store.
  store.look([&](Database& database) {
    return std::erase_if(stale, [&](const ProactiveAlert& it) {
      return !matters(it) || goes_on(it, database, scene, current);
    });
  });
  std::vector<std::string> over;
  for (const ActiveThreadEntry& thread : threads) {
    const bool is_ours =
        thread.id.starts_with("thr_dir_conflict_") || thread.id.starts_with("thr_conflict_");
    // Threads without an alert can be over as well. Those with other beginnings are left alone,
    // whatever their status.
    if (is_conflict(thread) && is_ours && !current.contains(thread.id)) over.push_back(thread.id);
  }
  if (stale.empty() && over.empty()) return 0;
  const std::string before = ledger_time_after(-1);  // so that it may come again at once
  return store.change([&](Database& database) {
    std::uint64_t count = 0;
    for (const ProactiveAlert& it : stale) {
      count += ledger::set_alert_status(database, it.id, ProactiveAlertStatus::dismissed, before);
      // Not added to the count, since its alert has been counted already.
      if (const auto thread = thread_of(it)) ledger::resolve_active_thread(database, *thread);
    }
    for (const std::string& id : over) count += ledger::resolve_active_thread(database, id);
    return count;
  });
}

Json DismissedAlerts::describe(ChiefStore& store) const {
  // Read anew, so the list shows what is active when this is called and not when the alerts were
  // dismissed.
  const auto left = store.read(ledger::list_alerts, ProactiveAlertStatus::active);
  return {{"dismissedCount", ids.size()},
          {"dismissedAlertIds", JsonArray(ids.begin(), ids.end())},
          {"resolvedConflictThreads", resolved_threads},
          {"activeAlertCount", left.size()},
          {"activeAlerts", to_json(left)}};
}

DismissedAlerts dismiss_alert(ChiefStore& store, const std::string& id,
                              std::optional<std::int64_t> snooze_secs) {
  const auto alert = store.read(ledger::find_alert, id);
  // An unknown id isn't an error: the result is just empty.
  return alert ? dismiss(store, {*alert}, snooze_secs) : DismissedAlerts();
}

DismissedAlerts dismiss_active_alerts(ChiefStore& store, std::optional<ProactiveAlertKind> kind,
                                      std::optional<std::int64_t> snooze_secs) {
  auto alerts = store.read(ledger::list_alerts, ProactiveAlertStatus::active);
  // Without a kind nothing is taken out, and all active alerts are set aside.
  std::erase_if(alerts, [&](const ProactiveAlert& it) { return kind && it.kind != *kind; });
  return dismiss(store, alerts, snooze_secs);
}

}  // namespace brask
