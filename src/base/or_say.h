// or_say: names what was being done when something fails.
#pragma once

#include <string>

#include "base/failure.h"

namespace brask {

// Gives what `work` gives. A failure of it says first what it was about.
template <class Work>
auto or_say(const std::string& what, Work&& work) {
  try {
    return work();
  } catch (const std::exception& failure) {
    throw Failure(what + ": " + failure.what());
  }
}

}  // namespace brask
