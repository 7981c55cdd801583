/*
 * Runs commands against a repository whose ignored directories hold small and large files, and
 * compares what watch reports after the writes that each command is said to make. The steps build
 * on each other, since they share one project and one UnkeptFiles.
 */
#include "chat/requests/unkept_files.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/git/test_repository.h"

namespace brask {
namespace {

TEST(UnkeptFilesTest, TellsOfWhatACommandHasDestroyed) {
  const TestRepository project;
  // 11 << 20 is 11,534,336 bytes, too large for a checkpoint.
  const std::string large(11 << 20, 'a');
  project.write(".gitignore", "data/\nnode_modules/\n");
  project.write("data/small.csv", "1\n");
  for (const char* file : {"data/large.csv", "data/other.csv", "node_modules/large.js"})
    project.write(file, large);
  UnkeptFiles unkept;
  int turn = 0;
  // With what it does to files; gives what the agent hears then.
  const auto run = [&](const std::string& line, std::vector<std::string> changed,
                       bool runs_on = false) {
    // A new turn id for each run, or at_turn would answer with the list of the run before.
    const auto said = unkept.watch({line, ""}, project.path(), std::to_string(++turn), runs_on);
    for (const std::string& file : changed) project.write(file, large);
    return said ? said() : "";
  };
  const auto lost = [](const std::string& names) {
    return "\n[Nobody has kept what " + names +
           " held before this command: what that does there can't be undone]";
  };
  EXPECT_EQ(run("python3 fix.py", {"data/small.csv", "node_modules/large.js"}), "");
  // The run has made this file large. Left so, it would join the unkept files of the later turns.
  project.write("data/small.csv", "1\n");
  EXPECT_EQ(run("python3 fix.py", {"data/large.csv"}), lost("data/large.csv"));
  EXPECT_EQ(run("make", {"data/large.csv", "data/other.csv"}),
            lost("data/large.csv, data/other.csv"));
  // This one is kept before.
  EXPECT_EQ(run("python3 fix.py data/large.csv", {"data/large.csv"}), "");
  // The file does change here, but `ls` is read as a command that changes nothing, so watch gives
  // null.
  EXPECT_EQ(run("ls data", {"data/large.csv"}), "");
  // Nothing is written, yet both files are named, because the command may still get to them.
  EXPECT_EQ(run("make", {}, true), lost("data/large.csv, data/other.csv"));
}

}  // namespace
}  // namespace brask
