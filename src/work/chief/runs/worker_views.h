// Runs and delegations as the user sees them among his workers.
#pragma once

#include "work/chief/records/missions.h"
#include "work/workers/worker_records.h"

namespace brask {

WorkerSummaryView view_of(const WorkerRunRecord& run);
WorkerSummaryView view_of(const DelegationRecord& delegation);

}  // namespace brask
