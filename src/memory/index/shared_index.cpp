#include "memory/index/shared_index.h"

#include "base/log/log.h"

namespace brask {

MemoryIndex& SharedMemoryIndex::open(std::optional<MemoryIndex>& index) const {
  if (index && !index->is_current()) index.reset();
  if (index) return *index;
  try {
    return index.emplace(file_);
  } catch (const Failure& failure) {
    // It is only a copy, so a search gets along without the file.
    log_warning("memory", "the index is kept in memory: " + std::string(failure.what()));
    return index.emplace(file_, MemoryIndex::Kept::in_memory);
  }
}

}  // namespace brask
