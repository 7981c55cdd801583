// What a search has found, in the forms that clients can ask for.
#pragma once

#include "search/protocol/requests.h"
#include "search/protocol/search_results.h"
#include "search/query/search_results.h"

namespace brask::search {

// Every matching line by itself.
protocol::SearchResults single_line_matches(SearchResults results);

// The matching lines of each file together, with a summary.
protocol::LineMatchResults grouped_line_matches(SearchResults results,
                                                const protocol::QuerySpec& query);

}  // namespace brask::search
