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
    const std::string message = shown_of_message(fields[2], 10'000);
    shown.push_back({{"hash", fields[0]},
                     {"message", shown_of_message(fields[1], 1'000)},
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
  std::unordered_map<std::string, std::int32_t> placed;
  std::map<std::int32_t, int> open;  // lanes, and how many nodes they have
  std::set<std::int32_t> free;
  std::int32_t count = 0;
  for (GraphNode& node : nodes) {
    std::vector<std::int32_t> children;
    for (const std::string& child : node.children) {
      const auto found = placed.find(child);
      if (found != placed.end()) children.push_back(found->second);
    }
    const auto length = [&](std::int32_t lane) { return open.contains(lane) ? open.at(lane) : 0; };
    // The longest line goes on straight, the others end here.
    const auto longest = std::ranges::max_element(children, {}, length);
    if (longest != children.end() && (node.children.size() == 1 || length(*longest) > 0)) {
      node.lane = *longest;
    } else {
      node.lane = free.empty() ? count++ : *free.rbegin();
      free.erase(node.lane);
      open[node.lane] = 0;
    }
    placed[node.hash] = node.lane;
    if (open.contains(node.lane)) ++open[node.lane];
    for (const std::int32_t lane : children) {
      if (lane != node.lane) node.forking_lanes.push_back(lane);
    }
    for (const auto& [lane, nodes_there] : open) {
      if (lane != node.lane && std::ranges::count(node.forking_lanes, lane) == 0) {
        node.passing_lanes.push_back(lane);
      }
    }
    if (!node.parents.empty()) continue;
    open.erase(node.lane);
    free.insert(node.lane);
  }
  return count;
}

}  // namespace brask
