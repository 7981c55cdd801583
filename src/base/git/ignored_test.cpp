/*
 * Checks against real repositories that odd names reach git literally, and that a repository's
 * settings choose the ignore file.
 */
#include "base/git/ignored.h"

#include <gtest/gtest.h>

#include "base/git/test_repository.h"

namespace brask {
namespace {

TEST(Ignored, TakesNamesAsTheyAre) {
  const TestRepository project;
  project.write(".gitignore", "*.log\n");
  using Names = std::set<std::string, std::less<>>;
  EXPECT_EQ(ignored_among(project.path(), {":(glob)a.log", ":!b", "c/d.log", "e"}),
            (Names{":(glob)a.log", "c/d.log"}));
  // Git exits with 1 here, which has to give an empty set and not an empty optional.
  EXPECT_EQ(ignored_among(project.path(), {":!b"}), Names());
}

TEST(Ignored, FollowsTheSettingsOfARepository) {
  const TestRepository project;
  project.git({"config", "core.excludesFile", "~/of/mine"});
  EXPECT_EQ(users_ignore_file(project / ".git/config"),
            std::filesystem::path(std::getenv("HOME")) / "of/mine");
}

}  // namespace
}  // namespace brask
