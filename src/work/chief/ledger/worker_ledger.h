// Runs of workers in the Chief's database.
#pragma once

#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

// Says that an agent has done something.
struct ActivityReceipt {
  std::string updated_at;
  bool cleared_stall = false;  // it was thought to be stuck
};

std::optional<WorkerRunRecord> find_worker(Database& database, const std::string& id);
// In the order of their layers and starts, also runs that were replaced by others.
std::vector<WorkerRunRecord> list_workers(Database& database, bool include_finished);
std::vector<WorkerRunRecord> list_workers_for_mission(Database& database,
                                                      const std::string& mission_id);

// False when the run isn't to begin in this process, or any more.
bool mark_worker_running(Database& database, const std::string& id, const std::string& epoch);
// Counts once in ten seconds; nothing otherwise. `seen` is a ledger_time().
std::optional<ActivityReceipt> touch_worker_activity(Database& database, const std::string& id,
                                                     const std::string& epoch,
                                                     const std::string& seen);
// Who runs it in the end.
void note_engine(Database& database, const std::string& id, const std::string& engine);
// What a run waits for that only somebody else can end. It works on when there is nothing more.
void hold_up_worker(Database& database, const std::string& id, const std::string& epoch,
                    const std::string& what);
// Throws Failure when the run doesn't work any more.
void attach_worker_worktree(Database& database, const std::string& id,
                            const std::string& worktree_id, const std::string& path,
                            const std::string& branch);

// For a run that has left nothing: another may get a branch of that name.
void forget_branch(Database& database, const std::string& id);

// Notes the end of a run, with what the user is asked about it. False, and nothing changes, when it
// has ended already.
bool settle_active_worker(Database& database, const WorkerRunRecord& run,
                          const std::optional<ApprovalItem>& approval);
// Whether an agent may still be at work for the run, here or in another process, whatever its
// status is.
bool is_runtime_live(Database& database, const std::string& id);
// Adds a sentence to what a run says at its end, unless it says that already.
void add_last_words(Database& database, const std::string& id, const std::string& words);
void clear_runtime_live(Database& database, const std::string& id, const std::string& epoch);

// Keeps what a run or a delegation was told in what it is to do, for whoever takes its place. One
// that hasn't heard the words gets to know them only as long as it has yet to begin: false, and
// nothing changes, when it won't.
bool add_words(Database& database, const std::string& id, const std::string& words, bool is_heard);

// Has a worker who has delivered go on in his session with what the user wants besides. What was
// asked of the user is asked anew when he is done. Nothing when that is being decided, or is over.
std::optional<WorkerRunRecord> reopen_worker(Database& database, const std::string& id,
                                             const std::string& epoch, const std::string& wish);

// The first attempt at what a run is to do, which has what the user wanted in his own words.
WorkerRunRecord first_attempt(Database& database, const WorkerRunRecord& run);

// Another run takes the place of an old one, also for those who wait for it.
void supersede_worker(Database& database, const std::string& old_id, const WorkerRunRecord& next);
// As supersede_worker(), for a run that was interrupted or stopped, or waits for the user after a
// failure. Those who were stopped only since they waited for it wait again. Throws Failure for all
// others, such as one whose work was rejected.
void resume_attempt(Database& database, const std::string& old_id, const WorkerRunRecord& next);

}  // namespace brask::ledger
