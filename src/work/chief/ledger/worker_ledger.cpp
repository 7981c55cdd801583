/*
 * Reads and writes the rows of worker_runs and moves a run from one status to the next. Many
 * updates name in their WHERE the statuses, and often the execution epoch, that they may start
 * from, so a late call matches no row. A reopened run goes on in its own row, while a resumed one
 * gets a new row that the old one points to through superseded_by. Ending, reopening and resuming
 * also touch the approval queue, and refresh the mission after their other writes so that it is
 * worked out from the new rows.
 */
#include "work/chief/ledger/worker_ledger.h"

#include <algorithm>

#include "base/sqlite/columns.h"
#include "base/text/fill_in.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelect = "SELECT " + columns_of<WorkerRunRecord>() + " FROM worker_runs ";
constexpr const char* kOrder = " ORDER BY layer, started_at";

}  // namespace

std::optional<WorkerRunRecord> find_worker(Database& database, const std::string& id) {
  Query row(database, kSelect + "WHERE id = ?", id);
  return one_row<WorkerRunRecord>(row);
}

// Without the finished ones a replaced run is left out too, since supersede_worker() sets it to
// 'stopped'.
std::vector<WorkerRunRecord> list_workers(Database& database, bool include_finished) {
  // The words, so that the index on them serves.
  Query rows(database, kSelect +
                           (include_finished ? ""
                                             : "WHERE status IN ('queued', 'starting', 'running', "
                                               "'waiting', 'ready_for_approval', 'interrupted')") +
                           kOrder);
  return readable_rows<WorkerRunRecord>(rows);
}

std::vector<WorkerRunRecord> list_workers_for_mission(Database& database,
                                                      const std::string& mission_id) {
  Query rows(database, kSelect + "WHERE mission_id = ?" + kOrder, mission_id);
  return readable_rows<WorkerRunRecord>(rows);
}

// The status and the epoch are checked by the update itself, so of two calls for the same start
// only one finds the row still 'starting' and gets true.
bool mark_worker_running(Database& database, const std::string& id, const std::string& epoch) {
  return database.run(
             "UPDATE worker_runs SET status = 'running', runtime_live = 1, updated_at = ? "
             "WHERE id = ? AND status = 'starting' AND execution_epoch = ?",
             ledger_time(), id, epoch) == 1;
}

// Times are compared as text, here and in SQL, so all of them have to come from ledger_time().
// With updated_at at 12:00:21, a call at 12:00:30 changes nothing as the limit is 12:00:20; one at
// 12:00:31 gets through.
std::optional<ActivityReceipt> touch_worker_activity(Database& database, const std::string& id,
                                                     const std::string& epoch,
                                                     const std::string& seen) {
  const auto now = std::chrono::system_clock::now();
  // A time that lies ahead of the clock is cut to now; stored as it is, it would hold off later
  // activity until the clock had caught up.
  const std::string time = std::min(seen, ledger_time(now));
  const auto changed = database.run(
      "UPDATE worker_runs SET updated_at = ?1 WHERE id = ?2 AND execution_epoch = ?3 AND "
      "runtime_live = 1 AND status = 'running' AND superseded_by IS NULL AND updated_at < ?1 AND "
      "updated_at <= ?4",
      time, id, epoch, ledger_time(now - std::chrono::seconds(10)));
  if (changed == 0) return std::nullopt;
  return ActivityReceipt{time, dismiss_stalled_alert(database, "stalled:" + id, time)};
}

void note_engine(Database& database, const std::string& id, const std::string& engine) {
  database.run("UPDATE worker_runs SET engine = ? WHERE id = ?", engine, id);
}

// Empty words set the run back to 'running' and clear the handoff; others make it 'waiting' and
// replace whatever handoff was there. A run that is still 'starting', has ended or has another
// epoch stays as it is.
void hold_up_worker(Database& database, const std::string& id, const std::string& epoch,
                    const std::string& what) {
  const auto waiting = WorkerHandoff{.worker_id = id, .summary = what};
  database.run(
      "UPDATE worker_runs SET status = ?, handoff_json = ?, updated_at = ? WHERE id = ? AND "
      "execution_epoch = ? AND status IN ('running', 'waiting')",
      what.empty() ? "running" : "waiting",
      what.empty() ? std::nullopt : std::optional(write_record(waiting)), ledger_time(), id, epoch);
}

// Also throws for an unknown id and for a run that wasn't to use a worktree, since neither matches
// a row.
void attach_worker_worktree(Database& database, const std::string& id,
                            const std::string& worktree_id, const std::string& path,
                            const std::string& branch) {
  const auto changed = database.run(
      "UPDATE worker_runs SET worktree_id = ?, worktree_path = ?, branch = ?, updated_at = ? "
      "WHERE id = ? AND uses_worktree = 1 AND status IN ('starting', 'running', 'waiting')",
      worktree_id, path, branch, ledger_time(), id);
  if (changed == 0) throw Failure("Cannot attach a worktree to inactive worker " + id);
}

void forget_branch(Database& database, const std::string& id) {
  database.run("UPDATE worker_runs SET branch = NULL WHERE id = ?", id);
}

// The status, times and retry round are taken from `run` as the caller has set them. runtime_live
// isn't touched, so a settled run can still count as live until clear_runtime_live().
bool settle_active_worker(Database& database, const WorkerRunRecord& run,
                          const std::optional<ApprovalItem>& approval) {
  const auto changed = database.run(
      "UPDATE worker_runs SET status = ?, handoff_json = ?, retry_round = ?, updated_at = ?, "
      "finished_at = ? WHERE id = ? AND status IN ('starting', 'running', 'waiting')",
      to_word(run.status), column_value(run.handoff), run.retry_round, run.updated_at,
      run.finished_at, run.id);
  // Leaving before the insert keeps a second call for the same end from asking the user twice.
  if (changed == 0) return false;
  if (approval) insert_row(database, "approval_queue", *approval);
  refresh_mission(database, run.mission_id);
  return true;
}

bool is_runtime_live(Database& database, const std::string& id) {
  return database.number("SELECT 1 FROM worker_runs WHERE id = ? AND runtime_live = 1", id)
      .has_value();
}

// A run without a handoff gets one with the outcome `rejected`. The words are looked for anywhere
// in the summary, so a part of what it says already isn't added, nor are empty words.
void add_last_words(Database& database, const std::string& id, const std::string& words) {
  const auto run = find_worker(database, id);
  if (!run) return;
  WorkerHandoff handoff = run->handoff.value_or(WorkerHandoff{
      .worker_id = id, .mission_id = run->mission_id, .outcome = HandoffOutcome::rejected});
  if (handoff.summary.find(words) != std::string::npos) return;
  if (!handoff.summary.empty()) handoff.summary += "\n";
  handoff.summary += words;
  database.run("UPDATE worker_runs SET handoff_json = ? WHERE id = ?", write_record(handoff), id);
}

// The epoch keeps the late end of an earlier start from clearing the flag of a newer one.
void clear_runtime_live(Database& database, const std::string& id, const std::string& epoch) {
  database.run(
      "UPDATE worker_runs SET runtime_live = 0 WHERE id = ? AND execution_epoch = ? AND "
      "runtime_live = 1",
      id, epoch);
}

// The id may belong to either table, so both are tried. Where the mandate is missing or isn't
// valid JSON the row is passed over, which counts as not added.
bool add_words(Database& database, const std::string& id, const std::string& words, bool is_heard) {
  const auto add = [&](const std::string& table, const std::string& key) {
    return database.run("UPDATE " + table +
                            " SET mandate_json = json_set(mandate_json, '$.summary', "
                            "COALESCE(mandate_json ->> '$.summary', '') || ?) WHERE " +
                            key + " = ? AND (? OR status = 'queued') AND json_valid(mandate_json)",
                        "\nAdded since then: " + words, id, is_heard);
  };
  // A sum and not `||`, which would skip the delegations once a run had matched.
  return add("worker_runs", "id") + add("delegations", "delegation_id") > 0;
}

// Keeps the row but gives it a new epoch, so calls that still carry the old one no longer match.
// The run is then 'starting', and mark_worker_running() with the new epoch takes it further.
std::optional<WorkerRunRecord> reopen_worker(Database& database, const std::string& id,
                                             const std::string& epoch, const std::string& wish) {
  const std::string now = ledger_time();
  const auto changed = database.run(
      "UPDATE worker_runs AS w SET status = 'starting', execution_epoch = ?, updated_at = ?, "
      "finished_at = NULL WHERE id = ? AND status = 'ready_for_approval' AND "
      "runtime_live = 0 AND superseded_by IS NULL AND NOT EXISTS (SELECT 1 FROM approval_queue AS "
      "a WHERE a.worker_id = w.id AND a.status = 'applying')",
      epoch, now, id);
  if (changed == 0) return std::nullopt;
  // Passed as heard because the run is 'starting' by now; add_words() would otherwise take only a
  // queued one. It comes before find_worker() so that the returned record has the wish in its
  // mandate.
  add_words(database, id, wish, true);
  database.run(
      "UPDATE approval_queue SET status = 'superseded', decision_note = ?, resolved_at = ? WHERE "
      "worker_id = ? AND status IN ('pending', 'needs_review')",
      wish, now, id);
  auto run = find_worker(database, id);
  if (run) refresh_mission(database, run->mission_id);
  return run;
}

// Follows superseded_by backwards: if a was replaced by b and b by c, then c leads to b and b to
// a, which nobody points to. The count of runs bounds the steps, so links that form a circle can't
// keep it going.
WorkerRunRecord first_attempt(Database& database, const WorkerRunRecord& run) {
  WorkerRunRecord first = run;
  const auto all = list_workers_for_mission(database, run.mission_id);
  for (std::size_t left = all.size(); left > 0; --left) {
    const auto before = std::ranges::find(all, first.id, &WorkerRunRecord::superseded_by);
    if (before == all.end()) break;
    first = *before;
  }
  return first;
}

// Only queued runs of the same mission are redirected: one that waits for [a, b] waits for [a2, b]
// once a2 replaces a. The old run ends at the moment given by next.updated_at.
void supersede_worker(Database& database, const std::string& old_id, const WorkerRunRecord& next) {
  insert_row(database, "worker_runs", next);
  database.run(
      "UPDATE worker_runs SET status = 'stopped', superseded_by = ?1, updated_at = ?2, "
      "finished_at = ?2 WHERE id = ?3",
      next.id, next.updated_at, old_id);
  for (WorkerRunRecord& waiting : list_workers_for_mission(database, next.mission_id)) {
    if (waiting.status != WorkerRunStatus::queued ||
        std::ranges::find(waiting.depends_on, old_id) == waiting.depends_on.end()) {
      continue;
    }
    std::ranges::replace(waiting.depends_on, old_id, next.id);
    database.run("UPDATE worker_runs SET depends_on_json = ? WHERE id = ?",
                 column_value(waiting.depends_on), waiting.id);
  }
}

// Writes before its last two checks, so when one of those throws, the changes stand unless the
// caller's transaction takes them back.
void resume_attempt(Database& database, const std::string& old_id, const WorkerRunRecord& next) {
  // Two ways lead to a resumable run. In a mission that isn't cancelled it is interrupted, or has
  // failed or stopped with an escalation still pending. In any mission it is stopped and has no
  // approval item other than superseded or conflict_returned ones; having none at all will do.
  const auto resumable = database.number(
      "SELECT 1 FROM worker_runs AS w JOIN missions AS m ON m.id = w.mission_id "
      "WHERE w.id = ? AND w.superseded_by IS NULL AND ((m.status != 'cancelled' AND "
      "(w.status = 'interrupted' OR (w.status IN ('failed', 'stopped') AND EXISTS (SELECT 1 FROM "
      "approval_queue AS a WHERE a.worker_id = w.id AND a.status = 'pending' AND "
      "a.kind = 'escalation')))) OR (w.status = 'stopped' AND NOT EXISTS (SELECT 1 FROM "
      "approval_queue AS a WHERE a.worker_id = w.id AND a.status NOT IN ('superseded', "
      "'conflict_returned'))))",
      old_id);
  if (!resumable) throw Failure(fill_in("Worker {} no longer has a resumable attempt", old_id));
  database.run(
      "UPDATE approval_queue SET status = 'superseded', resolved_at = ? "
      "WHERE worker_id = ? AND status IN ('pending', 'needs_review')",
      next.updated_at, old_id);
  // Has to precede supersede_worker(), which redirects only queued runs: one left 'stopped' here
  // would go on naming the old id. The summary kNeverBegan tells these runs from those that were
  // stopped at work.
  database.run(
      "UPDATE worker_runs SET status = 'queued', handoff_json = NULL, finished_at = NULL, "
      "updated_at = ? WHERE mission_id = ? AND id != ? AND status = 'stopped' AND superseded_by IS "
      "NULL AND json_valid(handoff_json) AND handoff_json ->> '$.summary' = ?",
      next.updated_at, next.mission_id, old_id, kNeverBegan);
  supersede_worker(database, old_id, next);
  // Stopping the last one who worked on a mission has cancelled it.
  database.run("UPDATE missions SET parts_stopped = 0 WHERE id = ?", next.mission_id);
  // Only a cancelled mission is set to 'running' by hand; any other status is left to
  // refresh_mission().
  database.run("UPDATE missions SET status = 'running' WHERE id = ? AND status = 'cancelled'",
               next.mission_id);
  refresh_mission(database, next.mission_id);
  // The new run can come out of the refresh stopped, in which case resuming it has achieved
  // nothing.
  if (find_worker(database, next.id)->status == WorkerRunStatus::stopped) {
    throw Failure(fill_in("Worker {} waits for another who didn't succeed", old_id));
  }
  // Looks at the missions that this one depends on, where the check above was about the run. A
  // list that isn't valid JSON counts as empty instead of failing the query. If several are lost,
  // only one is named.
  Query lost(
      database,
      "SELECT up.title FROM missions AS m, json_each(CASE WHEN json_valid(m.depends_on_json) "
      "THEN m.depends_on_json ELSE '[]' END) AS need JOIN missions AS up ON up.id = "
      "need.value WHERE m.id = ? AND up.status IN ('cancelled', 'failed')",
      next.mission_id);
  if (lost.next()) {
    throw Failure(fill_in("Worker {} would wait for good: \"{}\" has to be resumed first", old_id,
                          lost.text(0)));
  }
}

}  // namespace brask::ledger
