/*
 * Finds memories by comparing text, entry by entry, without a database. find_parts() scores the
 * entries of a snapshot that pass the filter and collects them in pools, of which best_of() keeps
 * the first `limit`. topic_files() and find_topics() belong together: the first turns a query into
 * file names, and the second gives the entries of the files named in the filter's topics. Hits
 * point into the snapshot, so it has to stay alive and unchanged until they have become
 * candidates.
 */
#include "memory/index/part_search.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/composed.h"
#include "memory/records/words.h"

namespace brask {

namespace {

struct Hit {
  const MemoryEntry* entry;
  float score;
};
using Hits = std::vector<Hit>;

// The id decides last, so that entries with equal scores come in the same order each time:
// partial_sort doesn't keep the order of equals.
bool is_better(const Hit& a, const Hit& b) {
  if (a.score != b.score) return a.score > b.score;
  if (a.entry->pinned != b.entry->pinned) return a.entry->pinned;
  if (a.entry->updated_at != b.entry->updated_at) return a.entry->updated_at > b.entry->updated_at;
  return a.entry->id < b.entry->id;
}

// Ranks begin at 1. A limit beyond the number of hits gives all of them.
std::vector<MemoryCandidate> best_of(Hits hits, std::size_t limit) {
  const auto end = hits.begin() + static_cast<std::ptrdiff_t>(std::min(limit, hits.size()));
  std::ranges::partial_sort(hits, end, is_better);
  std::vector<MemoryCandidate> best;
  for (auto hit = hits.begin(); hit != end; ++hit) {
    best.push_back({.entry = *hit->entry, .rank = best.size() + 1, .score = hit->score});
  }
  return best;
}

bool is_preferred(const MemoryEntry& entry) {
  return entry.scope == MemoryScope::project || entry.scope == MemoryScope::assistant;
}

// One hit can be in all three. Each pool is cut to the limit by itself, so that many general hits
// can't push out a rule.
struct Pools {
  Hits general, rules, preferred;

  void add(const Hit& hit) {
    general.push_back(hit);
    if (is_rule(*hit.entry)) rules.push_back(hit);
    if (is_preferred(*hit.entry)) preferred.push_back(hit);
  }
  CandidatePools best(std::size_t limit) && {
    return {best_of(std::move(general), limit), best_of(std::move(rules), limit),
            best_of(std::move(preferred), limit)};
  }
};

// Looks at neither the scopes nor the topics of the filter. In find_parts() the snapshot alone
// decides which scopes are searched.
bool passes(const MemoryEntry& entry, const MemoryFilter& filter) {
  return (filter.include_superseded || !entry.superseded()) &&
         (filter.is_for_here || !entry.stays_here) &&
         (!filter.durability || entry.durability == *filter.durability);
}

// Small and capital letters are the same as far as ASCII goes.
struct Lowered {
  std::string title, text, tags;

  void read(const MemoryEntry& entry) {
    title = entry.title;
    text = entry.text;
    tags.clear();
    // The line break keeps two tags apart: "ab" and "cd" don't match the term "bc".
    for (const std::string& tag : entry.tags) tags.append(tag).push_back('\n');
    for (std::string* part : {&title, &text, &tags}) {
      *part = composed(*part);
      for (char& c : *part) c = to_lower(c);
    }
  }
  float score(const std::string& term) const {
    const auto in = [&](const std::string& part) {
      return part.find(term) != part.npos ? 1.F : 0.F;
    };
    // A term counts once for each part, however often it occurs there, so it gives 4.5 at most.
    return 3 * in(title) + in(text) + 0.5F * in(tags);
  }
};

}  // namespace

bool is_rule(const MemoryEntry& entry) {
  return entry.pinned || entry.durability == MemoryDurability::evergreen ||
         entry.source == "AGENTS.md" || entry.source == "SOUL.md" ||
         std::ranges::any_of(entry.tags,
                             [](const auto& tag) { return tag == "rule" || tag == "rules"; });
}

PartHits find_parts(const std::vector<std::string>& terms, const MemorySnapshot& snapshot,
                    const MemoryFilter& filter) {
  std::vector<std::string> lower;
  for (const std::string& term : terms) lower.push_back(to_lower(term));
  Pools all, any;
  Lowered lowered;
  for (const LocatedEntry* located : entries_of(snapshot)) {
    const MemoryEntry& entry = located->entry;
    if (!passes(entry, filter)) continue;
    lowered.read(entry);
    float sum = 0;
    bool has_all = true;
    for (const std::string& term : lower) {
      const float score = lowered.score(term);
      sum += score;
      has_all &= score > 0;
    }
    // Dividing by the number of terms makes queries of different length comparable. Of two terms,
    // one in title and text gives 4 and one in a tag 0.5, so the score is 4.5 / 6 = 0.75. It can
    // exceed 1: a single term in title and text gives 4 / 3.
    const Hit hit{&entry, sum / static_cast<float>(3 * terms.size())};
    if (sum > 0) any.add(hit);
    if (has_all) all.add(hit);
  }
  return {std::move(all).best(filter.limit), std::move(any).best(filter.limit)};
}

std::set<std::string> topic_files(std::string_view query, const MemorySnapshot& snapshot) {
  constexpr std::size_t kMost = 16;
  std::vector<std::string> words = query_terms(query);
  if (words.size() > kMost) words.resize(kMost);
  // With hyphens around both, only whole words fit: "-build-" is in "-build-server-", but not in
  // "-rebuild-".
  for (std::string& word : words) word = "-" + slug_of(word) + "-";
  std::set<std::string> files;
  for (const auto& scope : snapshot) {
    for (const auto& [name, file] : scope->files) {
      // The topic is read from the first entry, so there has to be one.
      if (file->entries.empty()) continue;
      const std::string topic = "-" + file->entries.front().topic().value_or("") + "-";
      const auto fits = [&](const std::string& word) { return topic.find(word) != topic.npos; };
      if (std::ranges::any_of(words, fits)) files.insert(name);
    }
  }
  return files;
}

CandidatePools find_topics(const MemorySnapshot& snapshot, const MemoryFilter& filter) {
  Hits hits;
  for (const auto& scope : snapshot) {
    for (const auto& [name, file] : scope->files) {
      if (!filter.topics.contains(name)) continue;
      for (const auto& located : file->entries) {
        const MemoryEntry& entry = located.entry;
        // The score only serves to sort rules to the front, so that the limit cuts other entries
        // first.
        if (passes(entry, filter)) hits.push_back({&entry, is_rule(entry) ? 1.F : 0.F});
      }
    }
  }
  CandidatePools pools{.preferred = best_of(std::move(hits), filter.limit)};
  for (MemoryCandidate& hit : pools.preferred) {
    // Every hit leaves with a score of 1. The exchange comes before the copy, so those in `rules`
    // have it too, and keep their rank among all hits.
    if (std::exchange(hit.score, 1) > 0) pools.rules.push_back(hit);
  }
  return pools;
}

}  // namespace brask
