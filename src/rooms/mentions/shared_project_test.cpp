/*
 * Lays out a small project on disk, with a file beside it that must stay out of reach, and checks
 * what SharedProject gives out through reading, listing, glob, grep and stat. Refusals are
 * compared with one fixed text, so a test also fails when an answer gives away the reason. The
 * fixture builds the tree anew for each test, and a test may add files or lay another
 * SharedProject over the same root.
 */
#include "rooms/mentions/shared_project.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::ElementsAre;

constexpr const char* kDenied = "invalid path: access denied by Collab project isolation";

struct SharedProjectTest : testing::Test {
  // The order of these members counts: root is made from files, and project from root. The project
  // directory doesn't exist yet when SharedProject is constructed.
  const TemporaryDirectory files = {};
  const std::filesystem::path root = files / "project";
  SharedProject project{root};

  SharedProjectTest() {
    for (const char* name :
         {"project/plan.md", "project/notes/roses.md", "project/.env", "project/notes/.hidden/a.md",
          "project/server.KEY", "project/credentials.json", "outside.md"}) {
      std::filesystem::create_directories((files / name).parent_path());
      // The second line names the file, so a grep match shows where its text came from.
      std::ofstream(files / name) << "Red roses\nand " << name << "\n";
    }
    std::filesystem::create_symlink(files / "outside.md", root / "link.md");
    std::filesystem::create_directory_symlink(files.path(), root / "up");
    // A hard link has no target to resolve: its path lies inside the root, though the content is
    // that of outside.md.
    std::filesystem::create_hard_link(files / "outside.md", root / "twin.md");
  }
};

TEST_F(SharedProjectTest, ShowsNothingElse) {
  EXPECT_EQ(project.read_file("./notes/roses.md"), "Red roses\nand project/notes/roses.md\n");
  // Even the absolute path of plan.md is refused. The last path needs its length of 9, or it would
  // end at the null and be plain plan.md.
  for (const std::string& path :
       {std::string("../outside.md"), std::string("notes/../../outside.md"),
        (files / "outside.md").string(), (root / "plan.md").string(), std::string("link.md"),
        std::string("up/outside.md"), std::string("twin.md"), std::string(".env"),
        std::string("notes/.hidden/a.md"), std::string("server.KEY"),
        std::string("credentials.json"), std::string("~/plan.md"), std::string(""),
        std::string("plan.md\0x", 9)}) {
    EXPECT_EQ(failure_of([&] { project.read_file(path); }), kDenied) << path;
  }
  std::vector<std::string> names;
  for (const WorkspaceDirEntry& it : project.read_dir("")) names.push_back(it.name);
  EXPECT_THAT(names, ElementsAre("notes", "plan.md"));
  EXPECT_THAT(project.glob("**/*.md", {}, 100, {}).paths, ElementsAre("notes/roses.md", "plan.md"));
  std::vector<std::string> found;
  for (const GrepMatch& it : project.grep("^and", {}, 100).matches) {
    found.push_back(it.path + ":" + std::to_string(it.line_number) + ":" + it.line_text);
  }
  std::ranges::sort(found);
  EXPECT_THAT(found, ElementsAre("notes/roses.md:2:and project/notes/roses.md",
                                 "plan.md:2:and project/plan.md"));
  EXPECT_FALSE(project.stat("nothing.md").exists);
}

TEST_F(SharedProjectTest, FindsTheEndOfALineHoweverItEnds) {
  std::ofstream(root / "main.c") << "int\r\nmain\r\nmain()\nmain";
  std::vector<std::string> found;
  for (const GrepMatch& it : project.grep("main$", "main.c", 100).matches) {
    found.push_back(std::to_string(it.line_number) + ":" + it.line_text);
  }
  EXPECT_THAT(found, ElementsAre("2:main", "4:main"));
}

TEST_F(SharedProjectTest, KeepsWhatTheUserKeepsFromAgents) {
  std::filesystem::create_directory_symlink(root, files / "link");
  // A rule for one reading tool, however it spells the path, closes notes to reading, glob and
  // grep alike.
  for (const auto& [action, pattern] : {std::pair("read_path", std::string("notes")),
                                        {"Read", (root / "notes").string()},
                                        {"Read", (files / "link/notes/*").string()},
                                        {"Grep", "notes"}}) {
    SharedProject kept(root, {{{action, pattern, PermissionEffect::deny}}});
    EXPECT_EQ(failure_of([&] { kept.read_file("notes/roses.md"); }), kDenied) << pattern;
    EXPECT_THAT(kept.glob("**/*.md", {}, 100, {}).paths, ElementsAre("plan.md"));
    // Without the rule there would be 3 matches, two of them in notes/roses.md.
    EXPECT_EQ(kept.grep("roses", {}, 100).matches.size(), 1U);
  }
}

// As in files that come from a Mac.
TEST_F(SharedProjectTest, FindsWhatOnlyLooksAlike) {
  const std::string name = "Mu\u0308ller";
  std::filesystem::create_directory(root / name);
  std::ofstream(root / name / "a.md") << "Gro\u0308\u00DFe\n";
  EXPECT_EQ(project.read_dir("M\u00FCller").size(), 1U);
  // The pattern has ü as one character, the directory as two; the result keeps the spelling on
  // disk.
  EXPECT_THAT(project.glob("M\u00FCller/*", {}, 100, {}).paths, ElementsAre(name + "/a.md"));
  EXPECT_EQ(project.grep("Gr\u00F6\u00DFe", "M\u00FCller", 100).matches.size(), 1U);
}

TEST_F(SharedProjectTest, LetsNobodyChangeAnything) {
  EXPECT_EQ(failure_of([&] { project.write_file("plan.md", ""); }), kDenied);
  EXPECT_EQ(failure_of([&] { project.remove_file("plan.md"); }), kDenied);
  EXPECT_EQ(failure_of([&] { project.exec_command({.command = "true"}); }), kDenied);
  // With a real root, an empty path lists the root itself.
  SharedProject none("");
  EXPECT_EQ(failure_of([&] { none.read_dir(""); }), kDenied);
}

}  // namespace
}  // namespace brask
