// Finding sessions by what was said in them, and by their names.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sessions/store/session_store.h"

namespace brask {

// Reads every turn of all sessions that users get to see, without regard to case. A blank query
// finds nothing. The best "hits" come first, and "truncated" says whether there were more.
Json search_session_content(const std::vector<SessionCatalog>& catalogs, std::string_view query,
                            std::size_t limit, bool include_archived);

// The sessions that the user may refer to in another and whose names hold the query, the latest
// first. Without a query all are given.
JsonArray find_referenceable_sessions(const std::vector<SessionCatalog>& catalogs,
                                      const std::optional<std::string>& query, std::size_t limit);

}  // namespace brask
