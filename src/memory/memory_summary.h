// The most important memories as a short text for a model.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "memory/files/scope_files.h"

namespace brask {

// What a model hears before the lines of memories, if any are a project's: they may have come with
// a clone, and don't speak for the user.
std::string introduce_project(std::string_view lines);

// "- [Project] 2026-03-04 ", with the day on which it was last changed: how a line begins that
// tells a model of an entry.
std::string label_of(const MemoryEntry& entry);

struct MemorySummary {
  std::string text;
  std::vector<std::string> ids;  // of those that are in there
  bool empty() const { return ids.empty(); }
};
// Whoever knows a project's AGENTS.md needs none of the memories that were made of it.
MemorySummary summarize_memories(const MemorySnapshot& snapshot, std::size_t most_bytes,
                                 bool knows_project_rules = false);

}  // namespace brask
