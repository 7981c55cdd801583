/*
 * Runs checkpoints against real git repositories in temporary directories and compares what a
 * snapshot gives back with what was written. A test writes and perhaps commits files, captures the
 * tree directly or through a CheckpointStore, and then reads names and texts by way of the
 * snapshot, not from the working tree. The first tests deal with what is taken, left out or named
 * as missing, and with whether a tree has changed at all. The later ones release, damage, fill up,
 * move or erase the repositories and records behind the snapshots. There the order matters: a text
 * goes only after its snapshot has been released and the repository tidied.
 */
#include "changes/checkpoints/capture.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <memory>
#include <optional>

#include "base/async/wait.h"
#include "base/files/change_time.h"
#include "base/git/test_repository.h"
#include "base/git/trusted.h"
#include "changes/checkpoints/checkpoint_port.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/file_lists.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/checkpoints/snapshot_names.h"
#include "changes/checkpoints/working_tree.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

// The names of all files that a snapshot has.
std::string files_of(const CheckpointSnapshot& snapshot) {
  // With -z git ends each name with a NUL and quotes none, so expected lists need string literals
  // with the suffix s, which keep the zeros.
  const CheckpointTrees trees(snapshot.workspace_path, {&snapshot});
  return trees.git({"ls-tree", "-r", "-z", "--name-only", trees.ids()[0]});
}

// The path is put together from the snapshot's own workspace path, as the lookup wants it
// absolute. If the store has lost the text, Failure comes out of here, which the tests about
// erasing wait for.
std::string text_of(const std::string& file, const CheckpointSnapshot& snapshot) {
  return file_in_snapshot(snapshot, snapshot.workspace_path + "/" + file).value().content.value();
}

// One tree goes through the reasons in turn. The same .git directory is first no workspace and
// then, once core.bare is set, a bare repository.
TEST(CaptureWorkspace, TellsWhyThereIsNone) {
  const TestRepository work;
  const TemporaryDirectory plain, data;
  work.write("inside/file", "x");
  EXPECT_EQ(capture_workspace(plain.path(), data.path(), "s", "1").unavailable_reason,
            "not_a_git_workspace");
  EXPECT_EQ(capture_workspace(work / "inside", data.path(), "s", "1").unavailable_reason,
            "workspace_not_repository_root");
  EXPECT_EQ(capture_workspace(work / ".git", data.path(), "s", "1").unavailable_reason,
            "not_a_git_workspace");
  work.git({"config", "core.bare", "true"});
  EXPECT_EQ(capture_workspace(work / ".git", data.path(), "s", "1").unavailable_reason,
            "bare_repository");
  if (::geteuid() != 0) return;  // only root can give it to somebody else
  // The setting has to go back first, or the tree would still count as bare and the owner would
  // not be the reason.
  work.git({"config", "core.bare", "false"});
  ASSERT_EQ(::chown(work.path().c_str(), 12345, 12345), 0);
  EXPECT_EQ(capture_workspace(work.path(), data.path(), "s", "1").unavailable_reason,
            "untrusted_repository");
}

TEST(CaptureWorkspace, WritesAnewWhatAPowerCutHasEmptied) {
  const TestRepository work;
  const TemporaryDirectory data;
  work.write("a", "never committed");
  const auto before = capture_workspace(work.path(), data.path(), "s", "1-before");
  const fs::path object = object_file(*before.store, before.files.at(0).blob_oid.value());
  // Git writes its objects read-only, so without this only root could cut the file short.
  fs::permissions(object, fs::perms::owner_all);
  fs::resize_file(object, 0);
  // The text is the same, so its object has the same name as the empty file that is there already.
  // Looking only for whether that file exists would take the empty one for the text.
  const auto after = capture_workspace(work.path(), data.path(), "s", "2-before");
  EXPECT_EQ(text_of("a", after), "never committed");
}

TEST(CaptureWorkspace, KeepsWhatFitsAndSaysWhatDoesNot) {
  const TestRepository work;
  const TemporaryDirectory data;
  // Without a commit there is nothing to begin from.
  const auto empty = capture_workspace(work.path(), data.path(), "s", "0-before");
  EXPECT_EQ(files_of(empty), "");

  work.write("tracked", "one");
  work.write("gone", "one");
  work.write("large", "one");
  const std::string head = work.commit();
  const auto clean = capture_workspace(work.path(), data.path(), "s", "1-before");
  EXPECT_EQ(clean.quality, TurnWorkspaceCheckpointQuality::exact);
  EXPECT_EQ(clean.git_head, head);
  EXPECT_EQ(clean.git_branch, "main");
  // Nothing is staged beyond the commit, so the index stands for the same tree as HEAD.
  EXPECT_EQ(clean.index_digest, work.git({"rev-parse", "HEAD^{tree}"}));

  fs::remove(work / "gone");
  work.write("large", std::string(200, 'x'));
  // Without -z git would put this name in quotes and escape its letters. The next one has a colon
  // and ends with a dot.
  work.write("\"quoted\" ünï", "new");
  work.write("10:30 aux.", "new");
  // This and the next two are neither in the snapshot nor among its omissions: what the program
  // itself puts into a tree is passed over without a word.
  work.write(".brask/memory/MEMORY.md", "learnt in any chat");
  work.write(".marivex-upload-1.tmp", "half");
  work.write(".brask-copy-1.tmp/a", "half");
  fs::create_symlink("tracked", work / "link");
  fs::create_directories(work / "other/.git");
  TestRepository other;
  fs::remove_all(work / "other");
  fs::copy(other.path(), work / "other", fs::copy_options::recursive);
  const auto some =
      capture_workspace(work.path(), data.path(), "s", "1-before", {.tracked_file = 100});
  // The name of the ref comes from the session and checkpoint ids, so a second capture with the
  // same ids takes over the ref of the first.
  EXPECT_EQ(some.checkpoint_ref, clean.checkpoint_ref);
  std::map<std::string, std::string> omitted;
  for (const auto& it : some.omissions) omitted[it.path] = it.reason;
  const std::map<std::string, std::string> expected = {{"large", "tracked_file_too_large"},
                                                       {"link", "symlink_not_captured"},
                                                       {"other", "file_count_exhausted"}};
  EXPECT_EQ(omitted, expected);
  // "large" is still there because the snapshot begins from the commit: 200 bytes exceed the limit
  // of 100, so the committed "one" stays in place of the new text. "gone" is missing since it was
  // deleted. An octal escape ends after three digits, so \000 leaves the 10 of the next name
  // alone.
  EXPECT_EQ(files_of(some), "\"quoted\" ünï\00010:30 aux.\0large\0tracked\0"s);

  // These two cover all three snapshots, as `clean` and `some` share one ref.
  release_snapshots({empty, some});
  EXPECT_EQ(git_in(*some.store, {"for-each-ref"}), "");
}

TEST(CaptureWorkspace, LeavesOutOnlyTheFolderThatIsTooLarge) {
  const TestRepository work;
  const TemporaryDirectory data;
  // The names sort in another way with a slash behind them.
  for (const char* file : {"new/a", "new/in/b", "new-too/a"}) work.write(file, "one");
  for (int i = 0; i < 10; ++i) work.write("large/" + std::to_string(i), "new");
  // Thirteen new files are more than the five allowed. Without the ten in "large" three remain, so
  // dropping that one folder is enough.
  const auto some = capture_workspace(work.path(), data.path(), "s", "1-before", {.files = 5});
  // As plain names "new" comes before "new-too", but with the slash it is the other way round, as
  // '-' is 45 and '/' is 47. Code that walks files and folders side by side must use one order for
  // both.
  EXPECT_EQ(files_of(some), "new-too/a\0new/a\0new/in/b\0"s);
  ASSERT_EQ(some.omissions.size(), 1);
  EXPECT_EQ(some.omissions[0].path, "large");
}

// A new site has many small pages; what a program has put beside it may be far too much.
TEST(CaptureWorkspace, KeepsManyNewFilesAsLongAsTheyAreSmall) {
  const TestRepository work;
  const TemporaryDirectory data;
  for (int i = 0; i < 1100; ++i) {
    work.write("pages/" + std::to_string(i), "new");
    work.write("unpacked/in/" + std::to_string(i), std::string(100, 'x'));
  }
  work.write("unpacked/more", "");
  const auto some =
      capture_workspace(work.path(), data.path(), "s", "1-before", {.all_files = 100'000});
  // The pages take 3,300 bytes in all. The other folder takes 110,000, more than the 100,000
  // allowed, so it goes as a whole. Both together are 2,201 files, so the limit of 5000 files
  // plays no part.
  EXPECT_EQ(some.files.size(), 1100);
  ASSERT_EQ(some.omissions.size(), 1);
  EXPECT_EQ(some.omissions[0].path, "unpacked");
}

// Keys and settings are little, and mostly nobody else has them.
TEST(CaptureWorkspace, KeepsWhatIsLittleAndDearBeforeLargeFiles) {
  const TestRepository work;
  const TemporaryDirectory data;
  // What a filter has cleaned may differ from the file on disk. Therefore the two .nb files are
  // candidates for the snapshot even though they are committed and unchanged.
  work.git({"config", "filter.strip.clean", "cat"});
  work.write(".gitattributes", "*.nb filter=strip\n");
  work.write(".gitignore", ".env\n*.log\nbuild/\n");
  for (const char* file : {"a.nb", "b.nb"}) work.write(file, std::string(90, 'x'));
  work.write("settings", "usual");
  work.commit();
  // From now on git status tells nothing of this file, so its change has to be found in another
  // way.
  work.git({"update-index", "--assume-unchanged", "settings"});
  for (const char* file : {"settings", ".env", "build/a"}) work.write(file, "his own");
  work.write("test.log", std::string(3 << 20, 'x'));
  work.write("short.log", std::string(100, 'x'));
  const auto some =
      capture_workspace(work.path(), data.path(), "s", "1-before", {.all_files = 150});
  std::set<std::string> names;
  for (const CheckpointFileRecord& it : some.files) names.insert(it.path);
  // The small ones go first: "settings" and ".env" have 7 bytes each, and a.nb brings the sum to
  // 104. With b.nb it would be 194, beyond the 150 allowed. The folder build and the two logs,
  // which git ignores, are not taken.
  EXPECT_EQ(names, (std::set<std::string>{".env", "a.nb", "settings"}));
  ASSERT_EQ(some.omissions.size(), 1);  // nobody expects what git ignores
  EXPECT_EQ(some.omissions[0].path, "b.nb");
}

// Else going back would mix up the user's lines in such a file with those of the command.
TEST(CaptureWorkspace, KeepsInMidTurnWhatACommandHasToldGitToOverlook) {
  const TestRepository work;
  const TemporaryDirectory data;
  work.write("settings", "usual");
  work.commit();
  work.write("settings", "his own");
  // Git now takes the file for unchanged whatever is on disk, so a capture that relied on its
  // status would hold the committed "usual".
  work.git({"update-index", "--skip-worktree", "settings"});
  const auto now =
      capture_workspace(work.path(), data.path(), "s", "tool-1", {.permissions = false});
  ASSERT_EQ(now.files.size(), 1);
  EXPECT_EQ(now.files[0].path, "settings");
}

// Tables that somebody has corrected by hand lie in such folders, and what programs leave.
TEST(CaptureWorkspace, KeepsWhatNobodyMakesAgainOfIgnoredFolders) {
  const TestRepository work;
  const TemporaryDirectory data;
  work.write(".gitignore", ".env\n*.stamp\n*.zip\ndata/\nphotos/\nenv/\n");
  work.commit();
  const std::string large(200, 'x');
  // The last two lie where programs put what they can fetch again: a folder of packages and a
  // Python environment, known by its pyvenv.cfg. They are expected to be missing below.
  for (const char* file : {".env", "data/a", "data/in/b", "data/node_modules/c", "env/pyvenv.cfg"})
    work.write(file, "his own");
  for (const char* file : {"data/large", "a.zip"}) work.write(file, large);
  // Nine of a kind are one more than the eight allowed, so neither the stamps nor the photos are
  // kept. The limit goes by kind: the files in "data" stay, although there are far more than eight
  // ignored files altogether.
  for (int i = 0; i < 9; ++i) {
    work.write(std::to_string(i) + ".stamp", "");
    work.write("photos/" + std::to_string(i), "a photo");
  }
  const auto some = capture_workspace(work.path(), data.path(), "s", "1-before",
                                      {.untracked_file = 100, .ignored_files = 8});
  std::set<std::string> names;
  for (const CheckpointFileRecord& it : some.files) names.insert(it.path);
  EXPECT_EQ(names, (std::set<std::string>{".env", "data/a", "data/in/b"}));
  EXPECT_EQ(some.quality, TurnWorkspaceCheckpointQuality::exact);  // nobody expects the rest
}

TEST(CaptureWorkspace, NamesWhatNoCheckpointWouldHave) {
  const TestRepository work;
  for (const char* file : {"clean", "large", "small"}) work.write(file, "one");
  work.write(".gitignore", "data/\n.env\n");
  work.commit();
  for (const char* file : {"data/a", ".env", "new", "small"}) work.write(file, "two");
  using Names = std::set<std::string>;
  // The places come as absolute paths; relative ones in a set can be compared whatever their
  // order.
  const auto names = [&](const LeftOut& places) {
    Names names;
    for (const fs::path& it : places) names.insert(it.lexically_relative(work.path()));
    return names;
  };
  const Unkept few = unkept_by_checkpoints(work.path());
  // What git ignores is named in `all` even when it is small. It isn't in `missed`, as a
  // checkpoint would take it. "new" and the changed "small" are in neither.
  EXPECT_EQ(names(few.all), (Names{".env", "data"}));
  EXPECT_EQ(names(few.missed), Names());
  // One byte more than a tracked file may have. The files below are one byte above the 10 MiB for
  // those that git doesn't track.
  work.write("large", std::string((20 << 20) + 1, 'x'));
  for (const char* file : {"new", "data/film", "data/dist/page"}) {
    work.write(file, std::string((10 << 20) + 1, 'x'));
  }
  fs::create_symlink("new", work / "link");
  // One more than the default of 1000 ignored files, so the photos are too many even though each
  // is tiny.
  for (int i = 0; i < 1001; ++i) work.write("data/photos/" + std::to_string(i), "a photo");
  const Unkept more = unkept_by_checkpoints(work.path());
  EXPECT_EQ(names(more.all), (Names{".env", "data", "large", "link", "new"}));
  // "data" is named once, however much in it would be lost. The link is in `all` only, and so is
  // ".env", which is still small.
  EXPECT_EQ(names(more.missed), (Names{"data", "large", "new"}));
  // So are results that lie one by one, but not the stamps of a build.
  work.write(".gitignore", "data/\n.env\n*.csv\n*.stamp\n");
  for (int i = 0; i < 1001; ++i) {
    work.write(std::to_string(i) + ".csv", "1");
    work.write(std::to_string(i) + ".stamp", "");
  }
  // Each table now counts as a place of its own, so there are exactly 1001 more. The stamps are as
  // many, but they are empty and add nothing.
  EXPECT_EQ(unkept_by_checkpoints(work.path()).missed.size(), more.missed.size() + 1001);
}

// The project only leads there, so no checkpoint of it has what is in them.
TEST(CaptureWorkspace, NamesWhatOnlyLiesElsewhere) {
  const TestRepository work, other;
  const TemporaryDirectory disk;
  other.write("a", "one");
  other.commit();
  work.add_submodule(other, "lib");
  // No pattern ends with a slash, because git takes such a pattern for real directories only, and
  // the first two become links.
  work.write(".gitignore", "tables\nmodules\nclone\n");
  work.commit();
  fs::create_directory_symlink(disk.path(), work / "tables");
  // A link to a folder of packages isn't missed, as a program can fill that folder again. The one
  // to the plain disk is.
  fs::create_directories(disk / "node_modules");
  fs::create_directory_symlink(disk / "node_modules", work / "modules");
  other.git({"clone", "-q", ".", work / "clone"});
  const auto missed = [&] { return unkept_by_checkpoints(work.path()).missed; };
  EXPECT_EQ(missed(), LeftOut{work / "tables"});
  // Until here the submodule and the clone hold only what is committed. A line that isn't
  // committed is what puts them on the list.
  for (const char* file : {"lib/a", "clone/a"}) work.write(file, "his line");
  EXPECT_EQ(missed(), (LeftOut{work / "clone", work / "lib", work / "tables"}));
}

// Git tells how long a text is in its repository, which its filters may change.
TEST(CaptureWorkspace, TellsOfManyFilesAtOnceWhatEachHeldOnDisk) {
  const TestRepository work;
  const TemporaryDirectory data;
  // In the repository these texts have bare line feeds. So "1\r\n2\r\n" has 6 bytes on disk but 4
  // in git, and a length taken from git would cut it short or read into the next one. Another name
  // has a line feed in it, so names can't be told apart by lines.
  work.write(".gitattributes", "*.bat text eol=crlf\n");
  work.write(".gitignore", "ignored\n");
  const std::map<std::string, std::string> texts = {{"a.bat", "1\r\n2\r\n"},
                                                    {"b c", "1\n2"},
                                                    {"empty", ""},
                                                    {"in/two\nlines.bat", "\r\n\r\n"},
                                                    {"saved", "2\n"}};
  for (const auto& [path, text] : texts) work.write(path, path == "saved" ? "1\n" : text);
  work.commit();
  work.write("saved", "2\n");
  work.write("ignored", "1\n");
  FilePaths paths = {"ignored", "missing"};
  for (const auto& [path, text] : texts) paths.insert(path);
  const auto snapshot = capture_workspace(work.path(), data.path(), "s", "1", {.ignored_files = 0});
  const FileStates states = states_in_snapshot(snapshot, paths);
  for (const auto& [path, text] : texts) EXPECT_EQ(states.at(path).content, text) << path;
  // The two differ: the snapshot knows that "missing" wasn't there, but "ignored" was on disk and
  // not taken, so there is no state for it at all. Going back must not take the second for a
  // deleted file.
  EXPECT_FALSE(states.at("missing").exists);
  EXPECT_FALSE(states.contains("ignored"));
}

// Nobody has asked for what a partial clone lacks.
TEST(CaptureWorkspace, HasGitReadTheFilesOfACopyOnlyOnce) {
  const TestRepository work;
  const TemporaryDirectory data, outside;
  for (const char* name : {"a", "b"}) work.write(name, name);
  work.commit();
  const fs::path copy = outside / "copy";
  fs::copy(work.path(), copy, fs::copy_options::recursive);
  // This command goes by the times and file numbers in the index and doesn't bring them up to
  // date. A copy has new ones, so git names both files although their texts are the same.
  const auto unseen = [&] { return git_text(copy, {"diff-files", "--name-only"}); };
  EXPECT_EQ(unseen(), "a\nb\n");
  capture_workspace(copy, data.path(), "s", "1");
  // The capture has left the new times in the copy's index. Otherwise each later look would read
  // all files again.
  EXPECT_EQ(unseen(), "");
}

TEST(CaptureWorkspace, FetchesNothing) {
  const TestRepository work;
  const TemporaryDirectory data, elsewhere;
  for (const char* file : {"src/a", "b"}) work.write(file, "one");
  work.commit();
  const std::string tree = work.git({"rev-parse", "HEAD:src"});
  // Git keeps a loose object in a folder named by the first two digits of its id, in a file named
  // by the rest. Without this tree git can't compare src with the commit, and a partial clone
  // would fetch it.
  fs::remove(work / ".git/objects" / tree.substr(0, 2) / tree.substr(2));
  // Git heeds the partialClone extension only in a repository of format version 1.
  work.git({"config", "core.repositoryFormatVersion", "1"});
  work.git({"config", "extensions.partialClone", "origin"});
  work.git({"config", "remote.origin.url", work.path()});
  // A fetch from a local path runs this command for the other side. It leaves a file behind and
  // fails, so the file tells whether git has tried.
  work.git({"config", "remote.origin.uploadPack",
            "touch '" + (elsewhere / "ran").string() + "'; false"});
  work.write("src/a", "changed");
  capture_workspace(work.path(), data.path(), "s", "1");
  EXPECT_FALSE(fs::exists(elsewhere / "ran"));
}

// The last look at a working tree serves once more only if this says so.
TEST(WorkingTree, TellsWhetherAnythingHasChanged) {
  const TestRepository work;
  work.write(".gitignore", "build/\n*.log\n");
  for (const char* file : {"a", "in/b", "in/deep/c"}) work.write(file, "one");
  work.commit();
  work.write("build/made", "one");
  work.write("in/x.log", "one");
  fs::create_directory(work / "empty");
  const fs::path linked = work / "trees/one";
  // The linked tree lies inside the main one but has its own index and HEAD, so each of the two
  // must be judged by its own.
  work.git({"worktree", "add", "-q", "-b", "worker", linked});
  const fs::path here = work.path();
  // The cases run in this order on the same trees and nothing is undone between them. So a later
  // case can rely on an earlier one, as "staged" does on the new text of "a".
  const struct {
    const char* what;
    fs::path top;
    std::function<void()> change;
    bool is_unchanged = false;
  } cases[] = {
      {"nothing", here, [] {}, true},
      {"ignored", here, [&] { work.write("build/new", "two"), work.write("in/x.log", "two"); },
       true},
      {"saved", here, [&] { work.write("in/deep/c", "two"); }},
      {"saved with its old time", here,
       [&] {
         // The time of the last write can be set back, but not the time of the last change that
         // the system keeps. Only the latter gives this case away.
         const auto time = fs::last_write_time(work / "a");
         work.write("a", "two");
         fs::last_write_time(work / "a", time);
       }},
      {"new in an empty folder", here, [&] { work.write("empty/new", ""); }},
      {"removed", here, [&] { fs::remove(work / "in/deep/c"); }},
      {"renamed folder", here, [&] { fs::rename(work / "in", work / "out"); }},
      {"link", here, [&] { fs::create_symlink("a", work / "link"); }},
      {"staged", here,
       [&] {
         work.git({"add", "a"});
       }},
      {"committed", here,
       [&] {
         // An empty commit touches no file of the tree; only where the branch points is new.
         work.git({"commit", "-q", "--allow-empty", "-m", "x"});
       }},
      {"staged in the linked tree", here,
       [&] {
         work.git({"-C", linked, "rm", "-q", "a"});
       },
       true},
      {"nothing there", linked, [] {}, true},
      {"staged there", linked,
       [&] {
         // With --cached the file stays on disk, so nothing but the index of the linked tree
         // changes.
         work.git({"-C", linked, "rm", "-q", "--cached", "in/b"});
       }},
  };
  for (const auto& it : cases) {
    // File times move in ticks. Two of them before the moment put the previous case's change
    // clearly in the past, and two after it put this case's change clearly later.
    const auto tick = std::chrono::milliseconds(2 * kClockTick);
    sleep_for(tick);
    const std::uint64_t moment = change_time_from_now();
    sleep_for(tick);
    it.change();
    const std::vector<std::string> ignored = {"build", "in/x.log", "trees"};
    EXPECT_EQ(is_unchanged_since(moment, it.top, ignored), it.is_unchanged) << it.what;
  }
}

TEST(CheckpointStore, MakesACommitOnlyForWhatHasChanged) {
  const TestRepository work;
  const TemporaryDirectory files;
  CheckpointStore store(StorageRoots::from_user_root(files.path()));
  work.write("a", "1");
  work.commit();
  work.write("a", "2");
  std::uint32_t turn = 0;
  const auto capture = [&] {
    // The index goes up with each call, so each checkpoint is one of a new turn and gets its own
    // ref, even where the commit is shared.
    return store
        .create({.session_id = "s", .turn_id = "t", .turn_index = turn++, .workspace_id = "w"},
                work.path())
        .snapshot;
  };
  const auto first = capture(), same = capture();
  EXPECT_EQ(same.checkpoint_commit, first.checkpoint_commit);
  EXPECT_NE(same.checkpoint_ref, first.checkpoint_ref);
  // To write megabytes once more takes longer than a tool waits.
  store.capture_in_turn({.session_id = "s", .turn_id = "t", .workspace_id = "w"}, work.path());
  EXPECT_EQ(store.list_in_turns("s").at(0).snapshot.checkpoint_commit, first.checkpoint_commit);
  // Only the ref of the first goes. The second holds the same commit by its own ref, so the text
  // must still be readable.
  release_snapshots({first});
  EXPECT_EQ(text_of("a", same), "2");
  work.write("a", "3");
  EXPECT_EQ(text_of("a", capture()), "3");
  // The files stay as they are here and only HEAD moves, so the last snapshot must not be passed
  // on whole: its git_head would be out of date.
  const std::string head = work.commit();
  EXPECT_EQ(capture().git_head, head);
}

// A checkpoint names the texts that the last one has, and must not lose them with it.
TEST(CheckpointStore, KeepsTextsThatTheLastCheckpointHad) {
  const TestRepository work;
  const TemporaryDirectory files;
  CheckpointStore store(StorageRoots::from_user_root(files.path()));
  work.write("staged", "committed");
  work.commit();
  work.write("staged", "staged");
  work.write("new", "1");
  work.git({"add", "-A"});
  work.write("staged", "on disk");
  CheckpointMoment moment{.session_id = "s", .turn_id = "t", .workspace_id = "w"};
  CheckpointSnapshot last = store.create(moment, work.path()).snapshot;
  // The file has three texts: one committed, one staged and one on disk. This is the id of the
  // staged one, which is in no commit and no longer on disk.
  const std::string staged = work.git({"rev-parse", ":staged"});
  // In the first round the texts are gone from the store, and the next checkpoint has to write
  // them anew. In the second they are there, and it may just name them.
  for (const bool is_lost : {true, false}) {
    for (const CheckpointFileRecord& file : last.files) {
      const std::string id = file.blob_oid.value();
      const fs::path text = fs::path(*last.store) / "objects" / id.substr(0, 2) / id.substr(2);
      if (is_lost) ASSERT_TRUE(fs::remove(text));
    }
    // At first nothing else has changed.
    work.write("new", std::to_string(++moment.turn_index));
    const CheckpointSnapshot next = store.create(moment, work.path()).snapshot;
    release_snapshots({last});
    // With the last checkpoint released and nothing spared for its age, git drops whatever the new
    // one doesn't reach itself. A text that is merely named in its records would be lost here.
    git_in(*next.store, {"gc", "--quiet", "--prune=now"}, {.changes = true});
    EXPECT_EQ(text_of("staged", next), "on disk");
    EXPECT_EQ(text_of("new", next), std::to_string(moment.turn_index));
    EXPECT_EQ(git_in(*next.store, {"cat-file", "blob", staged}), "staged");
    last = next;
  }
}

// A rule of the user's protects a file in a folder that git ignores, so nobody else looks there.
TEST(CheckpointStore, SeesThatAProtectedFileHasChangedBetweenTools) {
  const TestRepository work;
  const TemporaryDirectory files;
  CheckpointStore store(StorageRoots::from_user_root(files.path()));
  // Git tells nothing of this file, so neither its status nor the changes in other folders would
  // lead a capture to it.
  store.also_keeps = [](const auto&) { return std::vector<std::string>{"data/key"}; };
  const CheckpointMoment moment{.session_id = "s", .turn_id = "t", .workspace_id = "w"};
  work.write(".gitignore", "data/\n");
  work.commit();
  work.write("data/key", "one");
  store.create(moment, work.path());
  // The first pass writes the text that is there already, the others a new one. If the last
  // snapshot were used again without a look at the protected file, "two" would come back as "one".
  for (const char* text : {"one", "two", "three"}) {
    work.write("data/key", text);
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    store.capture_in_turn(moment, work.path());
    EXPECT_EQ(text_of("data/key", store.list_in_turns("s").back().snapshot), text);
  }
}

TEST(CheckpointStore, FollowsAProjectThatHasMoved) {
  const TestRepository work;
  const TemporaryDirectory files;
  CheckpointStore store(StorageRoots::from_user_root(files.path()));
  const CheckpointMoment moment{.session_id = "s", .turn_id = "t", .workspace_id = "w"};
  work.write("file", "x");
  work.commit();
  work.git({"worktree", "add", "-q", "-b", "worker", work / "trees/one"});
  store.create(moment, work.path());
  store.capture_in_turn(moment, work.path());
  store.capture_in_turn(moment, work / "trees/one", true);
  // Only the records change: nothing is moved on disk, and the new place doesn't even exist. A
  // tree below the project keeps the rest of its path, so trees/one ends up under the new place.
  store.follow({.before = work.path(), .now = "/elsewhere"});
  EXPECT_EQ(store.list("s").at(0).snapshot.workspace_path, "/elsewhere");
  EXPECT_EQ(store.list_in_turns("s").at(0).snapshot.workspace_path, "/elsewhere");
  EXPECT_EQ(store.list_in_turns("s").at(1).snapshot.workspace_path, "/elsewhere/trees/one");
}

TEST(CheckpointStore, HasRoomForTheWayBackWhenTheDiskIsFull) {
  const TestRepository work;
  const TemporaryDirectory disk;
  const char* const path = disk.path().c_str();
  if (::mount("tmpfs", path, "tmpfs", 0, "size=64m") != 0) {
    GTEST_SKIP() << "only root can make a small disk";
  }
  // The pointer is null, but its deleter runs all the same when the test ends, however it ends. As
  // it is declared after `disk`, it unmounts before that directory is removed.
  const std::shared_ptr<void> mounted(nullptr, [&](void*) { ::umount2(path, MNT_DETACH); });
  CheckpointStore store(StorageRoots::from_user_root(disk.path()));
  work.write("a", "1");
  const TurnCheckpointRecord then =
      store.create({.session_id = "s", .turn_id = "t", .workspace_id = "w"}, work.path());
  work.write("a", "2");
  std::ofstream file(disk / "all");
  // Writes one MiB at a time and flushes it until that fails, so the disk is full when the next
  // snapshot is made.
  while (file << std::string(1 << 20, 'x') << std::flush) {
  }
  // The text "2" is in no earlier checkpoint, so the store must still find room for it though an
  // ordinary write has just failed.
  EXPECT_EQ(text_of("a", store.create_safety_snapshot(then, work.path()).snapshot), "2");
}

TEST(OwnRepository, LeavesSomeOfTheDiskToItsUser) {
  const TestRepository work;
  const TemporaryDirectory disk;
  const char* const path = disk.path().c_str();
  if (::mount("tmpfs", path, "tmpfs", 0, "size=64m") != 0) {
    GTEST_SKIP() << "only root can make a small disk";
  }
  const std::shared_ptr<void> mounted(nullptr, [&](void*) { ::umount2(path, MNT_DETACH); });
  work.write("little", "1");
  // Three MiB are within all default limits and would fit on the disk of 64, so only the care for
  // free space can leave this file out.
  work.write("much", std::string(3 << 20, 'x'));
  const auto snapshot = capture_workspace(work.path(), path, "s", "1");
  EXPECT_EQ(text_of("little", snapshot), "1");
  ASSERT_EQ(snapshot.omissions.size(), 1u);
  EXPECT_EQ(snapshot.omissions[0].path, "much");

  // Git was packing when the disk was full.
  const fs::path packs = fs::path(*snapshot.store) / "objects/pack", torn = packs / "tmp_pack_x";
  std::ofstream(torn) << "PACK";
  // Tidying has to tell such a remnant from a pack that some git is still writing, and goes by its
  // age.
  fs::last_write_time(torn, fs::file_time_type::clock::now() - std::chrono::days(2));
  tidy_own_repositories(path);
  EXPECT_TRUE(fs::is_empty(packs));
}

// Else the chat would have no more checkpoints, or one that says that all is committed.
TEST(CheckpointStore, GoesOnWithoutTheFilesOfADamagedCheckpoint) {
  const TestRepository work;
  const TemporaryDirectory files;
  CheckpointStore store(StorageRoots::from_user_root(files.path()));
  work.write("committed", "1");
  work.commit();
  for (int at = 0; at < 30; ++at) work.write("new" + std::to_string(at), "1");
  CheckpointMoment moment{.session_id = "s", .turn_id = "t", .workspace_id = "w"};
  const fs::path directory = store.index_path("s").parent_path();
  for (const bool is_gone : {false, true}) {
    store.create(moment, work.path());
    // There is one checkpoint on record at this point, so the first entry is the list of its
    // files.
    const fs::path list = fs::directory_iterator(directory / "files")->path();
    if (is_gone) {
      fs::remove(list);
    } else {
      // This leaves a list that breaks off after its first character. The second round removes it
      // altogether, and both must give the same Failure.
      std::ofstream(list) << "{";
    }
    TurnCheckpointRecord damaged = store.list("s").back();
    EXPECT_THROW(load_files(directory, damaged), Failure);
    moment.boundary = TurnCheckpointBoundary::after_turn;
    const auto next = store.create(moment, work.path()).snapshot;
    // The checkpoint after the turn finds a damaged one before it and must look at the tree
    // afresh. Taking over an empty list would claim that none of the 30 files is there.
    EXPECT_EQ(next.files.size(), 30);
    EXPECT_EQ(text_of("new29", next), "1");
    // Clears the record, so that the next round has again just one list to damage.
    store.forget({"s"});
    moment.boundary = TurnCheckpointBoundary::before_turn;
  }
}

TEST(CheckpointStore, LeavesNothingInTheRepositoryOfATreeThatIsGone) {
  const TestRepository work;
  const TemporaryDirectory files;
  CheckpointStore store(StorageRoots::from_user_root(files.path()));
  work.write("file", "");
  work.commit();
  work.git({"worktree", "add", "-q", "--detach", files / "tree"});
  store.create({.session_id = "s", .turn_id = "t", .workspace_id = "w"}, files / "tree");
  // Checkpoints of a linked tree leave refs in the user's repository. This makes sure there are
  // some, or the last line would prove nothing.
  EXPECT_NE(work.git({"for-each-ref", "refs/brask"}), "");
  work.git({"worktree", "remove", files / "tree"});
  // Careful users let git look for no repository that isn't in a working tree.
  std::ofstream(files / "settings") << "[safe]\nbareRepository = explicit\n";
  ::setenv("GIT_CONFIG_GLOBAL", (files / "settings").c_str(), 1);
  // The tree that the record names is gone, so the refs have to be reached through the repository
  // it belonged to.
  store.forget({"s"});
  ::unsetenv("GIT_CONFIG_GLOBAL");
  EXPECT_EQ(work.git({"for-each-ref", "refs/brask"}), "");
}

// Its turn is over before its last checkpoint is made.
TEST(CheckpointStore, LeavesNothingOfAChatThatAnotherWindowDeletesMeanwhile) {
  const TestRepository work;
  const TemporaryDirectory files;
  const auto roots = StorageRoots::from_user_root(files.path());
  // Two stores on the same directories stand for two windows. They share nothing in memory, so
  // only what is on disk can keep them in step.
  CheckpointStore here(roots), there(roots);
  work.write("a", "secret");
  CheckpointMoment moment{.session_id = "s", .turn_id = "t", .workspace_id = "w"};
  constexpr int kTries = 20;
  for (int at = 0; at < kTries; ++at) {
    moment.boundary = TurnCheckpointBoundary::before_turn;
    const auto begin = Clock::now();
    const auto store = here.create(moment, work.path()).snapshot.store.value();
    // Measures one whole checkpoint, so that the deletion can be placed within the next one. If it
    // takes 40 ms, try 5 of 20 deletes after 10 ms.
    const Duration time = Clock::now() - begin;
    moment.boundary = TurnCheckpointBoundary::after_turn;
    auto last = spawn([&] {
      try {
        here.create(moment, work.path());
      } catch (const std::exception&) {
        // Its directory went at that moment.
      }
    });
    sleep_for(time * at / kTries);
    there.forget({"s"});
    last.join();
    // The first call may have come before the other thread wrote its ref, so one more is needed
    // after that thread has ended. It must find the ref although the chat is already deleted.
    there.forget({"s"});  // as the upkeep does with what is on record
    EXPECT_EQ(git_in(store, {"for-each-ref"}), "") << at;
  }
}

// A power cut may leave empty files. Else no project could go back any more.
TEST(OwnRepository, IsMendedWhenGitRefusesIt) {
  const TestRepository work;
  work.write("a", "1");
  // The second value tells whether the old texts must outlast the mending. With a file in place of
  // the folder "refs" only the new checkpoint has to work.
  const std::pair<const char*, bool> cases[] = {{"HEAD", true}, {"config", true}, {"refs", false}};
  for (const auto& [damaged, keeps_texts] : cases) {
    const TemporaryDirectory data;
    const auto before = capture_workspace(work.path(), data.path(), "s", "1");
    const fs::path place = fs::path(*before.store) / damaged;
    fs::remove_all(place);
    std::ofstream(place) << (damaged == std::string("config") ? "[core" : "");
    // The snapshot from before the damage is handed over as the last one. Its commit may be gone
    // with the old repository, so it can't simply serve once more.
    const auto after = capture_workspace(work.path(), data.path(), "s", "2", {}, {}, &before);
    EXPECT_EQ(text_of("a", after), "1") << damaged;
    if (keeps_texts) EXPECT_EQ(text_of("a", before), "1") << damaged;
  }
}

// It has the checkpoints of all chats.
TEST(OwnRepository, StaysWhereGitCanMakeNoOtherOne) {
  const TemporaryDirectory data;
  fs::create_directory(data / "unknown.git");
  std::ofstream(data / "unknown.git/text") << "1";
  // The second try shows that a failed one leaves nothing behind that would make the next lose the
  // directory.
  for (int tries = 0; tries < 2; ++tries) {
    EXPECT_THROW(mend_own_repository(data.path(), "unknown"), std::exception);
    EXPECT_TRUE(fs::exists(data / "unknown.git/text"));
  }
}

// Whoever deletes a chat wants nothing of it to stay, and all of the others.
TEST(OwnRepository, ErasesWhatOnlyADeletedSessionHad) {
  const TestRepository work;
  const TemporaryDirectory data;
  for (const bool is_packed : {false, true}) {
    work.write("a", "shared");
    work.write("b", "secret");
    const auto gone = capture_workspace(work.path(), data.path(), "gone", "1");
    work.write("b", "other");
    const auto kept = capture_workspace(work.path(), data.path(), "kept", "1");
    // Everything now lies in one pack with the shared text, so the secret can't be erased by
    // removing a file of its own; the pack has to be written anew without it.
    if (is_packed) git_in(*kept.store, {"repack", "-adq"}, {.changes = true});
    release_snapshots(*gone.store, {"gone"}, true);
    // No file has been made to look older here, so what a deleted session had must go at once,
    // without the day of grace that other texts get.
    tidy_own_repositories(data.path());
    EXPECT_THROW(text_of("b", gone), Failure) << is_packed;
    EXPECT_EQ(text_of("a", kept) + text_of("b", kept), "sharedother") << is_packed;
  }
}

TEST(OwnRepository, KeepsWhatAnotherSessionGetsWhileItIsErased) {
  const TestRepository work;
  const TemporaryDirectory data;
  work.write("a", "shared");
  const auto gone = capture_workspace(work.path(), data.path(), "gone", "1");
  release_snapshots(*gone.store, {"gone"}, true);
  // Holding this keeps the tidying from removing texts until the other session has made its
  // checkpoint.
  std::optional writing = lock_texts(*gone.store);
  const auto tidying = spawn([&] { tidy_own_repositories(data.path()); });
  sleep_for(std::chrono::milliseconds(300));  // by then it has looked, and waits
  // The text is still in the store, but when the tidying looked only the deleted session had it.
  // It must look again once it gets its turn, or this checkpoint would lose its text.
  const auto kept = capture_workspace(work.path(), data.path(), "kept", "1");
  writing.reset();
  wait_for(tidying.end());
  EXPECT_EQ(text_of("a", kept), "shared");
}

// Disks would fill up otherwise. What somebody may have begun to use again stays for a day.
TEST(OwnRepository, ForgetsWhatNoCheckpointHas) {
  const TestRepository work;
  const TemporaryDirectory data;
  work.write("a", "gone");
  const auto gone = capture_workspace(work.path(), data.path(), "s", "1");
  work.write("a", "kept");
  const auto kept = capture_workspace(work.path(), data.path(), "s", "2");
  git_in(*kept.store, {"repack", "-adq"}, {.changes = true});
  release_snapshots({gone});
  // Sets back the time of each file in the store, as if nobody had written there for so many days.
  const auto age = [&](int days) {
    for (const auto& it : fs::recursive_directory_iterator(*kept.store)) {
      if (it.is_regular_file()) {
        fs::last_write_time(it, fs::file_time_type::clock::now() - std::chrono::days(days));
      }
    }
  };
  age(5);
  tidy_own_repositories(data.path());
  // One tidying isn't enough even though all files look five days old: the text stays readable. It
  // goes when the store has aged once more and is tidied again.
  EXPECT_EQ(text_of("a", gone), "gone");
  age(5);
  tidy_own_repositories(data.path());
  EXPECT_THROW(text_of("a", gone), Failure);
  EXPECT_EQ(text_of("a", kept), "kept");
}

}  // namespace
}  // namespace brask
