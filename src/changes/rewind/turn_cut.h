// TurnCut: which turns of a session go when the chat goes back.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>

namespace brask {

using TurnIds = std::set<std::string, std::less<>>;

// The application numbers the turns that it stores, and the engine those that it has run. The two
// part as soon as one of them has a turn that the other lacks; so the ids of turns decide.
struct TurnCut {
  TurnIds gone;
  TurnIds kept;  // also those that had begun before, and left the conversation since
  // Of the first turn that goes, as it is stored and as the engine counts. They decide on what
  // nobody knows the turn of, and on turns that were never stored.
  std::uint64_t stored_index = 0;
  std::uint64_t engine_index = 0;

  bool takes(const std::optional<std::string>& turn_id, std::uint64_t index) const {
    if (!turn_id) return index >= stored_index;
    return gone.contains(*turn_id) || (!kept.contains(*turn_id) && index >= engine_index);
  }
};

}  // namespace brask
