/*
 * Lays out pretend runtimes and one program of the user's own in a temporary directory, puts the
 * directory of that program first in PATH, and asks what a ManagedRuntimes over them finds,
 * resolves and lists. PATH changes for the whole process, so the old value is put back at the end.
 */
#include "settings/managed_runtimes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(ManagedRuntimes, ProvideWhatTheUserHasNot) {
  const TemporaryDirectory home;
  const std::filesystem::path root = home / "runtimes", own = home / "bin/our-tool";
  // The name our-tool is both in a runtime and among the user's own, so resolve has to choose
  // between them.
  for (const auto& file :
       {root / "poppler/current/bin/pdftoppm", root / "office/current/program/soffice",
        root / "node/current/bin/sh", root / "node/current/bin/our-tool", own}) {
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << "#!/bin/sh\n";
    std::filesystem::permissions(file, std::filesystem::perms::owner_all);
  }
  const std::string before = own_search_path();
  ::setenv("PATH", (own.parent_path().native() + ":" + before).c_str(), 1);
  const ManagedRuntimes runtimes(root);
  EXPECT_EQ(runtimes.find("PDFtoppm.EXE"), root / "poppler/current/bin/pdftoppm");
  EXPECT_EQ(runtimes.find("soffice"), root / "office/current/program/soffice");
  EXPECT_EQ(runtimes.find("pandoc"), std::nullopt);
  // An executable file of this name lies in node/current/bin, and still find doesn't offer it.
  EXPECT_EQ(runtimes.find("sh"), std::nullopt);

  EXPECT_EQ(runtimes.resolve("our-tool").value().program, own);
  EXPECT_FALSE(runtimes.resolve("our-tool").value().managed);
  EXPECT_FALSE(runtimes.resolve("./no-such-file"));
  // A directory is no program, even though it exists.
  EXPECT_FALSE(runtimes.resolve("/usr"));

  Directories expected = {root / "node/current",    root / "node/current/bin",
                          root / "office/current",  root / "office/current/program",
                          root / "poppler/current", root / "poppler/current/bin"};
  EXPECT_EQ(runtimes.directories(), expected);
  // The spaces, the second /one and the empty part between the colons disappear. Six directories
  // of runtimes come first, then /one and /two, which makes the 8 compared below.
  const auto path = split_search_path(*runtimes.search_path(" /one:/one::/two "));
  add_new(expected, {"/one", "/two"});
  EXPECT_EQ(Directories(path.begin(), path.begin() + 8), expected);
  EXPECT_THAT(path, testing::Contains("/usr/local/bin"));
  ::setenv("PATH", before.c_str(), 1);
}

}  // namespace
}  // namespace brask
