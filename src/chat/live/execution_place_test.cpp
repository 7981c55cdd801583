/*
 * Checks execution_place() against a real catalog in a temporary directory, with two local
 * workspaces and four remote ones. The cases share this state and run in order, since the last one
 * needs the local workspaces closed.
 */
#include "chat/live/execution_place.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/files/file_routing.h"

namespace brask {
namespace {

TEST(ExecutionPlace, IsTheWorkspaceThatIsMeantAndNeverAnotherMachines) {
  const TemporaryDirectory files;
  WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  const WorkspaceExtState written_down(workspace_ext_state_path(workspaces.roots()));
  const FileRouting routing(workspaces, written_down);
  const auto open = [&](const char* name) {
    std::filesystem::create_directory(files / name);
    return open_workspace_path(workspaces, files / name).id;
  };
  const std::string a = open("a");
  // Opened last, so this is the one that an empty scope leads to.
  open("active");
  // s1 and s2 share a root on different connections, which only an id can tell apart. s3 claims
  // the temporary directory itself, and with it the paths of the local workspaces. The ids end in
  // a colon to make results such as "c:src" readable.
  replace_file(files / "workspace_ext_state.json",
               R"({"remoteWorkspaces": {"r": {"rootPath": "/srv/app", "connectionId": "c:"},
                                        "s1": {"rootPath": "/srv/same", "connectionId": "d:"},
                                        "s2": {"rootPath": "/srv/same", "connectionId": "e:"},
                                        "s3": {"rootPath": ")" +
                   files.path().native() + R"(", "connectionId": "f:"}}})");

  // Gives the connection followed by the last part of the directory, or the first 20 characters of
  // the failure, which is just the length of "Remote SSH workspace" and "Ambiguous filesystem".
  const auto place = [&](const SessionScope& scope, const SessionMetadata& stored = {}) {
    std::string place;
    const std::string failure = failure_of([&] {
      const ExecutionPlace found = execution_place(workspaces, routing, scope, stored, "scratch");
      place = found.connection + std::filesystem::path(found.root.text).filename().string();
      EXPECT_EQ(found.root.is_remote, !found.connection.empty());
    });
    return failure.empty() ? place : failure.substr(0, 20);
  };
  EXPECT_EQ(place({}), "active");
  EXPECT_EQ(place({.workspace_id = a}), "a");
  EXPECT_EQ(place({.workspace_id = a, .workspace_path = "/x/b"}), "b");
  EXPECT_EQ(place({}, {.workspace_path = "/x/stored"}), "stored");
  // Begins with the letters of /srv/app but isn't inside it, so it stays local.
  EXPECT_EQ(place({.workspace_path = "/srv/application"}), "application");
  EXPECT_EQ(place({.workspace_path = "/srv/app/src"}), "c:src");
  EXPECT_EQ(place({}, {.workspace_path = "/srv/app"}), "c:app");
  EXPECT_EQ(place({.workspace_id = "remote-ws-1"}), "Remote SSH workspace");
  // A host may have a directory of the same path as another that we know of.
  EXPECT_EQ(place({.workspace_path = "/srv/app", .remote_ssh_host = "box"}),
            "Remote SSH workspace");
  // Of places with the same path only an id tells which is meant.
  EXPECT_EQ(place({.workspace_id = "s2"}), "e:same");
  EXPECT_EQ(place({.workspace_path = "/srv/same"}, {.workspace_id = "s2"}), "e:same");
  // Both s1 and s2 contain it, and no id is given.
  EXPECT_EQ(place({.workspace_path = "/srv/same/src"}), "Ambiguous filesystem");
  // s3 covers this path as well, but the id names the local workspace.
  EXPECT_EQ(place({.workspace_path = files / "a"}, {.workspace_id = a}), "a");
  EXPECT_EQ(place({.workspace_path = files / "a"}), "a");
  // No workspace was opened at b, which leaves s3 as the one that contains it.
  EXPECT_EQ(place({.workspace_path = files / "b"}), "f:b");
  // Two workspaces are open, so it takes two calls until none is active and `scratch` is left.
  close_workspace(workspaces, std::nullopt);
  close_workspace(workspaces, std::nullopt);
  EXPECT_EQ(place({}), "scratch");
}

}  // namespace
}  // namespace brask
