/*
 * Compares search_file(), which reads a file in parts, with a search of the whole text in memory.
 * Random texts, patterns, limits, part sizes and thread counts must give equal results for lines,
 * line counts and match counts alike.
 */
#include "search/query/search_file.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "search/query/random_texts.h"

namespace brask::search {
namespace {

using namespace std::string_literals;

// Lines of a few words, with what may stand at the start, in between and at the end of a text.
std::string random_text(RandomTexts& random) {
  // Half of the texts start without a byte order mark. The last choice has a zero byte inside,
  // which only the suffix `s` keeps.
  std::string text = random.one_of({"", "", "", "\xEF\xBB\xBF", "\xFF\xFE", "\xFE\xFF\0a"s});
  // Moves the words behind the first bytes, which are all that search_file() sees when it decides
  // on the form of a text.
  if (random.one_in(3)) text += std::string(TextSearch::kTextStart, random.one_in(9) ? '\0' : '\n');
  for (int lines = random.pick(30); lines > 0; --lines) {
    text += random.text(random.pick(random.one_in(10) ? 100 : 5));
    if (random.one_in(60)) text += '\0';
    if (lines > 1 || random.one_in(2)) text += '\n';
  }
  return text;
}

TEST(SearchFile, FindsInPartsWhatIsInTheWholeText) {
  const TemporaryDirectory directory;
  const std::string path = directory / "text";
  RandomTexts random;
  // Kept for all rounds, so that what a longer text left in it would show up in a later result.
  std::string holder;
  std::uint64_t lines_found = 0;
  for (int round = 0; round < 250; ++round) {
    const std::string text = random_text(random);
    // The stream is a temporary, so the file is written and closed before it is read below.
    std::ofstream(path, std::ios::binary) << text;
    const std::string pattern = random.one_in(3) ? random.text(1) : random.pattern(1);
    const MatchOptions options{.ignore_case = random.one_in(3), .across_lines = random.one_in(8)};
    const std::uint64_t limit = random.one_in(2) ? TextSearch::kNoLimit : random.pick(9);
    // Long texts in as many parts as short ones would take a while.
    const int most = text.size() > TextSearch::kTextStart ? 20'000 : 200;
    // Parts can be as small as one byte, so that lines run over many of them and in some no line
    // starts.
    const FileParts parts{.threads = random.one_in(2) ? 1u : 3u,
                          .size = 1 + static_cast<std::size_t>(random.pick(most))};
    for (const auto wanted : {TextSearch::Wanted::line_numbers, TextSearch::Wanted::line_count,
                              TextSearch::Wanted::match_count}) {
      TextSearch search({pattern}, options, wanted);
      const SearchedText whole = search.search(text, limit);
      ASSERT_EQ(search_file(search, TextFile(path), limit, holder, parts), whole)
          << pattern << " in " << text << " in parts of " << parts.size;
      lines_found += whole.matched_lines;
    }
  }
  // Two empty results are equal too, so enough lines must have been found.
  EXPECT_GT(lines_found, 700);
}

}  // namespace
}  // namespace brask::search
