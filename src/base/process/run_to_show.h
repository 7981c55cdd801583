// run_to_show: a program whose output people read.
#pragma once

#include "base/process/run.h"

namespace brask {

// Like run(), but of what is too long the end is kept as well as the beginning, since that tells
// how it went. The text says how much is missing between.
Output run_to_show(Command command, const RunLimits& limits = {});

}  // namespace brask
