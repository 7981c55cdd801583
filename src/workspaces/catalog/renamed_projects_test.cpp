/*
 * Renames, copies and replaces folders in a temporary directory, and checks that a project is
 * still found there with its first id and its own chats. The first test runs a table of small
 * scripts, in which some words stand for calls on the store and the rest goes to the shell. The
 * later tests handle what such a script can't say: a follower that throws halfway, data that moves
 * along with the home directory, and chats of two folders that come together. Where a moved folder
 * is opened again, its move is followed first.
 */
#include "workspaces/catalog/renamed_projects.h"

#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "base/async/cancel.h"
#include "base/failure.h"
#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/run.h"
#include "settings/chats_in_git.h"
#include "settings/moved_projects.h"
#include "settings/workspace_directories.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/catalog/runtime_layout.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// What the user does, and which of his projects a folder is when he opens it: each has one chat. Or
// he goes on to "work" in the chat of the project that was there.
struct Row {
  const char* about;
  // Steps are parted by ";", and a shell step gets a shell of its own in the home directory, so a
  // "cd" wouldn't last into the next. "open b 1" opens folder b and expects project 1 there;
  // "known b 1" expects it without opening anything.
  const char* steps;
};
// In the first row "open a 1" stores the new id of project 1. After "mv a b", "open b 1" has to
// find that same id with the root b, the name "b" and the single chat "1". A new number, as in
// "open a 2", stands for another project.
constexpr Row kRows[] = {
    {"another name, another folder, and back",
     "mkdir a; open a 1; mv a b; open b 1; mkdir c; mv b c/d; open c/d 1; mv c/d a; open a 1"},
    {"another project at the old name",
     "mkdir a; open a 1; mv a b; open b 1; mkdir a; open a 2; open b 1; open a 2"},
    {"the same, opened first", "mkdir a; open a 1; mv a b; mkdir a; open a 2; open b 1"},
    {"another project takes the old name",
     "mkdir a b; open a 1; open b 2; mv a c; mv b a; open a 2; open c 1"},
    {"into a folder of the old name",
     "mkdir a; open a 1; mv a b; mkdir a; mv b a/a; open a/a 1; open a 2"},
    {"put aside for a new clone, and for a copy",
     "git init -q o; echo 1 > o/f; git -C o add f; git -C o -c user.name=a -c user.email=a commit "
     "-q -m a; git clone -q o a; open a 1; mv a b; git clone -q o a; work a; open a 1; mv a c; "
     "cp -a c a; work a; open a 1"},
    {"restored from a backup", "mkdir a; open a 1; cp -r a b; rm -r a; mv b a; work a; known a 1"},
    {"another folder at the old name, while he works there",
     "mkdir a; open a 1; mv a b; mkdir a; work a; known b 1; open a 2"},
    {"the same with the folder around it, and one that is in its place",
     "mkdir -p x/a x/b; open x 1; open x/a 2; open x/b 3; mv x y; mkdir -p x/a; mv y/b x; "
     "work x/b; known x/b 3; work x/a; known y 1; known y/a 2"},
    {"put aside for what a stranger has made of it",
     "git init -q o; echo 1 > o/f; git -C o add f; git -C o -c user.name=a -c user.email=a commit "
     "-q -m a; git clone -q o a; cp -a a sent; open a 1; mv a b; mv sent a; open a 2; open b 1"},
    {"a redesign in a copy, or in another clone, takes the name of the old one",
     "git init -q o; git clone -q o a 2>&1; open a 1; cp -a a b; open b 2; mv a c; mv b a; open a "
     "2; "
     "open c 1; git clone -q o d 2>&1; open d 3; mv a e; mv d a; open a 3; open e 2; open c 1"},
    {"each has the name of the next, which was put aside",
     "mkdir a b c; open a 1; open b 2; open c 3; mv c d; mv b c; mv a b; open b 1; open c 2; "
     "open d 3; mv d a; mv c d; open d 2; open a 3"},
    {"two have each other's names, and three those of the next",
     "mkdir a b c; git -C a init -q; echo 1 > a/f; git -C a add f; git -C a -c user.name=a -c "
     "user.email=a commit -q -m a; git -C a worktree add -q tree 2>&1; open a 1; open b 2; open c "
     "3; "
     "mv a x; mv b a; mv x b; open a 2; known b 1; git -C b/tree status; "
     "mv a x; mv b a; mv c b; mv x c; open b 3; known a 1; known c 2; git -C a/tree status"},
    {"another place, where a link leads", "mkdir a; open a 1; mv a b; ln -s b a; open b 1"},
    {"made anew", "mkdir a; open a 1; rm -r a; mkdir a; open a 1"},
    {"a copy", "mkdir a; open a 1; cp -a a b; open b 2; rm -r a; open b 2; mv b c; open c 2"},
    {"two copies of one that is gone",
     "mkdir a; open a 1; cp -a a b; cp -a a c; rm -r a; open c 1; open b 2"},
    {"the folder around several, and one within another",
     "mkdir -p x/a x/b/in; open x/a 1; open x/b 2; open x/b/in 3; mv x y; open y/b/in 3; "
     "known y/a 1; known y/b 2; mv y/b y/c; open y/c 2; known y/c/in 3"},
    {"never opened, but worked in",
     "mkdir a b x; chat a 1; chat b 2; chat x 3; mkdir y; mv x y/z; open y/z 3; mv a c; mv b a; "
     "open a 2; open c 1"},
    {"worked in with an earlier version, which left its checkpoints there",
     "git init -q a; earlier a 1; git clone -q a c 2>&1; mv a b; open c 2; open b 1"},
    {"the same, and git has put their names into one file",
     "git init -q a; earlier a 1; git -C a pack-refs --all; mv a b; open b 1; git init -q a; open "
     "a 2"},
    {"the same, and still there beside a copy",
     "git init -q a; earlier a 1; cp -a a b; open b 2; open a 1"},
};

TEST(RenamedProjects, GoOn) {
  for (const Row& row : kRows) {
    SCOPED_TRACE(row.about);
    const TemporaryDirectory files;
    // Links in the temporary path are resolved, because expect compares these paths with the ones
    // that the store has kept.
    const fs::path home = fs::canonical(files.path()) / "home";
    fs::create_directory(home);
    WorkspaceStore store(StorageRoots::from_user_root(files / "data"));
    // An empty id means that the project has a chat, but hasn't been opened yet.
    std::map<std::string, std::string> ids;  // by the number of the project

    const auto run_line = [&](const std::string& line) {
      const Output done = run({.program = "sh", .arguments = {"-c", line}, .directory = home});
      ASSERT_TRUE(done.status.success()) << done.errors;
    };
    // Leaves a chat in the data of a folder without opening it. The current kind notes the
    // directory as well; the earlier kind has no such note, but a checkpoint in the folder's git
    // repository, named after the chat.
    const auto chat = [&](const fs::path& place, const std::string& project, bool is_earlier) {
      write_json_file(
          local_workspace_sessions_dir(store.roots(), place) / project / "metadata.json",
          Json{{"workspacePath", place.native()}});
      // Makes an empty entry if there is none, so that a later open doesn't write the chat again,
      // but still fills in the id.
      ids[project];
      if (!is_earlier) return note_directory(store.roots(), place);
      run_line("cd " + place.native() +
               " && echo 1 > f && git add f && git -c user.name=a -c user.email=a commit -q "
               "--allow-empty -m a && "
               "git update-ref " +
               checkpoint_names_of(project) + "0-before HEAD");
    };
    // The move is followed before the path is opened, so that the opening meets a project that is
    // already in its new place. Only the first id of a number is kept: if a later opening made a
    // new project, expect would notice, as it looks for the first.
    const auto open = [&](const fs::path& place, const std::string& project) {
      follow_renamed_projects(store, place, {});
      const WorkspaceInfoDto opened = open_workspace_path(store, place);
      prepare_runtime_layout(store.roots(), opened);
      if (!ids.contains(project)) chat(place, project, false);
      if (ids[project].empty()) ids[project] = opened.id;
    };
    const auto expect = [&](const fs::path& place, const std::string& project) {
      const auto known = store.find_workspace_any(ids[project]);
      ASSERT_TRUE(known);
      EXPECT_EQ(known->root_path, place);
      EXPECT_EQ(known->name, place.filename());
      std::string chats;
      for (const auto& it :
           fs::directory_iterator(local_workspace_sessions_dir(store.roots(), place))) {
        if (!it.is_directory()) continue;
        chats += it.path().filename();
        EXPECT_EQ((*read_json_file(it.path() / "metadata.json"))["workspacePath"], place.native());
      }
      // The names were strung together, so this fails for a missing chat as well as for one too
      // many: a chat of project 2 beside that of project 1 would give "12" or "21".
      EXPECT_EQ(chats, project);
    };

    std::istringstream steps(row.steps);
    for (std::string step; std::getline(steps >> std::ws, step, ';');) {
      SCOPED_TRACE(step);
      std::istringstream words(step);
      std::string what, place, project;
      words >> what >> place >> project;
      if (what == "open" || what == "known") {
        if (what == "open") open(home / place, project);
        expect(home / place, project);
      } else if (what == "work") {
        // The place it returns isn't looked at here. The "known" and "open" steps that come later
        // in the row show what has become of the projects.
        follow_missing_project(store, home / place, {});
      } else if (what == "chat" || what == "earlier") {
        chat(home / place, project, what == "earlier");
      } else {
        run_line(step);
      }
    }
  }
}

TEST(RenamedProjects, AreFollowedToTheEnd) {
  const TemporaryDirectory files;
  const fs::path home = fs::canonical(files.path()), before = home / "before", now = home / "now";
  fs::create_directory(before);
  WorkspaceStore store(StorageRoots::from_user_root(files / "data"));
  const WorkspaceInfoDto project = open_workspace_path(store, before);
  prepare_runtime_layout(store.roots(), project);
  // A second project, which the follower below can look at while the move of the first is under
  // way.
  const fs::path other = home / "other";
  fs::create_directory(other);
  prepare_runtime_layout(store.roots(), open_workspace_path(store, other));
  fs::rename(before, now);
  // Its daemon is killed in the middle of it.
  struct Killed {};
  const auto die = [](const ProjectMove&) { throw Killed(); };
  EXPECT_THROW(follow_renamed_projects(store, now, die), Killed);

  std::vector<std::string> followed, told;
  // Listens only from here on, so that told holds what is reported after the attempt that was cut
  // off.
  store.when_changed([&](const auto& id, const char*) { told.push_back(id.value()); });
  // Runs in the middle of a move and follows another directory from there. That would get stuck if
  // the move kept something locked that the inner call needs; the minute is the limit for it.
  const auto follow = [&](const ProjectMove& move) {
    followed.push_back(move.now);
    // Others are opened meanwhile.
    EXPECT_TRUE(
        within(std::chrono::minutes(1), [&] { follow_renamed_projects(store, other, {}); }));
  };
  // Either of these two calls may finish the move. Between them they have to tell the follower of
  // it exactly once.
  follow_moved_data(store, follow);
  follow_renamed_projects(store, now, follow);
  EXPECT_EQ(open_workspace_path(store, now).id, project.id);
  EXPECT_EQ(followed, std::vector{now.native()});
  EXPECT_EQ(told, std::vector{project.id});
}

// Each daemon is killed a little later. One of the names leaves no room for a longer one.
TEST(RenamedProjects, SwapTheirNamesInTheEnd) {
  struct Killed {};
  // 255 bytes are the longest name that common file systems take, so a name made by adding to this
  // one couldn't be created.
  const std::string longest(255, 'a');
  for (int steps = 0; steps < 3; ++steps) {
    SCOPED_TRACE(steps);
    const TemporaryDirectory files;
    const fs::path home = fs::canonical(files.path());
    WorkspaceStore store(StorageRoots::from_user_root(files / "data"));
    // Serves at the end for folders that exist, too: create_directory leaves those as they are,
    // and the id tells which project is there.
    const auto open = [&](const std::string& name) {
      fs::create_directory(home / name);
      const WorkspaceInfoDto project = open_workspace_path(store, home / name);
      prepare_runtime_layout(store.roots(), project);
      return project.id;
    };
    const std::string a = open(longest), b = open("b");
    // Project a goes aside to c, b takes the longest name, and a takes the name "b". So the
    // longest name has to lead to project b afterwards, and "b" to project a.
    fs::rename(home / longest, home / "c");
    fs::rename(home / "b", home / longest);
    fs::rename(home / "c", home / "b");
    // With steps at 0 it throws at its first call, with 1 at the second, with 2 at the third. So
    // the swap has to make at least three calls, though only two folders have changed places.
    const auto die = [left = steps](const ProjectMove&) mutable {
      if (left-- == 0) throw Killed();
    };
    EXPECT_THROW(follow_renamed_projects(store, home / longest, die), Killed);

    // What the next start does: first the data, then each folder as somebody opens it. The swap
    // has to come out whole wherever it was cut off.
    follow_moved_data(store, {});
    for (const std::string& name : {std::string("b"), longest})
      follow_renamed_projects(store, home / name, {});
    EXPECT_EQ(open(longest), b);
    EXPECT_EQ(open("b"), a);
  }
}

TEST(RenamedProjects, GoAlongWithTheHomeDirectoryOnce) {
  const TemporaryDirectory files;
  const fs::path before = fs::canonical(files.path()) / "jo", now = files / "joan";
  std::vector<std::string> followed;
  for (const fs::path& home : {before, now}) {
    // The first round makes the home directory with its data and one project. The second renames
    // it before opening a store there, so that this store finds the old paths in its data.
    if (home == now) fs::rename(before, now);
    WorkspaceStore store(StorageRoots::from_user_root(home / "data"));
    follow_moved_data(store, [&](const ProjectMove& move) { followed.push_back(move.before); });
    fs::create_directories(home / "app");
    prepare_runtime_layout(store.roots(), open_workspace_path(store, home / "app"));
    EXPECT_EQ(store.catalog_snapshot()->workspaces.size(), 1);
  }
  // Counted over both rounds, and for the project alone, as there may be other moves to tell of.
  EXPECT_EQ(std::ranges::count(followed, (before / "app").native()), 1);
}

// As long as somebody has worked with an earlier version, he may have gone on in the new folder.
TEST(RenamedProjects, GetTheirEarlierChatsAtTheFirstStart) {
  // Folder a is never made: it has only a chat and, further down, an entry in the catalog. Folder
  // b has a chat and an id of its own, and the checkpoint of the chat "old", which ties the two
  // together.
  const TemporaryDirectory files;
  const fs::path home = fs::canonical(files.path()), before = home / "a", now = home / "b";
  WorkspaceStore store(StorageRoots::from_user_root(home / "data"));
  const auto chat = [&](const fs::path& place, const char* id) {
    write_json_file(local_workspace_sessions_dir(store.roots(), place) / id / "metadata.json",
                    Json{{"workspacePath", place.native()}});
  };
  chat(before, "old");
  chat(now, "new");
  const Output made =
      run({.program = "sh",
           .arguments = {"-c",
                         "git init -q b; cd b; echo 1 > f; git add f; git -c user.name=a -c "
                         "user.email=a commit -q -m a; git update-ref " +
                             checkpoint_names_of("old") + "0-before HEAD"},
           .directory = home});
  // The shell gives the status of its last command. That is enough here, since git update-ref
  // needs the commit that HEAD names.
  ASSERT_TRUE(made.status.success()) << made.errors;
  const std::string id = open_workspace_path(store, now).id;
  {
    // The entry is put in directly, because there is no folder a to open. The block ends the
    // update before the data is followed.
    CatalogUpdate update = store.begin_catalog_update();
    update.catalog.workspaces["before"] = {.id = "before", .name = "a", .root_path = before};
    update.commit();
  }
  follow_moved_data(store, {});
  // The folder that exists keeps its id, and the chat of the other one joins its own.
  EXPECT_EQ(open_workspace_path(store, now).id, id);
  const fs::path chats = local_workspace_sessions_dir(store.roots(), now);
  EXPECT_TRUE(fs::exists(chats / "new/metadata.json"));
  EXPECT_EQ((*read_json_file(chats / "old/metadata.json"))["workspacePath"], now.native());
}

}  // namespace
}  // namespace brask
