// tree_summary: the whole history of a session with all its branches, as people see it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "agent/history/session_tree.h"

namespace brask {

struct TreeNodeSummary {
  std::string id;
  std::optional<std::string> parent_id;
  std::optional<std::string> turn_id;
  std::string kind_label;
  std::string preview;
  bool is_active_leaf = false;
  bool is_on_active_path = false;
  std::uint64_t child_count = 0;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("parentId", it.parent_id, null_when_absent);
    f("turnId", it.turn_id, null_when_absent);
    f("kindLabel", it.kind_label);
    f("preview", it.preview);
    f("isActiveLeaf", it.is_active_leaf);
    f("isOnActivePath", it.is_on_active_path);
    f("childCount", it.child_count);
  }
};

// Every entry, in the order of the file.
std::vector<TreeNodeSummary> tree_summary(const SessionTree& tree);

}  // namespace brask
