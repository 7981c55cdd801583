/*
 * Takes a decision on an approval through guarded status changes: claim_approval() moves the row
 * to 'applying' under an epoch, checkpoint_merge() records the commit while that claim holds, and
 * finish_approval() writes the outcome and clears the epoch. An UPDATE that matches no row is how
 * a lost claim shows. No function here opens a transaction, so the several writes of one call are
 * a unit only if the caller provides one.
 */
#include "work/chief/ledger/approval_ledger.h"

#include "base/sqlite/columns.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/worker_ledger.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelect = "SELECT " + columns_of<ApprovalItem>() + " FROM approval_queue ";

Failure lost(const std::string& id) { return Failure("Approval is no longer applying: " + id); }

}  // namespace

std::optional<ApprovalItem> find_approval(Database& database, const std::string& id) {
  Query row(database, kSelect + "WHERE id = ?", id);
  return one_row<ApprovalItem>(row);
}

std::vector<ApprovalItem> list_approvals(Database& database,
                                         const std::optional<ApprovalStatus>& status) {
  if (!status) {
    Query rows(database, kSelect + "ORDER BY created_at DESC LIMIT 100");
    return readable_rows<ApprovalItem>(rows);
  }
  Query rows(database, kSelect + "WHERE status = ? ORDER BY created_at", to_word(*status));
  return readable_rows<ApprovalItem>(rows);
}

std::optional<ApprovalItem> claim_approval(Database& database, const std::string& id,
                                           const std::string& epoch) {
  // Read before the update, so that the caller gets the earlier status: 'needs_review' comes back
  // as such although the row now says 'applying'.
  auto approval = find_approval(database, id);
  // An approval without a worker passes the NOT EXISTS, since a NULL worker_id matches no run.
  const auto changed = database.run(
      "UPDATE approval_queue SET status = 'applying', operation_epoch = ? WHERE id = ? AND status "
      "IN ('pending', 'needs_review') AND NOT EXISTS (SELECT 1 FROM worker_runs AS w WHERE w.id = "
      "approval_queue.worker_id AND w.runtime_live = 1)",
      epoch, id);
  if (changed == 0) return std::nullopt;
  return approval;
}

void checkpoint_merge(Database& database, const std::string& id, const std::string& epoch,
                      const std::string& commit) {
  // The cleanup stays 'Not confirmed' until finish_approval() overwrites it; a crash in between
  // leaves the commit on record.
  const auto changed = database.run(
      "UPDATE approval_queue SET git_result = ?, claim_cleanup = 'Not confirmed' "
      "WHERE id = ? AND status = 'applying' AND operation_epoch = ?",
      commit, id, epoch);
  if (changed == 0) throw lost(id);
  // It is no error when this matches nothing: a run in another status stays as it is.
  database.run(
      "UPDATE worker_runs SET status = 'merged', updated_at = ?1, finished_at = ?1 WHERE "
      "status IN ('ready_for_approval', 'stopped') AND id = (SELECT worker_id FROM approval_queue "
      "WHERE id = ?2)",
      ledger_time(), id);
}

void finish_approval(Database& database, const FinishedApproval& finished) {
  const ApprovalItem& it = finished.approval;
  const std::string now = ledger_time();
  // Going back to pending leaves resolved_at NULL; another status gets the time.
  const auto changed = database.run(
      "UPDATE approval_queue SET status = ?, decision_note = ?, git_result = ?, claim_cleanup = ?, "
      "summary = ?, diff_stats = ?, review_snapshot_json = ?, resolved_at = ?, operation_epoch = "
      "NULL "
      "WHERE id = ? AND status = 'applying'",
      to_word(it.status), it.decision_note, it.git_result, it.claim_cleanup, it.summary,
      it.diff_stats, column_value(it.merge_review),
      it.status == ApprovalStatus::pending ? std::nullopt : std::optional(now), it.id);
  if (changed == 0) throw lost(it.id);
  if (finished.worker_status && it.worker_id) {
    database.run(
        "UPDATE worker_runs SET status = ?1, updated_at = ?2, finished_at = ?2 "
        "WHERE id = ?3 AND superseded_by IS NULL",
        to_word(*finished.worker_status), now, *it.worker_id);
    // A next run counts only along with a worker status and a worker. MAX keeps the count from
    // falling: 3 stored and round 2 stays 3.
    if (const auto& next = finished.next_run) {
      supersede_worker(database, *it.worker_id, *next);
      database.run("UPDATE missions SET retry_count = MAX(retry_count, ?) WHERE id = ?",
                   next->retry_round, next->mission_id);
    }
  }
  if (finished.follow_up) insert_row(database, "approval_queue", *finished.follow_up);
  // Comes last, so that it sees the new run and the follow-up.
  refresh_mission(database, it.mission_id);
}

}  // namespace brask::ledger
