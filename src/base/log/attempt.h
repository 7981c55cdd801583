// attempt: for work that keeps nothing else from being done when it fails.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/log/log.h"

namespace brask {

// Does the work. What it throws is logged, with all its causes behind the complaint if there is
// any, and gives false. Cancelled passes, and with attempt<Failure>() whatever else is no Failure,
// such as a full disk.
template <class Caught = std::exception, class Work>
bool attempt(std::string_view target, const std::string& complaint, Work&& work) {
  try {
    work();
    return true;
  } catch (const Caught& failure) {
    log_warning(target, (complaint.empty() ? "" : complaint + ": ") + Failure::chain_of(failure));
    return false;
  }
}

}  // namespace brask
