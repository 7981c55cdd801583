// The most important memories as a short text for a model.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "memory/files/scope_files.h"

namespace brask {

struct MemorySummary {
  std::string text;
  std::vector<std::string> ids;  // of those that are in there
  bool empty() const { return ids.empty(); }
};
// Whoever knows a project's AGENTS.md needs none of the memories that were made of it.
MemorySummary summarize_memories(const MemorySnapshot& snapshot, std::size_t most_bytes,
                                 bool knows_project_rules = false);

}  // namespace brask
