// How much of the machine a build may take.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

namespace brask::search {

// Bytes that this process can still get; nothing when the system doesn't say.
std::optional<std::uint64_t> available_memory_bytes();

// With little memory a build is slower. QUARRIX_BASE_SNAPSHOT_LOW_MEMORY says what is little;
// else it is 2 GiB.
struct BuildTuning {
  // QUARRIX_BASE_SNAPSHOT_SHARD_WORKERS, or as many as there are processors.
  std::size_t shard_workers = 1;
  // QUARRIX_BASE_SNAPSHOT_IN_MEMORY_POSTING_THRESHOLD_BYTES: what the postings of a shard
  // take before they move to the disk.
  std::size_t posting_memory = 16 << 20;

  static BuildTuning from_environment();
};

}  // namespace brask::search
