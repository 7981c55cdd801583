/*
 * Tests how undone edits are brought back, with real files and git repositories in temporary
 * directories. Each test keeps a file's present state together with the one it is to go back to,
 * saves that, and then writes the older state itself, as an undo would. Then it changes something
 * that a user or git might, calls `bring_back`, and looks at what became of the files. The state
 * has to be looked at before the file is overwritten, and `save` has to come before `bring_back`.
 */
#include "changes/review/undo.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <map>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/process/child.h"
#include "changes/review/file_state.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A commit would conclude the merge with one side only.
TEST(Undos, SettleNoConflict) {
  const TestRepository work;
  const TemporaryDirectory files;
  const auto commit = [&](const char* text) {
    work.write("a", text);
    work.commit();
  };
  // Both branches change the only line of the same base, so git can't merge them by itself.
  commit("base\n");
  work.git({"switch", "-q", "-c", "other"});
  commit("theirs\n");
  work.git({"switch", "-q", "main"});
  commit("ours\n");
  // git fails on a conflict, which is what is wanted here: the index now has unmerged entries for
  // the file.
  EXPECT_THROW(work.git({"merge", "other"}), std::runtime_error);
  const std::string conflict = work.git({"ls-files", "--unmerged"});
  const auto both = read_file(work / "a").value();
  const FileState left = look(work / "a");

  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  // Written but not staged, so for git the conflict is still open.
  work.write("a", "resolved\n");
  undo->keep(work / "a", look(work / "a"), left);
  undo->save();
  work.write("a", both);
  undos.bring_back("chat", scope.id);
  EXPECT_EQ(read_file(work / "a"), "resolved\n");
  // Staging the resolved text would have replaced the unmerged entries.
  EXPECT_EQ(work.git({"ls-files", "--unmerged"}), conflict);

  // Without its merge, and on another branch, the file means something else.
  work.write("a", both);
  // A scope of its own, since an undo is found by the id of its scope.
  const UndoScope of_merge{"chat", work.path()};
  const auto merged = undos.begin(of_merge);
  // "ours" is just what the file holds once the merge is aborted. So the text fits, and only the
  // missing merge can be the reason to refuse.
  merged->keep(work / "a", look(work / "a"), {.exists = true, .content = "ours\n"});
  merged->save();
  work.git({"merge", "--abort"});
  EXPECT_THROW(undos.bring_back("chat", of_merge.id), Failure);
  EXPECT_EQ(read_file(work / "a"), "ours\n");
  work.git({"switch", "-q", "other"});
  EXPECT_THROW(undos.bring_back("chat", scope.id), Failure);
  // Neither refusal has left anything behind in the working tree or the index.
  EXPECT_EQ(work.git({"status", "--porcelain"}), "");
}

TEST(Undos, BringBackNothingBehindALinkThatHasComeSince) {
  const TemporaryDirectory work, files;
  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  std::filesystem::create_directory(work / "folder");
  // There was no file before the undo, and it made one with this text. Bringing that back would
  // mean to remove it.
  undo->keep(work / "folder/new", {}, {.exists = true, .content = "text"});
  undo->save();
  std::filesystem::rename(work / "folder", work / "copy");
  std::filesystem::create_directory_symlink("copy", work / "folder");
  // The same text as the undo wrote, so the content gives no reason to spare the file; only the
  // link does.
  std::ofstream(work / "copy/new") << "text";
  EXPECT_TRUE(undos.bring_back("chat", scope.id).removed.empty());
  EXPECT_EQ(read_file(work / "copy/new"), "text");
}

// His next commit would delete a file for everybody that an agent has only moved.
TEST(Undos, StageAgainAllThatWasStaged) {
  const TestRepository work;
  const TemporaryDirectory files;
  for (const char* name : {"edited", "moved"}) work.write(name, "1\n");
  work.commit();
  // Stages both the removal of the old name and the new file. Neither is handed to `keep` below.
  work.git({"mv", "moved", "here"});
  work.write("edited", "2\n");
  work.git({"add", "edited"});

  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  undo->keep(work / "edited", look(work / "edited"), {.exists = true, .content = "1\n"});
  undo->save();
  work.write("edited", "1\n");
  // Takes everything out of the index, the move included, as if the undo had unstaged it.
  work.git({"reset", "-q"});
  // Staged after the undo, so it has to stay beside what comes back.
  work.write("his", "");
  work.git({"add", "his"});
  undos.bring_back("chat", scope.id);
  // Without looking for renames git names both halves of the move, so the test sees that each is
  // staged again.
  EXPECT_EQ(work.git({"diff", "--cached", "--name-status", "--no-renames"}),
            "M\tedited\nA\there\nA\this\nD\tmoved");
}

// What goes back may have been one line of several that he has corrected since.
TEST(Undos, BringBackAllButTheLinesThatAreHisByNow) {
  const TemporaryDirectory work, files;
  const fs::path file = work / "f";
  const Undos undos(StorageRoots::from_user_root(files.path()));
  for (const auto& [his, joined] :
       std::map<std::string, std::string>{{"his\n2\n3\n4\n", "his\n2\nagent\n4\n"},
                                          {"1\n2\n3\nhis\n", "agent\n2\nagent\nhis\n"},
                                          {"his\n2\nhis\n4\n", "his\n2\nhis\n4\n"}}) {
    const UndoScope scope{"chat", work.path()};
    const auto undo = undos.begin(scope);
    // The stream is a temporary and closes at the end of the statement, so `look` finds the whole
    // text.
    std::ofstream(file) << "agent\n2\nagent\n4\n";
    undo->keep(file, look(file), {.exists = true, .content = "1\n2\n3\n4\n"});
    undo->save();
    std::ofstream(file) << his;
    const auto done = undos.bring_back("chat", scope.id);
    EXPECT_EQ(read_file(file), joined);
    // A reason is given where some line was held back. In these cases that is whenever his first
    // line stays.
    EXPECT_EQ(done.reasons.contains("f"), joined.starts_with("his")) << his;
    EXPECT_EQ(done.back.contains(file), joined != his) << his;
    // Bringing back can be undone in turn, even where it has changed nothing.
    undos.bring_back("chat", done.undo_id);
    EXPECT_EQ(read_file(file), his);
  }
}

// All that a server goes on to write would be lost.
TEST(Undos, LeaveWhatAnotherProgramHasOpen) {
  const TemporaryDirectory work, files;
  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  // Both files go through the same, so that only the open descriptor tells them apart.
  for (const char* name : {"log", "other"}) {
    std::ofstream(work / name) << "agent\n";
    undo->keep(work / name, look(work / name), {.exists = true, .content = "old\n"});
    std::ofstream(work / name) << "old\n";
  }
  undo->save();
  // `sleep` gets the descriptor as its output and holds it without writing, so the content stays
  // as the undo left it.
  const Descriptor log(::open((work / "log").c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
  const Child server({.program = "sleep", .arguments = {"99"}, .write_to = log.get()});
  // Exactly one entry: the open file is left out with a reason, and that doesn't keep the other
  // from coming back.
  EXPECT_THAT(undos.bring_back("chat", scope.id).reasons,
              testing::ElementsAre(testing::Pair("log", testing::_)));
  EXPECT_EQ(read_file(work / "log"), "old\n");
  EXPECT_EQ(read_file(work / "other"), "agent\n");
}

}  // namespace
}  // namespace brask
