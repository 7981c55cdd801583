// How far a turn of a session has come.
#pragma once

#include <array>

namespace brask {

enum class TurnStatus { inprogress, completed, error, cancelled };
constexpr auto words(TurnStatus) {
  return std::array{"inprogress", "completed", "error", "cancelled"};
}

}  // namespace brask
