// Missions in the Chief's database: from their beginning until they are over, or given up.
#pragma once

#include <set>
#include <string>

#include "base/sqlite/database.h"
#include "settings/project_move.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

// What an assistant is to do alone.
struct DelegationStart {
  DelegationRecord delegation;
  WorkerMandate mandate;
  std::string epoch;
};

void insert_mission(Database& database, const MissionRecord& mission,
                    const std::vector<WorkerRunRecord>& workers,
                    const std::optional<DelegationStart>& delegation);

std::optional<MissionRecord> find_mission(Database& database, const std::string& id);
// The latest change first.
std::vector<MissionRecord> list_missions(Database& database, bool include_closed);

// Last words of a run that was stopped since others were, for whom it waited.
inline constexpr const char* kNeverBegan =
    "Worker did not start because a prerequisite did not succeed";

// Brings a mission in line with the work on it, and what the user is offered to resume. Whoever
// changes a run, a delegation or an approval does this as well. A mission that was cancelled stays
// so, unless somebody resumes a run of it.
void refresh_mission(Database& database, const std::string& id);

// Adds a worker. One that looks at what others have done waits for all who still can finish it.
// Throws Failure when the mission is over.
WorkerRunRecord reinforce_mission(Database& database, WorkerRunRecord run);
std::optional<WorkerMandate> delegation_mandate(Database& database, const std::string& mission_id);

// Stops the work on a mission, or only one of its runs. Gives the runs, and then the delegations,
// that this has stopped. Throws Failure while an approval is being carried out.
std::vector<std::string> cancel_with_reason(Database& database, const std::string& mission_id,
                                            const std::optional<std::string>& worker_id,
                                            const std::optional<std::string>& reason);
// The same for all open missions that were begun for that work, be it a mission or a worker, but
// for those where `is_meant` says no or an approval is being carried out.
struct StoppedParts {
  std::vector<std::string> missions;
  std::vector<std::string> workers;  // delegations as well
};
StoppedParts cancel_parts(Database& database, const std::string& work,
                          const std::optional<std::string>& reason,
                          bool (*is_meant)(MissionStatus));
// The same for a mission that is over, while what was begun for it goes on.
StoppedParts stop_parts(Database& database, const std::string& mission_id,
                        const std::optional<std::string>& reason, bool (*is_meant)(MissionStatus));
// Whether somebody has stopped that mission or worker, and nobody goes on with it.
bool was_stopped(Database& database, const std::string& work);
// Missions that only waited for this one, and those that waited for them.
std::vector<MissionRecord> cancel_downstream_missions(Database& database,
                                                      const std::string& upstream_id,
                                                      const std::string& reason);

// Brings all up to date that is known of a project whose folder was renamed.
void follow_project(Database& database, const ProjectMove& move);

struct Reconciled {
  std::vector<WorkerRunRecord> interrupted;
  std::vector<ApprovalItem> unfinished;  // approvals that somebody was carrying out
  std::vector<DelegationRecord> delegations;
};
// Interrupts all work that belongs to none of these processes, and gives what that was.
Reconciled reconcile_with_living(Database& database, const std::set<std::string>& epochs);

// For conditions: whether a mission "m" has everything that it builds on.
inline const std::string kMissionMayBegin =
    "NOT EXISTS (SELECT 1 FROM json_each(CASE WHEN json_valid(m.depends_on_json) THEN "
    "m.depends_on_json ELSE '[]' END) AS up WHERE NOT EXISTS "
    "(SELECT 1 FROM missions AS done WHERE done.id = up.value AND done.status = 'completed'))";

}  // namespace brask::ledger
