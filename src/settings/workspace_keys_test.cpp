/*
 * Pins down the keys of workspaces and the forms of paths they are made from. The expected keys
 * are written out in full, so a change of prefix, separator, length or hash shows up here. The
 * local paths are tried on real directories, because links and backslashes count differently once
 * a path exists.
 */
#include "settings/workspace_keys.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

// Data on disk are found by these: no version may ever give others.
TEST(WorkspaceKeys, StayTheSameForEver) {
  EXPECT_EQ(local_workspace_runtime_key("/work/app"), "871c87feacd2f155e1cb016a");
  EXPECT_EQ(local_workspace_runtime_key("/Users/dev/app"), "099bd697f79ec4df39b13073");
  EXPECT_EQ(local_workspace_stable_storage_id("/work/app"),
            "local_9dd7412552c136bd43e23e6838c100db");
  EXPECT_EQ(local_workspace_stable_storage_id("/Users/dev/app"),
            "local_b87916abc3e8bdd1f2fb7c8f2a81f5a9");
  // The blanks and capitals of the host are on purpose: they must not count.
  EXPECT_EQ(remote_workspace_runtime_key(" Build-Box ", "/home/dev/app"),
            "7928b621e91d5e9950e01a1f");
  EXPECT_EQ(remote_workspace_runtime_key("devbox", "/srv/app"), "99fa960323bc3b208f7d91f3");
}

TEST(WorkspaceKeys, KnowAnExistingDirectoryByAnyOfItsPaths) {
  const TemporaryDirectory files;
  std::filesystem::create_directory(files / "app");
  // The target is relative to the directory of the link, so it leads to the "app" beside it.
  std::filesystem::create_directory_symlink("app", files / "link");
  const auto root = canonical_workspace_root_norm(files / "app");
  EXPECT_EQ(canonical_workspace_root_norm(files / "link"), root);
  EXPECT_EQ(canonical_workspace_root_norm(files / "app/"), root);
  // Here the backslash is part of an existing name and has to stay; in the missing path below it
  // becomes a slash.
  std::filesystem::create_directory(files / "a\\b");
  EXPECT_TRUE(canonical_workspace_root_norm(files / "a\\b").ends_with("/a\\b"));
  // One that is gone is known by its text alone.
  EXPECT_EQ(canonical_workspace_root_norm("/no such\\app\xFF/"), "/no such/app\uFFFD/");
}

TEST(WorkspaceKeys, NormalizeRemotePaths) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {" \\home\\dev//app/ ", "/home/dev/app"},
      {"//srv///app//", "/srv/app"},
      {"////", "/"},
      {"", ""},
      {"a//b/", "a/b"},
  };
  for (const auto& [path, normal] : cases) {
    EXPECT_EQ(normalize_remote_workspace_path(path), normal);
  }
}

}  // namespace
}  // namespace brask
