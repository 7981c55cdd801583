#include "memory/memory_engine.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

namespace brask {

namespace {

using std::chrono::system_clock;

// A directory of its own for each session, which people can find.
std::string session_directory(std::string_view id) {
  constexpr std::size_t kLongest = 64, kReadable = 48, kHash = 8;
  std::string name;
  for (const char c : first_characters(id, kLongest)) {
    const bool plain = (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
    if ((c & 0xC0) != 0x80) name += plain || c == '-' || c == '_' ? c : '-';
  }
  name.erase(0, name.find_first_not_of('-'));
  name.erase(name.find_last_not_of('-') + 1);
  if (name.empty() || is_device_name(name)) return "session-" + short_hash(id, 2 * kHash);
  if (name == id) return name;
  name.resize(std::min(name.size(), kReadable));
  name.erase(name.find_last_not_of('-') + 1);
  return name + "-" + short_hash(id, kHash);
}

}  // namespace

MemoryRoots MemoryEngine::roots_for(const Place& place) const {
  MemoryRoots roots{.global = global_};
  if (place.workspace) {
    roots.project = *place.workspace / ".brask" / "memory";
    roots.project_workspace = place.workspace;
  }
  roots.assistant = place.assistant;
  if (const auto id = trim(place.session_id); !id.empty()) {
    roots.session = global_ / "sessions" / session_directory(id);
  }
  return roots;
}

auto MemoryEngine::with_index(auto work) {
  const auto turn = indexing_.lock();
  try {
    if (!index_) index_.emplace(global_ / ".index" / "memory2.sqlite3");
    return work(*index_);
  } catch (const SqliteError& error) {
    index_.reset();  // a damaged one is made anew the next time
    throw Failure("Memory index error: " + std::string(error.what()));
  }
}

MemoryFiles MemoryView::files() const { return {engine_.reader_, roots_}; }

MemorySnapshot MemoryView::snapshot(std::optional<MemoryScope> scope) const {
  if (!scope) return engine_.reader_.read(roots_, roots_.scopes());
  if (!roots_.of(*scope)) {
    throw memory_unavailable("the " + std::string(to_word(*scope)) +
                             " memory scope is not configured");
  }
  return engine_.reader_.read(roots_, {*scope});
}

MemoryEntry MemoryView::remember(MemoryRememberRequest request) const {
  if (!request.scope) {
    request.scope = roots_.project     ? MemoryScope::project
                    : roots_.assistant ? MemoryScope::assistant
                                       : MemoryScope::global;
  }
  if (!roots_.of(*request.scope)) {
    throw memory_unavailable("the " + std::string(to_word(*request.scope)) +
                             " memory scope is not configured for this workspace");
  }
  return files().remember(request);
}

MemoryEntry MemoryView::update(const std::string& id, const MemoryEntryPatch& patch) const {
  if (patch.empty()) throw invalid_memory("memory update carries no fields");
  return files().update(id, patch);
}

bool MemoryView::forget(const std::string& id) const { return files().forget(id); }

MemoryWorkbenchSnapshot MemoryView::list(std::optional<MemoryScope> scope,
                                         bool include_superseded) const {
  std::vector<MemoryScope> shown = roots_.scopes();
  std::erase(shown, MemoryScope::session);
  const auto snapshot = engine_.reader_.read(roots_, shown);
  MemoryWorkbenchSnapshot answer{.generated_at = to_rfc3339_milliseconds(system_clock::now())};
  for (const MemoryScope one : shown) {
    answer.scopes.push_back({.id = one, .path = to_utf8(roots_.of(one)->string())});
  }
  for (const auto* located : entries_of(snapshot)) {
    const MemoryEntry& entry = located->entry;
    if (!entry.superseded()) {
      auto& counts = *std::ranges::find(answer.scopes, entry.scope, &MemoryScopeDescriptor::id);
      ++counts.entry_count;
      ++(entry.durability == MemoryDurability::evergreen ? counts.evergreen_count
                                                         : counts.episodic_count);
    }
    if ((!entry.superseded() || include_superseded) && (!scope || entry.scope == *scope)) {
      answer.entries.push_back(entry);
    }
  }
  std::ranges::stable_sort(answer.entries, [](const MemoryEntry& a, const MemoryEntry& b) {
    if (a.pinned != b.pinned) return a.pinned;
    if (a.updated_at != b.updated_at) return a.updated_at > b.updated_at;
    return a.id < b.id;
  });
  return answer;
}

MemorySearchResponse MemoryView::search(const MemorySearchRequest& request) const {
  constexpr std::uint64_t kUsual = 8, kMost = 50, kFewestCandidates = 20;
  MemorySearchResponse response{.query = std::string(trim(request.query))};
  if (response.query.empty()) throw invalid_memory("memory search requires a non-empty query");
  const auto limit = std::clamp<std::uint64_t>(request.limit.value_or(kUsual), 1, kMost);
  const auto searched = snapshot(request.scope);
  MemoryFilter filter{.durability = request.durability,
                      .include_superseded = request.include_superseded.value_or(false),
                      .limit = std::max(4 * limit, kFewestCandidates)};
  for (const auto& scope : searched) filter.scopes.emplace_back(scope->scope, scope->key);

  const auto pools = engine_.with_index([&](MemoryIndex& index) {
    index.update(searched);
    return index.find(response.query, filter);
  });
  std::set<std::string_view> ids;
  for (const auto* pool : {&pools.general, &pools.rules, &pools.preferred}) {
    for (const auto& candidate : *pool) ids.insert(candidate.entry.id);
  }
  response.candidate_count = ids.size();
  response.hits = rank_memories(pools, {}, {}, limit, system_clock::now());
  return response;
}

std::optional<NearDuplicateHint> MemoryView::near_duplicate(
    std::string_view text, std::optional<MemoryScope> scope) const {
  constexpr float kNear = 0.8F;
  const Tokens tokens = tokens_of(text);
  if (tokens.empty() || (scope && !roots_.of(*scope))) return std::nullopt;
  const auto searched = snapshot(scope);
  const MemoryEntry* nearest = nullptr;
  float similarity = 0;
  for (const auto* located : entries_of(searched)) {
    if (located->entry.superseded()) continue;
    const float found = token_similarity(tokens, tokens_of(located->entry.text));
    if (found >= kNear && found > similarity) similarity = found, nearest = &located->entry;
  }
  if (!nearest) return std::nullopt;
  return NearDuplicateHint{
      .existing_id = nearest->id,
      .existing_title = nearest->title,
      .existing_scope = nearest->scope,
      .similarity = similarity,
      .suggestion = "A very similar memory (" + nearest->id + ", " +
                    std::to_string(std::lround(similarity * 100)) +
                    "% token overlap) already exists; prefer updating or passing `supersedes: \"" +
                    nearest->id + "\"` on future edits to avoid duplicate entries."};
}

std::size_t MemoryView::reindex() const {
  const auto all = snapshot();
  return engine_.with_index([&](MemoryIndex& index) { return index.update(all, true); });
}

MemorySummary summarize_memories(const MemorySnapshot& snapshot, std::size_t most_bytes) {
  constexpr std::size_t kLongestText = 120;
  std::vector<const MemoryEntry*> entries;
  for (const auto* located : entries_of(snapshot)) {
    const MemoryEntry& entry = located->entry;
    if (entry.scope != MemoryScope::session && !entry.superseded()) entries.push_back(&entry);
  }
  const auto is_evergreen = [](const MemoryEntry* entry) {
    return entry->durability == MemoryDurability::evergreen;
  };
  std::ranges::stable_sort(entries, [&](const MemoryEntry* a, const MemoryEntry* b) {
    if (a->pinned != b->pinned) return a->pinned;
    if (is_evergreen(a) != is_evergreen(b)) return is_evergreen(a);
    if (a->updated_at != b->updated_at) return a->updated_at > b->updated_at;
    return a->id < b->id;
  });
  MemorySummary summary{"# Memory (" + std::to_string(entries.size()) + " entries, " +
                        std::to_string(std::ranges::count_if(entries, is_evergreen)) +
                        " evergreen)\n"};
  for (const MemoryEntry* entry : entries) {
    std::string scope(to_word(entry->scope));
    scope[0] = to_upper(scope[0]);
    const std::string line = "- [" + scope + "] " + (entry->pinned ? "★ " : "") + entry->title +
                             ": " + cut_characters(one_line(entry->text), kLongestText) + "\n";
    if (summary.text.size() + line.size() > most_bytes) break;
    summary.text += line;
    summary.ids.push_back(entry->id);
  }
  if (const auto left = entries.size() - summary.ids.size(); left > 0) {
    const std::string line = "- … " + std::to_string(left) + " more entries\n";
    if (summary.text.size() + line.size() <= most_bytes) summary.text += line;
  }
  summary.text = cut_bytes(summary.text, most_bytes);
  return summary;
}

}  // namespace brask
