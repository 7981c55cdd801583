/*
 * Runs unpack on tar archives that Python's tarfile writes from a line of script, and compares the
 * kind of error, or its absence, with the expected one. archive() writes and runs the script,
 * fault() unpacks into a fresh directory, and text() reads back what arrived there. The archive
 * lies beside the target directory, so an entry that gets out by ".." lands where the tests can
 * see it. A python3 on the search path is needed.
 */
#include "base/files/archives/unpack.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <fstream>
#include <optional>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using Kind = UnpackError::Kind;

class UnpackTest : public testing::Test {
 protected:
  // An archive as Python writes it: f(name, content, more=...) adds a member.
  fs::path archive(const std::string& members, const std::string& how = "w:gz") {
    // Without an ending, and the same for each compression, so the name gives no hint of the
    // format.
    const fs::path path = files_ / "archive";
    // This stream is a temporary: it is closed at the end of the statement, so the script is
    // complete before Python reads it.
    std::ofstream(files_ / "make.py")
        << "import tarfile, io, sys\n"
           "t = tarfile.open('"
        << path.string() << "', '" << how
        << "')\n"
           "def f(n, c='x', **more):\n"
           "  i = tarfile.TarInfo(n); i.size = 0 if more.get('linkname') else len(c)\n"
           "  for k in more: setattr(i, k, more[k])\n"
           "  t.addfile(i, io.BytesIO(c.encode()))\n"
           "D = tarfile.DIRTYPE; L = tarfile.SYMTYPE; H = tarfile.LNKTYPE\n"
        << members << "\nt.close()\n";
    EXPECT_EQ(std::system(("python3 " + (files_ / "make.py").string()).c_str()), 0);
    return path;
  }

  // Unpacks into a new directory; gives what went wrong.
  std::optional<Kind> fault(const fs::path& archive, const UnpackRules& rules = {}) {
    // Emptied each time, because unpack leaves what it wrote before a throw and the cases use the
    // same names again.
    fs::remove_all(out_);
    fs::create_directory(out_);
    try {
      unpack(archive, out_, rules);
      return std::nullopt;
    } catch (const UnpackError& error) {
      return error.kind;
    }
  }

  std::string text(const fs::path& name) { return read_file(out_ / name).value_or("nothing"); }

  // Has to be declared before out_, which is made from it.
  const TemporaryDirectory files_;
  const fs::path out_ = files_ / "out";
};

TEST_F(UnpackTest, ReadsEachKindOfTarAndLeavesOutDirectories) {
  for (const std::string how : {"w", "w:gz", "w:xz", "w:bz2"}) {
    // With one directory dropped, "top/ü.txt" becomes "ü.txt", while "./" and "top" have no name
    // left and must leave nothing behind. The mode 04751 & 0700 gives 0700, so the set-user-ID bit
    // goes too.
    const fs::path made =
        archive("f('./', '', type=D); f('top/ü.txt', 'text', mode=0o4751); f('top')", how);
    UnpackRules rules{.dropped_directories = 1};
    rules.permissions = [](mode_t mode) { return mode & 0700; };
    EXPECT_EQ(fault(made, rules), std::nullopt) << how;
    EXPECT_EQ(text("ü.txt"), "text");
    EXPECT_EQ(fs::status(out_ / "ü.txt").permissions(), fs::perms::owner_all);
    EXPECT_EQ(std::distance(fs::directory_iterator(out_), {}), 1);
  }
}

TEST_F(UnpackTest, TheLastContentOfANameCounts) {
  // "b" is a hard link to the first "tmp/a", and its second mention has to replace it. The second
  // "tmp/a" must then be a new file: written into the old one, it would change "b" as well. "m" is
  // a hard link to the symbolic link "l", so it is a symbolic link with the same text. Cutting the
  // root applies to the targets of hard links too.
  const fs::path made = archive(
      "f('/tmp/a', 'first'); f('b', type=H, linkname='/tmp/a'); f('b', type=H, linkname='/tmp/a')\n"
      "f('/tmp/a', 'second'); f('l', type=L, linkname='tmp/a'); f('m', type=H, linkname='l')");
  EXPECT_EQ(fault(made, {.links = ArchiveLinks::any, .cut_root = true}), std::nullopt);
  EXPECT_EQ(text("tmp/a"), "second");
  EXPECT_EQ(text("b"), "first");
  EXPECT_EQ(fs::read_symlink(out_ / "m"), "tmp/a");
}

TEST_F(UnpackTest, NothingLeadsOutOfTheDirectory) {
  using enum ArchiveLinks;
  // For "a/b/up/../archive", the text alone comes to "a/b/archive", which is inside. But "up"
  // leads to the directory itself, so ".." from there reaches the archive beside it.
  const struct {
    std::string members;
    ArchiveLinks links;
    std::optional<Kind> fault;
  } cases[] = {
      {"f('../x')", any, Kind::outside},
      {"f('a/../x')", any, Kind::outside},
      {"f('/x')", any, Kind::outside},
      {"f('x', type=H, linkname='../archive')", any, Kind::outside},
      {"f('x', type=L, linkname='y')", refused, Kind::link},
      {"f('y'); f('x', type=H, linkname='y')", refused, Kind::link},
      {"f('x', type=L, linkname='/etc')", inside, Kind::link},
      {"f('a/x', type=L, linkname='../../out')", inside, Kind::link},
      // Each alone stays inside; the second would leave through the first.
      {"f('a/b/up', type=L, linkname='../..'); f('x', type=L, linkname='a/b/up/../archive')",
       inside, Kind::link},
      {"f('a/x', type=L, linkname='../lib/y'); f('lib/y')", inside, std::nullopt},
      // Nothing is written through a link, wherever it leads.
      {"f('x', type=L, linkname='..'); f('x/escaped')", any, Kind::not_written},
      {"f('x', type=L, linkname='../archive'); f('x', 'over')", any, std::nullopt},
      // Nor is another link made there.
      {"f('x/escaped', type=L, linkname='archive'); f('x', type=L, linkname='..')", any,
       Kind::not_written},
  };
  for (const auto& [members, links, expected] : cases) {
    const fs::path made = archive(members);
    // "../archive" names this very file. Had "over" been written through the link, its size would
    // have changed.
    const auto size = fs::file_size(made);
    EXPECT_EQ(fault(made, {.links = links}), expected) << members;
    EXPECT_EQ(fs::file_size(made), size);
    EXPECT_FALSE(fs::exists(files_ / "escaped"));
  }
}

TEST_F(UnpackTest, LimitsHold) {
  // The sizes are 2 + 3 + 2 = 7 bytes. Limits of exactly 3 entries, 3 bytes a file and 7 in total
  // still pass; one less of each is refused with its own kind.
  const fs::path three = archive("f('a', 'xx'); f('b', 'xxx'); f('c', 'xx')");
  EXPECT_EQ(fault(three, {.most_entries = 3, .largest_file = 3, .largest_total = 7}), std::nullopt);
  EXPECT_EQ(fault(three, {.most_entries = 2}), Kind::too_many);
  EXPECT_EQ(fault(three, {.largest_file = 2}), Kind::too_large);
  EXPECT_EQ(fault(three, {.largest_total = 6}), Kind::too_large_total);

  // Where the cut falls decides which error comes, so it is enough that there is one.
  fs::resize_file(three, fs::file_size(three) / 2);
  EXPECT_NE(fault(three), std::nullopt);
  std::ofstream(files_ / "text") << "no archive";
  EXPECT_EQ(fault(files_ / "text"), Kind::no_archive);
}

}  // namespace
}  // namespace brask
