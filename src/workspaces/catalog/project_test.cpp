/*
 * Checks against real git repositories in temporary directories that each kind of working tree
 * leads to the right project: linked trees, those of submodules and of bare repositories, and
 * trees whose origin only our notes tell. Most tests ask before and after a workspace is opened,
 * as the answer comes from the disk first and from the catalogue later. The last one moves folders
 * and checks that ids follow them. Expected paths are written without links, because the roots are
 * compared as they stand.
 */
#include "workspaces/catalog/project.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "base/git/moved_trees.h"
#include "base/git/test_repository.h"
#include "workspaces/catalog/opened_workspaces.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

TEST(Project, HasAllWorkingTreesOfItsRepository) {
  const TemporaryDirectory files;
  WorkspaceStore workspaces(StorageRoots::from_user_root(files / "data"));
  const TestRepository mono;
  mono.write("packages/app/a.txt", "a");
  mono.commit();
  // The same folder can be reached in three ways: in the first tree, in a linked one, and through
  // a symbolic link to the first.
  const fs::path app = mono / "packages/app", tree = files / "tree", link = files / "link";
  mono.git({"worktree", "add", "-q", "--detach", tree});
  fs::create_directory(files / "other");
  fs::create_directory_symlink(mono.path(), link);

  const auto root_of = [&](const fs::path& directory) {
    return fs::path(project_of(workspaces, directory).root);
  };
  // Nothing is listed yet, so the search ends at the top of the first tree.
  EXPECT_EQ(root_of(tree), mono.path());
  EXPECT_EQ(root_of(files / "other"), fs::canonical(files / "other"));

  // Taken before the folder is opened: the id worked out for an unlisted project must be the one
  // that its record gets.
  const std::string id = project_of(workspaces, app).id;
  EXPECT_EQ(open_workspace_path(workspaces, app).id, id);
  // With app listed, the same folder in the linked tree belongs to it, while the top of that tree
  // still belongs to the whole repository.
  EXPECT_EQ(root_of(tree / "packages/app"), app);
  EXPECT_EQ(root_of(link / "packages/app"), app);
  EXPECT_EQ(root_of(tree), mono.path());

  // An opened tree is a workspace of its own, and still the same project.
  const std::string opened = open_workspace_path(workspaces, tree).id;
  EXPECT_EQ(root_of(tree), mono.path());
  // The comparison includes is_listed. Opening the linked tree has given the main one a record
  // too, so both sides are listed.
  EXPECT_EQ(project_of_workspace(workspaces, opened), project_of(workspaces, mono.path()));

  const Project project = *project_of_workspace(workspaces, id);
  EXPECT_TRUE(is_part_of(project, tree));
  EXPECT_TRUE(is_part_of(project, link / "packages/app"));
  EXPECT_FALSE(is_part_of(project, files / "other"));
}

// Git says in its settings where that has its files.
TEST(Project, HasAllWorkingTreesOfASubmodule) {
  const TemporaryDirectory files;
  WorkspaceStore workspaces(StorageRoots::from_user_root(files / "data"));
  const TestRepository part, whole;
  part.write("file", "");
  part.commit();
  // In git's settings a # begins a comment unless the value is quoted, so a reader that ignores
  // the quotes would cut this name short.
  const fs::path lib = whole / "a #lib", tree = fs::canonical(files.path()) / "tree";
  whole.add_submodule(part, "a #lib");
  whole.git({"-C", lib, "worktree", "add", "-q", "--detach", tree});
  EXPECT_EQ(project_of(workspaces, lib).root, lib);
  EXPECT_EQ(project_of(workspaces, tree).root, lib);
  const auto opened = open_workspace_path(workspaces, tree);
  EXPECT_EQ((*opened.worktree)["mainRepoPath"], lib.native());
  EXPECT_EQ(project_of_workspace(workspaces, opened.id)->root, lib);

  // An archive may hold a repository that names somebody else's directory.
  const fs::path settings = whole / ".git/modules/a #lib/config";
  const TestRepository foreign;
  std::ofstream(settings, std::ios::app) << "[core]\n\tworktree = " << foreign.path().native();
  // Git takes the last of several values, so the settings now point to a foreign repository. That
  // is no first tree of this one, and without a note the tree stands for itself.
  EXPECT_EQ(main_directory(tree), tree);
}

TEST(Project, HasAllWorkingTreesOfABareRepository) {
  const TemporaryDirectory files;
  WorkspaceStore workspaces(StorageRoots::from_user_root(files / "data"));
  const TestRepository first;
  first.commit();
  const fs::path bare = files / "bare", other = files / "other", tree = files / "tree";
  // Both clones have the same commits but are two repositories, and that alone must keep their
  // trees apart.
  for (const fs::path& it : {bare, other}) first.git({"clone", "-q", "--bare", first.path(), it});
  first.git({"-C", bare, "worktree", "add", "-q", "--detach", tree});
  EXPECT_TRUE(fits_workspace(workspaces, open_workspace_path(workspaces, tree), tree));
  first.git({"-C", other, "worktree", "add", "-q", "--detach", files / "others"});
  // The directory exists, so it is refused for its repository and not for being absent.
  EXPECT_FALSE(fits_workspace(workspaces, open_workspace_path(workspaces, tree), files / "others"));
}

// Git doesn't know the first tree of such a repository, but we know from which we have made others.
TEST(Project, HasTheTreesThatWeHaveMadeFromIt) {
  const TestRepository origin;
  origin.write("src/file", "");
  origin.commit();
  // In both layouts the git directory lies apart from the files. With the bare one, project is a
  // linked tree itself, and the chain of notes has to end there.
  for (const bool is_bare : {false, true}) {
    SCOPED_TRACE(is_bare);
    const TemporaryDirectory files;
    WorkspaceStore workspaces(StorageRoots::from_user_root(files / "data"));
    const fs::path around = fs::canonical(files.path()), gits = around / "gits",
                   project = around / "project", tree = around / "tree";
    if (is_bare) {
      origin.git({"clone", "-q", "--bare", origin.path(), gits});
      origin.git({"-C", gits, "worktree", "add", "-q", project});
    } else {
      origin.git({"clone", "-q", "--separate-git-dir", gits, origin.path(), project});
    }
    origin.git({"-C", project, "worktree", "add", "-q", "--detach", tree});
    open_workspace_path(workspaces, project);
    // Without this note main_directory would give the tree itself.
    note_made_from(tree, project);
    EXPECT_EQ(main_directory(tree / "src"), project / "src");
    EXPECT_EQ(project_of(workspaces, tree).root, project);
    EXPECT_EQ(project_of(workspaces, tree), project_of(workspaces, project));
    open_workspace_path(workspaces, tree);
    // Now the tree has a record of its own, which must not make it another project.
    EXPECT_EQ(project_of(workspaces, tree), project_of(workspaces, project));

    fs::rename(project, around / "renamed");
    // The note of the tree still names the old folder after a plain rename, so the new name is
    // found only if the note is mended as well.
    mend_moved_trees({{project, around / "renamed"}});
    EXPECT_EQ(main_directory(tree), around / "renamed");
  }
}

// With a link left in its place, its id and its data stay.
TEST(Project, StaysTheSameWhereItMoves) {
  const TemporaryDirectory files;
  WorkspaceStore workspaces(StorageRoots::from_user_root(files / "data"));
  // The new place begins with the same letters as the old one but lies beside it, not in it.
  const fs::path home = fs::canonical(files.path()) / "home", disk = home.string() + " disk";
  for (const char* name : {"a", "b", "c"}) fs::create_directories(home / name);
  const TestRepository repository;
  repository.write("file", "");
  repository.commit();
  repository.git({"worktree", "add", "-q", "--detach", home / "tree"});
  const auto open = [&](const fs::path& path) { return open_workspace_path(workspaces, path); };
  const std::string a = open(home / "a").id, b = open(home / "b").id, c = open(home / "c").id;
  fs::rename(home, disk);
  fs::create_directory_symlink(disk, home);
  // Three ways to come back: by the old path through the link, by the new path, and by the id.
  // Each must find its old record and move its root to the new place.
  EXPECT_EQ(open(home / "a").id, a);
  EXPECT_EQ(open(disk / "b").id, b);
  EXPECT_EQ(open_workspace_by_id(workspaces, c).id, c);
  for (const auto& [id, name] : {std::pair(a, "a"), {b, "b"}, {c, "c"}}) {
    EXPECT_EQ(workspaces.find_workspace_any(id)->root_path, disk / name);
  }
  const auto tree = open(disk / "tree");
  // The tree has moved but its repository hasn't, so the tree's own .git file still leads there.
  EXPECT_EQ(project_of_workspace(workspaces, tree.id)->root, repository.path());
  // What comes to its old place is another project.
  fs::remove(home);
  fs::create_directories(home / "a");
  EXPECT_NE(open(home / "a").id, a);
  // The new record at the old path must not have taken the id from the folder that moved.
  EXPECT_EQ(open(disk / "a").id, a);
}

}  // namespace
}  // namespace brask
