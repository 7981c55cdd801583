// MemoryFiles: how memories change on disk. One writer at a time changes a scope, in whatever
// process. Every file is replaced whole, and what people have written in it stays as it is.
#pragma once

#include "memory/files/fact_line.h"
#include "memory/files/scope_files.h"

namespace brask {

class MemoryFiles {
 public:
  MemoryFiles(ScopeReader& reader, const MemoryRoots& roots) : reader_(reader), roots_(roots) {}

  // All throw Failure. What is remembered goes to the global scope unless it names another; an
  // entry that replaces an older one goes where that is, and the older one stays as history.
  MemoryEntry remember(const MemoryRememberRequest& request);
  // An imported rule is changed where it comes from.
  MemoryEntry update(const std::string& id, const MemoryEntryPatch& patch);
  // False when there is no such entry. An imported rule doesn't come back.
  bool forget(const std::string& id);

  // Takes over the rules that people have written for agents: a project's AGENTS.md, an
  // assistant's SOUL.md. Those that are known, or were forgotten, are passed over. Gives the
  // number of new ones.
  std::size_t import_rules(MemoryScope scope);

 private:
  struct Writing;

  Writing lock(MemoryScope scope);
  // Takes the lock of its scope and looks again.
  std::optional<std::pair<Writing, LocatedEntry>> lock_entry(const std::string& id);
  MemoryEntry add(const Writing& writing, MemoryRememberRequest request,
                  std::optional<std::string> supersedes);
  void rewrite(const Writing& writing, const LocatedEntry& old, const MemoryEntry& entry);

  ScopeReader& reader_;
  const MemoryRoots& roots_;
};

}  // namespace brask
