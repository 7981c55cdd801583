/*
 * Tests which place work_place() picks when a request, a session's record and the list of remote
 * workspaces say different things. Both tests use a store in a temporary directory and ask through
 * a lambda, `place`, that turns a result or a Failure into a short value to compare. The first is
 * about machines, the second about projects and a git working tree. Directories, open workspaces
 * and the state file change between the questions, so their order matters.
 */
#include "sessions/place/work_place.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/files/file_routing.h"

namespace brask {
namespace {

TEST(WorkPlace, IsTheWorkspaceThatIsMeantAndNeverAnotherMachines) {
  const TemporaryDirectory files;
  WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  // Made before the test writes the state file, so the answers below depend on later writes being
  // noticed.
  const WorkspaceExtState written_down(workspace_ext_state_path(workspaces.roots()));
  const FileRouting routing(workspaces, written_down);
  const auto open = [&](const char* name) {
    std::filesystem::create_directory(files / name);
    return open_workspace_path(workspaces, files / name).id;
  };
  const std::string a = open("a");
  open("a ");
  // Opened last, which makes it the current workspace that stands in for an empty scope and
  // record.
  open("active");
  // s1 and s2 share a root, so a path alone can't tell them apart. The root of s3 is the test's
  // own directory, so the local folders lie under a remote root too.
  replace_file(files / "workspace_ext_state.json",
               R"({"remoteWorkspaces": {"r": {"rootPath": "/srv/app", "connectionId": "c:"},
                                        "s1": {"rootPath": "/srv/same", "connectionId": "d:"},
                                        "s2": {"rootPath": "/srv/same", "connectionId": "e:"},
                                        "s3": {"rootPath": ")" +
                   files.path().native() + R"(", "connectionId": "f:"}}})");

  // Runs the connection and the last part of the path together: "c:src" is src on the connection
  // "c:", and "a" is on this machine. Of a failure it keeps 20 characters, the exact length of
  // "Remote SSH workspace" and of "Ambiguous filesystem".
  const auto place = [&](const SessionScope& scope, const SessionMetadata& stored = {}) {
    std::string place;
    const std::string failure = failure_of([&] {
      const WorkPlace found = work_place(workspaces, routing, scope, stored, "scratch");
      place = found.connection + std::filesystem::path(found.root.text).filename().string();
      EXPECT_EQ(found.root.is_remote, !found.connection.empty());
    });
    return failure.empty() ? place : failure.substr(0, 20);
  };
  EXPECT_EQ(place({}), "active");
  EXPECT_EQ(place({.workspace_id = a}), "a");
  EXPECT_EQ(place({.workspace_id = a, .workspace_path = files / "active"}), "a");
  EXPECT_EQ(place({}, {.workspace_path = "/x/stored"}), "stored");
  // This begins with the letters of the remote root /srv/app but isn't inside it, so comparing
  // plain prefixes would send it to the wrong machine.
  EXPECT_EQ(place({.workspace_path = "/srv/application"}), "application");
  EXPECT_EQ(place({.workspace_path = "/srv/app/src"}), "c:src");
  EXPECT_EQ(place({}, {.workspace_path = "/srv/app"}), "c:app");
  // The state file has no such id, and still the current workspace must not stand in for it.
  EXPECT_EQ(place({.workspace_id = "remote-ws-1"}), "Remote SSH workspace");
  // A host may have a directory of the same path as another that we know of.
  EXPECT_EQ(place({.workspace_path = "/srv/app", .remote_ssh_host = "box"}),
            "Remote SSH workspace");
  // Of places with the same path only an id tells which is meant.
  EXPECT_EQ(place({.workspace_id = "s2"}), "e:same");
  // The path of the request fits s1 and s2 alike; the id in the record settles it.
  EXPECT_EQ(place({.workspace_path = "/srv/same"}, {.workspace_id = "s2"}), "e:same");
  EXPECT_EQ(place({.workspace_path = "/srv/same/src"}), "Ambiguous filesystem");
  EXPECT_EQ(place({.workspace_path = files / "a"}, {.workspace_id = a}), "a");
  // It lies under the root of s3 as well, but a workspace of this machine is open at exactly this
  // path.
  EXPECT_EQ(place({.workspace_path = files / "a"}), "a");
  const std::string other = files / "a ";
  // The space at the end is part of the name: trimming it would lead to the workspace "a".
  EXPECT_EQ(place({.workspace_path = other}), "a ");
  // The execution target in the record outweighs the workspace id beside it.
  EXPECT_EQ(place({}, {.workspace_id = a, .execution_target = Json{{"rootPath", other}}}), "a ");
  // Nobody has created or opened b here, so only the root of s3 claims it.
  EXPECT_EQ(place({.workspace_path = files / "b"}), "f:b");
  // A project of this machine has its own id, also when nobody has it open any more.
  std::filesystem::create_directory(files / "same");
  const std::string same = project_of(workspaces, files / "same").id;
  replace_file(files / "workspace_ext_state.json", R"({"remoteWorkspaces": {
      "s1": {"rootPath": ")" + (files / "same").native() +
                                                       R"(", "connectionId": "d:"},
      "s2": {"rootPath": ")" + (files / "same").native() +
                                                       R"(", "connectionId": "e:"}}})");
  EXPECT_EQ(place({}, {.workspace_id = same, .workspace_path = files / "same"}), "same");
  EXPECT_EQ(place({}, {.workspace_path = files / "same"}), "Ambiguous filesystem");
  // One close for each open() above, so that no current workspace is left.
  for (int opened = 3; opened > 0; --opened) close_workspace(workspaces, std::nullopt);
  EXPECT_EQ(place({}), "scratch");
}

TEST(WorkPlace, IsNoOtherProjectWhereTheNamedOneIsUnknown) {
  const TemporaryDirectory files;
  WorkspaceStore workspaces(StorageRoots::from_user_root(files / "data"));
  const WorkspaceExtState written_down(workspace_ext_state_path(workspaces.roots()));
  const FileRouting routing(workspaces, written_down);
  const TestRepository repository;
  repository.write("a", "1");
  // Without a commit there would be nothing for the working tree to check out.
  repository.commit();
  const std::string project = open_workspace_path(workspaces, repository.path()).id;
  const std::string ann = create_assistant_workspace(workspaces, {.name = "Ann"}).id;
  std::filesystem::create_directory(files / "active");
  // The current workspace again, so it would show up below if an unknown id fell back to it.
  const std::string active = open_workspace_path(workspaces, files / "active").id;
  // Only the parent can be resolved, since canonical() fails for a path that doesn't exist yet.
  const std::string tree = std::filesystem::canonical(files.path()) / "tree";
  repository.git({"worktree", "add", "-q", "--detach", tree});

  // The directory's name and the project's id.
  const auto place = [&](const SessionScope& scope, const SessionMetadata& stored = {}) {
    std::pair<std::string, std::string> place;
    const std::string failure = failure_of([&] {
      const WorkPlace found = work_place(workspaces, routing, scope, stored, "scratch");
      place = {std::filesystem::path(found.root.text).filename(), found.project.id};
    });
    return failure.empty() ? place : std::pair(failure, std::string());
  };
  using Place = std::pair<std::string, std::string>;
  const Place unknown("Workspace not found: 'gone'", ""), in_tree("tree", project);
  EXPECT_EQ(place({.workspace_id = "gone"}), unknown);
  // A path beside the unknown id helps only if the directory exists, as `tree` does further down.
  EXPECT_EQ(place({.workspace_id = "gone", .workspace_path = files / "gone"}), unknown);
  EXPECT_EQ(place({}, {.workspace_id = "gone"}), unknown);
  // The id of the request counts even though the record has one that is known.
  EXPECT_EQ(place({.workspace_id = "gone"}, {.workspace_id = active}), unknown);
  EXPECT_EQ(place({.workspace_id = "gone", .workspace_path = tree}), in_tree);

  // A folder from a Mac, as a keyboard writes it.
  std::filesystem::create_directory(files / "Mu\u0308ller");
  const std::string from_mac = open_workspace_path(workspaces, files / "Mu\u0308ller").id;
  EXPECT_EQ(place({.workspace_path = files / "M\u00FCller"}), Place("Mu\u0308ller", from_mac));

  // A working tree is a place in its project, however it is named.
  EXPECT_EQ(place({.workspace_path = tree}), in_tree);
  // The path decides the root here because the tree belongs to the project of the id.
  EXPECT_EQ(place({.workspace_id = project, .workspace_path = tree}), in_tree);
  const Json target = {{"rootPath", tree}};
  const SessionMetadata chat = {.workspace_id = project, .execution_target = target};
  // The target may also be kept in the custom metadata, and there too it outweighs the path of the
  // repository.
  const SessionMetadata older = {.custom_metadata = JsonObject{{"executionTarget", target}},
                                 .workspace_path = repository.path()};
  EXPECT_EQ(place({}, chat), in_tree);
  EXPECT_EQ(place({.workspace_id = project}, older), in_tree);
  std::filesystem::remove_all(tree);
  // Path and target both name the deleted tree, so the project's own directory takes its place.
  const SessionMetadata lost = {
      .workspace_id = project, .workspace_path = tree, .execution_target = target};
  EXPECT_EQ(place({}, lost), Place(repository.path().filename(), project));
  // Git still has the deleted tree registered and would refuse to add another at the same path.
  repository.git({"worktree", "prune"});
  repository.git({"worktree", "add", "-q", "--detach", tree});
  // Only an assistant works in the projects of others.
  EXPECT_EQ(place({.workspace_id = active, .workspace_path = tree}), Place("active", active));
  EXPECT_EQ(place({.workspace_id = ann, .workspace_path = tree}), in_tree);
  std::filesystem::remove_all(workspaces.find_workspace_any(ann)->root_path);
  EXPECT_EQ(place({.workspace_id = ann}), Place("Assistant workspace is unavailable", ""));
}

}  // namespace
}  // namespace brask
