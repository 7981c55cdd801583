// ChiefFailure: something that the Chief refuses, and why.
#pragma once

#include "base/failure.h"

namespace brask {

enum class ChiefFault { not_found, forbidden, invalid };

struct ChiefFailure : Failure {
  ChiefFailure(ChiefFault fault, const std::string& text) : Failure(text), fault(fault) {}

  const ChiefFault fault;
};

}  // namespace brask
