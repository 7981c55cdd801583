/*
 * Checks search_in_parts() against TextSearch::search() as the reference: random texts are written
 * to a file, searched whole in memory and then in parts, and both results must be equal. One
 * TextSearch serves both searches, so nothing may carry over from one to the next.
 */
#include "search/query/search_in_parts.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "search/query/random_texts.h"

namespace brask::search {
namespace {

using namespace std::string_literals;

// Lines of a few words, with what may stand at the start, in between and at the end of a text.
std::string random_text(RandomTexts& random) {
  std::string text = random.one_of({"", "", "", "\xEF\xBB\xBF", "\xFF\xFE", "\xFE\xFF\0a"s});
  // This pushes the rest of the text beyond kTextStart, so that lines and NUL bytes also turn up
  // after it.
  if (random.one_in(3)) text += std::string(TextSearch::kTextStart, random.one_in(9) ? '\0' : '\n');
  for (int lines = random.pick(30); lines > 0; --lines) {
    text += random.text(random.pick(random.one_in(10) ? 100 : 5));
    if (random.one_in(30)) text += '\0';
    // The last line may lack its line feed, so a text can end in the middle of a line.
    if (lines > 1 || random.one_in(2)) text += '\n';
  }
  return text;
}

TEST(SearchInParts, FindsWhatTheSearchOfTheWholeTextFinds) {
  const TemporaryDirectory directory;
  const std::string path = directory / "text";
  RandomTexts random;
  std::uint64_t lines_found = 0;
  for (int round = 0; round < 250; ++round) {
    const std::string text = random_text(random);
    // The temporary stream closes at the end of this statement, so all bytes are written before
    // TextFile takes the size.
    std::ofstream(path, std::ios::binary) << text;
    const std::string pattern = random.one_in(3) ? random.text(1) : random.pattern(1);
    const MatchOptions options{.ignore_case = random.one_in(3), .across_lines = random.one_in(8)};
    const std::uint64_t limit = random.one_in(2) ? TextSearch::kNoLimit : random.pick(9);
    const std::size_t part_size = 1 + static_cast<std::size_t>(random.pick(200));
    // As many parts as that would take a while.
    const bool is_long = text.size() > TextSearch::kTextStart;
    for (const auto wanted : {TextSearch::Wanted::line_numbers, TextSearch::Wanted::line_count,
                              TextSearch::Wanted::match_count}) {
      TextSearch search({pattern}, options, wanted);
      const SearchedText whole = search.search(text, limit);
      ASSERT_EQ(search_in_parts(search, TextFile(path), limit, part_size * (is_long ? 100 : 1)),
                whole)
          << pattern << " in " << text << " in parts of " << part_size;
      lines_found += whole.matched_lines;
    }
  }
  // Equal results prove little if both are empty, so enough lines must really have matched.
  EXPECT_GT(lines_found, 700);
}

}  // namespace
}  // namespace brask::search
