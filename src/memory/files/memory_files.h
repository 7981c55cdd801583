// MemoryFiles: how memories change on disk. One writer at a time changes a scope, in whatever
// process. Every file is replaced whole, and what people have written in it stays as it is.
#pragma once

#include <map>
#include <set>

#include "memory/files/fact_line.h"
#include "memory/files/joint_change.h"
#include "memory/files/scope_files.h"
#include "memory/files/scope_lock.h"

namespace brask {

class MemoryFiles {
 public:
  MemoryFiles(ScopeReader& reader, const MemoryRoots& roots) : reader_(reader), roots_(roots) {}

  // All throw Failure. What is remembered goes to the global scope unless it names another; an
  // entry that replaces an older one goes where that is, and the older one stays as history.
  MemoryEntry remember(const MemoryRememberRequest& request);
  // An imported rule is changed where it comes from.
  MemoryEntry update(const std::string& id, const MemoryEntryPatch& patch);
  // False when there is no such entry. An imported rule doesn't come back. What the entry hid goes
  // with it when it says the same; otherwise it counts again.
  bool forget(const std::string& id);

  // Makes an entry count no longer, without removing it, or count again. Nothing happens to one
  // that somebody has changed since.
  void set_aside(const std::string& id, bool is_aside);

  // Earlier versions kept in the project what nobody had asked to remember of it. False when there
  // is nothing of that.
  bool take_out_of_project();

  // For changes that belong together.
  MemoryScopeLock lock(MemoryScope scope);

  // Takes over the rules that people have written for agents: a project's AGENTS.md, an
  // assistant's SOUL.md. Those that are known, or were forgotten, are passed over.
  struct ImportedRules {
    std::size_t added = 0;
    std::size_t known = 0;
    std::set<std::string> gone = {};      // ids of those that stand there no longer
    std::set<std::string> improved = {};  // of those that people have changed in the memory since
  };
  // Nothing where there is no such file.
  std::optional<std::string> rules_for(MemoryScope scope, const std::filesystem::path& root) const;
  ImportedRules import_rules(const MemoryScopeLock& lock, JointChange& change);

  // Marks entries as replaced by others, removes some, and gives imported ones to the user. Each
  // file is written once.
  void tidy(const MemoryScopeLock& lock, JointChange& change,
            const std::map<std::string, std::string>& replaced,
            const std::set<std::string>& removed, const std::set<std::string>& users);

  // Entries that the user wants as they are, since he has taken a tidying back.
  std::set<std::string> left_alone(const MemoryScopeLock& lock) const;
  // Notes what has come back since `before`, and which imported rules have gone.
  void leave_alone(const MemoryScopeLock& lock, const ScopeFiles& before);

 private:
  // Takes the lock of its scope and looks again.
  std::optional<std::pair<MemoryScopeLock, LocatedEntry>> lock_entry(const std::string& id);
  // Where to write it if it isn't for the files that others may get; else nothing.
  std::optional<std::filesystem::path> place_here(MemoryScope scope,
                                                  const MemoryRememberRequest& request) const;
  MemoryEntry add(const MemoryScopeLock& lock, MemoryRememberRequest request,
                  std::optional<std::string> supersedes);
  void rewrite(const MemoryScopeLock& lock, const LocatedEntry& old, const MemoryEntry& entry);

  ScopeReader& reader_;
  const MemoryRoots& roots_;
};

}  // namespace brask
