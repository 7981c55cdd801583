/*
 * Calls the arrangement and icon commands by name through a router, then checks both the answers
 * and what they left in the catalog, in the state file and on disk. The stores, the routing and
 * the icon directory share one temporary directory, and every test gets a fixture of its own, so
 * nothing carries over between tests. A refused command comes back as its bare message, which is
 * why expected failures are compared as strings.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/commands.h"
#include "workspaces/files/file_routing.h"

namespace brask {
namespace {

class ArrangementTest : public testing::Test {
 protected:
  ArrangementTest() {
    add_arrangement_commands(router_, workspaces_, state_, routing_);
    add_workspace_icon_commands(router_, files_ / "icons");
  }
  // The answer is text: JSON for a result, `null` where there is none, and the plain message for a
  // failure.
  std::string call(const std::string& method, const Json& params = {}) {
    return answer_of(router_, method, write_json(params), events_);
  }
  // Creating a directory that is already there is no error, so a name may be opened twice and
  // gives the same id both times.
  std::string open(const std::string& name) {
    std::filesystem::create_directory(files_ / name);
    return open_workspace_path(workspaces_, files_ / name).id;
  }

  // The order matters: the roots need the directory, the store needs the roots, and the routing
  // needs the store and the state. The directory is destroyed last, after whatever has files in
  // it.
  const TemporaryDirectory files_;
  const StorageRoots roots_ = StorageRoots::from_user_root(files_.path());
  WorkspaceStore workspaces_{roots_};
  WorkspaceExtState state_{files_ / "workspace_ext_state.json"};
  const FileRouting routing_{workspaces_, state_};
  Router router_;
  const EventBus events_{64};
};

TEST_F(ArrangementTest, ReordersAndForgets) {
  const std::string a = open("a"), b = open("b"), c = open("c");
  // The unknown "?" is passed over, and `c`, which isn't named, stays behind those that are.
  EXPECT_EQ(call("reorder_opened_workspaces", {{"workspaceIds", JsonArray{b, "?", a}}}), "null");
  EXPECT_EQ(call("remove_recent_workspace", {{"workspace_id", b}}), "null");
  const auto catalog = workspaces_.catalog_snapshot();
  EXPECT_EQ(catalog->opened_workspace_ids, (std::vector{b, a, c}));
  // The latest comes first here: c, b, a before the removal. Reordering the opened ones doesn't
  // touch this list.
  EXPECT_EQ(catalog->recent_workspaces, (std::vector{c, a}));
}

TEST_F(ArrangementTest, ARemoteWorkspaceKeepsItsId) {
  const auto open_remote = [&](const char* path, const char* connection) {
    return parse_json(
        call("open_remote_workspace", {{"path", path}, {"connectionId", connection}}));
  };
  const Json first = open_remote("/srv/app/", "c1");
  EXPECT_EQ(first["name"], "app");
  // Path and connection together make the identity, so the same path on "c2" is another workspace.
  EXPECT_EQ(open_remote("/srv/app/", "c1")["id"], first["id"]);
  EXPECT_NE(open_remote("/srv/app/", "c2")["id"], first["id"]);
  EXPECT_EQ(routing_.ownership({{"workspaceId", first["id"]}}).host.connection, "c1");
  call("remove_recent_workspace", {{"workspaceId", first["id"]}});
  // Two had been made, for "c1" and "c2". Forgetting the first leaves one, so the removal reaches
  // the state file as well as the recent list.
  EXPECT_EQ(state_.get()->remote_workspaces.size(), 1u);
}

// Nobody else knows which these are.
TEST_F(ArrangementTest, ForgetsNoRemoteWorkspacesThatCannotBeRead) {
  const std::string a = open("a"), b = open("b");
  // The entry lacks most of what describes a remote workspace. Local commands have to work all the
  // same, and the file must stay as it is, byte for byte.
  const std::string damaged = R"({"remoteWorkspaces": [{"rootPath": "/srv"}]})";
  std::ofstream(state_.path()) << damaged;
  EXPECT_EQ(call("reorder_opened_workspaces", {{"workspaceIds", JsonArray{b, a}}}), "null");
  EXPECT_EQ(call("remove_recent_workspace", {{"workspaceId", b}}), "null");
  EXPECT_EQ(workspaces_.catalog_snapshot()->opened_workspace_ids, (std::vector{b, a}));
  EXPECT_EQ(read_file(state_.path()), damaged);
}

TEST_F(ArrangementTest, ResetsAnAssistantAndNobodyElse) {
  const auto first = create_assistant_workspace(workspaces_, {});
  const auto second = create_assistant_workspace(workspaces_, {});
  // Before one is chosen, the second of the two is the primary assistant.
  EXPECT_EQ(parse_json(call("get_primary_assistant_workspace"))["id"], second.id);
  call("set_primary_assistant_workspace", {{"workspaceId", first.id}});
  EXPECT_EQ(parse_json(call("get_primary_assistant_workspace"))["id"], first.id);
  EXPECT_EQ(workspaces_.catalog_snapshot()->primary_assistant()->id, first.id);

  const std::filesystem::path root = first.root_path;
  std::ofstream(root / "IDENTITY.md") << "---\nname: Rex\n---\n";
  std::ofstream(root / "MEMORY.md") << "much";
  std::ofstream(std::filesystem::path(second.root_path) / "MEMORY.md") << "much";
  // The identity was written straight to the file, so the catalog has to look at the assistants
  // again before it can know it.
  find_assistants(workspaces_);
  EXPECT_TRUE(workspaces_.find_workspace_any(first.id)->identity);
  EXPECT_EQ(call("reset_workspace_persona_files", {{"workspaceId", "?"}}),
            "Workspace not found: '?'");
  call("reset_assistant_workspace", {{"workspaceId", first.id}});
  EXPECT_FALSE(workspaces_.find_workspace_any(first.id)->identity);
  // The sizes are those of the two templates in persona_files.cpp, so they have to change together
  // with the texts.
  EXPECT_EQ(read_file(root / "SOUL.md")->size(), 76u);
  EXPECT_EQ(read_file(root / "IDENTITY.md")->size(), 63u);
  EXPECT_FALSE(std::filesystem::exists(root / "MEMORY.md"));
  EXPECT_TRUE(std::filesystem::exists(std::filesystem::path(second.root_path) / "MEMORY.md"));

  // An ordinary workspace is refused by this command even though it exists.
  EXPECT_EQ(call("reset_assistant_workspace", {{"workspaceId", open("a")}}),
            "Assistant workspace not found: '" + open("a") + "'");
}

TEST_F(ArrangementTest, IconsChangeOnlyFromWhatWasSeen) {
  // Without a revision the change is made whatever the present one is. Only the icon is given
  // back, or the message when the change was refused.
  const auto set = [&](const Json& icon, const Json& revision = {}) {
    const std::string answer =
        call("set_workspace_icon",
             {{"workspaceId", "proj.one"}, {"icon", icon}, {"expectedRevision", revision}});
    return answer.starts_with('{') ? write_json(parse_json(answer)["icon"]) : answer;
  };
  // An icon that was never saved has revision 0, so the first change expects 0 and gives 1.
  EXPECT_EQ(set({{"color", "#1A2b3C"}, {"glyph", "music"}}, 0),
            R"({"color":"#1A2b3C","glyph":"music","mode":"default","revision":1,"version":1})");
  // Colour names are compared with their case: "blue" would do. Neither refusal counts as a
  // change, as the conflict below still finds revision 1.
  EXPECT_EQ(set({{"color", "Blue"}}), "Unsupported workspace icon color: 'Blue'");
  EXPECT_EQ(set({{"kind", "emoji"}}), "Unsupported workspace icon kind: 'emoji'");
  EXPECT_EQ(set({{"kind", "reset"}}, 0), "Workspace icon revision conflict: expected 0, actual 1");
  set({{"kind", "image"}, {"darkDataBase64", "QQ=="}}, 1);
  set({{"kind", "image"}, {"dataBase64", std::string(720'000 - 22, 'A')}}, 2);
  // The URL prefix takes 22 characters of the 720,000. The picture before this one just fitted,
  // and this one is longer by one.
  EXPECT_EQ(set({{"kind", "image"}, {"dataBase64", std::string(720'000 - 21, 'A')}}),
            "Workspace icon PNG exceeds maximum size");
  const Json now = parse_json(call("get_workspace_icon", {{"workspaceId", "proj.one"}}));
  // The dark picture came with revision 2 and outlives the light one that was sent alone for
  // revision 3.
  EXPECT_EQ(now["darkImageData"], "data:image/png;base64,QQ==");
  EXPECT_EQ(now["imageData"].text()->size(), 720'000u);
  EXPECT_EQ(now["icon"]["revision"], 3);
  EXPECT_TRUE(std::filesystem::exists(files_ / "icons/proj_one.json"));
  // A reset goes on to revision 4 instead of back to 0, so a client that saw an earlier icon still
  // gets a conflict.
  EXPECT_EQ(set({{"kind", "reset"}}),
            R"({"color":"default","glyph":"default","mode":"default","revision":4,"version":1})");
}

}  // namespace
}  // namespace brask
