// The newest commits as a graph that can be drawn: each in a row and a lane of its own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "changes/git/panel_git.h"

namespace brask {

struct GraphNode {
  std::string hash;
  std::vector<std::string> parents;
  std::vector<std::string> children;  // those in the graph

  // Filled by allocate_lanes().
  std::int32_t lane = 0;
  std::vector<std::int32_t> forking_lanes;  // of children in other lanes
  std::vector<std::int32_t> passing_lanes;
};

// The graph of all branches, or of the history of one revision; children before their parents.
Json commit_graph(const PanelGit& git, std::uint64_t most_commits,
                  const std::optional<std::string>& revision);

// Puts the nodes into lanes, and gives the number of these.
std::int32_t allocate_lanes(std::vector<GraphNode>& nodes);

}  // namespace brask
