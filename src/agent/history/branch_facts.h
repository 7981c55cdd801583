// BranchFacts: what a model must know exactly about a conversation that it sees no more, not
// as a summary retells it: what the user has ruled out, which files have changed, what is
// still to be done.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/todo_list.h"
#include "base/json/record.h"

namespace brask {

// The SHA-256 of a file's content, in hexadecimal; nothing stands for no file.
struct FileVersion {
  std::optional<std::string> before_sha;
  std::optional<std::string> after_sha;

  static void fields(auto& f, auto& it) {
    f("before_sha", it.before_sha, null_when_absent);
    f("after_sha", it.after_sha, null_when_absent);
  }
};

// Something left open, or decided since.
struct DecisionUpdate {
  std::string item;
  bool resolved = false;

  static void fields(auto& f, auto& it) {
    f("item", it.item, required);
    f("resolved", it.resolved, required);
  }
  bool operator==(const DecisionUpdate&) const = default;
};

struct UserFacts {
  static constexpr std::string_view tag = "user";

  std::vector<std::string> hard_constraints;
  std::vector<DecisionUpdate> decisions;

  static void fields(auto& f, auto& it) {
    f("hard_constraints", it.hard_constraints, required);
    f("decisions", it.decisions, omit_if(it.decisions.empty()));
  }

  // Finds them by how people write such things, in English and Chinese. What is quoted, code, or
  // pasted, such as the log of a build, is passed over.
  static UserFacts in(std::string_view text);
  bool empty() const { return hard_constraints.empty() && decisions.empty(); }
};

struct ToolFacts {
  static constexpr std::string_view tag = "tool";

  std::map<std::string, FileVersion> changed_files;
  std::optional<std::vector<TodoItem>> pending_items;  // when the call has set the list

  static void fields(auto& f, auto& it) {
    f("changed_files", it.changed_files, omit_if(it.changed_files.empty()));
    f("pending_items", it.pending_items);
  }
  bool empty() const { return changed_files.empty() && !pending_items; }
};

// What one entry of the history has added.
struct FactReceipt : Tagged<"source", UserFacts, ToolFacts> {
  using Tagged::Tagged;
};

template <class Value>
struct Sourced {
  std::string source_entry_id;
  Value value;

  static void fields(auto& f, auto& it) {
    f("source_entry_id", it.source_entry_id, required);
    f("value", it.value, required);
  }
};

// How a command has ended that checks the agent's work.
struct CheckOutcome {
  std::uint64_t generation = 0;
  std::optional<std::int64_t> exit_code;
  bool timed_out = false;
  bool cancelled = false;
  bool tool_error = false;

  static void fields(auto& f, auto& it) {
    f("generation", it.generation, required);
    f("exitCode", it.exit_code, null_when_absent);
    f("timedOut", it.timed_out, required);
    f("cancelled", it.cancelled, required);
    f("toolError", it.tool_error, required);
  }
  bool failed() const { return cancelled || tool_error || timed_out || exit_code != 0; }
};

struct BranchFacts {
  std::map<std::string, std::string> hard_constraints;  // with the entry that has said so last
  std::map<std::string, Sourced<FileVersion>> changed_files;
  std::map<std::string, Sourced<CheckOutcome>> failed_checks;  // by their commands
  std::optional<Sourced<std::vector<TodoItem>>> pending_items;
  std::map<std::string, std::string> pending_decisions;

  static void fields(auto& f, auto& it) {
    f("hard_constraints", it.hard_constraints, required);
    f("changed_files", it.changed_files, required);
    f("failed_checks", it.failed_checks, required);
    f("pending_items", it.pending_items, null_when_absent);
    f("pending_decisions", it.pending_decisions, omit_if(it.pending_decisions.empty()));
  }

  // Entries come in their order.
  void add(const std::string& entry_id, const UserFacts& facts);
  void add(const std::string& entry_id, const ToolFacts& facts);
  // What was noted before and after a check. Says nothing when the two don't belong together.
  void add_check(const std::string& entry_id, const Json& intent, const Json& result);
};

// The entries that a compaction has taken from the model's view: those behind the first of
// these up to the second.
struct ArchiveRange {
  std::string after_entry_id;
  std::string through_entry_id;
  std::optional<std::string> previous_cut_entry_id;

  static void fields(auto& f, auto& it) {
    f("after_entry_id", it.after_entry_id, required);
    f("through_entry_id", it.through_entry_id, required);
    f("previous_cut_entry_id", it.previous_cut_entry_id);
  }
  std::string text() const { return "session.jsonl#" + after_entry_id + ".." + through_entry_id; }
};

struct CompactionManifest {
  ArchiveRange archive_ref;
  BranchFacts facts;

  static void fields(auto& f, auto& it) {
    f("archive_ref", it.archive_ref, required);
    BranchFacts::fields(f, it.facts);
  }
};

}  // namespace brask
