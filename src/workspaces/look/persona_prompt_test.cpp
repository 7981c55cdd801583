/*
 * Checks in temporary directories that the prompt follows the persona files on disk through the
 * introductions and back, and that a link can't bring the app's settings into it.
 */
#include "workspaces/look/persona_prompt.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(PersonaPrompt, IntroducesItselfOnce) {
  const TemporaryDirectory root;
  // Each call builds the prompt anew and makes missing files on the way, so the checks of files
  // below rely on the calls before them.
  const auto says = [&](std::string_view text) {
    return persona_prompt(root.path(), true)->find(text) != std::string::npos;
  };
  EXPECT_TRUE(says("## Bootstrap Required"));
  // Looks for the bare word, so neither the notice nor the file itself may be there.
  EXPECT_EQ(persona_prompt(root.path(), false)->find("BOOTSTRAP"), std::string::npos);

  // The assistant has done as it was told.
  std::filesystem::remove(root / "BOOTSTRAP.md");
  // This one comes back without a new introduction, since "USER.md" and "IDENTITY.md" are still
  // there.
  std::filesystem::remove(root / "SOUL.md");
  replace_file(root / "USER.md", "Ann\r\nBerlin");
  EXPECT_FALSE(says("## Bootstrap Required"));
  EXPECT_TRUE(says("collaboration expectations\">\nAnn\nBerlin\n</persona_file>\n"));
  EXPECT_TRUE(std::filesystem::exists(root / "SOUL.md"));
  EXPECT_FALSE(std::filesystem::exists(root / "BOOTSTRAP.md"));

  // One of the two missing is enough to start over, but the other keeps its content.
  std::filesystem::remove(root / "IDENTITY.md");
  EXPECT_TRUE(says("## Bootstrap Required"));
  EXPECT_EQ(read_file(root / "USER.md"), "Ann\r\nBerlin");
  EXPECT_EQ(failure_of([&] { persona_prompt(root / "no", true); }),
            "Failed to create " + (root / "no/BOOTSTRAP.md").string() +
                ": No such file or directory (os error 2)");
}

TEST(PersonaPrompt, ShowsNoKeysThatALinkLeadsTo) {
  const TemporaryDirectory files;
  ::setenv("BRASK_DATA_DIR", (files / "data").c_str(), 1);
  std::filesystem::create_directories(files / "data/config");
  std::filesystem::create_directory(files / "assistant");
  replace_file(files / "data/config/app.json", "secret");
  // The target is resolved from the directory of the link, so it leads to the file written just
  // before.
  std::filesystem::create_symlink("../data/config/app.json", files / "assistant/SOUL.md");
  EXPECT_EQ(persona_prompt(files / "assistant", true)->find("secret"), std::string::npos);
  ::unsetenv("BRASK_DATA_DIR");
}

}  // namespace
}  // namespace brask
