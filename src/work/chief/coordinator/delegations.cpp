// How assistants fare who work on a mission alone.
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/coordinator/super_agent_coordinator.h"
#include "work/chief/records/tier_rules.h"

namespace brask {

bool SuperAgentCoordinator::transition(const std::string& id, DelegationStatus status,
                                       const std::optional<std::string>& report) {
  const CancelShield shield;
  if (!store_.change(ledger::transition_delegation, id, status, report)) return false;
  const bool is_done = status == DelegationStatus::completed || status == DelegationStatus::failed;
  if (const auto delegation = store_.read(ledger::find_delegation, id)) {
    if (is_done) {
      try {
        const auto mission = store_.read(ledger::find_mission, delegation->mission_id);
        const auto mandate = store_.read(ledger::delegation_mandate, delegation->mission_id);
        memory_.count_delegation(*delegation, mission ? mission->workspace_path : std::nullopt,
                                 mandate ? mandate->wish.model_id : std::nullopt);
      } catch (const Failure& failure) {
        log_warning("chief", fill_in("Super-Agent failed to roll delegation {} into profile: {}",
                                     id, failure.what()));
      }
    }
    if (status == DelegationStatus::failed || status == DelegationStatus::cancelled) {
      auto given_up = cancel_downstream(
          delegation->mission_id,
          report.value_or(status == DelegationStatus::failed ? "upstream delegation failed"
                                                             : "upstream delegation cancelled"));
      given_up.push_back(delegation->mission_id);
      if (status == DelegationStatus::cancelled) report_neighbours(given_up);
    }
  }
  if (status == DelegationStatus::completed) schedule();
  if (is_done && hands_.report) hands_.report(id);
  if (!is_live(status)) {
    reconcile_alerts(fill_in("delegation {} transitioned to {}", id, to_word(status)));
  }
  return true;
}

std::vector<std::string> SuperAgentCoordinator::settle_turn(const std::string& id,
                                                            DelegationStatus status,
                                                            const std::string& report) {
  if (status == DelegationStatus::completed) {
    const auto delegation = store_.read(ledger::find_delegation, id);
    const auto session = delegation ? filled(delegation->session_id) : std::nullopt;
    if (session && hands_.active_wake_jobs) {
      auto jobs = hands_.active_wake_jobs(*session);
      if (!jobs.empty()) {
        store_.change(ledger::defer_delegation_to_waiting, id,
                      deferred_waiting_report(report, jobs));
        // The last of them may have ended just before that.
        if (hands_.active_wake_jobs(*session).empty()) settle_waiting(*session, std::nullopt);
        return jobs;
      }
    }
  }
  transition(id, status, report);
  return {};
}

DelegationRecord SuperAgentCoordinator::resume_delegation(const std::string& id) {
  store_.change(ledger::resume_delegation, id);
  schedule();
  return store_.read(ledger::find_delegation, id).value();
}

std::vector<DelegationRecord> SuperAgentCoordinator::settle_waiting(
    const std::string& session, const std::optional<std::string>& cancelled) {
  std::vector<DelegationRecord> settled;
  for (DelegationRecord& it : store_.read(ledger::list_delegations, false)) {
    if (it.status != DelegationStatus::waiting || it.session_id != session) continue;
    if (!cancelled && hands_.active_wake_jobs && !hands_.active_wake_jobs(session).empty())
      continue;
    it.status = cancelled ? DelegationStatus::failed : DelegationStatus::completed;
    it.last_report =
        cancelled ? fill_in(
                        "Interrupted: background wake job {} was cancelled and session {} could "
                        "not be woken; the delegation never observed a completed run, so "
                        "downstream stays blocked.",
                        *cancelled, session)
                  : strip_deferred_waiting_suffix(it.last_report.value_or("Completed delegation"));
    try {
      if (transition(it.delegation_id, it.status, it.last_report)) settled.push_back(std::move(it));
    } catch (const Failure& failure) {
      log_warning("chief", fill_in("Super-Agent deferred settlement for delegation {} failed: {}",
                                   it.delegation_id, failure.what()));
    }
  }
  return settled;
}

}  // namespace brask
