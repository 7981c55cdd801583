// MemoryView: what one workspace, assistant and session remember. A MemoryEngine gives it.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "memory/files/memory_files.h"
#include "memory/history/snapshots.h"
#include "memory/records/withdrawn_fact.h"
#include "models/hearers.h"

namespace brask {

class MemoryEngine;

// Cheap to make and to copy; the engine has to outlive it. Everything throws Failure.
class MemoryView {
 public:
  const MemoryRoots& roots() const { return roots_; }
  // Whether what is remembered through it is for models on this machine only.
  bool is_for_here() const { return text_.are_here_only(); }

  // Goes to the project, else to the assistant, else to the global scope, unless it names one.
  MemoryEntry remember(MemoryRememberRequest request) const;
  MemoryEntry update(const std::string& id, const MemoryEntryPatch& patch) const;
  bool forget(const std::string& id) const;
  // For an entry that is only out of date: nothing withdraws what it said.
  bool drop(const std::string& id) const;

  // As MemoryFiles has it.
  void set_aside(const std::string& id, bool is_aside) const;

  // What was remembered and holds no longer, by whatever hand, from that moment on: the oldest
  // first. Conversations may still tell of it.
  std::vector<WithdrawnFact> withdrawn(std::uint64_t since = 0) const;

  // What the user manages: nothing of single sessions.
  MemoryWorkbenchSnapshot list(std::optional<MemoryScope> scope, bool include_superseded) const;

  MemorySearchResponse search(const MemorySearchRequest& request) const;
  // The same without asking any service what the query means.
  MemorySearchResponse search_words(const MemorySearchRequest& request) const;
  std::optional<NearDuplicateHint> near_duplicate(std::string_view text,
                                                  std::optional<MemoryScope> scope) const;

  // Takes note of what the files say by now. What that means is learnt in the background, if the
  // user wants it, and then `done` is called. Never fails; `done` isn't called when the service
  // fails, or when somebody asks again meanwhile.
  void catch_up(std::function<void()> done = {}) const;

  // Takes out of the project what nobody has asked to remember of it, as far as it is there. What
  // somebody has committed stays.
  void take_out_of_project() const;

  // Makes the index anew, and learns what all entries mean. Gives the number of entries.
  std::size_t reindex() const;

  // Merges what says the same, drops the oldest of too many, and takes over rules of the user. What
  // it has done can be looked at, and taken back.
  struct Consolidation {
    bool changed = false;
    std::string summary;
  };
  Consolidation consolidate(MemoryScope scope) const;
  // The same for one of the directories that have the scope.
  Consolidation consolidate(MemoryScope scope, const std::filesystem::path& root) const;
  // Of the last one, without an id; nothing when there is none.
  std::optional<MemoryConsolidationDiff> consolidation_diff(
      const std::optional<std::string>& commit) const;
  MemoryRollbackResult roll_back_consolidation(const std::string& commit) const;

  // As it is now, for those who look at several things.
  MemorySnapshot snapshot(std::optional<MemoryScope> scope = {}) const;

 private:
  friend class MemoryEngine;
  MemoryView(MemoryEngine& engine, MemoryRoots roots, Hearers text, bool shows_all)
      : engine_(engine), roots_(std::move(roots)), text_(text), shows_all_(shows_all) {}
  enum class By { words, words_and_meaning };
  MemorySearchResponse search(const MemorySearchRequest& request, By by) const;
  MemoryFiles files() const;
  MemorySnapshot read(const std::vector<MemoryScope>& scopes) const;
  MemorySnapshot read(std::optional<MemoryScope> scope = {}) const;
  MemorySnapshots history(MemoryScope scope, const std::filesystem::path& root) const;
  void drop_from_history(MemoryScope scope, const std::string& id) const;
  // The directory whose history has that commit. Throws when none has.
  std::pair<MemoryScope, std::filesystem::path> place_of_commit(const std::string& commit) const;

  MemoryEngine& engine_;
  MemoryRoots roots_;
  Hearers text_;
  bool shows_all_;
};

}  // namespace brask
