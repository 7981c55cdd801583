/*
 * Checks the path rules on a table of names, then the file operations on a real tree with links
 * that lead to a sibling directory. The fixture builds root and outside next to each other, and
 * entry() opens root afresh for each call. failure() turns an exception into its text, so a test
 * can tell the one Forbidden message from an error of the system.
 */
#include "base/files/confined.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <fstream>
#include <functional>

#include "base/files/temporary_directory.h"

namespace brask::confined {
namespace {

namespace fs = std::filesystem;

// Catches Forbidden alone: another exception would fail the test.
bool passes(void (*validate)(const fs::path&), const std::string& path) {
  try {
    validate(path);
    return true;
  } catch (const Forbidden&) {
    return false;
  }
}

TEST(Confined, RefusesEveryPathThatCouldNameSomethingElse) {
  // Device names count whatever their case and ending, so "nul.txt" and "Aux .tar.gz" are refused.
  // "com0", "com10" and "nul1" are none, but "com²" with a superscript digit is.
  const std::pair<const char*, bool> relative[] = {
      {"a/b.txt", true},   {"ünï/…", true},        {"..a/.b", true},
      {"com0", true},      {"lpt", true},          {"console", true},
      {"com10", true},     {"nul1", true},         {"", false},
      {".", false},        {"..", false},          {"/a", false},
      {"a/", false},       {"a//b", false},        {"a/./b", false},
      {"a/../b", false},   {"a.", false},          {"a ", false},
      {"a /b", false},     {"a:b", false},         {"a\\b", false},
      {"a|b", false},      {"a?", false},          {"a\n", false},
      {"a\x7f", false},    {"a\u0085b", false},    {"a\xff", false},
      {"nul.txt", false},  {"Aux .tar.gz", false}, {"x/LPT1", false},
      {"com².log", false}, {"conin$", false},
  };
  for (const auto& [path, allowed] : relative) {
    EXPECT_EQ(passes(validate_relative, path), allowed) << path;
    // Behind a "/" the verdict stays the same, except for the empty path: that becomes "/", which
    // passes.
    EXPECT_EQ(passes(validate_absolute, "/" + std::string(path)), allowed || !*path) << path;
    // Without a leading "/" no path may pass as absolute, not even a valid relative one.
    EXPECT_FALSE(passes(validate_absolute, path) && *path != '/') << path;
  }
}

// A root with a file, a tree, and links that lead out of it.
class ConfinedFiles : public testing::Test {
 protected:
  ConfinedFiles() {
    fs::create_directories(root / "tree/deep/deeper");
    fs::create_directories(outside);
    for (const auto& path : {root / "file", root / "tree/deep/file", outside / "secret"}) {
      std::ofstream(path) << "text";
    }
    fs::create_directory_symlink(outside, root / "way-out");
    fs::create_directory_symlink(outside, root / "tree/deep/way-out");
    fs::create_symlink(outside / "secret", root / "link");
    // Nobody opens the other end of this pipe, so a blocking open in a test would hang.
    EXPECT_EQ(::mkfifo((root / "pipe").c_str(), 0600), 0);
  }

  Entry entry(const std::string& name) const { return Directory::open(root).entry(name); }

  // Comes first, because root and outside are made from it.
  const TemporaryDirectory directory;
  const fs::path root = directory / "root", outside = directory / "outside";
};

// What a call fails with: "" when it doesn't.
std::string failure(const std::function<void()>& call) {
  try {
    call();
    return "";
  } catch (const std::exception& error) {
    return error.what();
  }
}

TEST_F(ConfinedFiles, NothingLeadsOut) {
  // Taken from the error itself, so the tests don't depend on its wording.
  const std::string forbidden = Forbidden().what();
  const auto fails = [&](const char* name, auto call) {
    return failure([&] { call(entry(name)); });
  };
  const auto read = [](const Entry& it) { it.open_regular_file(O_RDONLY); };
  const auto look = [](const Entry& it) { it.metadata(); };
  const auto list = [](const Entry& it) { it.list(); };
  const auto remove = [](const Entry& it) { it.remove(true); };

  EXPECT_EQ(fails("file", read), "");
  EXPECT_EQ(fails("file", look), "");
  EXPECT_EQ(fails("tree", list), "");
  EXPECT_EQ(fails("missing", read), "No such file or directory");
  EXPECT_EQ(fails("tree", read), forbidden);
  EXPECT_EQ(fails("pipe", read), forbidden);
  EXPECT_EQ(fails("pipe", look), forbidden);
  EXPECT_EQ(fails("link", look), forbidden);
  // Links are refused as targets of remove(), even though removing one wouldn't touch what it
  // names.
  EXPECT_EQ(fails("link", remove), forbidden);
  EXPECT_EQ(fails("way-out", remove), forbidden);
  // From here on the system does the refusing, with a text that depends on how the name was
  // opened. That there is an error is enough.
  EXPECT_NE(fails("link", read), "");
  EXPECT_NE(fails("way-out", list), "");
  EXPECT_NE(fails("way-out/secret", read), "");
  EXPECT_NE(failure([&] { Directory::open(root).mkdir_all("way-out/new"); }), "");
  // An error alone wouldn't show that mkdir_all made nothing beyond the link before it failed.
  EXPECT_FALSE(fs::exists(outside / "new"));
}

TEST_F(ConfinedFiles, RemovesATreeButNotWhatItsLinksName) {
  // Without recursion the system's own rule for directories holds, and the tree stays whole for
  // the next step.
  EXPECT_EQ(failure([&] { entry("tree").remove(false); }), "Directory not empty");
  entry("tree").remove(true);
  EXPECT_FALSE(fs::exists(root / "tree"));
  // "tree/deep/way-out" links to this directory. Had the removal gone through it, the file would
  // be gone.
  EXPECT_TRUE(fs::exists(outside / "secret"));
}

TEST_F(ConfinedFiles, AuthorizesTheRootAndWhatIsBelow) {
  EXPECT_TRUE(S_ISREG(Entry::authorized(root, root / "tree/deep/file").metadata().st_mode));
  EXPECT_TRUE(S_ISDIR(Entry::authorized(root, root).metadata().st_mode));
  EXPECT_TRUE(S_ISDIR(Entry::authorized("/", "/").metadata().st_mode));
  // Has to throw before anything is removed: this is the real root of the machine.
  EXPECT_THROW(Entry::authorized("/", "/").remove(true), Forbidden);
  EXPECT_THROW(Entry::authorized(root, outside), Forbidden);
  // Begins with the same text as root but is a sibling, so comparing the paths as strings would
  // let it in.
  EXPECT_THROW(Entry::authorized(root, root.string() + "x"), Forbidden);
}

// The folder is the user's, and so is its name.
TEST_F(ConfinedFiles, AreBelowAnyFolder) {
  // "?", ":" and the dot at the end would each be refused below a root. In the root's own path
  // they must not matter.
  const fs::path odd = directory / "What next?/a: b.", link = directory / "link to it";
  fs::create_directories(odd.parent_path());
  // The fixture's root is gone after this, so entry() can't be used in this test. The links inside
  // still work, as they hold absolute paths.
  fs::rename(root, odd);
  fs::create_directory_symlink(odd, link);
  for (const fs::path& folder : {odd, link}) {
    EXPECT_TRUE(S_ISREG(Directory::open(folder).entry("tree/deep/file").metadata().st_mode));
    EXPECT_TRUE(S_ISREG(Entry::authorized(folder, folder / "tree/deep/file").metadata().st_mode));
    // For `link` this holds because authorized() resolves the root first; the link itself would be
    // forbidden.
    EXPECT_TRUE(S_ISDIR(Entry::authorized(folder, folder).metadata().st_mode));
    EXPECT_NE(failure([&] { Entry::authorized(folder, folder / "way-out/secret").metadata(); }),
              "");
    // Starts with the folder's names and leaves it only by the ".." behind them, which is refused.
    EXPECT_THROW(Entry::authorized(folder, folder / "../outside/secret"), Forbidden);
  }
}

TEST_F(ConfinedFiles, MakesWritesAndMovesFiles) {
  const Directory base = Directory::open(root);
  base.mkdir_all("tree/new/newer");
  const Entry written = base.entry("tree/new/newer/file");
  // 13 bytes at first. O_TRUNC leaves the 5 of "short", and O_APPEND adds 2, which makes the 7
  // expected below. Without the truncation it would be more.
  write_all(written.open_regular_file(O_WRONLY | O_CREAT).get(), "a longer text");
  write_all(written.open_regular_file(O_WRONLY | O_TRUNC).get(), "short");
  write_all(written.open_regular_file(O_WRONLY | O_APPEND).get(), "er");
  // Replaces the "file" that the fixture wrote, which has 4 bytes.
  written.rename(base.entry("file"));
  EXPECT_EQ(fs::file_size(root / "file"), 7u);
  EXPECT_TRUE(fs::is_empty(root / "tree/new/newer"));
  // A link as the target is refused, where a plain rename() would have replaced it.
  EXPECT_THROW(base.entry("file").rename(base.entry("link")), Forbidden);
}

}  // namespace
}  // namespace brask::confined
