/*
 * Turns the words that models write for scopes and durabilities into enum values, and works out
 * from the paths in a MemoryRoots where memories and their histories lie. `of` and `here` only
 * pick a path; `all_of`, `history_of` and `scopes` build on them. Nothing here creates a
 * directory, and a scope without one gives nothing or is left out.
 */
#include "memory/records/memory_records.h"

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "memory/records/origins.h"

// Instantiated here, where record_code.h is included; the header with the records gets by with
// record.h.
template struct brask::RecordCode<brask::MemoryEntry>;
template struct brask::RecordCode<brask::MemoryEntryPatch>;
template struct brask::RecordCode<brask::MemoryRememberRequest>;
template struct brask::RecordCode<brask::MemorySearchRequest>;
template struct brask::RecordCode<brask::MemorySearchResponse>;
template struct brask::RecordCode<brask::MemoryWorkbenchSnapshot>;
template struct brask::RecordCode<brask::NearDuplicateHint>;
template struct brask::RecordCode<brask::Origins>;

namespace brask {

std::optional<MemoryScope> parse_memory_scope(std::string_view word) {
  const std::string name = to_lower(trim(word));
  for (const auto scope :
       {MemoryScope::global, MemoryScope::project, MemoryScope::assistant, MemoryScope::session}) {
    // The number is the enum's position, so "l0" is global and "L3" is session. Reordering
    // MemoryScope would change what these short names mean. A room has no such name.
    if (name == "l" + std::to_string(static_cast<int>(scope))) return scope;
  }
  return from_word<MemoryScope>(name);
}

std::optional<MemoryDurability> parse_memory_durability(std::string_view word) {
  const std::string name = to_lower(trim(word));
  // Synonyms come first, as the enum's own words are only "evergreen" and "episodic". " Durable "
  // is found too, being trimmed and in lower case by now.
  if (name == "long_term" || name == "durable") return MemoryDurability::evergreen;
  if (name == "short_term") return MemoryDurability::episodic;
  return from_word<MemoryDurability>(name);
}

std::optional<std::filesystem::path> MemoryRoots::of(MemoryScope scope) const {
  switch (scope) {
    case MemoryScope::global:
      return global;
    case MemoryScope::project:
      return project;
    case MemoryScope::assistant:
      return assistant;
    case MemoryScope::session:
      return session;
    // A room has no directory among these roots, so it ends as nullopt, and `scopes` never lists
    // it.
    case MemoryScope::room:
      break;
  }
  return std::nullopt;
}

std::optional<std::filesystem::path> MemoryRoots::here(MemoryScope scope) const {
  if (scope == MemoryScope::assistant) return assistant_here;
  return scope == MemoryScope::project ? project_here : std::nullopt;
}

std::vector<std::filesystem::path> MemoryRoots::all_of(MemoryScope scope) const {
  std::vector<std::filesystem::path> all;
  std::error_code error;
  const auto here = this->here(scope);
  // Only this directory has to exist; the main one is listed unchecked. With the error code, a
  // failing check counts as absent and doesn't throw.
  if (here && std::filesystem::exists(*here, error)) all.push_back(*here);
  if (const auto root = of(scope)) all.push_back(*root);
  return all;
}

std::filesystem::path MemoryRoots::history_of(MemoryScope scope,
                                              const std::filesystem::path& root) const {
  const auto here = this->here(scope);
  std::error_code error;
  // Scopes without a `here` keep the history inside their directory, and so does `here` itself.
  // `equivalent` compares what the paths lead to, so another spelling or a link to the same
  // directory counts as the same.
  if (!here || std::filesystem::equivalent(root, *here, error)) return root / ".index/history";
  // The project's or assistant's own directory gets its history beside `here`, not in it:
  // "/data/p" gives "/data/p.history". The suffix is added to the string, since `/` would make a
  // subdirectory.
  return here->string() + ".history";
}

std::vector<MemoryScope> MemoryRoots::scopes() const {
  std::vector<MemoryScope> all;
  for (const auto scope :
       {MemoryScope::global, MemoryScope::project, MemoryScope::assistant, MemoryScope::session}) {
    if (of(scope)) all.push_back(scope);
  }
  return all;
}

}  // namespace brask
