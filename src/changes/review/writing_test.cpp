/*
 * Runs Writing against real folders, file times and, in many tests, git and shell commands. A test
 * usually puts a file in place, opens a watch with begin(), names the file, changes it on disk,
 * ends or drops the watch, and then rejects the edit to see which text comes back. The watches of
 * one test share the fixture's store, its checkpoint texts and its recorders, so several chats can
 * meet over one file. Timing is part of the input: file times tell whether a change came before or
 * after a tool began, so the pauses between steps matter as much as their order.
 */
#include "changes/review/writing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/run_git.h"
#include "base/git/tree_lock.h"
#include "base/git/trusted.h"
#include "base/text/joined.h"
#include "changes/review/command_losses.h"
#include "changes/review/committed_edits.h"
#include "changes/review/kept_records.h"
#include "changes/review/remembered_folder.h"
#include "changes/review/review_decisions.h"
#include "changes/undo/file_state.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A project in which agents of other programs write by themselves.
struct WritingTest : testing::Test {
  WritingTest() { fs::create_directories(root); }

  // An agent that doesn't ask may have begun at that moment.
  std::unique_ptr<FileMutationPort::Watch> begin(const std::string& tool,
                                                 const std::string& session = "s",
                                                 std::uint64_t unasked_since = 0) {
    // The two callbacks read is_kept and beginning through this when they are called, so a test
    // can change either between two tools, although the recorder of a chat is built only once.
    const ChangeRecording recording{
        .store = reviews,
        .scope = scope,
        .root = root,
        .events = events,
        .beside_tool = [this](const auto&, bool) { return is_kept; },
        .before_turn =
            [this](const auto&, const fs::path& file) {
              // The lookup goes by the bare file name, so an entry "f" would answer for a file f
              // in whatever folder. A file without an entry gives nullopt, which means not known,
              // and not that there was no file.
              const auto known = beginning.find(file.filename());
              return known == beginning.end()
                         ? std::nullopt
                         : std::optional(FileState{.exists = true, .content = known->second});
            }};
    // A model thinks longer than the clock that gives files their times is behind.
    const std::uint64_t now = now_ms();
    while (change_time_from_now() <= now) sleep_for(std::chrono::milliseconds(1));
    // try_emplace leaves a recorder that is there already as it is, so the tools of one chat share
    // one recorder and differ only in their watch. The turn and step are the same for all of them.
    // Without unasked_since there is no earlier start to reckon with, and the watch counts from
    // its own beginning.
    return recorders.try_emplace(session, recording)
        .first->second.watch({session, "t", 1, tool, unasked_since});
  }
  // The file is truncated and filled in place, so it stays the same file for the disk, unlike one
  // that is moved over it. The temporary stream is closed at the end of the statement, so the text
  // is there for the next line. The folder has to exist, since a stream that can't open throws
  // nothing.
  void write(const std::string& name, const std::string& text) const {
    std::ofstream(root / name) << text;
  }
  // Before any tool begins, as far as the times of files tell.
  void leave(const std::string& name, const std::string& text) const {
    // Three ticks are more than the one that Writing::may_have_written() adds to a file's time. A
    // file written at 100 ticks is still at 101 after that, while a watch that begins next starts
    // at 103 or later, so the text counts as found and not as the tool's work.
    write(name, text);
    sleep_for(std::chrono::milliseconds(3 * kClockTick));
  }
  // The announcement is held until the function returns, so the write falls inside the span that
  // is noted as the user's. Tests that use plain write() for him leave that out, and then nobody
  // knows that it was he.
  void save_as_user(const std::string& name, const std::string& text) {
    const auto writing = reviews.user_writes().begin({root / name});
    write(name, text);
  }
  // With -e the shell stops at the first command that fails, and the test fails with what it
  // printed. A command that has to fail, such as a merge with a conflict, therefore stands behind
  // "!", which also turns an unexpected success into a failure when it comes last.
  std::string in_shell(const std::string& line) const {
    const Output output = run({.program = "bash", .arguments = {"-ec", line}, .directory = root});
    EXPECT_TRUE(output.status.success()) << output.errors;
    return output.text;
  }
  // A missing file reads as "none", so one comparison of joined texts can check contents and
  // absence together.
  std::string text(const std::string& name) const {
    return read_file(root / name).value_or("none");
  }
  // Four outcomes in one string: "not on record" when nothing was there to take back, "refused"
  // when a Failure was thrown, else the text that the file holds afterwards, with "and says so"
  // behind it if there were remarks. The store is opened anew for each call, so it sees what
  // watches have noted since.
  std::string reject(const std::string& name, const std::string& session = "s") {
    OpenReview review = reviews.open(scope);
    try {
      const Rejected rejected = reject_file(review, session, name);
      if (rejected.files.empty()) return "not on record";
      return text(name) + (rejected.remarks.empty() ? "" : "and says so");
    } catch (const Failure&) {
      return "refused";
    }
  }
  // As the commands of the application do it.
  void reject_uncommitted(const std::string& session) {
    // Unlike reject(), this goes through CommittedEdits, which gets one callback to open the
    // record and one to do the rejecting. A commit can thus settle edits first, and only the rest
    // of the session is taken back.
    CommittedEdits(events).accept(
        [&] { return reviews.open(scope); },
        [&](OpenReview& review) { return reject_session(review, session, false); });
  }

  // The order of these members matters. Each store is made from the one above it, and destruction
  // runs the other way: the recorders go first, while the store and the events they were given
  // still exist, and the folder on disk goes last.
  const TemporaryDirectory files;
  const fs::path root = files / "w";
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore sessions{workspaces};
  ReviewStore reviews{sessions};
  const ReviewScope scope = reviews.scope_of({.workspace_id = "w", .workspace_path = root});
  const EventBus events{64};
  std::map<std::string, std::string> beginning;  // what a checkpoint has of files
  bool is_kept = true;                           // by a checkpoint, right before each tool
  std::map<std::string, ChangeRecorder> recorders;
};

TEST_F(WritingTest, KeepsTheFilesOfAFolderThatIsDeleted) {
  fs::create_directories(root / "notes/deep");
  write("notes/a", "A");
  write("notes/deep/b", "B");
  write("notes/large", "");
  // Only the size is set, no text is written. The cast is needed because 2 << 30 is 2,147,483,648,
  // one more than a 32-bit int can hold.
  fs::resize_file(root / "notes/large", std::uintmax_t{2} << 30);
  EXPECT_EQ(named_briefly(lost_with(root / "notes").unkept, root), "notes/large");
  const auto watch = begin("Delete");
  // The folder is named, but its files go on record one by one, so each can be rejected by its own
  // path. It has to be named before it is removed, as the watch reads the texts from the disk.
  watch->name("notes");
  EXPECT_THAT(watch->lost(), testing::HasSubstr("notes/large"));  // so the user is asked
  fs::remove_all(root / "notes");
  EXPECT_TRUE(watch->end());
  EXPECT_EQ(reject("notes/a") + reject("notes/deep/b"), "AB");
  // Its text was never kept, so there is no edit to take back. It stays gone, which is what lost()
  // had warned of.
  EXPECT_EQ(reject("notes/large"), "not on record");
}

// Whoever takes "there was no file" for granted deletes one of the user's.
TEST_F(WritingTest, RemembersAFolderAndWhatItHasntSeen) {
  for (const char* folder : {"deep", "node_modules"}) fs::create_directory(root / folder);
  write("a", "A");
  write("deep/b", "B");
  write("node_modules/c", "C");
  // 11 << 20 is 11,534,336 bytes. This one file is enough for has_room_for() to say no, and once
  // it's removed the same folder has room.
  write("large", std::string(11 << 20, 'x'));
  const RememberedFolder then(root);
  EXPECT_FALSE(RememberedFolder::has_room_for(root));
  fs::remove(root / "large");
  EXPECT_TRUE(RememberedFolder::has_room_for(root));
  // With the folder gone, the answers below can only come from what was remembered.
  fs::remove_all(root);
  // Keeps two answers apart that are easily mixed up: nullopt from find() is "unknown", while a
  // state without content is "none", which is certain knowledge that no file was there.
  const auto held = [&](const char* file) -> std::string {
    const auto state = then.find((root / file).lexically_normal());
    return !state ? "unknown" : state->content.value_or("none");
  };
  EXPECT_EQ(held("a") + held("deep/b"), "AB");
  // A name that was not in a folder that has been looked through is known to be absent. That goes
  // for "new/new" too, as the folder "new" didn't exist either.
  for (const char* file : {"new", "deep/new", "new/new"}) EXPECT_EQ(held(file), "none") << file;
  // Nothing is claimed about a file that was too large, about anything in node_modules, about a
  // folder asked for as if it were a file, or about a path that leads out of the root.
  for (const char* file : {"large", "node_modules/c", "node_modules/new", "deep", "../new"}) {
    EXPECT_EQ(held(file), "unknown") << file;
  }
  // From time 0 on, whatever is held counts as changed, so this lists exactly the files whose
  // texts were kept. The large one and the one in node_modules are missing.
  EXPECT_THAT(then.changed_since(0), testing::UnorderedElementsAre(testing::Key(root / "a"),
                                                                   testing::Key(root / "deep/b")));
}

// They tell of an edit before it, in the middle of it or afterwards, and of several at once.
TEST_F(WritingTest, KnowsWhatAFileHeldHoweverLateItIsTold) {
  const std::string old = "1\n2\n3\n4\n5\n6\n", one = "1\nA\n3\n4\n5\n6\n",
                    two = "1\nA\n3\n4\nB\n6\n";
  const ToldEdit first{"f", "2\n", "A\n"}, second{"f", "5\n", "B\n"};
  struct Case {
    const char* name;
    std::string at_first;  // when it is named
    // One watch for each pair: the text that the file is given before the end, and what the agent
    // then tells of its edit.
    std::vector<std::pair<std::string, std::vector<ToldEdit>>> ends;
    bool has_checkpoint;
    std::string outcome = "";
  };
  // In "two at once" both watches find the finished text. Putting 5 back for B gives one, and 2
  // back for A gives old, which works without a checkpoint because both told lines occur just
  // once. In "whole texts" the first edit is said to have left one, but the file holds two by
  // then, so the word doesn't match the disk.
  for (const Case& it : std::vector<Case>{
           {"in time", old, {{one, {first}}}, true},
           {"in time, and without its lines", old, {{one, {}}}, false},
           {"emptied already", "", {{two, {{"f", old, two}}}}, false},
           {"done already", two, {{two, {}}}, true},
           {"two at once", two, {{two, {first}}, {two, {second}}}, true},
           {"two at once, and no checkpoint", two, {{two, {first}}, {two, {second}}}, false},
           {"one after the other", one, {{one, {first}}, {two, {second}}}, false},
           {"neighbours at once",
            "1\nA\nB\n4\n5\n6\n",
            {{"1\nA\nB\n4\n5\n6\n", {first}}, {"1\nA\nB\n4\n5\n6\n", {{"f", "3\n", "B\n"}}}},
            false},
           // Nobody knows any more what the first of these has found.
           {"the same line twice",
            "1\nB\n3\n4\n5\n6\n",
            {{"1\nB\n3\n4\n5\n6\n", {first}}, {"1\nB\n3\n4\n5\n6\n", {{"f", "A\n", "B\n"}}}},
            false,
            "refused"},
           {"whole texts",
            one,
            {{two, {{"f", old, one}}}, {two, {{"f", one, two}}}},
            false,
            "refused"}}) {
    for (const bool is_named : {true, false}) {
      beginning.clear();
      if (it.has_checkpoint) beginning["f"] = old;
      // Taken before the file is written, and handed to begin() as the moment since when the agent
      // may have been at work. What the watch finds has a later time, so it may be the agent's
      // doing already and can't simply pass for the old text.
      std::uint64_t begun = change_time_from_now();
      it.has_checkpoint ? write("f", it.at_first) : leave("f", it.at_first);
      for (const auto& [text, told] : it.ends) {
        const auto watch = begin("Edit", "s", begun);
        if (is_named) watch->name("f");
        // A watch that has neither a name nor anything told can't know of the file, so it's
        // dropped before anything is written.
        if (!is_named && told.empty()) continue;
        write("f", text);
        watch->end(told);
        // The next tool can't have begun before this one ended, so its earliest moment moves on.
        begun = change_time_from_now();
      }
      if (!is_named && it.ends[0].second.empty()) continue;
      // Without a name before the write, nobody has seen the text that was there. The second run
      // is therefore judged only where the file already held its text of the first end.
      if (!is_named && it.at_first != it.ends[0].first) continue;
      EXPECT_EQ(reject("f"), it.outcome.empty() ? old : it.outcome)
          << it.name << (is_named ? "" : ", and named at the end");
    }
  }
  // Taking it back would put the old lines somewhere else.
  leave("twice", "a\nb\na\n");
  begin("Edit")->end({{"twice", "gone\n", "a\n"}});
  // Either "a" could be the line that was written, so the old text might be gone, b, a or a, b,
  // gone.
  EXPECT_EQ(reject("twice"), "refused");
}

// He has saved seconds before an agent that nobody asks writes there, and tells of it afterwards.
TEST_F(WritingTest, LeavesWhatTheUserHasSavedRightBeforeAnEdit) {
  // Taking the agent's line out of both leaves his: 1, 2, 3, 4 and his line. The checkpoint has
  // only old, so whoever restores that throws away what he has saved.
  const std::string old = "1\n2\n3\n4\n", his = old + "his\n", both = "1\nagent\n3\n4\nhis\n";
  for (const bool has_checkpoint : {true, false}) {
    beginning.clear();
    if (has_checkpoint) beginning["f"] = old;
    // The same edit, told once by its line and once by the whole texts. The second names his line
    // as part of the old text.
    for (const ToldEdit& told : {ToldEdit{"f", "2\n", "agent\n"}, ToldEdit{"f", his, both}}) {
      const std::uint64_t begun = change_time_from_now();
      leave("f", his);
      // Both writes come before the watch begins but after begun, so it finds the agent's text and
      // never sees his alone.
      write("f", both);
      const auto watch = begin("Edit", "s", begun);
      watch->name("f");
      watch->end({told});
      EXPECT_EQ(reject("f"), his) << has_checkpoint << told.new_text;
    }
    // Some remove a file by writing over it first, or only say that they do.
    for (const char* line : {"rm f", "echo > f", "echo > f; rm f"}) {
      const std::uint64_t begun = change_time_from_now();
      // For "rm f" he has saved after the moment from which the agent may have been at work, so
      // his text could be taken for the agent's. In the other two cases his text is left well
      // behind the start. The std::string makes this a comparison of texts instead of pointers.
      const bool is_late = line == std::string("rm f");
      is_late ? write("f", his) : leave("f", his);
      const auto watch = begin("Delete", "s", is_late ? begun : change_time_from_now());
      watch->name("f");
      in_shell(line);
      watch->end();
      EXPECT_EQ(reject("f"), his) << has_checkpoint << line;
    }
  }
}

// The user saves right before a command that writes over it.
TEST_F(WritingTest, KeepsWhatNoCheckpointHasYet) {
  for (const char* file : {"changed", "removed", "left"}) {
    leave(file, "the user's");
  }
  // Set before begin(), because the watch asks at its start whether a checkpoint was kept. A
  // command names no files and beginning is empty, so the old texts can only come from what the
  // watch remembered of the folder itself.
  is_kept = false;
  const auto command = begin("ExecCommand");
  write("changed", "the agent's");
  fs::remove(root / "removed");
  command->end();
  for (const char* file : {"changed", "removed"}) EXPECT_EQ(reject(file), "the user's") << file;
  // Being remembered is not enough to get on record: a file that the command didn't change is no
  // edit.
  EXPECT_EQ(reject("left"), "not on record");
}

// Git writes a text anew when it gives up a merge. What the other chat has on record stays its own.
TEST_F(WritingTest, NotesNothingOfWhatAnotherChatHasWritten) {
  for (const char* file : {"f", "edited"}) {
    leave(file, "another's");
  }
  is_kept = false;
  const auto beside = begin("ExecCommand", "another");
  const auto command = begin("ExecCommand");
  // The text stays the same and only the time changes. A new time alone must not make it an edit
  // of the command.
  write("f", "another's");
  write("edited", "new");
  // Noted while the command still runs, so that it's on record when command->end() looks at what
  // others have done. at() finds the recorder because begin() has made one for this chat above.
  recorders.at("another").record({"another", "t", 1, "Edit"},
                                 {"edited", {true, {}, "another's"}, {true, {}, "new"}});
  command->end();
  for (const TurnStep& it : TurnSteps::read(reviews.open(scope).directory(), "s").steps) {
    // A step of the command itself may be there. What must not be there is one that names a file.
    EXPECT_FALSE(it.file_path);
  }
}

// Refusing such an edit would delete the user's file.
TEST_F(WritingTest, KnowsAFileThatIsCalledNew) {
  // The user's file is written right before the first tool or two ticks earlier, so its time is
  // once too close to the start to tell and once clearly older.
  for (const bool is_fresh : {true, false}) {
    write("f", "old");
    if (!is_fresh) sleep_for(std::chrono::milliseconds(2 * kClockTick));
    for (const char* text : {"one", "two"}) {
      const auto watch = begin("Write");
      watch->name("f");
      write("f", text);
      // nullopt as the old text is the agent's claim that there was no file. The watch has seen
      // "old" when the file was named, and that has to win: after old, one, two the rejection
      // gives "old" and not "none".
      watch->end({{"f", std::nullopt, text}});
    }
    EXPECT_EQ(reject("f"), "old");
  }
}

// An agent that asks first hasn't written yet.
TEST_F(WritingTest, TakesNothingForTheDoingOfAToolThatWaits) {
  // The checkpoint differs from the disk on purpose. If the waiting tool were taken for the
  // writer, the step from "old" to the user's text would look like its edit.
  beginning["f"] = "old";
  write("f", "the user's");
  {
    const auto asking = begin("Edit");
    asking->name("f");
    // The watch still ends when the block does, but after unname() nothing may come of it, not
    // even a step without a file.
    asking->unname();
  }
  EXPECT_TRUE(TurnSteps::read(reviews.open(scope).directory(), "s").steps.empty());
  EXPECT_EQ(reject("f"), "not on record");
}

// An agent waits for nobody: when it is heard of its first tool, it may have used the next ones.
TEST_F(WritingTest, KnowsWhatWasDoneLongBeforeItWasHeardOf) {
  const std::string old = "x\n1\nx\n2\n3\n4\n";
  beginning = {{"f", old}, {"gone", old}};
  write("f", "x\n1\nx\nx\n3\n4\n");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  begin("Edit")->end({{"f", "2\n", "x\n"}});
  // This file was never on disk in the test. That it's missing now and is in the checkpoint is
  // enough to put its deletion on record.
  begin("Delete")->name("gone");
  EXPECT_EQ(reject("f"), old);
  EXPECT_EQ(reject("gone"), old);

  // Where no checkpoint has the files, the agent's word counts.
  beginning.clear();
  // Each text differs from the one before in one line. The last is on disk from the start, so what
  // the first two edits are told to have left is never there to compare with, and the file as a
  // whole is refused.
  const std::string states[] = {old, "A\n1\nx\n2\n3\n4\n", "A\n1\nx\nB\n3\n4\n",
                                "A\n1\nx\nB\n3\nC\n"};
  write("whole", states[3]);
  for (int i = 0; i < 3; ++i) begin("Edit")->end({{"whole", states[i], states[i + 1]}});
  EXPECT_EQ(reject("whole"), "refused");
  // The file is missing, and an old text was told for it. Here the agent's word is the only
  // source, and the file is made again from it.
  begin("Delete")->end({{"deleted", old, ""}});
  EXPECT_EQ(reject("deleted"), old);
}

// Nobody knows what a large file held that the agent was at already.
TEST_F(WritingTest, GivesBackNoHalfOfAFile) {
  write("f", std::string(4 << 20, 'a'));
  // Declared out here so that the watch begins while the agent is writing but ends only after its
  // stream is closed.
  std::optional<std::unique_ptr<FileMutationPort::Watch>> watch;
  std::atomic<bool> is_seen = false;
  std::atomic<int> count = 0;
  {
    // Opening truncates the file, so the four MiB of "a" are gone before the watch begins. The
    // stream has to outlive the task that writes to it, so the task is waited for inside this
    // block.
    std::ofstream file(root / "f");
    const auto agent = spawn([&] {
      // However late the other task is, the agent is still at it.
      for (int i = 0; i < 60; i += i < 30 || is_seen) {
        // Block i starts at i times 65,536 bytes. The loop stays at block 30 until the watch has
        // seen the file, and then goes on to block 59, which ends at 3,932,160 bytes.
        file.seekp(i << 16) << std::string(1 << 16, 'b') << std::flush;
        ++count;
        sleep_for(std::chrono::milliseconds(2));
      }
    });
    const auto await = [&](int writes) {
      while (count < writes) sleep_for(std::chrono::milliseconds(1));
    };
    await(16);
    watch = begin("Write");
    // Of two more writes the first may have started before the watch, but the second surely began
    // after it. So the file has changed both before and after the beginning.
    await(count + 2);  // the next may have begun before that
    (*watch)->name("f");
    is_seen = true;
    wait_for(agent.end());
  }
  (*watch)->end({});
  EXPECT_EQ(reject("f"), "refused");

  // Nor what any held that it had emptied by then, or written.
  for (const char* const seen : {"", "new"}) {
    write("f", "old");
    // The watch begins while "old" is there but only looks when the file is named, after the
    // write. It finds an empty file or the finished text and has no way back to "old".
    const auto quick = begin("Write");
    write("f", seen);
    quick->name("f");
    write("f", "new");
    // What is told doesn't help either: that old text is nowhere in the file, and the new one is
    // empty although the file holds "new".
    quick->end({{"f", "\uFFFD", ""}});
    EXPECT_EQ(reject("f"), "refused") << seen;
  }
}

TEST_F(WritingTest, RecordsAllThatAToolHasChangedHoweverItEnds) {
  for (const char* name : {"a", "b", "c"}) leave(name, "old");
  auto watch = begin("Edit");
  for (const char* name : {"a", "b", "c"}) watch->name(name);
  for (const char* name : {"a", "b"}) write(name, "new");
  // Nobody calls end(). The destructor does it with nothing told, so the edits have to be found by
  // comparing the files with what they held when they were named. c is unchanged and leaves no
  // edit.
  watch.reset();
  EXPECT_EQ(reject("a") + reject("b") + reject("c"), "oldoldnot on record");
}

// While a command runs in which nothing is told.
TEST_F(WritingTest, TakesNobodyElsesWritingForTheCommands) {
  const std::string old = "1\n2\n3\n4\n5\n", edited = "A\n2\n3\n4\n5\n";
  const auto edit = [&] {
    sleep_for(std::chrono::milliseconds(2 * kClockTick));  // after what others have written
    leave("f", old);
    const auto watch = begin("Edit");
    watch->name("f");
    write("f", edited);
  };
  edit();
  {
    const auto command = begin("ExecCommand");
    // The save is announced as the user's and nothing else is written, so his line stays and there
    // is no doubt to report.
    save_as_user("f", edited + "user's\n");
  }
  EXPECT_EQ(reject("f"), old + "user's\n");
  edit();
  {
    const auto command = begin("ExecCommand");
    save_as_user("f", edited + "user's\n");
    // Puts the command's write clearly after his save, so the file's time no longer matches what
    // was noted for him. Both lines are then kept, with a remark, since they can't be told apart
    // for certain.
    sleep_for(std::chrono::milliseconds(3 * kClockTick));
    write("f", edited + "user's\nthe command's\n");
  }
  EXPECT_EQ(reject("f"), old + "user's\nthe command's\nand says so");
  edit();
  {
    const auto command = begin("ExecCommand");
    leave("f", edited + "the command's\n");
    save_as_user("f", edited + "the command's\nuser's\n");
  }
  EXPECT_EQ(reject("f"), old + "the command's\nuser's\nand says so");
  edit();
  {
    // Two commands of different chats run over the same span, and nothing says which of them
    // wrote. The line stays, with a remark.
    const auto command = begin("ExecCommand"), others = begin("ExecCommand", "other");
    write("f", edited + "somebody's\n");
  }
  EXPECT_EQ(reject("f"), old + "somebody's\nand says so");
  edit();
  {
    const auto command = begin("ExecCommand");
    // The plain case to compare with: nobody else was at work, so the line is the command's and
    // goes together with the edit.
    write("f", edited + "the command's\n");
  }
  EXPECT_EQ(reject("f"), old);
}

// Whenever he does it, also while the command is about to begin.
TEST_F(WritingTest, TakesNoSaveOfTheUsersForTheCommands) {
  const std::string old = "1\n2\n3\n4\n5\n", edited = "A\n2\n3\n4\n5\n";
  git_bytes(root, {"init", "-q"}, {.changes = true});
  // Ten rounds, with delays from 0 to 18 ms, let the save fall before, into or after the short
  // life of the command's watch. The outcome has to be the same each time.
  for (int delay = 0; delay < 20; delay += 2) {
    leave("f", old);
    {
      const auto watch = begin("Edit");
      watch->name("f");
      write("f", edited);
    }
    Task<void> user = spawn([&] {
      sleep_for(std::chrono::milliseconds(delay));
      save_as_user("f", edited + "user's\n");
    });
    begin("ExecCommand").reset();
    // The save has to be finished before the rejection. If it came later, it would bring the
    // agent's line back and the test would fail for no reason.
    user.join();
    EXPECT_EQ(reject("f"), old + "user's\n") << "after " << delay << " ms";
  }
}

// Another chat may have kept a checkpoint between the edit and the moment when it's put on record.
TEST_F(WritingTest, NotesWhenTheFileWasWritten) {
  auto watch = begin("Edit");
  watch->name("f");
  write("f", "1\n");
  const std::uint64_t written = change_time(root / "f");
  sleep_for(std::chrono::milliseconds(20));
  watch.reset();
  const auto noted = TurnSteps::read(reviews.open(scope).directory(), "s");
  // The edit counts from the file's own time and not from when the watch ended 20 ms later. A
  // checkpoint kept in between would otherwise seem to be older than the edit.
  EXPECT_EQ(noted.steps.back().begun_at_ms, written);
  EXPECT_GE(noted.steps.back().ended_at_ms, written + 20);
}

// And its own command has written there since.
TEST_F(WritingTest, KeepsWhatAnotherCommandHasWrittenDuringALongOne) {
  const std::string old = "1\n2\n3\n4\n5\n", edited = "A\n2\n3\n4\n5\n";
  // The second round has the other command running but writing nothing. Its span alone is enough
  // for doubt, so the last line is kept there too.
  for (const bool writes : {true, false}) {
    leave("f", old);
    {
      const auto watch = begin("Edit");
      watch->name("f");
      write("f", edited);
    }
    const auto pause = [] { sleep_for(std::chrono::milliseconds(2 * kClockTick)); };
    {
      const auto command = begin("ExecCommand");
      // The pauses put the other command's span wholly inside the long one, with more than a tick
      // on both sides. The last write then comes after the other has ended, and still it carries
      // that one's text along.
      pause();
      {
        const auto others = begin("ExecCommand", "other");
        pause();
        if (writes) write("f", edited + "somebody's\n");
      }
      pause();
      write("f", edited + (writes ? "somebody's\n" : "") + "the command's\n");
    }
    EXPECT_EQ(reject("f"), old + (writes ? "somebody's\n" : "") + "the command's\nand says so");
  }
}

// He corrects a file of the agent's while its tests run, and a formatter goes over it at their end.
// Nobody can tell which one he has corrected. And an agent that nobody asks writes over what he has
// saved a moment before.
TEST_F(WritingTest, NamesWhatHeMayHaveSavedBeforeATool) {
  for (const char* file : {"corrected", "removed", "left"}) {
    leave(file, "1  \n");
    const auto watch = begin("Edit");
    watch->name(file);
    write(file, "1  \n2  \n");
  }
  {
    const auto command = begin("ExecCommand");
    // Written without an announcement, so nothing on record says that these are his corrections.
    for (const char* file : {"corrected", "removed"}) write(file, "1  \n2, he says  \n");
    sleep_for(std::chrono::milliseconds(1100));
    write("corrected", "1\n2, he says\n");
    write("left", "1\n2\n");
    fs::remove(root / "removed");
  }
  beginning["late"] = "1\n";
  // Taken before his save, so that his text and the agent's both fall into the time in which the
  // unasked agent may have written.
  const std::uint64_t begun = change_time_from_now();
  leave("late", "1\nhis\n");
  write("late", "1\nagent's\n");
  begin("Write", "s", begun)->name("late");
  OpenReview review = reviews.open(scope);
  // "left" is among them although only the command has touched it since the edit. From outside it
  // looks just like "corrected", so it has to be named too.
  EXPECT_THAT(reject_session(review, "s", false).perhaps_his,
              testing::UnorderedElementsAre("corrected", "late", "left", "removed"));
}

// He types in the project's terminal while a command of the agent runs. His own command may last
// longer.
TEST_F(WritingTest, KeepsWhatTheUserMayHaveTypedMeanwhile) {
  const std::string old = "1\n2\n3\n", edited = "agent\n2\n3\n", more = "his or the command's\n";
  for (const bool is_in_project : {true, false}) {
    for (const bool lasts_longer : {true, false}) {
      leave("f", old);
      {
        const auto watch = begin("Edit");
        watch->name("f");
        write("f", edited);
      }
      sleep_for(std::chrono::milliseconds(3 * kClockTick));
      // His command starts before the agent's and overlaps it in each round, whether it's noted
      // while the agent's still runs or only afterwards.
      const std::uint64_t begun_at_ms = now_ms();
      const auto note = [&] {
        // A command in files / "x" can't be meant for this project, so it raises no doubt and the
        // added line goes with the edit.
        reviews.user_writes().add_command(is_in_project ? root : files / "x", begun_at_ms,
                                          now_ms());
      };
      {
        const auto command = begin("ExecCommand");
        write("f", edited + more);
        if (!lasts_longer) note();
      }
      // By now the agent's command is on record already. What is noted of the user later has to
      // count all the same when the edit is rejected.
      if (lasts_longer) note();
      EXPECT_EQ(reject("f"), is_in_project ? old + more + "and says so" : old);
    }
    // Keeps the span of his command away from the edit of the next round, which would otherwise be
    // in doubt too.
    sleep_for(std::chrono::milliseconds(3 * kClockTick));
  }
}

// Else one "ls" would keep all that a long command of the agent does later.
TEST_F(WritingTest, KnowsThatHeHasOnlyLooked) {
  UserWrites& his = reviews.user_writes();
  const auto steps_in = [&](const fs::path& folder) {
    const TurnSteps all = his.since(0);
    return std::ranges::count(all.steps, folder, &TurnStep::directory);
  };
  std::string folder;
  std::uint64_t begun = 0;
  do {  // a busy machine may leave no time to find that out
    // Each try gets a new repository with a longer name. The name grows by five letters and the
    // loop stops at 50, so there are at most ten tries.
    folder += "again";
    in_shell("git init -q " + folder);
    leave(folder + "/f", "1");
    begun = now_ms();
    // The end is put 500 ms ahead, as for a command that is still running. It has to be visible at
    // once to a second UserWrites on the same file.
    his.add_command(root / folder, begun, begun + 500);  // while nobody knows yet
    EXPECT_FALSE(UserWrites(his.file()).since(begun).steps.empty()) << "as another window asks";
    sleep_for(std::chrono::milliseconds(510));
    // The same folder and start again, now with the real end. Nothing has changed in the folder
    // since, so the step has to disappear.
    his.add_command(root / folder, begun, now_ms());
  } while (steps_in(root / folder) > 0 && folder.size() < 50);
  EXPECT_EQ(steps_in(root / folder), 0);
  his.add_command(root / folder, begun, begun + 10);
  write(folder + "/f", "2");
  his.add_command(root / folder, begun, now_ms());
  // The command was added twice and is there once: the second call, with the same start, has taken
  // the place of the first. As f has changed meanwhile, it stays this time.
  EXPECT_EQ(steps_in(root / folder), 1);
}

// What is gone for long wasn't removed by a command that has only just begun.
TEST_F(WritingTest, TakesBackAFileThatACommandHasMadeOnceMore) {
  {
    const auto watch = begin("Edit");
    watch->name("out/f");
    fs::create_directory(root / "out");
    write("out/f", "built\n");
  }
  {
    const auto command = begin("ExecCommand");
    // This command removes what the edit has made, and the pause after it puts the removal well
    // before the next one begins.
    fs::remove_all(root / "out");
  }
  const auto pause = [] { sleep_for(std::chrono::milliseconds(3 * kClockTick)); };
  pause();
  {
    const auto command = begin("ExecCommand");

    fs::create_directory(root / "out");
    write("out/f", "built again\n");
  }
  // Made, removed and made again is one history. Going back to its beginning means no file, not
  // the first "built" text.
  EXPECT_EQ(reject("out/f"), "none");
}

// It would be in the user's next commit.
TEST_F(WritingTest, UnstagesWhatIsTakenBack) {
  const auto git = [&](std::vector<std::string> arguments) {
    return git_bytes(root, std::move(arguments), {.changes = true});
  };
  for (const char* name : {"edited", "gone", "unstaged"}) write(name, "old\n");
  git({"init", "-q"});
  git({"add", "-A"});
  git({"-c", "user.name=A", "-c", "user.email=a@b", "commit", "-qm", "1"});
  {
    const auto watch = begin("Edit");
    // "new" isn't there yet when it's named. That is how the watch knows that taking it back means
    // removing it.
    for (const char* name : {"edited", "gone", "new", "unstaged"}) watch->name(name);
    for (const char* name : {"edited", "unstaged"}) write(name, "agent's\n");
    write("new", "agent's\n");
    fs::remove(root / "gone");
  }
  write("users", "text\n");
  // What is known of the index then doesn't hold for the next.
  sleep_for(std::chrono::milliseconds(5 * kClockTick));
  // Rejected before anything is staged, so the index still has the old text. The other three are
  // rejected after "git add -A", when the index has the agent's work as well.
  EXPECT_EQ(reject("unstaged"), "old\n");
  git({"add", "-A"});
  EXPECT_EQ(reject("edited") + reject("gone") + reject("new"), "old\nold\nnone");
  // Only the user's own file is left in the index. An M, D or A line for one of the others would
  // mean that the agent's change, or its reversal, had stayed staged.
  EXPECT_EQ(git({"status", "--porcelain"}), "A  users\n");
}

// Else it would be in his next commit twice.
TEST_F(WritingTest, LeavesAFileMovedInTheIndex) {
  in_shell("git init -q; seq 5 > a; git add a; git -c user.name=A -c user.email=a@b commit -qm 1");
  const auto edit = begin("Edit");
  edit->name("a");
  in_shell("sed -i s/1/agent/ a");
  edit->end();
  const auto command = begin("ExecCommand");
  in_shell("git mv a b");
  command->end();
  // The second move happens with no watch open, so nothing on record tells of it. The edit still
  // has to be found at c.
  in_shell("git mv b c");
  reject_uncommitted("s");
  EXPECT_EQ(text("c"), in_shell("seq 5"));
  // The R in the first column is the staged move. The empty second column says that c on disk is
  // the same as in the index, so the agent's line is gone from both.
  EXPECT_EQ(in_shell("git status --porcelain"), "R  a -> c\n");
}

// Git has looked already which files it may replace.
// "Reject" would take back what others may have by now.
TEST_F(WritingTest, AcceptsWhatTheUserCommitsAsItWasLeft) {
  const ReviewScope here = reviews.scopes_of(std::nullopt, root).front();
  ChangeRecorder agent({.store = reviews, .scope = here, .root = root, .events = events});
  const std::vector<fs::path> all = {root / "left", root / "formatted", root / "edited",
                                     root / "open"};
  for (const fs::path& file : all) {
    write(file.filename(), "agent");
    // The empty state in the middle says that there was no file before, so each of these is a new
    // file of the agent's.
    agent.record({"s", "t", 1, "Write"}, {file.filename(), {}, look(file)});
  }
  // Changed before the commit, so what gets committed is not what the agent has left. Committing
  // it settles the edit nevertheless.
  write("edited", "his");
  const std::vector<fs::path> shared = {root / "with his", root / "before his"};
  for (const fs::path& file : shared) {
    write(file.filename(), "1\n2\n3\n4\n");
    const FileState before = look(file);
    write(file.filename(), "agent\n2\n3\n4\n");
    agent.record({"s", "t", 1, "Edit"}, {file.filename(), before, look(file)});
  }
  write("with his", "agent\n2\n3\nhis\n");
  write("in part", "1\n2\n3\n4\n5\n6\n7\n");
  for (const auto& [chat, text] : {std::pair("one", "agent\n2\n3\n4\n5\n6\n7\n"),
                                   std::pair("two", "agent\n2\n3\nmore\n5\n6\n7\n"),
                                   std::pair("one", "agent\n2\n3\nmore\n5\n6\nlast\n")}) {
    const FileState before = look(root / "in part");
    write("in part", text);
    agent.record({chat, "t", 1, "Edit"}, {"in part", before, look(root / "in part")});
  }
  save_as_user("formatted", "Agent");  // by a hook of his commit
  in_shell(
      "git init -q; git add left formatted edited with* before*; "
      "printf 'agent\\n2\\n3\\n4\\n5\\n6\\n7\\n' > part; git add part; id=$(git hash-object -w "
      "part); "
      "git update-index --add --cacheinfo 100644,$id,'in part'; "
      "git -c user.name=A -c user.email=a@b commit -qm Some; git add open");
  write("before his", "agent\n2\n3\nhis\n");
  accept_committed(reviews, all, events);
  accept_committed(reviews, shared, events);
  accept_committed(reviews, {root / "in part"}, events);
  std::set<std::string> undecided;
  for (const auto& it : reviews.open(here).index().sessions.at("s").operations) {
    undecided.insert(fs::path(it.file_path).filename());
  }
  EXPECT_EQ(undecided, std::set<std::string>{"open"});
  // Only the first edit of it is in the commit.
  const auto sessions = reviews.open(here).index().sessions;
  EXPECT_EQ(sessions.at("one").operations.size(), 1u);
  EXPECT_EQ(sessions.at("two").operations.size(), 1u);
}

// He has changed a line beside the agent's, or has corrected that.
TEST_F(WritingTest, RefusesAllButHisOwnLines) {
  const std::string old = "1\n2\n3\n4\n5\n", agents = "1\nagent\n3\n4\n5\n";
  struct Case {
    std::string his, second;  // the file as he has left it, and after another edit
    std::string without_all, without_first, without_second;
  };
  for (const Case& it :
       std::vector<Case>{{"1\nagent\nhis\n4\n5\n", "1\nagent\nhis\n4\nmore\n", "1\n2\nhis\n4\n5\n",
                          "1\n2\nhis\n4\nmore\n", "1\nagent\nhis\n4\n5\n"},
                         {"1\nhis\n3\n4\n5\n", "1\nhis\n3\n4\nmore\n",
                          "1\nhis\n3\n4\n5\nand says so", "refused", "1\nhis\n3\n4\n5\n"}}) {
    // Builds the same history under a new chat id: the agent's edit, his change, and the second
    // edit. Each rejection changes the file and the record, so each needs a history of its own.
    const auto begin_anew = [&] {
      const std::string chat = new_undo_id();
      leave("f", old);
      for (const std::string& text : {agents, it.second}) {
        const auto watch = begin("Edit", chat);
        watch->name("f");
        write("f", text);
        watch->end();
        if (text == agents) leave("f", it.his);
      }
      return chat;
    };
    EXPECT_EQ(reject("f", begin_anew()), it.without_all);
    for (const auto& [at, outcome] : {std::pair(0, it.without_first), {1, it.without_second}}) {
      const std::string chat = begin_anew();
      OpenReview review = reviews.open(scope);
      try {
        const auto undone =
            reject_operation(review, chat, std::string(review.edits_of(chat)[at].operation_id));
        EXPECT_EQ(text("f"), outcome);
        // What he writes then stays when the edit comes back.
        write("f", outcome + "since\n");
        undo(review, chat, undone.undo_id, events);
        EXPECT_EQ(text("f"), it.second + "since\n");
        EXPECT_EQ(review.edits_of(chat).size(), 2u);
      } catch (const Failure&) {
        // If the rejection throws where a text was expected, this fails. If it goes through where
        // "refused" was expected, the comparison of texts above does.
        EXPECT_EQ(outcome, "refused");
      }
    }
  }
}

// What was released stays when he refuses what comes after it, whoever has committed it.
TEST_F(WritingTest, AcceptsWhatAnybodyCommits) {
  const std::string first = "1\nagent\n3\n4\n5\n", both = "1\nagent\n3\n4\nmore\n";
  // The flag says whether the agent's first edit is in the current branch at the end. A commit on
  // a branch that isn't merged, one that was reset away, or one that has only somebody else's
  // change doesn't count.
  for (const auto& [line, is_committed] : std::map<std::string, bool>{
           {"git commit -qam 2", true},
           {"git checkout -qb new; git commit -qam 2; git checkout -q main; git merge -q new",
            true},
           {"git checkout -qb new; git commit -qam 2; git checkout -q main; echo > g", false},
           {"echo > g; git add g; git commit -q --amend -m 2", false},
           {"git commit -qam 2; git reset -q HEAD~", false},
           {"git stash -q; sed -i s/5/theirs/ f; git commit -qam 2", false},
           {"git checkout -q -b new; git commit -q --allow-empty -m 2; git rebase -q --autostash "
            "main",
            false}}) {
    for (const bool is_by_agent : {true, false}) {
      const std::string chat = line + (is_by_agent ? " by the agent" : "");
      // Each round starts with a new repository. The fixed date puts its first commit long before
      // the edit, so that this commit can't pass for one that was made after it.
      in_shell(
          "rm -rf .git g; git init -qb main; git config user.name A; git config user.email a@b; "
          "seq 5 > f; git add f; GIT_COMMITTER_DATE='1700000000 +0000' git commit -qm 1");
      sleep_for(std::chrono::milliseconds(3 * kClockTick));
      const auto edit = [&](const std::string& text) {
        const auto watch = begin("Edit", chat);
        watch->name("f");
        write("f", text);
      };
      edit(first);
      {
        const auto command = is_by_agent ? begin("ExecCommand", chat) : nullptr;
        in_shell(line);
      }
      // A commit made by the agent's own command settles the edit as soon as the watch ends. One
      // made by the user is not noticed until reject_uncommitted() looks for it.
      EXPECT_EQ(reviews.open(scope).edits_of(chat).empty(), is_by_agent && is_committed) << chat;
      // Some of these commands take the edit off the disk, by a checkout or a stash. It's put back
      // so that the second edit starts from the same text in each case.
      if (text("f") != first) leave("f", first);
      edit(both);
      reject_uncommitted(chat);
      EXPECT_EQ(text("f"), is_committed ? first : in_shell("seq 5")) << chat;
    }
  }
}

// By "git add -p" he has taken what he likes.
TEST_F(WritingTest, RejectsOnlyTheHunksThatAreNotCommitted) {
  in_shell(
      "git init -q; git config user.name A; git config user.email a@b; seq 30 > f; git add f; "
      "GIT_COMMITTER_DATE='1700000000 +0000' git commit -qm 1");
  {
    const auto watch = begin("Edit");
    watch->name("f");
    in_shell("sed -i 's/^3$/taken/; s/^25$/refused/' f");
  }
  in_shell("printf 'y\\nn\\n' | git add -p; git commit -qm 2");
  reject_uncommitted("s");
  EXPECT_EQ(text("f"), in_shell("seq 30 | sed 's/^3$/taken/'"));
}

// Who hears "rejected" ships that branch, and believes that it's out.
TEST_F(WritingTest, LeavesEditsThatAnotherBranchHas) {
  in_shell(
      "git init -qb main; git config user.name A; git config user.email a@b; seq 5 | tee f > gone; "
      "git add .; git commit -qm 1; git branch release");
  {
    const auto watch = begin("Edit");
    for (const char* const name : {"f", "gone", "new"}) watch->name(name);
    in_shell("sed -i s/3/agent/ f gone; echo > new");
  }
  // On release the files are as they were before the edit, which lives on only in main's second
  // commit. "gone" is deleted there by hand.
  in_shell("git add .; git commit -qm 2; git checkout -q release; rm gone");
  EXPECT_EQ(reject("f") + reject("new"), "refusedrefused");
  EXPECT_EQ(reject("gone"), in_shell("seq 5"));  // it comes back, whoever has deleted it
  // Now no branch has the second commit any more, so nothing of the edit is left to be shipped and
  // the rejection goes through.
  in_shell("git checkout -q main; git reset -q --hard HEAD~; git checkout -q release");
  EXPECT_EQ(reject("f"), in_shell("seq 5"));
}

// His own text isn't lost where an agent has brought back what was committed before.
TEST_F(WritingTest, AcceptsNothingThatWasCommittedBeforeTheEdit) {
  in_shell(
      "git init -q; seq 5 > f; git add f; GIT_COMMITTER_DATE='1700000000 +0000' "
      "git -c user.name=A -c user.email=a@b commit -qm 1");
  leave("f", "his\n");
  {
    const auto watch = begin("Edit");
    watch->name("f");
    // The agent's edit restores the committed text over his. The new commit is later than the edit
    // but empty, so though HEAD holds the same text, it got there before the edit, and that must
    // not count as accepting it.
    in_shell(
        "git checkout -q f; git -c user.name=A -c user.email=a@b commit -q --allow-empty -m 2");
  }
  reject_uncommitted("s");
  EXPECT_EQ(text("f"), "his\n");
}

TEST_F(WritingTest, TakesNothingBackWhileAnotherWindowChecksOut) {
  git_bytes(root, {"init", "-q"}, {.changes = true});
  leave("f", "old");
  {
    const auto watch = begin("Edit");
    watch->name("f");
    write("f", "agent's");
  }
  auto checkout = lock_tree(root, FileLockMode::exclusive, "");
  // Needs a task of its own: here it would wait for the lock that this one holds. The 200 ms only
  // give it time to go wrong. On a slow machine they may hide a mistake, but they can't cause a
  // failure.
  auto rejecting = spawn([&] { return reject("f"); });
  sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(text("f"), "agent's");
  checkout.reset();
  EXPECT_EQ(rejecting.join(), "old");
}

TEST_F(WritingTest, UnstagesWhatIsTakenBackDuringAMerge) {
  const auto git = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-c", "user.name=A", "-c", "user.email=a@b"});
    return run_git(root, std::move(arguments), {.changes = true, .runs = ItsPrograms::all}).text;
  };
  git({"init", "-q", "-b", "main"});
  trust(root);
  // One file for each situation: "both" and "kept" are changed on both sides, "dropped" is deleted
  // here and changed there, "brought" is new from there, and "calm" isn't touched by the merge.
  for (const char* name : {"both", "calm", "kept", "dropped"}) write(name, "old\n");
  git({"add", "-A"});
  git({"commit", "-qm", "1"});
  git({"checkout", "-qb", "theirs"});
  for (const char* name : {"both", "brought", "kept", "dropped"}) write(name, "theirs\n");
  git({"add", "-A"});
  git({"commit", "-qm", "2"});
  git({"checkout", "-q", "main"});
  for (const char* name : {"both", "kept"}) write(name, "ours\n");
  fs::remove(root / "dropped");
  git({"commit", "-qam", "3"});
  git({"merge", "theirs"});
  // Taken before the agent does anything: the index with the several stages of each file in
  // conflict. The last check compares with this.
  const std::string conflict = git({"ls-files", "--stage"});
  const std::string marked = read_file(root / "both").value();
  sleep_for(std::chrono::milliseconds(3 * kClockTick));  // else nobody knows who came first
  for (const char* name : {"both", "brought", "calm", "new"}) {
    const auto watch = begin("Edit");
    watch->name(name);
    write(name, "agent's\n");
  }
  for (const char* name : {"kept", "dropped"}) {
    const auto watch = begin("Edit");
    watch->name(name);
    fs::remove(root / name);
    if (name == std::string("kept")) write(name, "ours\n");
  }
  // Staging replaces the stages of a conflict by a single entry, as if it were solved. Rejecting
  // has to bring back the text with its marks and the stages too.
  git({"add", "-A"});
  EXPECT_EQ(reject("calm") + reject("new") + reject("brought") + reject("both"),
            "old\nnonetheirs\n" + marked);
  // "kept" has the same texts on both sides as "both", so its marked text is the same as well. For
  // "dropped" git has left their version on disk.
  EXPECT_EQ(reject("kept") + reject("dropped"), marked + "theirs\n");
  EXPECT_EQ(git({"ls-files", "--stage"}), conflict);
}

// Without the edits nothing would be left of what the other branch has changed, and the next commit
// would take it back for everybody.
TEST_F(WritingTest, LeavesAConflictThatHasComeSinceTheEdit) {
  for (const bool is_by_agent : {true, false}) {
    in_shell(
        "rm -rf .git; git init -qb main; git config user.name A; git config user.email a@b; "
        "seq 5 > f; git add f; git commit -qm 1; git switch -qc side; sed -i s/3/theirs/ f; "
        "git commit -qam 2; git switch -q main");
    sleep_for(std::chrono::milliseconds(3 * kClockTick));
    const std::string chat = is_by_agent ? "agent" : "user";
    {
      const auto watch = begin("Edit", chat);
      watch->name("f");
      in_shell("sed -i s/3/ours/ f");
    }
    {
      const auto command = is_by_agent ? begin("ExecCommand", chat) : nullptr;
      in_shell("git commit -qam 3; ! git merge -q side");
    }
    const std::string marked = text("f");
    EXPECT_EQ(reject("f", chat), "refused");
    EXPECT_EQ(text("f"), marked);
    if (is_by_agent) continue;
    // With the merge given up the file is the agent's version again, without marks, and the edit
    // can be taken back as usual.
    in_shell("git merge --abort");
    EXPECT_EQ(reject("f", chat), in_shell("seq 5"));
  }
}

// Else all would be there again, and nobody would look at it any more.
TEST_F(WritingTest, TakesNothingBackThatIsParked) {
  in_shell(
      "git init -qb main; git config user.name A; git config user.email a@b; seq 5 > f; git add f; "
      "git commit -qm 1");
  {
    const auto watch = begin("Edit");
    for (const char* const name : {"f", "new"}) watch->name(name);
    in_shell("sed -i s/3/agent/ f; echo > new");
  }
  // The stash takes the edit along, under the name "moved", and with -u the untracked "new" too.
  // On disk f is as before the edit, which must not pass for a rejection that is already done.
  in_shell("git mv f moved; git stash -qu");
  EXPECT_EQ(reject("f") + reject("new"), "refusedrefused");
  // On a branch without the file it would lie in the way to the other one.
  in_shell("git checkout -q --orphan none; git rm -qf f; git commit -q --allow-empty -m none");
  EXPECT_EQ(reject("f"), "refused");
  // What he has parked himself is none of them.
  in_shell(
      "git checkout -q main; git stash pop -q; git rm -qf moved; git checkout -q f; "
      "sed -i s/5/his/ f; git stash -q");
  EXPECT_EQ(reject("f") + reject("new"), in_shell("seq 5") + "none");
}

TEST_F(WritingTest, TakesAnEditBackWhereTheFileIsNow) {
  const auto pause = [] { sleep_for(std::chrono::milliseconds(3 * kClockTick)); };
  // The twin has exactly the text that the agent leaves in cart/a. Whoever looks for the moved
  // file by its text alone may find this one, so it has to be unchanged in each outcome.
  const std::string old = "1\n2\n3\n4\n", agents = "agent\n2\n3\n4\n", twin = "twin/a=" + agents;
  for (const bool is_by_agent : {false, true}) {
    // The command that moves the file, and what the folder has to hold after the rejection. With
    // "echo mine" the agent's text is overwritten: if the user did it, nothing is taken back, and
    // if the agent did, the old text returns at the new place.
    for (const auto& [line, outcome] : std::map<std::string, std::string>{
             {"mv cart basket", "basket/a=" + old + twin},
             {"mv cart/a b", "b=" + old + twin},
             // What a command writes there goes as well.
             {"mv cart basket; echo 5 >> basket/a",
              "basket/a=" + old + (is_by_agent ? "" : "5\n") + twin},
             {"mv cart basket; echo mine > basket/a",
              "basket/a=" + (is_by_agent ? old : "mine\n") + twin},
             // For its disk that is another file.
             {"mkdir new; cp cart/a new/a; rm cart/a", "cart/a=" + old + "new/a=" + agents + twin},
             {"rm cart/a", "cart/a=" + old + twin}}) {
      const std::string chat = line + (is_by_agent ? " by the agent" : "");
      in_shell(
          "rm -rf *; mkdir cart twin; printf 'agent\\n2\\n3\\n4\\n' > twin/a; printf "
          "'1\\n2\\n3\\n4\\n' > "
          "cart/a");
      pause();
      {
        const auto watch = begin("Edit", chat);
        watch->name("cart/a");
        write("cart/a", agents);
      }
      pause();
      {
        const auto command = is_by_agent ? begin("ExecCommand", chat) : nullptr;
        in_shell(line);
      }
      pause();  // nobody decides at once
      const std::string all = "for f in $(find * -type f | sort); do printf $f=; cat $f; done";
      const std::string before = in_shell(all);
      OpenReview review = reviews.open(scope);
      const Rejected rejected = reject_session(review, chat, false);
      EXPECT_EQ(in_shell(all), outcome) << chat << ": " << joined(rejected.left, "\n");
      // A rejection that changes nothing has to say what it left, and one that did its work must
      // leave nothing over.
      EXPECT_EQ(rejected.left.empty(), before != outcome) << chat;
      if (rejected.left.empty()) {
        // There and back once more: the undo has to restore the moved file at its new place, and
        // the edits have to be on record again so that a second rejection gives the same result.
        undo(review, chat, rejected.undo_id, events);
        EXPECT_EQ(in_shell(all), before) << line;
        reject_session(review, chat, false);
        EXPECT_EQ(in_shell(all), outcome) << line;
      }
    }
  }
}

// For its disk that is another file, but git was told of the move.
TEST_F(WritingTest, TakesAnEditBackWhereTheFileWasSavedSince) {
  in_shell("git init -q; seq 3 > a; git add a; git -c user.name=A -c user.email=a@b commit -qm 1");
  {
    const auto watch = begin("Edit");
    watch->name("a");
    write("a", "1\n2\n3\nagent\n");
  }
  // The index learns of the move to d/b. Then a new file with his line on top replaces the one
  // that was moved, so neither the file's identity nor its whole text leads there.
  in_shell("mkdir d; git mv a d/b; { echo his; cat d/b; } > new; mv new d/b");
  OpenReview review = reviews.open(scope);
  reject_session(review, "s", false);
  EXPECT_EQ(text("a") + text("d/b"), "nonehis\n1\n2\n3\n");
}

TEST_F(WritingTest, KeepsWhatIsOnRecordBehindALink) {
  const fs::path link = files / "link";
  fs::create_directory_symlink(root, link);
  const ReviewScope linked = reviews.scope_of({.workspace_id = "l", .workspace_path = link});
  ChangeRecorder({.store = reviews, .scope = linked, .root = link, .events = events})
      .record({"s", "t", 1, "Write"}, {"f", {}, {.exists = true, .content = "1"}});
  OpenReview review = reviews.open(linked);
  const fs::path kept = files / "kept", other = files / "other";
  for (const fs::path& it : {kept, other}) fs::create_directory(it);
  note_decided(review, review.edits_of("s"), {}, kept);
  review.edit("s").operations.clear();
  // The edit was recorded under the link, and it's asked for here by the real path. Finding
  // exactly one shows that both lead to the same entry.
  const std::set<fs::path> back = {fs::canonical(root) / "f"};
  EXPECT_EQ(exchange_decided(review, "s", back, kept, other).size(), 1u);
}

// Each line is a command of the agent, but for "EDIT", which is an edit of the file that is there.
TEST_F(WritingTest, FollowsAFileFromPlaceToPlace) {
  // The name is where the nine original lines have to be in the end, as the only file. If the file
  // was removed on its way, it comes back as "a", where the first edit found it.
  for (const auto& [steps, outcome] : std::map<std::vector<std::string>, std::string>{
           {{"EDIT", "mv a b", "EDIT", "mv b c"}, "c"},
           {{"EDIT", "mv a b", "EDIT", "mv b c", "EDIT"}, "c"},
           {{"EDIT", "mv a b", "mv b c", "sed -i s/3/agent/ c"}, "c"},
           {{"EDIT", "mv a b", "EDIT", "mv b a", "sed -i s/3/agent/ a"}, "a"},
           {{"EDIT", "mv a b; echo agent >> b", "mv b c", "USER mv c d"}, "d"},
           {{"EDIT", "mv a b", "USER sed -i s/5/5/ b", "mv b c", "EDIT"}, "c"},
           {{"EDIT", "mv a b", "mv b c", "rm c"}, "a"},
           {{"EDIT", "mv a b", "seq 9 > a", "rm b"}, "a"},
           {{"EDIT", "mv a b", "seq 9 > a"}, "a"},
           {{"EDIT", "mv a b", "mv b a", "USER rm a"}, "a"}}) {
    for (const bool has_checkpoints : {true, false}) {
      is_kept = has_checkpoints;
      const std::string chat =
          testing::PrintToString(steps) + (is_kept ? "" : " without checkpoints");
      in_shell("rm -rf *; seq 9 > a");
      for (const std::string& step : steps) {
        sleep_for(std::chrono::milliseconds(3 * kClockTick));
        if (step == "EDIT") {
          // Takes the first file that the folder has, so an EDIT step needs a folder with just one
          // file in it.
          const std::string file = fs::directory_iterator(root)->path().filename();
          const auto watch = begin("Edit", chat);
          watch->name(file);
          // Appends a line in place and then moves a rewritten copy over the file. The file is
          // another one for the disk after each edit, so its identity alone can't link the steps.
          in_shell("echo agent >> " + file + "; sed s/1/agent/ " + file + " > new; mv new " + file);
        } else if (step.starts_with("USER ")) {
          in_shell(step.substr(5));
        } else {
          const auto command = begin("ExecCommand", chat);
          in_shell(step);
        }
      }
      sleep_for(std::chrono::milliseconds(3 * kClockTick));  // nobody decides at once
      // If the folder is empty, tail gets no names and would read from its input, so that is
      // /dev/null.
      const std::string all = "tail -n +1 $(ls) < /dev/null", before = in_shell(all);
      OpenReview review = reviews.open(scope);
      const Rejected rejected = reject_session(review, chat, false);
      EXPECT_EQ(in_shell("ls; cat *"), outcome + "\n" + in_shell("seq 9")) << chat;
      EXPECT_EQ(rejected.left, std::vector<std::string>()) << chat;
      undo(review, chat, rejected.undo_id, events);
      EXPECT_EQ(in_shell(all), before) << chat;
      // All of one file goes back, whichever place of it the user names.
      if (rejected.files.size() > 1) continue;
      // The last place of the file is named, and the edits made under its earlier names have to go
      // back with it.
      reject_file(review, chat, std::string(review.edits_of(chat).back().file_path));
      EXPECT_EQ(in_shell("ls; cat *"), outcome + "\n" + in_shell("seq 9")) << chat;
    }
  }
}

TEST_F(WritingTest, AcceptsAFileFromPlaceToPlace) {
  in_shell("git init -q; seq 9 > a; git add a; git -c user.name=A -c user.email=a@b commit -qm 1");
  const auto edit = [&](const std::string& name, const std::string& command) {
    sleep_for(std::chrono::milliseconds(3 * kClockTick));
    const auto watch = begin(name.empty() ? "ExecCommand" : "Edit");
    if (!name.empty()) watch->name(name);
    in_shell(command);
  };
  const auto open_edits = [&] { return reviews.open(scope).edits_of("s").size(); };
  edit("a", "sed -i s/1/agent/ a");
  edit("", "mv a b");
  const std::size_t all = open_edits();
  // The commit lacks the new place, and so what the agent has written.
  in_shell("git -c user.name=A -c user.email=a@b commit -qam 2");
  accept_committed(reviews, {root / "a"}, events);
  EXPECT_EQ(open_edits(), all);
  edit("b", "sed -i s/9/agent/ b");
  OpenReview review = reviews.open(scope);
  // Only the last edit is named, but what came before it in the same file, at its old place too,
  // is accepted along with it.
  accept_operation(review, "s", std::string(review.edits_of("s").back().operation_id));
  EXPECT_EQ(review.edits_of("s").size(), 0u);
}

// Another chat writes a file that is much like one that a command removes.
TEST_F(WritingTest, TakesNoNewFileOfAnotherChatForAMovedOne) {
  // Three of its four lines are those that the agent leaves in x/f, so it looks much like the
  // removed file under a new name.
  const std::string theirs = "agent\n2\n3\nanother's\n";
  in_shell("mkdir x y; seq 4 > x/f");
  // Only there so that the other chat has a recorder, which at("another") needs below.
  begin("Read", "another").reset();
  sleep_for(std::chrono::milliseconds(3 * kClockTick));
  {
    const auto watch = begin("Edit");
    watch->name("x/f");
    write("x/f", "agent\n2\n3\n4\n");
  }
  {
    const auto command = begin("ExecCommand");
    write("y/f", theirs);
    recorders.at("another").record({"another", "t", 1, "Write"}, {"y/f", {}, look(root / "y/f")});
    fs::remove(root / "x/f");
  }
  OpenReview review = reviews.open(scope);
  reject_session(review, "s", false);
  EXPECT_EQ(text("x/f") + text("y/f"), "1\n2\n3\n4\n" + theirs);
}

TEST_F(WritingTest, LeavesAFileThatHeHasBroughtBack) {
  leave("f", "1\n");
  {
    const auto watch = begin("Delete");
    watch->name("f");
    fs::remove(root / "f");
  }
  write("f", "0\n1\n2\n");
  EXPECT_EQ(reject("f"), "0\n1\n2\n");
}

// An editor has written it anew, so nobody knows it under its new name.
TEST_F(WritingTest, SaysThatANewFileIsGone) {
  const auto watch = begin("Write");
  watch->name("new");
  write("new", "1");
  watch->end();
  // The copy is another file for the disk, and the move isn't seen by any watch. There is nothing
  // left to remove under the old name, and "newer" stays, so the user has to be told.
  in_shell("cat new > newer; rm new");
  EXPECT_EQ(reject("new"), "noneand says so");
}

// An agent makes the same edit in several folders, and removes one of them.
TEST_F(WritingTest, TakesNoOtherFileForOneThatIsGone) {
  in_shell("mkdir a b c; for f in a b c; do echo 1 > $f/x; done");
  sleep_for(std::chrono::milliseconds(3 * kClockTick));
  for (const char* name : {"a/x", "b/x", "c/x"}) {
    const auto watch = begin("Edit");
    watch->name(name);
    // Moves a new file into place each time, so the three end with the same text and with no
    // identity from before. The missing b/x must not be looked for in a/x or c/x.
    in_shell(std::string("echo 2 > new; mv new ") + name);
  }
  fs::remove(root / "b/x");
  OpenReview review = reviews.open(scope);
  EXPECT_TRUE(reject_session(review, "s", false).left.empty());
  EXPECT_EQ(in_shell("cat a/x b/x c/x"), "1\n1\n1\n");
}

// What a colleague has pushed isn't the agent's because he has pulled it.
TEST_F(WritingTest, KeepsWhatAPullHasBrought) {
  const auto git = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-c", "user.name=A", "-c", "user.email=a@b"});
    return run_git(root, std::move(arguments), {.changes = true, .runs = ItsPrograms::all}).text;
  };
  git({"init", "-q", "-b", "main"});
  trust(root);
  for (const char* name : {"f", "g"}) write(name, "1\n2\n3\n4\n5\n6\n");
  git({"add", "-A"});
  git({"commit", "-qm", "1"});
  git({"checkout", "-qb", "theirs"});
  git({"mv", "g", "renamed"});
  for (const char* name : {"f", "renamed"}) write(name, "1\ntheirs\n3\n4\n5\n6\n");
  git({"commit", "-qam", "2"});
  git({"checkout", "-q", "main"});
  // Without the reflog nothing in this repository tells that the commit on the other branch was
  // made here.
  git({"reflog", "expire", "--expire=now", "--all"});  // it was made elsewhere
  sleep_for(std::chrono::milliseconds(3 * kClockTick));
  for (const char* name : {"f", "g"}) {
    const auto watch = begin("Edit");
    watch->name(name);
    write(name, "1\n2\n3\n4\n5\nagent\n");
  }
  {
    const auto command = begin("ExecCommand");
    // The pull comes from a branch of the same repository. Autostash puts the agent's uncommitted
    // lines aside and back again, and those of g land in "renamed".
    git({"pull", "-q", "--rebase", "--autostash", ".", "theirs"});
  }
  // Makes sure that git has really merged both changes. If not, the expectations below would say
  // nothing, so the test stops here.
  ASSERT_EQ(text("f") + text("renamed"), "1\ntheirs\n3\n4\n5\nagent\n1\ntheirs\n3\n4\n5\nagent\n");
  OpenReview review = reviews.open(scope);
  EXPECT_TRUE(reject_session(review, "s", false).left.empty());
  EXPECT_EQ(text("f") + text("renamed"), "1\ntheirs\n3\n4\n5\n6\n1\ntheirs\n3\n4\n5\n6\n");
}

// Where a link has taken the place of a file or of its folder there is another file.
TEST_F(WritingTest, FollowsNoLinkThatHasComeSince) {
  fs::create_directories(files / "outside");
  std::ofstream(files / "outside/f") << "user's";
  fs::create_directories(root / "folder");
  for (const char* name : {"f", "folder/f"}) {
    leave(name, "old");
    const auto watch = begin("Edit");
    watch->name(name);
    // The agent writes the very text that the file outside has. A check of the text through the
    // link would find what it expects, so only looking at the link itself can tell the difference.
    write(name, "user's");
  }
  {
    const auto command = begin("ExecCommand");
    fs::remove(root / "f");
    fs::create_symlink(files / "outside/f", root / "f");
    fs::remove_all(root / "folder");
    fs::create_directory_symlink(files / "outside", root / "folder");
  }
  // The folder on the way is a link now, so writing there would land outside the project. For f
  // the link is the last part of the path, and it can be replaced by a plain file.
  EXPECT_EQ(reject("folder/f"), "refused");
  EXPECT_EQ(reject("f"), "old");
  // text() reads through links, so the check of the contents alone wouldn't show whether the link
  // is still there.
  EXPECT_FALSE(fs::is_symlink(root / "f"));
  EXPECT_EQ(read_file(files / "outside/f"), "user's");
}

}  // namespace
}  // namespace brask
