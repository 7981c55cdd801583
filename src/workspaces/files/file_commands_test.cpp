/*
 * Sends commands by name through a router to real files in a temporary directory, then compares
 * the answers and what is left on disk. `call` puts the path of that directory in for `$` and
 * turns it back into `$` in the answer, so the expected texts hold wherever the directory lies.
 * Each test gets a fixture and a directory of its own. The user id, the limit on file sizes and
 * PATH belong to the whole process instead, so the code that changes them here also puts them
 * back.
 */
#include "workspaces/files/file_commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <set>

#include "base/async/parallel.h"
#include "base/async/task.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/files/unfinished_path.h"
#include "base/git/tree_lock.h"
#include "settings/assistant_workspaces.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/catalog/renamed_projects.h"
#include "workspaces/catalog/runtime_layout.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/commands.h"
#include "workspaces/files/attachments.h"
#include "workspaces/files/file_routing.h"

namespace brask {
namespace {

using std::filesystem::path;

// The order of the members matters: the stores and the routing are built from those above them,
// and the router, whose handlers refer to both, is declared later and so destroyed earlier.
class FileCommandsTest : public testing::Test {
 protected:
  FileCommandsTest() {
    // All these commands share one router, so tests can also call some that `add_file_commands`
    // doesn't know, such as `list_directory_files`.
    add_file_commands(router_, routing_, workspaces_);
    add_explorer_commands(router_, routing_, workspaces_);
    add_attachment_commands(router_, files_ / "images", activity_);
    add_html_preview_commands(router_, routing_, workspaces_, remote_);
    // Most tests work in `w`, while `user` is the root that the stores below keep their state in.
    std::filesystem::create_directory(files_ / "w");
    std::filesystem::create_directory(files_ / "user");
  }

  // `params` with "$" for the directory of the test.
  std::string call(const std::string& method, std::string params) {
    const std::string root = files_.path();
    // Starts from the front again after each replacement until no `$` is left. So `$` can't be
    // used for anything else in `params`, and the path of the directory must not contain one, or
    // this would go on for ever.
    for (std::size_t at; (at = params.find('$')) != params.npos;) params.replace(at, 1, root);
    const Reply reply = router_.dispatch(method, parse_json(params), events_);
    // A failure comes back as its bare message and a result as JSON. Text that was read thus
    // stands in quotes, as in "\"new\"", and can't be taken for a message.
    const auto* error = std::get_if<RpcError>(&reply);
    std::string answer = error ? error->message : write_json(std::get<Json>(reply));
    for (std::size_t at; (at = answer.find(root)) != answer.npos;) {
      answer.replace(at, root.size(), "$");
    }
    return answer;
  }
  // Makes the folders above the file too. The default text has four bytes, which the listing test
  // counts on.
  void put(const std::string& name, const std::string& text = "text") {
    std::filesystem::create_directories((files_ / name).parent_path());
    replace_file(files_ / name, text);
  }
  // The system lists a directory in no certain order, so the set sorts the names by their bytes. A
  // space follows each name, also the last; an empty directory gives an empty string.
  std::string names_in(const std::string& directory) {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(files_ / directory)) {
      names.insert(entry.path().filename());
    }
    std::string all;
    for (const auto& name : names) all += name + " ";
    return all;
  }

  const TemporaryDirectory files_;
  const StorageRoots roots_ = StorageRoots::from_user_root(files_ / "user");
  WorkspaceStore workspaces_{roots_};
  // Tests write this very file as `user/workspace_ext_state.json` to declare workspaces remote.
  WorkspaceExtState remote_{roots_.user_root / "workspace_ext_state.json"};
  std::string renamed_;
  // Just the last callback does something: it notes a line "old new" in `renamed_` for each
  // reported move, relative to the directory of the test.
  const FileRouting routing_{workspaces_,
                             remote_,
                             nullptr,
                             [](const auto&) { return nullptr; },
                             [](const auto&) {},
                             [this](const path& from, const path& to) {
                               renamed_ += from.lexically_relative(files_.path()).string() + " " +
                                           to.lexically_relative(files_.path()).string() + "\n";
                             }};
  Activity activity_;
  Router router_;
  const EventBus events_{64};
};

// Four threads share eight saves that all carry the hash of "old". The first to write changes the
// text, and from then on the hash fits no more, so the other seven must be refused.
TEST_F(FileCommandsTest, OfTwoSavesBasedOnOneTextASingleOneWins) {
  put("w/f", "old");
  // Ends inside the string of `content`; each call adds its text, the quote and the brace.
  const std::string params =
      R"({"filePath": "$/w/f", "expectedHash": ")" + to_hex(sha256("old")) + R"(", "content": ")";
  std::atomic<int> next = 0, saved = 0;
  in_parallel(4, [&] {
    for (int at; (at = next++) < 8;) {
      const std::string answer = call("write_file_content", params + std::to_string(at) + "\"}");
      if (answer == "null") {
        ++saved;
      } else {
        EXPECT_EQ(answer, "FILE_CONFLICT: File changed after it was read; refresh before saving");
      }
    }
  });
  EXPECT_EQ(saved, 1);
  // No temporary file of the refused saves may stay beside `f`.
  EXPECT_EQ(names_in("w"), "f ");

  // A hash of an earlier text says that the file was there, so a file removed since then is a
  // conflict and isn't made anew.
  std::filesystem::remove(files_ / "w/f");
  EXPECT_EQ(call("write_file_content", params + "new\"}"),
            "FILE_CONFLICT: File was removed after it was read");
  // An empty hash stands for "no file yet". The first save therefore works and makes the folder
  // `d` as well, while the same request again finds a file and is refused.
  const std::string new_file = R"({"path": "$/w/d/f", "expectedHash": "", "content": "new"})";
  EXPECT_EQ(call("write_file_content", new_file), "null");
  EXPECT_EQ(call("write_file_content", new_file),
            "FILE_CONFLICT: File already exists; refresh before replacing it");
  EXPECT_EQ(call("read_file_content", R"({"path": "$/w/d/f"})"), "\"new\"");
}

TEST_F(FileCommandsTest, ShowsNoDiskImageAsText) {
  put("w/image");
  // Grows the file to 2 MiB. After the four letters of "text" there are just zero bytes, which
  // take hardly any room on most disks.
  std::filesystem::resize_file(files_ / "w/image", 2 << 20);
  EXPECT_EQ(call("read_file_content", R"({"path": "$/w/image"})"), "The file is no text");
}

// A folder from a Mac has another name than the one that a keyboard writes.
TEST_F(FileCommandsTest, MakesNoSecondFolderThatLooksAlike) {
  // Both look the same, but the first has one code point for the letter and the second a plain u
  // with a combining mark after it. Linux takes them for two different names.
  const std::string typed = "M\u00FCller", from_mac = "Mu\u0308ller";
  put("w/" + from_mac + "/a");
  // Leaves the JSON open after the path, so that callers can close it or add further members.
  const auto at = [&](const std::string& name) { return R"({"path": "$/w/)" + typed + name; };
  call("create_directory", at("\"}"));
  EXPECT_EQ(call("write_file_content", at(R"(/b", "content": "2"})")), "null");
  EXPECT_EQ(call("read_file_content", at("/a\"}")), "\"text\"");
  // Nothing was made under the typed name, and `b` has gone into the folder that was there
  // already.
  EXPECT_EQ(names_in("w"), from_mac + " ");
  EXPECT_EQ(names_in("w/" + from_mac), "a b ");
  // Unless he copies one there.
  put("o/" + typed + "/c");
  call("paste_files", R"({"sourcePaths": ["$/o/)" + typed + R"("], "targetDirectory": "$/w"})");
  // Pasting a folder whose name looks alike doesn't merge the two. The copy gets a number, after
  // the spelling that was there first.
  EXPECT_EQ(names_in("w"), from_mac + " " + from_mac + " (1) ");
}

// As archives from a Chinese Windows have them. Of two that are told alike nobody knows which.
TEST_F(FileCommandsTest, FindsFilesWhoseNamesAreNoUtf8) {
  // None of these bytes can begin a character in UTF-8, so each is shown as one U+FFFD. The first
  // name becomes two of them, and the other two names become three each and can't be told apart.
  for (const char* name : {"w/\xB1\xA8", "w/\xB1\xA8\xB1", "w/\xA8\xB1\xA8"}) put(name);
  const std::tuple<const char*, const char*, const char*> steps[] = {
      {"read_file_content", R"({"path": "$/w/\ufffd\ufffd"})", "\"text\""},
      {"rename_file", R"({"from": "$/w/\ufffd\ufffd", "to": "$/w/报"})", "null"},
      {"delete_file", R"({"path": "$/w/\ufffd\ufffd\ufffd"})",
       "File does not exist: '$/w/\uFFFD\uFFFD\uFFFD'"},
  };
  for (const auto& [method, params, answer] : steps) EXPECT_EQ(call(method, params), answer);
  // The file with two bytes was found and renamed. Three replacement characters fit two files, so
  // neither was deleted.
  EXPECT_EQ(names_in("w"), "\xA8\xB1\xA8 \xB1\xA8\xB1 报 ");
}

// A window may not know yet that somebody has renamed the folder.
TEST_F(FileCommandsTest, MakesNoFolderAnewThatAProjectHasLeft) {
  put("w/f");
  prepare_runtime_layout(roots_, open_workspace_path(workspaces_, files_ / "w"));
  // Three ways of writing below the old folder get the same answer, and none of them may bring the
  // folder back.
  const auto expect_refused = [&](const std::string& answer) {
    EXPECT_EQ(call("write_file_content", R"({"filePath": "$/w/f", "content": "1"})"), answer);
    EXPECT_EQ(call("create_file", R"({"path": "$/w/new"})"), answer);
    EXPECT_EQ(call("create_directory", R"({"path": "$/w/a/b"})"), answer);
    EXPECT_FALSE(std::filesystem::exists(files_ / "w"));
  };
  std::filesystem::rename(files_ / "w", files_ / "now");
  expect_refused("The folder $/w is $/now now. Open it there");
  // The answer must stay the same once the store has followed the project to its new place.
  follow_renamed_projects(workspaces_, files_ / "now", {});
  expect_refused("The folder $/w is $/now now. Open it there");
  EXPECT_EQ(call("write_file_content", R"({"filePath": "$/now/a/b", "content": "1"})"), "null");

  std::filesystem::create_directory(files_ / "away");
  // Now the project has left its second place as well, and this time its new one isn't known. The
  // answer can't name it and asks for the disk instead.
  std::filesystem::rename(files_ / "now", files_ / "away/now");
  EXPECT_EQ(call("create_directory", R"({"path": "$/now/a"})"),
            "The folder $/now isn't there. Is its disk connected?");
  // Something else may get the old name.
  EXPECT_EQ(call("create_directory", R"({"path": "$/w"})"), "null");
  // Once a folder has been made at the old path on purpose, writing below it is allowed again.
  EXPECT_EQ(call("write_file_content", R"({"filePath": "$/w/a/b", "content": "1"})"), "null");
}

// Git has looked already which files have changed, and writes over all others.
TEST_F(FileCommandsTest, SavesWhenACheckoutInAnotherWindowHasEnded) {
  // Git takes a directory for a repository if it has `HEAD`, `objects` and `refs`, so no git
  // program is needed here.
  put("w/.git/HEAD", "ref: refs/heads/main\n");
  for (const char* name : {"objects", "refs"}) {
    std::filesystem::create_directories(files_ / "w/.git" / name);
  }
  // The exclusive lock plays the part of a checkout that is under way in another window.
  auto checkout = lock_tree(files_ / "w", FileLockMode::exclusive, "");
  ASSERT_TRUE(checkout);
  // Runs beside the test, since the save has to wait for a lock that the test itself gives up
  // further down.
  auto save = spawn([&] {
    return call("write_file_content",
                R"({"workspacePath":"$/w","filePath":"$/w/a","content":"mine"})");
  });
  // Gives the save time to go wrong. If it didn't wait for the lock, the file would be there by
  // now.
  sleep_for(std::chrono::milliseconds(200));
  EXPECT_FALSE(std::filesystem::exists(files_ / "w/a"));
  // The checkout writes the same file before it ends. Had the save come first, its text would be
  // lost here; as it comes after, "mine" is what remains.
  put("w/a", "git's");
  checkout.reset();
  EXPECT_EQ(save.join(), "null");
  EXPECT_EQ(read_file(files_ / "w/a"), "mine");
}

// An editor may save a file right before it is renamed.
TEST_F(FileCommandsTest, RenamesAFileWhenItIsSaved) {
  // Only the places in the queue are tested: no command runs, and the paths needn't exist. The
  // rename names the file of the save as its old path, so it can't be taken until the save is let
  // go.
  auto save = router_.line_up("write_file_content", {{"filePath", "/w/a"}});
  const auto rename = router_.line_up("rename_file", {{"oldPath", "/w/a"}, {"newPath", "/w/b"}});
  ASSERT_TRUE(save && rename);
  EXPECT_FALSE(rename->try_take());
  save.reset();
  EXPECT_TRUE(rename->try_take());
}

// The index counts bytes from 0. In the second case E2 opens a sequence of three bytes and 82 goes
// on with it, but `z` doesn't, so two bytes are invalid. In the third, C3 A9 is a whole character
// and the C3 after it has nothing to follow, so the text breaks off at index 2.
TEST_F(FileCommandsTest, SaysWhereAFileIsNoText) {
  const std::pair<const char*, const char*> cases[] = {
      {"a\xFF", "invalid utf-8 sequence of 1 bytes from index 1"},
      {"a\xE2\x82z", "invalid utf-8 sequence of 2 bytes from index 1"},
      {"\xC3\xA9\xC3", "incomplete utf-8 byte sequence from index 2"},
  };
  for (const auto& [bytes, failure] : cases) {
    put("w/f", bytes);
    EXPECT_EQ(call("read_file_content", R"({"path": "$/w/f"})"), failure);
  }
  // The file still has the three bytes of the last case, C3 A9 C3. Base64 carries them as they
  // are, whether they are text or not.
  EXPECT_EQ(call("read_file_content", R"({"path": "$/w/f", "encoding": "base64"})"), "\"w6nD\"");
}

TEST_F(FileCommandsTest, NothingOfAnotherMachineTouchesThisOne) {
  // The same path exists here and belongs to a remote workspace as well, so a command that isn't
  // sent there would change this file.
  put("srv/a", "mine");
  const std::string remote = R"({"remoteWorkspaces": {"r": {"rootPath": ")" +
                             (files_ / "srv").string() + R"(", "connectionId": "c"}}})";
  put("user/workspace_ext_state.json", remote);
  // Commands that can work over SSH get as far as the missing connection, and others are refused
  // by name. Either way nothing may be done here instead.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"copy_file", R"({"from": "$/srv/a", "to": "$/srv/b"})",
       "'copy_file' is not supported for SSH workspaces"},
      {"delete_file", R"({"path": "$/srv/a"})", "SSH 'c': SSH connection 'c' is not connected"},
      {"write_file_content", R"({"workspaceId": "r", "request": {"path": "a", "content": "x"}})",
       "SSH 'c': SSH connection 'c' is not connected"},
      {"compress_path", R"({"path": "$/srv"})",
       "'compress_path' is not supported for SSH workspaces"},
      {"scan_workspace_info", R"({"workspaceId": "r"})",
       "'scan_workspace_info' is not supported for SSH workspaces"},
      {"scan_workspace_info", R"({"workspaceId": "?"})", "Workspace not found: '?'"},
      {"read_file_content", R"({"workspaceId": "r", "request": {"workspaceId": "s"}})",
       "Conflicting outer and inner 'workspaceId'"},
  };
  for (const auto& [method, params, failure] : cases) EXPECT_EQ(call(method, params), failure);
  EXPECT_EQ(names_in("srv"), "a ");
  EXPECT_EQ(read_file(files_ / "srv/a"), "mine");

  // A workspace here may have the name of one there.
  put("srv/b.txt");
  {
    CatalogUpdate update = workspaces_.begin_catalog_update();
    // A workspace of this machine with the same root as the remote one. From here on the path
    // counts as local.
    update.catalog.workspaces["here"] = {.root_path = files_ / "srv"};
    update.commit();
  }
  EXPECT_EQ(call("list_directory_files", R"({"path": "$/srv"})"), R"(["a","b.txt"])");

  // Nor is an assistant anywhere else when a directory around him is open there.
  put("user/workspace_ext_state.json",
      R"({"remoteWorkspaces": {"r": {"rootPath": "/", "connectionId": "c"}}})");
  // The remote root `/` contains every path, yet the folder of the assistants stays local, while
  // `w` is still looked for on the other machine.
  const auto notes = assistant_workspace_base_dir(roots_) / "new/notes";
  put(notes.lexically_relative(files_.path()), "mine");
  EXPECT_EQ(call("read_file_content", R"({"path": ")" + notes.string() + "\"}"), "\"mine\"");
  EXPECT_EQ(call("delete_file", R"({"path": "$/w"})"),
            "SSH 'c': SSH connection 'c' is not connected");

  // The rest of the file has no say in that.
  put("user/workspace_ext_state.json",
      R"({"openedOrder": "x", "remoteWorkspaces": {"r": {"rootPath": "/", "connectionId": "c"}}})");
  // `openedOrder` should be a list and is a string here. That must not make the remote workspaces
  // unknown, or `w` would be deleted on this machine.
  EXPECT_EQ(call("delete_file", R"({"path": "$/w"})"),
            "SSH 'c': SSH connection 'c' is not connected");
  // Changing another member and saving the state must not lose the remote workspaces either.
  remote_.change([](auto& state) { state.opened_order = {"r"}; });
  EXPECT_TRUE(remote_.get()->remote_workspaces.contains("r"));

  // As long as nobody knows which workspaces are remote, only those that are known to be here count
  // as local.
  put("user/workspace_ext_state.json", "{");
  put("srv2/a", "mine");
  // With the state unreadable, neither the path, nor an unknown workspace, nor a local workspace
  // that doesn't contain the path is proof enough to delete anything.
  for (const char* params : {R"({"path": "$/srv2/a"})", R"({"workspaceId": "r", "path": "a"})",
                             R"({"workspaceId": "here", "path": "$/srv2/a"})"}) {
    EXPECT_NE(call("delete_file", params), "null") << params;
  }
  EXPECT_TRUE(call("delete_file", R"({"path": "$/srv2/a"})")
                  .starts_with("Cannot verify workspace ownership in '$/user/"));
  // This one lies in the root of the workspace "here", so it is known to be local and can go.
  EXPECT_EQ(call("delete_file", R"({"path": "$/srv/a"})"), "null");
}

// "notes " is another file than "notes".
TEST_F(FileCommandsTest, EachPathIsTakenAsItIsGiven) {
  // Each file contains its own name, so reading one shows which of the two was found.
  for (const char* name : {"w/notes", "w/notes ", "w/Photos/p", "w/Photos /p"}) put(name, name);
  // The steps build on each other. After "notes " has been renamed to " n", deleting "notes " must
  // fail and not fall back to "notes". A path of nothing but spaces counts as missing.
  const std::tuple<const char*, const char*, const char*> steps[] = {
      {"write_file_content", R"({"filePath": "$/w/notes ", "content": "new"})", "null"},
      {"read_file_content", R"({"path": "notes ", "workspacePath": "$/w"})", "\"new\""},
      {"read_file_content", R"({"path": "p", "workspacePath": "$/w/Photos "})", "\"w/Photos /p\""},
      {"rename_file", R"({"from": "$/w/notes ", "to": "$/w/ n"})", "null"},
      {"delete_file", R"({"path": "$/w/notes "})", "File does not exist: '$/w/notes '"},
      {"paste_files", R"({"sourcePaths": ["$/w/ n"], "targetDirectory": "$/w/Photos "})",
       R"({"directoryCount":0,"failedFiles":[],"successCount":1})"},
      {"list_directory_files", R"({"path": "$/w/Photos "})", R"([" n","p"])"},
      {"delete_directory", R"({"path": "$/w/Photos ", "recursive": true})", "null"},
      {"delete_file", R"({"path": "  "})", "Missing 'path' parameter"},
  };
  for (const auto& [method, params, answer] : steps) EXPECT_EQ(call(method, params), answer);
  // " n" is still in `w`, since it was pasted without `isCut`, and deleting "Photos " has left
  // "Photos" alone.
  EXPECT_EQ(names_in("w") + names_in("w/Photos"), " n Photos notes p ");
  EXPECT_EQ(read_file(files_ / "w/notes"), "w/notes");
}

TEST_F(FileCommandsTest, CopiesOverNoWriteProtectedFile) {
  // Root may write to any file whatever its mode, so the test has to act as another user, and only
  // root can change to one.
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
  put("w/new", "new");
  put("w/kept", "dear");
  ::chmod((files_ / "w/kept").c_str(), 0444);
  // Everybody may create and replace files in both directories, so nothing but the mode 0444 of
  // the file itself can stand in the way. A copy that swaps in a new file would need no more than
  // that and must refuse by itself.
  for (const path& directory : {files_.path(), files_ / "w"}) ::chmod(directory.c_str(), 0777);
  constexpr uid_t kNobody = 65534;
  ASSERT_EQ(::seteuid(kNobody), 0);
  // The answer is kept until root's rights are back, so that the checks and the clean-up don't run
  // as the other user.
  const std::string answer = call("copy_file", R"({"from": "$/w/new", "to": "$/w/kept"})");
  ASSERT_EQ(::seteuid(0), 0);
  EXPECT_EQ(answer, "Failed to copy '$/w/new' to '$/w/kept': Permission denied (os error 13)");
  EXPECT_EQ(read_file(files_ / "w/kept"), "dear");
}

// As on a full disk.
TEST_F(FileCommandsTest, LeavesNothingOfACopyThatHasNoRoom) {
  // Twice as large as the limit set below.
  put("w/large", std::string(100'000, 'x'));
  put("w/old", "dear");
  std::filesystem::create_directory(files_ / "w/d");
  ::signal(SIGXFSZ, SIG_IGN);
  // Writing past the limit sends SIGXFSZ, which would end the whole process. With the signal
  // ignored, the write fails with an error instead, as it does when there is no room.
  rlimit whole;
  ::getrlimit(RLIMIT_FSIZE, &whole);
  // Lowers the soft limit alone. The hard one stays as it is, since a process without special
  // rights couldn't raise it again afterwards.
  const rlimit little{.rlim_cur = 50'000, .rlim_max = whole.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &little);
  const std::string copied = call("copy_file", R"({"from": "$/w/large", "to": "$/w/old"})");
  const std::string pasted =
      call("paste_files", R"({"sourcePaths": ["$/w/large"], "targetDirectory": "$/w/d"})");
  // Written between the two limits: 40,000 bytes still fit under 50,000 but no longer under
  // 30,000. The folder thus fails halfway, after its small file or before it.
  put("folder/a", "small");
  put("folder/large", std::string(40'000, 'x'));
  const rlimit less{.rlim_cur = 30'000, .rlim_max = whole.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &less);
  const std::string folder =
      call("paste_files", R"({"sourcePaths": ["$/folder"], "targetDirectory": "$/w/d"})");
  ::setrlimit(RLIMIT_FSIZE, &whole);
  EXPECT_TRUE(folder.ends_with(R"("successCount":0})")) << folder;
  EXPECT_TRUE(copied.starts_with("Failed to copy '$/w/large' to '$/w/old': ")) << copied;
  EXPECT_TRUE(pasted.ends_with(R"("successCount":0})")) << pasted;
  EXPECT_EQ(read_file(files_ / "w/old"), "dear");
  // `w/d` must be empty: neither part of the file nor a folder with just `a` in it may stay. The
  // old file has kept its text, as checked above.
  EXPECT_EQ(names_in("w") + names_in("w/d"), "d large old ");
}

// As a stick is, and with its last block refused: 50,000 bytes fit, and no more.
TEST_F(FileCommandsTest, MovesAFileToAnotherDiskWholeOrNotAtAll) {
  // On Linux this is a file system in memory, so renaming to it from another one fails and the
  // file has to be copied. The test is skipped if the directory can't be made there.
  const path other = path("/dev/shm") / files_.path().filename();
  if (!std::filesystem::create_directories(other)) GTEST_SKIP() << "there is no other disk";
  const UnfinishedPath goes(other);
  // One byte more than the limit allows, while the letter below fits exactly.
  put("w/film", std::string(50'001, 'x'));
  put("w/letter", std::string(50'000, 'x'));
  // Some weeks ago, so that a copy with the time of its making would be noticed.
  const auto date = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1000);
  std::filesystem::last_write_time(files_ / "w/letter", date);
  ::signal(SIGXFSZ, SIG_IGN);
  rlimit whole;
  ::getrlimit(RLIMIT_FSIZE, &whole);
  const rlimit little{.rlim_cur = 50'000, .rlim_max = whole.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &little);
  std::string renamed, pasted;
  // The order counts: the first line of `renamed` has to be the failure of the film and the second
  // the null of the letter.
  for (const char* name : {"film", "letter"}) {
    const Json from = (files_ / "w" / name).string(), to = (other / name).string();
    renamed += call("rename_file", write_json({{"from", from}, {"to", to}})) + "\n";
  }
  // Cutting and pasting goes by another command than renaming but must keep the same promise.
  pasted = call("paste_files", write_json({{"sourcePaths", JsonArray{(files_ / "w/film").string()}},
                                           {"targetDirectory", other.string()},
                                           {"isCut", true}}));
  ::setrlimit(RLIMIT_FSIZE, &whole);
  EXPECT_THAT(renamed, testing::MatchesRegex("Failed to copy .*\nnull\n"));
  EXPECT_TRUE(pasted.ends_with(R"("successCount":0})")) << pasted;
  // The move that failed has left the source whole and nothing at the target. The letter below is
  // gone from here and has kept its date there.
  EXPECT_EQ(std::filesystem::file_size(files_ / "w/film"), 50'001);
  EXPECT_FALSE(std::filesystem::exists(other / "film"));
  EXPECT_FALSE(std::filesystem::exists(files_ / "w/letter"));
  EXPECT_EQ(std::filesystem::last_write_time(other / "letter"), date);
}

TEST_F(FileCommandsTest, CopiesAPrivateFolderAsOne) {
  put("w/mine/inner/x");
  ::chmod((files_ / "w/mine").c_str(), 0700);
  ::chmod((files_ / "w/mine/inner").c_str(), 0500);
  // Once to a new name and once by pasting beside the original, which gives "mine (1)".
  call("copy_file", R"({"from": "$/w/mine", "to": "$/w/copy"})");
  call("paste_files", R"({"sourcePaths": ["$/w/mine"], "targetDirectory": "$/w"})");
  // `owner_all` is 0700 and must fit exactly, so group and others get nothing. The inner folder
  // had 0500 and gains the right to write, without which its owner couldn't put files into the
  // copy.
  for (const char* copy : {"w/copy", "w/mine (1)", "w/copy/inner"}) {
    EXPECT_EQ(std::filesystem::status(files_ / copy).permissions(),
              std::filesystem::perms::owner_all)
        << copy;
  }
  EXPECT_EQ(read_file(files_ / "w/copy/inner/x"), "text");
}

TEST_F(FileCommandsTest, MovesLinksThatGoOnLeadingThere) {
  put("w/a", "text");
  std::filesystem::create_directory(files_ / "w/d");
  // This link is relative: from `w/d` the name `a` would lead to `w/d/a`, which doesn't exist. The
  // other one has the whole path and leads to the same file from anywhere.
  std::filesystem::create_symlink("a", files_ / "w/near");
  std::filesystem::create_symlink(files_ / "w/a", files_ / "w/whole");
  EXPECT_EQ(call("paste_files", R"({"sourcePaths": ["$/w/near", "$/w/whole"],
                                    "targetDirectory": "$/w/d", "isCut": true})"),
            R"({"directoryCount":0,"failedFiles":[],"successCount":2})");
  EXPECT_EQ(names_in("w") + names_in("w/d"), "a d near whole ");
  EXPECT_EQ(read_file(files_ / "w/d/near"), "text");
  // The relative link has become a file with the text it led to, and the other is still a link.
  EXPECT_FALSE(std::filesystem::is_symlink(files_ / "w/d/near"));
  EXPECT_TRUE(std::filesystem::is_symlink(files_ / "w/d/whole"));
}

// Many projects have one text under two names. A link that leads elsewhere may be anybody's.
TEST_F(FileCommandsTest, SavesWhatALinkOfTheProjectNames) {
  // Opens `w` as a workspace, so that there is a project for links to lead into or out of.
  prepare_runtime_layout(roots_, open_workspace_path(workspaces_, files_ / "w"));
  put("w/README.md", "old");
  put("outside", "old");
  // Five kinds: to a file of the project, to one outside, to one of the project that isn't there
  // yet, to a missing one outside, and to itself.
  std::filesystem::create_symlink("README.md", files_ / "w/CLAUDE.md");
  std::filesystem::create_symlink("../outside", files_ / "w/far");
  std::filesystem::create_symlink("local/notes", files_ / "w/early");
  std::filesystem::create_symlink("../missing", files_ / "w/far early");
  std::filesystem::create_symlink("circle", files_ / "w/circle");
  // Whatever becomes of the link, reading the same name afterwards must give the new text.
  for (const char* name : {"CLAUDE.md", "far", "early", "far early", "circle"}) {
    call("write_file_content",
         R"({"content": "new", "filePath": "$/w/)" + std::string(name) + "\"}");
    EXPECT_EQ(read_file(files_ / "w" / name), "new");
  }
  // Links within the project were followed, so the text is in their targets, and `local/notes` was
  // made along with its folder. Outside, nothing has been changed or made.
  EXPECT_EQ(read_file(files_ / "w/README.md"), "new");
  EXPECT_EQ(read_file(files_ / "w/local/notes"), "new");
  EXPECT_EQ(read_file(files_ / "outside"), "old");
  EXPECT_FALSE(std::filesystem::exists(files_ / "missing"));
}

TEST_F(FileCommandsTest, CopiesAndDeletesNothingBehindALink) {
  put("mine/docs/letter", "new");
  put("documents/letter", "old");
  // `w` exists already from the constructor, and making it again is no error.
  std::filesystem::create_directory(files_ / "w");
  std::filesystem::create_symlink("../documents/letter", files_ / "w/letter");
  std::filesystem::create_symlink("../documents", files_ / "w/docs");
  // The new text takes the place of the link. The letter that the link led to must still be the
  // old one at the end.
  EXPECT_EQ(call("copy_file", R"({"from": "$/mine/docs/letter", "to": "$/w/letter"})"), "null");
  EXPECT_EQ(read_file(files_ / "w/letter"), "new");
  // Copying one folder over another would have to go through `w/docs` and write into `documents`,
  // so it is refused.
  EXPECT_EQ(call("copy_file", R"({"from": "$/mine", "to": "$/w"})"),
            "$/w/docs is a link to another place");
  // With `/.` at its end the system would take the path for the folder behind the link. Still just
  // the link may go, and the letter must survive.
  EXPECT_EQ(call("delete_directory", R"({"path": "$/w/docs/.", "recursive": true})"), "null");
  EXPECT_EQ(read_file(files_ / "documents/letter"), "old");
}

TEST_F(FileCommandsTest, CopiesMovesAndDeletes) {
  put("w/d/x");
  put("w/a.txt", "a");
  put("w/.env");
  std::filesystem::create_symlink("d", files_ / "w/link");
  ::mkfifo((files_ / "w/pipe").c_str(), 0600);
  // The steps run in this order and each finds what the earlier ones have left. `w` is copied to
  // `w2` before the link is deleted and `d` is moved, so `w2` shows the state in between.
  const std::tuple<const char*, const char*, const char*> steps[] = {
      {"copy_file", R"({"from": "$/w/d", "to": "$/w/d/e"})", "Cannot copy a directory into itself"},
      {"copy_file", R"({"from": "$/w/a.txt", "to": "$/w/a.txt"})",
       "Failed to copy '$/w/a.txt' to '$/w/a.txt': File exists (os error 17)"},
      {"copy_file", R"({"from": "$/w/pipe", "to": "$/w/p"})",
       "Failed to copy '$/w/pipe' to '$/w/p': Invalid argument (os error 22)"},
      {"delete_file", R"({"path": "$/w/pipe"})", "null"},
      {"paste_files", R"({"sourcePaths": ["$/w/a.txt", "$/w/.env", "$/w/d", "$/w/no"],
                          "targetDirectory": "$/w"})",
       R"({"directoryCount":1,"failedFiles":[{"error":"Source file does not exist","path":"$/w/no"}],"successCount":3})"},
      {"paste_files", R"({"sourcePaths": ["$/w/a.txt"], "targetDirectory": "$/w", "isCut": true})",
       R"({"directoryCount":0,"failedFiles":[],"successCount":1})"},
      {"paste_files", R"({"sourcePaths": ["$/w/d"], "targetDirectory": "$/w/d", "isCut": true})",
       R"({"directoryCount":0,"failedFiles":[{"error":"Cannot copy a directory into itself","path":"$/w/d"}],"successCount":0})"},
      {"copy_file", R"({"from": "$/w", "to": "$/w2"})", "null"},
      {"delete_directory", R"({"path": "$/w/link/", "recursive": true})", "null"},
      {"delete_directory", R"({"path": "$/w/d", "recursive": "true"})",
       "Failed to delete directory '$/w/d': Directory not empty (os error 39)"},
      {"rename_file", R"({"from": "$/w/d", "to": "$/w/new/d"})", "null"},
      {"delete_file", R"({"path": "$/w/new"})",
       "Path is a directory; use delete_directory: '$/w/new'"},
      {"check_path_exists", R"({"path": "$/w/new/d/x"})", "true"},
      {"create_file", R"({"path": "$/w/new/d/x"})", "File already exists: '$/w/new/d/x'"},
      {"create_directory", R"({"path": "$/w/new/d/x"})",
       "Path already exists and is not a directory: '$/w/new/d/x'"},
      {"read_file_content", R"({"path": "/dev/zero"})",
       "Failed to read file '/dev/zero': it is no regular file"},
  };
  for (const auto& [method, params, answer] : steps) EXPECT_EQ(call(method, params), answer);
  // The numbered names come from pasting into the same folder. Cutting `a.txt` into the folder
  // where it already lies has changed nothing.
  EXPECT_EQ(names_in("w"), ".env .env (1) a (1).txt a.txt d (1) new ");
  EXPECT_EQ(names_in("w2"), ".env .env (1) a (1).txt a.txt d d (1) link ");
  // A link is copied as a link with the same relative text, so the one in `w2` leads to the `d`
  // beside it.
  EXPECT_EQ(std::filesystem::read_symlink(files_ / "w2/link"), "d");
}

TEST_F(FileCommandsTest, ShowsDirectoriesAsTheExplorerWantsThem) {
  // Mixed case, a hidden file and a `.git` folder, to show how names are sorted and what is left
  // out.
  for (const char* name : {"w/b", "w/B.TXT", "w/C/deep/x", "w/a/.git/x", "w/.gitignore"}) put(name);
  std::filesystem::create_symlink("C", files_ / "w/l");
  std::filesystem::create_symlink("nowhere", files_ / "w/gone");
  const auto names = [](const Json& nodes) {
    std::string all;
    for (const Json& node : *nodes.array()) all += std::string(*node["name"].text()) + " ";
    return all;
  };
  const Json all = parse_json(call("list_directory_children", R"({"path": "$/w"})"));
  // Folders come first, and the link to a folder counts as one. Files follow with upper and lower
  // case taken as equal, and the link that leads nowhere is among them.
  EXPECT_EQ(names(all), "a C l .gitignore b B.TXT gone ");
  EXPECT_EQ((*all.array())[5]["extension"], "TXT");
  EXPECT_EQ((*all.array())[5]["size"], 4);
  EXPECT_EQ((*all.array())[6]["size"], Json());

  // The application says "no connection" in either way.
  for (const char* local : {"", R"(, "remoteConnectionId": "")"}) {
    const std::string params = std::string(R"({"path": "$/w")") + local + "}";
    EXPECT_EQ(names(parse_json(call("get_directory_children", params))), names(all));
  }

  const Json page = parse_json(
      call("explorer_get_children_paginated", R"({"path": "$/w", "offset": 5, "limit": 1})"));
  // Offset 5 skips five of the seven entries above, and one remains after this page.
  EXPECT_EQ(names(page["children"]), "B.TXT ");
  EXPECT_EQ(page["total"], 7);
  EXPECT_EQ(page["hasMore"], true);

  const Json tree = parse_json(call("get_file_tree", R"({"rootPath": "$/w", "maxDepth": 2})"));
  const Json& root = (*tree.array())[0];
  EXPECT_EQ(root["name"], "w");
  const JsonArray& children = *root["children"].array();
  // `a` contains nothing but `.git`, which the tree leaves out, so its list is there but empty.
  EXPECT_EQ(names(children[0]["children"]), "");
  EXPECT_EQ(names(children[1]["children"]), "deep ");
  // The second level is the last one asked for. `deep` has no list at all, which tells "not looked
  // into" from "empty".
  EXPECT_EQ((*children[1]["children"].array())[0].find("children"), nullptr);
  EXPECT_EQ(children[2].find("children"), nullptr);  // the link

  // Extensions are compared without regard to case, and an entry that is no string is passed over.
  EXPECT_EQ(call("list_directory_files", R"({"path": "$/w", "extensions": [".txt", 7]})"),
            R"(["B.TXT"])");
  EXPECT_EQ(call("list_directory_files", R"({"path": "$/no"})"), "[]");
}

TEST_F(FileCommandsTest, SavingAnIdentityTellsTheApplication) {
  const auto assistant = create_assistant_workspace(workspaces_, {});
  // Has to come before the save, or the event would be gone by the time somebody listens.
  auto heard = events_.subscribe();
  const Json params = {
      {"path", "identity.md"}, {"workspaceId", assistant.id}, {"content", "---\nname: Rex\n---"}};
  // Makes both spellings lead to one text on disks that tell upper from lower case.
  std::filesystem::create_symlink("identity.md", assistant.root_path + "/IDENTITY.md");
  EXPECT_EQ(call("write_file_content", write_json(params)), "null");
  // Doesn't wait, so the event must have been sent before the command answered.
  const auto event = heard.try_take();
  ASSERT_TRUE(event);
  EXPECT_EQ(write_json(std::get<0>(*event)->payload["changedFields"]), R"(["name"])");
  EXPECT_EQ(workspaces_.find_workspace_any(assistant.id)->name, "Rex");
}

TEST_F(FileCommandsTest, AHashIgnoresLineEnds) {
  put("w/unix", "a\n\nb\n");
  // Begins with a byte order mark and ends its lines with CR LF, the last one with CR alone. The
  // text is split in two because the `a` right after `\xBF` would be read as one more hex digit.
  put("w/dos",
      "\xEF\xBB\xBF"
      "a\r\n\r\nb\r");
  const auto hash = [&](const std::string& name) {
    const Json answer =
        parse_json(call("get_file_editor_sync_hash", R"({"filePath": "$/w/)" + name + R"("})"));
    return std::string(answer["hash"].text().value_or(""));
  };
  // Both files must come down to this text, with neither the mark nor a CR in it.
  EXPECT_EQ(hash("unix"), to_hex(sha256("a\n\nb\n")));
  EXPECT_EQ(hash("dos"), hash("unix"));
}

TEST_F(FileCommandsTest, CountsWhatAWorkspaceConsistsOf) {
  // 2 lines each in the two TypeScript files, whether or not the last one is ended, and none in
  // the empty Markdown file. The picture counts as a file but not by its lines, and `node_modules`
  // doesn't count at all: 4 files and 4 lines.
  put("w/a.ts", "1\n2");
  put("w/b.TS", "1\n2\n");
  put("w/c.md", "");
  put("w/d.png", "\n\n");
  put("w/node_modules/e.ts");
  const Json record = parse_json(call("scan_workspace_info", R"({"path": "$/w"})"));
  EXPECT_EQ(write_json(record["languages"]), R"(["TypeScript","Markdown"])");
  EXPECT_EQ(record["statistics"]["totalFiles"], 4);
  EXPECT_EQ(record["statistics"]["totalLines"], 4);
  EXPECT_EQ(write_json(record["statistics"]["filesByExtension"]), R"({"md":1,"png":1,"ts":2})");
}

// Programs of the user's, as far as tests need them.
class ToolsOfUserTest : public FileCommandsTest {
 protected:
  // Puts the `bin` of the test in front of PATH, so programs placed there are found before those
  // of the machine.
  ToolsOfUserTest() {
    ::setenv("PATH", ((files_ / "bin").string() + ":" + path_before_).c_str(), 1);
  }
  ~ToolsOfUserTest() override { ::setenv("PATH", path_before_.c_str(), 1); }

  void put_program(const std::string& name, const std::string& script) {
    put("bin/" + name, "#!/bin/sh\n" + script + "\n");
    ::chmod((files_ / "bin" / name).c_str(), 0755);
  }

 private:
  // Read before the constructor changes PATH, and put back by the destructor. PATH must be set, as
  // a string can't be made from null.
  const std::string path_before_ = ::getenv("PATH");
};

TEST_F(ToolsOfUserTest, CompileLatex) {
  // Stands in for the real program. The loop leaves the last argument, the source file, in `last`,
  // and `${3#*=}` is what follows the `=` in the third one, the output folder. Writing `intro.aux`
  // works only if the folders of the source have been made there as well.
  put_program("pdflatex",
              "for last do :; done\ncase $last in *bad.tex) echo wrong; exit 3;;"
              " *long.tex) seq 2000; echo '! Undefined control sequence.'; exit 3;;"
              " esac\n: >\"${3#*=}/part/one/intro.aux\"; printf PDF >\"${3#*=}/good.pdf\"");
  put("w/good.tex");
  put("w/part/one/intro.tex");
  put("w/bad.tex");
  // "UERG" is base64 for the three letters "PDF" that the script writes.
  EXPECT_EQ(call("compile_workspace_latex", R"({"path": "$/w/good.tex"})"),
            R"({"log":"\n","pdfBase64":"UERG"})");
  EXPECT_EQ(call("compile_workspace_latex", R"({"path": "$/w/bad.tex"})"),
            "LaTeX compilation failed with exit code 3: wrong\n\n");
  put("w/long.tex");
  // After 2000 lines of output the message has just the one that begins with `!` and names the
  // error.
  EXPECT_EQ(call("compile_workspace_latex", R"({"path": "$/w/long.tex"})"),
            "LaTeX compilation failed with exit code 3: ! Undefined control sequence.");
  // Neither the PDF nor the auxiliary file may end up beside the sources.
  EXPECT_EQ(names_in("w"), "bad.tex good.tex long.tex part ");
}

TEST_F(ToolsOfUserTest, ShowWhereAFileLies) {
  // Writes down its arguments, one on each line, so that the test sees how a program was called.
  const std::string note = "printf '%s\\n' \"$@\" >" + (files_ / "shown").string();
  put_program("open", note);
  put_program("dbus-send", note);
  put("w/a, b");
  EXPECT_EQ(call("reveal_in_explorer", R"({"path": "$/w/a, b"})"), "null");
  EXPECT_EQ(read_file(files_ / "shown"), "-R\n" + (files_ / "w/a, b\n").string());

  put_program("open", "echo 'What is -R?' >&2; exit 3");  // opens files, and no more
  EXPECT_EQ(call("reveal_in_explorer", R"({"path": "$/w/a, b"})"), "null");
  // With `open` failing, `dbus-send` gets the path as a URI. The comma has to be escaped too,
  // since `dbus-send` takes it as the end of an entry in an array.
  EXPECT_THAT(*read_file(files_ / "shown"),
              testing::HasSubstr("file://" + (files_ / "w/a%2C%20b\n").string()));
}

TEST_F(FileCommandsTest, KeepsPicturesAsFiles) {
  // The first picture has a slash and an umlaut in its id, a type in capitals, and base64 with a
  // space and a `-` from the alphabet for URLs. The others are a mere path and something that is
  // no picture.
  const Json stored = parse_json(call("upload_image_contexts", R"({"images": [
      {"id": "a/ü", "data_url": "data:image/JPEG;base64,YW J-"}, {"imagePath": "/x"}, 7]})"));
  const path file = *(*stored.array())[0]["image_path"].text();
  // The slash and the umlaut have become one underscore each, so the id can't lead into another
  // folder.
  EXPECT_TRUE(file.filename().string().starts_with("a__-"));
  EXPECT_EQ(file.extension(), ".jpg");
  // There must be just one file, as the whole string without its last space is taken for the name.
  // Decoded, "YWJ-" gives the bytes of "ab~".
  std::string name = names_in("images");
  EXPECT_EQ(read_file(files_ / "images" / name.substr(0, name.size() - 1)), "ab~");
  const path there = files_ / "images" / file.filename();
  const std::uint64_t written = change_time(there);
  // A stored picture is found if it has the same bytes and is no newer than `sent_at`. One tick
  // earlier, or with the bytes "abc", nothing is found.
  for (const auto& [url, sent_at, is_from_there] :
       std::vector<std::tuple<const char*, std::uint64_t, bool>>{
           {"data:image/jpeg;base64,YWJ+", written, true},
           {"data:image/jpeg;base64,YWJ+", written - 1, false},
           {"data:image/jpeg;base64,YWJj", written, false}}) {
    EXPECT_EQ(find_picture(files_ / "images", url, sent_at),
              is_from_there ? std::optional(there) : std::nullopt)
        << url << sent_at;
  }
  // A picture that already has a path keeps it, and the entry that is no object gets a general id.
  EXPECT_EQ((*stored.array())[1]["image_path"], "/x");
  EXPECT_EQ((*stored.array())[2]["id"], "image");
  const char* bounds =
      R"({"targetId": "t", "bounds": {"x": -1, "y": 0, "width": 1, "height": 1, "scale": 10.5}})";
  EXPECT_EQ(call("set_file_drop_preview_target", bounds), "Invalid file preview target bounds");
}

TEST_F(FileCommandsTest, ShowsAPageWithWhatBelongsToItAlone) {
  // The files have the same five bytes, so "MTIzNDU=" is what reading any of them gives.
  for (const char* name : {"w/a b.HTM", "w/app.js", "w/js/x.js", "w/src/x.js", "w/.env", "out.html",
                           "w/site/in.html", "w/site/lib/x.js", "w/notes.txt"}) {
    put(name, "12345");
  }
  std::filesystem::create_symlink(files_ / "out.html", files_ / "w/link.html");

  // Leaves the string of `filePath` open for the name that follows.
  const std::string root = R"("workspacePath": "$/w", "filePath": ")";
  // A page must be an existing HTML file inside the workspace. Neither a path with `..` nor a link
  // may lead out of it.
  for (const auto& [file, answer] : std::vector<std::pair<std::string, std::string>>{
           {"$/out.html", "Preview entry outside workspace"},
           {"$/w/../out.html", "Forbidden resource path"},
           {"../out.html", "Forbidden resource path"},
           {"link.html", "Forbidden resource path"},
           {"notes.txt", "Invalid HTML preview entry"},
           {"none.html", "No such file or directory (os error 2)"}}) {
    EXPECT_EQ(call("html_preview_create", "{" + root + file + "\"}"), answer) << file;
  }

  const auto open = [&](const std::string& file) {
    const Json page =
        parse_json(call("html_preview_create", "{" + root + file + "\", \"allowScripts\": true}"));
    EXPECT_EQ(page["scriptsAllowed"], true);
    return page;
  };
  const Json page = open("a b.HTM");
  const std::string id(*page["sessionId"].text());
  EXPECT_TRUE(
      page["url"].text()->starts_with("brask-preview://" + id + "/a%20b.HTM?previewToken="));
  // Gives one of three things: the message if the command failed, the code if the answer itself
  // reports an error, or else the data as JSON with its quotes.
  const auto read = [&](const std::string& session, const std::string& path,
                        const std::string& more = "") {
    const std::string text =
        call("html_preview_read_resource",
             R"({"sessionId": ")" + session + R"(", "resourcePath": ")" + path + "\"" + more + "}");
    if (!text.starts_with("{")) return text;
    const Json answer = parse_json(text);
    if (answer["ok"] != true) return std::string(*answer["error"]["code"].text());
    return write_json(answer["resource"]["dataBase64"]);
  };
  // The empty path is the page itself. Beside a page in the root of the workspace, scripts there
  // and in `js` are allowed, but not sources, hidden files, notes or other pages.
  for (const auto& [path, answer] : std::vector<std::pair<std::string, std::string>>{
           {"", R"("MTIzNDU=")"},
           {"app.js", R"("MTIzNDU=")"},
           {"js/x.js", R"("MTIzNDU=")"},
           {"js/y.js", "not_found"},
           {"src/x.js", "Forbidden HTML preview resource"},
           {".env", "Forbidden HTML preview resource"},
           {"notes.txt", "Forbidden HTML preview resource"},
           {"site/in.html", "Forbidden HTML preview resource"},
           {"js/../.env", "Forbidden resource path"}}) {
    EXPECT_EQ(read(id, path), answer) << path;
  }
  // From offset 3 on, "12345" has just "45" left.
  EXPECT_EQ(read(id, "app.js", R"(, "offset": 3)"), R"("NDU=")");
  EXPECT_EQ(read(id, "app.js", R"(, "metadataOnly": true)"), "null");
  // In a directory of its own a page may have anything beside it.
  EXPECT_EQ(read(std::string(*open("site/in.html")["sessionId"].text()), "lib/x.js"),
            R"("MTIzNDU=")");
  // After this the session is unknown, even for the page itself.
  call("html_preview_release", R"({"sessionId": ")" + id + "\"}");
  EXPECT_EQ(read(id, ""), "Unknown HTML preview session");
}

// What is on record of a file goes by its new name.
TEST_F(FileCommandsTest, TellsWhereFilesHaveMoved) {
  // `w/d/b` is there from the start, so the other `b` has to get a new name when it is pasted.
  for (const char* name : {"w/a", "w/b", "w/d/b", "w/copied"}) put(name);
  call("rename_file", R"({"oldPath": "$/w/a", "newPath": "$/w/c"})");
  call("paste_files", R"({"sourcePaths": ["$/w/copied"], "targetDirectory": "$/w/d"})");
  call("paste_files", R"({"sourcePaths": ["$/w/b", "$/w/no"], "targetDirectory": "$/w/d",
                          "isCut": true})");
  // Two moves, the second with the name that the file really got. The copy left its source in
  // place and `w/no` doesn't exist, so neither is reported.
  EXPECT_EQ(renamed_, "w/a w/c\nw/b w/d/b (1)\n");
}

}  // namespace
}  // namespace brask
