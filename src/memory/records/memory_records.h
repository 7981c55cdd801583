// What is remembered, for whom, and how it is asked for.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The source of what was learnt from a session, before its id.
inline const std::string kDigestOf = "session-digest:";

// For whom something is remembered, each in a directory of its own.
enum class MemoryScope { global, project, assistant, session, room };
constexpr auto words(MemoryScope) {
  return std::array{"global", "project", "assistant", "session", "room"};
}
// As models write it: " Project ", or "l1".
std::optional<MemoryScope> parse_memory_scope(std::string_view word);

// Rules and preferences stay; what belongs to one task fades.
enum class MemoryDurability { evergreen, episodic };
constexpr auto words(MemoryDurability) { return std::array{"evergreen", "episodic"}; }
// Also takes "long_term", "durable" and "short_term", in any case.
std::optional<MemoryDurability> parse_memory_durability(std::string_view word);

// Where the memories of one view lie.
struct MemoryRoots {
  std::filesystem::path global;
  std::optional<std::filesystem::path> project;
  // What nobody has asked to remember of the project, and what only models on this machine may
  // hear. It lies with the chats: neither whoever gets the project nor an agent who searches there
  // finds it.
  std::optional<std::filesystem::path> project_here;
  std::optional<std::filesystem::path> project_workspace;  // whose AGENTS.md is read
  std::optional<std::filesystem::path> assistant;          // its SOUL.md as well
  std::optional<std::filesystem::path> assistant_here;     // what only such models may hear
  std::optional<std::filesystem::path> session;

  // Of the scope; nothing when there is none.
  std::optional<std::filesystem::path> of(MemoryScope scope) const;
  // What of the scope doesn't lie there; nothing when all does.
  std::optional<std::filesystem::path> here(MemoryScope scope) const;
  // That, behind what else holds memories of the scope.
  std::vector<std::filesystem::path> all_of(MemoryScope scope) const;
  std::vector<MemoryScope> scopes() const;

  // Where the history of a directory with memories of that scope lies: always in our own data,
  // whatever a project or an assistant has brought along.
  std::filesystem::path history_of(MemoryScope scope, const std::filesystem::path& root) const;
};

struct MemoryEntry {
  std::string id;
  MemoryScope scope{};
  std::string title;
  std::string text;
  MemoryDurability durability{};
  bool pinned = false;
  std::vector<std::string> tags;
  std::optional<std::string> source;  // "AGENTS.md" when a rule comes from there
  std::string created_at;
  std::string updated_at;
  std::optional<std::string> superseded_by;
  std::optional<std::string> superseded_at;
  bool stays_here = false;  // a model on this machine was told, and no other service

  bool superseded() const { return superseded_by || superseded_at; }
  bool is_project_rule() const { return source == "AGENTS.md"; }

  // The hash of an entry's content is made of its JSON, so the order stays as it is.
  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("scope", it.scope, required);
    f("title", it.title);
    f("text", it.text);
    f("durability", it.durability);
    f("pinned", it.pinned);
    f("tags", it.tags);
    f("source", it.source);
    f("createdAt", it.created_at);
    f("updatedAt", it.updated_at);
    f("supersededBy", it.superseded_by, null_when_absent);
    f("supersededAt", it.superseded_at, null_when_absent);
    f("staysHere", it.stays_here, omit_if(!it.stays_here));
  }
  bool operator==(const MemoryEntry&) const = default;
};

struct MemoryEntryPatch {
  std::optional<std::string> title;
  std::optional<std::string> text;
  std::optional<MemoryDurability> durability;
  std::optional<bool> pinned;

  bool empty() const { return !title && !text && !durability && !pinned; }

  static void fields(auto& f, auto& it) {
    f("title", it.title);
    f("text", it.text);
    f("durability", it.durability);
    f("pinned", it.pinned);
  }
};

struct MemoryRememberRequest {
  std::string text;
  std::optional<std::string> title;
  std::optional<MemoryScope> scope;
  std::optional<MemoryDurability> durability;  // evergreen, unless told otherwise
  std::vector<std::string> tags;
  bool pinned = false;
  std::optional<std::string> topic;
  std::optional<std::string> source;
  std::optional<std::string> supersedes;  // the id of the entry that this one replaces
  bool stays_here = false;                // as MemoryEntry has it; nobody asks for that

  static void fields(auto& f, auto& it) {
    f("text", it.text);
    f("title", it.title);
    f("scope", it.scope);
    f("durability", it.durability);
    f("tags", it.tags);
    f("pinned", it.pinned);
    f("topic", it.topic);
    f("source", it.source);
    f("supersedes", it.supersedes);
  }
};

struct MemorySearchRequest {
  std::string query;
  std::optional<MemoryScope> scope;
  std::optional<std::uint64_t> limit;
  std::optional<bool> include_superseded;
  std::optional<MemoryDurability> durability;
  std::optional<bool> track_access;  // whether to count what is found

  static void fields(auto& f, auto& it) {
    f("query", it.query);
    f("scope", it.scope);
    f("limit", it.limit);
    f("includeSuperseded", it.include_superseded);
    f("durability", it.durability);
    f("trackAccess", it.track_access);
  }
};

enum class MemoryMatchKind { keyword, semantic, hybrid };
constexpr auto words(MemoryMatchKind) { return std::array{"keyword", "semantic", "hybrid"}; }

struct MemorySearchHit {
  MemoryEntry entry;
  float score = 0;  // the best hit has 1
  MemoryMatchKind matched_by{};
  std::optional<std::uint64_t> fts_rank;  // from 1
  std::optional<std::uint64_t> semantic_rank;
  std::optional<float> similarity;

  static void fields(auto& f, auto& it) {
    f("entry", it.entry);
    f("score", it.score);
    f("matchedBy", it.matched_by);
    f("ftsRank", it.fts_rank, null_when_absent);
    f("semanticRank", it.semantic_rank, null_when_absent);
    f("similarity", it.similarity, null_when_absent);
  }
};

struct MemorySearchResponse {
  std::string query;
  std::vector<MemorySearchHit> hits;
  std::optional<std::string> degraded;  // why the meaning of words wasn't compared
  std::uint64_t candidate_count = 0;
  std::optional<std::string> embedding_model;

  static void fields(auto& f, auto& it) {
    f("query", it.query);
    f("hits", it.hits);
    f("degraded", it.degraded, null_when_absent);
    f("candidateCount", it.candidate_count);
    f("embeddingModel", it.embedding_model, null_when_absent);
  }
};

struct MemoryScopeDescriptor {
  MemoryScope id{};
  std::uint64_t entry_count = 0;
  std::uint64_t evergreen_count = 0;
  std::uint64_t episodic_count = 0;
  std::optional<std::string> path;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("entryCount", it.entry_count);
    f("evergreenCount", it.evergreen_count);
    f("episodicCount", it.episodic_count);
    f("path", it.path);
  }
};

struct MemoryWorkbenchSnapshot {
  std::vector<MemoryEntry> entries;
  std::vector<MemoryScopeDescriptor> scopes;
  std::string generated_at;

  static void fields(auto& f, auto& it) {
    f("entries", it.entries);
    f("scopes", it.scopes);
    f("generatedAt", it.generated_at);
  }
};

// An entry that says nearly the same as what is to be remembered.
struct NearDuplicateHint {
  std::string existing_id;
  std::string existing_title;
  MemoryScope existing_scope{};
  float similarity = 0;
  std::string suggestion;

  static void fields(auto& f, auto& it) {
    f("existingId", it.existing_id);
    f("existingTitle", it.existing_title);
    f("existingScope", it.existing_scope);
    f("similarity", it.similarity);
    f("suggestion", it.suggestion);
  }
};

}  // namespace brask
