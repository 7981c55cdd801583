/*
 * Checks that the data of workspaces are found and brought along when the layout on disk changes,
 * when a project moves behind a link, and when several tasks want the same data at once. The tests
 * build a small tree in a temporary directory, drop marker files with put, call the functions that
 * settle or follow a project, and look with is_at where the markers ended up. The key of a local
 * path depends on where it leads at that moment, so in the tests with links it matters whether a
 * place is computed before or after a rename.
 */
#include "settings/workspace_directories.h"

#include <gtest/gtest.h>
#include <sys/xattr.h>

#include <fstream>
#include <string>
#include <vector>

#include "base/async/task.h"
#include "base/files/file_lock.h"
#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "settings/directory_identity.h"
#include "settings/earlier_layouts.h"
#include "settings/moved_projects.h"
#include "settings/project_move.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

class WorkspaceDirectories : public testing::Test {
 protected:
  // A file that shows where its directory has gone.
  static void put(const fs::path& directory) {
    fs::create_directories(directory);
    std::ofstream(directory / "file") << "data";
  }
  // Looks for the marker and not for the directory, so an empty directory left behind or made too
  // early doesn't count as moved data.
  static bool is_at(const fs::path& directory) { return fs::exists(directory / "file"); }

  // The order of these members matters: roots_ is made from the path of files_, and the two paths
  // below from roots_. Each test gets a fixture of its own, and so an empty tree.
  const TemporaryDirectory files_;
  const StorageRoots roots_ = StorageRoots::from_user_root(files_.path());
  const fs::path projects_ = roots_.product_home_dir / "projects";
  const fs::path mirrors_ = roots_.product_home_dir / "remote_ssh";
};

TEST_F(WorkspaceDirectories, FindWhatOlderVersionsWrote) {
  // The longest name has 120 characters: 120 letters stay as they are, while 130 are cut to 107, a
  // dash and 12 digits, which makes 120 again.
  const std::string a107(107, 'a');
  const std::vector<std::pair<std::string, std::string>> local = {
      {"/no/My App", "no-my-app"},
      {"///", "workspace"},
      {"/no/caf\u00e9/x", "no-caf--x"},
      {"/" + std::string(120, 'a'), std::string(120, 'a')},
      {"/" + std::string(130, 'a'), a107 + "-bf0657bbd27b"},
  };
  for (const auto& [workspace, name] : local) {
    EXPECT_EQ(older_project_data(roots_, workspace) / "sessions", projects_ / name / "sessions");
  }
  // A ".." takes away the part before it and is dropped at the top, so "/a/../../b" is just "b".
  // With blanks around it, it is no way up but a name, written "_dotdot_"; a part of blanks
  // becomes "_", and a path with nothing left "_root".
  const std::vector<std::pair<std::string, std::string>> remote = {
      {"/home/dev/../app", "home/app"},
      {"/home/dev/../ops/./my app/", "home/ops/my app"},
      {"/a/../../b", "b"},
      {"/a/ .. /b", "a/_dotdot_/b"},
      {"/a/ /b", "a/_/b"},
      {"/", "_root"},
      {"/..", "_root"},
      {"", "_root"},
  };
  for (const auto& [workspace, path] : remote) {
    // The host is trimmed and put in lower case, and its slash becomes a dash.
    EXPECT_EQ(older_remote_data(roots_, " Dev/Box ", workspace) / "sessions",
              mirrors_ / "dev-box" / path / "sessions");
  }
}

TEST_F(WorkspaceDirectories, MoveOlderDirectoriesOnce) {
  put(projects_ / "no-app" / "sessions");
  const auto now = local_workspace_sessions_dir(roots_, "/no/app").parent_path();
  EXPECT_EQ(settle_project_data(roots_, "/no/app"), now);
  EXPECT_TRUE(is_at(now / "sessions"));

  put(projects_ / "no-app" / "sessions");  // by an older version that still runs
  // The new place exists by now, so what turns up under the old name stays there and isn't mixed
  // in.
  EXPECT_EQ(settle_project_data(roots_, "/no/app"), now);
  EXPECT_TRUE(is_at(projects_ / "no-app" / "sessions"));

  put(roots_.user_data_dir / "miniapps" / "clock");
  EXPECT_EQ(settle_sparks(roots_), roots_.user_data_dir / "sparks");
  EXPECT_TRUE(is_at(sparks_dir(roots_) / "clock"));
}

// As when somebody moves his home directory to a larger disk, and leaves a link.
TEST_F(WorkspaceDirectories, GoAlongWithAProjectThatHasMoved) {
  // The first pass finds nothing at the new place, the second finds data there that have to be
  // merged. Each has a home of its own, so that the first leaves nothing for the second.
  for (const bool has_others : {false, true}) {
    const fs::path home = files_.path() / (has_others ? "b" : "a"), app = home / "app";
    fs::create_directories(app);
    // Has to be computed before the rename. Once the link is there, the same call would follow it
    // and give the new key.
    const fs::path before = local_workspace_sessions_dir(roots_, app);
    put(before / "one");
    put(before.parent_path() / "config");
    put(before.parent_path() / ".brask/memory");
    const fs::path disk = home.string() + " disk";
    fs::rename(home, disk);
    fs::create_directory_symlink(disk, home);
    const fs::path now = local_workspace_sessions_dir(roots_, disk / "app");
    // Were both places the same, the checks below would pass without any move.
    ASSERT_NE(now, before);
    if (has_others) put(now / "two");
    // Now ".brask" is on both sides, so it can't simply be moved as a whole: "memory" has to get
    // into a directory that already holds something.
    if (has_others) put(now.parent_path() / ".brask/memory.history");

    follow_project(roots_, app, disk / "app");
    EXPECT_TRUE(is_at(now / "one"));
    EXPECT_TRUE(is_at(now.parent_path() / ".brask/memory"));
    EXPECT_EQ(is_at(now / "two"), has_others);
    EXPECT_FALSE(fs::exists(before));
    // The old path leads through the link to the new place, so settling it must find the data
    // there.
    EXPECT_EQ(settle_project_data(roots_, app), now.parent_path());
  }
}

TEST_F(WorkspaceDirectories, LeaveAProjectAloneWhosePathOnlyLooksLikeAnother) {
  const fs::path app = files_.path() / "a/app", elsewhere = files_.path() / "x/y";
  fs::create_directories(app);
  fs::create_directories(elsewhere);
  fs::create_directory_symlink(elsewhere, files_.path() / "a/link");
  const fs::path sessions = local_workspace_sessions_dir(roots_, app);
  put(sessions);
  // On disk "a/link" leads to "x/y", so this path means "x/app". Read as text it would be "a/app",
  // the project whose sessions must stay.
  const fs::path odd = files_.path() / "a/link/../app";
  // At first "x/app" is missing and the path can't be resolved; in the second pass it can. Neither
  // may lead to the sessions of "a/app".
  for (const bool is_there : {false, true}) {
    if (is_there) fs::create_directory(files_.path() / "x/app");
    EXPECT_NE(settle_project_data(roots_, odd), sessions.parent_path());
    EXPECT_NE(older_project_data(roots_, odd) / "sessions", sessions);
    EXPECT_TRUE(is_at(sessions));
  }
}

// Its old name may be wanted for something else.
TEST_F(WorkspaceDirectories, StayWhenALinkLeadsToAnotherProject) {
  const fs::path site = files_.path() / "site", other = files_.path() / "other";
  fs::create_directory(site);
  fs::create_directory(other);
  const fs::path sessions = local_workspace_sessions_dir(roots_, site);
  put(sessions / "one");
  settle_project_data(roots_, site);
  const fs::path renamed = files_.path() / "renamed";
  fs::rename(site, renamed);
  // The path is the one the sessions were made for, but it now leads to a different directory,
  // which must not inherit them.
  fs::create_directory_symlink(other, site);
  EXPECT_NE(settle_project_data(roots_, site), sessions.parent_path());
  EXPECT_TRUE(is_at(sessions / "one"));

  fs::remove(site);
  // Now the same path leads to the very directory that was renamed above, so this time the
  // sessions have to come along.
  fs::create_directory_symlink(renamed, site);
  EXPECT_TRUE(is_at(settle_project_data(roots_, site) / "sessions/one"));
  EXPECT_FALSE(fs::exists(sessions));
}

// There a directory has another number, and the new place may have chats already.
TEST_F(WorkspaceDirectories, KnowAProjectOnAnotherDisk) {
  const fs::path site = files_.path() / "site", moved = files_.path() / "moved",
                 other = files_.path() / "other";
  for (const fs::path& place : {site, moved, other}) fs::create_directory(place);
  const fs::path data = local_workspace_sessions_dir(roots_, site).parent_path();
  put(data / "sessions/one");
  // From a path to itself nothing moves. The call is made for the note in "directory", which is
  // read back as three words: device, number and mark.
  follow_project(roots_, site, site);
  std::string device, number, mark;
  std::ifstream(data / "directory") >> device >> number >> mark;
  if (mark.empty()) GTEST_SKIP() << "this disk takes no attributes";
  // Changes the device in the note and keeps the rest, as if the project had been on another disk.
  // Only the mark can tell it now.
  std::ofstream(data / "directory") << "1 " << number << " " << mark << "\n";
  fs::remove(site);
  // The directory without the mark has to come first: had the data already moved, nothing would be
  // left to show that it doesn't get them.
  for (const fs::path& place : {other, moved}) {
    put(local_workspace_sessions_dir(roots_, place) / "two");
    if (place == moved) {
      // Does by hand what a copy that keeps attributes would do: the directory is a new one, but
      // bears the mark of the old.
      ASSERT_EQ(::setxattr(place.c_str(), "user.brask.project", mark.data(), mark.size(), 0), 0);
    }
    fs::create_directory_symlink(place, site);
    follow_project(roots_, site, place);
    EXPECT_EQ(is_at(local_workspace_sessions_dir(roots_, place) / "one"), place == moved);
    fs::remove(site);
  }
}

// An archive may bring any mark along, and a note with a blank in it would say something else.
TEST_F(WorkspaceDirectories, NoteAProjectAsItIsWhateverItsMark) {
  const fs::path site = files_.path() / "site";
  fs::create_directory(site);
  // The mark is three bytes with a blank in the middle. Where the disk takes no attributes there
  // is nothing to test.
  if (::setxattr(site.c_str(), "user.brask.project", "- 0", 3, 0) != 0) GTEST_SKIP();
  const fs::path data = local_workspace_sessions_dir(roots_, site).parent_path();
  put(data);
  note_identity(data, site);
  EXPECT_EQ(noted_identity(data), identity_of(site));
}

// Who brings a single chat from one project to the other has to lock both as well.
TEST_F(WorkspaceDirectories, AreLockedInOneOrder) {
  const fs::path one = files_.path() / "one", other = files_.path() / "other";
  // Which path is smaller depends on the keys. With both directions, the source is the smaller one
  // in one pass and the target in the other.
  for (const auto& [before, now] : {std::pair(one, other), std::pair(other, one)}) {
    const fs::path from = local_workspace_sessions_dir(roots_, before),
                   to = local_workspace_sessions_dir(roots_, now);
    put(from / "chat");
    put(to);
    auto first = std::optional(lock_json_file(std::min(from, to) / ".index"));
    Task<> moving = spawn([&] { take_along(roots_, ProjectMove{before, now}); });
    // Gives the task time to reach its first lock. If this is too short, a wrong order may go
    // unnoticed, but a right one never fails.
    sleep_for(std::chrono::milliseconds(50));
    // The task should be waiting for the smaller path, held here, and not have touched the
    // greater. The lock taken by this check is given back at the end of the statement, before the
    // task goes on.
    EXPECT_TRUE(FileLock::try_acquire(std::max(from, to) / ".index.lock"));
    first.reset();
    moving.join();
    EXPECT_TRUE(is_at(to / "chat"));
  }
}

// Names that aren't English had the same directory.
TEST_F(WorkspaceDirectories, LeaveTheSessionsOfOtherProjects) {
  const auto older_sessions = older_project_data(roots_, "/no/项目") / "sessions";
  // The test rests on this: both projects had one directory, and only the metadata of a session
  // tell whose it is.
  ASSERT_EQ(older_sessions, older_project_data(roots_, "/no/数据") / "sessions");
  const auto put_session = [&](const char* id, const std::string& workspace) {
    put(older_sessions / id);
    std::ofstream(older_sessions / id / "metadata.json")
        << R"({"workspacePath": ")" << workspace << "\"}";
  };
  put_session("a", "/no/项目");
  put_session("b", "/no/数据");
  // Belongs to neither project, yet the shared directory has to be gone in the end, so this
  // session must not keep it there.
  put_session("c", "/elsewhere/tree");
  EXPECT_TRUE(shares_legacy_sessions(roots_, "/no/数据"));

  const auto empty = settle_project_data(roots_, "/no/文件");
  EXPECT_FALSE(is_at(empty / "sessions/a") || is_at(empty / "sessions/b"));
  const auto data = settle_project_data(roots_, "/no/数据");
  EXPECT_TRUE(is_at(data / "sessions/b"));
  const auto project = settle_project_data(roots_, "/no/项目");
  EXPECT_TRUE(is_at(project / "sessions/a"));
  EXPECT_FALSE(fs::exists(older_sessions));
}

TEST_F(WorkspaceDirectories, MoveRemoteDataWithoutTheWorkspacesBelow) {
  const auto older = mirrors_ / "box" / "srv";
  put(older / "sessions");
  put(older / "plans");
  // Remote paths were mirrored as directories, so the data of "/srv/app" lie inside those of
  // "/srv" and must not go along with them.
  put(older / "app" / "sessions");
  const auto now = remote_project_data(roots_, "box", "/srv");

  std::vector<Task<fs::path>> tasks;
  for (int i = 0; i < 8; ++i) {
    // All eight ask at once, with another spelling of host and path, and each has to get the same
    // place. They refer to the fixture, so they are joined before the test ends.
    tasks.push_back(spawn([&] { return settle_remote_data(roots_, "Box", "/srv/"); }));
  }
  for (auto& task : tasks) EXPECT_EQ(task.join(), now);
  EXPECT_TRUE(is_at(now / "sessions") && is_at(now / "plans"));
  EXPECT_TRUE(is_at(older / "app" / "sessions"));

  settle_remote_data(roots_, "box", "/srv/app");
  EXPECT_FALSE(fs::exists(older / "app"));
}

TEST_F(WorkspaceDirectories, KeepRemoteDataTogetherWhenTheyCantMove) {
  const auto older = mirrors_ / "box" / "srv";
  put(older / "sessions");
  put(older / "plans");
  const auto now = remote_project_data(roots_, "box", "/srv");

  // "sessions" can go there, but "plans" would have to move into itself.
  fs::create_directories(older / "plans" / "inside");
  fs::create_directory_symlink(older / "plans" / "inside", projects_);
  // All or nothing: "sessions" must be back, or still be, at the old place when "plans" can't
  // follow, because one answer has to hold for both.
  EXPECT_EQ(settle_remote_data(roots_, "box", "/srv"), older);
  EXPECT_TRUE(is_at(older / "sessions") && is_at(older / "plans"));

  // Removes the link only, not the directory it leads to, so that put can make a real one in its
  // place.
  fs::remove(projects_);
  // Another obstacle: the new place has "plans" of its own, which must neither be replaced nor
  // mixed with the older ones.
  put(now / "plans");
  EXPECT_EQ(settle_remote_data(roots_, "box", "/srv"), older);
  EXPECT_TRUE(is_at(older / "sessions") && is_at(older / "plans") && is_at(now / "plans"));
}

}  // namespace
}  // namespace brask
