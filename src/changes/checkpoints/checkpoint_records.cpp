/*
 * Makes the JSON code of the stored checkpoint records, and reckons the machine's start as wall
 * time less the time since boot.
 */
#include "changes/checkpoints/checkpoint_records.h"

#include <ctime>

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<TurnCheckpointRecord>;
template struct RecordCode<CheckpointIndex>;

std::int64_t started_at_ms() {
  struct timespec running = {};
  ::clock_gettime(CLOCK_BOOTTIME, &running);
  return unix_milliseconds() - running.tv_sec * 1000 - running.tv_nsec / 1'000'000;
}

}  // namespace brask
