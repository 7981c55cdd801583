#include "memory/memory_engine.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/crypto/hash.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "memory/embeddings/embed_each.h"
#include "memory/forgotten_mark.h"
#include "memory/history/consolidate.h"
#include "memory/index/part_search.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

namespace brask {

template struct RecordCode<ForgottenEntries>;

namespace {

using std::chrono::system_clock;

constexpr std::string_view kLastConsolidation = "last_consolidation";

struct LastConsolidation {
  MemoryScope scope{};
  std::string commit_id;
  std::string committed_at;
  std::string summary;
  static void fields(auto& f, auto& it) {
    f("scope", it.scope, required);
    f("commitId", it.commit_id, required);
    f("committedAt", it.committed_at, required);
    f("summary", it.summary, required);
  }
};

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
  if (name.empty() || is_device_name(name)) return "session-" + sha256_hex(id, 2 * kHash);
  if (name == id) return name;
  name.resize(std::min(name.size(), kReadable));
  name.erase(name.find_last_not_of('-') + 1);
  return name + "-" + sha256_hex(id, kHash);
}

using Embedded = std::vector<std::pair<MemoryIndex::Unembedded, std::vector<float>>>;

Embedded embed(const EmbeddingClient& client, std::span<const MemoryIndex::Unembedded> entries) {
  std::vector<std::string> texts;
  for (const auto& entry : entries) texts.push_back(entry.text);
  const auto vectors = embed_each(client, texts);
  Embedded embedded;
  for (std::size_t at = 0; at < entries.size(); ++at) {
    if (!vectors[at].empty()) embedded.emplace_back(entries[at], vectors[at]);
  }
  return embedded;
}

void open_index(std::optional<MemoryIndex>& index, const std::filesystem::path& path) {
  try {
    index.emplace(path);
  } catch (const Failure& failure) {
    // It is only a copy, so a search gets along without the file.
    log_warning("memory", "the index is kept in memory: " + std::string(failure.what()));
    index.emplace(path, MemoryIndex::Kept::in_memory);
  }
}

}  // namespace

MemoryRoots MemoryEngine::roots_for(const Place& place) const {
  MemoryRoots roots{.global = global_};
  // With the home directory as a project, its memory would be the one of all projects. Neither may
  // be there yet.
  const auto real = [](const std::filesystem::path& path) {
    std::error_code error;
    const auto found = std::filesystem::weakly_canonical(path, error);
    return error ? path : found;
  };
  if (place.workspace && real(*place.workspace / ".brask" / "memory") != real(global_)) {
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
  const auto path = global_ / ".index" / "memory2.sqlite3";
  const auto held = index_.lock();
  std::optional<MemoryIndex>& index = *held;
  try {
    if (index && !index->is_current()) index.reset();
    if (!index) open_index(index, path);
    try {
      return work(*index);
    } catch (const SqliteError& error) {
      if (!error.damaged()) throw;
      index.reset();
      MemoryIndex::put_aside(path, error.what());
      open_index(index, path);
      return work(*index);
    }
  } catch (const SqliteError& error) {
    index.reset();
    throw Failure("Memory index error: " + std::string(error.what()));
  }
}

void MemoryEngine::embed_all() {
  constexpr std::size_t kBatch = 64;
  const auto client = embeddings.client();
  if (!client) return;
  const auto turn = embedding_.lock();
  for (std::string after;;) {
    const auto entries = with_index([&](MemoryIndex& index) {
      return index.unembedded(client->model(), client->fingerprint(), after, kBatch);
    });
    if (entries.empty()) return;
    after = entries.back().id;
    const auto vectors = embed(*client, entries);
    const bool current = with_index([&](MemoryIndex& index) {
      return index.add_vectors(client->model(), client->fingerprint(), vectors);
    });
    if (!current) return;
  }
}

void MemoryEngine::embed_soon(std::function<void()> done) {
  if (done) *when_embedded_.lock() = std::move(done);
  written_.update([](int& count) { ++count; });
  const auto feeder = feeder_.lock();
  if (*feeder) return;
  const CancelShield lasting;
  *feeder = spawn([this] {
    for (int done = 0;;) {
      done = wait_for(written_.until([done](int count) { return count != done; }));
      try {
        const auto tell = std::exchange(*when_embedded_.lock(), nullptr);
        embed_all();
        if (tell) tell();
      } catch (const Failure& failure) {
        log_warning("memory", "embedding deferred: " + std::string(failure.what()));
      }
    }
  });
}

// At one moment all of it is there, and at the next nothing is. So no crash leaves a part.
void MemoryEngine::forget_all() {
  finish_forgetting();
  const auto index = index_.lock();
  index->reset();
  write_memory_file(global_ / kForgotten, "");
  std::error_code error;
  std::filesystem::rename(global_, forgotten_, error);
  if (error) throw memory_file_failed("empty", global_, error);
  remove_forgotten();
}

void MemoryEngine::finish_forgetting() {
  const auto index = index_.lock();  // nobody opens it meanwhile
  if (std::filesystem::exists(forgotten_)) remove_forgotten();
}

void MemoryEngine::remove_forgotten() {
  std::error_code error;
  std::filesystem::create_directories(global_ / ".index", error);
  if (error) throw memory_file_failed("make", global_, error);
  // How far conversations were read must not be forgotten: they would be read again, and the same
  // facts come back.
  // Nor are the services that the user has chosen any memory.
  std::filesystem::create_directories(global_ / "chief", error);
  if (error) throw memory_file_failed("make", global_ / "chief", error);
  for (const char* file : {kReadSoFar, kForgotten, "config.json", "chief/vector-config.json"}) {
    std::filesystem::rename(forgotten_ / file, global_ / file, error);
    if (error && error != std::errc::no_such_file_or_directory) {
      throw memory_file_failed("keep", forgotten_ / file, error);
    }
  }
  do {
    std::filesystem::remove_all(forgotten_, error);
  } while (error == std::errc::no_such_file_or_directory);  // another process does the same
  if (error) throw memory_file_failed("remove", forgotten_, error);
}

MemoryFiles MemoryView::files() const { return {engine_.reader_, roots_}; }

MemorySnapshot MemoryView::read(const std::vector<MemoryScope>& scopes) const {
  for (const MemoryScope scope : scopes) {
    const auto root = roots_.of(scope);
    if (!root || !JointChange::unfinished(*root)) continue;
    try {
      files().lock(scope);  // waits for the end of the change, or takes it back
    } catch (const Failure& failure) {
      log_warning("memory", "reading a change that isn't whole: " + std::string(failure.what()));
    }
  }
  return engine_.reader_.read(roots_, scopes);
}

MemorySnapshot MemoryView::snapshot(std::optional<MemoryScope> scope) const {
  if (!scope) return read(roots_.scopes());
  if (!roots_.of(*scope)) {
    throw memory_unavailable("the " + std::string(to_word(*scope)) +
                             " memory scope is not configured");
  }
  return read({*scope});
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
  const MemoryEntry entry = files().remember(request);
  embed_soon();
  return entry;
}

MemoryEntry MemoryView::update(const std::string& id, const MemoryEntryPatch& patch) const {
  if (patch.empty()) throw invalid_memory("memory update carries no fields");
  const MemoryEntry entry = files().update(id, patch);
  embed_soon();
  return entry;
}

// Only entries that the index knows get a meaning, and that only when the user wants it.
void MemoryView::embed_soon(std::function<void()> done) const {
  try {
    if (!engine_.embeddings.enabled()) return;
    const auto all = snapshot();
    engine_.with_index([&](MemoryIndex& index) { index.update(all); });
    engine_.embed_soon(std::move(done));
  } catch (const Failure& failure) {
    log_warning("memory", "embedding deferred, since the index can't be written: " +
                              std::string(failure.what()));
  }
}

bool MemoryView::forget(const std::string& id) const {
  const auto all = snapshot();
  const auto* located = find_entry(all, id);
  const auto scope = located ? located->entry.scope : MemoryScope::session;
  // Before the entry goes: whoever reads a conversation just now must not bring it back.
  if (scope != MemoryScope::session && scope != MemoryScope::room) {
    SavedDocument<ForgottenEntries> mark(forgotten_mark(engine_.global_, *roots_.of(scope)),
                                         {kOwnerOnly});
    mark.change([&](ForgottenEntries& now) {
      now.entries.push_back({located->entry.text, located->entry.source});
    });
  }
  return drop(id);
}

bool MemoryView::drop(const std::string& id) const { return files().forget(id); }

MemoryWorkbenchSnapshot MemoryView::list(std::optional<MemoryScope> scope,
                                         bool include_superseded) const {
  std::vector<MemoryScope> shown = roots_.scopes();
  std::erase(shown, MemoryScope::session);
  const auto snapshot = read(shown);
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
  return search(request, By::words_and_meaning);
}

MemorySearchResponse MemoryView::search_words(const MemorySearchRequest& request) const {
  return search(request, By::words);
}

MemorySearchResponse MemoryView::search(const MemorySearchRequest& request, By by) const {
  constexpr std::uint64_t kUsual = 8, kMost = 50, kFewestCandidates = 20, kLongest = 8000;
  MemorySearchResponse response{.query = std::string(trim(request.query))};
  if (response.query.empty()) throw invalid_memory("memory search requires a non-empty query");
  // Somebody may paste a whole file into a prompt.
  const std::string query(first_characters(response.query, kLongest));
  const auto limit = std::clamp<std::uint64_t>(request.limit.value_or(kUsual), 1, kMost);
  const auto searched = snapshot(request.scope);
  MemoryFilter filter{.topics = topic_files(query, searched),
                      .durability = request.durability,
                      .include_superseded = request.include_superseded.value_or(false),
                      .limit = std::max(4 * limit, kFewestCandidates)};
  for (const auto& scope : searched) filter.scopes.emplace_back(scope->scope, scope->key);

  std::optional<MemoryIndex::Meaning> meaning;
  try {
    const auto client = by == By::words ? std::nullopt : engine_.embeddings.client();
    if (client) {
      meaning = {client->model(), client->fingerprint(), client->embed({query}).front()};
      response.embedding_model = client->model();
    }
  } catch (const Failure& failure) {
    // Words are found all the same.
    response.degraded = "semantic retrieval degraded: " + std::string(failure.what());
  }

  std::set<std::string> ids;
  const auto note_ids = [&](const CandidatePools& pools) {
    for (const auto* pool : {&pools.general, &pools.rules, &pools.preferred}) {
      for (const auto& candidate : *pool) ids.insert(candidate.entry.id);
    }
  };
  CandidatePools words;
  MemoryIndex::Similar similar;
  engine_.with_index([&](MemoryIndex& index) {
    index.update(searched);
    words = index.find(query, searched, filter);
    note_ids(words);
    if (meaning) similar = index.find_similar(*meaning, filter, ids);
  });
  note_ids(similar.pools);
  if (meaning && similar.pools.general.empty()) {
    response.degraded = "no matching indexed vectors for model " + meaning->model;
  }
  response.candidate_count = ids.size();
  response.hits = rank_memories(words, similar.pools, similar.vectors, limit, system_clock::now());
  if (request.track_access == true) {
    engine_.with_index([&](MemoryIndex& index) { index.note_found(response.hits); });
  }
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

MemoryView::Consolidation MemoryView::consolidate(MemoryScope scope) const {
  const std::string name(to_word(scope));
  if (scope == MemoryScope::session || scope == MemoryScope::room) {
    throw memory_unavailable("the " + name + " scope does not keep snapshots");
  }
  const auto root = roots_.of(scope);
  if (!root) throw memory_unavailable("the " + name + " scope is not configured");
  MemoryFiles files = this->files();
  const auto lock = files.lock(scope);
  remove_unfinished_files(*root);
  const MemorySnapshots snapshots(*root);
  snapshots.prepare();
  snapshots.commit("Memory consolidation input");

  // All of it or nothing: who doesn't wait for it any longer gets it all the same.
  const CancelShield whole;
  JointChange change(*root);
  const auto rules = files.import_rules(lock, change);
  auto plan = plan_consolidation(*engine_.reader_.read(scope, *root), files.left_alone(lock));
  std::erase_if(plan.merged, [&](const auto& it) { return rules.gone.contains(it.second); });
  plan.pruned.insert(rules.gone.begin(), rules.gone.end());
  files.tidy(lock, change, plan.merged, plan.pruned);
  Consolidation done{.changed = rules.added + plan.merged.size() + plan.pruned.size() > 0};
  done.summary = name + ": " + std::to_string(plan.merged.size()) + " merged, " +
                 std::to_string(plan.pruned.size()) + " pruned, " + std::to_string(rules.added) +
                 " imported, " + std::to_string(rules.known) + " already known";
  if (!done.changed) return done;
  const auto commit = snapshots.commit("Memory consolidation: " + done.summary);
  change.keep();
  if (commit) {
    const LastConsolidation last{scope, *commit, to_rfc3339_milliseconds(system_clock::now()),
                                 done.summary};
    try {
      engine_.with_index(
          [&](MemoryIndex& index) { index.set_note(kLastConsolidation, write_record(last)); });
    } catch (const Failure& failure) {
      log_warning("memory", "consolidation committed but latest-diff metadata failed: " +
                                std::string(failure.what()));
    }
  }
  embed_soon();
  return done;
}

MemoryScope MemoryView::scope_of_commit(const std::string& commit) const {
  for (const MemoryScope scope : roots_.scopes()) {
    if (scope != MemoryScope::session && MemorySnapshots(*roots_.of(scope)).find(commit))
      return scope;
  }
  throw Failure("Memory snapshot commit " + commit + " was not found in any memory scope");
}

std::optional<MemoryConsolidationDiff> MemoryView::consolidation_diff(
    const std::optional<std::string>& commit) const {
  if (commit) return MemorySnapshots(*roots_.of(scope_of_commit(*commit))).diff(*commit);
  const auto note =
      engine_.with_index([](MemoryIndex& index) { return index.note(kLastConsolidation); });
  if (note) {
    try {
      const auto last = parse_record<LastConsolidation>(*note);
      if (const auto root = roots_.of(last.scope)) {
        const MemorySnapshots snapshots(*root);
        // A daemon may have died before it noted a later one.
        if (snapshots.find(last.commit_id)) {
          return snapshots.diff(snapshots.last_consolidation().value_or(last.commit_id));
        }
      }
    } catch (const JsonError& error) {
      log_warning("memory",
                  "ignoring unreadable last consolidation record: " + std::string(error.what()));
    }
  }
  // The note may be about another workspace, or be missing: the index may be new, or a daemon have
  // died before it wrote one.
  std::vector<MemoryScope> scopes = roots_.scopes();
  std::erase(scopes, MemoryScope::session);
  const MemorySnapshots snapshots(*roots_.of(scopes.back()));
  const auto last = snapshots.last_consolidation();
  return last ? std::optional(snapshots.diff(*last)) : std::nullopt;
}

MemoryRollbackResult MemoryView::roll_back_consolidation(const std::string& commit) const {
  const MemoryScope scope = scope_of_commit(commit);
  MemoryFiles files = this->files();
  const auto lock = files.lock(scope);
  const auto before = engine_.reader_.read(scope, lock.root);
  const auto result = MemorySnapshots(lock.root).roll_back(commit);
  files.leave_alone(lock, *before);
  try {
    engine_.with_index([&](MemoryIndex& index) {
      if (index.note(kLastConsolidation).value_or("").find(result.commit_id) != std::string::npos) {
        index.set_note(kLastConsolidation, std::nullopt);
      }
    });
  } catch (const Failure& failure) {
    log_warning("memory", "rollback cleared snapshots but index metadata update failed: " +
                              std::string(failure.what()));
  }
  embed_soon();
  return result;
}

std::size_t MemoryView::reindex() const {
  const auto all = snapshot();
  const auto count =
      engine_.with_index([&](MemoryIndex& index) { return index.update(all, true); });
  engine_.embed_all();
  return count;
}

MemorySummary summarize_memories(const MemorySnapshot& snapshot, std::size_t most_bytes,
                                 bool knows_project_rules) {
  constexpr std::size_t kLongestText = 120;
  std::vector<const MemoryEntry*> entries;
  for (const auto* located : entries_of(snapshot)) {
    const MemoryEntry& entry = located->entry;
    if (knows_project_rules && entry.is_project_rule()) continue;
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
