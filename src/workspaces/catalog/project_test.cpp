#include "workspaces/catalog/project.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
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
  const fs::path app = mono / "packages/app", tree = files / "tree", link = files / "link";
  mono.git({"worktree", "add", "-q", "--detach", tree});
  fs::create_directory(files / "other");
  fs::create_directory_symlink(mono.path(), link);

  const auto root_of = [&](const fs::path& directory) {
    return fs::path(project_of(workspaces, directory).root);
  };
  EXPECT_EQ(root_of(tree), mono.path());
  EXPECT_EQ(root_of(files / "other"), fs::canonical(files / "other"));

  const std::string id = project_of(workspaces, app).id;
  EXPECT_EQ(open_workspace_path(workspaces, app).id, id);
  EXPECT_EQ(root_of(tree / "packages/app"), app);
  EXPECT_EQ(root_of(link / "packages/app"), app);
  EXPECT_EQ(root_of(tree), mono.path());

  // An opened tree is a workspace of its own, and still the same project.
  const std::string opened = open_workspace_path(workspaces, tree).id;
  EXPECT_EQ(root_of(tree), mono.path());
  EXPECT_EQ(project_of_workspace(workspaces, opened), project_of(workspaces, mono.path()));

  const Project project = *project_of_workspace(workspaces, id);
  EXPECT_TRUE(is_part_of(project, tree));
  EXPECT_TRUE(is_part_of(project, link / "packages/app"));
  EXPECT_FALSE(is_part_of(project, files / "other"));
}

}  // namespace
}  // namespace brask
