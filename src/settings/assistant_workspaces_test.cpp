#include "settings/assistant_workspaces.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/failure.h"

namespace brask {
namespace {

TEST(AssistantWorkspaces, StayInTheirDirectory) {
  const StorageRoots roots = StorageRoots::from_user_root("/r");
  const std::filesystem::path base = "/r/brask-home/personal_assistant";
  EXPECT_EQ(resolve_assistant_workspace_dir(roots, " "), base / "workspace");
  EXPECT_EQ(resolve_assistant_workspace_dir(roots, " a b "), base / "workspace-a b");
  EXPECT_THROW(resolve_assistant_workspace_dir(roots, "a/../../b"), Failure);

  const std::vector<std::pair<std::string, bool>> cases = {
      {base, true},
      {base / "workspace" / "notes", true},
      {base.string() + "/", true},
      {base.string() + "-2", false},
      {base / ".." / "projects", false},
      {"/r/brask-home", false},
      {"r/brask-home/personal_assistant", false},
      {"", false},
  };
  for (const auto& [path, inside] : cases) {
    EXPECT_EQ(is_local_assistant_workspace_path(roots, path), inside) << path;
  }
}

}  // namespace
}  // namespace brask
