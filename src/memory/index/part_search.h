// Part search: memories that hold some characters anywhere, also inside of words, where the index
// of words has no answer. It looks at every entry, which takes milliseconds for thousands of them.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "memory/files/scope_files.h"
#include "memory/index/memory_index.h"

namespace brask {

// Entries with all of the terms, and with at least one. Those with more of them, and with some in
// the title, come first.
struct PartHits {
  CandidatePools all, any;
};
PartHits find_parts(const std::vector<std::string>& terms, const MemorySnapshot& snapshot,
                    const MemoryFilter& filter);

// The files whose name has a word of the query, and all that lies in such files.
std::set<std::string> topic_files(std::string_view query, const MemorySnapshot& snapshot);
CandidatePools find_topics(const MemorySnapshot& snapshot, const MemoryFilter& filter);

// Rules that the user has written, or wants to be kept.
bool is_rule(const MemoryEntry& entry);

}  // namespace brask
