/*
 * Links sessions to their parents by id and answers who descends from whom. The constructor turns
 * ids into places, and root_of() and descent() then walk these places up or down. Stored parents
 * may form a circle, so each walk has its own way to end.
 */
#include "sessions/catalog/families.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

namespace brask {

// Only a span of the sessions is kept, so the records must outlive this object and stay in their
// order.
SessionFamilies::SessionFamilies(std::span<const SessionRecord> sessions, ParentOf parent_of)
    : sessions_(sessions), parents_(sessions.size(), kNone), children_(sessions.size()) {
  std::unordered_map<std::string_view, std::size_t> places;
  for (std::size_t at = 0; at < sessions.size(); ++at) places[sessions[at]->session_id] = at;
  for (std::size_t at = 0; at < sessions.size(); ++at) {
    const auto parent = ((*sessions[at]).*parent_of)();
    const auto place = parent ? places.find(*parent) : places.end();
    if (place == places.end()) continue;
    parents_[at] = place->second;
    children_[place->second].push_back(at);
  }

  std::vector<bool> is_top(sessions.size());
  std::vector<std::size_t> met_from(sessions.size(), kNone);  // the way up on which it was met
  for (std::size_t start = 0; start < sessions.size(); ++start) {
    std::size_t at = start;
    // Each walk marks its sessions and stops at a marked one, so no session is marked twice.
    for (; met_from[at] == kNone; at = parents_[at]) {
      met_from[at] = start;
      if (parents_[at] != kNone) continue;
      is_top[at] = true;
      break;
    }
    // Meeting a mark of the same walk means that it has run into a circle. If a has the parent b,
    // and b and c are each other's parents, the walk from a ends at b, and b or c becomes the top.
    if (is_top[at] || met_from[at] != start) continue;
    std::size_t first = at;
    for (std::size_t next = parents_[at]; next != at; next = parents_[next]) {
      if (sessions[next]->session_id < sessions[first]->session_id) first = next;
    }
    is_top[first] = true;
  }
  for (std::size_t at = 0; at < sessions.size(); ++at) {
    if (is_top[at]) top_.push_back(at);
  }
}

std::size_t SessionFamilies::root_of(std::size_t session) const {
  std::size_t at = session;
  for (std::size_t steps = 0; parents_[at] != kNone; ++steps) {
    // Without a circle there are fewer steps up than sessions.
    if (steps == sessions_.size()) return session;
    at = parents_[at];
  }
  return at;
}

std::vector<SessionRecord> SessionFamilies::descent(std::size_t session, const Before& before,
                                                    const Wanted& wanted) const {
  std::vector<SessionRecord> found;
  std::vector<bool> met(sessions_.size());
  std::vector<std::size_t> waiting = {session};
  while (!waiting.empty()) {
    const std::size_t at = waiting.back();
    waiting.pop_back();
    // In a circle a session would come up again as its own descendant.
    if (met[at]) continue;
    met[at] = true;
    found.push_back(sessions_[at]);
    // Only the children added now are sorted. Those waiting from before stay below them, so a
    // child's whole family comes before its next sibling.
    const std::size_t first = waiting.size();
    for (const std::size_t child : children_[at]) {
      if (wanted(*sessions_[child])) waiting.push_back(child);
    }
    // The last one is the next.
    std::sort(waiting.begin() + static_cast<std::ptrdiff_t>(first), waiting.end(),
              [&](std::size_t a, std::size_t b) { return before(*sessions_[b], *sessions_[a]); });
  }
  return found;
}

}  // namespace brask
