/*
 * Runs both searches on small trees in a temporary directory and checks what they find, in which
 * order, and what they leave out. Most cases go through find(), which boils the hits down to short
 * strings and keeps the cut-off flag for the test to check. Several tests run the same tree in the
 * answered and the streamed form, since the two differ in what they skip and how much of a line
 * they show.
 */
#include "workspaces/search/file_search.h"

#include <fstream>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

class FileSearchTest : public testing::Test {
 protected:
  void write(const std::string& name, std::string_view text) {
    fs::create_directories((files_ / name).parent_path());
    std::ofstream(files_ / name, std::ios::binary) << text;
  }

  // "sub/a.txt:1,3" for each file.
  std::vector<std::string> find(auto search_for, FileSearch search) {
    // Replaces any root the test has set; tests that need another one call the search directly.
    search.root = files_.path();
    const FileHits hits = search_for(search, stop_);
    is_cut_off_ = hits.is_cut_off;
    std::vector<std::string> found;
    for (const FileHit& file : hits.files) {
      found.push_back(fs::path(file.path).lexically_relative(files_.path()));
      // A slash at the end marks a directory, as in "one-link/".
      if (file.is_directory) found.back() += "/";
      for (const LineHit& line : file.lines) {
        // The first line follows a colon, the others a comma; comparing addresses tells which is
        // the first.
        found.back() += (&line == &file.lines.front() ? ":" : ",") + std::to_string(line.number);
      }
    }
    return found;
  }

  const TemporaryDirectory files_;
  std::atomic<bool> stop_ = false;
  bool is_cut_off_ = false;
};

TEST_F(FileSearchTest, FindsNamesInTheirOrder) {
  // node_modules and .brask-worktrees are expected in neither form, dist only in the answered one.
  for (const char* name : {"b/one.txt", "B.txt", "a/ONE", "node_modules/one",
                           ".brask-worktrees/w/one", "dist/one", "one"}) {
    write(name, "");
  }
  // The link is listed as a directory but not entered, or "one-link/ONE" would be found too.
  fs::create_directory_symlink("a", files_ / "one-link");
  FileSearch search{.pattern = "one", .limit = 10};
  EXPECT_THAT(find(search_names, search),
              ElementsAre("one", "one-link/", "a/ONE", "b/one.txt", "dist/one"));
  search.with_directories = false;
  // Three files match besides the link, so a limit of 2 cuts off.
  search.limit = 2;
  EXPECT_THAT(find(search_names, search), ElementsAre("one", "a/ONE"));
  EXPECT_TRUE(is_cut_off_);
  // A pattern with a slash is matched against the path below the root, not just the name.
  search = {.pattern = "b/one", .limit = 10};
  EXPECT_THAT(find(search_names, search), ElementsAre("b/one.txt"));
  // The streamed form lists no directories, although with_directories is true by default.
  search = {.pattern = "one", .limit = 10, .form = SearchForm::streamed};
  EXPECT_THAT(find(search_names, search), ElementsAre("one", "a/ONE", "b/one.txt"));
  // A flag that is set before the start leaves no hits at all.
  stop_ = true;
  EXPECT_THAT(find(search_names, search), ElementsAre());
}

TEST_F(FileSearchTest, FindsLinesOfTexts) {
  write("a.txt", "one\r\ntwo one one\nONE");
  write("b/c", "no\none\n");
  write("latin", "one \xE9");
  // The length is given because the view would otherwise end at the zero byte. Only the streamed
  // form searches such a text.
  write("zero", std::string_view("one\0", 4));
  // Left out by its ending, in capitals too, although it holds plain text.
  write("picture.PNG", "one");
  // 2,097,150 blanks and 3 letters make 2 MiB and one byte, just too large.
  write("large", std::string((2 << 20) - 2, ' ') + "one");
  FileSearch search{.pattern = "one", .limit = 10};
  EXPECT_THAT(find(search_contents, search), ElementsAre("a.txt:1,2,3", "b/c:2"));
  EXPECT_FALSE(is_cut_off_);
  search.rules.case_sensitive = true;
  search.limit = 2;
  EXPECT_THAT(find(search_contents, search), ElementsAre("a.txt:1,2"));
  EXPECT_TRUE(is_cut_off_);
  search = {.pattern = "one", .limit = 10, .form = SearchForm::streamed};
  EXPECT_THAT(find(search_contents, search), ElementsAre("a.txt:1,2,3", "zero:1", "b/c:2"));
  // Whether there is a line behind the last line end.
  search.pattern = "^$";
  search.rules.is_regex = true;
  EXPECT_THAT(find(search_contents, search), ElementsAre());
  search.form = SearchForm::answered;
  // "no\none\n" has an empty third line in the answered form and only two lines in the streamed
  // one.
  EXPECT_THAT(find(search_contents, search), ElementsAre("b/c:3"));
  search.form = SearchForm::streamed;
  search.root = files_ / "nowhere";
  EXPECT_EQ(failure_of([&] { search_contents(search, stop_); }),
            "Search root is not a directory: '" + search.root.string() + "'");
}

TEST_F(FileSearchTest, FindsWhatLooksAlike) {
  // The same word with ü as one code point, and as u followed by a combining diaeresis. Either
  // pattern has to find both spellings, and the path comes back as it was written.
  const std::string typed = "M\u00FCller", from_mac = "Mu\u0308ller";
  write(from_mac, typed + "\n" + from_mac + "\n");
  for (const std::string& pattern : {typed, from_mac}) {
    const FileSearch search{.pattern = pattern, .limit = 10};
    EXPECT_THAT(find(search_names, search), ElementsAre(from_mac));
    EXPECT_THAT(find(search_contents, search), ElementsAre(from_mac + ":1,2"));
  }
}

// The packages of a virtual environment have every word there is.
TEST_F(FileSearchTest, LooksLastAtWhatGitIgnores) {
  fs::create_directory(files_ / ".git");
  write(".gitignore", ".venv/\n*.log\n");
  for (const char* name : {".venv/lib/one.py", ".venv/one.py", "a.log", "src/one.py", "tests/a.py"})
    write(name, "one");
  for (const SearchForm form : {SearchForm::answered, SearchForm::streamed}) {
    FileSearch search{.pattern = "one", .limit = 10, .form = form};
    EXPECT_THAT(find(search_contents, search),
                ElementsAre("src/one.py:1", "tests/a.py:1", "a.log:1", ".venv/one.py:1",
                            ".venv/lib/one.py:1"));
    // The one hit must not go to .venv/one.py, which matches as well but is ignored.
    search.limit = 1;
    EXPECT_THAT(find(search_names, search), ElementsAre("src/one.py"));
  }
}

TEST_F(FileSearchTest, TellsOfTextsThatItPassesOver) {
  write("picture", std::string_view("\x89PNG\0one", 8));
  write("b/latin", "one \xE9");
  write("b/letter.pdf", "%PDF-1.4\none");
  write("b/letter.xlsx", std::string_view("PK\x03\x04\0one", 8));
  write("b/large", std::string((2 << 20) - 2, ' ') + "one");
  for (const SearchForm form : {SearchForm::answered, SearchForm::streamed}) {
    const FileHits hits = search_contents(
        {.root = files_.path(), .pattern = "one", .limit = 10, .form = form}, stop_);
    // The four are those in b. "picture" isn't counted, or it would also be the first, as files of
    // a directory come before those below it.
    EXPECT_EQ(hits.passed_over, 4);
    EXPECT_EQ(hits.first_passed_over, files_ / "b/large");
  }
}

TEST_F(FileSearchTest, LeavesOutTheDaemonsOwnDirectories) {
  ::setenv("HOME", files_.path().c_str(), 1);
  // These two lie in the daemon's directories below HOME. A .brask inside a project is an ordinary
  // directory and is searched.
  write("Library/Application Support/brask/data/chat", "one");
  write(".brask/assistants/a/chat", "one");
  write("project/.brask/chat", "one");
  const FileSearch search{.pattern = "chat", .limit = 10};
  EXPECT_THAT(find(search_names, search), ElementsAre("project/.brask/chat"));
  // A root that itself lies in such a directory is searched all the same.
  EXPECT_EQ(
      search_contents({.root = files_ / ".brask/assistants", .pattern = "one", .limit = 10}, stop_)
          .files.size(),
      1);
}

TEST_F(FileSearchTest, ShowsWhatIsAroundAMatch) {
  // The match is two bytes long but counts as one character in the lengths below.
  write("a", std::string(30, 'b') + "é" + std::string(300, 'c'));
  FileSearch search{.root = files_.path(), .pattern = "é", .limit = 1};
  LineHit line = search_contents(search, stop_).files[0].lines[0];
  // The answered form shows 250 characters in all: 26 before the match, dots included, 1 inside
  // and 223 after.
  EXPECT_EQ(line.before, "..." + std::string(23, 'b'));
  EXPECT_EQ(line.inside, "é");
  EXPECT_EQ(line.after, std::string(250 - 26 - 1, 'c'));
  search.form = SearchForm::streamed;
  line = search_contents(search, stop_).files[0].lines[0];
  // The streamed form shows 26 characters before the match without dots and 120 after it, while
  // `text` holds the first 250 of the line: 30, 1 and 219.
  EXPECT_EQ(line.before, std::string(26, 'b'));
  EXPECT_EQ(line.after, std::string(120, 'c'));
  EXPECT_EQ(line.text, std::string(30, 'b') + "é" + std::string(219, 'c'));
}

}  // namespace
}  // namespace brask
