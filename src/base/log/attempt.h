// attempt: for work that keeps nothing else from being done when it fails.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/log/log.h"

namespace brask {

// Does the work. A failure is logged, with all its causes behind the complaint if there is any, and
// gives false. Cancelled passes.
template <class Work>
bool attempt(std::string_view target, const std::string& complaint, Work&& work) {
  try {
    work();
    return true;
  } catch (const std::exception& failure) {
    log_warning(target, (complaint.empty() ? "" : complaint + ": ") + Failure::chain_of(failure));
    return false;
  }
}

}  // namespace brask
