/*
 * Writes small trees of files into a temporary workspace and compares what glob and grep find
 * there, mostly as exact lists, so that the order is tested too. The fixture's helpers go through
 * the workspace port and flatten its answers into strings; one test calls find_files and
 * find_lines directly because it searches outside the workspace. HOME leads to a directory beside
 * the workspace, where tests put a user's git settings and the daemon's data.
 */
#include "agent/workspace/file_search.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/workspace/glob_pattern.h"
#include "agent/workspace/local_workspace.h"
#include "base/async/cancel.h"
#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// The workspace "ws" lies next to "home", which is why tests write to the home directory as
// "../home/...".
struct FileSearch : testing::Test {
  const TemporaryDirectory directory;
  LocalWorkspacePort port{directory / "ws"};

  // The user's own settings must not matter.
  FileSearch() {
    ::setenv("HOME", (directory / "home").c_str(), 1);
    ::unsetenv("XDG_CONFIG_HOME");
    // The file is in every test and is empty: no search for text shows it, but a glob can.
    port.write_file("README", "");
  }

  void make(const std::vector<std::string>& files) {
    // An existing file is simply written again, so a loop may call this for each of its cases.
    for (const auto& file : files) port.write_file(file, "text\n");
  }
  std::vector<std::string> glob(const std::string& pattern, const std::string& path = "",
                                std::size_t limit = 99) {
    return port.glob(pattern, path, limit, BashPermissionPolicy::smart).paths;
  }
  // "path:line:text" for each.
  std::vector<std::string> grep(const std::string& pattern, const std::string& path = "",
                                std::size_t limit = 99) {
    std::vector<std::string> lines;
    for (const auto& match : port.grep(pattern, path, limit).matches) {
      lines.push_back(match.path + ":" + std::to_string(match.line_number) + ":" + match.line_text);
    }
    return lines;
  }
};

TEST_F(FileSearch, MatchesGlobs) {
  make({"main.rs", "src/main.rs", "src/a/lib.rs", "src/a[1].tsx", ".env", "é.md"});
  struct Case {
    std::string pattern;
    std::vector<std::string> found;
  };
  // Files of a directory come before those in its subdirectories, hence "src/a[1].tsx" before
  // "src/a/lib.rs". "*" also crosses slashes, so "*.rs" finds files at every depth. "?" stands for
  // a character and not a byte, which "é" shows. In "[!a-z.R]*" the "." and the "R" keep out
  // ".env" and the README of the fixture.
  for (const auto& it : std::vector<Case>{
           {"*.rs", {"main.rs", "src/main.rs", "src/a/lib.rs"}},
           {"main.rs", {"main.rs"}},
           {"**/main.rs", {"main.rs", "src/main.rs"}},
           {"src/**/*.rs", {"src/main.rs", "src/a/lib.rs"}},
           {"src/**", {"src/a[1].tsx", "src/main.rs", "src/a/lib.rs"}},
           {"**/*.{rs,tsx}", {"main.rs", "src/a[1].tsx", "src/main.rs", "src/a/lib.rs"}},
           {"{.env,src/[k-m]*.rs}", {".env", "src/main.rs"}},
           {"src/a\\[1].*", {"src/a[1].tsx"}},
           {"?.md", {"é.md"}},
           {"[!a-z.R]*", {"é.md"}},
           {"MAIN.rs", {}},
       }) {
    EXPECT_EQ(glob(it.pattern), it.found) << it.pattern;
  }
  // A start that is a file is matched by its name alone, but the result still carries its path
  // from the root.
  EXPECT_THAT(glob("main.rs", "src/main.rs"), ElementsAre("src/main.rs"));
  EXPECT_THAT(glob("*.rs", "", 2), ElementsAre("main.rs", "src/main.rs"));
  // In turn: a set and a group that are never closed, a backslash with nothing after it, and a
  // range that runs backwards.
  for (const char* broken : {"a[b", "{a", "a\\", "[z-a]"}) {
    EXPECT_THAT(failure_of([&] { glob(broken); }), testing::StartsWith("invalid path: ")) << broken;
  }
}

TEST(GlobPattern, HasToBeRelative) {
  // The function returns an objection, so true means refused. A leading blank doesn't hide a drive
  // letter, while the digit in "1:x" further down is none.
  for (const char* bad : {"/src/*.rs", "\\x", " C:/x", "c:foo"}) {
    EXPECT_TRUE(validate_glob_pattern(bad)) << bad;
  }
  for (const char* good : {"**/*.rs", "src/*.rs", "1:x", ""}) {
    EXPECT_FALSE(validate_glob_pattern(good)) << good;
  }
}

TEST_F(FileSearch, FollowsTheRulesOfIgnoreFiles) {
  struct Case {
    std::string rules;
    std::vector<std::string> left;  // of a.o, b/a.o and b/c/d
  };
  for (const auto& it : std::vector<Case>{
           {"*.o", {"b/c/d"}},
           {"/*.o\n", {"b/a.o", "b/c/d"}},
           {"*.o\n!b/*.o\r\n", {"b/a.o", "b/c/d"}},
           {"b\n!b/a.o", {"a.o"}},
           {"d/\nc/", {"a.o", "b/a.o"}},
           {"b/*", {"a.o"}},
           {"b/*/", {"a.o", "b/a.o"}},
           {"b/d\nc/d", {"a.o", "b/a.o", "b/c/d"}},
           {"b/**/d", {"a.o", "b/a.o"}},
           {"**/c/**", {"a.o", "b/a.o"}},
           {"#*.o\n\\a.?  \n[", {"b/c/d"}},
           {"[!a].o\n{b,c}.o", {"a.o", "b/a.o", "b/c/d"}},
       }) {
    make({"a.o", "b/a.o", "b/c/d"});
    port.write_file(".ignore", it.rules);
    // The pattern fits just the three files; README and .ignore end in other letters.
    auto found = glob("**/*[od]");
    EXPECT_EQ(found, it.left) << it.rules;
  }
}

TEST_F(FileSearch, KnowsWhichIgnoreFilesCount) {
  make({"a/1", "a/2", "a/3", "a/4", "a/5"});
  port.write_file(".gitignore", "1");
  const auto left = [&] { return glob("?", "a"); };
  EXPECT_THAT(left(), ElementsAre("a/1", "a/2", "a/3", "a/4", "a/5"));  // no repository

  // A second working tree has its rules from the first.
  port.write_file(".git", "gitdir: ../main/.git/worktrees/ws\n");
  // From the .git file the way leads to the worktree's directory, and from there "../.." leads to
  // main/.git, whose info/exclude counts here too.
  port.write_file("../main/.git/worktrees/ws/commondir", "../..\n");
  port.write_file("../main/.git/info/exclude", "2\n4\n");
  port.write_file("../home/.gitconfig", "[core]\n\texcludesFile = ~/mine\n");
  port.write_file("../home/mine", "3\n!4");
  // .gitignore takes 1, info/exclude takes 2 and 4, and the user's own file takes 3. Its "!4"
  // changes nothing, as info/exclude has precedence over it.
  EXPECT_THAT(left(), ElementsAre("a/5"));
  port.write_file("a/.gitignore", "!2");
  port.write_file(".ignore", "5\n!3");
  // The .gitignore nearer to the files brings 2 back. .ignore stands above all of them: it takes 5
  // and brings back 3.
  EXPECT_THAT(left(), ElementsAre("a/2", "a/3"));

  // One repository inside another goes by its own rules.
  make({"a/.git/HEAD"});
  // With its own .git, "a" no longer follows the outer .gitignore and info/exclude, so 1 and 4
  // return. The outer .ignore isn't bound to a repository and still takes 5.
  EXPECT_THAT(left(), ElementsAre("a/1", "a/2", "a/3", "a/4"));
}

TEST_F(FileSearch, PassesOverWhatNobodyWrote) {
  make({".github/x.yml", "a/node_modules/x", ".git/x", "target/x", "b/target"});
  // Following "up" would lead back into the directory that contains it, without end.
  std::filesystem::create_symlink("../README", port.root_path() / "b/link");
  std::filesystem::create_directory_symlink("..", port.root_path() / "b/up");
  // "b/target" is a file, and only directories are left out for their names.
  EXPECT_THAT(grep("text"), ElementsAre(".github/x.yml:1:text", "b/target:1:text"));
  EXPECT_THAT(glob("**/{x,x.yml,target,link}"), ElementsAre(".github/x.yml", "b/target"));
  EXPECT_THAT(grep("text", "target"), ElementsAre("target/x:1:text"));  // when asked for
}

// In them stands what was said in all chats.
TEST_F(FileSearch, LeavesOutTheDaemonsOwnDirectories) {
  const std::string data = "Library/Application Support/brask/data/chats/1.jsonl";
  for (const std::string& file :
       {data, std::string(".brask/assistants/a/note"), std::string("project/.brask/note")}) {
    port.write_file("../home/" + file, "text\n");
  }
  // Runs both searches on the same root and requires the same paths in the same order.
  const auto found = [&](const std::filesystem::path& root) {
    std::vector<std::string> paths;
    for (const auto& match : find_lines(root, root, "text", 9).matches) paths.push_back(match.path);
    EXPECT_EQ(find_files(root, root, "**/{note,*.jsonl}", 9), paths);
    return paths;
  };
  EXPECT_THAT(found(directory / "home"), ElementsAre("project/.brask/note"));
  // Only directories below the start are left out, so a search that begins inside one of them does
  // find its files.
  EXPECT_THAT(found(directory / "home/.brask/assistants"), ElementsAre("a/note"));
}

TEST_F(FileSearch, FindsLinesInOrder) {
  // The second line is empty, and the third ends in "\r\n". The walk reaches b.txt before a/a.txt,
  // but the results have to come sorted by path.
  port.write_file("b.txt", "one\n\ntwo\r\n  one");
  port.write_file("a/a.txt", "zero\none\n");
  struct Case {
    std::string pattern;
    std::vector<std::string> found;
  };
  // Each line is matched for itself, so "\\A" and "\\z" mean its ends and "e\\s+o" can't reach
  // into the next one. "two\\s" matches the "\r", though the result is shown without it. "x*"
  // matches the empty string and so finds each line, once.
  for (const auto& it : std::vector<Case>{
           {"one", {"a/a.txt:2:one", "b.txt:1:one", "b.txt:4:  one"}},
           {"^one$", {"a/a.txt:2:one", "b.txt:1:one"}},
           {"\\Aone\\z", {"a/a.txt:2:one", "b.txt:1:one"}},
           {"^$", {"b.txt:2:"}},
           {"two\\s", {"b.txt:3:two"}},
           {"e\\s+o", {}},  // not from one line to the next
           {"(?i)[^a-z]ONE", {"b.txt:4:  one"}},
           {"x*",
            {"a/a.txt:1:zero", "a/a.txt:2:one", "b.txt:1:one", "b.txt:2:", "b.txt:3:two",
             "b.txt:4:  one"}},
       }) {
    EXPECT_EQ(grep(it.pattern), it.found) << it.pattern;
  }
  EXPECT_THAT(grep("one", "b.txt"), ElementsAre("b.txt:1:one", "b.txt:4:  one"));
  EXPECT_THAT(grep("one", "", 2).size(), 2u);
  EXPECT_THAT(grep("one", "", 0), IsEmpty());
  EXPECT_EQ(failure_of([&] { grep("(a"); }),
            "invalid regex pattern: unclosed group, at character 2 of the pattern");
  EXPECT_THAT(failure_of([&] { grep("a(?!b)"); }), testing::HasSubstr("look-around"));
  EXPECT_EQ(failure_of([&] { grep("a", "missing"); }), "I/O error: No such file or directory");
}

TEST_F(FileSearch, LooksAtTextOfBearableSize) {
  // At 9006 bytes this is longer than the first read of 8192, so what is appended to it is not
  // seen at first sight.
  const std::string text = "match\n" + std::string(9000, '-');
  // Exactly 8 MiB, the most that is searched; the next file has one byte more.
  port.write_file("most", text + std::string((8 << 20) - text.size(), '\n'));
  port.write_file("more", text + std::string((8 << 20) - text.size() + 1, '\n'));
  port.write_file("binary", text + '\0');
  port.write_file("latin", text + '\xe9');
  // The length is given because the zero byte would otherwise end the string.
  port.write_file("picture", std::string_view("\x89PNG\0", 5));
  port.write_file("letter.docx", std::string_view("PK\x03\x04\0", 5));
  port.write_file("letter.pdf", "%PDF-1.4\n");
  port.write_file("archive.zip", std::string_view("PK\x03\x04\0", 5));
  EXPECT_THAT(grep("match"), ElementsAre("most:1:match"));
  const auto passed_over = [&](const char* pattern) {
    return port.grep(pattern, "", 9).passed_over;
  };
  EXPECT_THAT(passed_over("match"),
              ElementsAre("binary", "latin", "letter.docx", "letter.pdf", "more"));
  // "binary" and "latin" are missing here: without a match nobody looks at them as a whole, and
  // for an ASCII pattern finding nothing is answer enough.
  EXPECT_THAT(passed_over("nowhere"), ElementsAre("letter.docx", "letter.pdf", "more"));
  EXPECT_THAT(passed_over("é"),
              ElementsAre("latin", "letter.docx", "letter.pdf", "more"));  // which may be in there
  // Who names one of the others must not take it for one without a match.
  for (const auto& [name, reason] : {std::pair("more", "larger than 8 MB"),
                                     {"binary", "no UTF-8 text"},
                                     {"latin", "no UTF-8 text"}}) {
    EXPECT_THAT(failure_of([&] { grep("match", name); }), testing::HasSubstr(reason)) << name;
  }

  const auto long_line = port.grep("-", "most", 9);
  EXPECT_TRUE(long_line.line_truncated);
  // The 482 dashes and the 18 characters of the note make 500.
  EXPECT_EQ(long_line.matches.at(0).line_text, std::string(482, '-') + "… [line truncated]");
}

TEST_F(FileSearch, SharesLargeDirectoriesAndStopsWhenCancelled) {
  std::vector<std::string> expected;
  // Every third number goes into the subdirectory, which makes 200 files in one and 100 in the
  // other, enough to be shared among several searchers.
  for (int i = 1000; i < 1300; ++i) {
    const std::string name = (i % 3 ? "all/" : "all/some/") + std::to_string(i);
    port.write_file(name, "text\n");
    expected.push_back(name + ":1:text");
  }
  std::ranges::sort(expected);
  EXPECT_EQ(grep("text", "", 300), expected);
  // However many searchers add lines at the same time, the result must not exceed the limit.
  EXPECT_EQ(grep("text", "", 299).size(), 299u);

  const CancelToken token = CancelToken().child();
  token.cancel();
  // Makes the cancelled token the current one for the rest of the test. Both searches then have to
  // throw and not return an empty list, which would look like an answer.
  const UseToken use(token);
  EXPECT_THROW(grep("text"), Cancelled);
  EXPECT_THROW(glob("*"), Cancelled);
}

}  // namespace
}  // namespace brask
