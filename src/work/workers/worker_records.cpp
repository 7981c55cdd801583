#include "work/workers/worker_records.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<WorkerSummaryView>;
template struct RecordCode<WorkerReadView>;
template struct RecordCode<WorkerListFilter>;
template struct RecordCode<WorkerStartRequest>;
template struct RecordCode<WorkerSendRequest>;
template struct RecordCode<WorkerStopRequest>;
template struct RecordCode<WorkerReadRequest>;

}  // namespace brask
