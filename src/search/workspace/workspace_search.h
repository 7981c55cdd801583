// WorkspaceQuerySnapshot: a commit and what the working tree has over it, searched as one.
//
//   base.advance_to_head(commit, cached_heads);  // when HEAD has moved
//   const auto reader = base.open_committed();
//   const auto [snapshot, dirty_files, apart] = overlay.refresh(*reader);
//   const WorkspaceQuerySnapshot now{repo_root, reader, snapshot, apart};
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "search/workspace/workspace_overlay.h"

namespace brask::search {

// For any number of threads. Stays as it is while others write.
struct WorkspaceQuerySnapshot {
  std::filesystem::path repo_root;
  std::shared_ptr<const IndexSnapshotReader> base;
  std::shared_ptr<const OverlaySnapshot> overlay;  // may be missing
  std::vector<std::string> apart;                  // what neither of them has; see OverlayState

  // Gives absolute paths, each list in their order. Where the limit of the query cuts them off, the
  // commit comes first. With `prefer_worktree` files that are as the commit has them are read from
  // the working tree, which is faster, but only right as long as the overlay is up to date. Throws
  // as IndexSnapshotReader::search() does.
  SearchResults search(QueryRequest request, bool prefer_worktree = true) const;
};

// How much more a query wants than what was found; nothing when its limit is reached.
std::optional<std::uint64_t> remaining_limit(const QueryConfig& query, const SearchResults& found);

// Adds what was found elsewhere. No file is in both, and each list stays in its order.
void add_results(SearchResults& results, SearchResults more);

}  // namespace brask::search
