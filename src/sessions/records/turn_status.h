// How far a turn of a session has come.
#pragma once

#include <array>
#include <utility>

namespace brask {

enum class TurnStatus { inprogress, completed, error, cancelled };
constexpr auto words(TurnStatus) {
  return std::array{"inprogress", "completed", "error", "cancelled"};
}
constexpr auto old_words(TurnStatus) {
  return std::array{std::pair{"inProgress", TurnStatus::inprogress},
                    std::pair{"in_progress", TurnStatus::inprogress},
                    std::pair{"canceled", TurnStatus::cancelled}};
}

}  // namespace brask
