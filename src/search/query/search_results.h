// SearchResults: what a search has found.
#pragma once

#include <vector>

#include "search/protocol/search_results.h"

namespace brask::search {

using protocol::FileCount;
using protocol::FileMatchCount;
using protocol::LineMatchFile;

// As clients know it, but with the matching lines of each file together. The numbers are there
// in every search mode; a file without a match is in no list.
struct SearchResults : protocol::SearchResults {
  std::vector<LineMatchFile> line_match_files;
};

}  // namespace brask::search
