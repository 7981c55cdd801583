/*
 * Merges what the searches by words and by meaning have found into one list with little
 * repetition. The pools add up in one record per entry id. Then age and substance weigh on the
 * sums, which are sorted and scaled so that the best has 1. A greedy choice follows: it takes one
 * entry after another and marks down what resembles those taken. The scaling has to come before
 * it, because there scores are set against a likeness from 0 to 1.
 */
#include "memory/search/ranking.h"

#include <algorithm>
#include <cmath>

#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "memory/records/words.h"

namespace brask {

namespace {

// One entry with all that the pools said of it. A rank without a value means that this way of
// searching didn't find it.
struct Found {
  MemoryEntry entry;
  std::optional<std::uint64_t> word_rank, meaning_rank;
  std::optional<float> word_score, similarity;
  float fused = 0;
  bool is_rule = false;

  float score = 0;
  float repeated = 0;  // how much of it better ones say already
  Tokens tokens = {};
};

// How much a place in a list is worth.
constexpr float kSmoothing = 60;
// Rank 1 gives 1/61 and rank 2 gives 1/62, so a second list counts for more than a few places in
// one.
float worth(std::uint64_t rank) { return 1 / (kSmoothing + static_cast<float>(rank)); }

// What belongs to one task counts less and less, down to about two thirds.
float recency(const MemoryEntry& entry, Moment now) {
  if (entry.pinned || entry.durability == MemoryDurability::evergreen) return 1;
  auto changed = from_rfc3339(entry.updated_at);
  if (!changed) changed = from_rfc3339(entry.created_at);
  // Without a readable date, or with one that isn't past yet, nothing is taken off.
  if (!changed || *changed >= now) return 1;
  constexpr float kLeast = 0.65F, kHalfLifeInDays = 60;
  const auto age = std::chrono::duration_cast<std::chrono::seconds>(now - *changed);
  const float days = static_cast<float>(age.count()) / 86'400;
  // After 60 days the part above 0.65 has halved: 0.65 + 0.35 / 2 = 0.825.
  return kLeast + (1 - kLeast) * std::exp2(-days / kHalfLifeInDays);
}

// A few words that stand for themselves say little.
float specificity(const MemoryEntry& entry) {
  constexpr std::size_t kShort = 12;
  const bool has_more = entry.pinned || !entry.tags.empty() || !is_blank(entry.source.value_or(""));
  // The condition is the whole "or": a pin, a tag or a source makes up for a short text.
  return has_more || count_characters(one_line(entry.text)) >= kShort ? 1 : 0.85F;
}

float likeness(const Found& a, const Found& b, const MemoryVectors& vectors) {
  constexpr float kNearlySame = 0.88F, kPenalty = 0.15F;
  const auto first = vectors.find(a.entry.id), second = vectors.find(b.entry.id);
  const bool known = first != vectors.end() && second != vectors.end();
  const float meaning =
      known ? std::max(0.0F, cosine_similarity(first->second, second->second)) : 0;
  const float words = token_similarity(a.tokens, b.tokens);
  const float likeness = std::max(meaning, words);
  // Only `a` is asked whether it is a rule, so the entry still waiting has to come first. Words
  // alike at 0.9 give 1.05, cut to 1.
  return words >= kNearlySame && !a.is_rule ? std::min(likeness + kPenalty, 1.0F) : likeness;
}

}  // namespace

std::vector<MemorySearchHit> rank_memories(const CandidatePools& by_words,
                                           const CandidatePools& by_meaning,
                                           const MemoryVectors& vectors, std::size_t limit,
                                           Moment now) {
  std::map<std::string, Found> by_id;
  const auto add = [&](const std::vector<MemoryCandidate>& pool, float weight, bool words,
                       bool rules) {
    for (const auto& [entry, rank, score] : pool) {
      Found& found = by_id.try_emplace(entry.id, entry).first->second;
      auto& rank_there = words ? found.word_rank : found.meaning_rank;
      auto& score_there = words ? found.word_score : found.similarity;
      // The general pool is added first, so its rank and score stay when a later pool has the
      // entry too. The weights add up all the same.
      if (!rank_there) rank_there = rank, score_there = score;
      found.fused += weight * worth(rank);
      found.is_rule |= rules;
    }
  };
  constexpr float kRules = 0.75F, kPreferred = 0.35F;
  for (const bool words : {true, false}) {
    const CandidatePools& pools = words ? by_words : by_meaning;
    add(pools.general, 1, words, false);
    add(pools.rules, kRules, words, true);
    add(pools.preferred, kPreferred, words, false);
  }

  // One plain list keeps the scores it came with.
  const auto is_plain = [](const CandidatePools& pools) {
    return pools.rules.empty() && pools.preferred.empty();
  };
  const bool fuse = !is_plain(by_words) || !is_plain(by_meaning) ||
                    (!by_words.general.empty() && !by_meaning.general.empty());
  std::vector<Found> all;
  for (auto& [id, found] : by_id) {
    float score = found.fused;
    if (!fuse) {
      // A cosine from -1 to 1 is moved into 0 to 1: 0.5 becomes 0.75.
      score = found.word_score ? *found.word_score : (found.similarity.value_or(0) + 1) / 2;
    } else if (found.word_rank && !found.meaning_rank && !vectors.contains(id)) {
      // It counts its place a second time, so that a missing vector doesn't put it behind entries
      // found both ways.
      score += worth(*found.word_rank);  // its meaning couldn't have been found
    }
    if (!found.is_rule) score *= recency(found.entry, now) * specificity(found.entry);
    found.score = score;
    found.tokens = tokens_of(found.entry.text);
    all.push_back(std::move(found));
  }
  std::ranges::sort(all, [](const Found& a, const Found& b) {
    if (a.score != b.score) return a.score > b.score;
    if (a.entry.updated_at != b.entry.updated_at) return a.entry.updated_at > b.entry.updated_at;
    // The id settles what is still equal, so the same input gives the same order.
    return a.entry.id < b.entry.id;
  });
  const float best = all.empty() ? 0 : all.front().score;
  for (Found& found : all) found.score = best > 0 ? std::clamp(found.score / best, 0.0F, 1.0F) : 0;

  constexpr float kRelevance = 0.7F;  // the rest is for saying something new
  std::vector<Found> chosen;
  while (chosen.size() < limit && !all.empty()) {
    const auto is_rule = [](const Found& found) { return found.is_rule; };
    // The last place is kept for a rule when none has been chosen. With a limit of 1 the only hit
    // is therefore a rule if one was found.
    const bool rule_wanted = chosen.size() + 1 == limit && std::ranges::any_of(all, is_rule) &&
                             std::ranges::none_of(chosen, is_rule);
    auto next = all.begin();
    float highest = -std::numeric_limits<float>::infinity();
    for (auto at = all.begin(); at != all.end(); ++at) {
      if (rule_wanted && !at->is_rule) continue;
      // A score of 0.9 that is fully repeated gives 0.63 - 0.3 = 0.33 and loses to a new entry
      // with 0.5, which gives 0.35.
      const float value = kRelevance * at->score - (1 - kRelevance) * at->repeated;
      if (value > highest) highest = value, next = at;
    }
    chosen.push_back(std::move(*next));
    all.erase(next);
    for (Found& left : all) {
      // Keeping the maximum means that only the entry just chosen has to be compared in each
      // round.
      left.repeated = std::max(left.repeated, likeness(left, chosen.back(), vectors));
    }
  }

  std::vector<MemorySearchHit> hits;
  for (Found& found : chosen) {
    const auto kind = !found.meaning_rank ? MemoryMatchKind::keyword
                      : !found.word_rank  ? MemoryMatchKind::semantic
                                          : MemoryMatchKind::hybrid;
    hits.push_back({.entry = std::move(found.entry),
                    .score = found.score,
                    .matched_by = kind,
                    .fts_rank = found.word_rank,
                    .semantic_rank = found.meaning_rank,
                    .similarity = found.similarity});
  }
  return hits;
}

}  // namespace brask
