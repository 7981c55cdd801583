/*
 * Drives the workspace commands as a client would, through a router, against a real directory tree
 * that lasts for one test. A Daemon bundles a store, a router and an event bus; several of them
 * over the same user directory stand for a restart or for more windows, since all they share is
 * the saved files. Most checks read the JSON answers, some the catalogue file or its backups. The
 * expected lists depend on the order of the calls before them, so a call put in between changes
 * what later lines expect.
 */
#include "workspaces/catalog/workspace_commands.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/async/parallel.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/rpc/answer_of.h"
#include "settings/earlier_layouts.h"
#include "settings/workspace_directories.h"
#include "workspaces/catalog/assistants.h"

namespace brask {
namespace {

using std::filesystem::path;

// A daemon as far as workspaces are concerned.
struct Daemon {
  // The router's handlers refer to the store, so the store is declared first and destroyed last.
  // The language and the follower of renames keep their defaults.
  explicit Daemon(const path& files) : store(StorageRoots::from_user_root(files)) {
    add_workspace_commands(router, store);
  }

  // An error comes back as its message in a JSON text, so refusals and results are compared in the
  // same way.
  Json call(const std::string& method, const Json& params = {}) {
    const Reply reply = router.dispatch(method, params, events);
    const auto* error = std::get_if<RpcError>(&reply);
    return error ? Json(error->message) : std::get<Json>(reply);
  }
  // The event that a call has sent, if any.
  Json event_of(const std::string& method, const Json& params = {}) {
    // Subscribed before the call, as an event sent earlier wouldn't be heard. Just one event is
    // taken, even if the call sends more.
    auto heard = events.subscribe();
    call(method, params);
    const auto event = heard.try_take();
    return event ? std::get<0>(*event)->payload : Json();
  }

  WorkspaceStore store;
  Router router;
  const EventBus events{64};
};

// A blank follows each name, also the last: two records give "a b ", none give "". The argument
// has to be an array whose records all have a name.
std::string names_in(const Json& records) {
  std::string names;
  for (const Json& record : *records.array()) names += std::string(*record["name"].text()) + " ";
  return names;
}

// place() only forms a path, make() also creates the directory, and open() creates it and opens it
// in daemon_.
class WorkspaceCommandsTest : public testing::Test {
 protected:
  std::string place(const std::string& name) const { return files_ / name; }
  path make(const std::string& name) {
    std::filesystem::create_directories(place(name));
    return place(name);
  }
  Json open(const std::string& name) {
    return daemon_.call("open_workspace", {{"path", make(name).native()}});
  }
  const path catalog() const { return files_ / "user/data/workspace_data.json"; }

  // Declared before the daemon, which is built from it and has to be gone before the directory is
  // removed.
  const TemporaryDirectory files_;
  Daemon daemon_{files_ / "user"};
};

TEST_F(WorkspaceCommandsTest, ARestartFindsEverythingAsItWas) {
  std::filesystem::create_directories(catalog().parent_path());
  // Written after daemon_ was built, so it also shows that the file is read later than that. The
  // content needs mending: an id that differs from its key, an opened id without a record,
  // metadata that is no object and an older name for the list. "later" and "newer" are unknown
  // members that have to survive the saving.
  replace_file(catalog(), R"({"later": [1], "openedIds": ["old", "gone"], "workspaces": {"old":
      {"id": "?", "name": "old", "rootPath": "/no/such", "openedAt": "t", "lastAccessed": "t",
       "workspaceType": "remoteProject", "metadata": 7, "newer": {"x": 1}}}})");
  // This file is what makes "a" a "CppProject" further down.
  std::ofstream(make("a") / "CMakeLists.txt");
  const Json a = open("a");
  open("b");
  open("c");
  // Without an id the active workspace is closed, here "c", the last one opened.
  daemon_.call("close_workspace");
  EXPECT_EQ(daemon_.event_of("set_active_workspace", {{"workspaceId", a["id"]}})["name"], "a");
  EXPECT_EQ(daemon_.event_of("close_workspace", {{"workspaceId", "old"}})["reason"], "closed");
  // It is closed already, so no event is sent.
  EXPECT_EQ(daemon_.event_of("close_workspace", {{"workspaceId", "old"}}), Json());
  // Another spelling of the same directory finds the record of "b" instead of adding a second one.
  EXPECT_EQ(open("b/../b/")["name"], "b");

  Daemon next(files_ / "user");
  // "b" was still opened when it was opened again, so it keeps its place after "a".
  EXPECT_EQ(names_in(next.call("get_opened_workspaces")), "a b ");
  // The openings leave c, b, a; activating "a" gives a, c, b; opening "b" again gives b, a, c. "c"
  // stays, for closing doesn't take a workspace out of this list.
  EXPECT_EQ(names_in(next.call("get_recent_workspaces")), "b a c ");
  EXPECT_EQ(next.call("get_current_workspace")["name"], "b");
  EXPECT_EQ(next.call("get_opened_workspaces").array()->front()["workspaceType"], "CppProject");
  const Json saved = parse_json(*read_file(catalog()));
  EXPECT_EQ(write_json(saved["later"]), "[1]");
  const Json& old = saved["workspaces"]["old"];
  EXPECT_EQ(write_json(old["newer"]), R"({"x":1})");
  // Derived from the type "remoteProject" in the file, which named no kind.
  EXPECT_EQ(old["workspaceKind"], "remote");
  EXPECT_EQ(old["id"], "old");
  // "b" is both the current one and the last in the list.
  EXPECT_EQ(saved["current_workspace_id"], saved["opened_workspace_ids"].array()->back());
}

TEST_F(WorkspaceCommandsTest, TwoDaemonsLoseNothingOfEachOther) {
  Daemon other(files_ / "user");
  // All directories are made beforehand, so that the threads do nothing but open them.
  for (int at = 0; at < 100; ++at) make("w" + std::to_string(at));
  std::atomic<int> next = 0;
  in_parallel(4, [&] {
    // The shared counter gives each number to one thread only. Odd numbers go to daemon_, even
    // ones to the other, so each daemon opens 50.
    for (int at; (at = next++) < 100;) {
      Daemon& one = at % 2 ? daemon_ : other;
      one.call("open_workspace", {{"path", place("w" + std::to_string(at))}});
    }
  });
  for (Daemon* one : {&daemon_, &other}) {
    // Each has to see the 50 of the other as well. A daemon that saved its own list over the file
    // would lose some.
    EXPECT_EQ(one->call("get_opened_workspaces").array()->size(), 100u);
  }
}

TEST_F(WorkspaceCommandsTest, RefusesWhatItCantDo) {
  std::ofstream(files_ / "file");
  const Json known = open("known");
  daemon_.call("close_workspace");
  // Kept for two uses: no refused call may change the file, and at the end it serves as the mended
  // catalogue.
  const std::string before = *read_file(catalog());
  // The blank after "/no/such" shows that a path isn't trimmed, although one of blanks alone
  // counts as missing. In the third case a known id doesn't help, because the path decides.
  const std::tuple<const char*, Json, std::string> cases[] = {
      {"open_workspace", {{"path", " "}}, "Missing 'path' or 'workspaceId' parameter"},
      {"open_workspace", {{"path", "/no/such "}}, "Workspace path does not exist: '/no/such '"},
      {"open_workspace",
       {{"path", place("file")}, {"workspaceId", known["id"]}},
       "Workspace path is not a directory: '" + place("file") + "'"},
      {"open_workspace", {{"workspaceId", "x"}}, "Workspace not found: 'x'"},
      {"set_active_workspace", {{"workspaceId", "x"}}, "Workspace is not opened: 'x'"},
      {"update_workspace_info", {{"workspaceId", "x"}}, "Workspace not found: 'x'"},
      {"update_workspace_info",
       {{"workspaceId", known["id"]}, {"identity", "x"}},
       "'identity' parameter must be a JSON object"},
  };
  for (const auto& [method, params, failure] : cases) {
    EXPECT_EQ(daemon_.call(method, params), failure) << method << write_json(params);
  }
  EXPECT_EQ(*read_file(catalog()), before);

  // The newest good backup takes the place of a damaged catalogue, of which a copy stays.
  const std::string damaged = "{\"workspaces\": {\"a\": {\"id\": \"a\"}}}";
  const auto backups = std::filesystem::path(catalog()).parent_path() / "backups";
  // The name sorts after that of any backup made today, so this one is the newest, but its content
  // is broken. It has to be passed over for an older, good one.
  replace_file(backups / "99991231_235959_workspace_data.json", "{");
  // Well-formed JSON, yet it counts as damaged: the record has nothing but an id.
  replace_file(catalog(), damaged);
  EXPECT_EQ(names_in(daemon_.call("get_recent_workspaces")), "known ");
  // Exactly one backup holds the damaged bytes, so the copy was made, and made once.
  EXPECT_EQ(std::ranges::count_if(std::filesystem::directory_iterator(backups),
                                  [&](const auto& it) { return read_file(it.path()) == damaged; }),
            1);

  // Without any it is set aside, and the list begins anew. Once mended it is used again.
  std::filesystem::remove_all(backups);
  replace_file(catalog(), damaged);
  EXPECT_EQ(names_in(daemon_.call("get_recent_workspaces")), "");
  open("new");
  EXPECT_EQ(names_in(daemon_.call("get_recent_workspaces")), "new ");
  // Doesn't descend into subdirectories, so this finds the file set aside next to the catalogue,
  // not one among the backups.
  const auto data = std::filesystem::directory_iterator(catalog().parent_path());
  EXPECT_EQ(std::ranges::count_if(data,
                                  [&](const auto& it) {
                                    return it.is_regular_file() && read_file(it.path()) == damaged;
                                  }),
            1);
  // The running daemon has to notice that the file was replaced. "new" is gone with the file that
  // held it.
  replace_file(catalog(), before);
  EXPECT_EQ(names_in(daemon_.call("get_recent_workspaces")), "known ");
}

TEST_F(WorkspaceCommandsTest, DescribesAWorkspace) {
  const Json id = open("a")["id"];
  // Mixes both spellings of parameters, blanks around the name, an empty description and lists
  // with a number among them.
  const Json change = {{"workspaceId", id},           {"name", " New "},
                       {"description", ""},           {"tags", JsonArray{"x", 7, "y"}},
                       {"harness_type", "h"},         {"identity", {{"name", "N"}}},
                       {"relatedPaths", JsonArray{7}}};
  // The fields come in a fixed order, not in that of the call, and the harness type isn't among
  // them though it is saved.
  EXPECT_EQ(write_json(daemon_.event_of("update_workspace_info", change)["changedFields"]),
            R"(["name","identity","description","tags","relatedPaths"])");
  const Json updated =
      daemon_.call("update_workspace_info", {{"workspaceId", id}, {"harnessModelId", " "}});
  EXPECT_EQ(updated["name"], "New");
  EXPECT_EQ(updated["description"], "");
  // The number 7 is dropped from the tags, while the related paths below keep theirs.
  EXPECT_EQ(write_json(updated["tags"]), R"(["x","y"])");
  // Set by the first call; the second, which doesn't name it, leaves it alone.
  EXPECT_EQ(updated["harnessType"], "h");
  EXPECT_EQ(write_json(updated["identity"]), R"({"name":"N"})");
  EXPECT_EQ(write_json(updated["relatedPaths"]), "[7]");
}

TEST_F(WorkspaceCommandsTest, AssistantsAreFoundByTheirDirectories) {
  const Json made = daemon_.call("create_assistant_workspace",
                                 {{"name", " Ada "}, {"systemPrompt", " Be kind. "}});
  const path root = *made["rootPath"].text();
  // The directory carries the assistant's id after "workspace-", which is how a later search knows
  // whose it is.
  EXPECT_EQ(root.filename(), "workspace-" + std::string(*made["assistantId"].text()));
  EXPECT_EQ(read_file(root / "SOUL.md"), "Be kind.");
  EXPECT_EQ(daemon_.call("get_active_workspace")["name"], "Ada");

  const path base = root.parent_path();
  // Three candidates: "workspace" is the default assistant, "workspace-x" the one with the id "x",
  // and "workspace- " has only a blank for an id and must not count.
  std::filesystem::create_directory(base / "workspace");
  std::filesystem::create_directory(base / "workspace- ");
  std::filesystem::create_directory(base / "workspace-x");
  // The quoted name has blanks around it and the emoji is a number; the name is still found, as
  // "Rex".
  std::ofstream(base / "workspace/IDENTITY.md") << "---\nname: ' Rex '\nemoji: 7\n---\nText";
  std::ofstream(base / "workspace-x/IDENTITY.md") << "no front matter";
  // Removes the record but not the directory, so the search below comes across it again and has to
  // leave it out.
  daemon_.call("delete_assistant_workspace", {{"workspaceId", made["id"]}});
  EXPECT_EQ(daemon_.call("get_active_workspace"), Json());

  const Json state = daemon_.call("initialize_workspace_startup_state");
  std::map<std::string, Json> found;
  for (const Json& record : *state["assistantWorkspaces"].array()) {
    found[std::string(*record["name"].text())] = record["id"];
  }
  EXPECT_EQ(found.size(), 2u);  // without the deleted one
  EXPECT_TRUE(found.contains("Rex"));
  // "workspace-x" gives no name in its file, so it gets a numbered one.
  EXPECT_TRUE(found.contains("Assistant 3"));
  const std::string saved = *read_file(catalog());
  daemon_.call("initialize_workspace_startup_state");
  EXPECT_EQ(*read_file(catalog()), saved);  // nothing new, nothing written
  // The deleted assistant mustn't live on in a backup either, or a damaged catalogue would bring
  // it back.
  for (const auto& it : std::filesystem::directory_iterator(catalog().parent_path() / "backups")) {
    EXPECT_EQ(read_file(it.path())->find("\"Ada\""), std::string::npos);
  }

  // An assistant is found by the default id, by its name whatever the case and the blanks around
  // it, or by its own id.
  EXPECT_EQ(daemon_.store.find_assistant_workspace("assistant-default")->name, "Rex");
  EXPECT_EQ(daemon_.store.find_assistant_workspace(" rex ")->name, "Rex");
  EXPECT_EQ(daemon_.store.find_assistant_workspace("x")->name, "Assistant 3");
  EXPECT_FALSE(daemon_.store.find_assistant_workspace("y"));

  // A name that the user gives stays, until the assistant calls itself otherwise, whatever else
  // the application saves with it.
  const auto name_of_rex = [&] {
    // A new daemon each time, with the search for assistants that a start brings, so the name has
    // to hold against IDENTITY.md being read again.
    Daemon later(files_ / "user");
    later.call("initialize_workspace_startup_state");
    return later.store.find_workspace_any(std::string(*found["Rex"].text()))->name;
  };
  daemon_.call("update_workspace_info", {{"workspaceId", found["Rex"]}, {"name", "Mina"}});
  // The file still says "Rex", but it hasn't changed since it was last read, so the user's name
  // stays.
  EXPECT_EQ(name_of_rex(), "Mina");
  daemon_.call("update_workspace_info", {{"workspaceId", found["Rex"]},
                                         {"name", "Max"},
                                         {"identity", {{"name", "Max"}, {"emoji", "🐶"}}}});
  EXPECT_EQ(name_of_rex(), "Max");
  // Asked twice, since the first start might save something that makes the second one go back to
  // the file.
  EXPECT_EQ(name_of_rex(), "Max");
  // Now the file itself names somebody else, and that wins over "Max".
  std::ofstream(base / "workspace/IDENTITY.md") << "---\nname: Tyro\n---\n";
  EXPECT_EQ(name_of_rex(), "Tyro");
  // The count goes on from "Assistant 3", and the language chooses the word before the number.
  EXPECT_EQ(create_assistant_workspace(daemon_.store, {}, "zh-TW").name, "助理 4");
}

TEST_F(WorkspaceCommandsTest, ASparkIsNoProjectOfTheUser) {
  // Lies where the store keeps its sparks, so open() can't be used: that makes directories under
  // the test's own root.
  const path spark = sparks_dir(daemon_.store.roots()) / "clock";
  std::filesystem::create_directories(spark);
  open("mine");
  const Json opened = daemon_.call("open_workspace", {{"path", spark.native()}});
  daemon_.call("set_active_workspace", {{"workspaceId", opened["id"]}});
  EXPECT_EQ(names_in(daemon_.call("get_opened_workspaces")), "mine clock ");
  // Opening and activating both would make a project recent, yet the spark is left out and only
  // "mine" is listed.
  EXPECT_EQ(names_in(daemon_.call("get_recent_workspaces")), "mine ");
}

TEST_F(WorkspaceCommandsTest, AWorktreeSharesTheDataOfItsProject) {
  const std::string main(*open("main")["id"].text());
  const std::string tree(*open("tree")["id"].text());
  // Writes the worktree straight into the record of "tree", then asks whose storage it uses. Each
  // call replaces the worktree of the call before.
  const auto project_of_tree = [&](const Json& worktree) {
    CatalogUpdate update = daemon_.store.begin_catalog_update();
    update.catalog.find(tree)->worktree = worktree;
    update.commit();
    return daemon_.store.resolve_project_storage_info(tree)->id;
  };
  EXPECT_EQ(project_of_tree({{"isMain", false}, {"mainWorkspaceId", main}}), main);
  // The main project is found by its path too, in the other spelling of the members and with a
  // slash at the end.
  EXPECT_EQ(project_of_tree({{"is_main", false}, {"mainRepoPath", place("main/")}}), main);
  // The text "false" isn't the boolean, so the record doesn't count as a linked worktree and keeps
  // its own storage.
  EXPECT_EQ(project_of_tree({{"isMain", "false"}, {"mainWorkspaceId", main}}), tree);
  EXPECT_EQ(project_of_tree({{"isMain", false}}), tree);
  // No workspace is known at "/r". The id then comes from the path, so the same path with blanks
  // around it, under the other spelling, has to give the same id.
  const std::string unknown = project_of_tree({{"isMain", false}, {"mainRepoPath", "/r"}});
  EXPECT_EQ(unknown, project_of_tree({{"isMain", false}, {"main_repo_path", " /r "}}));
  EXPECT_NE(unknown, tree);
}

TEST_F(WorkspaceCommandsTest, KnowsTheProjectOfALinkedWorktree) {
  const TestRepository repository;
  repository.write("file", "");
  repository.commit();
  const std::string tree = place("tree");
  // Makes a second working directory of the repository on a new branch "side". Only this one is
  // opened below.
  repository.git({"worktree", "add", "-q", "-b", "side", tree});
  const Json opened = daemon_.call("open_workspace", {{"path", tree}});
  EXPECT_EQ(opened["worktree"]["isMain"], false);
  EXPECT_EQ(opened["worktree"]["branch"], "side");
  const auto project =
      daemon_.store.resolve_project_storage_info(std::string(*opened["id"].text()));
  // The main repository was never opened, yet it is known as a project with an id of its own.
  EXPECT_EQ(project->root_path, repository.path());
  EXPECT_EQ(Json(project->id), opened["worktree"]["mainWorkspaceId"]);
  // Knowing the main project doesn't open it.
  EXPECT_EQ(daemon_.call("get_opened_workspaces").array()->size(), 1U);

  // The user changes it without us.
  repository.git({"-C", tree, "switch", "-q", "-c", "topic/new"});
  // The list is read first and the workspace opened again after it, so the first answer shows that
  // a mere query already sees the new branch.
  for (const Json& now : {daemon_.call("get_opened_workspaces").array()->front(),
                          daemon_.call("open_workspace", {{"workspaceId", opened["id"]}})}) {
    EXPECT_EQ(now["worktree"]["branch"], "topic/new");
  }
  repository.git({"-C", tree, "switch", "-q", "--detach"});
  // With a detached HEAD there is no branch, and the member is missing altogether rather than
  // null.
  EXPECT_EQ(daemon_.call("get_current_workspace")["worktree"].find("branch"), nullptr);
}

TEST_F(WorkspaceCommandsTest, PreparesWhereTheDataOfAnOpenedWorkspaceGo) {
  open("w");
  // Gives the directory where the data of this project belong, in which opening "w" must have left
  // its layout.
  const path root = settle_project_data(daemon_.store.roots(), place("w"));
  const auto state = read_json_file<Json>(root / "config/runtime_layout_state.json");
  ASSERT_TRUE(state);
  EXPECT_EQ((*state)["target_descriptor"], place("w"));
  EXPECT_TRUE(std::filesystem::is_directory(root / "snapshots/by_hash"));

  // Those of another machine's workspace are here as well.
  {
    CatalogUpdate update = daemon_.store.begin_catalog_update();
    // Put straight into the catalogue, as there is no machine to connect to. Host, port and root
    // are written untidily on purpose.
    update.catalog.workspaces["r"] = {
        .id = "r",
        .root_path = "//srv/app/",
        .workspace_kind = "remote",
        .metadata = Json{{"sshHost", " Box "}, {"connectionId", "ssh-u@box#22"}}};
    update.commit();
  }
  daemon_.call("open_workspace", {{"workspaceId", "r"}});
  // " Box " without its blanks and the 22 at the end of the connection id make "Box#22", and
  // "//srv/app/" has to lead to the same place as "/srv/app".
  const path there = settle_remote_data(daemon_.store.roots(), "Box#22", "/srv/app");
  EXPECT_EQ((*read_json_file<Json>(there / "config/runtime_layout_state.json"))["target_kind"],
            "remote_workspace_mirror");
}

// Each window has a daemon, and all share the file.
TEST_F(WorkspaceCommandsTest, EachWindowHasAProjectOfItsOwn) {
  Daemon other(files_ / "user");
  const auto active = [](Daemon& daemon) { return daemon.call("get_active_workspace")["name"]; };
  const Json mine = open("mine");
  other.call("open_workspace", {{"path", make("theirs").native()}});
  // The other daemon has opened its project since and saved it as the current one, but what is
  // active here stays.
  EXPECT_EQ(active(daemon_), "mine");
  EXPECT_EQ(active(other), "theirs");

  // What a window says of its project doesn't change where the next start begins.
  daemon_.call("update_workspace_info", {{"workspaceId", mine["id"]}, {"description", "Mine"}});
  Daemon next(files_ / "user");
  // A new daemon begins with the project opened last in any window. Describing "mine" saved the
  // file once more without changing that.
  EXPECT_EQ(active(next), "theirs");

  daemon_.call("close_workspace");
  EXPECT_EQ(active(other), "theirs");
  const Json opened = other.call("get_opened_workspaces");
  // The list of opened workspaces is shared, unlike the active one, so "mine" has gone from it
  // here as well.
  EXPECT_EQ(names_in(opened), "theirs ");
}

}  // namespace
}  // namespace brask
