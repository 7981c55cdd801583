// scope_bounds: in what the memories of a scope have to lie, wherever links lead.
#pragma once

#include <filesystem>

#include "memory/records/memory_records.h"

namespace brask {

// The directory that a scope came with: a project for its ".brask/memory". Anybody may have put
// links there. Only people's own memories may lie anywhere.
inline std::filesystem::path scope_bounds(MemoryScope scope, const std::filesystem::path& root) {
  if (scope == MemoryScope::global) return "/";
  return scope == MemoryScope::project ? root.parent_path().parent_path() : root;
}

}  // namespace brask
