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
  EXPECT_EQ(ignored_among(project.path(), {":!b"}), Names());
}

}  // namespace
}  // namespace brask
