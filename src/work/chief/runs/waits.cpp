/*
 * Explains to the user why queued runs and delegations haven't begun. It goes through the possible
 * reasons in a fixed order: unfinished missions, earlier runs of the same work, others writing to
 * the same files, and last the limit on writers. Since emplace() never replaces an entry, that
 * order is the order of importance, and moving a step changes what the user reads. What isn't
 * queued gets no entry.
 */
#include "work/chief/runs/waits.h"

#include <algorithm>

#include "base/text/fill_in.h"
#include "work/chief/ledger/delegation_ledger.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/worker_claims.h"
#include "work/chief/ledger/worker_ledger.h"

namespace brask {

namespace {

// Nothing when that is done. The status has words that the user knows.
std::optional<std::string> wait_for_mission(const MissionRecord& it) {
  switch (it.status) {
    case MissionStatus::completed:
      return std::nullopt;
    case MissionStatus::needs_approval:
      return fill_in("Waits for the user's decision on \"{}\"", it.title);
    case MissionStatus::interrupted:
    case MissionStatus::failed:
    case MissionStatus::cancelled:
      // "Was" fits before "interrupted" and "cancelled", but a failure needs words of its own, as
      // "was failed" would read wrongly.
      return fill_in("Waits for \"{}\", which {}", it.title,
                     it.status == MissionStatus::failed ? "has failed"
                                                        : "was " + std::string(to_word(it.status)));
    default:
      return fill_in("Waits for \"{}\"", it.title);
  }
}

}  // namespace

std::map<std::string, std::string> find_waits(ChiefStore& store) {
  std::map<std::string, std::string> waits;  // the first reason of each
  const auto runs = store.read(ledger::list_workers, false);
  // The pointer leads into the list above, which stays unchanged until the function returns. It is
  // null for a run that isn't in that list.
  const auto find = [&](const std::string& id) {
    const auto found = std::ranges::find(runs, id, &WorkerRunRecord::id);
    return found == runs.end() ? nullptr : &*found;
  };
  // Serves runs and delegations alike. A mission that can't be found, on either side of the
  // dependency, gives no reason to wait.
  const auto note_missions = [&](const std::string& id, const std::string& mission_id) {
    const auto mission = store.read(ledger::find_mission, mission_id);
    if (!mission) return;
    for (const std::string& before : mission->depends_on_mission_ids) {
      const auto needed = store.read(ledger::find_mission, before);
      if (const auto wait = needed ? wait_for_mission(*needed) : std::nullopt) {
        waits.emplace(id, *wait);
      }
    }
  };
  bool may_conflict = false;
  for (const WorkerRunRecord& run : runs) {
    if (run.status != WorkerRunStatus::queued) continue;
    // Notes whether a queued run will write in a worktree. Only such runs can get the two reasons
    // at the end.
    may_conflict |= run.uses_worktree;
    note_missions(run.id, run.mission_id);
    for (const std::string& id : run.depends_on) {
      const WorkerRunRecord* const before = find(id);
      if (!before) continue;
      // The work of that run is done and only the user can move things on, so the text must not
      // suggest waiting for the worker.
      const bool is_delivered = before->status == WorkerRunStatus::ready_for_approval;
      waits.emplace(run.id, fill_in(is_delivered ? "Waits for the user's decision on \"{}\""
                                                 : "Waits for \"{}\"",
                                    before->title));
    }
  }
  for (const DelegationRecord& it : store.read(ledger::list_delegations, false)) {
    if (it.status == DelegationStatus::queued) note_missions(it.delegation_id, it.mission_id);
  }
  // Spares the search for conflicts and the reading of the limit when no queued run could be held
  // up by either.
  if (!may_conflict) return waits;

  // Looks at one direction only and is therefore called twice for each conflict. If A is queued
  // and B is live, the call with A first notes A, and the one with B first finds nothing to note
  // unless B is queued too.
  const auto note_conflict = [&](const WriteOwner& one, const WriteOwner& other) {
    const WorkerRunRecord* const waiting = find(one.worker_id);
    const WorkerRunRecord* const working = find(other.worker_id);
    if (!waiting || !working || waiting->status != WorkerRunStatus::queued) return;
    if (!is_live(working->status)) return;
    waits.emplace(waiting->id,
                  fill_in("Waits for \"{}\", who may write to the same files", working->title));
  };
  for (const auto& [key, conflict] : find_write_conflicts(store)) {
    note_conflict(conflict.first, conflict.second);
    note_conflict(conflict.second, conflict.first);
  }
  const auto most = store.read(ledger::read_chief_config).max_concurrent_write_workers;
  const std::uint64_t writing = std::ranges::count_if(
      runs, [](const auto& it) { return it.uses_worktree && is_live(it.status); });
  for (const WorkerRunRecord& run : runs) {
    // With a limit of 2, a queued writer waits when 2 are writing, but gets no entry from here
    // when 1 is. A more specific reason found earlier stays.
    if (run.status != WorkerRunStatus::queued || !run.uses_worktree || writing < most) continue;
    waits.emplace(run.id, fill_in("Waits until one of {} others is done, since no more may write "
                                  "at the same time",
                                  writing));
  }
  return waits;
}

}  // namespace brask
