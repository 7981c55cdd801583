// catalog_page: the sessions of a workspace as the application lists them, a page at a time.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "sessions/store/session_store.h"

namespace brask {

enum class SessionCatalogOrdering { created, updated };
constexpr auto words(SessionCatalogOrdering) { return std::array{"created", "updated"}; }

struct SessionCatalogQuery {
  std::string workspace_id;
  SessionCatalogOrdering ordering{};
  std::string source;                // the program that sessions come from, or "all"
  std::vector<std::string> sources;  // unless it is one of these
  // When sessions were last updated, where the application knows better.
  std::map<std::string, std::uint64_t, std::less<>> sort_timestamps;

  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id, required, alias("workspace_id"));
    f("ordering", it.ordering, required);
    f("source", it.source, required);
    f("sources", it.sources, omit_if(it.sources.empty()));
    f("sortTimestamps", it.sort_timestamps, alias("sort_timestamps"),
      omit_if(it.sort_timestamps.empty()));
  }
};

struct SessionPage {
  std::vector<SessionRecord> sessions;  // each followed by all that stand below it
  std::size_t total = 0;                // of those that stand below no other
  std::size_t loaded = 0;
  std::optional<std::string> next;  // where the next page begins, if there is one
  std::optional<std::string> revision;
  bool was_reset = false;
};

// `cursor` is what the page before gave as the next. With a query it only counts as long as the
// order is the same; the first page comes again otherwise.
SessionPage catalog_page(const SessionCatalog& catalog,
                         const std::optional<SessionCatalogQuery>& query,
                         const std::optional<std::string>& cursor, std::uint64_t limit);

// How many sessions of the workspace stand below no other.
std::size_t count_top_level(const SessionCatalog& catalog);

}  // namespace brask
