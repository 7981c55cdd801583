// run_to_its_end: a program that changes something, and would leave half of it when it was stopped.
#pragma once

#include "base/process/run.h"

namespace brask {

// Like run(), but the program goes on when this is cancelled, and when we end. Nothing that it or
// its helpers write fails then, and none of it is kept. What it leaves running may stay. Only when
// it takes too long, or writes too much, it is ended.
Output run_to_its_end(Command command, const RunLimits& limits);

}  // namespace brask
