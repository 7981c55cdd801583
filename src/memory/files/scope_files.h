// ScopeReader: the memories of a directory, as they stand in its Markdown files.
//
//   MEMORY.md          what belongs to no topic
//   topics/build.md    one file for each topic
//   topics/not-shared.md  what was learnt from chats; that of projects lies elsewhere
//   .index/            what is made from these files: it can be deleted
//
// People edit these files too. So they are looked at before every use, and read again when they
// have changed.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "memory/records/memory_records.h"

namespace brask {

// The topic of what nobody has asked to remember. A project's other files go to whoever gets the
// project; this one lies with its chats (`project_here`).
inline constexpr const char* kNotShared = "not-shared";

struct LocatedEntry {
  MemoryEntry entry;
  std::string file;  // "topics/build.md", from the root of the scope

  // Nothing for what is in MEMORY.md.
  std::optional<std::string> topic() const;
  bool is_shared() const { return topic() != kNotShared; }
  // Rules that come from a file of the user are changed there.
  bool is_imported() const;
};

struct MemoryFile {
  std::string version;  // another one whenever the file, or what it says, is another
  std::vector<LocatedEntry> entries;
};

struct ScopeFiles {
  MemoryScope scope{};
  std::string key;  // tells directories apart, in the index
  std::filesystem::path root;
  std::map<std::string, std::shared_ptr<const MemoryFile>> files;
};

// The memories of several scopes at one moment. Scopes that haven't changed share their files
// with earlier snapshots.
using MemorySnapshot = std::vector<std::shared_ptr<const ScopeFiles>>;

// All entries, in the order of their files.
std::vector<const LocatedEntry*> entries_of(const MemorySnapshot& snapshot);
const LocatedEntry* find_entry(const MemorySnapshot& snapshot, std::string_view id);
// The same without what only models on this machine may hear.
MemorySnapshot without_local(MemorySnapshot snapshot);

class ScopeReader {
 public:
  ScopeReader();

  // Throws Failure.
  std::shared_ptr<const ScopeFiles> read(MemoryScope scope, const std::filesystem::path& root);
  // Passes over scopes without a root.
  MemorySnapshot read(const MemoryRoots& roots, const std::vector<MemoryScope>& scopes);

 private:
  struct Known;  // what one directory held the last time
  using Key = std::pair<MemoryScope, std::string>;
  Guarded<BoundedLruMap<Key, std::shared_ptr<FairGuarded<Known>>>> known_;
};

// Whether that is no memory, but tells why some can't be read.
bool is_notice(std::string_view id);

// Lines with one id and different texts, as people and git leave them behind, are entries of their
// own. The first keeps the id; the others have this one, and get it into their line when they
// change.
std::string id_of_copy(const MemoryEntry& line);

// The whole path without links, hashed.
std::string scope_key(const std::filesystem::path& root);

// Whether a file of that name, from the root of a scope, holds memories.
bool is_memory_file(std::string_view name);
// The names of those that are there. Throws Failure.
std::vector<std::string> memory_files_in(const std::filesystem::path& root);

// Where to write one. Only people's own may be a link: what comes with a project names no others.
std::filesystem::path memory_file_place(MemoryScope scope, const std::filesystem::path& root,
                                        const std::string& name);

// One file's text; nothing when there is none. Throws Failure.
std::optional<std::string> read_memory_file(const std::filesystem::path& path);
// Replaces it whole, and makes its directory if need be. Throws Failure.
void write_memory_file(const std::filesystem::path& path, std::string_view text);
// The same for what people may be editing, unless they do so in another encoding. False when the
// file holds anything else than `before` by now: then it stays as they have saved it.
bool replace_memory_file(const std::filesystem::path& path,
                         const std::optional<std::string>& before, std::string_view text);

}  // namespace brask
