/*
 * Keeps workflow drafts together with the Chief session they are to report to, and turns a draft
 * into missions. The target is stored beside the draft but isn't part of its record:
 * save_workflow_draft() writes it, and launch_workflow() reads it back and hands it to each
 * mission. Saving may overwrite a draft in any status, whereas discarding and launching need one
 * that is still 'draft'.
 */
#include "work/chief/ledger/draft_ledger.h"

#include "base/sqlite/columns.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelect =
    "SELECT " + columns_of<WorkflowDraftRecord>() + " FROM workflow_drafts ";

// Adds the target's column to those of the draft for a single insert. It holds references, so it
// mustn't outlive the arguments it is made from.
struct StoredDraft {
  const WorkflowDraftRecord& draft;
  const std::optional<ChiefDeliveryTarget>& delivery;

  static void columns(auto& f, auto& it) {
    WorkflowDraftRecord::columns(f, it.draft);
    f("chief_delivery_json", it.delivery);
  }
};

}  // namespace

void save_workflow_draft(Database& database, const WorkflowDraftRecord& draft,
                         const std::optional<ChiefDeliveryTarget>& delivery) {
  // With target A stored on an active draft, saving without a target keeps A, saving with A goes
  // through, and saving with B changes no row and so throws below. A draft that is no longer
  // active takes whatever target is given, even none.
  const auto changed = insert_row(
      database, "workflow_drafts AS old", StoredDraft{draft, delivery},
      "ON CONFLICT(id) DO UPDATE SET " +
          replacing_all_but<WorkflowDraftRecord>({"id", "created_at"}) +
          ", chief_delivery_json = CASE WHEN old.status = 'draft' "
          "THEN COALESCE(excluded.chief_delivery_json, old.chief_delivery_json) ELSE "
          "excluded.chief_delivery_json END WHERE old.status != 'draft' OR old.chief_delivery_json "
          "IS NULL OR excluded.chief_delivery_json IS NULL OR old.chief_delivery_json = "
          "excluded.chief_delivery_json");
  if (changed == 0) {
    throw Failure("Cannot rebind an active workflow draft to another Chief session");
  }
}

std::optional<WorkflowDraftRecord> find_workflow_draft(Database& database, const std::string& id) {
  Query row(database, kSelect + "WHERE id = ?", id);
  return one_row<WorkflowDraftRecord>(row);
}

std::vector<WorkflowDraftRecord> list_open_drafts(Database& database) {
  Query rows(database, kSelect + "WHERE status = 'draft' ORDER BY updated_at DESC LIMIT 64");
  return readable_rows<WorkflowDraftRecord>(rows);
}

bool discard_workflow_draft(Database& database, const std::string& id) {
  return database.run(
             "UPDATE workflow_drafts SET status = 'discarded', updated_at = ? WHERE id = ? AND "
             "status = 'draft'",
             ledger_time(), id) > 0;
}

LaunchedWorkflow launch_workflow(Database& database, WorkflowDraftRecord draft,
                                 const std::string& workflow_id,
                                 std::vector<PlannedMission> missions) {
  const std::string now = ledger_time();
  // The caller's updated_at has to equal the stored one, so a draft that was read before a later
  // change of that time can't be launched, nor one twice.
  Query launched(database,
                 "UPDATE workflow_drafts SET status = 'launched', launched_workflow_id = ?, "
                 "updated_at = ? WHERE id = ? AND status = 'draft' AND updated_at = ? "
                 "RETURNING chief_delivery_json",
                 workflow_id, now, draft.id, draft.updated_at);
  if (!launched.next()) throw Failure("Workflow draft changed or already launched");
  std::optional<ChiefDeliveryTarget> delivery;
  if (const auto stored = launched.optional_text(0)) {
    delivery = parse_record<ChiefDeliveryTarget>(*stored);
  }
  // Ends the statement before the missions are inserted.
  while (launched.next()) {
  }
  for (PlannedMission& planned : missions) {
    // Replaces whatever target the plan came with, and clears it when the draft has none.
    planned.start.mandate.chief_delivery = delivery;
    insert_mission(database, planned.mission, {}, planned.start);
  }
  draft.status = WorkflowDraftStatus::launched;
  draft.launched_workflow_id = workflow_id;
  draft.updated_at = now;
  return {std::move(draft), std::move(missions)};
}

}  // namespace brask::ledger
