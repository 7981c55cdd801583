// How assistants fare who work on a mission alone.
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/chief/records/tier_rules.h"

namespace brask {

// The ledger decides first: where it refuses the change, false comes back and none of the
// follow-ups run. After that come profile, downstream missions, scheduling, report and alerts, in
// this order.
bool ChiefCoordinator::transition(const std::string& id, DelegationStatus status,
                                  const std::optional<std::string>& report) {
  const CancelShield shield;
  if (!store_.change(ledger::transition_delegation, id, status, report)) return false;
  const bool is_done = status == DelegationStatus::completed || status == DelegationStatus::failed;
  if (const auto delegation = store_.read(ledger::find_delegation, id)) {
    if (is_done) {
      attempt<Failure>(
          "chief", fill_in("Super-Agent failed to roll delegation {} into profile", id), [&] {
            const auto mission = store_.read(ledger::find_mission, delegation->mission_id);
            const auto mandate = store_.read(ledger::delegation_mandate, delegation->mission_id);
            // A mission or mandate that can't be found doesn't stop the count; empty values and
            // Hearers::as_chosen() stand in.
            memory_.count_delegation(*delegation, mission ? mission->workspace_path : std::nullopt,
                                     mandate ? mandate->wish.model_id : std::nullopt,
                                     mandate ? mandate->wish.hearers() : Hearers::as_chosen());
          });
    }
    if (status == DelegationStatus::failed || status == DelegationStatus::cancelled) {
      // The delegation's own report is passed on as the reason; without one, the text tells a
      // failure from a cancel.
      auto given_up = cancel_downstream(
          delegation->mission_id,
          report.value_or(status == DelegationStatus::failed ? "upstream delegation failed"
                                                             : "upstream delegation cancelled"));
      // Its own mission joins the downstream ones, and neighbours hear of a cancel but not of a
      // failure.
      given_up.push_back(delegation->mission_id);
      if (status == DelegationStatus::cancelled) report_neighbours(given_up);
    }
  }
  // What has just completed may be what a queued delegation waits for.
  if (status == DelegationStatus::completed) schedule();
  if (is_done && hands_.report) hands_.report(id);
  if (!is_live(status)) {
    reconcile_alerts(fill_in("delegation {} transitioned to {}", id, to_word(status)));
  }
  return true;
}

void ChiefCoordinator::go_on(const std::string& id) {
  const auto delegation = store_.read(ledger::find_delegation, id);
  // An unknown id, or a delegation that isn't waiting, is passed over in silence.
  if (!delegation || delegation->status != DelegationStatus::waiting) return;
  transition(id, DelegationStatus::running,
             strip_deferred_waiting_suffix(delegation->last_report.value_or("")));
}

DelegationRecord ChiefCoordinator::resume_delegation(const std::string& id) {
  store_.change(ledger::resume_delegation, id);
  schedule();
  // Read again after schedule(), which may have claimed it meanwhile; value() throws if there is
  // no such record.
  return store_.read(ledger::find_delegation, id).value();
}

}  // namespace brask
