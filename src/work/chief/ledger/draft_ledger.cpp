#include "work/chief/ledger/draft_ledger.h"

#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

namespace {

const std::string kSelect = "SELECT " + kDraftColumns + " FROM workflow_drafts ";

}  // namespace

void save_workflow_draft(Database& database, const WorkflowDraftRecord& draft,
                         const std::optional<ChiefDeliveryTarget>& delivery) {
  const auto changed = database.run(
      "INSERT INTO workflow_drafts AS old (" + kDraftColumns +
          ", chief_delivery_json) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
          "ON CONFLICT(id) DO UPDATE SET title = excluded.title, summary = excluded.summary, "
          "source = excluded.source, status = excluded.status, workspace_path = "
          "excluded.workspace_path, project_workspace_id = excluded.project_workspace_id, "
          "steps_json = excluded.steps_json, launched_workflow_id = excluded.launched_workflow_id, "
          "updated_at = excluded.updated_at, chief_delivery_json = CASE WHEN old.status = 'draft' "
          "THEN COALESCE(excluded.chief_delivery_json, old.chief_delivery_json) ELSE "
          "excluded.chief_delivery_json END WHERE old.status != 'draft' OR old.chief_delivery_json "
          "IS NULL OR excluded.chief_delivery_json IS NULL OR old.chief_delivery_json = "
          "excluded.chief_delivery_json",
      draft.id, draft.title, draft.summary, draft.source, to_word(draft.status),
      draft.workspace_path, draft.project_workspace_id, records_json(draft.steps),
      draft.launched_workflow_id, draft.created_at, draft.updated_at,
      delivery ? std::optional(write_record(*delivery)) : std::nullopt);
  if (changed == 0) {
    throw Failure("Cannot rebind an active workflow draft to another Chief session");
  }
}

std::optional<WorkflowDraftRecord> find_workflow_draft(Database& database, const std::string& id) {
  Query row(database, kSelect + "WHERE id = ?", id);
  return one_row(row, read_workflow_draft);
}

std::vector<WorkflowDraftRecord> list_open_drafts(Database& database) {
  Query rows(database, kSelect + "WHERE status = 'draft' ORDER BY updated_at DESC LIMIT 64");
  return all_rows(rows, read_workflow_draft);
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
  while (launched.next()) {
  }
  for (PlannedMission& planned : missions) {
    planned.start.mandate.chief_delivery = delivery;
    insert_mission(database, planned.mission, {}, planned.start);
  }
  draft.status = WorkflowDraftStatus::launched;
  draft.launched_workflow_id = workflow_id;
  draft.updated_at = now;
  return {std::move(draft), std::move(missions)};
}

}  // namespace brask::ledger
