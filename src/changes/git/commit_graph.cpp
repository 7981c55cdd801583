#include "changes/git/commit_graph.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

#include "base/json/as_list.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "changes/git/history.h"

namespace brask {

namespace {

using RefsByCommit = std::unordered_map<std::string, JsonArray>;

RefsByCommit collect_refs(const PanelGit& git, const std::string& head) {
  const std::string output =
      git.text("Failed to collect Git refs",
               {"for-each-ref", "--format=%(HEAD)%09%(refname)%09%(refname:short)%09%(objectname)",
                "refs/heads", "refs/remotes", "refs/tags"});
  RefsByCommit refs;
  for (std::string_view line : split_lines(output)) {
    const bool is_current = take_until('\t', line) == "*";
    const std::string_view reference = take_until('\t', line);
    const std::string_view name = take_until('\t', line);
    // Another name for the main branch of a remote.
    if (reference.ends_with("/HEAD")) continue;
    const char* const type = reference.starts_with("refs/heads/")     ? "branch"
                             : reference.starts_with("refs/remotes/") ? "remote"
                                                                      : "tag";
    refs[std::string(line)].push_back({{"name", name},
                                       {"refType", type},
                                       {"isCurrent", is_current},  // it is checked out
                                       {"isHead", line == head}});
  }
  return refs;
}

// The lanes while nodes are put into them, from the newest to the oldest.
class LaneAllocator {
 public:
  std::int32_t lane_for(const GraphNode& node) {
    // The longest line goes on straight, the others end here.
    std::optional<std::int32_t> longest;
    for (const std::string& child : node.children) {
      const auto lane = lane_of(child);
      if (!lane) continue;
      if (node.children.size() == 1 || length_of(*lane) > (longest ? length_of(*longest) : 0)) {
        longest = lane;
      }
    }
    const std::int32_t lane = longest ? *longest : open();
    if (const auto length = lengths_.find(lane); length != lengths_.end()) ++length->second;
    placed_[node.hash] = lane;
    return lane;
  }
  std::optional<std::int32_t> lane_of(const std::string& hash) const {
    const auto found = placed_.find(hash);
    return found == placed_.end() ? std::nullopt : std::optional(found->second);
  }
  void release(std::int32_t lane) {
    lengths_.erase(lane);
    free_.insert(lane);
  }

  const std::map<std::int32_t, int>& open_lanes() const { return lengths_; }
  std::int32_t count() const { return next_; }

 private:
  int length_of(std::int32_t lane) const {
    const auto found = lengths_.find(lane);
    return found == lengths_.end() ? 0 : found->second;
  }
  std::int32_t open() {
    const std::int32_t lane = free_.empty() ? next_++ : *free_.rbegin();
    free_.erase(lane);
    lengths_[lane] = 0;
    return lane;
  }

  std::int32_t next_ = 0;
  std::set<std::int32_t> free_;
  std::map<std::int32_t, int> lengths_;  // in nodes, of the lanes that are open
  std::unordered_map<std::string, std::int32_t> placed_;
};

}  // namespace

Json commit_graph(const PanelGit& git, std::uint64_t most_commits,
                  const std::optional<std::string>& revision) {
  const std::string branch = git.current_branch();
  const std::string head = git.head().value_or("");
  RefsByCommit refs = collect_refs(git, head);

  std::vector<std::string> arguments = {"--topo-order",
                                        "--max-count=" + std::to_string(most_commits)};
  if (revision) {
    arguments.push_back(git.resolve_commit(*revision));
  } else {
    arguments.insert(arguments.end(), {"--branches", "--remotes"});
    if (!head.empty()) arguments.push_back(head);
  }
  JsonArray shown;
  std::vector<GraphNode> nodes;
  std::unordered_map<std::string, std::vector<std::string>> children;
  for (auto& fields : read_log(git, "Failed to get Git graph",
                               {"%H", "%s", "%B", "%an", "%ae", "%at", "%P"}, arguments)) {
    const std::string_view message = fields[2];
    shown.push_back({{"hash", fields[0]},
                     {"message", fields[1]},
                     {"fullMessage", message.substr(0, message.find_last_not_of('\n') + 1)},
                     {"authorName", fields[3]},
                     {"authorEmail", fields[4]},
                     {"timestamp", parse_number<std::int64_t>(fields[5]).value_or(0)},
                     {"refs", std::move(refs[fields[0]])},
                     {"mergingLanes", JsonArray()}});  // parents get theirs after their children
    nodes.push_back({.hash = fields[0], .parents = split_words(fields[6])});
    for (const std::string& parent : nodes.back().parents) children[parent].push_back(fields[0]);
  }
  for (GraphNode& node : nodes) node.children = std::move(children[node.hash]);
  const std::int32_t lanes = allocate_lanes(nodes);
  for (std::size_t at = 0; at < nodes.size(); ++at) {
    shown[at].set("parents", as_list(nodes[at].parents));
    shown[at].set("children", as_list(nodes[at].children));
    shown[at].set("lane", nodes[at].lane);
    shown[at].set("forkingLanes", as_list(nodes[at].forking_lanes));
    shown[at].set("passingLanes", as_list(nodes[at].passing_lanes));
  }
  return {{"nodes", std::move(shown)},
          {"maxLane", lanes},
          {"currentBranch", branch == "HEAD" ? Json() : Json(branch)}};
}

std::int32_t allocate_lanes(std::vector<GraphNode>& nodes) {
  LaneAllocator lanes;
  for (GraphNode& node : nodes) {
    node.lane = lanes.lane_for(node);
    for (const std::string& child : node.children) {
      const auto lane = lanes.lane_of(child);
      if (lane && lane != node.lane) node.forking_lanes.push_back(*lane);
    }
    for (const auto& [lane, length] : lanes.open_lanes()) {
      if (lane == node.lane ||
          std::ranges::find(node.forking_lanes, lane) != node.forking_lanes.end()) {
        continue;
      }
      node.passing_lanes.push_back(lane);
    }
    if (node.parents.empty()) lanes.release(node.lane);
  }
  return lanes.count();
}

}  // namespace brask
