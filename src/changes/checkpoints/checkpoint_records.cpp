#include "changes/checkpoints/checkpoint_records.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<TurnCheckpointRecord>;
template struct RecordCode<CheckpointIndex>;

TurnCheckpointRecord TurnCheckpointRecord::of(std::string id, const CheckpointMoment& moment,
                                              CheckpointSnapshot snapshot) {
  return {.checkpoint_id = std::move(id),
          .session_id = moment.session_id,
          .turn_id = moment.turn_id,
          .turn_index = moment.turn_index,
          .boundary = moment.boundary,
          .captured_at_ms = snapshot.captured_at_ms,
          .workspace_id = moment.workspace_id,
          .workspace_path = snapshot.workspace_path,
          .quality = snapshot.quality,
          .git_head = snapshot.git_head,
          .checkpoint_commit = snapshot.checkpoint_commit,
          .checkpoint_ref = snapshot.checkpoint_ref,
          .snapshot = std::move(snapshot),
          .notes_tools = true};
}

}  // namespace brask
