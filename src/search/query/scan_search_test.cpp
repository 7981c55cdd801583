/*
 * Runs scan_search() on real files in a temporary directory. One test checks which files are
 * looked into and what is counted in them, the other that the counts add up over several large
 * files.
 */
#include "search/query/scan_search.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/files/temporary_directory.h"

namespace brask::search {
namespace {

using testing::ElementsAre;
using testing::Field;

TEST(ScanSearch, LooksIntoTextFilesOnly) {
  const TemporaryDirectory directory;
  const auto write = [&](const std::string& name, std::string_view text) {
    std::ofstream(directory.path() / name, std::ios::binary) << text;
  };
  write("a.txt", "foo\nbar\nfoo");
  write("b.txt", "bar");
  // The length is given because the text would otherwise end before its zero byte.
  write("binary", std::string_view("foo\0", 4));
  write("latin", "foo caf\xE9\n");
  // 103 bytes, which is over the limit of 100 below.
  write("large", std::string(100, ' ') + "foo");
  std::filesystem::create_symlink("nowhere", directory.path() / "link");

  const ScanOptions options{.max_file_size = 100};
  const std::vector roots = {directory.path()};
  const SearchResults lines = scan_search({.pattern = "foo"}, roots, options);
  // a.txt, b.txt and latin: a byte that isn't valid UTF-8 doesn't keep a file out.
  EXPECT_EQ(lines.candidate_docs, 3);
  EXPECT_THAT(lines.line_match_files,
              ElementsAre(Field(&LineMatchFile::line_numbers, ElementsAre(1, 3)),
                          Field(&LineMatchFile::line_numbers, ElementsAre(1))));
  const SearchResults counts =
      scan_search({.pattern = "foo|bar", .search_mode = SearchMode::count_matches}, roots, options);
  EXPECT_EQ(counts.matched_occurrences, 5);
  // 11 bytes of a.txt, 3 of b.txt and 9 of latin.
  EXPECT_EQ(counts.bytes_searched, 23);
}

TEST(ScanSearch, CountsInSeveralLargeFilesAtOnce) {
  const TemporaryDirectory directory;
  std::string text;
  // 9216 lines of 1024 bytes, so 9 MiB for each file. The size limit below is exactly that, which
  // still lets them in.
  for (int line = 0; line < 9 << 10; ++line) text += "foo" + std::string(1020, ' ') + "\n";
  for (const char* name : {"a", "b", "c"}) std::ofstream(directory / name) << text;
  const SearchResults counts =
      scan_search({.pattern = "fo+", .search_mode = SearchMode::count_only},
                  std::vector{directory.path()}, {.max_file_size = text.size()});
  EXPECT_EQ(counts.file_counts.size(), 3);
  EXPECT_EQ(counts.matched_lines, 3 * (9 << 10));
}

}  // namespace
}  // namespace brask::search
