// How missions are given up, and what becomes of those that waited for them.

#include "base/containers/add_once.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "work/chief/coordinator/alerts.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/records/chief_failure.h"

namespace brask {

namespace {

// Keeps the order of what is there and appends only ids that are new.
void add_missing(std::vector<std::string>& all, const std::vector<std::string>& more) {
  for (const std::string& id : more) add_once(all, id);
}

}  // namespace

// Cancels the mission and its parts in the ledger, then lets everything that depends on them
// follow. The predicate says which statuses may be cancelled, and a mission that is closed already
// can still have parts to stop.
CancelMissionDetailedResult ChiefCoordinator::cancel_mission(
    const std::string& id, const std::optional<std::string>& reason,
    bool (*is_meant)(MissionStatus), bool has_workers) {
  bool is_over = false;
  // One change for the check and the cancelling, so that the status can't become another between
  // them.
  const auto stopped = store_.change([&](Database& database) {
    const auto mission = ledger::find_mission(database, id);
    is_over = mission && is_closed(mission->status);
    if (is_over) {
      auto parts = ledger::stop_parts(database, id, reason, is_meant);
      // For a closed mission this is enough if it had workers or if parts were stopped. Otherwise
      // the check below decides, and refuses unless the predicate accepts the closed status.
      if (has_workers || !parts.missions.empty()) return parts;
    }
    if (mission && !is_meant(mission->status)) {
      throw ChiefFailure(ChiefFault::invalid,
                         fill_in("Mission {} is already {} and cannot be cancelled", id,
                                 to_word(mission->status)));
    }
    // The mission itself comes first in the list, and its parts are added behind it.
    ledger::StoppedParts all{{id}, ledger::cancel_with_reason(database, id, std::nullopt, reason)};
    const auto parts = ledger::cancel_parts(database, id, reason, is_meant);
    add_missing(all.missions, parts.missions);
    add_missing(all.workers, parts.workers);
    return all;
  });
  auto result = follow_cancelled(stopped, filled(reason).value_or("upstream mission cancelled"));
  // A closed mission wasn't stopped just now, yet the caller named it, so it is put in front and
  // the count is taken anew.
  if (is_over) result.cancelled_mission_ids.insert(result.cancelled_mission_ids.begin(), id);
  result.cancelled_count = result.cancelled_mission_ids.size();
  return result;
}

std::vector<std::string> ChiefCoordinator::cancel_parts(const std::string& work,
                                                        const std::string& reason) {
  const auto stopped = store_.change(ledger::cancel_parts, work, std::optional(reason), is_open);
  // Nothing was cancelled, so there is nobody to tell and nothing to schedule.
  if (stopped.missions.empty()) return {};
  return follow_cancelled(stopped, reason).cancelled_worker_ids;
}

// All that comes of missions that are cancelled in the ledger.
CancelMissionDetailedResult ChiefCoordinator::follow_cancelled(const ledger::StoppedParts& stopped,
                                                               const std::string& reason) {
  // The ledger already says that they are cancelled; breaking off here would leave those behind
  // them waiting.
  const CancelShield shield;  // in any case
  CancelMissionDetailedResult result;
  result.cancelled_worker_ids = stopped.workers;
  result.cancelled_mission_ids = stopped.missions;
  for (const std::string& id : stopped.missions) {
    add_missing(result.cascaded_downstream_mission_ids, cancel_downstream(id, reason));
  }
  // Those downstream are in both lists. If A and B are stopped and C waited for A, the cancelled
  // are A, B and C, the cascaded only C, and the count is 3.
  add_missing(result.cancelled_mission_ids, result.cascaded_downstream_mission_ids);
  result.cancelled_count = result.cancelled_mission_ids.size();
  // Last, when the whole chain is cancelled, so that scheduling, reports and alerts start from the
  // final state.
  schedule();
  report_neighbours(result.cancelled_mission_ids);
  reconcile_alerts("cancelling " + joined(stopped.missions, ", "));
  return result;
}

CancelMissionDetailedResult ChiefCoordinator::cancel_interrupted(const std::string& reason) {
  constexpr auto kIsMeant = [](MissionStatus it) { return it == MissionStatus::interrupted; };
  CancelMissionDetailedResult all;
  // The list is read once, but cancelling one mission can change others in it. Each is therefore
  // checked again by cancel_mission, and a refusal is noted as skipped without ending the round.
  for (const MissionRecord& mission : store_.read(ledger::list_missions, false)) {
    if (!kIsMeant(mission.status)) continue;
    try {
      const auto one = cancel_mission(mission.id, reason, kIsMeant);
      add_missing(all.cancelled_mission_ids, one.cancelled_mission_ids);
      add_missing(all.cascaded_downstream_mission_ids, one.cascaded_downstream_mission_ids);
      add_missing(all.cancelled_worker_ids, one.cancelled_worker_ids);
    } catch (const Failure& failure) {
      all.skipped_missions.push_back({mission.id, failure.what()});
    }
  }
  // Counted from the joined list, since adding up the single counts would count a mission twice
  // that two of them reached.
  all.cancelled_count = all.cancelled_mission_ids.size();
  return all;
}

// Others may only have waited for what is gone now.
void ChiefCoordinator::report_neighbours(const std::vector<std::string>& missions) {
  for (const std::string& mission : missions) {
    const auto finished = store_.read(ledger::find_finished_companion, mission);
    // The report is optional and is called only where one has been set.
    if (finished && hands_.report) hands_.report(*finished);
  }
}

// Never fails: the mission is over, whatever becomes of those behind it.
std::vector<std::string> ChiefCoordinator::cancel_downstream(const std::string& upstream,
                                                             const std::string& reason) try {
  const auto cancelled = store_.change(ledger::cancel_downstream_missions, upstream, reason);
  if (cancelled.empty()) return {};
  std::vector<std::string> ids, titles, assistants, items;
  for (const MissionRecord& it : cancelled) {
    ids.push_back(it.id);
    titles.push_back(it.title);
    // Each assistant is named once, however many of the missions are his.
    add_once(assistants, it.lead_assistant_id);
    if (it.item_id) items.push_back(*it.item_id);
  }
  // Guarded by itself: a failure that reached the outer handler would return an empty list
  // although the missions are cancelled.
  attempt("chief", "Super-Agent failed to emit downstream cancellation alert", [&] {
    const auto mission = store_.read(ledger::find_mission, upstream);
    // The id of the upstream mission is part of the key, so each upstream that stops has an alert
    // of its own.
    auto alert = new_alert(store_.read(ledger::read_chief_config),
                           ProactiveAlertKind::stalled_worker, "downstream_cancelled:" + upstream);
    alert.title =
        fill_in("{} chained downstream task(s) cancelled after upstream stopped", ids.size());
    alert.summary = fill_in(
        "Upstream mission '{}' did not complete ({}). Auto-cancelled queued downstream task(s): "
        "{}.",
        mission ? mission->title : upstream, trim(reason), joined(titles, ", "));
    alert.related_assistant_ids = std::move(assistants);
    alert.related_item_ids = std::move(items);
    alert.draft_action = Json{{"action", "inspect_cancelled_chain"},
                              {"upstreamMissionId", upstream},
                              {"cancelledMissionIds", JsonArray(ids.begin(), ids.end())}};
    store_.change(ledger::raise_alert, alert, ledger::AlertSubject());
  });
  return ids;
} catch (const std::exception& failure) {
  log_warning("chief", fill_in("Super-Agent failed to cascade downstream missions for {}: {}",
                               upstream, failure.what()));
  return {};
}

void ChiefCoordinator::reconcile_alerts(const std::string& after) {
  attempt("chief", fill_in("Super-Agent failed to reconcile stale alerts after {}", after),
          [&] { reconcile_stale_alerts(store_); });
}

}  // namespace brask
