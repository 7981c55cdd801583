/*
 * Walks the helper directories below a session, depth first, and returns their names, a helper
 * before those that helped it.
 */
#include "agent/subagents/helpers_in.h"

#include <algorithm>
#include <iterator>

#include "base/files/json_file.h"

namespace brask {

namespace {

// The turn in which the helper has helped.
std::string turn_of(const std::filesystem::path& helper) {
  try {
    const auto notes = read_json_file(helper / "metadata.json").value_or(Json());
    return std::string(notes["relationship"]["parentDialogTurnId"].text().value_or(""));
  } catch (const Failure&) {
    return "";  // nobody can tell
  }
}

}  // namespace

std::vector<std::string> helpers_in(const EngineSession& session,
                                    const std::set<std::string, std::less<>>& turns) {
  std::vector<std::string> all;
  // Keeps a session without such a directory from throwing; the loop then has nothing to visit.
  std::error_code none;
  for (const auto& entry : std::filesystem::directory_iterator(session.helpers(), none)) {
    if (!turns.empty() && !turns.contains(turn_of(entry.path()))) continue;
    all.push_back(entry.path().filename());
    // No turns are passed on, as they are those of the outer chat: whoever helped a chosen helper
    // counts.
    std::ranges::move(helpers_in(EngineSession(entry.path())), std::back_inserter(all));
  }
  return all;
}

}  // namespace brask
