/*
 * Checks that a planned rollback gives files their earlier content, keeps what the user, other
 * chats or other people's commits have put there, and names what can't be told apart. The first
 * tests fill a RetiredWork by hand with edits, stretches of time and texts kept by digest. The
 * others use a fixture around a real git repository: they capture a checkpoint, change files,
 * capture again, and plan from the moments in between. The plan's changes then go through a
 * journal, and the tests compare files, index or names with what they expect. Whose doing a change
 * is follows from times in milliseconds, so moments have to be in order and many steps need a
 * pause between them.
 */
#include "changes/rewind/restore_plan.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>
#include <ranges>

#include "base/async/wait.h"
#include "base/crypto/hash.h"
#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/git/trusted.h"
#include "base/text/lines.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/rewind/brought_by_git.h"
#include "changes/rewind/left_in_git.h"
#include "changes/rewind/unkept_changes.h"
#include "changes/undo/file_state.h"
#include "changes/undo/user_writes.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// Every file outside of ".git", with its text, or the target of a link.
std::map<std::string, std::string> files_of(const fs::path& directory) {
  // Compares whole trees, so that a test sees files that are too many as well as those that are
  // missing. Directories themselves don't appear, so an empty one that stays behind has to be
  // checked for separately.
  std::map<std::string, std::string> files;
  for (fs::recursive_directory_iterator it(directory), end; it != end; ++it) {
    const std::string path = it->path().lexically_relative(directory);
    // Only the repository's own ".git" at the top is skipped. That of a repository further inside,
    // such as "web/.git/config", is listed, and tests that make such repositories filter it out
    // themselves.
    if (path == ".git") it.disable_recursion_pending();
    // is_directory() follows links, so without the second condition a link to a directory would
    // drop out here. It has to be listed with its target, as several tests turn folders into
    // links.
    if (it->is_directory() && !it->is_symlink()) continue;
    struct stat status;
    ::lstat(it->path().c_str(), &status);
    // The prefix keeps a link apart from a file that holds the same words. The target is read and
    // not followed, so links that lead nowhere work as well.
    files[path] = it->is_symlink() ? "-> " + fs::read_symlink(it->path()).string()
                                   : read_file(it->path()).value();
    // One execute bit for anybody is enough, so 0750 and 0711 look the same here. Tests that care
    // for the exact mode compare permissions themselves. Links are left out because their own mode
    // says nothing: on Linux it has all of these bits.
    if (status.st_mode & 0111 && !it->is_symlink()) files[path] += " (program)";
  }
  return files;
}

// Drops the reasons, so that the tests don't depend on their wording. The result compares with a
// set of names, whatever the order in which the plan has found them.
FilePaths left_by(const RestorePlan& plan) {
  const auto names = std::views::keys(plan.left);
  return {names.begin(), names.end()};
}

// Of files that git doesn't look after only the recorded edits tell.
TEST(RetiredWork, KnowsWhoseDoingAFileIs) {
  // Each case is a little history of the one file "f", written in letters that stand for whole
  // contents. The steps run in the order of the string, and "present" is what the file holds when
  // the plan is made, which may differ from where the steps end.
  struct Case {
    std::string steps;  // "ab" has made "b" of "a", "-" is no file, and "!" is a command
    char present;
    std::string outcome;  // what the file is to hold; "=" when nothing is to happen
  };
  // These have to be the exact sentences of the planner, as they are compared as a whole with the
  // refusal for "f". The first is for a gap between two recorded edits, the second for one between
  // the last edit and the present file.
  const std::string in_between = "File 'f' changed between captured turns";
  const std::string since = "File 'f' changed since its recorded snapshot";
  // An edit that begins with something else than the one before has left is refused, as in "ab
  // cd", unless a command ran in between, as in "ab !! cd". A second edit that begins again with
  // "a", as in "ab ac", is no such gap, since "a" is what the file gets back anyway.
  for (const auto& it : std::vector<Case>{{"ab", 'b', "a"},
                                          {"ab bc", 'c', "a"},
                                          {"-a ab", 'b', "-"},
                                          {"a-", '-', "a"},
                                          {"ab", 'a', "="},
                                          {"-a a-", '-', "="},
                                          {"ab ac", 'c', "a"},  // the user took the first one back
                                          {"ab !! cd", 'd', "a"},
                                          {"ab cd", 'd', in_between},
                                          {"ab", 'x', since},
                                          {"ab", '-', since},
                                          {"a-", 'x', since}}) {
    const TemporaryDirectory workspace, blobs;
    RetiredWork work{.workspace = fs::canonical(workspace.path())};
    // Makes a file named after the letter, with that letter as its content. "-" gives an empty
    // path, which the next lambda turns into an empty digest, and that is how a step tells that
    // there was no file before or after it.
    const auto keep = [&](char content) -> fs::path {
      if (content == '-') return {};
      std::ofstream(blobs / std::string(1, content)) << content;
      return blobs / std::string(1, content);
    };
    const auto digest = [](const fs::path& blob) {
      return blob.empty() ? "" : digest_of(look(blob));
    };
    if (it.present != '-') std::ofstream(workspace / "f") << it.present;
    // A step takes two letters and a space, so it begins at 0, 3, 6 and so on, at the times 0, 300
    // and 600. In "ab !! cd" the command therefore runs from 300 to 301, strictly between the
    // edits at 0 and at 600.
    for (std::uint64_t at = 0; at < it.steps.size(); at += 3) {
      const std::uint64_t time = 100 * at;
      if (it.steps[at] == '!') {
        work.unseen.push_back({time, time + 1});
        continue;
      }
      const fs::path before = keep(it.steps[at]), after = keep(it.steps[at + 1]);
      work.edits["f"].push_back({.begun_at_ms = time,
                                 .ended_at_ms = time,
                                 .before = digest(before),
                                 .after = digest(after)});
      // This "it" is a path and hides the case of the outer loop until the braces close. The plan
      // gets texts only by digest from this map, so each content that exists is entered, while the
      // empty path of "-" has to be skipped.
      for (const fs::path& it : {before, after}) {
        if (!it.empty()) work.texts[digest(it)] = it;
      }
    }
    const RestorePlan plan = plan_restore(work);
    // A refusal goes before the changes. A change whose "content" is an empty function takes the
    // file away, which reads as "-" here; otherwise calling it gives the text. When neither is
    // there, nothing is to happen and "=" remains.
    std::string outcome = "=";
    if (!plan.refusals.empty()) {
      outcome = plan.refusals.at("f");
    } else if (!plan.changes.empty()) {
      outcome = plan.changes[0].content ? plan.changes[0].content() : "-";
    }
    EXPECT_EQ(outcome, it.outcome) << it.steps << it.present;
  }
}

// Its edit was the last thing that happened to the file, and the command's record has it, too.
TEST(RetiredWork, LeavesWhatAnotherChatHasEditedWhileACommandRan) {
  const TemporaryDirectory workspace, blobs;
  // The command runs from 10 to 50. The edit on record for it ends at 55, after the command, and
  // spans the other chat's edit of 30 to 31, so both the command's line and the other's are in its
  // "after".
  RetiredWork work{.workspace = fs::canonical(workspace.path()), .unseen = {{10, 50, true}}};
  const auto keep = [&](const std::string& text) {
    const std::string digest = digest_of({.exists = true, .content = text});
    std::ofstream(blobs / digest) << text;
    work.texts[digest] = blobs / digest;
    return digest;
  };
  // The command has put a line before the five, and the other chat has added one behind them.
  // "between" is the file with the command's line alone: the other chat's step begins there, which
  // is what lets the two be told apart.
  const std::string base = "1\n2\n3\n4\n5\n";
  const std::string before = keep(base), between = keep("command\n" + base);
  const std::string after = keep("command\n" + base + "other\n");
  work.edits["f"] = {{.begun_at_ms = 30, .ended_at_ms = 55, .before = before, .after = after}};
  work.others["f"] = {{.begun_at_ms = 30, .ended_at_ms = 31, .before = between, .after = after}};
  std::ofstream(workspace / "f") << "command\n" + base + "other\n";
  // From "command, 1 to 5, other" only the first line goes, since the other chat's step from
  // "between" to "after" accounts for the last one. Taking back the whole recorded edit, down to
  // "1 to 5", would cost that chat its line.
  const RestorePlan plan = plan_restore(work);
  ASSERT_EQ(plan.changes.size(), 1u);
  EXPECT_EQ(plan.changes[0].content(), base + "other\n");
}

// He has changed the last line between the two edits.
TEST(RetiredWork, TakesBackNeighboursBetweenWhichTheUserWrites) {
  const TemporaryDirectory workspace, blobs;
  RetiredWork work{.workspace = fs::canonical(workspace.path())};
  // Files each text under its digest, as the plan has to look up both sides of an edit to find
  // which lines it has changed. Texts that occur twice are written again with the same content,
  // which does no harm.
  const auto edit = [&](std::uint64_t time, const std::string& before, const std::string& after) {
    for (const std::string& text : {before, after}) {
      std::ofstream(blobs / sha256_hex(text)) << text;
      work.texts[sha256_hex(text)] = blobs / sha256_hex(text);
    }
    work.edits["f"].push_back({.begun_at_ms = time,
                               .ended_at_ms = time,
                               .before = sha256_hex(before),
                               .after = sha256_hex(after)});
  };
  // The first edit makes "two, new" of "2", the second makes "three" of "3". The second starts
  // with "his 4" where the first had left "4", so the two don't join and that difference counts as
  // the user's.
  edit(100, "1\n2\n3\n4\n", "1\ntwo\nnew\n3\n4\n");
  edit(200, "1\ntwo\nnew\n3\nhis 4\n", "1\ntwo\nnew\nthree\nhis 4\n");
  std::ofstream(workspace / "f") << "1\ntwo\nnew\nhis\nthree\nhis 4\n";
  const RestorePlan plan = plan_restore(work);
  // The user's "his" stands right between the lines of both edits. Taken back one by one, "two,
  // new" becomes "2" and "three" becomes "3", while "his" keeps its place between them and "his 4"
  // stays at the end.
  ASSERT_EQ(plan.changes.size(), 1u);
  EXPECT_EQ(plan.changes[0].content(), "1\n2\nhis\n3\nhis 4\n");
}

// As on a machine that wakes up. The times may be in order all the same.
TEST(RetiredWork, KnowsNotWhoWasAtWorkOnceTheClockWasPutBack) {
  for (const bool was_put : {false, true}) {
    std::vector<TurnCheckpointRecord> all(2);
    for (std::uint64_t at : {0, 1}) all[at].captured_at_ms = all[at].snapshot.captured_at_ms = at;
    // The first checkpoint now claims to have started at 1000, though it was captured at 0 and the
    // next one at 1. The capture times alone are still in order, so only the start betrays the
    // clock, and the command's stretch from 0 to 1 can't be credited to the turns any more.
    if (was_put) all.front().snapshot.started_at_ms += 1000;
    RetiredWork work{.unseen = {{0, 1}}};
    work.add(all);
    EXPECT_EQ(work.whose("f", 0, 1).whose, was_put ? Whose::unclear : Whose::turns);
  }
}

// A repository to work in, a data directory apart from it, and the steps that most tests share:
// capture, plan with since(), apply. Files and checkpoints are real, so the tests depend on the
// clock and on git. Both directories are temporary and belong to the fixture, so each test starts
// with new ones; loops within a test have to clear the workspace themselves.
class Restore : public testing::Test {
 protected:
  // Gives what it wrote.
  std::string in_shell(const std::string& line) const {
    // With "-e" the shell stops at the first command that fails, and the expectation below reports
    // it. Commands that are meant to fail, such as a merge with conflicts, therefore need "|| :"
    // or a "!" in front. A failure is reported but doesn't end the test.
    const Output output =
        run({.program = "bash", .arguments = {"-ec", line}, .directory = work.path()});
    EXPECT_TRUE(output.status.success()) << line << output.errors;
    return output.text;
  }

  // Reads "limits" when it is called, so a test that wants other limits has to set them before the
  // capture they are for. All captures belong to the session "s", and loops use the same id again.
  CheckpointSnapshot capture(const std::string& id) const {
    return capture_workspace(work.path(), data / "repositories", "s", id, limits);
  }
  // All that has changed since then is a command's doing.
  RetiredWork since(const CheckpointSnapshot& then) const {
    // Captures the workspace anew, so it must come after the last change that the plan is to know
    // from a checkpoint. What a test writes later is only found in the files themselves. Tests
    // with more precise knowledge then narrow "unseen", add edits, or put further moments between
    // the two; those have to go in by time.
    const auto now = capture("now");
    return {.workspace = work.path(),
            .moments = {then, now},
            .unseen = {{then.captured_at_ms, now.captured_at_ms}},
            .came = brought_between(then, now)};
  }
  // The short way for tests in which all that happened since is a command's. It drops the plan, so
  // tests that ask for names or for what is left make the plan themselves.
  void restore(const CheckpointSnapshot& then) const { apply(plan_restore(since(then))); }
  // Goes through the journal as a real rollback does, not straight to the files. Tests that change
  // something between plan and apply rely on that: the journal may throw a Failure, as it does
  // when a link has been changed in the meantime.
  void apply(const RestorePlan& plan) const {
    RollbackJournals(StorageRoots::from_user_root(data.path()))
        .apply({.session_id = "s",
                .session_dir = data / "sessions/s",
                .workspace = work.path(),
                .files = plan.changes});
  }

  // The same with the index.
  void go_back(const RetiredWork& done, RestorePlan& plan) const {
    // The files have to be looked at before apply(), because afterwards their old state is gone.
    // tidy_index() gets this state together with the work and the plan's "left", which it may add
    // to, so the plan isn't const here.
    std::map<fs::path, FileState> stood;
    for (const FileChange& it : plan.changes) stood.emplace(it.path, look(it.path));
    apply(plan);
    tidy_index(done, stood, plan.left, data.path());
  }

  const TestRepository work;
  const TemporaryDirectory data;
  // Not const, unlike the two directories, because tests set it between captures. A capture made
  // under one set of limits and the next under another is a case of its own.
  CaptureLimits limits;
};

// One checkpoint has to cover as many kinds of files as possible: committed, changed, untracked,
// ignored, linked, executable and filtered, and names that are a file now and a folder later. All
// is compared at the end, so one kind that is handled wrongly fails the whole test.
TEST_F(Restore, GivesBackEveryFileAsItWas) {
  // Line ends that git changes, and a filter as large files have one.
  work.git({"config", "filter.large.clean", "sed s/content/pointer/"});
  // "clean" runs when git stores a file and "smudge" when it checks one out. So git has "pointer"
  // where the workspace has "content", and a plan that took the stored text as it is would write
  // "pointer" into the file.
  work.git({"config", "filter.large.smudge", "sed s/pointer/content/"});
  work.write(".gitattributes", "*.bat text eol=crlf\n*.large filter=large\n");
  work.write(".gitignore", ".env\n");
  work.write(".env", "secret");
  for (const char* name : {"clean.bat", "dirty.bat", "edited", "deleted/inside", "committed"}) {
    work.write(name, "one\r\n");
  }
  work.write("clean.large", "content");
  work.write("becomes_directory", "file");
  work.write("becomes_directory_later", "file");
  work.write("has_become_directory", "file");
  work.write("becomes_file/a/b", "file");
  work.write("becomes_link", "file");
  work.write("program", "run");
  fs::permissions(work / "program", fs::perms(0750));
  fs::permissions(work / "deleted/inside", fs::perms(0600));
  fs::create_symlink("edited", work / "link");
  work.commit();
  // With "eol=crlf" a checkout would write the line with "\\r\\n", and the file has a bare "\\n".
  // Only a checkpoint that keeps the bytes themselves can give that back.
  work.write("dirty.bat", "two\n");  // as no checkout would make it
  work.write("untracked", "mine");
  fs::remove(work / "committed");
  fs::remove(work / "has_become_directory");
  work.write("has_become_directory/x", "mine");
  // Everything that the user has, including what he has deleted himself and a folder that replaced
  // a committed file, must be in place by now. The index is read as well, to see that a capture
  // leaves it alone.
  const auto before = files_of(work.path());
  const std::string index = read_file(work / ".git/index").value();
  const auto then = capture("then");
  EXPECT_EQ(then.quality, TurnWorkspaceCheckpointQuality::exact);
  EXPECT_EQ(read_file(work / ".git/index"), index);

  // All that an agent may do, some of it committed.
  for (const char* name : {"clean.bat", "dirty.bat", "edited", "clean.large", "untracked",
                           "committed", "new/deep/file", "program"}) {
    // "three\\n" goes into files that were committed, changed, untracked or deleted, and into one
    // that is new. "committed" has to vanish again, since the user had deleted it before the
    // checkpoint.
    work.write(name, "three\n");
  }
  fs::permissions(work / "program", fs::perms(0640));
  for (const char* name : {"deleted", "becomes_directory", "becomes_file", "becomes_link"}) {
    fs::remove_all(work / name);
  }
  // A file gives way to a folder two levels deep, and below a folder gives way to a file. Going
  // back needs the right order: what is in the way has to be gone before the old file or folder
  // can take its place.
  work.write("becomes_directory/x/y", "new");
  work.write("becomes_file", "new");
  fs::create_symlink("edited", work / "becomes_link");
  work.commit();
  work.write(".gitignore", "");      // so that .env isn't ignored any more
  work.write(".gitattributes", "");  // and git takes all files as they are
  work.write("another", "new");
  fs::remove(work / "becomes_directory_later");
  work.write("becomes_directory_later/x", "new");
  // Taken after the agent's commit. The rollback gives back files and doesn't move HEAD, so this
  // commit has to be the current one afterwards, too.
  const std::string head = work.git({"rev-parse", "HEAD"});
  restore(then);
  EXPECT_EQ(files_of(work.path()), before);
  // files_of() doesn't list empty directories, so this is the check that "new/deep" goes along
  // with the file that was in it.
  EXPECT_FALSE(fs::exists(work / "new"));
  EXPECT_EQ(fs::status(work / "program").permissions(), fs::perms(0750));
  EXPECT_EQ(fs::status(work / "deleted/inside").permissions(), fs::perms(0600));
  EXPECT_EQ(work.git({"rev-parse", "HEAD"}), head);
  // A second plan against the same checkpoint finds nothing more to do. If some file came back
  // with a different mode or line end than was recorded, it would show up here.
  EXPECT_TRUE(plan_restore(since(then)).changes.empty());
}

// Nobody could bring these back: they are in no checkpoint.
TEST_F(Restore, LeavesAloneWhatWasLeftOut) {
  // Untracked files may have 100 bytes and there may be five of them. "data/large" with 1000 bytes
  // is over the first limit, and that makes the quality of the checkpoint "tracked_only".
  limits = {.untracked_file = 100, .files = 5};
  work.write("tracked", "one");
  work.write("private", "one");
  work.commit();
  work.write("data/large", std::string(1000, 'x'));
  const auto then = capture("then");
  EXPECT_EQ(then.quality, TurnWorkspaceCheckpointQuality::tracked_only);

  work.write("tracked", "two");
  // It would fit by now, but the earlier checkpoint lacks what it held, so it must stay as it is.
  // "movie" is too large, and the ten files in "many" are more than the five allowed.
  work.write("data/large", "small by now");
  work.write("movie", std::string(1000, 'x'));
  for (int i = 0; i < 10; ++i) work.write("many/" + std::to_string(i), "new");
  // The file stays on disk but git no longer tracks it, and the new ".gitignore" hides it as well.
  // The first checkpoint has it as a tracked file, so its text "one" is still there to be given
  // back.
  work.git({"rm", "-q", "--cached", "private"});
  work.git({"commit", "-q", "-m", "Private"});
  work.write(".gitignore", "private\n");
  work.write("private", "two");
  // Taken before the rollback, so that it holds all that must stay: the large file, the film and
  // the ten new ones. Only "tracked" and "private" go back to "one", and ".gitignore" goes, as it
  // is new and small.
  auto expected = files_of(work.path());
  restore(then);
  expected["tracked"] = expected["private"] = "one";
  expected.erase(".gitignore");
  EXPECT_EQ(files_of(work.path()), expected);
}

// Git tells nothing of what happens to these, so nobody may believe that all is as it was.
TEST_F(Restore, NamesWhatHasChangedUnseen) {
  for (const char* name : {"marked", "marked_too", "seen"}) work.write(name, "one");
  work.write(".gitignore", "dist/\nidle/\n*.log\n");
  work.commit();
  for (const char* name : {"dist/page", "idle/page"}) work.write(name, "one");
  // Git is told not to look at these two any more. One is changed later and the other isn't, so
  // the test shows both that the change is found and that an unchanged file isn't named.
  work.git({"update-index", "--assume-unchanged", "marked", "marked_too"});
  for (const char* name : {"inner/file", "other/file"}) {
    work.write(name, "one");
    work.git({"init", "-q", fs::path(name).parent_path().string()});
  }
  work.write("back\\slash", "one");
  const auto then = capture("then");

  // The clock that gives files their times is behind the other one.
  struct stat seen;
  // Writes again until the file's change time, in whole milliseconds, is later than the capture.
  // With a capture at 5000 and a change time of 4998 another round is needed, as the change would
  // seem to belong to the time before the checkpoint.
  do {
    work.write("seen", "two");
    ASSERT_EQ(::stat((work / "seen").c_str(), &seen), 0);
  } while (seen.st_ctim.tv_sec * 1000 + seen.st_ctim.tv_nsec / 1'000'000 <=
           static_cast<std::int64_t>(then.captured_at_ms));
  for (const char* name : {"marked", "inner/file", "back\\slash", "dist/page", "new.log"}) {
    work.write(name, "two");
  }
  const auto done = since(then);
  // These come back even though git was told to overlook "marked" and one name has a backslash in
  // it. "marked_too" is absent, because nothing has happened to it.
  EXPECT_EQ(plan_restore(done).restored,
            (std::vector<std::string>{"back\\slash", "marked", "seen"}));
  // Ignored files and inner repositories can only be named: "dist" and "inner" as whole folders,
  // "new.log" by itself. "idle" and "other" hold what they held before, so they are missing here.
  EXPECT_EQ(unseen_changes(done), (FilePaths{"dist", "inner", "new.log"}));
}

// The user has changed it since. Where nobody knows whose doing the edit has found, that stays.
TEST_F(Restore, TakesBackOrNamesWhatACommandHasChangedBeforeTheEdits) {
  work.write("f", "1\n2\n3\n4\n5\n");
  work.commit();
  const auto then = capture("then");
  // Times of files advance in ticks, so two writes in a row may get the same one. Four ticks
  // between them keep the order of writes visible in their times.
  const auto pause = [] { sleep_for(std::chrono::milliseconds(4 * kClockTick)); };
  const TemporaryDirectory blobs;
  std::map<std::string, fs::path> texts;
  // Leaves three traces of each text: in the file, as a copy among the blobs, and in "texts" under
  // its digest. The caller has to read the change time right after it, before the next write moves
  // it.
  const auto write = [&](const std::string& name, const std::string& text) {
    pause();
    work.write("f", text);
    fs::copy_file(work / "f", blobs / name);
    const std::string digest = digest_at(work / "f");
    texts[digest] = blobs / name;
    return digest;
  };
  const std::string before = write("before", "command\n1\n2\n3\n4\n5\n");
  const std::uint64_t found_at = change_time(work / "f");
  const std::string after = write("after", "command\n1\n2\n3\n4\nedit\n");
  const std::uint64_t edited_at = change_time(work / "f");
  write("present", "command\n1\n2\nuser\n3\n4\nedit\n");

  RetiredWork done = since(then);
  // The command counts only up to the moment when the edit found the file. So its line at the top
  // is the command's, the last line is the edit's, and "user", which came after both, belongs to
  // neither.
  done.unseen = {{then.captured_at_ms, found_at, true}};
  done.edits["f"] = {{.begun_at_ms = edited_at,
                      .ended_at_ms = edited_at,
                      .found_at_ms = found_at,
                      .before = before,
                      .after = after}};
  done.texts = texts;
  // A command of another chat ran as well, so nobody knows whose doing the edit has found.
  RetiredWork beside_another = done;
  // The same history, but with another chat's command over the same time. The line "command" may
  // be that chat's now, so the plan keeps it and names the file, where the first plan takes it
  // back and names nothing.
  beside_another.beside = {{then.captured_at_ms, edited_at}};
  const auto text_after = [](const RestorePlan& plan) { return plan.changes.at(0).content(); };
  const RestorePlan clear = plan_restore(done);
  EXPECT_EQ(text_after(clear), "1\n2\nuser\n3\n4\n5\n");
  EXPECT_TRUE(clear.left.empty());
  const RestorePlan plan = plan_restore(beside_another);
  EXPECT_EQ(text_after(plan), "command\n1\n2\nuser\n3\n4\n5\n");
  EXPECT_EQ(left_by(plan), FilePaths{"f"});
}

// No checkpoint was made right before the command, but what it has found there is on record.
TEST_F(Restore, LeavesWhatWasSavedRightBeforeACommand) {
  work.write("f", "1\n2\n3\n");
  work.commit();
  const auto then = capture("then");
  const TemporaryDirectory blobs;
  const auto write = [&](const std::string& text) {
    sleep_for(std::chrono::milliseconds(4 * kClockTick));
    work.write("f", text);
    return change_time(work / "f");
  };
  // In the first round the command has thrown the user's line away by going back to what is
  // committed, in the second it has added a line. Both times the file has to end up as he saved
  // it, not as the checkpoint has it.
  for (const std::string after : {"1\n2\n3\n", "1\nuser\n2\n3\ncommand\n"}) {
    const std::uint64_t saved = write("1\nuser\n2\n3\n");
    const std::string before = digest_at(work / "f");
    fs::copy_file(work / "f", blobs / "before", fs::copy_options::overwrite_existing);
    const std::uint64_t written = write(after);
    RetiredWork done = since(then);
    // The save must lie before the beginning and the command's write after it. write() waits four
    // ticks before it writes, so two ticks after the save is between the two.
    const std::uint64_t begin = saved + 2 * kClockTick, end = done.moments.back().captured_at_ms;
    done.unseen = {{begin, end, true}};
    // "found_at_ms" ties the text that the command found to the time of the save, which is before
    // the command began. That is what shows "user" to be older than the command, as no checkpoint
    // lies between.
    done.edits["f"] = {{.begun_at_ms = written,
                        .ended_at_ms = end,
                        .found_at_ms = saved,
                        .before = before,
                        .after = digest_at(work / "f")}};
    done.texts[before] = blobs / "before";
    const RestorePlan plan = plan_restore(done);
    ASSERT_EQ(plan.changes.size(), 1u) << after;
    EXPECT_EQ(plan.changes[0].content(), "1\nuser\n2\n3\n") << after;
  }
}

// The last checkpoint hasn't got it, whether that has the file or its commit does.
TEST_F(Restore, LeavesWhatIsSavedRightBeforeTheFilesGoBack) {
  for (const bool is_committed : {false, true}) {
    const TemporaryDirectory blobs;
    std::ofstream(blobs / "before") << "1\n";
    work.write("f", "1\n");
    work.commit();
    const auto then = capture("then");
    work.write("f", "1\nagent\n");
    const std::uint64_t edited = change_time(work / "f");
    if (is_committed) work.commit();
    // since() captures here, so it must come before the user's last write below. In the second
    // round the agent's line is committed as well, and the latest text known to the checkpoint
    // comes from the commit.
    RetiredWork done = since(then);
    done.edits["f"] = {{.begun_at_ms = edited,
                        .ended_at_ms = edited,
                        .before = digest_at(blobs / "before"),
                        .after = digest_at(work / "f")}};
    done.texts[digest_at(blobs / "before")] = blobs / "before";
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    work.write("f", "1\nagent\nuser\n");
    apply(plan_restore(done));
    // Even the agent's line stays. The file has changed after the last look at it, so nothing is
    // written over it at all, rather than a mixture of old and new.
    EXPECT_EQ(read_file(work / "f"), "1\nagent\nuser\n") << is_committed;
  }
}

// A command has deleted it while the user was typing in a terminal, so no edit tells of that.
TEST_F(Restore, BringsBackADeletedFileWithWhatOthersHadWritten) {
  // In the first round the file held just what the recorded edit had left when it was deleted, so
  // it can go back to "old". In the second, somebody had written more, and the whole text comes
  // back instead of a guess.
  for (const std::string last : {"agent's", "agent's and user's"}) {
    const auto capture_with = [&](const std::string& text) {
      work.write("f", text);
      sleep_for(std::chrono::milliseconds(4 * kClockTick));
      return capture("then");
    };
    const auto then = capture_with("old");
    const std::string before = digest_at(work / "f");
    const auto edited = capture_with("agent's");
    const std::string after = digest_at(work / "f");
    const auto written = capture_with(last);
    fs::remove(work / "f");
    RetiredWork done = since(written);
    // The moments are "then", "written" and "now". The capture after the edit isn't among them and
    // only lends its time to the recorded step, so the plan has to connect the edit's "after" with
    // what "written" holds.
    done.moments.insert(done.moments.begin(), then);
    done.beside = {{written.captured_at_ms, done.moments.back().captured_at_ms}};
    done.edits["f"] = {{.begun_at_ms = edited.captured_at_ms,
                        .ended_at_ms = edited.captured_at_ms,
                        .before = before,
                        .after = after}};
    const RestorePlan plan = plan_restore(done);
    // The file is named in both rounds, also when "old" is back. Another command ran when it was
    // deleted, so nobody can say for sure whose deletion is being taken back.
    EXPECT_EQ(left_by(plan), FilePaths{"f"});
    apply(plan);
    EXPECT_EQ(read_file(work / "f"), last == "agent's" ? "old" : last);
  }
}

// That chat has gone back since, and has taken its file along. The user has made one more.
TEST_F(Restore, NamesWhatACommandHasRemovedBeforeAnotherChatWroteItAnew) {
  work.write("f", "old");
  work.commit();
  const auto then = capture("then");
  const auto pause = [] {
    sleep_for(std::chrono::milliseconds(4 * kClockTick));
    return change_time_from_now();
  };
  pause();
  fs::remove(work / "f");
  pause();
  work.write("f", "another's");
  // This step has no "before", as the file wasn't there when the other chat wrote it. The second
  // step further down is the reverse: it has a "before" and no "after", so that chat has removed
  // its file again.
  TurnStep wrote{.begun_at_ms = change_time(work / "f"), .after = digest_at(work / "f")};
  wrote.ended_at_ms = wrote.begun_at_ms;
  const std::uint64_t end = pause();
  const auto written = capture("written");
  const std::uint64_t gone = pause();
  fs::remove(work / "f");
  pause();
  work.write("f", "user's");
  RetiredWork done = since(written);
  done.moments.insert(done.moments.begin(), then);
  // The command's time ends once the other chat has written, and before that chat's file goes. So
  // only the first removal, that of "old", can be the command's.
  done.unseen = {{then.captured_at_ms, end}};
  done.others["f"] = {wrote, {.begun_at_ms = gone, .ended_at_ms = gone, .before = wrote.after}};
  const RestorePlan plan = plan_restore(done);
  // The file now holds "user's" and must not be written over. The text "old" is still missing from
  // the workspace because of the command, so the plan says so by naming the file.
  EXPECT_TRUE(plan.changes.empty());
  EXPECT_EQ(left_by(plan), FilePaths{"f"});
}

// A "git checkout" has cost the user all that he had not committed.
TEST_F(Restore, BringsBackWhatACommandHasTaken) {
  work.write("f", "committed");
  work.commit();
  work.write("f", "user's");
  const auto then = capture("then");
  // Takes the file from the index, which has "committed", and writes over the text that was never
  // staged. Only the checkpoint has "user's" after that.
  work.git({"checkout", "f"});
  restore(then);
  EXPECT_EQ(read_file(work / "f"), "user's");
}

// Their marks would pass for text, and be committed.
TEST_F(Restore, BringsNoConflictsBackThatWereSettledSince) {
  for (const char* text : {"0\n", "1\n", "2\n"}) {
    work.write("f", text);
    work.write("other", "old");
    work.commit();
  }
  // Captures while "f" still has its conflict marks, then settles and commits. "other" changes in
  // the same commit and comes back, which shows that only the file with the conflict is held back
  // and not all that was committed with it.
  const auto settle = [&](const char* what) {
    const auto then = capture("then");
    work.write("f", what);
    work.write("other", what);
    work.commit();
    const RestorePlan plan = plan_restore(since(then));
    EXPECT_EQ(plan.restored, std::vector<std::string>{"other"}) << what;
    EXPECT_EQ(left_by(plan), FilePaths{"f"}) << what;
  };
  // Reverting the commit that made "1" of "0" conflicts with the later "2", so git fails and
  // leaves marks in the file. The exception is needed here: without it there would be no conflict
  // to settle.
  EXPECT_ANY_THROW(work.git({"revert", "HEAD~"}));
  settle("1 and 2\n");
  // This leaves conflicts without a merge.
  work.write("f", "3\n");
  // The stash changes "2" or what was settled into "3", the commit makes it "4", and both touch
  // the same line. "stash pop" leaves marks but no merge under way, so the conflict can't be
  // recognized by a merge that is going on.
  work.git({"stash", "-q"});
  work.write("f", "4\n");
  work.commit();
  EXPECT_ANY_THROW(work.git({"stash", "pop", "-q"}));
  settle("3 and 4\n");
}

// A formatter finds the files of all workers, too.
TEST_F(Restore, NamesWhatACommandHasChangedInOtherWorkingTrees) {
  for (const char* name : {"f", "workers"}) work.write(name, "old");
  work.commit();
  work.git({"worktree", "add", "-q", "--detach", work / "trees/one"});
  const auto then = capture("then");
  for (const char* name : {"trees/one/f", "trees/one/workers"}) work.write(name, "new");
  RetiredWork done = since(then);
  // The other chat's step covers the whole time between the two checkpoints and accounts for
  // "workers". The same change to "f" has nobody else on record, so it is the only one that is
  // named.
  done.others["trees/one/workers"] = {
      {.begun_at_ms = then.captured_at_ms, .ended_at_ms = done.moments.back().captured_at_ms}};
  EXPECT_EQ(changed_in_other_trees(done), FilePaths{"trees/one/f"});
}

// His window died while it wrote the file, so nobody knows until when that went on.
TEST_F(Restore, NamesWhatACommandHasChangedAfterTheUsersWindowDied) {
  work.write("f", "old");
  work.commit();
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  work.write("f", "command's");
  RetiredWork done = since(then);
  // The step has a beginning and a "before", but no end and no "after". It may therefore reach
  // over the command's write, and the file is named and not changed.
  done.others["f"] = {{.begun_at_ms = then.captured_at_ms, .before = sha256_hex("old")}};
  const RestorePlan plan = plan_restore(done);
  EXPECT_TRUE(plan.changes.empty());
  EXPECT_EQ(left_by(plan), FilePaths{"f"});
}

// The command changes the same file afterwards, so nobody has his text alone.
TEST_F(Restore, NamesWhatTheUserHasSavedWhileACheckpointWasMade) {
  work.write("f", "1\n2\n");
  work.commit();
  auto then = capture("then");
  work.write("f", "user\n1\n2\n");
  const std::uint64_t saved_at = change_time(work / "f") + kClockTick;
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  // Moves the checkpoint's time behind the user's save, while its content is still that from
  // before it. That is what happens when a capture looks at a file first and takes its time at the
  // end.
  then.captured_at_ms = change_time_from_now();  // it had looked at the file before
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  work.write("f", "user\n1\n2\ncommand\n");
  RetiredWork done = since(then);
  done.others["f"] = {{.begun_at_ms = saved_at,
                       .ended_at_ms = saved_at,
                       .before = sha256_hex("1\n2\n"),
                       .after = sha256_hex("user\n1\n2\n")}};
  // Taking back everything since the checkpoint would cost him his line, as the checkpoint holds
  // "1, 2" only. The text with his line alone is known by its digest, but its words are nowhere in
  // "texts", so the plan can only name the file.
  const RestorePlan plan = plan_restore(done);
  EXPECT_TRUE(plan.changes.empty());
  EXPECT_EQ(left_by(plan), FilePaths{"f"});
}

// A command runs meanwhile, and writes there later.
TEST_F(Restore, LeavesWhatAnotherChatHasWrittenRightBeforeACheckpoint) {
  const auto write = [&](const std::string& text) {
    sleep_for(std::chrono::milliseconds(4 * kClockTick));
    work.write("f", text);
    return change_time(work / "f");
  };
  const std::uint64_t found = write("1\n2\n");
  const std::string before = digest_at(work / "f");
  work.commit();
  const auto then = capture("then");
  // The beginning is taken first, as the variables are set from left to right, and write() waits
  // before it writes. So the other chat's edit falls within the command's time, and only its own
  // record shows whose it is.
  const std::uint64_t begin = change_time_from_now(), edited = write("theirs\n1\n2\n");
  const std::string between = digest_at(work / "f");
  auto beside = capture("beside");
  // Says that this checkpoint has looked at the files one millisecond after the other chat's
  // write. So it is later than that edit and earlier than the command's line, which is written
  // after it.
  beside.looked_at_ms = edited + 1;
  const std::uint64_t ours = write("theirs\n1\n2\nours\n");
  RetiredWork done = since(then);
  done.moments.insert(done.moments.begin() + 1, beside);
  done.unseen = {{begin, ours, true}};
  done.others["f"] = {
      {.begun_at_ms = edited, .ended_at_ms = edited, .before = before, .after = between}};
  // The command's record starts with what it found at first, without the line "theirs". Taken back
  // as a whole it would give "1, 2"; the step of the other chat keeps "theirs" and only "ours"
  // goes.
  done.edits["f"] = {{.begun_at_ms = ours,
                      .ended_at_ms = ours + 1,
                      .found_at_ms = found,
                      .before = before,
                      .after = digest_at(work / "f")}};
  apply(plan_restore(done));
  EXPECT_EQ(read_file(work / "f"), "theirs\n1\n2\n");
}

// He saves in the same tick of the clock in which the command has begun and written.
TEST_F(Restore, NamesWhatACommandHasWrittenRightBeforeTheUserHasSaved) {
  work.write("f", "1\n2\n3\n");
  work.commit();
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  work.write("f", "command\n1\n2\n3\n");
  const std::uint64_t written = change_time(work / "f");
  const std::string found = digest_at(work / "f");
  work.write("f", "command\n1\n2\n3\nuser\n");
  RetiredWork done = since(then);
  // Begins in the same millisecond in which the command has written. By time alone that text could
  // as well have been there before, yet the user's save has found it at just that moment and
  // doesn't account for it, so the file has to be named.
  done.unseen = {{written, written + 1000, true}};
  done.others["f"] = {{.begun_at_ms = written,
                       .ended_at_ms = change_time(work / "f"),
                       .found_at_ms = written,
                       .before = found,
                       .after = digest_at(work / "f")}};
  EXPECT_EQ(left_by(plan_restore(done)), FilePaths{"f"});
}

// As a formatter does that runs before each commit. Without a checkpoint from right before it may
// be what the user had saved, and so may what somebody has committed since.
TEST_F(Restore, TakesWhatACommandHasWrittenAndCommittedAtOnceForItsOwn) {
  work.write("f", "1\n");
  work.commit();
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  work.write("f", "2\n");
  work.commit();
  const std::uint64_t end = change_time_from_now();
  sleep_for(std::chrono::milliseconds(4 * kClockTick));  // the next checkpoint comes later
  const auto next = capture("next");
  // Counts what the plan thinks may be the user's, for the same command each time. It captures
  // anew with each call, so the commits made between the calls are part of what is judged. Further
  // checkpoints go between the first and the last one.
  const auto count_his = [&](bool is_unkept, std::vector<CheckpointSnapshot> between = {}) {
    RetiredWork done = since(then);
    done.moments.insert(done.moments.begin() + 1, between.begin(), between.end());
    // The command lasts one millisecond and ends after its commit. Only the commit's time and
    // these two bounds can tell whether the commit was made during the command.
    done.unseen = {{.begin = end - 1, .end = end, .is_unkept = is_unkept}};
    return perhaps_his(plan_restore(done).perhaps_his, done.unseen).size();
  };
  // Commits with a time of whole seconds, as git keeps no finer one. If the command ended at 5300
  // ms, the second 5 may be before or after that, and the second 6 is surely after it.
  const auto commit_at = [&](std::uint64_t second) {
    const std::string time = std::to_string(second);
    in_shell("echo " + time + " > f; export GIT_COMMITTER_DATE='@" + time +
             " +0000'; git -c user.name=A -c user.email=a@b commit -qam His");
  };
  EXPECT_EQ(count_his(false), 0u);
  EXPECT_EQ(count_his(true), 1u);
  commit_at(end / 1000);  // in the same second, but after that checkpoint
  // The commit has the second in which the command ended, and could be its own or a later one. The
  // checkpoint "next", which still holds "2", shows that it came afterwards, so it isn't mistaken
  // for the command's.
  EXPECT_EQ(count_his(false, {next}), 0u);
  // One second later than the command's end the commit can't be its work. Without a checkpoint
  // between the two, the plan must say that this may be the user's.
  commit_at(end / 1000 + 1);
  EXPECT_EQ(count_his(false), 1u);
}

// What he has staged is his. But nobody has seen the file between the command and that.
TEST_F(Restore, TakesBackWhatTheUserHasStagedRightAfterACommand) {
  work.write("f", "1\n");
  work.commit();
  const auto then = capture("then");
  work.write("f", "1\ncommand\n");
  const std::uint64_t written = change_time(work / "f");
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  UserWrites his(data / "written.json");
  // Puts on record what the file holds now, as the user's own write. The command's line is already
  // in it, so this record alone must not turn that line into his.
  his.take({work / "f"});
  RetiredWork done = since(then);
  // Ends the command one millisecond after its write, and so before the user has staged the file
  // four ticks later. Otherwise the two would overlap and his record could cover the command's
  // change.
  done.unseen.front().end = written + 1;
  done.others["f"] = his.since(0).steps;
  const RestorePlan plan = plan_restore(done);
  EXPECT_EQ(plan.restored, std::vector<std::string>{"f"});
  EXPECT_THAT(plan.left, testing::IsEmpty());
  EXPECT_EQ(plan.perhaps_his.size(), 1u);  // he may have saved it while the command ran
}

// A power cut leaves files empty that were written a moment before, or zero bytes in them.
TEST_F(Restore, BringsBackWhatAPowerCutHasLeftHalf) {
  using namespace std::string_literals;
  const auto pause = [] { sleep_for(std::chrono::milliseconds(4 * kClockTick)); };
  // The suffix "s" is needed so that the strings keep their zero bytes; a plain literal would end
  // at the first one. An empty file, and "old, co" followed by zeros, are what is left of "old,
  // command", and become "old". "saved since" isn't the beginning of that text, so it stays with
  // its zero byte.
  for (const auto& [left, after] : {std::pair{""s, "old\n"s},
                                    {"old\nco\0\0\0"s, "old\n"s},
                                    {"saved since\0"s, "saved since\0"s}}) {
    for (const char* name : {"f", "emptied"}) work.write(name, "old\n");
    work.commit();
    const auto then = capture("then");
    pause();
    work.write("f", "old\ncommand\n");
    pause();
    const auto done = capture("done");
    pause();
    work.write("f", left);
    // Empty as well, but no command has written to this file. So its emptiness isn't put down to a
    // power cut, and it stays as the user has left it.
    work.write("emptied", "");  // by the user
    RetiredWork gone = since(then);
    gone.moments.insert(gone.moments.begin() + 1, done);
    gone.unseen = {{then.captured_at_ms, done.captured_at_ms}};
    const RestorePlan plan = plan_restore(gone);
    // The file is named just in the round in which its text stays. In the other two there is
    // nothing to tell, as the command's work is gone completely.
    EXPECT_EQ(plan.left.contains("f"), left == after);
    apply(plan);
    EXPECT_EQ(read_file(work / "f"), after);
    EXPECT_EQ(read_file(work / "emptied"), "");
  }
}

TEST_F(Restore, RefusesToWriteBehindLinks) {
  work.write("inside/file", "one");
  work.commit();
  const auto then = capture("then");
  work.write("inside/file", "two");
  const TemporaryDirectory elsewhere;
  // The folder moves out of the workspace with the changed file in it, and a link takes its place.
  // The path "inside/file" still leads to the file, but writing to it would now change something
  // outside.
  fs::rename(work / "inside", elsewhere / "inside");
  fs::create_directory_symlink(elsewhere / "inside", work / "inside");
  work.git({"add", "-A"});
  const auto now = capture("now");
  // The rollback may throw or do nothing about this file; either will do. What counts is that the
  // file behind the link is still "two".
  try {
    restore(then);
  } catch (const Failure&) {
  }
  EXPECT_EQ(read_file(elsewhere / "inside/file"), "two");
}

// Each has its checkpoints, and what the first has done the second has changed again.
TEST_F(Restore, TakesBackWhatTwoCommandsHaveDone) {
  struct Case {
    std::string before, first, second;
  };
  // The "!" lets the shell go on after the revert, which fails with a conflict. In the second case
  // the names cross: "a" goes to "b", and "c" then takes the name "a". Only the moment between
  // them shows which text came from where.
  for (const auto& it : std::vector<Case>{
           {"for text in 0 1 2; do echo $text > f; git add f; git commit -qm $text; done",
            "! git revert HEAD~", "git revert --abort"},
           {"echo 1 > a; echo 2 > c", "mv a b", "mv c a"},
       }) {
    in_shell("rm -rf * .git; git init -q; git config user.name A; git config user.email a@b; " +
             it.before);
    const auto before = files_of(work.path());
    const auto then = capture("then");
    in_shell(it.first);
    const auto meanwhile = capture("meanwhile");
    in_shell(it.second);
    RetiredWork done = since(then);
    // The state after the first command belongs between the other two. The whole time counts as
    // unseen, so the plan has to follow each file through all three moments, and in the end
    // nothing may be left to name.
    done.moments.insert(done.moments.begin() + 1, meanwhile);
    const RestorePlan plan = plan_restore(done);
    apply(plan);
    EXPECT_EQ(files_of(work.path()), before) << it.second;
    EXPECT_THAT(left_by(plan), testing::IsEmpty()) << it.second;
  }
}

// What commands do to files that are new to git. Whatever can't be brought back is named, and
// nothing that the user had is gone.
TEST_F(Restore, BringsBackOrNamesWhatCommandsHaveDone) {
  // "after" lists all files that remain, so one that the command made and that doesn't go has to
  // appear there. "left" has the names that the plan or the search for unseen changes must report,
  // parted by spaces.
  struct Case {
    std::string before, command;
    std::string after;  // files as "path=text"
    std::string left = {};
  };
  const std::string many = "mkdir m; for i in $(seq 1001); do : > m/$i; done; ";
  const std::string size = "head -c 11000000 /dev/zero > large; ";
  for (const auto& it : std::vector<Case>{
           {"mkdir src; echo 1 > src/a; echo 1 > src/b", many + "echo 2 > src/a; rm src/b; rm -r m",
            "src/a=1 src/b=1"},
           {"mkdir src; echo 1 > src/a; echo 1 > src/b", many + "echo 2 > src/a; rm src/b",
            "src/a=1 src/b=1"},
           {many + "echo 1 > z; git add .; git commit -qm 1", "echo 2 | tee m/*; rm z", "z=1"},
           {"mkdir src; echo 1 > src/a", "mv src lib; ln -s lib src", "src/a=1"},
           {"mkdir src; echo 1 > src/a; git add .; git commit -qm 1", "mv src lib; ln -s lib src",
            "src/a=1"},
           {"mkdir src; echo 1 > src/a; git add .; git commit -qm 1",
            "mv src lib; ln -s lib src; git add .; git commit -qm 2", "src/a=1"},
           {"mkdir src lib; echo 1 > src/a; echo 1 > lib/b",
            "mv src/a lib; rmdir src; ln -s lib src", "lib/b=1 src/a=1"},
           {"mkdir src; echo 1 > src/a", "mv src/a .; rmdir src; ln -s . src", "src/a=1"},
           {"mkdir src; echo 1 > src/a", "mv src lib", "src/a=1"},
           {"mkdir web; echo 1 > web/a", "git init -q web; echo 2 > web/a", "web/a=1", "web"},
           {"mkdir web; echo 1 > web/a", "rm -r web; git init -q web; echo 2 > web/b",
            "web/a=1 web/b=2", "web"},
           {"echo 1 > notes", "mkdir docs; mv notes docs; ln -s docs/notes notes", "notes=1"},
           {size, "rm large", "", "large"},
           {size, "echo 2 > large", "large=2", "large"},
           {"echo 1 > $'\\377'; git add .; git commit -qm 1", "echo 2 > $'\\377'", "\xFF=2",
            "\xEF\xBF\xBD"},
           {"ln -s a l; ln -s a m; ln -s a n; echo 1 > a; git add .; git commit -qm 1",
            "rm l; ln -sfn b m; sed -i s/1/2/ n", "a=1 l>a m>a n>a"},
           {"echo data/ > .git/info/exclude; mkdir data; echo 1 | tee data/a > data/b",
            "echo 2 > data/a; rm data/b", "data/a=1 data/b=1"},
           {"echo data/ > .git/info/exclude; mkdir data; echo 1 > data/a",
            "echo 2 | tee data/a > data/new", "data/a=1 data/new=2", "data"},
           // Git ignores it, and a rule of the user's protects it.
           {"echo data/ > .git/info/exclude; mkdir data; echo 1 | tee data/a > data/kept.db",
            "rm -r data", "data/a=1 data/kept.db=1"},
           {"echo '*.db' > .git/info/exclude; mkdir data; echo 1 > data/kept.db",
            "echo 2 > data/kept.db", "data/kept.db=1"},
           {"mkdir a b; echo 1 > a/f; echo 1 > b/f; git add .; git commit -qm 1; echo 2 > b/f; "
            "git commit -qam 2; git reset -q --hard HEAD~; git sparse-checkout set a",
            "git merge -q ORIG_HEAD", "a/f=1"},
           {"git init -q lib; echo 1 > lib/f; git -C lib add .; git -C lib -c user.name=A -c "
            "user.email=a@b commit -qm 1; git add lib 2>/dev/null; git commit -qm 1",
            "echo 2 > lib/f", "lib/f=2", "lib"},
           {"echo 1 > f", "rm f; mkdir f; echo 2 > f/a", "f=1"},
           {"mkdir f; echo 1 > f/a", "rm -r f; echo 2 > f", "f/a=1"},
       }) {
    in_shell("rm -rf * .git; git init -q; git config user.name A; git config user.email a@b; " +
             it.before);
    trust(work.path());
    CheckpointStore checkpoints(StorageRoots::from_user_root(data.path()));
    // Names a file that checkpoints have to keep although git ignores it. That is why
    // "data/kept.db" comes back with its text in the cases that delete or change it.
    checkpoints.also_keeps = [](const fs::path&) {
      return std::vector<std::string>{"data/kept.db"};
    };
    CheckpointMoment moment{.session_id = "s", .turn_id = "t", .workspace_id = "w"};
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    const auto then = checkpoints.create(moment, work.path());
    in_shell(it.command);
    moment.boundary = TurnCheckpointBoundary::after_turn;
    const auto after = checkpoints.create(moment, work.path());
    RetiredWork done{.workspace = work.path()};
    done.add({then, after});
    // The last moment is made as before a real rollback, with regard to the first checkpoint. The
    // command's time ends with the second one, so the three moments are before, after and now.
    done.moments.push_back(checkpoints.create_safety_snapshot(then, work.path()).snapshot);
    done.unseen.push_back({then.captured_at_ms, after.captured_at_ms});
    RestorePlan plan = plan_restore(done);
    apply(plan);
    // Adds what could only be noticed and not brought back, with an empty reason, as just the
    // names are compared. It comes after apply() but looks at the moments in "done", which were
    // taken before.
    plan.leave(unseen_changes(done), "");
    std::string files, left;
    for (const auto& [path, text] : files_of(work.path())) {
      // The files in "m" are only there to be many, and inner repositories have files of git's
      // own. Neither is part of what a case expects.
      if (path.find("m/") == 0 || path.find(".git/") != path.npos) continue;
      const bool is_link = text.starts_with("-> ");
      // Writes a file as "path=first line" and a link as "path>target", where the three characters
      // of "-> " are cut off. So a link "l" to "a" reads "l>a".
      files += (files.empty() ? "" : " ") + path + (is_link ? ">" : "=") +
               std::string(split_lines(text)[0]).substr(is_link ? 3 : 0);
    }
    for (const std::string& path : left_by(plan)) left += (left.empty() ? "" : " ") + path;
    EXPECT_EQ(files, it.after) << it.command;
    EXPECT_EQ(left, it.left) << it.command;
  }
}

// What the user has never committed he doesn't publish either. It comes back all the same, whatever
// has become of his commits, and from checkpoints of earlier versions.
TEST_F(Restore, KeepsOutOfTheProjectWhatWasNeverCommitted) {
  const std::string repository =
      "git init -q; git config user.name A; git config user.email a@b; git config "
      "uploadpack.allowFilter true; mkdir app docs; echo 1 | tee app/a docs/b > c; git add .; "
      "git commit -qm mine; ";
  // Makes a second repository next to the workspace and then returns to "../repository", so this
  // works only as long as the workspace's directory has that name.
  const std::string others = "mkdir ../main; cd ../main; " + repository + "cd ../repository; ";
  // Lets git forget every commit that no branch reaches any more, at once instead of after weeks.
  // A checkpoint that relied on the user's own objects would lose its text here.
  const std::string forget =
      "git reflog expire --expire=now --all; git gc -q --prune=now; git prune --expire=now; ";
  struct Case {
    std::string project, meanwhile;
    bool is_old = false;
  };
  // The projects have a plain history, none at all, a shared one as a second working tree, or one
  // that was fetched only in part. In each the same draft has to survive.
  for (const auto& it : std::vector<Case>{
           {repository, ""},
           {repository, "rm docs/b; git commit -q --amend -m mine docs; " + forget},
           {"git init -q; ", forget},
           {others + "git -C ../main worktree add -q --detach $PWD; ", forget},
           {others + "git clone -q --filter=tree:0 --sparse file://$PWD/../main .; ", forget},
           {repository, forget, true},
       }) {
    in_shell("rm -rf * .git ../main; " + it.project + "mkdir -p app; echo draft | tee app/a > new");
    trust(work.path());
    const auto before = files_of(work.path());
    auto then = capture("then");
    if (it.is_old) {
      // Builds a checkpoint of the older kind: a commit in the project itself, under a ref of its
      // own. "git reset" afterwards puts the index back, and the shell prints only the commit's
      // id, without a line end that would spoil it.
      const std::string commit = in_shell(
          "git add -A; id=$(echo old | git commit-tree -p HEAD $(git write-tree)); git reset -q; "
          "git update-ref refs/brask/checkpoints/old $id; printf $id");
      then.checkpoint_commit = commit;
      // Without these two values the checkpoint has nothing but its commit in the project to go
      // by.
      then.store = then.head_tree = std::nullopt;
    }
    in_shell(it.meanwhile + "mkdir -p app; echo agent | tee app/a > new; rm -f c");
    if (!it.is_old) {
      // Covers all refs, so a checkpoint that left a commit under one of them would add its own
      // message here. Projects without a commit of the user's give an empty log.
      const std::string log = in_shell("git log --all --format=%s");
      EXPECT_THAT(log, testing::AnyOf("mine\n", ""));
      const TemporaryDirectory mirror;
      // A mirror gets every ref, so whatever a checkpoint had put under one would be published
      // with it. With no commit there is nothing to push and git fails, which is accepted only in
      // that case.
      in_shell("git init -q --bare " + mirror.path().string() + "; git push -q --mirror " +
               mirror.path().string() + (log.empty() ? " 2>&1 || :" : ""));
      const Output texts = run({.program = "git",
                                .arguments = {"cat-file", "--batch-all-objects", "--batch"},
                                .directory = mirror.path()});
      // Makes sure that the search works at all: the message "mine" has to be found whenever there
      // is a commit. Only then does it mean something that "draft" isn't found.
      EXPECT_EQ(texts.text.find("mine") == texts.text.npos, log.empty());
      EXPECT_THAT(texts.text, testing::Not(testing::HasSubstr("draft")));
    }
    // Works on a temporary whose result is dropped. It must merely get through, although the
    // commit that was current at the checkpoint may be gone by now.
    since(then).add_now(capture("now"));  // nobody misses a commit that is gone
    restore(then);
    EXPECT_EQ(files_of(work.path()), before) << it.project << it.meanwhile;
  }
}

// The user may keep his data elsewhere by now.
TEST_F(Restore, FindsCheckpointsWhereverTheDataDirectoryIs) {
  // Opens the store anew with each call, so nothing that an earlier one has in memory can help.
  // After the folder is renamed, the records have to lead to the texts under the new path.
  const auto checkpoints = [&](const char* name) {
    return CheckpointStore(StorageRoots::from_user_root(data / name));
  };
  work.write("f", "mine");
  const CheckpointMoment moment{.session_id = "s", .turn_id = "t", .workspace_id = "w"};
  checkpoints("old").create(moment, work.path());
  checkpoints("old").capture_in_turn(moment, work.path());
  fs::rename(data / "old", data / "new");
  work.write("f", "agent's");
  const auto then = checkpoints("new").list("s").at(0);
  RetiredWork done = since(then.snapshot);
  // The checkpoint within the turn goes between the first and the last. Both come from the store
  // under its new name, so the plan reads both kinds from there.
  done.moments.insert(done.moments.begin() + 1,
                      checkpoints("new").list_in_turns("s").at(0).snapshot);
  apply(plan_restore(done));
  EXPECT_EQ(read_file(work / "f"), "mine");
  // Forgetting the session has to take the refs along as well. Refs that stayed would keep the
  // texts in the shared repository for good.
  checkpoints("new").forget({"s"});
  EXPECT_EQ(git_in(data / "new/checkpoint_repositories/sha1.git", {"for-each-ref"}), "");
}

// The user's next commit has what it would have had, his scripts still run, and nobody reads his
// keys.
TEST_F(Restore, LeavesIndexLineEndsAndPermissionsAsTheyWere) {
  // Prints the mode and a checksum for each file outside of ".git". It is compared as text, so it
  // has to be sorted: find gives files in the order of the directory, which may change when files
  // are written anew. The name hides the function look() within this test.
  const std::string look =
      "find . -path ./.git -prune -o -type f -printf '%m %p\\n' -exec cksum {} + | sort";
  // What a commit would take and where it would go: every entry of the index with its mode, its
  // stage and its marks, then HEAD, and whether a merge, a pick or a rebase is under way. Entries
  // with a conflict appear once for each side.
  const std::string staged =
      "git ls-files -t --stage; cat .git/HEAD; git rev-parse HEAD; "
      "find .git -name MERGE_HEAD -o -name CHERRY_PICK_HEAD -o -name rebase-merge";
  // One branch makes "2" of the first line of "b" and adds "new", the other makes it "3". Bringing
  // the two together gives a conflict in "b" and none in "new".
  const std::string theirs =
      "git checkout -qb side; echo 2 | tee b > new; git add .; git commit -qm 2; "
      "git checkout -q -; echo 3 > b; git commit -qam 3; ";
  for (const auto& [before, command] : std::map<std::string, std::string>{
           {"git config core.autocrlf true", "echo more >> app/a; git add ."},
           {"git config core.autocrlf true; rm b; git checkout b", "rm b; echo 2 > app/a"},
           // To git this is as it was, and it gives others line ends.
           {"echo '* text=auto' > .gitattributes; printf '1\\r\\n' > b; git add .; git commit -qm "
            "2",
            "sed -i s/1/9/ b; sed -i s/9/1/ b; echo 2 > app/a"},
           {"echo 'b text' > .gitattributes; printf '1\\r\\n2\\r\\n' > b; git add .; git commit "
            "-qm 2",
            "echo 3 >> b"},
           // Its commits lack a part of the file.
           {"git config filter.part.clean 'grep -v own'; echo 'b filter=part' > .gitattributes; "
            "printf '1\\nown\\n' > b; git add .; git commit -qm 2",
            "echo 2 >> b"},
           {"git config filter.part.clean 'grep -v own'; echo 'b filter=part' > .gitattributes; "
            "printf '2\\nown\\n' > b; git add .; git commit -qm 2",
            "rm b; git checkout -q b"},
           // Settings of his own.
           {"git update-index --assume-unchanged b; echo mine > b", "rm b"},
           {"git update-index --skip-worktree b; echo mine > b", "echo 2 >> b"},
           {"git update-index --assume-unchanged b", "chmod +x b"},
           {"ln -s b l; git add l; git commit -qm 2", "rm l; mkdir l; echo 1 | tee l/x > another"},
           {"git config core.symlinks false; ln -s b l; git add l; git commit -qm 2; rm l; "
            "git checkout -q l",
            "echo 2 > l"},
           {"chmod +x app/a; git add .", "chmod +x b; chmod -x app/a"},
           {"true", "chmod +x b; echo 2 > b"},
           {"chmod 600 b; chmod 400 app/a", "rm b app/a"},
           {"chmod 640 b; chmod 755 app/a; git add .", "chmod 600 b; chmod 700 app/a"},
           {"chmod 600 b; chmod 640 app/a", "echo 2 > b; chmod 644 b; chmod 777 app/a"},
           {"echo mine > key; chmod 600 key", "chmod 644 key"},
           {"echo mine > b; echo mine > new; git rm -q --cached app/a; git add b new; "
            "echo later > b",
            "echo 2 > b; echo 2 > new; echo 2 > app/a; git add .; git gc -q --prune=now"},
           {"echo mine | tee b > new; git add .; echo later > b; git rm -q app/a",
            "git reset -q --hard; git gc -q --prune=now"},
           {"echo mine | tee b > mine; rm app/a", "git add -A"},
           {"echo mine > b; git add b; echo later > b",
            "git rm -qf --cached b docs/new; git update-index --chmod=+x app/a"},
           {"echo 3 > b",
            "echo 2 > docs/new; git add .; echo 1 > docs/new; git apply --cached <<< "
            "$'--- a/b\\n+++ b/b\\n@@ -1 +1 @@\\n-3\\n+4'"},
           {"echo 3 > b; git add b; echo 4 > b", "git checkout -q b"},
           {"git sparse-checkout set app", "echo 2 > app/a; git add app/a"},
           // A merge that goes on needs all of its conflicts.
           {theirs + "git merge -q side || :", "echo 4 > b"},
           {theirs + "git merge -q side || :", "echo 4 > b; git add b"},
           {theirs + "git merge -q side || true", "git checkout -q --ours b; git add b"},
           {theirs + "git merge -q side || true", "rm b"},
           {theirs + "git rm -q b; git commit -qm 4; git merge -q side || true", "git add b"},
           {"git checkout -qb side; git mv b b1; git commit -qm 2; git checkout -q -; git mv b b2; "
            "git commit -qm 3; git merge -q side || true",
            "git rm -qf b b1 b2"},
           {theirs + "git merge -q side || echo 3 > b; git add b", "echo 4 > b"},
           {theirs + "git rebase -q side || :", "echo 4 > b; git add b"}}) {
    in_shell(
        "rm -rf * .git; git init -q; git config user.name A; git config user.email a@b; "
        "mkdir app docs; echo 1 | tee app/a docs/new > b; git add .; git commit -qm 1; " +
        before);
    // Both are taken before the first capture, so the comparison at the end also shows that
    // captures change neither the files' modes nor the index.
    const std::string files = in_shell(look), index = in_shell(staged);
    const auto then = capture("then");
    std::map<std::string, std::vector<TurnStep>> edits;
    std::uint64_t begin = then.captured_at_ms;
    // With a sparse checkout of "app" alone, "docs/new" isn't there. The test then makes it as a
    // recorded edit of the turns, so that the rollback has to remove it again without staging
    // anything.
    if (!fs::exists(work / "docs/new")) {
      work.write("docs/new", "2");
      const std::uint64_t edited_at = change_time(work / "docs/new") + kClockTick;
      edits["docs/new"].push_back({.begun_at_ms = edited_at,
                                   .ended_at_ms = edited_at,
                                   .after = digest_at(work / "docs/new")});
      sleep_for(std::chrono::milliseconds(4 * kClockTick));
      // The edit counts one tick after its write and the command begins two ticks later, three in
      // all. The pause of four ticks before the command keeps the edit out of its time.
      begin = edited_at + 2 * kClockTick;
    }
    in_shell(command);
    const auto now = capture("now");
    RetiredWork done{.workspace = work.path(),
                     .moments = {then},
                     .unseen = {{begin, now.captured_at_ms}},
                     .edits = edits};
    // Adds the last moment through the work itself and not by hand, unlike since(). "came" isn't
    // set here, so whatever git has brought has to be found on this way.
    done.add_now(now);
    RestorePlan plan = plan_restore(done);
    go_back(done, plan);
    EXPECT_EQ(in_shell(look), files) << command;
    EXPECT_EQ(in_shell(staged), index) << command;
  }
}

// Nobody else may have that text any more.
TEST_F(Restore, StagesAgainWhatACommitHasLeftOut) {
  for (const char* name : {"prices", "page"}) work.write(name, "1");
  work.commit();
  // Three texts of the file exist: "1" in the commit, "staged" in the index and "later" on disk.
  // "git reset" drops the middle one, which no commit and no file has.
  work.write("prices", "staged");
  work.git({"add", "prices"});
  work.write("prices", "later");
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  work.git({"reset", "-q"});
  work.write("page", "2");
  work.git({"commit", "-q", "-m", "2", "page"});
  const auto done = since(then);
  RestorePlan plan = plan_restore(done);
  go_back(done, plan);
  // ":prices" is the entry in the index. The file itself never changed after the checkpoint, so
  // this checks only what tidy_index() has done.
  EXPECT_EQ(work.git({"show", ":prices"}), "staged");
}

// Another chat has staged it and gone back since. The next commit would delete the file.
TEST_F(Restore, StagesNoDeletionOfAFileThatIsBack) {
  work.write("f", "1");
  work.commit();
  // Built moment by moment, as the command begins only after the deletion was staged. The four
  // moments are: the file there, its deletion staged, that undone in the index, and the file back
  // on disk.
  RetiredWork done{.workspace = work.path(), .moments = {capture("then")}};
  work.git({"rm", "-q", "f"});
  done.moments.push_back(capture("removed"));
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  const std::uint64_t begin = change_time_from_now();
  work.git({"reset", "-q"});
  done.moments.push_back(capture("reset"));
  // Covers just the reset, which has taken the staged deletion out of the index. Putting that back
  // would be right if the file were still gone, but it was checked out again after this time.
  done.unseen = {{begin, done.moments.back().captured_at_ms}};
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  work.git({"checkout", "f"});
  done.add_now(capture("now"));
  RestorePlan plan = plan_restore(done);
  go_back(done, plan);
  EXPECT_EQ(work.git({"status", "--porcelain"}), "");
}

// All of these hold what another chat has written, and all but one also what a command has done to
// them, before or after it.
TEST_F(Restore, NamesWhatACommandHasChangedBesideAnotherChat) {
  for (const char* name : {"at_once", "edited", "edited_after", "shared"})
    work.write(name, "one\n");
  work.commit();
  const auto then = capture("then");
  std::map<std::string, std::vector<TurnStep>> others;
  // Acts as another chat's edit and puts it on record: what it found and when, and what it left.
  // The time and digest from before have to be read first, as the write replaces both.
  const auto edit = [&](const std::string& name, const std::string& text) {
    const std::uint64_t found_at = change_time(work / name);
    const std::string before = digest_at(work / name);
    work.write(name, text);
    const auto now = change_time(work / name) + kClockTick;
    others[name].push_back({.begun_at_ms = now,
                            .ended_at_ms = now,
                            .found_at_ms = found_at,
                            .before = before,
                            .after = digest_of(look(work / name))});
  };
  const auto pause = [] { sleep_for(std::chrono::milliseconds(2 * kClockTick)); };
  edit("edited", "two\n");
  edit("shared", "two\n");
  edit("at_once", "two\n");
  work.write("at_once", "two\nthree\n");
  // The line "three" was written without a record of its own, and the step is stretched to its
  // change time. So the command's write lies within the other chat's edit and can't be separated
  // from it.
  others["at_once"].back().ended_at_ms = change_time(work / "at_once");
  pause();
  work.write("shared", "two\nthree\n");
  work.write("edited_after", "three\n");
  const std::uint64_t command_end = change_time(work / "edited_after");
  pause();
  edit("edited_after", "three\ntwo\n");
  RetiredWork done = since(then);
  // Ends the command with its last write. The edit of "edited_after" that follows is outside of
  // it, while the line "three" that it has found there is the command's.
  done.unseen.front().end = command_end;
  done.others = others;
  const RestorePlan plan = plan_restore(done);
  // "edited" has been changed by the other chat alone, before the command wrote anything, and
  // there is nothing to tell of it. The other three hold something of both.
  EXPECT_THAT(left_by(plan), testing::ElementsAre("at_once", "edited_after", "shared"));
  EXPECT_TRUE(plan.changes.empty());
}

// It may be the other's.
TEST_F(Restore, BringsBackWhatHasComeAndGoneWhileTwoWereAtWork) {
  const auto then = capture("then");
  work.write("f", "text");
  const auto between = capture("between");
  fs::remove(work / "f");
  RetiredWork done = since(then);
  done.moments.insert(done.moments.begin() + 1, between);
  // The other chat's command covers the same time as the turn's own. The file came and went within
  // it, so either of them may have made it, and either may have removed it.
  done.beside = {{done.unseen.front().begin, done.unseen.front().end}};
  const RestorePlan plan = plan_restore(done);
  // Bringing it back loses nothing, whereas leaving it away might cost the other chat its file. It
  // is named as well, since it may be the agent's after all.
  EXPECT_EQ(plan.restored, std::vector<std::string>{"f"});
  EXPECT_EQ(left_by(plan), FilePaths{"f"});
}

// What a command has left counts as one edit when it is over, with all that has come meanwhile.
TEST_F(Restore, NamesWhatACommandHasLeftWithTheTextOfAnotherChat) {
  work.write("f", "one\n");
  work.commit();
  const std::string before = digest_at(work / "f");
  const auto then = capture("then");
  const auto write = [&](const std::string& text) {
    sleep_for(std::chrono::milliseconds(4 * kClockTick));
    work.write("f", text);
    return change_time(work / "f");
  };
  const std::uint64_t edited = write("one\nedit\n");
  const std::string between = digest_at(work / "f");
  const std::uint64_t theirs = write("one\nedit\ntheirs\n");
  const std::uint64_t ours = write("one\nedit\ntheirs\nours\n");
  RetiredWork done = since(then);
  // Begins one tick before the other chat's line and ends with the command's own, so both are in
  // it. The first edit is four ticks older than that line and stays outside.
  done.unseen = {{theirs - kClockTick, ours, true}};
  done.beside = {{theirs, theirs}};
  // The second step starts with what the first has left and ends with two new lines at once,
  // "theirs" and "ours". No text with only one of them is on record, so not even the first edit is
  // taken back.
  done.edits["f"] = {
      {.begun_at_ms = edited, .ended_at_ms = edited, .before = before, .after = between},
      {.begun_at_ms = ours,
       .ended_at_ms = ours + 1,
       .before = between,
       .after = digest_at(work / "f")}};
  const RestorePlan plan = plan_restore(done);
  EXPECT_EQ(left_by(plan), FilePaths{"f"});
  EXPECT_TRUE(plan.changes.empty());
}

// The user has just changed a link that was to make room for a folder.
TEST_F(Restore, WritesNothingBehindALinkThatStays) {
  work.write("folder/a", "1");
  work.commit();
  const auto then = capture("then");
  const TemporaryDirectory elsewhere;
  // Removes the folder or the earlier link and puts a new link there. For a link remove_all()
  // takes away only the link itself, so what it leads to remains.
  const auto link_to = [&](const fs::path& target) {
    fs::remove_all(work / "folder");
    fs::create_directory_symlink(target, work / "folder");
  };
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  link_to(data.path());
  limits.all_since = then.captured_at_ms;
  // The plan knows the link that leads to the data directory and means to put the folder in its
  // place. The link is changed after that, so apply() finds another one than was planned for.
  const RestorePlan plan = plan_restore(since(then));
  link_to(elsewhere.path());
  // It has to throw, and must not have written "folder/a" through the new link before it does. The
  // empty directory shows that.
  EXPECT_THROW(apply(plan), Failure);
  EXPECT_TRUE(fs::is_empty(elsewhere.path()));
}

// The user's last saves of these are gone, and no checkpoint has ever seen them.
TEST_F(Restore, NamesWhatACommandHasDeletedRightAfterItWasSaved) {
  for (const char* name : {"old", "reset"}) work.write(name, "before\n");
  work.commit();
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  std::map<std::string, std::vector<TurnStep>> saves;
  // "new" didn't exist before, the other two held "before". All three get the user's text, whose
  // digest is on record while the words themselves are kept nowhere.
  for (const char* name : {"new", "old", "reset"}) {
    const std::string before = digest_at(work / name);
    work.write(name, "by the user");
    const std::uint64_t saved = change_time(work / name);
    saves[name] = {{.begun_at_ms = saved,
                    .ended_at_ms = saved,
                    .before = before,
                    .after = digest_at(work / name)}};
  }
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  for (const char* name : {"new", "old"}) fs::remove(work / name);
  work.git({"checkout", "--", "reset"});
  RetiredWork done = since(then);
  done.others = saves;
  const RestorePlan plan = plan_restore(done);
  // Only "old" can get something back, the text from the checkpoint. "reset" holds that already,
  // and "new" has none. All three are still named, because the user's last text of each is lost.
  EXPECT_THAT(plan.restored, testing::ElementsAre("old"));
  EXPECT_THAT(left_by(plan), testing::ElementsAre("new", "old", "reset"));
}

// The user may have done that while a command ran that did the same elsewhere.
TEST_F(Restore, LeavesAProgramThatWasCommittedAsOne) {
  for (const char* const name : {"his", "agents"}) work.write(name, "1\n");
  work.commit();
  const auto then = capture("then");
  // Both files get the same new mode within the same unseen time, but only this one is committed.
  // That commit speaks for somebody who wanted it, so the mode stays, while "agents" loses its own
  // again.
  in_shell("chmod +x his");
  work.commit();
  in_shell("chmod +x agents");
  restore(then);
  EXPECT_THAT(files_of(work.path()), testing::IsSupersetOf({testing::Pair("his", "1\n (program)"),
                                                            testing::Pair("agents", "1\n")}));
}

// Who pushes next would take them back for everybody.
TEST_F(Restore, LeavesWhatCameWithTheCommitsOfOthers) {
  const TemporaryDirectory folder;
  // Hides the fixture's function of that name, as these commands need "$theirs" for the other
  // repository. The author's date is fixed for all commits, so it can't tell new ones from old
  // ones.
  const auto in_shell = [&](const std::string& line) {
    const Output output = run(
        {.program = "bash",
         .arguments = {"-ec", line},
         .directory = work.path(),
         .environment = {{"theirs", folder / "theirs"}, {"GIT_AUTHOR_DATE", "1700000000 +0000"}}});
    EXPECT_TRUE(output.status.success()) << line << output.errors;
  };
  struct Case {
    std::string command;
    std::vector<std::string> restored = {}, removed = {}, left = {};
    bool has_pulled = false;  // the user himself, so it's on record
  };
  // In the case with "-X ours" the agent's first line has won over that of the others. Taking it
  // back would leave neither, so "price" is named and keeps "agent1". In the last cases nothing
  // has come from outside, and the agent's own commits and merges are taken back as usual.
  for (const auto& it : std::vector<Case>{
           {"echo agent >> own; git commit -qam 1; git pull -q --no-rebase --no-edit $theirs",
            {"own"}},
           {"echo agent >> own; git commit -qam 1; git pull -q --rebase $theirs", {"own"}},
           {"git fetch -q $theirs; git rebase -q FETCH_HEAD"},
           // Whoever takes the agent's line back as well leaves none of the two.
           {"sed -i 1s/^/agent/ price; git commit -qam 1; "
            "git pull -q --no-rebase --no-edit -X ours $theirs",
            {},
            {},
            {"price"}},
           {"rm run; git commit -qam 1; git fetch -q $theirs; git cherry-pick FETCH_HEAD || "
            "git add .; git -c core.editor=true cherry-pick --continue"},
           {"git pull -q $theirs; echo agent >> price; rm own; git add -A", {"own", "price"}},
           {"git pull -q $theirs; echo agent >> price", {"price"}, {}, {}, true},
           {"git pull -q $theirs; echo agent >> own", {"own"}, {}, {}, true},
           {"git mv price cost; git commit -qm 1; git pull -q --no-rebase --no-edit $theirs",
            {"price"},
            {"cost"}},
           {"echo agent >> price; git pull -q --rebase --autostash $theirs; git add -A", {"price"}},
           // The user's own branch.
           {"echo agent >> own; git merge -q his", {"own"}},
           {"git commit -qm 1 --allow-empty; git rebase -q main his; git switch -q main; "
            "git merge -q his"},
           // Nothing has come.
           {"git switch -q his; git switch -q main; echo agent >> own; git commit -qam 1; "
            "git commit -q --amend -m 2",
            {"own"}},
           {"git switch -qc idea; echo agent >> own; git commit -qam 1; git switch -q main; "
            "git merge -q --no-ff --no-edit idea",
            {"own"}},
       }) {
    // Clones before anything else happens, so both repositories share the first commit. The three
    // files start with the same nine lines, which makes it easy to tell what was added in front.
    in_shell(
        "rm -rf * .git $theirs; git init -qb main; git config user.name A; git config user.email "
        "a@b; seq 9 | tee own run > price; git add .; git commit -qm 1; "
        "git clone -q . $theirs");
    const auto then = capture("then");
    // Makes the same changes twice under another author's name: once in the clone and once on the
    // branch "his" of the workspace. So the cases can pull them or merge them.
    in_shell(
        "git switch -qc his; cd $theirs; git config user.email a@b; "
        "for tree in . $OLDPWD; do cd $tree; sed -i 1s/^/theirs/ price; echo theirs > new; "
        "chmod +x run; git add .; git -c user.name=B commit -qm Theirs; done; git switch -q main");
    // Commits have times in whole seconds, so those above must be at least one second older than
    // the command. Otherwise they could pass for its own work.
    sleep_for(std::chrono::seconds(1));  // git notes no less
    const auto before = capture("before");
    const std::uint64_t begun = change_time_from_now();
    in_shell(it.command);
    RetiredWork done = since(before);
    // The moment before the others' commits goes in front, then the one right before the command,
    // then now. The command's time starts only with the second.
    done.moments.insert(done.moments.begin(), then);
    const std::string text = "1\n2\n3\n4\n5\n6\n7\n8\n9\n";
    if (it.has_pulled) {
      // The record shows the step from the nine lines to those with "theirs" in front as somebody
      // else's. What the agent has added behind them is still to be taken back.
      done.others["price"] = {{.begun_at_ms = begun,
                               .ended_at_ms = begun,
                               .before = sha256_hex(text),
                               .after = sha256_hex("theirs" + text)}};
    }
    RestorePlan plan = plan_restore(done);
    EXPECT_EQ(plan.restored, it.restored) << it.command;
    EXPECT_EQ(plan.removed, it.removed) << it.command;
    EXPECT_THAT(left_by(plan), testing::ElementsAreArray(it.left)) << it.command;
    apply(plan);
    EXPECT_EQ(read_file(work / "own"), text) << it.command;
    // What "price" must begin with: the agent's word if the file is left, else that of the others
    // if their commit has arrived, which the file "new" shows, else nothing.
    const std::string added = !it.left.empty() ? "agent" : fs::exists(work / "new") ? "theirs" : "";
    EXPECT_EQ(read_file(work / "price"), added + text) << it.command;
  }
}

// A paragraph that was put aside for a pull, in one command or in three, is still the user's: he
// goes on around it, and the command has changed nothing there. What others have written next to it
// stays as well, where he has taken that out of a conflict.
TEST_F(Restore, LeavesWhatWasOnlyPutAsideDuringAPull) {
  const TemporaryDirectory folder;
  const std::string theirs = (folder / "theirs").string();
  const std::string pull = "git pull -q --rebase --autostash " + theirs;
  const std::string reword = "sed -i 's/^[56]$/& reworded/' plan";
  const std::string around = "theirs1\n2\n3\n4\n5 reworded\nhis\n6 reworded\n7\n8\n9\n";
  struct Case {
    int line;  // behind which he writes
    std::vector<std::string> commands;
    std::string then, text;
  };
  // In the second case the pull is three commands, and the last also changes "9" to "agent", which
  // has to go back to "9". In the third, "his" is right behind the line that the others have
  // changed, and the user has then taken the committed file, without his own line; it has to come
  // back below "theirs1".
  for (const auto& [line, commands, then, text] : std::vector<Case>{
           {5, {pull}, reword, around},
           {5,
            {"git stash -q", "git pull -q " + theirs, "git stash pop -q; sed -i s/9/agent/ plan"},
            reword,
            around},
           {1, {pull}, "git checkout -q HEAD plan", "theirs1\nhis\n2\n3\n4\n5\n6\n7\n8\n9\n"}}) {
    in_shell(
        "rm -rf * .git " + theirs + "; git init -qb main; git config user.name A; git config " +
        "user.email a@b; seq 9 > plan; git add .; git commit -qm 1; git clone -q . " + theirs +
        "; cd " + theirs + "; sed -i 1s/^/theirs/ plan; git -c user.name=B -c user.email=b@b " +
        "commit -qam 2; cd $OLDPWD; sed -i '" + std::to_string(line) + "a his' plan");
    RetiredWork done{.workspace = work.path(), .moments = {capture("then")}};
    // A checkpoint follows each command. With three of them the line is missing from the moments
    // in the middle, and the plan must not take that for a deletion by the agent.
    for (const std::string& it : commands) {
      in_shell(it);
      done.moments.push_back(capture("after"));
    }
    // Covers the commands from the first to the last checkpoint so far. What the user does next
    // falls outside of it, and must therefore stay.
    done.unseen = {{done.moments.front().captured_at_ms, done.moments.back().captured_at_ms}};
    in_shell(then);
    done.add_now(capture("now"));
    const RestorePlan plan = plan_restore(done);
    EXPECT_THAT(plan.left, testing::IsEmpty());
    apply(plan);
    EXPECT_EQ(read_file(work / "plan"), text);
  }
}

// The agent has settled a conflict with the user's line, and the other side comes back.
TEST_F(Restore, KeepsACopyOfTheLineThatGoesWithAConflict) {
  in_shell(
      "git init -qb main; git config user.name A; git config user.email a@b; seq 9 > f; "
      "git add .; git commit -qm 1; git switch -qc side; sed -i s/5/theirs/ f; "
      "GIT_COMMITTER_DATE='2020-01-01 12:00' git commit -qam 2; git switch -q main; "
      "sed -i s/5/his/ f");
  const std::string his = in_shell("cat f");
  const auto then = capture("then");
  // The stash meets the merged "theirs" on the same line and conflicts. For "stash pop" the side
  // called "theirs" is the stash, so the file ends up with "his", and the other line is gone.
  in_shell(
      "git stash -q; git merge -q side; git stash pop || git checkout --theirs f; git reset -q; "
      "git stash drop");
  const RestorePlan plan = plan_restore(since(then));
  EXPECT_EQ(plan.restored, std::vector<std::string>{"f"});
  EXPECT_EQ(left_by(plan), FilePaths{"f"});
  // The restored file isn't what the user had alone, so his whole text is kept beside it under the
  // file's path. The assertion has to come first, as at() would throw without the entry.
  ASSERT_TRUE(plan.held.contains("f"));
  EXPECT_EQ(plan.held.at("f").front().content, his);
}

// What git had begun there and no commit has ended is only what the command has done to files. Else
// it stays, whatever has become of that commit since. What was committed there before ends nothing.
TEST_F(Restore, TakesBackOnlyAMergeThatSomebodyHasQuit) {
  struct Case {
    std::string command, then;
    bool stays = false, is_settled_by_user = false;
  };
  // The second string commits and then takes the commit away while its files stay staged. So a
  // commit was there once, though no branch shows it any more.
  const std::string commit = "git commit -qm Merge; ", split = commit + "git reset -q --soft HEAD^";
  for (const auto& [command, then, stays, is_settled_by_user] :
       std::vector<Case>{{"merge", "git merge --quit"},
                         {"merge", "git merge --quit", false, true},
                         {"cherry-pick", "git cherry-pick --quit"},
                         // Nobody knows that these aren't what was merged or picked.
                         {"merge", "git merge --quit; " + commit, true},
                         {"cherry-pick", "git cherry-pick --quit; " + commit, true},
                         {"merge", split, true},
                         {"merge", split + "; git commit -qm All", true},
                         {"cherry-pick", split, true},
                         {"merge", split + "; rm -r .git/logs", true}}) {
    in_shell(
        "rm -rf * .git; git init -qb main; git config user.name A; git config user.email a@b; "
        "seq 9 > f; git add .; git commit -qm 1; git switch -qc side; sed -i 5s/$/theirs/ f; "
        "echo > new; git add .; git commit -qm 2; git switch -q main; sed -i 5s/$/ours/ f; "
        "git commit -qam 3; "
        "GIT_COMMITTER_DATE='2020-01-01 12:00' git commit -q --allow-empty -m 4; "
        "git reset -q --hard HEAD^");
    const auto before = capture("then");
    in_shell("git " + command + " side || :");
    const auto begun = capture("begun");
    in_shell("sed -i '/[<=>]/d' f; git add .; " + then);
    RetiredWork done = since(before);
    done.moments.insert(done.moments.begin() + 1, begun);
    // Cuts the command's time off at the conflict, so that settling it and quitting were the
    // user's. The result is the same, since no commit came of it.
    if (is_settled_by_user) done.unseen.front().end = begun.captured_at_ms;
    RestorePlan plan = plan_restore(done);
    go_back(done, plan);
    // "new" has come with the other side, so it stays or goes along with the merge. If all goes,
    // git must find neither a changed file nor a changed entry in the index, which the last line
    // checks.
    EXPECT_EQ(left_by(plan), stays ? FilePaths{"f"} : FilePaths()) << command << then;
    EXPECT_EQ(fs::exists(work.path() / "new"), stays) << command << then;
    if (!stays) EXPECT_EQ(in_shell("git status --porcelain"), "") << command << then;
  }
}

// No commit has his line.
TEST_F(Restore, BringsBackWhatAResetHasThrownAway) {
  // Two commits, so that the reset has one to go back to. It takes away "5 more", which the second
  // commit still has, and "his", which was only in the workspace. The checkpoint has to give back
  // both.
  for (const char* text : {"1\n2\n3\n4\n5\n", "1\n2\n3\n4\n5 more\n"}) {
    work.write("f", text);
    work.commit();
  }
  work.write("f", "1\nhis\n2\n3\n4\n5 more\n");
  work.write("new", "his");
  const auto then = capture("then");
  work.git({"reset", "-q", "--hard", "HEAD~1"});
  fs::remove(work / "new");
  restore(then);
  EXPECT_EQ(read_file(work / "f"), "1\nhis\n2\n3\n4\n5 more\n");
  EXPECT_EQ(read_file(work / "new"), "his");
}

// No commit goes back, and nobody else knows where they stood.
TEST_F(Restore, TellsWhichBranchesCommandsHaveChanged) {
  const std::string commit = "git commit -q --allow-empty -m 2; git switch -q main";
  // The texts on the right are only beginnings, as most of the real ones go on with a commit's id.
  // With the empty one nothing may be told: "copy" came and went with the command, and "side"
  // still stands under another name.
  for (const auto& [command, told] : std::map<std::string, std::string>{
           {"git switch -q side; " + commit, "git branch: side: git branch -f side "},
           {"git switch -qc new; " + commit, "git branch: new: git log new"},
           {"git switch -qc new", "git HEAD: git switch main"},
           {"git branch -D side", "git branch: side: git branch side "},
           {"git branch -f side main", "git branch: side: git branch -f side "},
           {"git commit -q --amend --allow-empty -m 2", "git branch: main: git reset "},
           {"git branch copy side; git branch -m side renamed; git switch -q copy; " + commit +
                "; git branch -D copy",
            ""},
           {commit + "; git merge -q brask/done; git branch -qd brask/done",
            "git history: git diff "}}) {
    in_shell(
        "rm -rf .git; git init -qb main; git config user.name A; git config user.email a@b; "
        "export GIT_COMMITTER_DATE='1700000000 +0000'; "
        "git commit -q --allow-empty -m 1; git switch -qc side; touch f; git add f; git commit -qm "
        "1; "
        "git branch brask/done; git switch -q main");
    trust(work.path());
    const auto then = capture("then");
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    in_shell(command);
    std::string all;
    const RetiredWork done = since(then);
    for (const auto& [name, reason] : changed_names(then, done.moments.back(), done)) {
      // Keeps only what follows the first quotation mark of a reason, which is the command that it
      // offers. Without such a mark find() gives npos, one more is zero, and the whole reason
      // stays.
      all += name + ": " + reason.substr(reason.find('"') + 1);
    }
    // An empty expectation needs a case of its own, because every text begins with an empty one
    // and the check would pass whatever was told.
    EXPECT_TRUE(told.empty() ? all.empty() : all.starts_with(told)) << command << ": " << all;
  }
}

// Nothing of theirs goes, and what a command had done there goes or is named.
TEST_F(Restore, LeavesFilesThatOthersHaveMovedSince) {
  struct Case {
    std::string command, meanwhile;
    std::string after;  // files as "path=lines"
    std::string left = {};
  };
  // Waits after each line, so that the times of the command, of what others do and of the captures
  // don't fall into the same tick. It hides the fixture's function and calls it by its full name.
  const auto in_shell = [&](const std::string& line) {
    Restore::in_shell(line);
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
  };
  // Makes "1his" of "1" and deletes the line "key". Where a move is taken back, both must be found
  // at the old name: a line that he has changed and one that he has removed.
  const std::string others = "sed -i 's/1/1his/; /key/d' ";
  // The outcome depends on who has moved a file. Moved by others, it stays at its new name and
  // loses only the command's lines. Moved by the command, it returns with whatever others have
  // written since, unless its old place is taken or lies behind a link; then both names are
  // reported.
  for (const auto& it : std::vector<Case>{
           {"echo x >> cart/a", "git mv cart basket", "basket/a=1,key,2,3,4"},
           {"sed -i s/2/x/ cart/a", "mv cart basket; sed -i s/x/xhis/ basket/a",
            "basket/a=1,key,xhis,3,4", "basket/a"},
           {"echo x >> cart/a", "git add .; git commit -qm 2; git rm -qr cart", "", "cart/a"},
           {"echo x > cart/b", "git stash -qu", "cart/a=1,key,2,3,4"},
           {"sed -i s/4/x/ cart/a", others + "cart/a", "cart/a=1his,2,3,4"},
           {"git mv cart shop", others + "shop/a", "cart/a=1his,2,3,4"},
           {"git mv cart/a cart/b", others + "cart/b; echo his > cart/a",
            "cart/a=his cart/b=1his,2,3,4", "cart/a cart/b"},
           {"git mv cart shop", "git mv shop store", "store/a=1,key,2,3,4"},
           {"git mv cart shop", "mv shop store; mkdir cart; echo his > cart/a",
            "cart/a=his store/a=1,key,2,3,4"},
           {"echo x > cart/b; printf 'x\nx\nx\n' > cart/c", "mv cart store; echo his >> store/c",
            "store/a=1,key,2,3,4 store/c=x,x,x,his", "store/c"},
           {"rm cart/a; echo x > cart/b", "echo his > cart/c", "cart/a=1,key,2,3,4 cart/c=his"},
           // An editor that still has it open saves it by its old name.
           {"git mv cart/a cart/b", "printf '1\nkey\n2\n3\n4\nhis\n' > cart/a",
            "cart/a=1,key,2,3,4,his"},
           // Its old place is behind a link, so nowhere else would its text be.
           {"git mv cart/a b", "rm -rf cart; ln -s . cart", "b=1,key,2,3,4 cart=-> ", "b cart/a"},
       }) {
    in_shell(
        "rm -rf * .git; git init -q; git config user.name A; git config user.email a@b; mkdir "
        "cart; printf '1\nkey\n2\n3\n4\n' > cart/a; git add .; git commit -qm 1");
    const auto then = capture("then");
    in_shell(it.command);
    // The command ends here, before the pause and the checkpoint that shows its result. What
    // happens in "meanwhile" is later than both and so is somebody else's.
    const std::uint64_t end = change_time_from_now();
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    const auto done = capture("done");
    in_shell(it.meanwhile);
    RetiredWork past{.workspace = work.path(),
                     .moments = {then, done, capture("now")},
                     .unseen = {{then.captured_at_ms, end}}};
    const RestorePlan plan = plan_restore(past);
    apply(plan);
    std::string files, left;
    for (auto [path, text] : files_of(work.path())) {
      if (path.starts_with(".git/")) continue;
      // Puts a file on one line, and the last character is dropped, which is normally the comma of
      // the final line end. A link has none, so "-> ." loses its target and reads "cart=-> " in
      // the last case.
      std::ranges::replace(text, '\n', ',');
      files += (files.empty() ? "" : " ") + path + "=" + text.substr(0, text.size() - 1);
    }
    for (const std::string& path : left_by(plan)) left += (left.empty() ? "" : " ") + path;
    const std::string what = it.command + "; " + it.meanwhile;
    EXPECT_EQ(files, it.after) << what;
    EXPECT_EQ(left, it.left) << what;
  }
}

// One turn has made them, and another has removed them.
TEST_F(Restore, BringsBackNoFilesThatWereInThePlaceOfALink) {
  // The link's target needn't exist; what matters is that "build" was no folder at first. Its
  // later file came and went between the first moment and the last.
  fs::create_symlink("elsewhere", work / "build");
  const auto then = capture("then");
  fs::remove(work / "build");
  work.write("build/in/made", "1");
  const auto made = capture("made");
  fs::remove_all(work / "build");
  RetiredWork done = since(then);
  done.moments.insert(done.moments.begin() + 1, made);
  EXPECT_THAT(plan_restore(done).restored, testing::IsEmpty());
  // At the first moment the path leads through a link, so there was no file of the workspace
  // there. The empty digest says that, and the plan therefore has nothing to bring back.
  EXPECT_EQ(done.held_at(0, "build/in/made", nullptr), "");
}

// The file is back where it was, with what somebody else has written since.
TEST_F(Restore, TakesBackAMoveWithTheEditsThatFollowed) {
  // The third round drops the checkpoint that was made right after the move. The move and the edit
  // then first appear together in one checkpoint, and the recorded step alone has to show what the
  // file was in between.
  for (const auto& [has_others, is_kept] :
       std::vector<std::pair<bool, bool>>{{false, true}, {true, true}, {true, false}}) {
    fs::remove_all(work / "shop");
    const auto pause = [] { sleep_for(std::chrono::milliseconds(4 * kClockTick)); };
    work.write("cart/a", "1\n2\n3\n4\n5\n");
    pause();
    const auto then = capture("then");
    pause();
    fs::rename(work / "cart", work / "shop");
    const std::uint64_t end = change_time_from_now();
    pause();
    const auto moved = capture("moved");
    // Its "before" is read after the move and under the new name. This digest is the same as that
    // of "cart/a" in the first checkpoint, which connects the two names.
    TurnStep edit{.before = digest_at(work / "shop/a")};
    pause();
    work.write("shop/a", "1\n2\n3\n4\n5\nedit\n");
    edit.begun_at_ms = edit.ended_at_ms = change_time(work / "shop/a");
    edit.after = digest_at(work / "shop/a");
    pause();
    const auto edited = capture("edited");
    pause();
    if (has_others) work.write("shop/a", "his\n2\n3\n4\n5\nedit\n");
    RetiredWork done{.workspace = work.path(),
                     .moments = {then, moved, edited, capture("now")},
                     .unseen = {{then.captured_at_ms, end}},
                     .edits = {{"shop/a", {edit}}}};
    if (!is_kept) done.moments.erase(done.moments.begin() + 1);
    const RestorePlan plan = plan_restore(done);
    apply(plan);
    EXPECT_FALSE(fs::exists(work / "shop/a"));
    // The line "edit" goes, the file is back at its old name, and the first line is "his" where
    // somebody has changed it since. Nothing is left to name in any round.
    EXPECT_EQ(read_file(work / "cart/a"),
              (has_others ? "his" : "1") + std::string("\n2\n3\n4\n5\n"));
    EXPECT_TRUE(plan.left.empty());
  }
}

// The next checkpoint has nothing of it, and the stash keeps it whatever becomes of the files.
TEST_F(Restore, BringsBackWhatTheUserHasParkedBesideACommand) {
  for (const char* name : {"changed", "his", "other"}) work.write(name, "1\n2\n3\n");
  work.commit();
  work.write("his", "1\n2\nhis\n");
  work.write("new", "his\n");
  const auto then = capture("then");
  work.write("changed", "1\n2\ncommand\n");
  // Puts away the command's change, the user's change and his new file alike. Afterwards all
  // tracked files are as committed, and "new" is gone.
  work.git({"stash", "-q", "-u"});
  // "changed" isn't among them, since the stash has already brought it back to what it was at the
  // checkpoint. "other" was never touched.
  EXPECT_THAT(plan_restore(since(then)).restored, testing::ElementsAre("his", "new"));
}

// Else nobody would have the text any more that the user had there before.
TEST_F(Restore, KeepsWhatWasMovedWhenItsPlaceIsTaken) {
  for (const char* name : {"free", "taken"}) work.write(name, std::string(name) + " before\n");
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  // Both files move the same way, so the only difference between them is that the user later
  // writes a new one at the old place of "taken".
  fs::create_directory(work / "new");
  for (const char* name : {"free", "taken"}) fs::rename(work / name, work / "new" / name);
  const auto after = capture("after");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  work.write("taken", "by the user\n");
  const RestorePlan plan = plan_restore({.workspace = work.path(),
                                         .moments = {then, after, capture("now")},
                                         .unseen = {{then.captured_at_ms, after.captured_at_ms}}});
  // Both names are reported: the old one because it can't get its text back, the new one because
  // the moved file has to stay there.
  EXPECT_THAT(left_by(plan), testing::ElementsAre("new/taken", "taken"));
  apply(plan);
  EXPECT_THAT(files_of(work.path()),
              testing::ElementsAre(testing::Pair("free", "free before\n"),
                                   testing::Pair("new/taken", "taken before\n"),
                                   testing::Pair("taken", "by the user\n")));
}

// Another chat has edited the file right before a command moved it.
TEST_F(Restore, LeavesAMovedFileOnlyWhereItWas) {
  work.write("docs/f", "before\n");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  // Time and digest are read before the write, as they belong to what the other chat has found.
  // The step is completed after it and must end before the folder moves.
  TurnStep edit{.found_at_ms = change_time(work / "docs/f"), .before = digest_at(work / "docs/f")};
  work.write("docs/f", "edited\n");
  edit.begun_at_ms = edit.ended_at_ms = change_time(work / "docs/f");
  edit.after = digest_at(work / "docs/f");
  // No checkpoint was made between the edit and the move, so the text is handed over by its
  // digest. The file has to return to "docs/f" with "edited", and not with the checkpoint's
  // "before".
  std::ofstream(data / "edited") << "edited\n";
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  fs::rename(work / "docs", work / "texts");
  RetiredWork done = since(then);
  done.others["docs/f"] = {edit};
  done.texts[edit.after] = data / "edited";
  apply(plan_restore(done));
  EXPECT_THAT(files_of(work.path()), testing::ElementsAre(testing::Pair("docs/f", "edited\n")));
}

// Nobody else may have its text.
TEST_F(Restore, BringsBackOrKeepsWhatWasMovedOutOfAnIgnoredFolder) {
  work.write(".gitignore", "photos/\n");
  work.commit();
  work.write("photos/1.jpg", "the only one");
  work.write("photos/2.jpg", std::string(200, 'x'));
  // Has to be set before the first capture. "photos/2.jpg" has 200 bytes and is over the limit, so
  // no checkpoint keeps its text, while "photos/1.jpg" is small enough.
  limits.untracked_file = 100;
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  const auto then = capture("then");
  fs::rename(work / "photos", work / "album");
  work.write("album/index", "made by the command");
  const RestorePlan plan = plan_restore(since(then));
  EXPECT_EQ(plan.restored, std::vector<std::string>{"photos/1.jpg"});
  // "album/2.jpg" is missing from the list although it came with the folder: it may be the only
  // copy. "album/1.jpg" can go, as its text returns to the old name, and "album/index" was new.
  EXPECT_EQ(plan.removed, (std::vector<std::string>{"album/1.jpg", "album/index"}));
}

// He saves a file in the application while a command runs that moves its folder a moment later.
TEST_F(Restore, KeepsWhatTheUserHasPutIntoAFolderThatMoves) {
  work.write("drafts/a", "1");
  work.commit();
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  // Saved after the checkpoint and before the move, so no checkpoint has it under "drafts". The
  // recorded step is all that tells that it isn't the command's, as its name alone in "old" would
  // suggest.
  work.write("drafts/his", "saved here");
  const auto saved = change_time(work / "drafts/his");
  const std::vector<TurnStep> step = {
      {.begun_at_ms = saved, .ended_at_ms = saved, .after = digest_at(work / "drafts/his")}};
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  fs::rename(work / "drafts", work / "old");
  work.write("old/index", "made by the command");
  RetiredWork done = since(then);
  done.others["drafts/his"] = step;
  apply(plan_restore(done));
  FilePaths left;
  for (const auto& [path, text] : files_of(work.path())) left.insert(path);
  // "drafts/a" is back and the command's index is gone. His file isn't removed along with the
  // folder that the command made; it stays where the move has put it.
  EXPECT_THAT(left, testing::ElementsAre("drafts/a", "old/his"));
}

// A file can't come back while a folder has its name, and the folder can't go while it holds
// something of the user's. So the command's file in it is removed, and the old one is named as
// what couldn't be given back.
TEST_F(Restore, NamesAFileWhosePlaceAFolderKeeps) {
  work.write("f", "before\n");
  const auto then = capture("then");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  fs::remove(work / "f");
  work.write("f/new", "by the command\n");
  const auto done = capture("done");
  work.write("f/users", "by the user\n");
  // The command ends with the second checkpoint, so "f/users", written after it, is the user's,
  // and "f/new" is the command's.
  const RestorePlan plan = plan_restore({.workspace = work.path(),
                                         .moments = {then, done, capture("now")},
                                         .unseen = {{then.captured_at_ms, done.captured_at_ms}}});
  EXPECT_THAT(plan.removed, testing::ElementsAre("f/new"));
  EXPECT_THAT(left_by(plan), testing::ElementsAre("f"));
}

// Such as what a database in a container keeps. Nobody is kept out who runs this as root.
TEST_F(Restore, GoesOnWhereALinkLeadsToWhatNobodyMayRead) {
  work.write("storage/file", "1");
  work.write(".gitignore", "volume/\n");
  fs::create_directory_symlink("storage", work / "link");
  work.commit();
  // Made after the commit and ignored by git. It lies behind "link" as well as in "storage", so
  // whoever follows the link to look for files comes upon a folder that can't be opened.
  fs::create_directory(work / "storage/volume");
  fs::permissions(work / "storage/volume", fs::perms::none);
  const auto then = capture("then");
  work.write("new", "1");
  // That folder must neither end the capture nor the plan: the new file next to it is still found
  // and removed.
  EXPECT_THAT(plan_restore(since(then)).removed, testing::ElementsAre("new"));
  fs::permissions(work / "storage/volume", fs::perms::owner_all);  // so that it can be removed
}

}  // namespace
}  // namespace brask
