// end_marked: ends what was started with a mark in its environment, wherever that runs by now.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/process/process_group.h"

namespace brask {

// Asks all processes to end that have the variable and are meant, and kills what is still there
// after `kTidyUp`. Returns when they have ended. Says since when the oldest has run, in Unix
// seconds; nothing when there was none.
std::optional<std::int64_t> end_marked(const std::string& variable,
                                       const std::function<bool(const MarkedProcess&)>& is_meant);

}  // namespace brask
