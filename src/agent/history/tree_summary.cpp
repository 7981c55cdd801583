/*
 * Makes one flat list of JSON nodes from the entries of all branches, for display. Two passes go
 * before it: one gathers the ids on the active branch, the other counts the children of each
 * entry. The nodes hold the id of their parent, from which the reader can build the tree.
 */
#include "agent/history/tree_summary.h"

#include <map>
#include <set>

#include "base/text/utf8.h"

namespace brask {

namespace {

struct Shown {
  std::string label;
  std::string preview;
};

Shown show(const SessionHeader& it) { return {"header", "preset: " + it.preset_id}; }
Shown show(const WireItem& it) {
  // The role comes from the hint, else from the item itself, else it is "wire", as for formats
  // that have no role.
  const DisplayHint hint = it.display_hint.value_or(DisplayHint());
  return {hint.role.value_or(std::string(it.wire["role"].text().value_or("wire"))),
          hint.preview.value_or("")};
}
Shown show(const CompactionCut& it) {
  return {"compaction", "from " + std::to_string(it.tokens_before) + " tok"};
}
Shown show(const BranchSummary& it) {
  return {"branch_summary", std::string(first_characters(it.summary, 80))};
}
Shown show(const ModeSwitch& it) { return {"mode_switch", it.to_preset}; }
Shown show(const ModelSwitch& it) { return {"model_switch", it.model_id}; }
Shown show(const CheckpointRef& it) { return {"checkpoint", it.checkpoint_id}; }
Shown show(const ExtensionState& it) { return {"extension", it.extension_id}; }
Shown show(const LeafPointer& it) { return {"leaf", it.target_entry_id}; }

}  // namespace

JsonArray tree_summary(const SessionTree& tree) {
  // This set and the map below only point to ids that the tree owns, so the tree must not change
  // while they are in use.
  std::set<std::string_view> on_path;
  for (const SessionEntry* entry : tree.active_branch()) on_path.insert(entry->id);
  std::map<std::string_view, std::uint64_t> children;
  for (const auto& entry : tree.entries()) {
    if (entry->parent_id) ++children[*entry->parent_id];
  }
  JsonArray nodes;
  for (const auto& entry : tree.entries()) {
    // Calls the show() for the kind that the entry holds; a new kind needs its own one above.
    const Shown shown = std::visit([](const auto& kind) { return show(kind); },
                                   static_cast<const SessionEntryKind::variant&>(entry->kind));
    // For an entry without children the lookup in `children` adds a 0, so leaves need no case of
    // their own.
    nodes.push_back({{"id", entry->id},
                     {"parentId", entry->parent_id},
                     {"turnId", entry->turn_id},
                     {"kindLabel", shown.label},
                     {"preview", shown.preview},
                     {"isActiveLeaf", entry->id == tree.active_leaf()},
                     {"isOnActivePath", on_path.contains(entry->id)},
                     {"childCount", children[entry->id]}});
  }
  return nodes;
}

}  // namespace brask
