/*
 * Checks search_documents() on 5000 made-up documents: that the limit keeps the first results of
 * the list, that counts are complete without one, and that a failure or a cancel ends the search
 * early. Numbers makes the texts up, counts how many were asked for and can fail at a chosen one.
 */
#include "search/query/document_search.h"

#include <gmock/gmock.h>

#include <atomic>

#include "base/async/task.h"
#include "base/failure_of.h"

namespace brask::search {
namespace {

// Document 7 is "7 7\n7\n". Large enough in its own words for all processors to help.
class Numbers : public DocumentList {
 public:
  std::size_t size() const override { return 5000; }
  std::string path(std::size_t document) const override { return std::to_string(document); }
  std::uint64_t bytes(std::size_t) const override { return 1 << 20; }
  Text text(std::size_t document, std::string& holder) const override {
    ++read;
    if (document == broken) throw Failure("broken");
    if (document > broken) sleep_for(std::chrono::milliseconds(20));  // until that is known
    const std::string number = std::to_string(document);
    holder = number + " " + number + "\n" + number + "\n";
    return std::string_view(holder);
  }

  // No document number is above SIZE_MAX, so unless a test sets this, nothing fails or sleeps.
  std::size_t broken = SIZE_MAX;
  // Mutable since text() is const, and atomic since several threads call it.
  mutable std::atomic<std::size_t> read = 0;
};

TEST(SearchDocuments, GivesTheFirstResultsWhateverIsFoundFirst) {
  for (int round = 0; round < 10; ++round) {
    const Numbers numbers;
    const SearchResults lines =
        search_documents({.pattern = "9$", .global_max_results = 5}, numbers);
    std::string told;
    for (const LineMatchFile& file : lines.line_match_files) {
      told += file.path + ":" + std::to_string(file.line_numbers.size()) + " ";
    }
    // Both lines of "9 9\n9\n" end in 9. Documents 9 and 19 use up 4 of the 5 lines, so 29 is cut
    // to 1.
    EXPECT_EQ(told, "9:2 19:2 29:1 ");
    EXPECT_EQ(lines.matched_lines, 5);
    EXPECT_EQ(lines.searches_with_match, 3);
    EXPECT_LT(numbers.read, 2500);

    const SearchResults files = search_documents(
        {.pattern = "99", .global_max_results = 2, .search_mode = SearchMode::files_with_matches},
        Numbers());
    EXPECT_THAT(files.matched_paths, testing::ElementsAre("99", "199"));
  }
}

TEST(SearchDocuments, CountsEverythingWithoutALimit) {
  const SearchResults counts =
      search_documents({.pattern = "[0-9]+", .search_mode = SearchMode::count_matches}, Numbers());
  EXPECT_EQ(counts.file_match_counts.size(), 5000);
  EXPECT_EQ(counts.matched_lines, 2 * 5000);
  EXPECT_EQ(counts.matched_occurrences, 3 * 5000);
}

TEST(SearchDocuments, EndsEarlyWhenItFailsOrIsCancelled) {
  Numbers numbers;
  numbers.broken = 100;
  // No text has an "x", so no limit can end this search, only the failure.
  EXPECT_EQ(failure_of([&] { search_documents({.pattern = "x"}, numbers); }), "broken");
  EXPECT_LT(numbers.read, 2500);

  Numbers others;
  auto task = spawn([&] {
    CancelToken::current().cancel();
    search_documents({.pattern = "x"}, others);
  });
  EXPECT_THROW(task.join(), TaskCancelled);
  // The cancel is noticed before the first text is asked for.
  EXPECT_EQ(others.read, 0);
}

}  // namespace
}  // namespace brask::search
