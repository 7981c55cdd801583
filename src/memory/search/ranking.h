// Ranking: from what a search has found in several ways to what is worth reading.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/time/rfc3339.h"
#include "memory/records/memory_records.h"

namespace brask {

struct MemoryCandidate {
  MemoryEntry entry;
  std::uint64_t rank = 0;  // in its pool, from 1
  float score = 0;         // more is better: how well words fit, or how near the meaning is
};

// What one way of searching has found. Rules count more than the rest, and so does what belongs
// to the project or the topic: they come once more in pools of their own.
struct CandidatePools {
  std::vector<MemoryCandidate> general, rules, preferred;
};

// The meanings of entries by id, as far as they are known.
using MemoryVectors = std::map<std::string, std::vector<float>>;

// The best first. Entries that say nearly the same as a better one fall back, and one rule at least
// is among the hits if any was found.
std::vector<MemorySearchHit> rank_memories(const CandidatePools& by_words,
                                           const CandidatePools& by_meaning,
                                           const MemoryVectors& vectors, std::size_t limit,
                                           Moment now);

}  // namespace brask
