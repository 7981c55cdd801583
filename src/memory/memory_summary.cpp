/*
 * Turns a snapshot of memories into a short list for a model, within a limit of bytes. Entries are
 * filtered, sorted by importance and added line by line until one doesn't fit; the ids returned
 * are those of the lines that made it. The notice about project memories is found by the very
 * label that `label_of` writes, so the two must change together.
 */
#include "memory/memory_summary.h"

#include <algorithm>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/time/rfc3339.h"
#include "memory/records/words.h"
#include "settings/project_files.h"

namespace brask {

std::string introduce_project(std::string_view lines) {
  const bool has_some = lines.find("- [Project] ") != lines.npos;
  return has_some ? "Marked [Project]: " + std::string(kBroughtByProject) + "\n" : "";
}

std::string label_of(const MemoryEntry& entry) {
  // The length of "2026-03-04" at the start of the timestamp. A time that can't be parsed leaves
  // the date out.
  constexpr std::size_t kDay = 10;
  std::string scope(to_word(entry.scope));
  scope[0] = to_upper(scope[0]);
  const auto changed = from_rfc3339(entry.updated_at);
  return "- [" + scope + "] " + (changed ? to_rfc3339(*changed).substr(0, kDay) + " " : "");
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
  // Pinned first, then evergreen, then the latest change; the id settles ties, so equal input
  // gives equal text.
  std::ranges::stable_sort(entries, [&](const MemoryEntry* a, const MemoryEntry* b) {
    if (a->pinned != b->pinned) return a->pinned;
    if (is_evergreen(a) != is_evergreen(b)) return is_evergreen(a);
    if (a->updated_at != b->updated_at) return a->updated_at > b->updated_at;
    return a->id < b->id;
  });
  MemorySummary summary{"# Memory (" + std::to_string(entries.size()) + " entries, " +
                        std::to_string(std::ranges::count_if(entries, is_evergreen)) +
                        " evergreen)\n"};
  bool is_introduced = false;
  for (const MemoryEntry* entry : entries) {
    std::string line = label_of(*entry) + (entry->pinned ? "★ " : "") + entry->title + ": " +
                       cut_characters(one_line(entry->text), kLongestText) + "\n";
    // The notice becomes part of the first project line, so both count towards the limit and are
    // left out together.
    if (entry->scope == MemoryScope::project && !std::exchange(is_introduced, true)) {
      line.insert(0, introduce_project(line));
    }
    // Stops instead of trying shorter entries, so nothing less important displaces what was left
    // out.
    if (summary.text.size() + line.size() > most_bytes) break;
    summary.text += line;
    summary.ids.push_back(entry->id);
  }
  if (const auto left = entries.size() - summary.ids.size(); left > 0) {
    const std::string line = "- … " + std::to_string(left) + " more entries\n";
    if (summary.text.size() + line.size() <= most_bytes) summary.text += line;
  }
  // Matters when the heading alone exceeds the limit.
  summary.text = cut_bytes(summary.text, most_bytes);
  return summary;
}

}  // namespace brask
