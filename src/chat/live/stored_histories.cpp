/*
 * Turns the history files of sessions into summaries, trees and the settings last in force. Each
 * reading goes through open(), which loads the file as a SessionTree; only list() keeps what it
 * has worked out, under the id and the stamp of the file. Settings come from a walk along the
 * active branch, where later entries overrule earlier ones. Questions about a single turn look at
 * the accepted inputs and at the history, since an input may be in one and not yet in the other.
 */
#include "chat/live/stored_histories.h"

#include <algorithm>
#include <map>
#include <set>

#include "agent/turn/accepted_inputs.h"
#include "base/or_say.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sessions/records/session_id.h"

namespace brask {

namespace {

// What tree_summary() shows of an entry. It picks the show() overload by the kind of the entry, so
// a new kind needs its own overload here.
struct Shown {
  std::string label;
  std::string preview;
};

Shown show(const SessionHeader& it) { return {"header", "preset: " + it.preset_id}; }
// The label is the role of the hint, else the role in the wire JSON, else "wire". An item without
// a hint whose role is "user" gets the label "user" and an empty preview.
Shown show(const WireItem& it) {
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

// The whole history with all its branches, as people see it, in the order of the file.
JsonArray tree_summary(const SessionTree& tree) {
  // These keys, and those of `children`, only view ids that the tree holds, so neither container
  // may outlive the tree.
  std::set<std::string_view> on_path;
  for (const SessionEntry* entry : tree.active_branch()) on_path.insert(entry->id);
  std::map<std::string_view, std::uint64_t> children;
  for (const auto& entry : tree.entries()) {
    // Direct children only: when B and C both name A as their parent, A gets 2, which marks a
    // fork. An entry without a parent counts for nobody.
    if (entry->parent_id) ++children[*entry->parent_id];
  }
  JsonArray nodes;
  for (const auto& entry : tree.entries()) {
    // The cast hands std::visit the variant that SessionEntryKind derives from.
    const Shown shown = std::visit([](const auto& kind) { return show(kind); },
                                   static_cast<const SessionEntryKind::variant&>(entry->kind));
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

}  // namespace

namespace fs = std::filesystem;

namespace {

// The values set at the start stay when the branch has no entry that says otherwise: a session
// that never switched its model has an empty one in the list.
KernelSessionSummary summary_of(const std::string& id, const SessionTree& tree) {
  KernelSessionSummary summary{.session_id = id,
                               .preset_id = "standard",
                               .model = "",
                               .provider = ProviderKind::openai_responses,
                               .active_leaf_id = tree.active_leaf(),
                               .entry_count = tree.entries().size()};
  // This relies on the branch running from its oldest entry to the leaf. A header with preset "a"
  // followed by a switch to "b" gives "b".
  for (const SessionEntry* entry : tree.active_branch()) {
    if (const auto* header = entry->kind.as<SessionHeader>()) summary.preset_id = header->preset_id;
    if (const auto* mode = entry->kind.as<ModeSwitch>()) summary.preset_id = mode->to_preset;
    if (const auto* model = entry->kind.as<ModelSwitch>()) {
      summary.model = model->model_id;
      summary.provider = model->provider;
    }
  }
  return summary;
}

}  // namespace

SessionTree StoredHistories::open(const std::string& session_id) const {
  const fs::path path = sessions_.of(session_id).history();
  // Asked before loading, so that a chat without a file gets this message and not the one about a
  // failed load.
  if (!fs::is_regular_file(path)) throw Failure("Nothing was said in this chat yet");
  return or_say("failed to load session tree", [&] { return SessionTree::open(path, {}); });
}

JsonArray StoredHistories::tree(const std::string& session_id) const {
  return tree_summary(open(session_id));
}

StoredHistories::Branch StoredHistories::active_branch(const std::string& session_id) const {
  Branch branch;
  const SessionTree tree = open(session_id);
  for (const SessionEntry* entry : tree.active_branch()) {
    // Blank values are passed over here, unlike in summary_of(): after the models "m1" and "" the
    // branch still has "m1". A field that was never filled stays empty.
    const auto take = [](std::string& value, const std::string& stored) {
      if (!is_blank(stored)) value = stored;
    };
    if (const auto* header = entry->kind.as<SessionHeader>()) {
      take(branch.workspace, header->workspace_hint);
      take(branch.preset_id, header->preset_id);
    }
    if (const auto* mode = entry->kind.as<ModeSwitch>()) take(branch.preset_id, mode->to_preset);
    if (const auto* model = entry->kind.as<ModelSwitch>()) take(branch.model, model->model_id);
  }
  return branch;
}

bool StoredHistories::has_taken(const std::string& session_id, const std::string& turn_id) const {
  // An accepted input may not have reached the history yet. The history, which has to be loaded
  // whole, is read only when the accepted inputs don't have the turn.
  return AcceptedInputs::keeps(sessions_.of(session_id), turn_id) || has_turn(session_id, turn_id);
}

bool StoredHistories::take_back(const std::string& session_id, const std::string& turn_id,
                                const std::function<bool(UserInput)>& keep) const {
  return AcceptedInputs::take_back(sessions_.of(session_id), turn_id, [&](TurnInput input) {
    // An input that hasn't begun, though the history already has items of its turn, isn't offered
    // to `keep`. For one that has begun the history isn't asked at all. `keep` has the last word,
    // and gets the text and the images moved out of the input.
    return (input.has_begun || !has_turn(session_id, turn_id)) &&
           keep({std::move(input.text), std::move(input.images), turn_id});
  });
}

bool StoredHistories::has_turn(const std::string& session_id, const std::string& turn_id) const {
  // open() would throw for a session without a file; here that is simply a no.
  if (!fs::exists(sessions_.of(session_id).history())) return false;
  // One that got no further than its checkpoint hasn't begun.
  return std::ranges::any_of(open(session_id).entries(), [&](const auto& entry) {
    return entry->turn_id == turn_id && entry->kind.template as<WireItem>();
  });
}

std::vector<KernelSessionSummary> StoredHistories::list() {
  std::vector<KernelSessionSummary> all;
  std::error_code none;
  // With the error code, a directory that can't be opened gives an empty range, and so an empty
  // list instead of an exception.
  for (const auto& directory : fs::directory_iterator(sessions_.directory, none)) {
    const std::string id = directory.path().filename();
    if (is_internal_session_id(id) || is_collab_session_id(id)) continue;
    try {
      // The stamp is taken before the file is read. If the file grows in between, the summary is
      // newer than its stamp, never older, so no outdated summary is kept under the new stamp.
      const auto stamp = json_file_stamp(sessions_.of(id).history());
      if (!stamp) continue;
      all.push_back(summaries_.get(id, stamp, [&] { return summary_of(id, open(id)); }));
    } catch (const Failure&) {  // a list has no place for it
    }
  }
  return all;
}

}  // namespace brask
