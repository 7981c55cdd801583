// NobodyToAsk: an agent wants to ask its user something, and nobody is there.
#pragma once

#include "base/failure.h"

namespace brask {

struct NobodyToAsk : Failure {
  NobodyToAsk()
      : Failure(
            "Interactive user questions are unavailable in this headless session; ask directly in "
            "your reply.") {}
};

}  // namespace brask
