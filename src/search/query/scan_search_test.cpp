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
  write("binary", std::string_view("foo\0", 4));
  write("large", std::string(100, ' ') + "foo");
  std::filesystem::create_symlink("nowhere", directory.path() / "link");

  const ScanOptions options{.max_file_size = 100};
  const SearchResults lines = scan_search({.pattern = "foo"}, directory.path(), options);
  EXPECT_EQ(lines.candidate_docs, 2);
  EXPECT_THAT(lines.line_match_files,
              ElementsAre(Field(&LineMatchFile::line_numbers, ElementsAre(1, 3))));
  const SearchResults counts = scan_search(
      {.pattern = "foo|bar", .search_mode = SearchMode::count_matches}, directory.path(), options);
  EXPECT_EQ(counts.matched_occurrences, 4);
  EXPECT_EQ(counts.bytes_searched, 14);
}

}  // namespace
}  // namespace brask::search
