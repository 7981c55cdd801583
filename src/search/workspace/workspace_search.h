// WorkspaceQuerySnapshot: a commit and what the working tree has over it, searched as one.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "search/query/index_snapshot.h"

namespace brask::search {

// What the working tree has over a commit, at some moment.
class OverlaySnapshot {
 public:
  OverlaySnapshot(IndexSnapshot::Content content, TokenizerOptions tokenizer);

  const IndexSnapshot& documents() const { return documents_; }

  // All that it knows of, also those of deleted files: what the commit has there doesn't count.
  const PathSet& paths() const { return paths_; }

 private:
  std::vector<std::string> deleted_;
  const IndexSnapshot documents_;
  PathSet paths_;
};

// For any number of threads. Stays as it is while others write.
struct WorkspaceQuerySnapshot {
  std::filesystem::path repo_root;
  std::shared_ptr<const IndexSnapshot> base;
  std::shared_ptr<const OverlaySnapshot> overlay;  // may be missing

  // Gives absolute paths, each list in their order. Where the limit of the query cuts them off,
  // the commit comes first. With `prefer_worktree` files that are as the commit has them are
  // read from the working tree, which is faster, but only right as long as the overlay is up to
  // date. Throws as IndexSnapshot::search() does.
  SearchResults search(QueryRequest request, bool prefer_worktree = true) const;
};

}  // namespace brask::search
