/*
 * Tries the stash functions against real git, in a new repository for each test. One test drops
 * entries and parks them again, the other spares an entry and lets git tidy up. Git itself is then
 * asked what it finds.
 */
#include "base/git/parked.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/git/test_repository.h"

namespace brask {
namespace {

TEST(Parked, ComesBackToItsPlace) {
  const TestRepository project;
  project.write("a", "1\n");
  project.commit();
  const auto log = project / ".git/logs/refs/stash";
  for (const char* text : {"one\n", "two\n", "three\n"}) {
    project.write("a", text);
    project.git({"stash"});
  }
  const std::string before = project.git({"stash", "list", "--format=%H"});
  const Parked all = parked_in(project.path());
  ASSERT_EQ(all.size(), 3U);
  // The newest, the middle and the oldest go in turn. The oldest has no commit below it, so its
  // time decides where it is put.
  for (const char* gone : {"stash@{0}", "stash@{1}", "stash@{2}"}) {
    project.git({"stash", "drop", gone});
    // Parking again rewrites the log without this line, so the next round starts with a whole one.
    std::ofstream(log, std::ios::app) << "0123\n";  // as a power cut may leave it
    EXPECT_EQ(park_again(project.path(), all).size(), 1U) << gone;
    EXPECT_EQ(project.git({"stash", "list", "--format=%H"}), before) << gone;
  }
  project.git({"stash", "clear"});
  EXPECT_EQ(park_again(project.path(), all), all);
  EXPECT_EQ(project.git({"stash", "list", "--format=%H"}), before);
}

TEST(Parked, IsSparedAndGitFindsNoDamage) {
  const TestRepository project;
  project.write("a", "1\n");
  project.commit();
  project.write("a", "2\n");
  project.git({"stash"});
  const std::string parked = project.git({"rev-parse", "stash"});
  spare_parked(project.path(), "refs/brask/checkpoints/new/parked");
  // As earlier versions did.
  project.git(
      {"update-ref", "--create-reflog", "refs/brask/checkpoints/old/parked", "HEAD^{tree}"});
  mend_spared(project / ".git");
  project.git({"stash", "drop"});
  // Without --prune=now git would keep objects this new for a while, and the last check would
  // prove nothing.
  const Output tidied = run({.program = "git",
                             .arguments = {"gc", "--quiet", "--prune=now"},
                             .directory = project.path().native()});
  EXPECT_EQ(tidied.errors, "");
  EXPECT_EQ(project.git({"cat-file", "-t", parked}), "commit");
}

}  // namespace
}  // namespace brask
