/*
 * Keeps a bounded list of turn ids, oldest first, and loads it from the session's directory.
 */
#include "sessions/store/retired_turns.h"

#include <algorithm>

#include "base/files/json_file.h"
#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<RetiredTurns>;

bool RetiredTurns::contains(std::string_view turn_id) const {
  return std::ranges::find(turn_ids, turn_id) != turn_ids.end();
}

void RetiredTurns::add(std::string turn_id) {
  constexpr std::size_t kMost = 1000;
  if (contains(turn_id)) return;
  // With 1000 ids held, a new one pushes out the oldest; one already listed returns above and
  // keeps its place.
  if (turn_ids.size() >= kMost) turn_ids.erase(turn_ids.begin());
  turn_ids.push_back(std::move(turn_id));
}

RetiredTurns RetiredTurns::read(const std::filesystem::path& session) {
  try {
    return read_json_file<RetiredTurns>(path(session)).value_or(RetiredTurns());
  } catch (const MalformedJsonFile& malformed) {
    set_aside(path(session), malformed.what());
    return {};
  }
}

}  // namespace brask
