/*
 * Packs and unpacks real archives in a temporary directory and compares what comes back, with
 * Python's zipfile and tarfile modules on the other side to read or write them. Python runs in the
 * directory that the C++ code reaches through files_, so both speak of the same files. Within a
 * test the order of calls matters, because a name that is taken by then leads to a numbered one.
 */
#include "workspaces/files/archive.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/run.h"
#include "settings/config/language.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

class ArchiveTest : public testing::Test {
 protected:
  // An assert that fails in Python ends it with a nonzero status, which arrives here as false.
  bool python(const std::string& code) {
    return run({.program = "python3", .arguments = {"-c", code}, .directory = files_.path()})
        .status.success();
  }
  // GoogleTest builds a new fixture for each test, so names such as "s.zip" are free when a test
  // starts.
  const TemporaryDirectory files_;
};

TEST_F(ArchiveTest, GivesBackWhatWasPacked) {
  fs::create_directories(files_ / "s/empty");
  replace_file(files_ / "s/é.sh", std::string(300'000, 'x'), {.mode = 0755});
  fs::create_symlink("é.sh", files_ / "s/link");
  // The slash at the end makes no difference to the name. The second call finds "s.zip" taken and
  // has to leave it alone.
  EXPECT_EQ(compress_path(files_ / "s/"), files_ / "s.zip");
  EXPECT_EQ(compress_path(files_ / "s"), files_ / "s (1).zip");
  EXPECT_TRUE(
      python("import zipfile; z = zipfile.ZipFile('s.zip'); assert z.testzip() is None; "
             "assert 's/é.sh' in z.namelist()"));

  // The directory "s" is still there, so the contents go to "s (1)". The packed folder keeps its
  // own name in it, hence "s (1)/s" below.
  EXPECT_EQ(decompress_path(files_ / "s.zip"), files_ / "s (1)");
  const fs::path copy = files_ / "s (1)/s";
  EXPECT_EQ(read_file(copy / "é.sh")->size(), 300'000u);
  EXPECT_EQ(fs::status(copy / "é.sh").permissions() & fs::perms::owner_exec, fs::perms::owner_exec);
  EXPECT_EQ(fs::read_symlink(copy / "link"), "é.sh");
  EXPECT_TRUE(fs::is_directory(copy / "empty"));
}

TEST_F(ArchiveTest, PacksWhatALinkLeadsTo) {
  fs::create_directory(files_ / "folder");
  replace_file(files_ / "folder/a", "text");
  fs::create_symlink("a", files_ / "folder/inner");
  fs::create_symlink("folder", files_ / "link");
  // The archive is named after the link and holds a folder of that name. Only the link that was
  // asked for is followed; "inner" has to come back as a link.
  decompress_path(compress_path(files_ / "link"));
  EXPECT_EQ(read_file(files_ / "link (1)/link/a"), "text");
  EXPECT_EQ(fs::read_symlink(files_ / "link (1)/link/inner"), "a");
}

TEST_F(ArchiveTest, ReadsNamesFromWindows) {
  // zipfile marks a name as UTF-8 only when it isn't ASCII, so "GrXXe.txt" has no mark and its
  // bytes can be exchanged. The new bytes must be as many as the old, or the lengths and offsets
  // in the archive would be wrong: "Gräße" has five in cp437, and two Chinese characters have four
  // in GBK or Big5, like "GrXX".
  ASSERT_TRUE(
      python("import zipfile; z = zipfile.ZipFile('w.zip', 'w'); z.writestr('GrXXe.txt', 'old')\n"
             "z.writestr('Größe.txt', 'new'); z.close()\n"
             "b = open('w.zip', 'rb').read()\n"
             "open('w.zip', 'wb').write(b.replace(b'GrXXe', 'Gräße'.encode('cp437')))\n"
             "open('c.zip', 'wb').write(b.replace(b'GrXX', '报告'.encode('gbk')))\n"
             "open('t.zip', 'wb').write(b.replace(b'GrXX', '中文'.encode('big5')))"));
  decompress_path(files_ / "c.zip");
  EXPECT_EQ(read_file(files_ / "c/报告e.txt"), "old");
  decompress_path(files_ / "t.zip");
  EXPECT_EQ(read_file(files_ / "t/中文e.txt"), "old");
  set_user_language(Language::english);
  decompress_path(files_ / "w.zip");
  set_user_language(Language::simplified_chinese);
  EXPECT_EQ(read_file(files_ / "w/Gräße.txt"), "old");
  EXPECT_EQ(read_file(files_ / "w/Größe.txt"), "new");
}

TEST_F(ArchiveTest, WritesNowhereElse) {
  fs::create_directory(files_ / "out");
  const std::string hostile[] = {
      "f('../escaped')",
      "f('d/../../escaped')",
      "f('h', type=tarfile.LNKTYPE, linkname='../0.TAR.gz', size=0)",
      "f('l', type=tarfile.SYMTYPE, linkname='../out', size=0); f('l/escaped')",
  };
  // Keyword arguments overwrite fields of the member after its size was set to 1, which is why the
  // links pass size=0.
  std::string code =
      "import tarfile, io\n"
      "def f(n, **more):\n"
      "  i = tarfile.TarInfo(n); i.size = 1\n"
      "  for k in more: setattr(i, k, more[k])\n"
      "  t.addfile(i, io.BytesIO(b'x'))\n";
  for (int at = 0; const std::string& member : hostile) {
    code += "t = tarfile.open('" + std::to_string(at++) + ".TAR.gz', 'w:gz'); " + member +
            "; t.close()\n";
  }
  ASSERT_TRUE(python(code));
  for (int at = 0; const std::string& member : hostile) {
    const fs::path archive = files_ / (std::to_string(at++) + ".TAR.gz");
    const std::string failure = failure_of([&] { decompress_path(archive); });
    EXPECT_TRUE(failure.starts_with("Failed to decompress '" + archive.string() +
                                    "': extraction utility failed: "))
        << member << failure;
  }
  // Only the archives are there, and the empty directory.
  EXPECT_EQ(std::distance(fs::recursive_directory_iterator(files_.path()), {}), 5);
}

}  // namespace
}  // namespace brask
