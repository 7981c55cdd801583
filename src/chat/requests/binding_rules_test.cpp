/*
 * Builds real git repositories, working trees and a permissions file in temporary directories,
 * then asks BindingRules what is denied to an agent at various places. Rules go in by deny() under
 * the id of a project, and denied() turns a scope into a WorkPlace and writes the rules it gets as
 * one string. So each expectation checks both which projects' rules arrive and whether a resource
 * stays relative or becomes a whole path.
 */
#include "chat/requests/binding_rules.h"

#include <gtest/gtest.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "chat/requests/project_permissions.h"
#include "settings/config/config_store.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/catalog/opened_workspaces.h"

namespace brask {
namespace {

// The order of the members matters: later ones are built from those above them, and `rules` keeps
// references to four of them.
struct BindingRulesTest : testing::Test {
  const TemporaryDirectory files;
  const TestRepository project;  // of which servers have others at the same path
  // Temporary directories can lie behind a symbolic link. The expected resources are made from
  // this text, so it has to be the resolved path.
  const std::string root = std::filesystem::canonical(project.path());
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const ConfigStore config{files / "app.json"};
  ProjectPermissions permissions{project_permissions_path(roots)};
  WorkspaceStore workspaces{roots};
  const WorkspaceExtState elsewhere{workspace_ext_state_path(roots)};
  const FileRouting routing{workspaces, elsewhere};
  BindingRules rules{config, permissions, workspaces, routing};

  // Adds to the rules that the id already has. The id needs no opened project yet: "s1" below is
  // only a key.
  void deny(const std::string& id, const std::string& action, const std::string& resource) {
    permissions.change([&](ProjectPermissionsFile& all) {
      all.projects[id].rules.push_back({action, resource, "deny"});
    });
  }

  // What is denied there, one after the other.
  std::string denied(const SessionScope& scope, const SessionMetadata& stored = {},
                     const std::string& session = "") {
    const WorkPlace place = work_place(workspaces, routing, scope, stored, files / "scratch");
    std::string all;
    const auto lists = rules.of("", place, session);
    // The first list is that of the configuration, which is there even when it is empty, so the
    // step past it stays within the lists. Those of projects follow in the order of their ids, not
    // of the calls to deny().
    for (auto list = lists.begin() + 1; list != lists.end(); ++list) {
      for (const PermissionRule& rule : *list) all += rule.action + " " + rule.resource + ", ";
    }
    return all;
  }
};

// The user may have opened a linked tree, where workers have trees of their own. Chats have theirs
// elsewhere.
TEST_F(BindingRulesTest, AreThoseOfALinkedTreeThatIsAProject) {
  // Git needs a commit before it can add working trees at HEAD.
  project.write("a", "1");
  project.commit();
  const std::string opened = std::filesystem::canonical(files.path()) / "opened";
  // The worker's tree lies inside the opened one, those of chats only beside it: "opened chat"
  // begins with the same text but is not below "opened".
  const std::string workers = opened + "/trees/worker", chats = opened + " chat",
                    chats_in_chat = chats + "2", other = opened + " other";
  for (const auto& it : {opened, workers, chats, chats_in_chat, other})
    project.git({"worktree", "add", "-q", "--detach", it});
  // The second chat leads to the opened tree only over the first, so two steps have to be
  // followed.
  note_made_from(chats, opened);
  note_made_from(chats_in_chat, chats);
  deny(open_workspace_path(workspaces, opened).id, "Read", "secret.txt");
  // The same repository alone does not bind: this rule must not turn up in the results.
  deny(open_workspace_path(workspaces, other).id, "Read", "other.txt");
  for (const std::string& it : {workers, chats, chats_in_chat})
    EXPECT_EQ(denied({.workspace_path = it}), "Read secret.txt, ") << it;
}

TEST_F(BindingRulesTest, AreThoseOfTheProjectOnItsMachineWhoeverWorksThere) {
  project.write("src/a.cpp", "");
  project.commit();
  const std::string id = open_workspace_path(workspaces, root).id;
  const std::string ann = create_assistant_workspace(workspaces, {.name = "Ann"}).id;
  const std::string tree = std::filesystem::canonical(files.path()) / "tree";
  // A tree inside the project has to count as a tree of its own, although its path is also below
  // the project's root.
  const std::string inside = root + "/trees/inside";
  for (const auto& it : {tree, inside}) project.git({"worktree", "add", "-q", "--detach", it});
  deny(id, "Write", "db/*");
  deny(id, "ExecCommand", "git push");

  const std::string ours = "Write db/*, ExecCommand git push, ", theirs = "Write *secret*, ";
  EXPECT_EQ(denied({.workspace_id = id}), ours);
  // Workers, who have the assistant's id, in a tree and in the project itself.
  EXPECT_EQ(denied({.workspace_id = ann, .workspace_path = tree}), ours);
  EXPECT_EQ(denied({.workspace_id = ann, .workspace_path = inside}), ours);
  EXPECT_EQ(denied({.workspace_id = ann, .workspace_path = root}), ours);
  // Files are those of the project, also for who is further down.
  EXPECT_EQ(denied({.workspace_path = root + "/src"}),
            "Write " + root + "/db/*, ExecCommand git push, ");
  // The project's directory becomes that of the tree here, so the rule guards the worker's own
  // copy. The command names no files and stays as it is.
  EXPECT_EQ(denied({.workspace_path = tree + "/src"}),
            "Write " + tree + "/db/*, ExecCommand git push, ");

  // At home an assistant has those of the projects that he was told to work on.
  EXPECT_EQ(denied({.workspace_id = ann}, {}, "order"), "");
  // Until now `orders` was unset, which has to mean no orders and not a failing call.
  rules.orders = [&](const std::string& session) {
    return session == "order" ? std::vector{root} : std::vector<std::string>();
  };
  EXPECT_EQ(denied({.workspace_id = ann}, {}, "order"),
            "Write " + root + "/db/*, ExecCommand git push, ");
  EXPECT_EQ(denied({.workspace_id = ann}, {}, "another"), "");

  replace_file(elsewhere.path(), R"({"remoteWorkspaces": {
      "s1": {"rootPath": ")" + root + R"(", "connectionId": "c1"},
      "s2": {"rootPath": ")" + root + R"(", "connectionId": "c2"}}})");
  // Three projects share one path now, and just the one on "c1" gets this rule. It may reach
  // neither the project here nor "c2".
  deny("s1", "Write", "*secret*");
  EXPECT_EQ(denied({.workspace_id = id}), ours);
  EXPECT_EQ(denied({.workspace_path = root, .remote_connection_id = "c1"}), theirs);
  EXPECT_EQ(denied({.workspace_path = root, .remote_connection_id = "c2"}), "");
  EXPECT_EQ(denied({.workspace_path = root, .remote_connection_id = "c3"}), "");
  EXPECT_EQ(denied({.workspace_path = root + "/src", .remote_connection_id = "c1"}),
            "Write " + root + "/*secret*, ");
  // A chat may have been stored with the project here that has the same path.
  EXPECT_EQ(denied({}, {.workspace_id = id, .workspace_path = root, .remote_connection_id = "c1"}),
            theirs);

  // What is forbidden for a folder holds below it.
  const std::string inner = open_workspace_path(workspaces, root + "/src").id;
  deny(inner, "Write", "b.cpp");
  for (const SessionScope& scope :
       {SessionScope{.workspace_id = inner},
        SessionScope{.workspace_id = id, .workspace_path = root + "/src"}}) {
    // Both lists apply, but their order depends on ids that the test does not choose, so each part
    // is looked for by itself. The outer rule gets its whole path, as the work is below its
    // directory.
    EXPECT_THAT(denied(scope), testing::AllOf(testing::HasSubstr("Write b.cpp, "),
                                              testing::HasSubstr("Write " + root + "/db/*, ")));
  }
}

}  // namespace
}  // namespace brask
