// run_to_its_end: a program that changes something, and would leave half of it when it was stopped.
#pragma once

#include <memory>
#include <vector>

#include "base/files/file_lock.h"
#include "base/process/run.h"

namespace brask {

// Locks that a program keeps to its end, also when nobody waits for that any more. Two at most.
using LockedFiles = std::shared_ptr<std::vector<FileLock>>;

// Like run() of a program that reads nothing, but it goes on when this is cancelled, and when we
// end. Nothing that it or its helpers write fails then, and none of it is kept. What it leaves
// running may stay. Only when it takes too long it is ended.
Output run_to_its_end(Command command, const RunLimits& limits, const LockedFiles& locked = {});

}  // namespace brask
