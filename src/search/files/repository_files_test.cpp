/*
 * Checks scanning, text detection and the path functions against real files in temporary
 * directories. The scan test builds one tree in which each name stands for one reason to be listed
 * or left out, then scans it from different roots. The other tests go through tables of inputs and
 * expected results.
 */
#include "search/files/repository_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "search/files/random_tree.h"
#include "search/files/repository_paths.h"

namespace brask::search {
namespace {

using std::filesystem::path;
using testing::ElementsAre;

TEST(RepositoryFiles, ScansRoots) {
  const TemporaryDirectory place;
  const std::string top = place.path();
  for (const char* name : {"b/2", "b/1", "b.c", ".hidden", ".quarrix-index/x", "a/.quarrix-bench/x",
                           "a/.quarrix-index-old/x", "store/x", "storey", "ignored", "single"}) {
    write(place / name, "12345");
  }
  // One byte over the limit of 5 that the scans below use.
  write(place / "b/large", "123456");
  // The second rule brings the hidden names of this program back, so only the check of its own
  // names can leave them out. That is why "a/.quarrix-index-old/x" is listed and ".hidden" is not.
  write(place / ".ignore", "/ignored\n!.quarrix*\n");
  create_symlink("single", place / "link");
  // This link and the next can't be resolved, and the scan has to pass over them without failing.
  create_symlink("nowhere", place / "dangling");
  create_symlink("loop", place / "loop");
  create_symlink("b", place / "directory");

  const auto scan = [&](std::vector<path> roots, const PathFilter* filter = nullptr) {
    Names names;
    for (const RepositoryFile& file :
         scan_paths(roots, {.max_file_size = 5, .excluded = place / "./store/"}, filter)) {
      EXPECT_EQ(file.size, 5);
      names.push_back(repo_relative_path(file.path, top));
    }
    return names;
  };
  // "./b/../" is the top itself, so "single" comes once as a root and once from the walk. The
  // third root lies in a directory of this program and gives nothing.
  EXPECT_THAT(scan({place / "single", place / "./b/../", place / ".quarrix-index/x"}),
              ElementsAre("single", "a/.quarrix-index-old/x", "b.c", "b/1", "b/2", "link", "single",
                          "storey"));
  // The filter also drops "b.c", although it is named as a root.
  const PathFilter filter({.roots = {"b", "single"}, .globs = {"!2"}}, top);
  EXPECT_THAT(scan({place / "single", place / "b.c", top}, &filter),
              ElementsAre("single", "b/1", "single"));
  EXPECT_THAT(scan({place / "store"}), ElementsAre());
  EXPECT_THROW(scan({place / "nothing"}), std::system_error);
}

TEST(RepositoryFiles, KnowsText) {
  const TemporaryDirectory place;
  struct Case {
    std::string bytes;
    bool corpus_text, whole_text;
  };
  // The second case needs its length, or the string would stop before the zero byte. The third has
  // its zero at offset 8192, just behind the part that is looked at.
  const Case cases[] = {
      {"", true, true},
      {std::string("0123456789\0", 11), false, false},
      {std::string(8192, 'x') + '\0', true, true},
      {"caf\xE9 au lait", true, false},
  };
  for (const Case& it : cases) {
    write(place / "file", it.bytes);
    EXPECT_EQ(is_corpus_text_file(place / "file"), it.corpus_text) << "case " << &it - cases;
    EXPECT_EQ(read_text_file(place / "file").has_value(), it.whole_text) << "case " << &it - cases;
  }
  EXPECT_FALSE(is_corpus_text_file(place / "nothing"));
}

TEST(RepositoryPaths, AreMadePlain) {
  const std::pair<const char*, const char*> plain[] = {
      {"src/./a/../b.rs", "src/b.rs"},
      {"../x", "x"},
      {"/../x", "/x"},
      {"/a//b/", "/a/b"},
      {"/a/..", "/"},
      {"a/..", ""},
      {"./", ""},
  };
  for (const auto& [given, expected] : plain) EXPECT_EQ(normalize_lexical_path(given), expected);

  EXPECT_EQ(resolve_repo_path("/repo", "src/../a"), "/repo/a");
  EXPECT_EQ(resolve_repo_path("/repo", "/other/./a"), "/other/a");
  EXPECT_EQ(repo_relative_path("/repo/src/main.rs", "/repo/"), "src/main.rs");
  // Begins with the same letters, but "/repo" isn't a whole name there.
  EXPECT_EQ(repo_relative_path("/repository/a", "/repo"), "/repository/a");
  EXPECT_EQ(repo_relative_path("/repo", "/repo"), "");
  EXPECT_EQ(repo_relative_path("/a\xFF", "/"), "a\uFFFD");

  const TemporaryDirectory place;
  create_directory_symlink(".", place / "link");
  // The missing "x" does no harm, because "x/.." is removed as text before links are resolved.
  EXPECT_EQ(normalize_path("x/../link", place.path()), canonical(place.path()));
  EXPECT_EQ(normalize_path("link/nothing", place.path()), place.path() / "link/nothing");
}

}  // namespace
}  // namespace brask::search
