/*
 * Plans which entries of a scope can go, by id, and changes none itself. Entries are split into
 * words and sorted so that the one to keep comes first; two passes then look for an earlier entry
 * that says the same, first within a topic, then with a stricter measure across topics. What is
 * left of the episodic ones that may go is cut down to the newest 300. Ids in `left_alone` stay,
 * but others may be merged into them.
 */
#include "memory/history/consolidate.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "memory/records/words.h"

namespace brask {

namespace {

struct Text {
  const LocatedEntry* located;
  std::optional<std::string> topic;
  Tokens tokens;
  Tokens by_rarity = {};  // the rarest first
};

// Of two that say the same, the one that comes first stays.
bool stays_before(const Text& a, const Text& b) {
  const MemoryEntry &first = a.located->entry, &second = b.located->entry;
  // Others would lose it to one that they don't have.
  if (a.located->is_shared() != b.located->is_shared()) return a.located->is_shared();
  if (first.pinned != second.pinned) return first.pinned;
  if (first.durability != second.durability) return first.durability < second.durability;
  if (first.updated_at != second.updated_at) return first.updated_at > second.updated_at;
  // The id settles ties, so the plan doesn't depend on the order of the files.
  return first.id < second.id;
}

// Finds for each text an earlier one that replaces it. Comparing all with all would take minutes
// for ten thousand, so only those are compared that share one of their rarest words: texts as
// similar as that always do.
void merge(const std::vector<Text>& texts, const std::set<std::string>& left_alone, float least,
           auto comparable, std::map<std::string, std::string>& merged) {
  std::unordered_map<std::string_view, std::vector<const Text*>> kept;
  for (const Text& text : texts) {
    if (text.tokens.empty() || merged.contains(text.located->entry.id)) continue;
    const auto size = static_cast<float>(text.tokens.size());
    // With 30 words and 0.92, 28 have to match, so at most two may be missing: of the three rarest
    // at least one is shared, and 30 - 28 + 1 is 3.
    const auto telling = text.tokens.size() - static_cast<std::size_t>(std::ceil(least * size)) + 1;
    const Text* better = nullptr;
    const bool may_go = !left_alone.contains(text.located->entry.id);
    for (std::size_t at = 0; may_go && at < telling && !better; ++at) {
      for (const Text* other : kept[text.by_rarity[at]]) {
        if (comparable(*other, text) && has_all_words(other->tokens, text.tokens, least) &&
            says_it_already(other->located->entry.text, text.located->entry.text, least)) {
          better = other;
        }
        if (better) break;
      }
    }
    if (better) {
      merged[text.located->entry.id] = better->located->entry.id;
    } else {
      // Under each of its words, not just the rarest: a later text looks here by its own rarest,
      // which may be any of them.
      for (const std::string& token : text.tokens) kept[token].push_back(&text);
    }
  }
}

}  // namespace

ConsolidationPlan plan_consolidation(const ScopeFiles& scope,
                                     const std::set<std::string>& left_alone) {
  constexpr float kSameTopic = 0.92F, kAnywhere = 0.96F;
  constexpr std::size_t kMostEpisodes = 300;
  std::vector<Text> texts;
  std::unordered_map<std::string, std::size_t> frequency;
  for (const auto& [name, file] : scope.files) {
    for (const LocatedEntry& located : file->entries) {
      if (located.entry.superseded()) continue;
      texts.push_back({&located, located.topic(), tokens_of(located.entry.text)});
      for (const std::string& token : texts.back().tokens) ++frequency[token];
    }
  }
  // Needs the counts of all texts, hence a loop of its own.
  for (Text& text : texts) {
    text.by_rarity = text.tokens;
    std::ranges::stable_sort(text.by_rarity, {},
                             [&](const auto& token) { return frequency[token]; });
  }
  // Must come before merge, which compares each text only with those before it and keeps pointers
  // to them.
  std::ranges::stable_sort(texts, stays_before);

  ConsolidationPlan plan;
  merge(
      texts, left_alone, kSameTopic,
      [](const Text& a, const Text& b) {
        return a.topic == b.topic && a.located->entry.durability == b.located->entry.durability;
      },
      plan.merged);
  merge(
      texts, left_alone, kAnywhere, [](const Text& a, const Text& b) { return a.topic != b.topic; },
      plan.merged);

  std::vector<const MemoryEntry*> episodes;
  for (const Text& text : texts) {
    const MemoryEntry& entry = text.located->entry;
    const bool fades = entry.durability == MemoryDurability::episodic && !entry.pinned &&
                       !left_alone.contains(entry.id);
    if (fades && !plan.merged.contains(entry.id)) episodes.push_back(&entry);
  }
  std::ranges::stable_sort(episodes, {}, &MemoryEntry::updated_at);
  // The oldest come first: of 305 the first five go. Adding on the left keeps a size below 300
  // from wrapping round.
  for (std::size_t at = 0; at + kMostEpisodes < episodes.size(); ++at) {
    plan.pruned.insert(episodes[at]->id);
  }
  return plan;
}

}  // namespace brask
