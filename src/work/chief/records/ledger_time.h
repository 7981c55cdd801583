// ledger_time: moments as the ledger of the Chief keeps them. All are of one width, so texts are in
// the order of their moments.
#pragma once

#include <chrono>
#include <string>

#include "base/time/rfc3339.h"

namespace brask {

inline std::string ledger_time(Moment moment = std::chrono::system_clock::now()) {
  return to_rfc3339_milliseconds(moment);
}

}  // namespace brask
