// SessionTree: the history of one agent session, in memory and in its file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "agent/history/history_file.h"
#include "agent/history/session_entry.h"
#include "models/wire/model_call.h"

namespace brask {

// The file can't be read or written.
struct SessionTreeError : Failure {
  using Failure::Failure;
};

// What a model gets to see of a conversation.
struct ModelContext {
  WireItems items;
  // For each item the entry from which on the history gives it and all that follow; null
  // where there is none, as for a summary and inside of what had to be converted.
  std::vector<const SessionEntry*> origins;
  // The summary of what the model sees no more. It reads that in the first item.
  std::optional<std::string> summary;
};

// Used by one task at a time. Every entry is on its way to the disk when append()
// returns; when that fails, tree and file are as before. What other processes have added
// until then becomes part of the tree first, so that all go on from the same end.
class SessionTree {
 public:
  // Reads the file, or makes it. A last line that a crash has cut off is passed over,
  // and gone with the next entry. Other damaged lines stay in the file; the conversation goes on
  // without what they held. Throws SessionTreeError.
  static SessionTree open(std::filesystem::path path, const SessionHeader& header);

  // Takes in what others have added. Gives whether there was anything. Throws SessionTreeError,
  // also when the history was deleted.
  bool catch_up();

  // Adds an entry at the end of the conversation, and gives its id.
  std::string append(SessionEntryKind kind, std::optional<std::string> turn_id = std::nullopt);

  // Goes on from another entry. A summary of the branch that is left is told to the model.
  void switch_branch(const std::string& entry_id, std::string_view summary = {});

  // What is to stand beside the summary when the conversation is compacted now: up to the entry
  // `kept_from`, which stays, or all of it.
  CompactionManifest prepare_compaction_manifest(const std::optional<std::string>& kept_from) const;
  // The compactions of the active branch, from the first.
  std::vector<const SessionEntry*> compactions() const;

  // The entries of all branches, from the first.
  const std::vector<std::unique_ptr<const SessionEntry>>& entries() const { return entries_; }
  const SessionEntry* find(const std::string& id) const;
  const std::string& active_leaf() const { return active_leaf_; }
  std::size_t size() const { return entries_.size(); }

  // From the header to the active leaf.
  std::vector<const SessionEntry*> active_branch() const;

  // What the model reads instead of all that the cut sums up.
  Json summary_of(const CompactionCut& cut, ProviderKind provider, std::uint64_t most_fact_tokens,
                  const std::set<std::string>& without_images = {}) const;

  // What was said since the last compaction, behind its summary, which repeats facts of up to
  // `most_fact_tokens`. Remarks stand for the images in entries `without_images`. Throws Failure
  // when some of it was said to a service whose format can't be converted.
  ModelContext active_context(ProviderKind provider, std::uint64_t most_fact_tokens = 16'000,
                              const std::set<std::string>& without_images = {}) const;

 private:
  // How far the file has been read.
  struct Position {
    std::optional<ino_t> file;
    std::uint64_t bytes = 0;
    std::uint64_t lines = 0;
    bool in_line = false;  // the last one has no end yet
  };

  SessionTree() = default;
  bool read(const HistoryFile& file);
  void add(SessionEntry entry);
  void add(SessionEntry entry, HistoryFile& file);
  void take(SessionEntry entry);
  void keep_place(const std::string& id);
  void ingest(SessionEntry entry);
  const std::string& entry_before(const std::string& id) const;

  std::filesystem::path path_;
  Position read_;
  bool is_damaged_ = false;  // some lines of the file
  std::vector<std::unique_ptr<const SessionEntry>> entries_;
  std::unordered_map<std::string_view, const SessionEntry*> by_id_;
  std::string active_leaf_;
};

}  // namespace brask
