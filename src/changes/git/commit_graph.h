// The newest commits as a graph that can be drawn: each in a row and a lane of its own.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "changes/git/panel_git.h"

namespace brask {

enum class GraphRefType { branch, remote, tag };
constexpr auto words(GraphRefType) { return std::array{"branch", "remote", "tag"}; }

struct GraphRef {
  std::string name;
  GraphRefType ref_type{};
  bool is_current = false;  // the branch that is checked out
  bool is_head = false;     // at the commit that is checked out

  static void fields(auto& f, auto& it) {
    f("name", it.name);
    f("refType", it.ref_type);
    f("isCurrent", it.is_current);
    f("isHead", it.is_head);
  }
};

struct GraphNode {
  std::string hash;
  std::string message;  // its first line
  std::string full_message;
  std::string author_name;
  std::string author_email;
  std::int64_t timestamp = 0;  // seconds since 1970
  std::vector<std::string> parents;
  std::vector<std::string> children;  // those in the graph
  std::vector<GraphRef> refs;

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

struct GitGraph {
  std::vector<GraphNode> nodes;  // children before their parents
  std::int32_t max_lane = 0;     // how many there are
  std::optional<std::string> current_branch;

  static void fields(auto& f, auto& it) {
    f("nodes", it.nodes);
    f("maxLane", it.max_lane);
    f("currentBranch", it.current_branch, null_when_absent);
  }
};

// Of all branches, or of the history of one revision.
GitGraph commit_graph(const PanelGit& git, std::uint64_t most_commits,
                      const std::optional<std::string>& revision);

// Puts the nodes into lanes, and gives the number of these.
std::int32_t allocate_lanes(std::vector<GraphNode>& nodes);

}  // namespace brask
