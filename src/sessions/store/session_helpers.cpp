/*
 * Gathers the ids of all subagent sessions below a session, breadth first: direct ones if `helped`
 * accepts their turn, deeper ones whatever their turn.
 */
#include "sessions/store/session_helpers.h"

#include <algorithm>

namespace brask {

std::vector<std::string> helpers_of(const std::string& session_id,
                                    std::span<const SessionRecord> sessions,
                                    const std::function<bool(const std::string&)>& helped) {
  std::vector<std::string> helpers;
  const auto add_helpers = [&](const std::string& parent, const auto& is_wanted) {
    for (const SessionRecord& session : sessions) {
      const SessionMetadata& it = *session;
      const auto& link = it.relationship;
      if (link && link->kind == SessionRelationshipKind::subagent &&
          link->parent_session_id == parent && it.session_id != session_id &&
          std::ranges::find(helpers, it.session_id) == helpers.end() &&
          is_wanted(link->parent_dialog_turn_id.value_or(""))) {
        helpers.push_back(it.session_id);
      }
    }
  };
  add_helpers(session_id, helped);
  for (std::size_t at = 0; at < helpers.size(); ++at) {
    // A copy, because push_back may move the strings while add_helpers still compares with
    // `parent`. The loop ends even if sessions name each other as parents, since no id is added
    // twice.
    const std::string parent = helpers[at];
    add_helpers(parent, [](const std::string&) { return true; });
  }
  return helpers;
}

}  // namespace brask
