/*
 * Keeps a searchable SQLite copy of the memory files and answers searches by words and by vectors
 * from it. update() brings the tables in line with a snapshot of the files, and triggers carry
 * each change of an entry on to the word index. find() and find_similar() then fill three pools,
 * general, rules and preferred, under the filter made by condition() and bind_filter(). Vectors
 * come from outside: unembedded() hands out entries that need one, and add_vectors() stores them.
 * Counts of found entries gather in memory until write_accesses().
 */
#include "memory/index/memory_index.h"

#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <iterator>
#include <limits>

#include "base/crypto/hash.h"
#include "base/sqlite/columns.h"
#include "base/sqlite/schema.h"
#include "base/sqlite/whole_database.h"
#include "base/text/ascii.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "memory/index/find_withdrawn.h"
#include "memory/index/part_search.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

namespace brask {

namespace {

// Between the tags of an entry.
constexpr char kBetween = '\x1F';

// Run at each opening, so everything here must bear being repeated. A negative cache size counts
// KiB, which makes 32 MB. With secure_delete SQLite overwrites what is deleted with zeros, so that
// forgotten text doesn't linger in free pages.
constexpr std::string_view kTables = R"(
  PRAGMA cache_size = -32768;
  PRAGMA temp_store = MEMORY;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS entries (
    id TEXT PRIMARY KEY,
    scope TEXT NOT NULL,
    scope_key TEXT NOT NULL,
    file_path TEXT NOT NULL DEFAULT '',
    title TEXT NOT NULL,
    text TEXT NOT NULL,
    durability TEXT NOT NULL,
    pinned INTEGER NOT NULL DEFAULT 0,
    tags TEXT NOT NULL DEFAULT '',
    source TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    superseded_by TEXT,
    superseded_at TEXT,
    content_hash TEXT NOT NULL,
    indexed_at TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS entries_scope_idx ON entries(scope);
  CREATE INDEX IF NOT EXISTS entries_updated_idx ON entries(updated_at);
  CREATE TABLE IF NOT EXISTS indexed_files (
    scope TEXT NOT NULL, scope_key TEXT NOT NULL, path TEXT NOT NULL, version TEXT NOT NULL,
    PRIMARY KEY (scope, scope_key, path));
  CREATE TABLE IF NOT EXISTS embeddings (
    entry_id TEXT NOT NULL, model TEXT NOT NULL, content_hash TEXT NOT NULL,
    dimensions INTEGER NOT NULL, vector BLOB NOT NULL, updated_at TEXT NOT NULL,
    PRIMARY KEY (entry_id, model));
  CREATE TABLE IF NOT EXISTS entry_access (
    entry_id TEXT PRIMARY KEY, last_accessed_at TEXT NOT NULL,
    access_count INTEGER NOT NULL DEFAULT 0);
)";

// Older databases get these columns before anything uses them. Any change of an entry from
// elsewhere makes its file count as unread.
constexpr std::string_view kUpkeep = R"(
  DELETE FROM entries WHERE scope_key = '';
  CREATE INDEX IF NOT EXISTS entries_scope_key_idx ON entries(scope, scope_key);
  CREATE INDEX IF NOT EXISTS entries_file_idx ON entries(scope, scope_key, file_path);
  CREATE TRIGGER IF NOT EXISTS entries_file_ad AFTER DELETE ON entries BEGIN
    UPDATE indexed_files SET version='' WHERE scope=OLD.scope AND scope_key=OLD.scope_key
      AND path=OLD.file_path AND version<>'';
  END;
  CREATE TRIGGER IF NOT EXISTS entries_file_au AFTER UPDATE ON entries BEGIN
    UPDATE indexed_files SET version='' WHERE scope=OLD.scope AND scope_key=OLD.scope_key
      AND path=OLD.file_path AND version<>'';
  END;
  CREATE VIRTUAL TABLE IF NOT EXISTS entries_fts USING fts5(
    title, text, tags, content='entries', content_rowid='rowid', tokenize='trigram');
  CREATE TRIGGER IF NOT EXISTS entries_fts_ai AFTER INSERT ON entries BEGIN
    INSERT INTO entries_fts(rowid, title, text, tags)
      VALUES (new.rowid, new.title, new.text, new.tags);
  END;
  CREATE TRIGGER IF NOT EXISTS entries_fts_ad AFTER DELETE ON entries BEGIN
    INSERT INTO entries_fts(entries_fts, rowid, title, text, tags)
      VALUES ('delete', old.rowid, old.title, old.text, old.tags);
  END;
  CREATE TRIGGER IF NOT EXISTS entries_fts_au AFTER UPDATE ON entries BEGIN
    INSERT INTO entries_fts(entries_fts, rowid, title, text, tags)
      VALUES ('delete', old.rowid, old.title, old.text, old.tags);
    INSERT INTO entries_fts(rowid, title, text, tags)
      VALUES (new.rowid, new.title, new.text, new.tags);
  END;
)";
constexpr std::int64_t kVersion = 3;
// find_similar() has this key written out in its SQL; both must change together.
constexpr std::string_view kFingerprint = "embedding_fingerprint";

// Rules that the user has written, or wants to be kept.
constexpr std::string_view kIsRule =
    "(e.pinned OR e.durability='evergreen' OR e.source IN ('AGENTS.md','SOUL.md') "
    "OR instr(char(31)||e.tags||char(31),char(31)||'rule'||char(31))>0 "
    "OR instr(char(31)||e.tags||char(31),char(31)||'rules'||char(31))>0)";

constexpr std::string_view kIsPreferred = "e.scope IN ('project','assistant')";

// An entry as it is found. Its tags stand in one text.
struct FoundEntry {
  MemoryEntry entry;
  std::string tags;

  // The order here is the order of the selected columns. find_similar() takes the id from the
  // first of them without reading the whole entry, so "id" has to stay in front.
  static void columns(auto& f, auto& it) {
    auto& entry = it.entry;
    f("id", entry.id);
    f("scope", entry.scope);
    f("title", entry.title);
    f("text", entry.text);
    f("durability", entry.durability);
    f("pinned", entry.pinned);
    f("tags", it.tags);
    f("source", entry.source);
    f("created_at", entry.created_at);
    f("updated_at", entry.updated_at);
    f("superseded_by", entry.superseded_by);
    f("superseded_at", entry.superseded_at);
    f("stays_here", entry.stays_here);
  }
};

struct IndexedEntry {
  FoundEntry found;
  std::string scope_key;
  std::string file_path;
  std::string content_hash;
  std::string indexed_at;

  static void columns(auto& f, auto& it) {
    FoundEntry::columns(f, it.found);
    f("scope_key", it.scope_key);
    f("file_path", it.file_path);
    f("content_hash", it.content_hash);
    f("indexed_at", it.indexed_at);
  }
};

const std::string kColumns = columns_of<FoundEntry>("e");

// Of the columns that begin at `first`.
MemoryEntry entry_in(Query& row, int first) {
  auto [entry, tags] = read_row<FoundEntry>(row, first);
  // "a\x1Fb" gives two tags; an entry without tags gives none, not an empty one.
  for (std::string_view left = tags; !left.empty();) {
    const std::string_view tag = take_until(kBetween, left);
    if (!tag.empty()) entry.tags.emplace_back(tag);
  }
  return entry;
}

// Writes only what differs, unless `all` is to be written. Gives the number of changes.
std::int64_t put_entries(Database& database, const ScopeFiles& scope, const std::string& path,
                         const MemoryFile& file, const std::string& now, bool all) {
  // An entry that is already there by its id is replaced, also when it comes from another file or
  // scope. Rows that are the same are left out, because even an update without effect would set
  // off the triggers, which empty the file's version and index the words again.
  const std::string unless_known =
      "ON CONFLICT(id) DO UPDATE SET " + replacing_all_but<IndexedEntry>({"id"}) +
      (all ? ""
           : " WHERE content_hash <> excluded.content_hash OR scope <> excluded.scope OR "
             "scope_key <> excluded.scope_key OR file_path <> excluded.file_path");
  std::vector<IndexedEntry> rows;
  for (const auto& [entry, unused] : file.entries) {
    rows.push_back({{entry, joined(entry.tags, std::string_view(&kBetween, 1))},
                    scope.key,
                    path,
                    sha256_hex(write_record(entry)),
                    now});
  }
  return insert_rows<IndexedEntry>(database, "entries", rows, unless_known);
}

// What is known of an entry that is gone, unless it has come back.
void drop_traces(Database& database, const std::string& id) {
  for (const char* table : {"embeddings", "entry_access"}) {
    database.run("DELETE FROM " + std::string(table) +
                     " WHERE entry_id=?1 AND NOT EXISTS (SELECT 1 FROM entries WHERE id=?1)",
                 id);
  }
}

std::string condition(const MemoryFilter& filter) {
  // Each place marked here is filled by bind_filter() in the same order. Two scopes and a
  // durability make 2 * 2 + 1 = 5 places, and the limit is the sixth. Without scopes the brackets
  // would be empty, which isn't valid SQL; find() and find_similar() return before that.
  const std::vector<std::string> each(filter.scopes.size(), "(e.scope = ? AND e.scope_key = ?)");
  std::string where = "(" + joined(each, " OR ") + ")";
  if (!filter.include_superseded)
    where += " AND e.superseded_by IS NULL AND e.superseded_at IS NULL";
  if (!filter.is_for_here) where += " AND NOT e.stays_here";
  if (filter.durability) where += " AND e.durability = ?";
  return where;
}

// Fills the places of condition() and the limit behind it.
void bind_filter(Query& query, int place, const MemoryFilter& filter) {
  for (const auto& [scope, key] : filter.scopes) {
    query.bind(place++, to_word(scope));
    query.bind(place++, key);
  }
  if (filter.durability) query.bind(place++, to_word(*filter.durability));
  query.bind(place, filter.limit);
}

std::optional<std::uint64_t> inode_of(const std::filesystem::path& path) {
  struct stat file {};
  return stat(path.c_str(), &file) == 0 ? std::optional<std::uint64_t>(file.st_ino) : std::nullopt;
}

// Terms with fewer characters aren't in the index of words.
bool is_indexed(const std::string& term) { return count_characters(term) >= 3; }

// People paste whole files and keys into their prompts: looking for all of that would take minutes.
std::vector<std::string> shortened(std::vector<std::string> terms) {
  constexpr std::size_t kMostCharacters = 64;
  // Pairs of Chinese characters are looked for in memory, and each says little.
  std::size_t words = 64, pairs = 512;
  // Long and short terms have budgets of their own: of 70 long ones and 10 short ones, 64 and 10
  // stay. The predicate says false while its budget lasts, and takes one from it.
  std::erase_if(terms, [&](const std::string& term) {
    std::size_t& left = is_indexed(term) ? words : pairs;
    return left == 0 || (--left, false);
  });
  for (std::string& term : terms) term = first_characters(term, kMostCharacters);
  return terms;
}

// What the index of words is asked for entries with all these terms (" AND "), or any (" OR ").
std::string match_of(const std::vector<std::string>& terms, std::string_view between) {
  std::string match;
  for (const std::string& term : terms) {
    if (!match.empty()) match += between;
    // In quotes no term is taken for an operator.
    match += '"';
    // A quote within a term is doubled, as FTS5 wants it: a"b becomes "a""b".
    for (const char c : term) match += c == '"' ? std::string(2, c) : std::string(1, c);
    match += '"';
  }
  return match;
}

}  // namespace

MemoryIndex::MemoryIndex(const std::filesystem::path& path, Kept kept) : path_(path) {
  if (kept == Kept::in_memory) {
    in_memory_until_ = after(std::chrono::minutes(1));
    database_.emplace();
    make_tables();
    return;
  }
  std::error_code error;
  std::filesystem::create_directories(path.parent_path(), error);
  if (error) throw memory_file_failed("create index directory", path.parent_path(), error);
  open_whole(path, [this] {
    database_.emplace(path_);
    make_tables();
  });
  inode_ = inode_of(path);
}

bool MemoryIndex::is_current() const {
  // Another inode means that the file was replaced or deleted, while the open connection goes on
  // with the old one. An index in memory has no file, so its age decides.
  return in_memory_until_ ? Clock::now() < *in_memory_until_ : inode_of(path_) == inode_;
}

void MemoryIndex::put_aside(const std::filesystem::path& path, const std::string& why) {
  set_aside_database(path, why);
}

void MemoryIndex::make_tables() {
  Database& database = *database_;
  // The order matters: CREATE TABLE IF NOT EXISTS leaves an older table without the later columns,
  // and the indexes and triggers of kUpkeep name them.
  database.run_script(std::string(kTables));
  constexpr LaterColumn kLaterColumns[] = {{"entries", "scope_key", "TEXT NOT NULL DEFAULT ''"},
                                           {"entries", "file_path", "TEXT NOT NULL DEFAULT ''"},
                                           {"entries", "stays_here", "INTEGER NOT NULL DEFAULT 0"}};
  add_columns(database, kLaterColumns);
  // The word index holds no copy of the texts, as they are in entries. That is why its triggers
  // have to give it the old values when a row goes or changes; with others its terms would no
  // longer fit.
  database.run_script(std::string(kUpkeep));
  constexpr std::string_view kSet = "INSERT OR REPLACE INTO meta(key, value) VALUES(?, ?)";
  const auto built =
      database.number("SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'fts_built_version'");
  // Triggers see only changes made after they exist. A database without a noted version counts as
  // 0 and gets its older entries into the word index here. Raising kVersion brings about one more
  // rebuild.
  if (built.value_or(0) < kVersion) {
    database.run("INSERT INTO entries_fts(entries_fts) VALUES('rebuild')");
    database.run(kSet, "fts_built_version", std::to_string(kVersion));
  }
  database.run(kSet, "schema_version", std::to_string(kVersion));
}

bool MemoryIndex::covers(const MemorySnapshot& snapshot) {
  Query versions(*database_,
                 "SELECT path, version FROM indexed_files WHERE scope=? AND scope_key=?");
  for (const auto& scope : snapshot) {
    versions.bind_all(to_word(scope->scope), scope->key);
    std::size_t known = 0;
    for (; versions.next(); ++known) {
      const auto file = scope->files.find(versions.text(0));
      if (file == scope->files.end() || file->second->version != versions.text(1)) return false;
    }
    // Each known path was found among the files, and paths are unique within a scope, so equal
    // numbers mean equal sets; 3 known of 4 files mean a new one.
    if (known != scope->files.size()) return false;
  }
  return true;
}

std::size_t MemoryIndex::update(const MemorySnapshot& snapshot, bool all) {
  if (!all && covers(snapshot)) return 0;
  Database& database = *database_;
  // All of it becomes visible at once or not at all: a search must not meet entries of two states.
  Transaction transaction(database);
  const std::string now = to_rfc3339_milliseconds(std::chrono::system_clock::now());
  std::int64_t changes = 0;
  std::set<std::string> gone;
  // The second part brings in files that have entries but no version noted. A path may then come
  // twice, with "v1" and with ""; the order puts "v1" first, and emplace() keeps what came first.
  Query known_files(database,
                    "SELECT path, version FROM indexed_files WHERE scope=? AND scope_key=? "
                    "UNION SELECT file_path, '' FROM entries WHERE scope=? AND scope_key=? "
                    "ORDER BY version DESC");
  // Has to be read before put_entries() overwrites the texts; find_withdrawn() compares them with
  // the new ones.
  Query told(database,
             "SELECT id, text FROM entries WHERE scope=? AND scope_key=? AND file_path=? AND "
             "superseded_by IS NULL AND superseded_at IS NULL");
  std::vector<WithdrawnFact> withdrawn;
  Query known_entries(database,
                      "SELECT id FROM entries WHERE scope=? AND scope_key=? AND file_path=?");
  for (const auto& scope : snapshot) {
    const std::string_view name = to_word(scope->scope);
    std::map<std::string, std::string> old;
    known_files.bind_all(name, scope->key, name, scope->key);
    while (known_files.next()) old.emplace(known_files.text(0), known_files.text(1));

    std::vector<std::pair<std::string, std::string>> left;  // entries and the files they have left
    const auto note_entries = [&](const std::string& file, const std::set<std::string_view>& kept) {
      known_entries.bind_all(name, scope->key, file);
      while (known_entries.next()) {
        if (std::string id = known_entries.text(0); !kept.contains(id)) left.emplace_back(id, file);
      }
    };
    std::vector<ToldBefore> before;
    for (const auto& [path, file] : scope->files) {
      // Taking the path out leaves in old, after the loop, just the files that the snapshot
      // doesn't have.
      const auto version = old.extract(path);
      if (!all && version && version.mapped() == file->version) continue;
      told.bind_all(name, scope->key, path);
      while (told.next()) before.push_back({told.text(0), told.text(1), path});
      std::set<std::string_view> ids;
      for (const auto& located : file->entries) ids.insert(located.entry.id);
      note_entries(path, ids);
      changes += put_entries(database, *scope, path, *file, now, all);
    }
    for (const auto& [path, version] : old) {
      // An empty set keeps none, so all entries of the file are noted. They don't go into before,
      // so find_withdrawn() isn't asked about a file that is gone.
      note_entries(path, {});
      database.run("DELETE FROM indexed_files WHERE scope=? AND scope_key=? AND path=?", name,
                   scope->key, path);
    }
    // Say an entry went from a.md to b.md: put_entries() has already set its file_path to b.md, so
    // the delete, which asks for a.md, matches no row, and the entry isn't counted as gone.
    for (const auto& [id, path] : left) {
      // It may have moved to another file meanwhile.
      const auto deleted =
          database.run("DELETE FROM entries WHERE id=? AND scope=? AND scope_key=? AND file_path=?",
                       id, name, scope->key, path);
      if (deleted > 0) gone.insert(id);
      changes += deleted;
    }
    std::ranges::move(find_withdrawn(*scope, before), std::back_inserter(withdrawn));
  }
  // Any change of an entry has marked its file as unread. So the versions come last.
  for (const auto& scope : snapshot) {
    for (const auto& [path, file] : scope->files) {
      database.run(
          "INSERT OR REPLACE INTO indexed_files(scope, scope_key, path, version) "
          "VALUES(?, ?, ?, ?)",
          to_word(scope->scope), scope->key, path, file->version);
    }
  }
  // After all scopes: an entry that went from one scope to another may be deleted in the first and
  // put again in the second, and then keeps its vector and its accesses.
  for (const std::string& id : gone) drop_traces(database, id);
  write_accesses();
  if (all) database.run("INSERT INTO entries_fts(entries_fts) VALUES('rebuild')");
  transaction.commit();
  // What is forgotten isn't to stay in the index of words, nor in the journal.
  if (!gone.empty() || !withdrawn.empty()) {
    // FTS5 only marks terms as deleted at first; merging its segments takes them out. The
    // checkpoint then empties the journal, which SQLite refuses within a transaction, so both wait
    // for the commit.
    database.run("INSERT INTO entries_fts(entries_fts) VALUES('optimize')");
    database.run_script("PRAGMA wal_checkpoint(TRUNCATE)");
  }
  std::ranges::move(withdrawn, std::back_inserter(withdrawn_));
  return static_cast<std::size_t>(changes);
}

// Goes from strict to loose: entries with all terms, then with any indexed word, then with any
// term, then with the query's other tokens. A looser stage runs only if those before left
// something empty, and fills only empty pools, so weaker hits don't mix with better ones.
CandidatePools MemoryIndex::find(std::string_view query, const MemorySnapshot& snapshot,
                                 const MemoryFilter& filter) {
  constexpr std::size_t kMostTokens = 24, kShortest = 2;
  const auto terms = shortened(query_terms(query));
  if (terms.empty() || filter.scopes.empty()) return {};
  const auto entries = entries_of(snapshot);
  // Without this, a snapshot that has no rules would look like a gap and set off looser searches
  // for nothing.
  const bool has_rules = std::ranges::any_of(
      entries, [](const LocatedEntry* located) { return is_rule(located->entry); });
  const bool has_preferred = std::ranges::any_of(filter.scopes, [](const auto& scope) {
    return scope.first == MemoryScope::project || scope.first == MemoryScope::assistant;
  });

  const auto find_matching = [&](const std::string& match) {
    // Each pool has a query and a limit of its own, so that general hits can't crowd out the
    // rules. "1" is a condition that holds for all rows.
    CandidatePools found{.general = find_words(match, "1", filter)};
    if (has_rules) found.rules = find_words(match, kIsRule, filter);
    if (has_preferred) found.preferred = find_words(match, kIsPreferred, filter);
    return found;
  };
  std::vector<std::string> words = terms;
  std::erase_if(words, [](const std::string& term) { return !is_indexed(term); });

  CandidatePools pools;
  std::optional<PartHits> parts;
  // The word index works with groups of three characters and can't find shorter terms. One such
  // term is enough to send the whole query through find_parts().
  if (words.size() == terms.size()) {
    pools = find_matching(match_of(terms, " AND "));
  } else {
    parts = find_parts(terms, snapshot, filter);
    pools = std::move(parts->all);
  }
  // Each pool that has nothing gets what fits less well.
  const auto has_gap = [&] {
    return pools.general.empty() || (has_rules && pools.rules.empty()) ||
           (has_preferred && pools.preferred.empty());
  };
  const auto fill = [&](CandidatePools&& others) {
    for (const auto pool :
         {&CandidatePools::general, &CandidatePools::rules, &CandidatePools::preferred}) {
      if ((pools.*pool).empty()) pools.*pool = std::move(others.*pool);
    }
  };
  // The rarer a word is, the more it says. Short ones say little, and are found within others: they
  // count only where there is nothing else to go by.
  if (!words.empty() && terms.size() > 1 && has_gap()) {
    fill(find_matching(match_of(words, " OR ")));
  }
  // Where there are indexed words, an empty pool of rules isn't reason enough for the weak
  // searches; without such words it is.
  const auto has_nothing = [&] { return words.empty() ? has_gap() : pools.general.empty(); };
  if (terms.size() > 1 && has_nothing()) {
    if (!parts) parts = find_parts(terms, snapshot, filter);
    fill(std::move(parts->any));
  }
  if (has_nothing()) {
    auto tokens = shortened(query_tokens(query));
    std::erase_if(tokens, [&](const std::string& token) {
      const auto is_same = [&](const auto& term) { return equal_ignoring_case(term, token); };
      return count_characters(token) < kShortest || std::ranges::any_of(terms, is_same);
    });
    if (tokens.size() > kMostTokens) tokens.resize(kMostTokens);
    if (!tokens.empty()) fill(find_parts(tokens, snapshot, filter).any);
  }

  // Topics go behind the hits found so far, and one that is already there keeps its place and
  // rank.
  CandidatePools topics = find_topics(snapshot, filter);
  for (const auto pool : {&CandidatePools::rules, &CandidatePools::preferred}) {
    for (MemoryCandidate& hit : topics.*pool) {
      const auto is_same = [&](const auto& other) { return other.entry.id == hit.entry.id; };
      if (std::ranges::none_of(pools.*pool, is_same)) (pools.*pool).push_back(std::move(hit));
    }
  }
  return pools;
}

MemoryIndex::Hits MemoryIndex::find_words(const std::string& match, std::string_view extra,
                                          const MemoryFilter& filter) {
  // The database would rather look up each entry in the index of words.
  Query query(*database_,
              "SELECT bm25(entries_fts, 8, 4, 3) AS rank, " + kColumns +
                  " FROM entries_fts CROSS JOIN entries e ON entries_fts.rowid = e.rowid " +
                  "WHERE entries_fts MATCH ? AND " + condition(filter) + " AND " +
                  std::string(extra) + " ORDER BY rank, e.pinned DESC, e.id LIMIT ?");
  query.bind(1, match);
  bind_filter(query, 2, filter);
  Hits hits;
  while (query.next()) {
    // bm25() gives better matches lower numbers: -5.2 becomes 5.2, so that higher is better, as
    // with the cosine. A match in the title weighs 8, in the text 4, in the tags 3. The entry's
    // columns begin at 1, behind the rank.
    hits.push_back({.entry = entry_in(query, 1),
                    .rank = hits.size() + 1,
                    .score = -static_cast<float>(query.real(0))});
  }
  return hits;
}

std::optional<std::string> MemoryIndex::note(std::string_view name) {
  Query query(*database_, "SELECT value FROM meta WHERE key = ?", name);
  return query.next() ? std::optional(query.text(0)) : std::nullopt;
}

void MemoryIndex::note_found(const std::vector<MemorySearchHit>& hits) {
  constexpr std::size_t kMost = 4096;
  const std::string now = to_rfc3339_milliseconds(std::chrono::system_clock::now());
  for (const MemorySearchHit& hit : hits) {
    // At 4096 different entries new ones are no longer taken in, while those already noted go on
    // counting.
    if (accesses_.size() >= kMost && !accesses_.contains(hit.entry.id)) continue;
    Access& access = accesses_[hit.entry.id];
    ++access.count;
    access.last = now;
  }
}

void MemoryIndex::write_accesses() {
  // Times are compared as text, which works because they are all written in one format. 3 earlier
  // accesses and 2 new ones make 5. An entry that has been deleted meanwhile gets no row.
  for (const auto& [id, access] : std::exchange(accesses_, {})) {
    database_->run(
        "INSERT INTO entry_access(entry_id, last_accessed_at, access_count) "
        "SELECT ?1, ?2, ?3 WHERE EXISTS (SELECT 1 FROM entries WHERE id=?1) "
        "ON CONFLICT(entry_id) DO UPDATE SET "
        "last_accessed_at=max(entry_access.last_accessed_at, excluded.last_accessed_at), "
        "access_count=entry_access.access_count+excluded.access_count",
        id, access.last, access.count);
  }
}

void MemoryIndex::set_note(std::string_view name, const std::optional<std::string>& text) {
  if (text) {
    database_->run("INSERT OR REPLACE INTO meta(key, value) VALUES(?, ?)", name, *text);
  } else {
    database_->run("DELETE FROM meta WHERE key = ?", name);
  }
}

std::vector<MemoryIndex::Unembedded> MemoryIndex::unembedded(const std::string& model,
                                                             const std::string& fingerprint,
                                                             const std::string& after,
                                                             std::size_t limit, Hearers service) {
  // Vectors made under another fingerprint can't be compared with new ones, so all go, and the
  // entries count as without a vector again.
  if (note(kFingerprint) != fingerprint) {
    Transaction transaction(*database_);
    database_->run("DELETE FROM embeddings");
    set_note(kFingerprint, fingerprint);
    transaction.commit();
  }
  std::vector<Unembedded> entries;
  // Goes on behind the id given in after, in order of ids, so that the work can be done in
  // portions. stays_here <= are_here_only() leaves out just one case, 1 <= 0: an entry that stays
  // here and a service that isn't here only.
  Query query(*database_,
              "SELECT e.id, e.content_hash, e.text FROM entries e "
              "LEFT JOIN embeddings m ON m.entry_id = e.id AND m.model = ? "
              "WHERE e.superseded_by IS NULL AND e.superseded_at IS NULL AND e.id > ? "
              "AND e.stays_here <= ? "
              "AND (m.entry_id IS NULL OR m.content_hash <> e.content_hash) ORDER BY e.id LIMIT ?",
              model, after, service.are_here_only(), limit);
  while (query.next()) entries.push_back({query.text(0), query.text(1), query.text(2)});
  return entries;
}

bool MemoryIndex::add_vectors(const std::string& model, const std::string& fingerprint,
                              const std::vector<std::pair<Unembedded, std::vector<float>>>& all) {
  Transaction transaction(*database_);
  // The fingerprint may have changed while the vectors were being made. Leaving without commit()
  // then writes none of them.
  if (note(kFingerprint) != fingerprint) return false;
  const std::string now = to_rfc3339_milliseconds(std::chrono::system_clock::now());
  // An entry that has changed since doesn't get the vector of its old text; unembedded() gives it
  // out again.
  Query put(*database_,
            "INSERT OR REPLACE INTO embeddings(entry_id, model, content_hash, dimensions, vector, "
            "updated_at) SELECT ?1, ?2, ?3, ?4, ?5, ?6 "
            "WHERE EXISTS (SELECT 1 FROM entries WHERE id = ?1 AND content_hash = ?3)");
  for (const auto& [entry, vector] : all) {
    put.bind_all(entry.id, model, entry.content_hash, vector.size(),
                 std::as_bytes(std::span(vector)), now);
    put.next();
  }
  transaction.commit();
  return true;
}

MemoryIndex::Similar MemoryIndex::find_similar(const Meaning& meaning, const MemoryFilter& filter,
                                               const std::set<std::string>& known) {
  constexpr float kLeast = 0.15F;
  constexpr int kEntry = 3;  // the first column of its own
  Similar found;
  if (filter.scopes.empty()) return found;
  const std::vector<std::string> places(filter.topics.size(), "?");
  // coalesce() is needed because an entry without a source can make the rule's condition NULL. The
  // check of length() guarantees that the copy below finds as many bytes as it takes.
  Query query(*database_, "SELECT m.vector, coalesce(" + std::string(kIsRule) + ",0), (" +
                              std::string(kIsPreferred) + " OR " + "e.file_path IN (" +
                              joined(places, ",") + ")), " + kColumns + " FROM embeddings m " +
                              "JOIN entries e ON e.id = m.entry_id AND " +
                              "e.content_hash = m.content_hash WHERE m.model = ? AND " +
                              "m.dimensions = ? AND length(m.vector) = 4 * m.dimensions AND " +
                              "(SELECT value FROM meta WHERE key = 'embedding_fingerprint') = ? " +
                              "AND " + condition(filter) + " LIMIT ?");
  int place = 0;
  // The topics stand among the selected columns, before WHERE, so they take the first places. With
  // two topics the model is 3, the size 4, the fingerprint 5, and the filter begins at 6.
  for (const std::string& file : filter.topics) query.bind(++place, file);
  query.bind(++place, meaning.model);
  query.bind(++place, meaning.vector.size());
  query.bind(++place, meaning.fingerprint);
  // The limit is for each pool, and scores are known only here, so the database must give all
  // rows.
  MemoryFilter all = filter;
  all.limit = std::numeric_limits<std::int32_t>::max();
  bind_filter(query, place + 1, all);

  // The best of each pool; entries are read only when they get a place.
  std::vector<float> vector(meaning.vector.size());
  const auto add = [&](Hits& hits, float score) {
    // Scores fall from front to back. With a limit of 2 and 0.9 and 0.7 in place, 0.8 goes between
    // them and pushes 0.7 out; 0.5 would come last and is dropped before its entry is read.
    const auto after =
        std::ranges::upper_bound(hits, score, std::greater(), &MemoryCandidate::score);
    if (hits.size() == filter.limit && after == hits.end()) return;
    hits.insert(after, {.entry = entry_in(query, kEntry), .score = score});
    if (hits.size() > filter.limit) hits.pop_back();
  };
  while (query.next()) {
    std::memcpy(vector.data(), query.bytes(0).data(), vector.size() * sizeof(float));
    const float score = cosine_similarity(meaning.vector, vector);
    // A NaN would break the order that the search for a place relies on.
    if (!std::isfinite(score)) continue;
    const std::string id = query.text(kEntry);
    // Entries that the caller already knows keep their vector even when they are too unlike to be
    // found.
    if (score >= kLeast || known.contains(id)) found.vectors[id] = vector;
    if (score < kLeast) continue;
    if (query.integer(1) != 0) add(found.pools.rules, score);
    if (query.integer(2) != 0) add(found.pools.preferred, score);
    add(found.pools.general, score);
  }
  std::set<std::string> wanted = known;
  for (auto* pool : {&found.pools.general, &found.pools.rules, &found.pools.preferred}) {
    std::uint64_t rank = 0;
    for (MemoryCandidate& hit : *pool) {
      hit.rank = ++rank;
      wanted.insert(hit.entry.id);
    }
  }
  // Vectors were kept as soon as a score sufficed; those whose entries were later pushed out of
  // all pools go here.
  std::erase_if(found.vectors, [&](const auto& vector) { return !wanted.contains(vector.first); });
  return found;
}

}  // namespace brask
