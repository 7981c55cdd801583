#include "base/files/alike_name.h"

#include <gtest/gtest.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

// Most disks tell "a" from "A", and two names of one file are no reason to take them for one there.
TEST(AlikeName, SpellsNamesAsTheDiskDoes) {
  const TemporaryDirectory files;
  const std::filesystem::path root = files.path();
  std::filesystem::create_directory(root / "Sub");
  replace_file(root / "Sub/a.txt", "");
  std::filesystem::create_hard_link(root / "Sub/a.txt", root / "Sub/A.TXT");
  for (const char* name : {"Sub/a.txt", "Sub/A.TXT", "Sub/new.txt", "New/a.txt"}) {
    EXPECT_EQ(spelled_on_disk(root, root / name), root / name);
  }
  const bool ignores_case = std::filesystem::exists(root / "sub");
  EXPECT_EQ(spelled_on_disk(root, root / "sub/a.txt"),
            root / (ignores_case ? "Sub/a.txt" : "sub/a.txt"));
}

}  // namespace
}  // namespace brask
