/*
 * Builds small catalogs in memory and compares the ids on a page, joined into one string such as
 * "abcd", with what is expected. The cases cover how families are laid out, how cursors lead from
 * page to page and when they stop counting, and how update times and sources sort and pick
 * sessions.
 */
#include "sessions/catalog/catalog_page.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace brask {
namespace {

using testing::ElementsAre;

// A session in short; an empty parent means that it has none.
struct Family {
  const char* id;
  const char* parent;
  std::uint64_t created;
};

SessionCatalog catalog(const std::vector<Family>& sessions) {
  SessionCatalog catalog{.bucket = "b"};
  for (const auto& [id, parent, created] : sessions) {
    SessionMetadata session{
        .session_id = id, .session_name = "Plan", .created_at = created, .last_active_at = created};
    if (*parent != 0) {
      session.relationship.emplace();
      session.relationship->kind = SessionRelationshipKind::btw;
      session.relationship->parent_session_id = parent;
    }
    catalog.sessions.push_back(std::make_shared<const SessionMetadata>(std::move(session)));
  }
  return catalog;
}

std::string ids(const SessionPage& page) {
  std::string ids;
  for (const SessionRecord& session : page.sessions) ids += session->session_id;
  return ids;
}

const std::optional<SessionCatalogQuery> kQuery = SessionCatalogQuery{
    .workspace_id = "w", .ordering = SessionCatalogOrdering::created, .source = "all"};

TEST(CatalogPage, ShowsEverySessionOnceBelowItsParent) {
  const SessionCatalog families = catalog({{"a", "", 1},
                                           {"b", "a", 2},
                                           {"c", "b", 3},
                                           {"d", "a", 9},
                                           {"e", "gone", 5},
                                           // These two go in a circle, with one more below.
                                           {"y", "x", 8},
                                           {"x", "y", 7},
                                           {"z", "y", 6}});
  for (const auto& query : {std::optional<SessionCatalogQuery>(), kQuery}) {
    const SessionPage page = catalog_page(families, query, {}, 20);
    // Top sessions come latest first: x (7), e (5), whose parent is missing, and a (1). The circle
    // is entered at x, followed by y and z. Below a, d (9) comes before b (2), and c follows its
    // parent b.
    EXPECT_EQ(ids(page), "xyzeadbc");
    EXPECT_EQ(page.total, 3u);
  }
  EXPECT_EQ(count_top_level(families), 3u);
}

TEST(CatalogPage, LeadsFromPageToPage) {
  const SessionCatalog all =
      catalog({{"a", "", 9}, {"b", "", 8}, {"c", "", 8}, {"d", "", 8}, {"e", "", 5}});
  const auto pages = [&](const auto& query) {
    std::vector<std::string> pages;
    SessionPage page;
    // The first call has no cursor, since page starts out empty. The bound of 9 ends the loop
    // should the cursors never run out.
    do {
      page = catalog_page(all, query, page.next, 2);
      pages.push_back(ids(page));
    } while (page.next && pages.size() < 9);
    return pages;
  };
  EXPECT_THAT(pages(std::optional<SessionCatalogQuery>()), ElementsAre("ab", "cd", "e"));
  EXPECT_THAT(pages(kQuery), ElementsAre("abcd", "e"));  // equal ones stay together

  // The order isn't the same any more.
  const auto next = catalog_page(all, kQuery, {}, 2).next;
  // c and d are gone and n is new, so the revision in next no longer fits.
  const SessionCatalog more = catalog({{"a", "", 9}, {"b", "", 8}, {"n", "", 8}, {"e", "", 5}});
  const SessionPage again = catalog_page(more, kQuery, next, 1);
  EXPECT_TRUE(again.was_reset);
  EXPECT_EQ(ids(again), "a");
  // Once trimmed, 3 skips a, b and n. The negative number and the one too large for size_t can't
  // be read and start at 0. 7 is cut to the 4 sessions there are, which leaves nothing.
  for (const auto& [cursor, first] : std::vector<std::pair<std::string, std::string>>{
           {" 3 ", "e"}, {"-1", "a"}, {"99999999999999999999", "a"}, {"7", ""}}) {
    EXPECT_EQ(ids(catalog_page(more, {}, cursor, 1)), first) << cursor;
  }
}

TEST(CatalogPage, OrdersByWhatTheApplicationKnowsOfSessions) {
  SessionCatalog all = catalog({{"a", "", 1}, {"b", "", 2}, {"c", "", 3}, {"d", "", 4}});
  const auto change = [&](std::size_t at, auto change) {
    SessionMetadata session = *all.sessions[at];
    change(session);
    all.sessions[at] = std::make_shared<const SessionMetadata>(std::move(session));
  };
  change(0, [](auto& it) { it.last_finished_at = 30; });
  change(1, [](auto& it) { it.custom_metadata = {{"lastFinishedAt", 20}}; });
  change(2, [](auto& it) { it.custom_metadata = {{"importedFrom", "other"}}; });
  SessionCatalogQuery query = *kQuery;
  query.ordering = SessionCatalogOrdering::updated;
  query.sort_timestamps = {{"b", 40}};
  // The keys are 40 for b, where the application's time beats its own 20, then 30 for a, and the
  // creation times 4 for d and 3 for c.
  EXPECT_EQ(ids(catalog_page(all, query, {}, 9)), "badc");
  query.source = "marivex";
  EXPECT_EQ(ids(catalog_page(all, query, {}, 9)), "bad");
  // source is still set, but it is no longer asked once sources has an entry.
  query.sources = {"other"};
  EXPECT_EQ(ids(catalog_page(all, query, {}, 9)), "c");
}

}  // namespace
}  // namespace brask
