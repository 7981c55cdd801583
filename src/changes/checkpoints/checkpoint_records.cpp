#include "changes/checkpoints/checkpoint_records.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<TurnCheckpointRecord>;
template struct RecordCode<CheckpointIndex>;

}  // namespace brask
