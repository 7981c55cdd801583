/*
 * Tries undos on real files, Git repositories and a running process, in temporary directories.
 * Tests of Undos keep what a file holds together with what is to take its place, save, change the
 * file, and then bring it back. The order matters: keep() has to see the old content, and
 * bring_back needs the saved record. Tests of the index call unstage and exchange_staged directly,
 * with one directory for what was taken out and a second for the way back.
 */
#include "changes/undo/undo.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <map>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/process/child.h"
#include "base/process/run.h"
#include "changes/undo/file_state.h"
#include "changes/undo/staged.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A commit would conclude the merge with one side only.
TEST(Undos, SettleNoConflict) {
  const TestRepository work;
  const TemporaryDirectory files;
  // Leaves one commit with `text` as the whole file, so the two branches clash in the same line.
  const auto commit = [&](const char* text) {
    work.write("a", text);
    work.commit();
  };
  commit("base\n");
  work.git({"switch", "-q", "-c", "other"});
  commit("theirs\n");
  work.git({"switch", "-q", "main"});
  commit("ours\n");
  // Git reports a conflict as a failure, which the repository throws.
  EXPECT_THROW(work.git({"merge", "other"}), std::runtime_error);
  const std::string conflict = work.git({"ls-files", "--unmerged"});
  const auto both = read_file(work / "a").value();
  // The file with its conflict marks: this is what the first undo leaves behind.
  const FileState left = look(work / "a");

  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  work.write("a", "resolved\n");
  // Keeps the resolved text, as if somebody were about to take the resolution back.
  undo->keep(work / "a", look(work / "a"), left);
  undo->save();
  work.write("a", both);
  undos.bring_back("chat", scope.id);
  EXPECT_EQ(read_file(work / "a"), "resolved\n");
  // The text returns, but the index still has its unmerged entries, so Git goes on treating the
  // file as unsettled.
  EXPECT_EQ(work.git({"ls-files", "--unmerged"}), conflict);

  // Without its merge, and on another branch, the file means something else.
  work.write("a", both);
  const UndoScope of_merge{"chat", work.path()};
  const auto merged = undos.begin(of_merge);
  // Once the merge is aborted the file holds exactly this text. Its content would allow the
  // return, so the refusal has to come from the check of Git.
  merged->keep(work / "a", look(work / "a"), {.exists = true, .content = "ours\n"});
  merged->save();
  work.git({"merge", "--abort"});
  EXPECT_THROW(undos.bring_back("chat", of_merge.id), Failure);
  EXPECT_EQ(read_file(work / "a"), "ours\n");
  work.git({"switch", "-q", "other"});
  EXPECT_THROW(undos.bring_back("chat", scope.id), Failure);
  // The refusal came before anything was written.
  EXPECT_EQ(work.git({"status", "--porcelain"}), "");
}

TEST(Undos, BringBackNothingBehindALinkThatHasComeSince) {
  const TemporaryDirectory work, files;
  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  std::filesystem::create_directory(work / "folder");
  // Nothing stood there, so bringing this back means to remove the file.
  undo->keep(work / "folder/new", {}, {.exists = true, .content = "text"});
  undo->save();
  std::filesystem::rename(work / "folder", work / "copy");
  // The old path now leads to another file with the same text, which a look through the link would
  // take for the one to remove.
  std::filesystem::create_directory_symlink("copy", work / "folder");
  std::ofstream(work / "copy/new") << "text";
  EXPECT_TRUE(undos.bring_back("chat", scope.id).removed.empty());
  EXPECT_EQ(read_file(work / "copy/new"), "text");
}

// His next commit would delete a file for everybody that an agent has only moved. What he has
// staged since may stand nowhere else.
TEST(Undos, StageAgainWhatHeHasNotStagedSince) {
  // Each key is what he does after the changes were unstaged; the value is what must be staged
  // once the undo is brought back. A name he has staged himself keeps his version, a file that
  // stays isn't staged again, and after a commit nothing is.
  for (const auto& [since, staged] : std::map<std::string, std::string>{
           {"git add his", "M edited=2 A here=1 A his= D moved="},
           {"echo 3 > edited; git add edited; echo 4 > edited", "M edited=3 A here=1 D moved="},
           {"echo 3 > here", "M edited=2 D moved="},
           {"git commit -qm 2 --allow-empty", ""}}) {
    const TestRepository work;
    const TemporaryDirectory undo, next;
    const auto in_shell = [&](const std::string& line) {
      return run({.program = "bash", .arguments = {"-ec", line}, .directory = work.path()}).text;
    };
    // Prints status, name and staged content, as in `M edited=2`. Without detection of renames a
    // move shows as one file added and one deleted; the deleted one has no content to print.
    const std::string look =
        "git diff --cached --name-status --no-renames | while read how name; do "
        "echo -n \"$sep$how $name=$(git show :$name 2>/dev/null)\"; sep=' '; done";
    in_shell(
        "echo 1 | tee edited > moved; touch his; git add edited moved; "
        "git config user.name A; git config user.email a@b; git commit -qm 1; "
        "git mv moved here; echo 2 > edited; git add edited");
    const FileState one{.exists = true, .content = "1\n"}, two{.exists = true, .content = "2\n"};
    // Each entry has the states before and after an edit. Taking these edits out brings the index
    // back to the commit.
    unstage(Index(work.path()),
            {{"edited", {{"", one, two}}}, {"here", {{"", {}, one}}}, {"moved", {{"", one, {}}}}},
            {}, undo.path());
    EXPECT_EQ(in_shell(look), "");
    in_shell(since);
    const std::string before = in_shell(look);
    // In the other cases this is the directory itself, which is no file on the list.
    const std::set<fs::path> stay = {work / (since == "echo 3 > here" ? "here" : "")};
    exchange_staged(undo.path(), next.path(), stay);
    EXPECT_EQ(in_shell(look), staged) << since;
    // Swapping the directories takes the first exchange back, whatever he had staged in between.
    exchange_staged(next.path(), undo.path(), {});
    EXPECT_EQ(in_shell(look), before) << since;
  }
}

// Else the next commit has its marks.
TEST(Undos, BringBackAConflict) {
  const TestRepository work;
  const TemporaryDirectory undo, next;
  const auto save = [&](const char* text) { work.write("f", text); };
  save("1");
  work.commit();
  save("2");
  work.git({"stash"});
  save("3");
  work.commit();
  EXPECT_ANY_THROW(work.git({"stash", "pop"}));
  // Lists the entries of all stages, so comparing it later shows that the conflict returned as it
  // was, not just its text.
  const std::string before = work.git({"ls-files", "-s"});
  // There are no edits to take out here; the file is named as a conflict instead.
  unstage(Index(work.path()), {}, {{"f", ""}}, undo.path());
  // With the conflict set aside, the index equals the commit.
  EXPECT_EQ(work.git({"diff", "--cached"}), "");
  exchange_staged(undo.path(), next.path(), {});
  EXPECT_EQ(work.git({"ls-files", "-s"}), before);
  exchange_staged(next.path(), undo.path(), {});
  EXPECT_EQ(work.git({"diff", "--cached"}), "");
}

// He would have to settle it again.
TEST(Undos, LeaveAConflictSettledWithoutTheLinesThatGo) {
  const TestRepository work;
  const TemporaryDirectory undo;
  work.write("f", "1\n2\n3\n");
  work.commit();
  work.write("f", "stash\n2\n3\n");
  work.git({"stash"});
  work.write("f", "main\n2\n3\n");
  work.commit();
  EXPECT_ANY_THROW(work.git({"stash", "pop"}));
  // The two differ in the third line, which is the agent's and the one that has to go.
  const FileState his{.exists = true, .content = "his\n2\n3\n"},
      both{.exists = true, .content = "his\n2\nagent\n"};
  work.write("f", *both.content);
  work.git({"add", "f"});
  unstage(Index(work.path()), {{"f", {{"f", his, both}}}}, {}, undo.path());
  // `:f` names the entry of a settled file, which Git doesn't have while there is a conflict. So
  // this checks the text and also that the file stayed settled.
  EXPECT_EQ(work.git({"show", ":f"}), "his\n2\n3");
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
    std::ofstream(file) << "agent\n2\nagent\n4\n";
    undo->keep(file, look(file), {.exists = true, .content = "1\n2\n3\n4\n"});
    undo->save();
    std::ofstream(file) << his;
    const auto done = undos.bring_back("chat", scope.id);
    EXPECT_EQ(read_file(file), joined);
    // A reason is due where he has changed one of the lines that would return, which are the
    // results that start with `his`.
    EXPECT_EQ(done.reasons.contains("f"), joined.starts_with("his")) << his;
    // The third case alone isn't back, as its text doesn't change.
    EXPECT_EQ(done.back.contains(file), joined != his) << his;
    // Even the return that changed nothing must have left a record to call.
    undos.bring_back("chat", done.undo_id);
    EXPECT_EQ(read_file(file), his);
  }
}

// Nobody else may have what he has saved while a command ran.
TEST(Undos, OutliveTheirChat) {
  const TemporaryDirectory work, files;
  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  std::ofstream(work / "f") << "his\n";
  // 11 MB, just above the limit of 10 MB for what outlives a chat.
  std::ofstream(work / "large") << std::string(11 << 20, 'x');
  const auto undo = undos.begin(scope);
  for (const char* name : {"f", "large"}) {
    undo->keep(work / name, look(work / name), {.exists = true, .content = "old\n"});
  }
  undo->save();
  std::ofstream(work / "f") << "old\n";
  const fs::path kept = undos.directory_of("chat", scope.id);
  // Put there by somebody else and not named in the record, so it has to go with the chat.
  std::ofstream(kept / "edits.json") << "what was up for review";
  // Names a path inside the folder that is moved below, and its copy ends in `.json`, so follow()
  // would rewrite it if it didn't pass over copies for people.
  const std::string text = "{\"path\": \"" + (work / "part/f").string() + "\"}";
  const auto copies = keep_copies({{"part/f.json", {{.exists = true, .content = text}}}}, kept);
  undos.follow({work / "part", work / "renamed"});

  testing::internal::CaptureStderr();
  undos.forget_chat("chat");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");  // a failure would leave the rest
  // The chat was deleted a moment ago, so this must leave it.
  undos.forget_old_chats();
  EXPECT_FALSE(fs::exists(kept / "edits.json"));
  EXPECT_EQ(read_file(copies.at("part/f.json").front()), text);  // for people, as it was
  fs::remove(work / "large");
  const auto back = undos.bring_back("chat", scope.id);
  EXPECT_EQ(read_file(work / "f"), "his\n");
  // The large file has lost its content and gets a reason, while the small one returns.
  EXPECT_THAT(back.reasons, testing::ElementsAre(testing::Pair("large", testing::_)));

  const auto deleted = kept.parent_path() / "deleted";
  // One day past the 30 that a deleted chat is kept.
  fs::last_write_time(deleted, fs::last_write_time(deleted) - std::chrono::days(31));
  undos.forget_old_chats();
  EXPECT_FALSE(undos.has("chat", scope.id));
}

// All that a server goes on to write would be lost.
TEST(Undos, LeaveWhatAnotherProgramHasOpen) {
  const TemporaryDirectory work, files;
  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  // Two files with the same history; they differ just in that one is held open later.
  for (const char* name : {"log", "other"}) {
    std::ofstream(work / name) << "agent\n";
    undo->keep(work / name, look(work / name), {.exists = true, .content = "old\n"});
    std::ofstream(work / name) << "old\n";
  }
  undo->save();
  const Descriptor log(::open((work / "log").c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
  // Writes nothing while the test runs. That it holds the file open for writing is enough.
  const Child server({.program = "sleep", .arguments = {"99"}, .write_to = log.get()});
  EXPECT_THAT(undos.bring_back("chat", scope.id).reasons,
              testing::ElementsAre(testing::Pair("log", testing::_)));
  EXPECT_EQ(read_file(work / "log"), "old\n");
  // The open file holds up itself and not its neighbour.
  EXPECT_EQ(read_file(work / "other"), "agent\n");
}

}  // namespace
}  // namespace brask
