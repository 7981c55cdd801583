/*
 * Tells which entries that were told before no longer hold in a scope's files, together with what
 * replaced them. Each one passes a row of tests, and a sign that its text still stands ends its
 * turn. The files themselves are read again only for entries whose id is gone.
 */
#include "memory/index/find_withdrawn.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "memory/records/words.h"

namespace brask {

namespace {

// What counts in place of the entry: itself, or the last of those that have replaced it.
const MemoryEntry* current(const std::map<std::string_view, const MemoryEntry*>& all,
                           std::string_view id) {
  // A chain can't be longer than the number of entries, so one that goes on runs in a circle, and
  // nothing is found.
  for (std::size_t steps = 0; steps <= all.size(); ++steps) {
    const auto found = all.find(id);
    if (found == all.end()) return nullptr;
    if (!found->second->superseded()) return found->second;
    id = found->second->superseded_by ? std::string_view(*found->second->superseded_by) : "";
  }
  return nullptr;
}

}  // namespace

std::vector<WithdrawnFact> find_withdrawn(const ScopeFiles& now,
                                          const std::vector<ToldBefore>& before) {
  std::map<std::string_view, const MemoryEntry*> all;
  std::set<std::string_view> unreadable;
  for (const auto& [name, file] : now.files) {
    for (const LocatedEntry& located : file->entries) {
      all[located.entry.id] = &located.entry;
      // A notice makes its whole file count as unreadable: what is missing there isn't taken as
      // withdrawn.
      if (is_notice(located.entry.id)) unreadable.insert(name);
    }
  }
  std::vector<Tokens> standing;  // made when it is needed
  std::map<std::string, std::string> texts;
  std::vector<WithdrawnFact> withdrawn;
  for (const auto& [id, text, file] : before) {
    // An entry that was replaced by one with the very same text still holds.
    const MemoryEntry* by = current(all, id);
    if ((by && by->text == text) || is_notice(id) || unreadable.contains(file)) continue;
    if (standing.empty()) {
      for (const auto& [unused, entry] : all) {
        if (!entry->superseded()) standing.push_back(tokens_of(entry->text));
      }
    }
    constexpr float kSame = 0.85F;
    const Tokens words = tokens_of(text);
    const bool is_said_elsewhere = std::ranges::any_of(
        standing, [&](const Tokens& other) { return has_all_words(other, words, kSame); });
    if (is_said_elsewhere) continue;
    // People may have taken the mark out of its line, or an editor have wrapped it.
    if (!all.contains(id)) {
      // Each file is read once at most, however many of its entries are gone.
      const auto [read, is_new] = texts.try_emplace(file);
      if (is_new) read->second = one_line(read_memory_file(now.root / file).value_or(""));
      if (read->second.find(text) != std::string::npos) continue;
    }
    auto fact = WithdrawnFact::of(text, by ? by->text : "");
    if (!fact) continue;
    fact->at = static_cast<std::uint64_t>(unix_milliseconds());
    fact->root = now.root.native();
    if (by) fact->corrected_by = by->id;
    withdrawn.push_back(*std::move(fact));
  }
  return withdrawn;
}

}  // namespace brask
