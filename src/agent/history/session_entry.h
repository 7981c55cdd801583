// SessionEntry: a line of "session.jsonl", in which an agent session keeps all that was
// said and done. Each entry names its parent, so the lines form a tree: going back and
// on from there begins a new branch and loses nothing.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "agent/history/branch_facts.h"
#include "agent/tool.h"
#include "base/json/record.h"
#include "models/provider_kind.h"

namespace brask {

// The first line, and the root of the tree.
struct SessionHeader {
  static constexpr std::string_view tag = "session_header";

  std::uint32_t schema_version = 1;
  std::string workspace_hint;
  std::string preset_id;
  std::optional<std::string> imported_from_legacy_id;

  static void fields(auto& f, auto& it) {
    f("schema_version", it.schema_version, required);
    f("workspace_hint", it.workspace_hint, required);
    f("preset_id", it.preset_id, required);
    f("imported_from_legacy_id", it.imported_from_legacy_id);
  }
};

// How an item is shown to people.
struct DisplayHint {
  std::optional<std::string> role;
  std::optional<std::string> preview;
  std::optional<std::string> tool_name;
  bool failed = false;  // the tool, or it never ran

  static void fields(auto& f, auto& it) {
    f("role", it.role);
    f("preview", it.preview);
    f("toolName", it.tool_name);
    f("failed", it.failed, omit_if(!it.failed));
  }
};

// An item of the conversation, exactly as the model sees it.
struct WireItem {
  static constexpr std::string_view tag = "wire_item";

  ProviderKind provider{};  // whose format it has
  Json wire;
  std::optional<DisplayHint> display_hint;
  std::optional<FactReceipt> fact_receipt;  // of tools; what the user says speaks for itself
  // Who has sealed something in it, if anybody has: see seals.h.
  std::optional<std::string> sealed_by = {};

  static void fields(auto& f, auto& it) {
    f("provider", it.provider, required);
    f("wire", it.wire, required);
    f("display_hint", it.display_hint);
    f("fact_receipt", it.fact_receipt);
    f("sealed_by", it.sealed_by);
  }
};

// Why a conversation was compacted: it had become too long by our count, or by that of the
// model service, or the user wished it.
enum class CompactionTrigger { threshold, overflow, manual };
constexpr auto words(CompactionTrigger) { return std::array{"threshold", "overflow", "manual"}; }

struct CompactionReceipt {
  std::string id;
  std::string trigger;  // a CompactionTrigger, as far as this version knows it
  std::uint64_t tokens_after = 0;
  std::uint64_t context_window = 0;
  std::uint64_t turn_index = 0;  // from 0
  std::uint64_t duration_ms = 0;
  std::string summary_source = "model";

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("trigger", it.trigger, required);
    f("tokens_after", it.tokens_after, required);
    f("context_window", it.context_window, required);
    f("turn_index", it.turn_index, required);
    f("duration_ms", it.duration_ms, required);
    f("summary_source", it.summary_source, required);
  }
};

// Entries of which the model still sees what the user has said in them, or shown, though all else
// there was summed up.
struct LastingEntries {
  std::vector<std::string> texts;
  std::vector<std::string> images;

  static void fields(auto& f, auto& it) {
    f("texts", it.texts);
    f("images", it.images);
  }
};

// From here on the model sees a summary instead of what came before.
struct CompactionCut {
  static constexpr std::string_view tag = "compaction";

  std::string summary;
  std::optional<std::string> kept_from_entry_id;  // it still sees the entries from this on
  std::uint64_t tokens_before = 0;
  std::optional<std::string> archive_ref;  // the range of the manifest
  std::optional<CompactionReceipt> receipt;
  std::optional<CompactionManifest> compaction_manifest;
  std::optional<LastingEntries> lasting_entries = {};

  static void fields(auto& f, auto& it) {
    f("summary", it.summary, required);
    f("kept_from_entry_id", it.kept_from_entry_id);
    f("tokens_before", it.tokens_before, required);
    f("archive_ref", it.archive_ref);
    f("receipt", it.receipt);
    f("compaction_manifest", it.compaction_manifest);
    f("lasting_entries", it.lasting_entries);
  }
};

// What happened on the branch that was left.
struct BranchSummary {
  static constexpr std::string_view tag = "branch_summary";

  std::string from_leaf_id;
  std::string summary;

  static void fields(auto& f, auto& it) {
    f("from_leaf_id", it.from_leaf_id, required);
    f("summary", it.summary, required);
  }
};

struct ModeSwitch {
  static constexpr std::string_view tag = "mode_switch";

  std::string from_preset;
  std::string to_preset;

  static void fields(auto& f, auto& it) {
    f("from_preset", it.from_preset, required);
    f("to_preset", it.to_preset, required);
  }
};

struct ModelSwitch {
  static constexpr std::string_view tag = "model_switch";

  ProviderKind provider{};
  std::string model_id;

  static void fields(auto& f, auto& it) {
    f("provider", it.provider, required);
    f("model_id", it.model_id, required);
  }
};

constexpr auto words(CheckpointPort::Boundary) { return std::array{"before_turn", "after_turn"}; }

struct CheckpointRef {
  static constexpr std::string_view tag = "checkpoint_ref";

  std::string checkpoint_id;
  CheckpointPort::Boundary boundary{};

  static void fields(auto& f, auto& it) {
    f("checkpoint_id", it.checkpoint_id, required);
    f("boundary", it.boundary, required);
  }
};

struct ExtensionState {
  static constexpr std::string_view tag = "extension_state";

  std::string extension_id;
  Json payload;

  static void fields(auto& f, auto& it) {
    f("extension_id", it.extension_id, required);
    f("payload", it.payload, required);
  }
};

// Moves the end of the conversation to another entry. Not part of the tree itself.
struct LeafPointer {
  static constexpr std::string_view tag = "leaf_pointer";

  std::string target_entry_id;

  static void fields(auto& f, auto& it) { f("target_entry_id", it.target_entry_id, required); }
};

struct SessionEntryKind
    : Tagged<"kind", SessionHeader, WireItem, CompactionCut, BranchSummary, ModeSwitch, ModelSwitch,
             CheckpointRef, ExtensionState, LeafPointer> {
  using Tagged::Tagged;
};

struct SessionEntry {
  std::string id;
  std::optional<std::string> parent_id;
  std::uint64_t timestamp_ms = 0;
  std::optional<std::string> turn_id;
  SessionEntryKind kind;
};

// A new entry of now: "e_1766460000000_0001_3f2c8a4e".
std::string new_entry_id();

// One line, without its end. Reading throws JsonError.
std::string write_entry(const SessionEntry& entry);
SessionEntry parse_entry(std::string_view line);

}  // namespace brask
