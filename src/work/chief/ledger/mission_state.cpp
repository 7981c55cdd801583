/*
 * Judges a mission by the states of its runs and its delegation, without touching the database.
 * Queued runs that depend on a lost one are stopped first, and so on down the chain; then the
 * first rule that matches gives the status. A mission without runs takes its status from the
 * delegation alone.
 */
#include "work/chief/ledger/mission_state.h"

#include <algorithm>
#include <set>

namespace brask {

MissionStatus mission_status_of(DelegationStatus delegation) {
  switch (delegation) {
    case DelegationStatus::queued:
      return MissionStatus::planned;
    case DelegationStatus::starting:
    case DelegationStatus::running:
    case DelegationStatus::waiting:
      return MissionStatus::running;
    case DelegationStatus::completed:
      return MissionStatus::completed;
    case DelegationStatus::failed:
      return MissionStatus::failed;
    case DelegationStatus::interrupted:
      return MissionStatus::interrupted;
    // Leaves the switch for the last return, so the function gives a value on each path.
    case DelegationStatus::cancelled:
      break;
  }
  return MissionStatus::cancelled;
}

MissionOutlook derive_mission_outlook(MissionFacts facts) {
  using Run = WorkerRunStatus;
  MissionOutlook outlook;
  const auto& delegation = facts.delegation;
  if (facts.runs.empty()) {
    if (delegation) outlook.status = mission_status_of(*delegation);
    return outlook;
  }

  // While the user may still have it repaired, others wait for a failed run.
  std::set<std::string> lost;
  for (const RunState& run : facts.runs) {
    if ((run.status == Run::failed || run.status == Run::stopped) && !run.has_open_approval) {
      lost.insert(run.id);
    }
  }
  // Repeats until a pass stops nothing, as the runs may stand in any order. With c waiting for b,
  // b for a, and a failed, the order c, b, a stops b in the first pass and c in the second.
  for (bool grows = true; grows;) {
    grows = false;
    for (RunState& run : facts.runs) {
      const auto is_lost = [&](const std::string& id) { return lost.contains(id); };
      if (run.status != Run::queued || std::ranges::none_of(run.depends_on, is_lost)) continue;
      run.status = Run::stopped;
      outlook.stopped.push_back(run.id);
      lost.insert(run.id);
      grows = true;
    }
  }

  const auto any = [&](Run status) {
    return std::ranges::find(facts.runs, status, &RunState::status) != facts.runs.end();
  };
  const auto any_live = [&] {
    return std::ranges::any_of(facts.runs, [](const RunState& run) { return is_live(run.status); });
  };
  const auto any_open = [&] {
    return std::ranges::any_of(facts.runs, &RunState::has_open_approval);
  };
  // False without a delegation. The order of the rules below settles mixed states: an interrupted
  // run outweighs a failed one, and a failed one counts only when nothing is queued any more.
  const auto is = [&](DelegationStatus status) { return delegation == status; };
  // The first that holds.
  outlook.status =
      (delegation && is_live(*delegation)) || any_live()           ? MissionStatus::running
      : is(DelegationStatus::queued)                               ? MissionStatus::planned
      : is(DelegationStatus::interrupted) || any(Run::interrupted) ? MissionStatus::interrupted
      : any_open()                                                 ? MissionStatus::needs_approval
      : any(Run::queued)
          ? (facts.waits_for_missions ? MissionStatus::planned : MissionStatus::running)
      : is(DelegationStatus::failed) || any(Run::failed) ? MissionStatus::failed
      : any(Run::ready_for_approval)                     ? MissionStatus::needs_approval
      : any(Run::stopped)                                ? MissionStatus::cancelled
                                                         : MissionStatus::completed;
  return outlook;
}

}  // namespace brask
