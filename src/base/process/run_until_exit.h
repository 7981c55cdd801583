// run_until_exit: a program whose end is the end of all that it has started.
#pragma once

#include "base/process/run.h"

namespace brask {

// As run(), but nobody waits for what the program leaves running: that is killed a moment after the
// program has ended, also when it holds the output open.
Output run_until_exit(Command command, RunLimits limits);

}  // namespace brask
