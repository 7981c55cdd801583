/*
 * Cuts the visible sessions of a catalog into pages whose unit is a family: the top sessions are
 * filtered, sorted and cut, and each one on the page is then followed by its descendants. A query
 * chooses the order and the sources, and adds a revision, a hash of the sorted list that travels
 * in the cursor. When a cursor comes back with another revision, paging starts over. Without a
 * query there is no such check, and a plain number also serves as a cursor.
 */
#include "sessions/catalog/catalog_page.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/json/record_code.h"
#include "base/text/in_quotes.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "sessions/catalog/families.h"
#include "sessions/store/metadata_files.h"

namespace brask {

namespace {

struct PageCursor {
  static constexpr bool object_only = true;

  std::uint64_t last_active_at = 0;
  std::string session_id;
  std::optional<std::string> catalog_revision;

  static void fields(auto& f, auto& it) {
    f("last_active_at", it.last_active_at, required);
    f("session_id", it.session_id, required);
    f("catalog_revision", it.catalog_revision);
  }
};

using Query = std::optional<SessionCatalogQuery>;
using SortKey = std::pair<std::uint64_t, std::uint64_t>;  // the larger comes first

// When ordering by update, the application's timestamp comes first, then the finishing time from
// the record or the custom metadata, then the creation time. A session created at 1 and finished
// at 30 gets {30, 1}, so creation breaks ties.
SortKey sort_key(const SessionMetadata& session, const SessionCatalogQuery& query) {
  const std::uint64_t created = session.created_at;
  if (query.ordering == SessionCatalogOrdering::created) return {created, created};
  const auto known = query.sort_timestamps.find(session.session_id);
  if (known != query.sort_timestamps.end()) return {known->second, created};
  const auto finished = session.last_finished_at ? session.last_finished_at
                                                 : session.custom("lastFinishedAt").natural();
  return {finished.value_or(created), created};
}

SessionFamilies::Before order_of(const Query& query) {
  if (!query) return latest_first;
  // Holds a reference into the caller's query, as the result of filter_of does, so neither may
  // outlive it.
  return [&query = *query](const SessionMetadata& a, const SessionMetadata& b) {
    const SortKey of_a = sort_key(a, query);
    const SortKey of_b = sort_key(b, query);
    return of_a != of_b ? of_a > of_b : a.session_id < b.session_id;
  };
}

SessionFamilies::Wanted filter_of(const Query& query) {
  // The word "all" lifts the filter only while sources is empty; a list in sources replaces source
  // altogether.
  if (!query || (query->sources.empty() && query->source == "all")) {
    return [](const SessionMetadata&) { return true; };
  }
  return [&query = *query](const SessionMetadata& session) {
    const std::string source = session.source();
    return query.sources.empty() ? source == query.source
                                 : std::ranges::find(query.sources, source) != query.sources.end();
  };
}

std::vector<SessionRecord> visible(const SessionCatalog& catalog) {
  std::vector<SessionRecord> sessions = catalog.sessions;
  std::erase_if(sessions, [](const auto& it) { return !it->visible_in_navigation(); });
  return sessions;
}

// Covers the ids and sort keys of the top sessions in their order, so adding or removing one, or
// changing its key, gives another hash. Sessions below them aren't in it, nor is the limit, which
// may change from page to page.
std::string revision_of(const SessionCatalog& catalog, const std::vector<SessionRecord>& ordered,
                        const SessionCatalogQuery& query) {
  const bool created = query.ordering == SessionCatalogOrdering::created;
  std::string state = catalog.bucket + ":" + query.workspace_id + ":" +
                      (created ? "Created:" : "Updated:") + query.source + ":[";
  for (const std::string& source : query.sources) {
    if (!state.ends_with('[')) state += ", ";
    state += in_quotes(source);
  }
  state += "]";
  for (const SessionRecord& session : ordered) {
    const auto [first, second] = sort_key(*session, query);
    state += "|" + session->session_id + ":" + std::to_string(first) + ":" + std::to_string(second);
  }
  return fnv1a_hex(state);
}

std::optional<PageCursor> read_cursor(std::string_view text) {
  try {
    return parse_record<PageCursor>(text);
  } catch (const JsonError&) {
    return std::nullopt;  // a number, or what another version has written
  }
}

std::size_t offset_of(std::string_view cursor, const std::vector<SessionRecord>& ordered) {
  if (const auto last = read_cursor(cursor)) {
    const auto found =
        std::ranges::find(ordered, last->session_id, [](const auto& it) { return it->session_id; });
    // The cursor names the last top session of the page before, so the next page begins one after
    // it. If that session is gone, paging starts from 0.
    return found == ordered.end() ? 0 : static_cast<std::size_t>(found - ordered.begin()) + 1;
  }
  // Never more than the size, because catalog_page subtracts this from it: 7 in a list of 4 gives
  // 4, and so an empty page.
  return std::min(parse_number<std::size_t>(cursor).value_or(0), ordered.size());
}

}  // namespace

template struct RecordCode<SessionCatalogQuery>;

SessionPage catalog_page(const SessionCatalog& catalog, const Query& query,
                         const std::optional<std::string>& cursor, std::uint64_t limit) {
  const std::vector<SessionRecord> sessions = visible(catalog);
  const SessionFamilies families(
      sessions, query ? &SessionMetadata::catalog_parent_id : &SessionMetadata::parent_session_id);
  const auto before = order_of(query);
  const auto wanted = filter_of(query);

  std::vector<std::size_t> places;
  // Only top sessions are tested here, so an unwanted one takes its descendants with it, even
  // those that would pass.
  std::ranges::copy_if(families.top(), std::back_inserter(places),
                       [&](std::size_t at) { return wanted(*sessions[at]); });
  std::ranges::sort(
      places, [&](std::size_t a, std::size_t b) { return before(*sessions[a], *sessions[b]); });
  std::vector<SessionRecord> ordered;
  for (const std::size_t at : places) ordered.push_back(sessions[at]);

  SessionPage page{.total = ordered.size()};
  std::string_view from = trim(cursor ? *cursor : std::string_view());
  if (query) {
    page.revision = revision_of(catalog, ordered, *query);
    const auto last = read_cursor(from);
    // Any cursor without the right revision counts, a plain number or an empty text included; only
    // a missing cursor is no reset.
    page.was_reset = cursor && !(last && last->catalog_revision == page.revision);
    if (page.was_reset) from = {};
  }
  const std::size_t begin = offset_of(from, ordered);
  // Adding at most what is left keeps end within the list even for a huge limit; 0 is taken as 1.
  std::size_t end =
      begin + std::min<std::uint64_t>(std::max<std::uint64_t>(limit, 1), ordered.size() - begin);
  // Those that are equal stay together.
  while (query && end > begin && end < ordered.size() &&
         sort_key(*ordered[end - 1], *query) == sort_key(*ordered[end], *query)) {
    // This lets a page grow past the limit: keys 9, 8, 8, 8, 5 with a limit of 2 move end from 2
    // to 4.
    ++end;
  }
  page.loaded = end - begin;
  for (std::size_t at = begin; at < end; ++at) {
    std::ranges::move(families.descent(places[at], before, wanted),
                      std::back_inserter(page.sessions));
  }
  if (end < ordered.size()) {
    // The last top session, not the last of page.sessions: that can be a descendant, which
    // offset_of wouldn't find in ordered.
    const SessionMetadata& last = *ordered[end - 1];
    page.next = write_record(PageCursor{last.last_active_at, last.session_id, page.revision});
  }
  return page;
}

std::size_t count_top_level(const SessionCatalog& catalog) {
  const std::vector<SessionRecord> sessions = visible(catalog);
  return SessionFamilies(sessions, &SessionMetadata::parent_session_id).top().size();
}

}  // namespace brask
