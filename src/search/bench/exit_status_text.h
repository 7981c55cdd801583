// exit_status_text: how a program has ended, for people.
#pragma once

#include <string>

#include "base/process/child.h"

namespace brask::search {

inline std::string exit_status_text(const ExitStatus& status) {
  return status.signal ? "signal: " + std::to_string(status.signal)
                       : "exit status: " + std::to_string(status.code);
}

}  // namespace brask::search
