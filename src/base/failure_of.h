// For tests: what a Failure says.
#pragma once

#include <string>

#include "base/failure.h"

namespace brask {

// The text of the Failure that `action` throws; empty when it throws none.
std::string failure_of(const auto& action) {
  try {
    action();
    return "";
  } catch (const Failure& failure) {
    return failure.what();
  }
}

}  // namespace brask
