// or_os_error: names what was being done when the system refuses something.
#pragma once

#include <string>
#include <system_error>

#include "base/failure.h"
#include "base/text/os_error.h"

namespace brask {

// Gives what `work` gives. What the system refuses it is a Failure, which says first what it was
// about, if that is anything: "Failed to read a.txt: Permission denied (os error 13)".
template <class Work>
auto or_os_error(const std::string& what, Work&& work) {
  try {
    return work();
  } catch (const std::system_error& refused) {
    throw Failure((what.empty() ? "" : what + ": ") + os_error(refused.code()));
  }
}

}  // namespace brask
