// The newest commits as a graph that can be drawn: each in a row and a lane of its own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "changes/git/panel_git.h"

namespace brask {

struct GraphNode {
  std::string hash;
  std::string message;  // its first line
  std::string full_message;
  std::string author_name;
  std::string author_email;
  std::int64_t timestamp = 0;  // seconds since 1970
  std::vector<std::string> parents;
  std::vector<std::string> children;  // those in the graph
  JsonArray refs;                     // branches and tags there

  // Filled by allocate_lanes().
  std::int32_t lane = 0;
  std::vector<std::int32_t> forking_lanes;  // of children in other lanes
  std::vector<std::int32_t> merging_lanes;  // none: parents get their lanes after their children
  std::vector<std::int32_t> passing_lanes;

  static void fields(auto& f, auto& it) {
    f("hash", it.hash);
    f("message", it.message);
    f("fullMessage", it.full_message);
    f("authorName", it.author_name);
    f("authorEmail", it.author_email);
    f("timestamp", it.timestamp);
    f("parents", it.parents);
    f("children", it.children);
    f("refs", it.refs);
    f("lane", it.lane);
    f("forkingLanes", it.forking_lanes);
    f("mergingLanes", it.merging_lanes);
    f("passingLanes", it.passing_lanes);
  }
};

// The graph of all branches, or of the history of one revision; children before their parents.
Json commit_graph(const PanelGit& git, std::uint64_t most_commits,
                  const std::optional<std::string>& revision);

// Puts the nodes into lanes, and gives the number of these.
std::int32_t allocate_lanes(std::vector<GraphNode>& nodes);

}  // namespace brask
