// For tests: a new database, and records for it.
#pragma once

#include "base/files/temporary_directory.h"
#include "work/chief/ledger/chief_store.h"
#include "work/chief/ledger/delegation_ledger.h"
#include "work/chief/ledger/mission_ledger.h"

namespace brask {

// Gives each test a store on a fresh file in a directory of its own, with makers of records that
// are complete enough to insert. The static makers just build records, so a test can alter them
// before it hands them to add or delegate, which write them through the store. The looks at a
// status or a worker read the database again and throw when the id is unknown.
struct TestLedger {
  // The order of these members counts: each is built from the one before, and the store is
  // destroyed first, so its file is closed before the directory goes.
  TemporaryDirectory directory;
  const std::filesystem::path file = directory / "ledger.db";
  ChiefStore store{file};

  static MissionRecord mission(const std::string& id, std::vector<std::string> after = {}) {
    // All records share one fixed time, so a query that sorts by time alone leaves their order
    // open.
    return {.id = id,
            .lead_assistant_id = "ann",
            .depends_on_mission_ids = std::move(after),
            .title = "Mission " + id,
            .status = MissionStatus::running,
            .created_at = "2026-01-01T00:00:00.000Z",
            .updated_at = "2026-01-01T00:00:00.000Z"};
  }
  // A run begins as queued and without needs; `after` takes ids of runs, not of missions.
  static WorkerRunRecord run(const std::string& id, const std::string& mission,
                             WorkerRunStatus status = WorkerRunStatus::queued,
                             std::vector<std::string> after = {}) {
    return {.id = id,
            .mission_id = mission,
            .lead_assistant_id = "ann",
            .template_id = "researcher",
            .role_name = "role",
            .title = "Run " + id,
            .engine = "Standard",
            .status = status,
            .depends_on = std::move(after),
            .started_at = "2026-01-01T00:00:00.000Z",
            .updated_at = "2026-01-01T00:00:00.000Z"};
  }

  void add(const MissionRecord& mission, const std::vector<WorkerRunRecord>& runs) {
    store.change(ledger::insert_mission, mission, runs, std::nullopt);
  }
  // Of the Chief, for that conversation of his.
  void delegate(MissionRecord mission, const std::string& delegation, const std::string& workflow,
                const std::string& chief = "chief-session", const std::string& workspace = "ws") {
    // The mission was taken by value, so these marks don't reach the caller's record.
    mission.delegated_by_chief = true;
    if (!workflow.empty()) mission.workflow_id = workflow;
    const DelegationRecord record{.delegation_id = delegation,
                                  .mission_id = mission.id,
                                  .target_assistant_id = "ann",
                                  .status = DelegationStatus::queued,
                                  .title = mission.title,
                                  .created_at = mission.created_at};
    const WorkerMandate mandate{.chief_delivery = ChiefDeliveryTarget{chief, workspace},
                                .goal = mission.title};
    // Mission and delegation go in with one call, without workers; the delegation carries the
    // epoch of this very store.
    store.change(ledger::insert_mission, mission, std::vector<WorkerRunRecord>(),
                 std::optional(ledger::DelegationStart{record, mandate, store.epoch()}));
  }

  MissionStatus status(const std::string& mission) {
    return store.read(ledger::find_mission, mission).value().status;
  }
  WorkerRunRecord worker(const std::string& id) {
    return store.read(ledger::find_worker, id).value();
  }
};

}  // namespace brask
