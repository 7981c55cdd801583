// MemoryIndex: a database that finds memories by words, made from their Markdown files. Whoever
// deletes it loses nothing.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/sqlite/database.h"
#include "memory/files/scope_files.h"
#include "memory/records/withdrawn_fact.h"
#include "memory/search/ranking.h"
#include "models/hearers.h"

namespace brask {

// What a search looks through.
struct MemoryFilter {
  std::vector<std::pair<MemoryScope, std::string>> scopes;  // with their keys
  std::set<std::string> topics;                             // files that have to do with the query
  std::optional<MemoryDurability> durability;
  bool include_superseded = false;
  bool is_for_here = true;  // else without what no other service may hear
  std::size_t limit = 20;
};

// For one task at a time, like its database.
class MemoryIndex {
 public:
  // Opens the file, or makes it. One that is damaged is put aside and made anew. One that is kept
  // in memory only stands in for a file that can't be used, for a minute.
  enum class Kept { in_file, in_memory };
  explicit MemoryIndex(const std::filesystem::path& path, Kept kept = Kept::in_file);

  // False when the file was deleted, another one has taken its place, or the minute is over.
  bool is_current() const;

  // Puts a damaged file out of the way.
  static void put_aside(const std::filesystem::path& path, const std::string& why);

  // Brings the index in line with the files. `all` reads also what hasn't changed. Gives the
  // number of entries that are new, other or gone.
  std::size_t update(const MemorySnapshot& snapshot, bool all = false);
  // What the files had said until then and say no longer, whoever has changed them. Each is given
  // once. A file that is gone as a whole has taken nothing back: git does that.
  std::vector<WithdrawnFact> take_withdrawn() { return std::exchange(withdrawn_, {}); }

  // Those of the snapshot that have the words of the query, or some of them, or lie in a file about
  // one of them. The index has to be in line with it.
  CandidatePools find(std::string_view query, const MemorySnapshot& snapshot,
                      const MemoryFilter& filter);

  // What entries mean is kept as vectors. Those of one service at a time: the fingerprint of
  // another one empties the table.
  struct Unembedded {
    std::string id;
    std::string content_hash;
    std::string text;
  };
  // Entries without a vector of the model that its service may read, in the order of their ids from
  // `after` on.
  std::vector<Unembedded> unembedded(const std::string& model, const std::string& fingerprint,
                                     const std::string& after, std::size_t limit, Hearers service);
  // Vectors of entries that have changed meanwhile are left out. False when somebody else uses
  // another service by now.
  bool add_vectors(const std::string& model, const std::string& fingerprint,
                   const std::vector<std::pair<Unembedded, std::vector<float>>>& vectors);

  struct Meaning {
    std::string model;
    std::string fingerprint;
    std::vector<float> vector;
  };
  struct Similar {
    CandidatePools pools;
    MemoryVectors vectors;  // of these, and of `known`
  };
  Similar find_similar(const Meaning& meaning, const MemoryFilter& filter,
                       const std::set<std::string>& known);

  // Counts that these entries were found. The next update() writes it down, so that no search waits
  // for that.
  void note_found(const std::vector<MemorySearchHit>& hits);

  // What the last consolidation has done, as its commit tells.
  std::optional<std::string> note(std::string_view name);
  void set_note(std::string_view name, const std::optional<std::string>& text);

 private:
  using Hits = std::vector<MemoryCandidate>;

  struct Access {
    std::int64_t count = 0;
    std::string last;
  };

  void write_accesses();
  void make_tables();
  bool covers(const MemorySnapshot& snapshot);
  // `match` is a question for the index of words.
  Hits find_words(const std::string& match, std::string_view extra, const MemoryFilter& filter);

  std::map<std::string, Access> accesses_;  // by the entry's id
  std::vector<WithdrawnFact> withdrawn_;
  std::optional<Database> database_;
  const std::filesystem::path path_;
  std::optional<std::uint64_t> inode_;
  std::optional<Deadline> in_memory_until_;
};

}  // namespace brask
