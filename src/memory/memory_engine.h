// MemoryEngine: what agents and users remember, over all sessions.
//
//   MemoryView memory = engine.view(engine.roots_for({.workspace = "/home/me/shop"}));
//   memory.remember({.text = "We deploy on Fridays."});
//   memory.search({.query = "deploying"});
//
// The Markdown files are the truth, and people edit them; the index is made from them whenever it
// is behind. All daemons, and several of them, share both.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "memory/embeddings/embedding_settings.h"
#include "memory/files/memory_files.h"
#include "memory/history/snapshots.h"
#include "memory/index/memory_index.h"
#include "settings/storage_roots.h"

namespace brask {

// In the global scope: how far conversations were read for facts, and a mark that all that was said
// before it counts as read, since everything was forgotten.
inline constexpr const char* kReadSoFar = ".index/auto-digest-state.json";
inline constexpr const char* kForgotten = ".index/forgotten";

class MemoryEngine;

// The memories of some scopes. Cheap to make and to copy; the engine has to outlive it. Everything
// throws Failure.
class MemoryView {
 public:
  const MemoryRoots& roots() const { return roots_; }

  // Goes to the project, else to the assistant, else to the global scope, unless it names one.
  MemoryEntry remember(MemoryRememberRequest request) const;
  MemoryEntry update(const std::string& id, const MemoryEntryPatch& patch) const;
  // Conversations that may tell of it aren't read for facts any more, as far as they go until now:
  // they might bring the entry back.
  bool forget(const std::string& id) const;
  // For an entry that comes from no conversation.
  bool drop(const std::string& id) const;

  // What the user manages: nothing of single sessions.
  MemoryWorkbenchSnapshot list(std::optional<MemoryScope> scope, bool include_superseded) const;

  MemorySearchResponse search(const MemorySearchRequest& request) const;
  // The same without asking any service what the query means.
  MemorySearchResponse search_words(const MemorySearchRequest& request) const;
  std::optional<NearDuplicateHint> near_duplicate(std::string_view text,
                                                  std::optional<MemoryScope> scope) const;

  // Learns in the background what these entries mean, if the user wants that, and then calls
  // `done`. Never fails; `done` isn't called when the service fails, or when somebody asks again
  // meanwhile.
  void embed_soon(std::function<void()> done = {}) const;

  // Makes the index anew, and learns what all entries mean. Gives the number of entries.
  std::size_t reindex() const;

  // Merges what says the same, drops the oldest of too many, and takes over rules of the user. What
  // it has done can be looked at, and taken back.
  struct Consolidation {
    bool changed = false;
    std::string summary;
  };
  Consolidation consolidate(MemoryScope scope) const;
  // Of the last one, without an id; nothing when there is none.
  std::optional<MemoryConsolidationDiff> consolidation_diff(
      const std::optional<std::string>& commit) const;
  MemoryRollbackResult roll_back_consolidation(const std::string& commit) const;

  // As it is now, for those who look at several things.
  MemorySnapshot snapshot(std::optional<MemoryScope> scope = {}) const;

 private:
  friend class MemoryEngine;
  MemoryView(MemoryEngine& engine, MemoryRoots roots) : engine_(engine), roots_(std::move(roots)) {}
  enum class By { words, words_and_meaning };
  MemorySearchResponse search(const MemorySearchRequest& request, By by) const;
  MemoryFiles files() const;
  MemorySnapshot read(const std::vector<MemoryScope>& scopes) const;
  // The scope whose history has that commit. Throws when none has.
  MemoryScope scope_of_commit(const std::string& commit) const;

  MemoryEngine& engine_;
  MemoryRoots roots_;
};

class MemoryEngine {
 public:
  explicit MemoryEngine(const StorageRoots& roots)
      : embeddings(roots),
        global_(roots.product_home_dir / "memory"),
        forgotten_(roots.product_home_dir / "memory.forgotten") {}

  EmbeddingSettings embeddings;

  // Asks the service for the meaning of all entries that the index knows, and whose meaning isn't
  // known yet. Throws Failure.
  void embed_all();
  // The same in the background, without failing. Whoever writes doesn't wait for the network.
  void embed_soon(std::function<void()> done = {});

  // Removes all that isn't kept with a project or an assistant. Which services the user has chosen
  // stays. Throws Failure.
  void forget_all();
  // The same for what a process has left of them that died meanwhile. Nobody remembers it any more.
  void finish_forgetting();

  struct Place {
    std::optional<std::filesystem::path> workspace;  // unless it is the assistant's own
    std::optional<std::filesystem::path> assistant;
    std::string session_id = {};
  };
  MemoryRoots roots_for(const Place& place) const;
  MemoryView view(MemoryRoots roots) { return {*this, std::move(roots)}; }

 private:
  friend class MemoryView;

  // Gives `work` the index, which knows the memories of all places.
  auto with_index(auto work);
  void remove_forgotten();

  const std::filesystem::path global_;
  const std::filesystem::path forgotten_;  // where that is until it's removed
  ScopeReader reader_;
  FairGuarded<std::optional<MemoryIndex>> index_;  // opened by the first who uses it
  FairMutex embedding_;                            // held by whoever asks the service
  Watched<int> written_;                           // counts what embed_soon() is asked for
  Guarded<std::function<void()>> when_embedded_;
  Guarded<Task<>> feeder_;
};

// The most important memories as a short text for a model, and which they are.
struct MemorySummary {
  std::string text;
  std::vector<std::string> ids;
  bool empty() const { return ids.empty(); }
};
// Whoever knows a project's AGENTS.md needs none of the memories that were made of it.
MemorySummary summarize_memories(const MemorySnapshot& snapshot, std::size_t most_bytes,
                                 bool knows_project_rules = false);

}  // namespace brask
