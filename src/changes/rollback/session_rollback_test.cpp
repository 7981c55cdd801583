/*
 * Plays whole turns against a real git repository in a temporary folder and checks what going back
 * makes of the files, the index, the stash, the branches and the records. A turn is made by hand:
 * a checkpoint before it, edits that are recorded or a command that is watched, a checkpoint after
 * it, and the stored turn. Then a rollback or a rewind is asked for, or edits are rejected in a
 * review, and the folder is compared with what the user should find. The fixture is also the
 * engine's SessionHold, so that a test decides which jobs run and what they still write as they
 * end. Many pauses are needed because the code under test tells writers apart by the times of
 * files and of git's log.
 */
#include "changes/rollback/session_rollback.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "agent/history/session_tree.h"
#include "base/async/wait.h"
#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/process/child.h"
#include "base/process/run.h"
#include "base/text/lines.h"
#include "base/time/wall_clock.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/review/change_recorder.h"
#include "changes/review/committed_edits.h"
#include "changes/review/review_decisions.h"
#include "changes/rewind/left_in_git.h"
#include "changes/rewind/session_rewind.h"
#include "changes/undo/file_state.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// Members are built in the order in which they are declared and each store refers to earlier ones,
// so the engine comes last and the repository first. They go in the reverse order, which leaves
// the repository in place until the engine is gone.
class RollbackTest : public testing::Test, public SessionHold {
 protected:
  // With `part` the workspace is a folder inside the repository, without it the whole. The first
  // commit holds part/file with "0", which is why "0" is the state to return to in many tests.
  explicit RollbackTest(const char* part = nullptr) : place(part ? work / part : work.path()) {
    work.write("part/file", "0");
    work.commit();
    id = sessions.create_session(scope(), {.session_name = "S"}, events).session_id;
  }

  SessionScope scope() const { return {.workspace_id = "w", .workspace_path = place}; }
  // `counted` is the number that the engine gives the turn, if it isn't the stored one.
  void capture(std::uint32_t index, TurnCheckpointBoundary boundary,
               std::optional<std::uint32_t> counted = {}) {
    // The ID follows the stored index while the number may differ. capture(2, before_turn, 1)
    // makes a checkpoint of "t2" that is counted as turn 1.
    checkpoints.create({.session_id = id,
                        .turn_id = "t" + std::to_string(index),
                        .turn_index = counted.value_or(index),
                        .boundary = boundary,
                        .workspace_id = "w"},
                       place);
  }
  OpenReview open_review() { return reviews.open(reviews.scope_of(scope())); }
  using BesideTool = ChangeRecording::BesideTool;
  // By default the callback answers true without keeping anything, so there is no checkpoint right
  // before or after a command. Tests that need one pass keep_in_turn.
  ChangeRecorder recorder(BesideTool beside_tool = [](const auto&, bool) { return true; }) {
    return ChangeRecorder({.store = reviews,
                           .scope = reviews.scope_of(scope()),
                           .root = place,
                           .events = events,
                           .beside_tool = std::move(beside_tool)});
  }
  void record(std::uint32_t index, const FileMutation& mutation) {
    // Records count turns from one and checkpoints from zero, so turn "t0" is recorded with the
    // number 1.
    recorder().record({id, "t" + std::to_string(index), index + 1, "Write"}, mutation);
  }
  // Only a saved turn can be found in the stored chat. The checkpoints and records of a turn exist
  // without it, and some tests rely on that.
  void save(std::uint32_t index, std::vector<ModelRoundData> rounds = {}) {
    turns.save({.turn_id = "t" + std::to_string(index),
                .turn_index = index,
                .session_id = id,
                .model_rounds = std::move(rounds)},
               scope(), events);
  }
  Json roll_back(const std::string& turn) {
    // The qualified name is needed, because this method hides the free function of the same name.
    return brask::roll_back({.session_id = id, .target_turn_id = turn}, scope(), sessions, engine,
                            events);
  }
  // Unlike roll_back it doesn't set is_strict. Tests that want the files to go back too have to
  // say so by the scope.
  Json rewind(const std::string& turn, RewindWorkspaceScope scope = {}) {
    return engine.rewind({.session_id = id, .target_turn_id = turn, .workspace_scope = scope},
                         events);
  }

  // Nothing ever holds the session in these tests, so a hold is granted at once. WaitingTurn
  // overrides this.
  std::unique_ptr<Held> try_hold(const std::string&) override { return std::make_unique<Held>(); }
  // A job counts as running exactly when a test has set last_words.
  bool runs_on(const std::string&, const Turns&) override { return !!last_words; }
  // The last words are run before the list is returned, so a span that they add to `jobs` is among
  // those that the engine gets.
  std::vector<Span> end_turns(const std::string&, const Turns&) override {
    if (last_words) last_words();
    return jobs;
  }
  // A checkpoint is made before and after a command.
  const BesideTool keep_in_turn = [this](const TurnOfTool& tool, bool) {
    // The moment has the IDs alone and no turn number, and the flag is ignored, so every call of
    // the callback makes a checkpoint.
    checkpoints.capture_in_turn(
        {.session_id = tool.session_id, .turn_id = tool.turn_id, .workspace_id = "w"}, place);
    return true;
  };
  // What end_turns reports. A span begins with its first and last millisecond; some tests add a
  // folder and a flag.
  std::vector<Span> jobs;
  std::function<void()> last_words = {};  // of a job that runs

  const TestRepository work;
  const fs::path place;  // the workspace
  // The application's own data lies outside the workspace, so it never shows up in git's status or
  // among the files of a turn.
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const EventBus events{64};
  WorkspaceStore workspaces{roots};
  SessionStore sessions{workspaces};
  SessionTurns turns{sessions};
  CheckpointStore checkpoints{roots};
  ReviewStore reviews{sessions, nullptr, &checkpoints};
  const RollbackJournals journals{roots};
  SessionRewind engine{checkpoints, reviews, workspaces, sessions, turns, *this, journals};
  std::string id;
};

// The application may have stored no turn for a compaction, but it shows one.
TEST_F(RollbackTest, KnowsWhereAChatWasCompacted) {
  // The tree is what the engine keeps of the chat, and save() writes what the application keeps.
  // Index 2 is put into the tree alone.
  SessionTree tree = SessionTree::open(sessions.engine_sessions().of(id).history(), {});
  const auto say = [&](std::uint32_t index) {
    save(index);
    tree.append(WireItem{.wire = {{"role", "user"}}}, "t" + std::to_string(index));
  };
  say(0);
  say(1);
  tree.append(CompactionCut{.receipt = CompactionReceipt{.trigger = "manual", .turn_index = 2}},
              "compaction");
  say(3);
  const auto window = turns.load_window(id, scope(), LastTurns());
  // The request carries the revision of the catalogue as the application has loaded it, with the
  // compaction in view. The rollback has to accept this revision as the current one.
  const Json done = brask::roll_back(
      {.session_id = id,
       .target_turn_id = "t3",
       .expected_catalog_revision = std::string(*window->catalog["revision"].text())},
      scope(), sessions, engine, events);
  EXPECT_EQ(done["retiredTurnIds"], JsonArray{"t3"});
  // Turn t3 is gone by now. What is left from t1 on is t1 itself and the compaction after it,
  // though the latter was never saved as a turn.
  EXPECT_EQ(rewind("t1")["retiredTurnIds"], (JsonArray{"t1", "compaction"}));
  EXPECT_EQ(roll_back("t0")["retiredTurnIds"], JsonArray{"t0"});
}

// The engine doesn't count what the application has stored without it, such as a local command.
TEST_F(RollbackTest, GoesByTheIdsOfTurnsAndNotByTheirNumbers) {
  // `index` is the place in the stored chat and `counted` the engine's own number. The record gets
  // counted + 1, as it would from the engine.
  const auto edit = [&](std::uint32_t index, std::uint32_t counted, const std::string& text) {
    capture(index, TurnCheckpointBoundary::before_turn, counted);
    const FileState before{true, false, read_file(work / "part/file")};
    work.write("part/file", text);
    recorder().record({id, "t" + std::to_string(index), counted + 1, "Write"},
                      {"part/file", before, {true, {}, text}});
    capture(index, TurnCheckpointBoundary::after_turn, counted);
    save(index);
  };
  // Counts what is kept of the session: its checkpoints, and its operations on record.
  const auto left = [&] {
    const OpenReview review = open_review();
    return std::pair(checkpoints.list(id).size(), review.index().sessions.at(id).operations.size());
  };
  edit(0, 0, "1");
  // A stored turn without checkpoint or record. From here on the stored index is ahead of the
  // engine's number, so t2 is counted as turn 1.
  save(1);
  edit(2, 1, "2");
  EXPECT_EQ(roll_back("t2")["status"], "completed");
  EXPECT_EQ(read_file(work / "part/file"), "1");
  // Two checkpoints and one operation are those of t0. Going by number instead of ID would take
  // too many or too few.
  EXPECT_THAT(left(), testing::Pair(2, 1));

  // Now the number is ahead of the index, 5 against 3, and the same has to remain.
  edit(3, 5, "2");
  engine.rewind({.session_id = id,
                 .target_turn_id = "t3",
                 .workspace_scope = RewindWorkspaceScope::conversation_and_workspace},
                events);
  EXPECT_EQ(read_file(work / "part/file"), "1");
  EXPECT_THAT(left(), testing::Pair(2, 1));
}

TEST_F(RollbackTest, GoesBackToATurnThatWasCutOffAsItBegan) {
  // Turn t0 was stored, but it has no checkpoint of its own. The first one at hand is that before
  // t1, and it still has "0".
  save(0);
  capture(1, TurnCheckpointBoundary::before_turn);
  {
    const auto command = recorder().watch({id, "t1", 2, "ExecCommand"});
    work.write("part/file", "1");
  }
  capture(1, TurnCheckpointBoundary::after_turn);
  // The stored round names the tool, so the chat itself says that a command was run in this turn.
  save(1, {{.tool_items = {{.tool_name = "ExecCommand"}}}});
  // The command's write is on no record as an edit, so "0" can't come from taking edits back.
  rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(work / "part/file"), "0");
}

// Its files alone would be half of it, or the marks of its conflicts.
TEST_F(RollbackTest, GoesBackOnceTheMergeHasEndedThatACommandHasBegun) {
  const auto commit = [&](const char* text) {
    work.write("part/file", text);
    work.commit();
  };
  // Both branches change the same line of part/file, so the merge below has to end in a conflict.
  work.git({"switch", "-qc", "theirs"});
  commit("theirs");
  work.git({"switch", "-q", "main"});
  commit("ours");
  // The commit of "ours" has to lie in an earlier second than the checkpoint. Otherwise it could
  // pass for something that the turn has done.
  sleep_for(std::chrono::milliseconds(1100));  // git notes seconds
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const auto command = recorder(keep_in_turn).watch({id, "t0", 1, "ExecCommand"});
    work.write("new", "1");
    // Git fails because of the conflict and leaves the merge open, with its marks in part/file.
    EXPECT_ANY_THROW(work.git({"merge", "theirs"}));
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const auto go_back = [&] {
    return rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  };
  // Going back is refused as long as the merge is open, and the turns have to stay, since the same
  // call is made again below.
  EXPECT_THROW(go_back(), Failure);

  capture(1, TurnCheckpointBoundary::before_turn);
  const FileState conflict = look(work / "part/file");
  work.write("part/file", "both");
  // The conflict is settled by an edit on record, and a command then commits it.
  record(1, {"part/file", conflict, look(work / "part/file")});
  {
    const auto command = recorder(keep_in_turn).watch({id, "t1", 2, "ExecCommand"});
    work.git({"commit", "-qam", "Merge"});
  }
  capture(1, TurnCheckpointBoundary::after_turn);
  save(1);
  const Json done = go_back();
  // The merge is committed now. Only the file that the command made beside it goes, and part/file
  // keeps what was merged.
  EXPECT_EQ(done["restoredFiles"], JsonArray{"new"}) << write_json(done);
  EXPECT_EQ(read_file(work / "part/file"), "both");
}

// Of what git is to ignore a checkpoint has only what is little.
TEST_F(RollbackTest, NamesAnIgnoredFileThatACommandRemovesAndAnEditMakesAnew) {
  work.write(".gitignore", "notes");
  // This makes 11 MiB (11 << 20 is 11534336 bytes), more than a checkpoint takes of an ignored
  // file.
  work.write("notes", std::string(11 << 20, 'x'));
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    fs::remove(work / "notes");
  }
  work.write("notes", "agent's");
  // The record says that there was no file before the edit, which is true only because the command
  // had removed it. Taking the edit back alone would seem complete while the user's notes are
  // lost.
  record(0, {"notes", {}, {true, {}, "agent's"}});
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Neither the checkpoint nor the record has the old text, so the answer has to name the file.
  EXPECT_EQ(done["unrestoredFiles"], JsonArray{"notes"});
}

// But the records do, also when the user has accepted the edit.
TEST_F(RollbackTest, BringsAnIgnoredFileBackWhoseEditIsAccepted) {
  work.write(".gitignore", "notes");
  work.write("notes", "user's");
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("notes", "agent's");
  // The text that was there before is in this record, so the file can come back without a
  // checkpoint that has it.
  record(0, {"notes", {true, {}, "user's"}, {true, {}, "agent's"}});
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  {
    // The block ends the review before the rewind begins.
    OpenReview review = open_review();
    accept_session(review, id);
  }
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(work / "notes"), "user's") << write_json(done);
}

// One was stopped before, and the other ends now.
TEST_F(RollbackTest, NamesWhatJobsHaveWritten) {
  const auto now = [] { return static_cast<std::uint64_t>(unix_milliseconds()); };
  // Called from end_turns, when the rewind is already under way. It writes one more file and adds
  // the span in which it did, which makes "log" part of what has to be named.
  last_words = [&] {
    const std::uint64_t begin = change_time_from_now();
    work.write("log", "Bye");
    jobs.push_back({begin, now()});
  };
  // Git ignores data, so no status of git would show that data/orders has changed.
  work.write(".gitignore", "data");
  work.write("data/orders", "all");
  // Keeps the files above clearly older than the turn and its jobs.
  sleep_for(std::chrono::milliseconds(5 * kClockTick));
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("part/file", "1");
  record(0, {"part/file", {true, false, "0"}, {true, false, "1"}});
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  // The end is filled in after the two writes, so the span covers "built" and "data/orders".
  jobs = {{change_time_from_now(), 0}};
  work.write("built", "1");
  work.write("data/orders", "none");
  jobs[0].end_ms = now();
  sleep_for(std::chrono::milliseconds(5 * kClockTick));
  // Written after the first span has ended and before the second begins, yet it's expected among
  // the names below.
  work.write("users", "1");
  const Json done = roll_back("t0");
  // Only this one has an edit on record, and only this one is put back. What the jobs have written
  // is named and left.
  EXPECT_EQ(done["restoredFiles"], JsonArray{"part/file"});
  EXPECT_EQ(done["unrestoredFiles"], (JsonArray{"built", "data/orders", "log", "users"}));
}

// He may need the server, and nothing has gone back.
TEST_F(RollbackTest, EndsNoJobWhereItRefuses) {
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("part/file", "1");
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  bool has_ended = false;
  // Setting it makes runs_on answer true, so the engine has a job that it could end.
  last_words = [&] { has_ended = true; };
  // A plain file of this name beside the index makes the rewind fail. The failure has to come
  // before end_turns is called, or last_words would have run.
  std::ofstream(checkpoints.index_path(id).parent_path() / "rewind-safety") << "in the way";
  EXPECT_ANY_THROW(rewind("t0", RewindWorkspaceScope::conversation_and_workspace));
  EXPECT_FALSE(has_ended);
}

// It's a command like any other. Another chat's job writes its results one by one, and goes on.
TEST_F(RollbackTest, TakesBackWhatAJobHasDoneThatHasEndedAndNothingOfOthers) {
  const auto pause = [] { sleep_for(std::chrono::milliseconds(5 * kClockTick)); };
  const auto now = [] { return static_cast<std::uint64_t>(unix_milliseconds()); };
  work.write(".gitignore", "data");
  work.write("data/orders", "all");
  pause();
  // The other chat's job begins before the turn and has already written results/1.
  const std::uint64_t first = now();
  work.write("results/1", "1");
  pause();
  capture(0, TurnCheckpointBoundary::before_turn);
  const std::uint64_t begin = change_time_from_now();
  // One new file, one that git ignores and one in the folder where the other job writes, all
  // within the span of the turn's own job.
  for (const char* file : {"built", "data/orders", "results/2"}) work.write(file, "2");
  const std::uint64_t end = now();
  pause();
  capture(0, TurnCheckpointBoundary::after_turn);
  work.write("results/3", "3");
  save(0);
  // The first span is the turn's own job, and the second is another's, which has worked in the
  // same workspace from `first` until now.
  jobs = {{begin, end, "", true}, {first, now(), place}};
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(done["restoredFiles"], (JsonArray{"data/orders", "built"}));
  // Both spans cover results/2, and its neighbours 1 and 3 were written outside the turn. It can't
  // be told whose it is, so it's named and stays.
  EXPECT_EQ(done["unrestoredFiles"], JsonArray{"results/2"});
  EXPECT_TRUE(fs::exists(work / "results/3"));
}

// The user saves his notes in another editor while a command runs, and stops that at once. A
// program of it keeps a log open.
TEST_F(RollbackTest, NamesWhatTheUserMayHaveWrittenBesideACommand) {
  capture(0, TurnCheckpointBoundary::before_turn);
  // The shell opens the log for appending as descriptor 3, writes a line and then sleeps, so it
  // still has the file open when the rewind comes.
  Command command{.program = "sh", .arguments = {"-c", "exec 3>>log; echo 1 >&3; sleep 100"}};
  command.directory = work.path();
  // Declared outside the block below, so the program outlives the watched command.
  std::optional<Child> program;
  {
    const auto tool = recorder().watch({id, "t0", 1, "ExecCommand"});
    program.emplace(command);
    while (read_file(work / "log").value_or("").empty()) sleep_for(std::chrono::milliseconds(5));
    work.write("built", "1");
    // Sets the two files apart in time: "built" comes well before the command is stopped and
    // "notes" right at its end.
    sleep_for(std::chrono::milliseconds(600));
    work.write("notes", "1");
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Both files are taken away, because they were made while the command ran. Only for the notes
  // does the answer add that they may be the user's.
  EXPECT_EQ(done["removedFiles"], (JsonArray{"built", "notes"}));
  EXPECT_THAT(write_json(done["perhapsYours"]), testing::HasSubstr("notes"));
  EXPECT_EQ(done["unrestoredFiles"], JsonArray{"log"});
  // The log keeps its line, since a program still has it open.
  EXPECT_EQ(read_file(work / "log"), "1\n");
}

// No checkpoint was made in between, and the next one comes at once: a job begins right then.
TEST_F(RollbackTest, NamesWhatTheUserHasSavedRightBeforeACommandCommitsIt) {
  for (const char* name : {"edited", "notes"}) work.write(name, "1");
  work.commit();
  capture(0, TurnCheckpointBoundary::before_turn);
  const FileState before = look(work / "edited");
  work.write("edited", "2");
  // This change is on record. The one to notes below isn't, which is the only difference between
  // the two files.
  record(0, {"edited", before, look(work / "edited")});
  work.write("notes", "his");
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  {
    const auto tool =
        recorder([](const auto&, bool) { return false; }).watch({id, "t0", 1, "ExecCommand"});
    work.git({"commit", "-qam", "2"});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  // The span begins and ends at the very millisecond of the checkpoint after the turn, so the two
  // can't be told apart by time.
  const std::uint64_t next = checkpoints.list(id).back().captured_at_ms;
  jobs = {{next, next, "", true}};
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(done["restoredFiles"], (JsonArray{"edited", "notes"}));
  // The command's commit has taken in both files. For "edited" a record names the writer, for
  // "notes" nothing does.
  EXPECT_EQ(done["perhapsYours"], JsonArray{"notes"});
}

// He has committed something there, and not pushed it. A plain update takes it out of the folder.
TEST_F(RollbackTest, TellsHowToFindTheCommitThatASubmoduleStoodOn) {
  const TestRepository other;
  other.write("a", "1");
  other.commit();
  work.add_submodule(other, "lib");
  work.commit();
  work.write("lib/a", "2");
  // The commit is made inside lib, and the outer repository still points to the commit before it.
  work.git({"-C", "lib", "-c", "user.name=a", "-c", "user.email=a@b", "commit", "-qam", "His"});
  const std::string his = work.git({"-C", "lib", "rev-parse", "HEAD"});
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const auto tool = recorder().watch({id, "t0", 1, "ExecCommand"});
    // Checks out the commit that the outer repository names, so "His" is on no branch of lib that
    // the folder shows. It can still be reached through the reflog.
    work.git({"submodule", "update"});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_THAT(write_json(done["unrestoredReasons"]["lib"]),
              testing::HasSubstr("git -C 'lib' reflog"));
  // The advice is only of use if the reflog really has that commit, so its full hash is looked
  // for.
  EXPECT_THAT(work.git({"-C", "lib", "reflog", "--no-abbrev"}), testing::HasSubstr(his));
}

// His server has the database open, and a file in the place of a link. All that they held is at
// hand for him once the server has ended.
TEST_F(RollbackTest, KeepsCopiesForWhatAnotherProgramIsWriting) {
  work.write("code", "old");
  work.write("rows", "all");
  // The link is replaced by a plain file below. The record then holds the link's target and not a
  // text.
  fs::create_symlink("part/file", work / "current");
  capture(0, TurnCheckpointBoundary::before_turn);
  fs::remove(work / "current");
  work.write("current", "1");
  record(0, {"current", {.exists = true, .link = "part/file"}, {true, {}, "1"}});
  // The shell has `rows` open for reading and writing and `current` for appending. It makes
  // `ready` only after that, and the loop below waits for it, so both files are surely open when
  // the command writes.
  Command command{.program = "sh",
                  .arguments = {"-c", "exec 3<>rows 4>>current; touch ready; sleep 100"}};
  command.directory = work.path();
  const Child server(command);
  while (!fs::exists(work / "ready")) sleep_for(std::chrono::milliseconds(5));
  {
    const auto tool = recorder().watch({id, "t0", 1, "ExecCommand"});
    work.write("code", "new");
    work.write("rows", "none");
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(work / "code"), "old");
  // Putting "all" back would change a file under the server's hands, so it stays, and the old text
  // goes into a copy.
  EXPECT_EQ(read_file(work / "rows"), "none");
  const auto expect_copies = [&] {
    // For a file the copy holds its old text, and for the link its target.
    for (const auto& [name, held] : {std::pair("rows", "all"), {"current", "part/file"}}) {
      const std::string why(done["unrestoredReasons"][name].text().value_or(""));
      EXPECT_THAT(why, testing::StartsWith("Another program is writing it: "));
      // The path of the copy stands between the first and the last quote of the reason. In "…:
      // 'x/rows'" that gives x/rows.
      const std::size_t begin = why.find('\'') + 1;
      EXPECT_EQ(read_file(why.substr(begin, why.rfind('\'') - begin)), held) << why;
    }
  };
  expect_copies();
  // Undoing the rewind brings the code to "new" again. The copies have to outlive that, as the
  // user may not have fetched them yet.
  const std::string undo(done["undoSnapshotId"].text().value());
  rewind(undo, RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(work / "code"), "new");
  EXPECT_EQ(read_file(work / "rows"), "none");
  expect_copies();
}

TEST_F(RollbackTest, LeavesItToTheUserWhoMayRunAFile) {
  // The checkpoint has this text and the last commit doesn't, so the result can't be taken from
  // git's HEAD.
  work.write("part/file", "1");  // which isn't committed
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("part/file", "2");
  record(0, {"part/file", {true, false, "1"}, {true, false, "2"}});
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  // The user's doing, after the turn. The text goes back, and the right to run the file stays.
  fs::permissions(work / "part/file", fs::perms(0755));
  EXPECT_EQ(roll_back("t0")["status"], "completed");
  EXPECT_EQ(read_file(work / "part/file"), "1");
  EXPECT_EQ(fs::status(work / "part/file").permissions(), fs::perms(0755));
}

TEST_F(RollbackTest, GivesBackThePermissionsThatATurnHasChanged) {
  const fs::path file = work / "part/file";
  // The map is in order of its keys, so it runs 0600 to 0644, 0644 to 0755, then 0755 to 0700:
  // rights are added as well as taken away.
  for (const auto& [before, after] :
       std::map<std::uint32_t, std::uint32_t>{{0755, 0700}, {0600, 0644}, {0644, 0755}}) {
    fs::permissions(file, fs::perms(before));
    // Each round uses turn 0 again, which works because the rollback at its end has retired it.
    capture(0, TurnCheckpointBoundary::before_turn);
    work.write("part/file", "1");
    fs::permissions(file, fs::perms(after));
    record(0, {"part/file", {true, before, "0"}, {true, after, "1"}});
    capture(0, TurnCheckpointBoundary::after_turn);
    save(0);
    EXPECT_EQ(roll_back("t0")["status"], "completed");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(before));
  }
}

// The user has accepted the edit, and added a line; a command has pulled a colleague's.
TEST_F(RollbackTest, TakesTheLinesOfATurnOutOfFilesThatOthersHaveChangedSince) {
  const auto git = [&](std::vector<std::string> arguments) { work.git(std::move(arguments)); };
  const std::string base = "1\n2\n3\n4\n5\n6\n";
  work.write("accepted", base);
  work.write("pulled", base);
  work.commit();
  git({"checkout", "-qb", "theirs"});
  work.write("pulled", "1\ntheirs\n3\n4\n5\n6\n");
  work.commit();
  git({"checkout", "-q", "main"});
  // Without its reflog the repository doesn't show that the commit on `theirs` was made here, so
  // it looks like one that was fetched.
  git({"reflog", "expire", "--expire=now", "--all"});  // it was made elsewhere

  capture(0, TurnCheckpointBoundary::before_turn);
  const std::string edited = "1\n2\n3\n4\nagent\n6\n";
  for (const char* name : {"accepted", "pulled"}) {
    work.write(name, edited);
    record(0, {name, {.exists = true, .content = base}, {.exists = true, .content = edited}});
  }
  {
    OpenReview review = open_review();
    accept_file(review, id, "accepted");
  }
  {
    const auto command = recorder(keep_in_turn).watch({id, "t0", 1, "ExecCommand"});
    // This line is the command's own. The pull parks it together with the agent's edit and puts
    // both back on top of the colleague's commit.
    work.write("pulled", edited + "command\n");
    git({"pull", "-q", "--rebase", "--autostash", ".", "theirs"});
    git({"add", "-A"});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  // The user's line has to be later than the checkpoint, or it could count as part of the turn.
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  work.write("accepted", "user\n" + edited);
  EXPECT_EQ(roll_back("t0")["status"], "completed");
  // That the edit was accepted doesn't keep it. Only the line that the user has added himself
  // stays on top.
  EXPECT_EQ(read_file(work / "accepted"), "user\n" + base);
  // The line of the agent and that of the command are gone, while the colleague's commit stays.
  EXPECT_EQ(read_file(work / "pulled"), "1\ntheirs\n3\n4\n5\n6\n");
}

// "Reject" says how. Going back does it.
TEST_F(RollbackTest, BringsBackWhatWasParked) {
  const auto in_shell = [&](const std::string& lines) {
    return run({.program = "sh", .arguments = {"-ec", lines}, .directory = work.path()}).text;
  };
  // The user parks his change before the turn, so one entry is in the stash when it begins.
  in_shell("git config user.name A; git config user.email a@b; echo his > part/file; git stash -q");
  const std::string look = "git stash list --format=%H", before = in_shell(look);
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("part/file", "agent's");
  record(0, {"part/file", {true, {}, "0"}, {true, {}, "agent's"}});
  {
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    // The pop puts his change into the file and drops the entry, so from now on the list is empty.
    in_shell("git checkout part/file; git stash pop");
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const auto reject = [&] {
    OpenReview review = open_review();
    return reject_session(review, id, false);
  };
  // What he has parked himself is no matter of theirs.
  in_shell(
      "echo his > other; git add other; GIT_COMMITTER_DATE='2090-01-01 12:00' git stash push -q "
      "other");
  const Rejected rejected = reject();
  // Removes the entry of the line above, so that the list is compared with `before` alone.
  in_shell("git stash drop -q");
  // `before` is the hash with a line break at its end, which is cut off so that the command can be
  // looked for in one line.
  const std::string way = "git stash store " + before.substr(0, before.size() - 1);
  EXPECT_THAT(rejected.remarks, testing::ElementsAre(testing::HasSubstr(way)));
  // Rejecting has only told how to store the entry again. The rewind stores it itself, so no
  // reason is left to give.
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_TRUE(done["unrestoredReasons"].is_null()) << write_json(done);
  EXPECT_EQ(read_file(work / "part/file"), "0");
  EXPECT_EQ(in_shell(look), before);
  // He has parked more since. Where somebody else is at work there, the answer says what helps.
  const fs::path lock = work / ".git/refs/stash.lock";
  // Turn 1 meets a locked stash and turn 2 a free one. In both the command has cleared the list,
  // and the user has parked something new since.
  for (const std::uint32_t index : {1, 2}) {
    const std::string turn = "t" + std::to_string(index);
    capture(index, TurnCheckpointBoundary::before_turn);
    {
      const auto command = recorder().watch({id, turn, index + 1, "ExecCommand"});
      in_shell("git stash clear");
    }
    capture(index, TurnCheckpointBoundary::after_turn);
    save(index);
    in_shell("echo more > part/file; git stash -q");
    if (index == 1) work.write(lock, "");
    const Json told = rewind(turn, RewindWorkspaceScope::conversation_and_workspace);
    // The command to run by hand is told only where the lock has kept the rewind from doing it.
    EXPECT_EQ(write_json(told).find(way) != std::string::npos, index == 1) << write_json(told);
    // Removing the lock succeeds only in the round that has made it, and there the advice is
    // followed. In the other round the entry has to be back already.
    if (fs::remove(lock)) in_shell(way);
    EXPECT_THAT(in_shell(look), testing::HasSubstr(before));
  }
  // He parks something between two turns, and the second takes it.
  std::string all;
  for (const std::uint32_t index : {3, 4}) {
    capture(index, TurnCheckpointBoundary::before_turn);
    {
      const auto command =
          recorder().watch({id, "t" + std::to_string(index), index + 1, "ExecCommand"});
      // Turn 3 does nothing to the stash. The entry that its user parks afterwards is in no
      // checkpoint of turn 3 and only in the one before turn 4.
      if (index == 4) in_shell("git stash clear");
    }
    capture(index, TurnCheckpointBoundary::after_turn);
    save(index);
    if (index == 3) all = in_shell("echo new > part/file; git stash -q; " + look);
  }
  rewind("t3", RewindWorkspaceScope::conversation_and_workspace);
  // Going back over both turns has to bring the later entry as well, in the same order.
  EXPECT_EQ(in_shell(look), all);
}

// Git wouldn't write over a file that is back. He hears where the edits are, and nothing of what
// else he has there.
TEST_F(RollbackTest, LeavesWhatTheUserHasPutAsideToHisStash) {
  capture(0, TurnCheckpointBoundary::before_turn);
  for (const std::string name : {"part/file", "part/new"}) {
    const auto before = read_file(work / name);
    work.write(name, "agent's");
    // part/file exists before the edit and part/new doesn't, so one would be changed back and the
    // other removed.
    record(0, {name, {before.has_value(), false, before}, {true, {}, "agent's"}});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  work.write("part/new", "agent's\nand his");
  // With -u the new file is parked too. The folder is now as the last commit has it, so both edits
  // are gone from it.
  work.git({"stash", "-q", "-u"});
  work.write("his", "his");
  // The later entry takes number 0 and moves the one with the edits to number 1.
  work.git({"stash", "-q", "-u"});
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(done["restoredFiles"], JsonArray()) << write_json(done);
  // The entry is named by its current number, 1, and not the newest one, which has nothing of the
  // agent in it.
  EXPECT_THAT(write_json(done["unrestoredFiles"]), testing::StartsWith("[\"git stash@{1}: "));
  // The pop works only because the rewind has not written part/new, which git would refuse to
  // overwrite.
  work.git({"stash", "pop", "-q", "stash@{1}"});
  EXPECT_EQ(read_file(work / "part/new"), "agent's\nand his");
}

// What he has parked has lines of his that are older than the turn, and a server of the turn runs.
TEST_F(RollbackTest, TakesNoReturnOfATextForTheDoingOfTheTurn) {
  work.write("f", "1\n2\n3\n4\n5\n");
  work.commit();
  const std::string his = "1\nhis\n3\n4\n5\n", both = "1\nhis\n3\nagent\n5\n";
  work.write("f", his);
  const auto pause = [] { sleep_for(std::chrono::milliseconds(4 * kClockTick)); };
  pause();
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("f", both);
  record(0, {"f", {.exists = true, .content = his}, {.exists = true, .content = both}});
  // The job has no end yet. It gets one only after the pop below, so the pop falls into its time
  // and could be taken for its work.
  jobs = {{now_ms(), 0}};
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  pause();
  work.git({"-c", "user.name=A", "-c", "user.email=a@b", "stash", "-q"});
  // These checkpoints see the file as committed, without either line. When the pop brings both
  // back, the text looks new although it's old.
  capture(1, TurnCheckpointBoundary::before_turn);
  capture(1, TurnCheckpointBoundary::after_turn);
  save(1);
  pause();
  work.git({"stash", "pop", "-q"});
  jobs.front().end_ms = now_ms();
  rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Only the recorded line goes. Had the file been put down as the job's, his line would have gone
  // with it.
  EXPECT_EQ(read_file(work / "f"), his);
}

// An agent replaces a key by deleting the file first. Nobody else may read the old one either.
TEST_F(RollbackTest, GivesAFileThePermissionsThatItHad) {
  for (const bool is_rejected : {true, false}) {
    for (const fs::perms mode : {fs::perms(0600), fs::perms(0755)}) {
      work.write("key", "his");
      fs::permissions(work / "key", mode);
      // Gives 0 and 1 to the rejected rounds and 2 and 3 to those that go back, so that no turn ID
      // is used twice.
      const std::uint32_t turn = (is_rejected ? 0 : 2) + (mode == fs::perms(0755));
      capture(turn, TurnCheckpointBoundary::before_turn);
      const FileState his = look(work / "key");
      fs::remove(work / "key");
      // The deletion and the new file are two records. The rights of the old file are in the first
      // one alone.
      record(turn, {"key", his, {}});
      work.write("key", "agent's");
      // No mode is given for the agent's file, so the one to restore has to come from the older
      // record.
      record(turn, {"key", {}, {.exists = true, .content = "agent's"}});
      capture(turn, TurnCheckpointBoundary::after_turn);
      save(turn);
      if (is_rejected) {
        OpenReview review = open_review();
        reject_session(review, id, false);
      } else {
        rewind("t" + std::to_string(turn), RewindWorkspaceScope::conversation_and_workspace);
      }
      EXPECT_EQ(read_file(work / "key"), "his") << is_rejected;
      // The mode matters as much as the text: with 0600 the key must not come back readable for
      // others.
      EXPECT_EQ(fs::status(work / "key").permissions(), mode) << is_rejected;
    }
  }
}

TEST_F(RollbackTest, LeavesAFileDeletedWhoseEditsWereRejected) {
  capture(0, TurnCheckpointBoundary::before_turn);
  const FileState before{true, false, read_file(work / "part/file")};
  work.write("part/file", "agent's");
  record(0, {"part/file", before, {true, {}, "agent's"}});
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  {
    OpenReview review = open_review();
    // Nothing is left over, so the edits are fully gone from the file before the user deletes it.
    EXPECT_THAT(reject_session(review, id, false).left, testing::IsEmpty());
  }
  EXPECT_EQ(read_file(work / "part/file"), before.content);
  fs::remove(work / "part/file");
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // There is no edit left to take back here. Writing the text of the checkpoint would bring back a
  // file that the user has removed.
  EXPECT_FALSE(fs::exists(work / "part/file")) << write_json(done);
}

TEST_F(RollbackTest, LeavesAFileDeletedWhereThatIsCommitted) {
  for (const std::uint32_t turn : {0, 1}) {
    // Makes the file anew for the second round, whose first round has ended with its deletion.
    work.write("part/file", "0");
    work.commit();
    // The commit has to be in an earlier second than the checkpoint, or it would look as if the
    // turn had made it.
    sleep_for(std::chrono::seconds(1));  // git's log has no less
    capture(turn, TurnCheckpointBoundary::before_turn);
    work.write("part/file", "agent's");
    record(turn, {"part/file", {true, {}, "0"}, {true, {}, "agent's"}});
    capture(turn, TurnCheckpointBoundary::after_turn);
    save(turn);
    // The deletion comes after the turn and is committed, which settles that the file is to be
    // gone.
    fs::remove(work / "part/file");
    work.commit();
    if (turn == 0) {
      // The first callback opens the review and the second works in it. The edits are rejected at
      // that point, and nothing may be written for them.
      CommittedEdits(events).accept([&] { return open_review(); },
                                    [&](OpenReview& review) {
                                      EXPECT_THAT(reject_session(review, id, false).left,
                                                  testing::IsEmpty());
                                    });
    } else {
      rewind("t1", RewindWorkspaceScope::conversation_and_workspace);
    }
    EXPECT_FALSE(fs::exists(work / "part/file")) << turn;
  }
}

TEST_F(RollbackTest, TakesEditsBackWhereTheUserHasMovedTheFiles) {
  capture(0, TurnCheckpointBoundary::before_turn);
  for (const std::string name : {"part/file", "part/new"}) {
    // part/file has a text to go back to, and part/new has none, so its record starts from no
    // file.
    const auto before = read_file(work / name);
    work.write(name, "agent's");
    record(0, {name, {before.has_value(), false, before}, {true, false, "agent's"}});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  // The user moves the whole folder, so neither path on record exists any more. The edits have to
  // be found under the new name.
  fs::rename(work / "part", work / "moved");
  EXPECT_EQ(roll_back("t0")["status"], "completed");
  EXPECT_EQ(read_file(work / "moved/file"), "0");
  // The file that the turn has made goes at its new place, and the old folder isn't made again.
  EXPECT_FALSE(fs::exists(work / "moved/new"));
  EXPECT_FALSE(fs::exists(work / "part"));
  const OpenReview review = open_review();
  // Once the edits are taken back, none may remain on record for the session.
  EXPECT_TRUE(review.index().sessions.at(id).operations.empty());
}

// He has gone on in the file, and nothing has kept it at the place between.
TEST_F(RollbackTest, LeavesAFileWhereTheUserHasMovedItOn) {
  const std::string base = "1\n2\n3\n4\n", edited = "1\n2\n3\nagent\n";
  work.write("part/file", base);
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("part/file", edited);
  record(0, {"part/file", {true, {}, base}, {true, {}, edited}});
  {
    // The plain recorder makes no checkpoint here, so part/moved is only seen at the end of the
    // turn.
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    fs::rename(work / "part/file", work / "part/moved");
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  // The second move is the user's and comes after the turn, as does the line that he writes on
  // top.
  fs::rename(work / "part/moved", work / "part/his");
  work.write("part/his", "his\n" + edited);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // The agent's line is taken out where the file is now. It's not carried back to part/file, since
  // the last name is the user's choice.
  EXPECT_EQ(read_file(work / "part/his"), "his\n" + base) << write_json(done);
  // A single file in the folder means that no second copy has appeared under one of the older
  // names.
  EXPECT_EQ(std::distance(fs::directory_iterator(work / "part"), {}), 1);
}

// It isn't one that the turn has made.
TEST_F(RollbackTest, KeepsAMovedFileThatEditsHaveLeftAsItWas) {
  // The file is the user's and was never committed, so git doesn't know it.
  work.write("part/his", "1");
  capture(0, TurnCheckpointBoundary::before_turn);
  // The first edit writes "2", and the second writes "1" again, so the turn as a whole has changed
  // nothing.
  for (const std::string text : {"2", "1"}) {
    const auto before = read_file(work / "part/his");
    work.write("part/his", text);
    record(0, {"part/his", {true, false, before}, {true, false, text}});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  fs::rename(work / "part/his", work / "moved");
  rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // The file at the new place isn't in the checkpoint under this name. It must not be removed as
  // if the turn had made it.
  EXPECT_EQ(read_file(work / "moved"), "1");
}

TEST_F(RollbackTest, TakesAwayANewFileThatACommandHasMoved) {
  // The first round leaves the file where the command has put it, and in the second the user moves
  // it once more.
  for (const bool user_moves_it_on : {false, true}) {
    capture(0, TurnCheckpointBoundary::before_turn);
    work.write("part/new", "1\n2\n3\n");
    record(0, {"part/new", {}, {true, {}, "1\n2\n3\n"}});
    capture(0, TurnCheckpointBoundary::after_turn);
    save(0);
    capture(1, TurnCheckpointBoundary::before_turn);
    {
      // Turn 1 only moves what turn 0 has made, so both have to be taken into account to see that
      // the file is new.
      const auto command = recorder(keep_in_turn).watch({id, "t1", 2, "ExecCommand"});
      fs::rename(work / "part/new", work / "part/moved");
    }
    capture(1, TurnCheckpointBoundary::after_turn);
    save(1);
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    if (user_moves_it_on) fs::rename(work / "part/moved", work / "part/users");
    const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
    // What remains is part/file alone, whichever of the three names the new file has in the end.
    EXPECT_EQ(std::distance(fs::directory_iterator(work / "part"), {}), 1) << write_json(done);
  }
}

// However often a turn has moved it (M), and though its edits (E) were rejected where it is now.
TEST_F(RollbackTest, TakesAMovedFileHomeWithWhatTheUserHasWrittenThere) {
  const auto pause = [] { sleep_for(std::chrono::milliseconds(2 * kClockTick)); };
  std::uint32_t turn = 0;
  // Each letter is a step. "MEM" moves the file to part/filex, edits it there and moves it to
  // part/filexx.
  for (const std::string steps : {"EMM", "ME", "MEM", "MM"}) {
    for (const bool is_rejected : {false, true}) {
      // The first line is the number of the turn, so no round has a text that an earlier one has
      // had too.
      const std::string base = std::to_string(turn) + "\n2\n3\n4\n5\n";
      fs::remove_all(work / "part");
      work.write("part/file", base);
      work.commit();
      pause();
      capture(turn, TurnCheckpointBoundary::before_turn);
      std::string name = "part/file";
      for (const char step : steps) {
        pause();
        if (step == 'M') {
          const auto command =
              recorder(keep_in_turn)
                  .watch({id, "t" + std::to_string(turn), turn + 1, "ExecCommand"});
          // The old name is kept for the move, and `name` gets one more x.
          const std::string old = std::exchange(name, name + "x");
          fs::rename(work / old, work / name);
        } else {
          const std::string edited = std::to_string(turn) + "\n2\nagent\n4\n5\n";
          work.write(name, edited);
          record(turn, {name, {true, {}, base}, {true, {}, edited}});
        }
      }
      capture(turn, TurnCheckpointBoundary::after_turn);
      save(turn);
      pause();
      if (is_rejected) {
        // Rejecting takes the edit out at the present name and leaves the file there. The move is
        // undone only by the rewind.
        OpenReview review = open_review();
        reject_session(review, id, false);
      }
      // The user's line is written at the last name and has to travel with the file.
      work.write(name, read_file(work / name).value() + "his\n");
      const Json done =
          rewind("t" + std::to_string(turn++), RewindWorkspaceScope::conversation_and_workspace);
      const std::string what = steps + (is_rejected ? ", rejected: " : ": ") + write_json(done);
      // Home again, without the agent's line and with his. The count below makes sure that no name
      // in between is left.
      EXPECT_EQ(read_file(work / "part/file"), base + "his\n") << what;
      EXPECT_EQ(std::distance(fs::directory_iterator(work / "part"), {}), 1) << what;
    }
  }
}

// Nobody else knows any more where it stood. What the answer says to do is done here.
TEST_F(RollbackTest, SaysHowABranchComesBack) {
  const auto in_shell = [&](const std::string& lines) {
    return brask::run({.program = "sh", .arguments = {"-ec", lines}, .directory = work.path()})
        .text;
  };
  // Builds a chain: main, then `other` one commit ahead, then `his` one empty commit further,
  // which is checked out.
  in_shell(
      "git config user.name A; git config user.email a@b; echo 1 > part/file;"
      "git switch -qc other; git commit -qam 1; git switch -qc his; git commit -qam 2 "
      "--allow-empty");
  // Shows the branch that is checked out and the commit of each one, so a wrong branch or a wrong
  // place is noticed.
  const std::string look = "git status -sb; git for-each-ref refs/heads";
  std::uint32_t turn = 0;
  // The lines remove a branch, set one back, move the current one, replace its last commit, and
  // leave the current one and delete it.
  for (const std::string line :
       {"git branch -D other", "git branch -f other other~", "git reset -q --hard HEAD~",
        "git commit -q --amend --allow-empty -m new", "git switch -q other; git branch -D his"}) {
    const std::string before = in_shell(look);
    capture(turn, TurnCheckpointBoundary::before_turn);
    {
      const auto command =
          recorder().watch({id, "t" + std::to_string(turn), turn + 1, "ExecCommand"});
      in_shell(line);
    }
    capture(turn, TurnCheckpointBoundary::after_turn);
    save(turn);
    // The advice may come as a reason in the answer or as the text of a refusal. Either will do
    // here.
    std::string told;
    try {
      const Json done =
          rewind("t" + std::to_string(turn), RewindWorkspaceScope::conversation_and_workspace);
      told = write_json(done["unrestoredReasons"]);
    } catch (const Failure& refusal) {
      told = refusal.what();
    }
    // Takes the first git command after the first full stop, up to a quote or a backslash. The
    // backslash is there because quotes are escaped in the JSON text.
    const std::size_t begin = told.find("git ", told.find(". ")),
                      end = told.find_first_of("\\\"", begin);
    // Without an end there is no command to run, and the rest of the round would make no sense.
    ASSERT_NE(end, told.npos) << line << told;
    in_shell(told.substr(begin, end - begin));
    // The round ends where it began, which also gives the next line the same starting point.
    EXPECT_EQ(in_shell(look), before) << line << "; " << told;
    ++turn;
  }
}

// The refused edit of another chat leaves what the command has written.
TEST_F(RollbackTest, NamesWhatACommandHasWrittenBeforeAnEditOfAnotherChatWasRejected) {
  const ReviewScope scope = reviews.scope_of({.workspace_id = "w", .workspace_path = place});
  // Hides the method of the fixture and gives no callback at all for what happens beside a tool.
  const auto recorder = [&] {
    return ChangeRecorder({.store = reviews, .scope = scope, .root = place, .events = events});
  };
  const std::string base = "1\n2\n3\n4\n5\n", edited = "other\n2\n3\n4\n5\n";
  work.write("part/file", base);
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  work.write("part/file", edited);
  // The edit of the other chat is on record before the turn begins, so the checkpoint already has
  // it in the file.
  recorder().record({"other", "t", 1, "Write"},
                    {"part/file", {true, {}, base}, {true, {}, edited}});
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    work.write("part/file", edited + "command\n");
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    OpenReview review = reviews.open(scope);
    // Rejected while the command is still watched. Two writers have now changed the file within
    // the same span of time.
    reject_session(review, "other", false);
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  // Makes sure of the starting point: the other chat's line is gone, and that of the command has
  // stayed.
  ASSERT_EQ(read_file(work / "part/file"), base + "command\n");
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // The text of the checkpoint would bring the refused line back, so the file isn't restored but
  // named.
  EXPECT_EQ(done["unrestoredFiles"], JsonArray{"part/file"});
}

// Its turn has ended since, and nothing was kept beside its command.
TEST_F(RollbackTest, BringsBackWhatAnotherChatHasWrittenBesideACommand) {
  const auto keep_other = [&](TurnCheckpointBoundary boundary) {
    // These checkpoints belong to the other session. The text "other's" is held by the one after
    // its turn.
    checkpoints.create(
        {.session_id = "other", .turn_id = "t", .boundary = boundary, .workspace_id = "w"}, place);
  };
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    keep_other(TurnCheckpointBoundary::before_turn);
    {
      const auto others = recorder().watch({"other", "t", 1, "ExecCommand"});
      work.write("part/file", "other's");
    }
    keep_other(TurnCheckpointBoundary::after_turn);
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    // The first chat's command throws away what the other has written, and nothing of that was
    // ever committed.
    work.git({"checkout", "part/file"});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // The checkpoint before t0 has "0" here. The later text comes back because it's the one that the
  // command has destroyed.
  EXPECT_EQ(read_file(work / "part/file"), "other's") << write_json(done);
}

// There was nothing to take back any more when the user rejected it, and he has undone that.
TEST_F(RollbackTest, BringsBackAFileOfAnotherChatThatACommandHasRemoved) {
  work.write("new", "other's");
  recorder().record({"other", "t", 1, "Write"}, {"new", {}, {true, {}, "other's"}});
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    fs::remove(work / "new");
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    OpenReview review = open_review();
    // The rejection runs first, as its undo ID is an argument. It finds no file to remove, and
    // undoing it has none to bring back.
    undo(review, "other", reject_session(review, "other", false).undo_id, events);
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // The file was there when the command removed it, so going back has to bring it, whatever was
  // decided about the edit meanwhile.
  EXPECT_EQ(read_file(work / "new"), "other's") << write_json(done);
}

// The agent has written a file of the user's anew, which he has removed since.
TEST_F(RollbackTest, TellsWhatBecomesOfRemovedFiles) {
  // Without a text the file is removed. Each call makes one record from what the folder shows
  // before and after.
  const auto edit = [&](const char* name, const std::optional<std::string>& text) {
    const FileState before = look(work / name);
    text ? work.write(name, *text) : void(fs::remove(work / name));
    record(0, {name, before, look(work / name)});
  };
  work.write("notes", "user's");
  capture(0, TurnCheckpointBoundary::before_turn);
  // Two records for one file: the user's goes, then the agent's comes. The second one taken alone
  // says that there was nothing before.
  edit("notes", {});
  edit("notes", "agent's");
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  fs::remove(work / "notes");
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Removing the agent's file is the user's own act and comes after the turn. The file isn't
  // written again, and the answer names it.
  EXPECT_EQ(done["unrestoredFiles"], JsonArray{"notes"}) << write_json(done);
}

// Between two edits of the turn a command has merged, or somebody has refused the work of another
// chat, so that nobody has the text any more which the second edit has found.
TEST_F(RollbackTest, TakesBackEditsBetweenWhichOthersHaveChangedTheFile) {
  const auto replace = [&](const char* from, const char* to) {
    const FileState before = look(work / "part/file");
    std::string text = *before.content;
    // Replaces a single character and keeps the whole states before and after, as an editing tool
    // would report them.
    work.write("part/file", text.replace(text.find(from), 1, to));
    return FileMutation{"part/file", before, look(work / "part/file")};
  };
  const std::string base = "1\n2\n3\n4\n5\n6\n7\n8\n9\n";
  work.write("part/file", base);
  work.commit();
  work.git({"switch", "-qc", "theirs"});
  replace("1", "theirs");
  work.commit();
  work.git({"switch", "-q", "main"});
  // The repository shall not show that the commit on `theirs` was made in it.
  work.git({"reflog", "expire", "--expire=now", "--all"});  // it was made elsewhere
  for (const std::uint32_t turn : {0, 1}) {
    const bool merges = turn == 1;
    if (!merges) recorder().record({"other", "t", 1, "Write"}, replace("1", "other"));
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    capture(turn, TurnCheckpointBoundary::before_turn);
    record(turn, replace("5", "first"));
    {
      const auto command =
          recorder(keep_in_turn).watch({id, "t" + std::to_string(turn), turn + 1, "ExecCommand"});
      if (merges) {
        // The first edit has to be committed, since git won't merge into a file with open changes.
        work.git({"commit", "-qam", "First"});
        work.git({"merge", "-q", "theirs", "-m", "Merge"});
      } else {
        OpenReview review = open_review();
        reject_session(review, "other", false);
        sleep_for(std::chrono::milliseconds(2 * kClockTick));
        // The command also writes a line of its own in this round, so the file differs from both
        // records in two places.
        replace("7", "command");
      }
    }
    record(turn, replace("9", "second"));
    capture(turn, TurnCheckpointBoundary::after_turn);
    save(turn);
    const Json done =
        rewind("t" + std::to_string(turn), RewindWorkspaceScope::conversation_and_workspace);
    const std::string left = read_file(work / "part/file").value();
    // Both edits have to go, though the second one's record starts from a text that the first one
    // hasn't left.
    EXPECT_THAT(left, testing::Not(testing::HasSubstr("first"))) << write_json(done);
    EXPECT_THAT(left, testing::Not(testing::HasSubstr("second"))) << write_json(done);
    EXPECT_EQ(left.starts_with("theirs"), merges) << left;
    work.write("part/file", base);
  }
}

// The work of another chat is refused then, so the file is once more as the turn had left it.
TEST_F(RollbackTest, BringsBackALineThatACommandHasRemovedBesideTheWorkOfAnotherChat) {
  const auto replace = [&](const char* from, const char* to) {
    // Sets each change apart in time from the one before, as three parties write to the same file.
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    const FileState before = look(work / "part/file");
    std::string text = *before.content;
    work.write("part/file", text.replace(text.find(from), std::strlen(from), to));
    return FileMutation{"part/file", before, look(work / "part/file")};
  };
  work.write("part/file", "1\n2\n3\n4\n5\n6\n7\n8\n9\n");
  work.commit();
  capture(0, TurnCheckpointBoundary::before_turn);
  record(0, replace("1", "edit"));
  recorder().record({"other", "t", 1, "Write"}, replace("5", "other"));
  {
    // As long as this lives, writes to the file count as the user's, so "his" isn't put down to an
    // agent.
    const auto writing = reviews.user_writes().begin({work / "part/file"});
    replace("9", "his");
  }
  {
    const auto command = recorder(keep_in_turn).watch({id, "t0", 1, "ExecCommand"});
    // The command turns the user's line back into "9". This is the loss that going back has to
    // make good.
    replace("his", "9");
  }
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  {
    OpenReview review = open_review();
    reject_session(review, "other", false);
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(work / "part/file"), "1\n2\n3\n4\n5\n6\n7\n8\nhis\n") << write_json(done);
}

TEST_F(RollbackTest, TakesBackWhatTheUserHasNotRejectedYet) {
  const std::string base = "1\n2\n3\n4\n5\n6\n7\n", first = "one\n2\n3\n4\n5\n6\n7\n";
  work.write("part/file", base);
  const auto edit = [&](std::uint32_t index, const std::string& to) {
    capture(index, TurnCheckpointBoundary::before_turn);
    const auto from = read_file(work / "part/file");
    work.write("part/file", to);
    record(index, {"part/file", {true, false, from}, {true, false, to}});
    capture(index, TurnCheckpointBoundary::after_turn);
    save(index);
  };
  const auto go_back = [&](const std::string& turn) {
    const Json done = rewind(turn, RewindWorkspaceScope::conversation_and_workspace);
    // Every step in this test has to be complete, so no file may be named as left.
    EXPECT_TRUE(done["unrestoredFiles"].is_null()) << write_json(done);
    return done;
  };
  for (const std::string way : {"edit", "file", "all"}) {
    for (const int times_undone : {0, 1, 3}) {  // the second one rejects it again
      SCOPED_TRACE(way + " " + std::to_string(times_undone));
      edit(0, first);
      edit(1, "one\n2\n3\nfour\n5\n6\n7\n");
      Rejected rejected;
      {
        OpenReview review = open_review();
        const std::string id_of_first =
            review.index().sessions.at(id).operations.front().operation_id;
        // The three ways reject one operation, one file or the whole session. After "edit" the
        // file still has "four", and after the others it has neither.
        rejected = way == "edit"   ? reject_operation(review, id, id_of_first)
                   : way == "file" ? reject_file(review, id, "part/file")
                                   : reject_session(review, id, false);
      }
      std::string undo = rejected.undo_id;
      // Each step back gives the ID for the next. With 3 the rejection is undone, done again and
      // undone again, so the odd numbers leave both edits in the file.
      for (int i = 0; i < times_undone; ++i) undo = *go_back(undo)["undoSnapshotId"].text();
      work.write("part/file", *read_file(work / "part/file") + "user's\n");
      if (times_undone > 0) {
        // Only where the edits are back is there something for t1 to take out alone.
        go_back("t1");
        EXPECT_EQ(read_file(work / "part/file"), first + "user's\n");
      }
      go_back("t0");
      // Whatever was rejected, undone or left, the start of turn 0 is the same, with the user's
      // line kept.
      EXPECT_EQ(read_file(work / "part/file"), base + "user's\n");
      work.write("part/file", base);
    }
  }
}

// The agent has gone on before the user changes his mind about the rejection.
TEST_F(RollbackTest, TakesBackWhatWasDoneBetweenARejectionAndItsUndoing) {
  const std::string base = "1\n2\n3\n4\n5\n";
  const auto edit = [&](std::uint32_t index, const std::string& from, const std::string& to) {
    capture(index, TurnCheckpointBoundary::before_turn);
    const auto before = read_file(work / "part/file");
    std::string after = *before;
    work.write("part/file", after.replace(after.find(from), from.size(), to));
    record(index, {"part/file", {true, false, before}, {true, false, after}});
    capture(index, TurnCheckpointBoundary::after_turn);
    save(index);
  };
  for (const bool goes_back : {false, true}) {
    work.write("part/file", base);
    edit(0, "1", "first");
    std::string undo;
    {
      OpenReview review = open_review();
      // The ID is kept and used only after another turn, so the snapshot behind it is older than
      // the file.
      undo = reject_file(review, id, "part/file").undo_id;
    }
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    edit(1, "5", "second");
    rewind(undo, RewindWorkspaceScope::conversation_and_workspace);
    // Undoing the rejection brings "first" back and must not lose "second", which has come since.
    EXPECT_EQ(read_file(work / "part/file"), "first\n2\n3\n4\nsecond\n");
    if (goes_back) {
      rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
    } else {
      OpenReview review = open_review();
      // Both edits have to be open again for the review, or rejecting the file would leave one of
      // them in it.
      EXPECT_EQ(review.edits_of(id).size(), 2u);
      reject_file(review, id, "part/file");
    }
    EXPECT_EQ(read_file(work / "part/file"), base) << goes_back;
  }
}

// The user has corrected a line of the agent, and then refused what is left of that.
TEST_F(RollbackTest, NamesWhatARejectionHasLeft) {
  const std::string added = "1\n2\n3\n";
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("new", added);
  record(0, {"new", {}, {true, false, added}});
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  // The user changes the middle line of a file that the agent has made.
  work.write("new", "1\ntwo\n3\n");
  {
    OpenReview review = open_review();
    EXPECT_EQ(reject_file(review, id, "new").remarks.size(), 1u);
  }
  EXPECT_EQ(read_file(work / "new"), "two\n");
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // The file wasn't there before the turn, but what is left in it is the user's. So it's named and
  // not removed.
  EXPECT_EQ(done["unrestoredFiles"], JsonArray{"new"});
  EXPECT_EQ(read_file(work / "new"), "two\n");
}

// What an edit has left may be what an earlier one has found.
TEST_F(RollbackTest, TakesBackWhatIsOlderThanARejectedEdit) {
  struct Case {
    std::string found, first, second;  // "" is no file
  };
  // In both cases the second edit ends where the first one began. With "old" the texts run old,
  // agent's, old.
  for (const auto& [found, first, second] :
       std::vector<Case>{{"", "agent's", ""}, {"old", "agent's", "old"}}) {
    const auto state = [](const std::string& text) {
      // The empty text stands for a missing file here, in the states as in the function below.
      return text.empty() ? FileState() : FileState{.exists = true, .content = text};
    };
    const auto write = [&](const std::string& text) {
      text.empty() ? void(fs::remove(work / "f")) : work.write("f", text);
    };
    write(found);
    std::string before = found;
    for (const std::uint32_t index : {0U, 1U}) {
      const std::string& after = index == 0 ? first : second;
      capture(index, TurnCheckpointBoundary::before_turn);
      write(after);
      record(index, {"f", state(before), state(after)});
      capture(index, TurnCheckpointBoundary::after_turn);
      save(index);
      before = after;
      OpenReview review = open_review();
      // The first edit is accepted and the second rejected, so the file is once more as the first
      // has left it.
      index == 0 ? accept_session(review, id) : void(reject_session(review, id, false));
    }
    EXPECT_EQ(read_file(work / "f"), first);
    const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
    // The state to reach equals what the rejected edit had written. Going back must not stop at
    // that likeness and take the work for done.
    EXPECT_EQ(read_file(work / "f").value_or(""), found) << write_json(done);
  }
}

// The new photos are older than the turn.
TEST_F(RollbackTest, BringsAnIgnoredFolderBackWhosePlaceAnotherHasTaken) {
  work.write(".gitignore", "photos\n");
  // Git ignores photos, so after the move it sees neither the old nor the new picture there.
  work.write("photos/a", "old");
  work.write("new/a", "new");
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const TurnOfTool by{id, "t0", 1, "ExecCommand"};
    // The recorder is kept in a variable because the watch and the kept losses both come from it
    // and last until the command is over.
    auto all = recorder();
    const auto command = all.watch(by);
    // Gets the command line before anything is deleted, since afterwards there would be nothing
    // left to keep.
    const auto losses = all.keep_lost_by(by, {"rm -r photos; mv new photos", ""});
    fs::remove_all(work / "photos");
    fs::rename(work / "new", work / "photos");
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Both moves are undone: the new folder goes back to its own name, and the old picture returns
  // to its place.
  EXPECT_EQ(read_file(work / "photos/a"), "old") << write_json(done);
  EXPECT_EQ(read_file(work / "new/a"), "new") << write_json(done);
}

// No checkpoint was made right before the command. Its record tells that he has saved before it,
// though one more name of the file, by which it is kept, gives it a later time.
TEST_F(RollbackTest, LeavesWhatHeHasSavedInAnIgnoredFileBeforeACommand) {
  work.write(".gitignore", ".env\n");
  // The checkpoint has this text, without the key.
  work.write(".env", "A=1\nB=1\nC=1\n");
  capture(0, TurnCheckpointBoundary::before_turn);
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  // The user's own change after the checkpoint. The pauses around it set it apart from both the
  // checkpoint and the command.
  work.write(".env", "KEY=his\nA=1\nB=1\nC=1\n");
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  {
    const TurnOfTool by{id, "t0", 1, "ExecCommand"};
    const std::string line = "sed -i s/C=1/C=2/ .env";
    auto all = recorder();
    const auto command = all.watch(by);
    // What is kept here has the key in it, unlike the checkpoint.
    const auto losses = all.keep_lost_by(by, {line, ""});
    brask::run({.program = "sh", .arguments = {"-c", line}, .directory = work.path()});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Only C=2 goes back to C=1. The text of the checkpoint would have cost the user the line with
  // his key.
  EXPECT_EQ(read_file(work / ".env"), "KEY=his\nA=1\nB=1\nC=1\n") << write_json(done);
}

// It was staged before a later turn, and would be in the user's next commit.
TEST_F(RollbackTest, LeavesNothingStagedThatWasRejected) {
  // As text "t10" comes before "t9", so sorting the IDs as words would put the turns in the wrong
  // order.
  for (const std::uint32_t index : {9U, 10U}) {
    const std::string name = "new" + std::to_string(index);
    capture(index, TurnCheckpointBoundary::before_turn);
    work.write(name, "agent's");
    record(index, {name, {}, {.exists = true, .content = "agent's"}});
    // The file of turn 9 is in the index by the time the checkpoint before turn 10 is made, so to
    // that one it looks as if it had been staged all along.
    work.git({"add", name});
  }
  // A second store on the same data, so the review starts from what has been stored.
  ReviewStore all{sessions, nullptr, &checkpoints};
  OpenReview review = all.open(all.scope_of({.workspace_id = "w", .workspace_path = place}));
  EXPECT_EQ(reject_session(review, id, false).files.size(), 2u);
  // Neither the files nor their entries in the index may remain.
  EXPECT_EQ(work.git({"status", "--porcelain"}), "");
}

// What he has staged may stand nowhere else. What only a command has staged he may not want to
// commit.
TEST_F(RollbackTest, KeepsStagedWhatTheUserHasStagedOfARejectedFile) {
  // Shell lines for each stage: before the turn, between the edit and the command, the command
  // itself, and after the turn. `staged` is the last line that the index has to hold in the end.
  struct Case {
    std::string before, meanwhile, command, since, staged;
  };
  // After goes_on the folder has "more" and the index "his", so the staged text stands nowhere
  // else.
  const std::string stages = "sed -i s/4/his/ f; git add f", goes_on = "; sed -i s/his/more/ f";
  std::uint32_t turn = 0;
  for (const Case& it : std::vector<Case>{{"", "", "git add f", stages, "his"},
                                          {"", stages, "true", "", "his"},
                                          {"", stages + goes_on, "true", "", "his"},
                                          {stages + goes_on, "", "git add -A", "", "his"},
                                          {stages + goes_on, "", "git reset -q", "", "his"},
                                          {stages + goes_on, "", "git checkout f", "", "his"},
                                          {"sed -i s/4/his/ f", "", "git add -A", "", "4"}}) {
    const auto in_shell = [&](const std::string& line) {
      run({.program = "bash", .arguments = {"-c", line}, .directory = work.path()});
    };
    work.write("f", "1\n2\n3\n4\n");
    work.commit();
    in_shell(it.before);
    capture(turn, TurnCheckpointBoundary::before_turn);
    const FileState before = look(work / "f");
    in_shell("sed -i s/1/agent/ f");
    record(turn, {"f", before, look(work / "f")});
    in_shell(it.meanwhile);
    const std::string id_of_turn = "t" + std::to_string(turn);
    const CheckpointMoment moment{
        .session_id = id, .turn_id = id_of_turn, .turn_index = turn, .workspace_id = "w"};
    // A checkpoint right before the command, which has what the user has staged until then.
    // Without it, his staging couldn't be told from the command's.
    checkpoints.capture_in_turn(moment, place);
    {
      const auto command = recorder().watch({id, id_of_turn, turn + 1, "ExecCommand"});
      in_shell(it.command);
    }
    capture(turn++, TurnCheckpointBoundary::after_turn);
    in_shell(it.since);
    ReviewStore all{sessions, nullptr, &checkpoints};
    OpenReview review = all.open(all.scope_of(scope()));
    EXPECT_THAT(reject_file(review, id, "f").remarks, testing::IsEmpty());
    // The text ends without a line break because work.git gives it without the last one. In the
    // last case only the command has staged "his", so the index returns to "4".
    EXPECT_EQ(work.git({"show", ":f"}), "1\n2\n3\n" + it.staged) << it.command;
    work.git({"reset", "-q", "--hard"});
  }
}

// He has staged it with an edit of the turn, whose command has taken it out again. His next commit
// is to have his line alone.
TEST_F(RollbackTest, StagesAgainWhatTheUserHadStagedWithoutTheEdits) {
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("part/file", "agent's\n0");
  record(0, {"part/file", {true, false, "0"}, {true, {}, "agent's\n0"}});
  // The user adds a line below the agent's and stages the whole, so the index has something of
  // both.
  work.write("part/file", "agent's\n0\nhis");
  work.git({"add", "-A"});
  {
    const auto command = recorder(keep_in_turn).watch({id, "t0", 1, "ExecCommand"});
    sleep_for(std::chrono::milliseconds(4 * kClockTick));
    // Takes everything out of the index and leaves the file. The checkpoint right before it still
    // knows what was staged.
    work.git({"reset", "-q"});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // The staged text comes back less the agent's line. The result is a text that was never staged
  // in this form.
  EXPECT_EQ(work.git({"show", ":part/file"}), "0\nhis");
}

// His notes would be in the way of the next merge.
TEST_F(RollbackTest, UnstagesWhatTheCommandsOfARejectedTurnHaveStaged) {
  for (const char* const name : {"chosen", "notes", "staged before"}) work.write(name, "user's");
  work.git({"add", "staged before"});
  // The index has "user's" and the folder more than that, so staging the file anew would put too
  // much into it.
  work.write("staged before", "user's, and more");
  capture(0, TurnCheckpointBoundary::before_turn);
  work.write("new", "agent's");
  record(0, {"new", {}, {.exists = true, .content = "agent's"}});
  {
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    fs::remove(work / "part/file");
    // Stages everything at once: the agent's file, the deletion of part/file, and three files of
    // the user's.
    work.git({"add", "-A"});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  // Marks the file as the user's doing, after the command has staged it.
  reviews.user_writes().take({work / "chosen"});  // he has staged it once more
  work.write("staged since", "user's");
  work.git({"add", "staged since"});
  ReviewStore all{sessions, nullptr, &checkpoints};
  OpenReview review = all.open(all.scope_of(scope()));
  const std::string undo_id = reject_session(review, id, false).undo_id;
  // `notes` is out again, since only the command had staged it. The file that was staged before
  // the turn is there with its earlier text.
  EXPECT_EQ(work.git({"diff", "--cached", "--name-only"}), "chosen\nstaged before\nstaged since");
  EXPECT_EQ(work.git({"show", ":staged before"}), "user's");
  const auto undone = undo(review, id, undo_id, events);
  // Undoing the rejection restores the index as the command has left it, with the deletion among
  // the rest.
  EXPECT_EQ(work.git({"diff", "--cached", "--name-only"}),
            "chosen\nnew\nnotes\npart/file\nstaged before\nstaged since");
  // The undoing can be undone as well, and leads to the same index as the rejection did.
  undo(review, id, undone.undo_id, events);
  EXPECT_EQ(work.git({"diff", "--cached", "--name-only"}), "chosen\nstaged before\nstaged since");
}

// What is staged again when one turn goes isn't anybody's who has staged it just then.
TEST_F(RollbackTest, UnstagesTurnByTurnWhatTheirCommandsHaveStaged) {
  for (const std::uint32_t turn : {0U, 1U}) {
    // Each turn finds another text, so the index shows which command has staged it.
    work.write("notes", "user's " + std::to_string(turn));
    capture(turn, TurnCheckpointBoundary::before_turn);
    {
      const std::string id_of_turn = "t" + std::to_string(turn);
      const auto command = recorder().watch({id, id_of_turn, turn + 1, "ExecCommand"});
      sleep_for(std::chrono::milliseconds(4 * kClockTick));
      work.git({"add", "-A"});
      sleep_for(std::chrono::milliseconds(4 * kClockTick));
    }
    capture(turn, TurnCheckpointBoundary::after_turn);
    save(turn);
    sleep_for(std::chrono::milliseconds(4 * kClockTick));
  }
  rewind("t1", RewindWorkspaceScope::conversation_and_workspace);
  // Turn 0 had staged this text and turn 1 replaced it, so going back over turn 1 alone puts the
  // older one into the index.
  EXPECT_EQ(work.git({"show", ":notes"}), "user's 0");
  // The rewind has just written to the index itself. The pause sets that apart from the next step,
  // which must not take it for something that the user has staged.
  sleep_for(std::chrono::milliseconds(4 * kClockTick));
  rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Before turn 0 the file wasn't staged at all, so it ends up unknown to git but still in the
  // folder.
  EXPECT_EQ(work.git({"status", "--porcelain"}), "?? notes");
}

// What he has put away or staged again since stays so, and no merge is settled by the way.
TEST_F(RollbackTest, LeavesInTheIndexWhatOthersHaveMadeOfItSince) {
  struct Case {
    std::string before, command, since, status;
    std::string in_merge = {};  // a second command; nobody goes back there
  };
  work.git({"config", "user.name", "A"});
  work.git({"config", "user.email", "a@b"});
  // The first line stages a change, and the second only writes a file that git doesn't know.
  const std::string stages = "sed -i s/1/his/ f; git add f", notes = "echo notes > notes";
  std::uint32_t turn = 0;
  // The status has two columns, first the index and then the folder. "M  f" is a staged change,
  // "MM f" one with more on top that isn't staged, and "UU f" an unsettled conflict. An empty text
  // means that nothing differs from the last commit.
  for (const Case& it : std::vector<Case>{
           {stages, "git reset -q", "true", "M  f"},
           {stages, "git reset -q", "sed -i s/4/more/ f", "MM f"},
           {stages, "git reset -q", "git stash -q", ""},
           {stages + "; sed -i s/4/more/ f", "git commit -qam X", "true", ""},
           {stages, "git reset -q", "git stash -q; git stash pop -q", "M  f"},
           {"git rm -q f", "git reset -q", "git checkout -q f", ""},
           {"git rm -q --cached f", "git reset -q", "true", "D  f\n?? f"},
           {notes, "git add -A", "true", "?? notes"},
           {"sed -i s/1/2/ f; git stash -q; sed -i s/1/3/ f; git commit -qam 3; git stash pop -q",
            "echo settled > f; git add f", "true", "UU f"},
           {"git checkout -qb side; sed -i s/1/2/ f; echo > theirs; git add -A; git commit -qm 2; "
            "git checkout -q main; sed -i s/1/3/ f; git commit -qam 3",
            "git merge -q side", "true", "UU f\nA  theirs\n?? notes", notes + "; git add notes"}}) {
    // Each case is played twice, first with a rejection and then by going back, and has to end the
    // same.
    for (const bool goes_back : {false, true}) {
      if (goes_back && !it.in_merge.empty()) continue;
      const auto in_shell = [&](const std::string& line) {
        // The status of the shell isn't looked at, so lines may fail, such as deleting a branch
        // that isn't there.
        run({.program = "bash", .arguments = {"-c", line}, .directory = work.path()});
        sleep_for(std::chrono::milliseconds(4 * kClockTick));
      };
      // Clears away what the case before has left, and commits the four lines once more before the
      // case's own preparation.
      in_shell(
          "git stash clear; rm -f new notes; git checkout -qf main; git branch -qD side; "
          "printf '1\\n2\\n3\\n4\\n' > f; git add f; git commit -qm 1; " +
          it.before);
      const std::string id_of_turn = "t" + std::to_string(turn);
      capture(turn, TurnCheckpointBoundary::before_turn);
      work.write("new", "agent's");
      // Gives the turn one edit on record, so that there is something to reject besides what the
      // command has done.
      record(turn, {"new", {}, {.exists = true, .content = "agent's"}});
      for (const std::string& line : {it.command, it.in_merge}) {
        if (line.empty()) continue;
        const auto command =
            recorder(keep_in_turn).watch({id, id_of_turn, turn + 1, "ExecCommand"});
        in_shell(line);
      }
      capture(turn, TurnCheckpointBoundary::after_turn);
      save(turn++);
      // What the user does after the turn. If he parks the change himself it has to stay parked,
      // though the command was the one to unstage it.
      in_shell(it.since);
      if (goes_back) {
        rewind(id_of_turn, RewindWorkspaceScope::conversation_and_workspace);
      } else {
        ReviewStore all{sessions, nullptr, &checkpoints};
        OpenReview review = all.open(all.scope_of(scope()));
        EXPECT_THAT(reject_session(review, id, false).remarks, testing::IsEmpty());
      }
      // Where the conflict was there before the turn, "UU f" has to come back, though the command
      // had settled it. Where the command has begun the merge, it stays open.
      EXPECT_EQ(work.git({"status", "--porcelain"}), it.status)
          << it.command << "; " << it.since << (goes_back ? ", going back" : "");
      work.git({"reset", "-q", "--hard"});
    }
  }
}

// A session whose turns 0 and 1 are over, and whose next one begins as soon as it's let go.
class WaitingTurn : public RollbackTest, public testing::WithParamInterface<bool> {
 protected:
  // The checkpoints of the two turns make four, and their edits make two operations.
  WaitingTurn() {
    for (const std::uint32_t index : {0U, 1U}) {
      begin(index);
      capture(index, TurnCheckpointBoundary::after_turn);
      save(index);
    }
  }

  // The beginning of a turn only: one checkpoint and one edit, with neither an end nor a stored
  // turn.
  void begin(std::uint32_t index) {
    capture(index, TurnCheckpointBoundary::before_turn);
    record(index, {"gone", {}, {true, false, "x"}});
  }

  std::unique_ptr<Held> try_hold(const std::string&) override {
    struct Waiting : Held {
      explicit Waiting(WaitingTurn& test) : test(test) {}
      // Runs when the engine gives up its hold. The new turn has the ID of the one just retired,
      // so its data can be confused with the old.
      ~Waiting() override { test.begin(1); }
      WaitingTurn& test;
    };
    return std::make_unique<Waiting>(*this);
  }
};

INSTANTIATE_TEST_SUITE_P(Both, WaitingTurn, testing::Bool());

TEST_P(WaitingTurn, KeepsWhatIsItsOwn) {
  if (GetParam()) {
    // The parameter chooses between the two ways in, which have to behave alike.
    rewind("t1");
  } else {
    roll_back("t1");
  }
  const auto left = checkpoints.list(id);
  // Three are the two of t0 and the one that the new t1 has just made. The two of the old t1 are
  // gone.
  ASSERT_EQ(left.size(), 3u);
  // The checkpoint is more than an entry in the list: its ref has to exist and point to its
  // commit. Cleaning up by the turn's ID after the hold is gone would have removed it.
  EXPECT_EQ(git_in(*left[2].snapshot.store, {"rev-parse", *left[2].snapshot.checkpoint_ref}),
            *left[2].snapshot.checkpoint_commit + "\n");
  const OpenReview review =
      reviews.open(reviews.scope_of({.workspace_id = "w", .workspace_path = work.path()}));
  // One operation of t0 and one of the new t1.
  EXPECT_EQ(review.index().sessions.at(id).operations.size(), 2u);
}

// There are no checkpoints of a part of a repository, nor of a folder without git. Those of a whole
// one leave out links that git doesn't know.
class WithoutCheckpoints : public RollbackTest, public testing::WithParamInterface<const char*> {
 protected:
  // The parameter goes on to the fixture as the workspace's folder. The link is never added to
  // git.
  WithoutCheckpoints() : RollbackTest(GetParam()) { fs::create_symlink("part", work / "link"); }

  // With "ExecCommand" the write is only watched, and `from` isn't used. Any other tool leaves a
  // record of both texts.
  void edit(std::uint32_t index, const std::string& tool, const std::string& from,
            const std::string& to) {
    capture(index, TurnCheckpointBoundary::before_turn);
    {
      const auto command =
          tool == "ExecCommand"
              ? recorder().watch({id, "t" + std::to_string(index), index + 1, tool})
              : nullptr;
      work.write("part/file", to);
      // The path is absolute, because the workspace may be the folder `part`, from where
      // "part/file" would lead elsewhere.
      if (!command) record(index, {work / "part/file", {true, false, from}, {true, false, to}});
    }
    capture(index, TurnCheckpointBoundary::after_turn);
    save(index);
  }
  // What the file holds in the end.
  std::string after_rollback_to(const std::string& turn) {
    // A refusal is allowed here, but only for want of a whole checkpoint. The caller sees by the
    // text of the file whether anything has gone back.
    try {
      roll_back(turn);
    } catch (const Failure& failure) {
      EXPECT_THAT(failure.what(), testing::HasSubstr("incomplete kernel checkpoint"));
    }
    return read_file(work / "part/file").value();
  }
};

// Runs each test twice, with a part of the repository as the workspace and with all of it.
INSTANTIATE_TEST_SUITE_P(Both, WithoutCheckpoints, testing::Values("part", nullptr));

TEST_P(WithoutCheckpoints, TakesBackWhatIsOnRecord) {
  edit(0, "Write", "0", "1");
  edit(1, "Edit", "1", "2");
  edit(2, "Write", "2", "3");
  // Two edits on record are undone one after the other, 3 to 2 and 2 to 1. No checkpoint is needed
  // for that.
  EXPECT_EQ(after_rollback_to("t1"), "1");
  // Nobody knows what else a command has done.
  edit(3, "ExecCommand", "1", "4");
  // The strict rollback refuses because of the command in turn 3, and the file keeps "4".
  EXPECT_EQ(after_rollback_to("t0"), "4");
  // The edits go back all the same, if that is enough.
  rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(work / "part/file"), "0");
}

TEST_P(WithoutCheckpoints, LeavesOtherBranchesAlone) {
  edit(0, "Write", "0", "1");
  work.commit();
  work.git({"checkout", "-qb", "feature"});
  // The commit makes the new branch differ from main, where the edit was made.
  work.write("other", "more");
  work.commit();
  // The edit was committed on main, and another branch is checked out now. So the rollback refuses
  // and leaves the file alone.
  EXPECT_THROW(roll_back("t0"), Failure);
  EXPECT_EQ(read_file(work / "part/file"), "1");
  work.git({"checkout", "-q", "main"});
  // Back on the branch of the turn, the same call succeeds.
  EXPECT_EQ(after_rollback_to("t0"), "0");
}

// The user's next commit would have them.
TEST_P(WithoutCheckpoints, LeavesNoEditsStaged) {
  edit(0, "Write", "0", "1");
  work.git({"add", "part/file"});
  EXPECT_EQ(after_rollback_to("t0"), "0");
  // It isn't enough that the file has "0" again, since the index would still hold "1".
  EXPECT_EQ(work.git({"diff", "--cached", "--name-only"}), "");
}

// A command stages his notes, and more of a file than he had chosen. While somebody has the index
// locked, as with a commit's message, a chat doesn't go back by halves.
TEST_P(WithoutCheckpoints, StagesWhatHeHadStaged) {
  // The index gets "chosen" and the folder "later", so the two can be told apart afterwards.
  work.write("part/file", "chosen");
  work.git({"add", "part/file"});
  work.write("part/file", "later");
  work.write("notes", "his");
  // The link would be staged by the command along with the rest, and it's of no use here.
  fs::remove(work / "link");
  // The status alone wouldn't show which text is staged, so the text from the index is added to
  // it.
  const auto look = [&] {
    return work.git({"status", "--porcelain"}) + work.git({"show", ":part/file"});
  };
  const std::string before = look();
  // The first turn is rejected and the second gone back over, both from the same starting point.
  for (std::uint32_t turn = 0; turn < 2; ++turn) {
    capture(turn, TurnCheckpointBoundary::before_turn);
    work.write("part/new", "agent's");
    record(turn, {work / "part/new", {}, {true, {}, "agent's"}});
    {
      const auto command =
          recorder().watch({id, "t" + std::to_string(turn), turn + 1, "ExecCommand"});
      work.git({"add", "-A"});
    }
    capture(turn, TurnCheckpointBoundary::after_turn);
    save(turn);
    if (turn == 0) {
      ReviewStore all{sessions, nullptr, &checkpoints};
      OpenReview review = all.open(all.scope_of(scope()));
      EXPECT_THAT(reject_session(review, id, false).remarks, testing::IsEmpty());
    } else {
      const std::string staged = look();
      // Git itself takes this file for a sign that somebody else is writing to the index.
      work.write(".git/index.lock", "");
      const auto go_back = [&] {
        return rewind("t1", RewindWorkspaceScope::conversation_and_workspace);
      };
      EXPECT_THROW(go_back(), Failure);
      fs::remove(work / ".git/index.lock");
      // After the refusal the index is untouched, so the rewind can simply be asked for again.
      EXPECT_EQ(look(), staged);
      const std::string undo_id(go_back()["undoSnapshotId"].text().value());
      EXPECT_EQ(look(), before);
      // The same holds for the way back, which can be gone once more.
      const auto undo = [&] {
        return rewind(undo_id, RewindWorkspaceScope::conversation_and_workspace);
      };
      work.write(".git/index.lock", "");
      // The way back doesn't refuse but names the index as left. The same ID works again once the
      // lock is gone.
      EXPECT_EQ(undo()["unrestoredFiles"], JsonArray{"git index"});
      fs::remove(work / ".git/index.lock");
      undo();
      EXPECT_EQ(look(), staged);
      // Here the turn's work is back in place, so the comparison below doesn't apply.
      continue;
    }
    EXPECT_EQ(look(), before);
  }
}

TEST_P(WithoutCheckpoints, TakesBackWhatIsAccepted) {
  const auto scope = reviews.scope_of({.workspace_id = "w", .workspace_path = place});
  // Saves and cleans up at once, so that only what an accepted edit leaves behind for good is at
  // hand later.
  const auto accept = [&] {
    OpenReview review = reviews.open(scope);
    accept_session(review, id);
    review.save_and_clean();
  };
  edit(0, "Write", "0", "1");
  accept();
  edit(1, "Write", "1", "2");
  // Only turn 1 has an open edit. The one below is accepted already and goes back all the same.
  EXPECT_EQ(after_rollback_to("t1"), "1");
  EXPECT_EQ(after_rollback_to("t0"), "0");

  edit(2, "Write", "0", "1");
  accept();
  // Takes away the texts that the records refer to, so the edit can't be taken back from them.
  fs::remove_all(reviews.directory_of(scope) / "blobs");
  if (!GetParam()) return;  // a checkpoint has it
  // Refused as a whole, so the turn is still there for the next line, where the chat goes back
  // without the files.
  EXPECT_THROW(rewind("t2", RewindWorkspaceScope::conversation_and_workspace), Failure);
  EXPECT_EQ(rewind("t2")["retiredTurnIds"], JsonArray{"t2"});
}

TEST_P(WithoutCheckpoints, FollowsAFileThatTheUserRenamesBetweenTwoEdits) {
  // The record says that the file had three lines before, though it really had "0". The result
  // expected below can therefore only come from the records.
  edit(0, "Write", "1\n2\n3\n", "first\n2\n3\n");
  fs::rename(work / "part/file", work / "part/renamed");
  // Tells the records about the new name, as the second edit is recorded under that one.
  reviews.follow_file(work / "part/file", work / "part/renamed");
  capture(1, TurnCheckpointBoundary::before_turn);
  work.write("part/renamed", "first\n2\nsecond\n");
  record(
      1,
      {work / "part/renamed", {true, false, "first\n2\n3\n"}, {true, false, "first\n2\nsecond\n"}});
  capture(1, TurnCheckpointBoundary::after_turn);
  save(1);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Both edits go, the last line's and the first's, and the user's name for the file stays.
  EXPECT_EQ(read_file(work / "part/renamed"), "1\n2\n3\n") << write_json(done);
}

// The edits are on record at the new place alone once they have come back there.
TEST_P(WithoutCheckpoints, TakesAFileHomeThatACommandHasMoved) {
  fs::remove(work / "link");
  for (const bool is_rejected : {false, true}) {
    // Writes the file anew in each round, so what the round before has left in it doesn't matter.
    edit(0, "Write", "1\n2\n3\n", "first\n2\n3\n");
    capture(1, TurnCheckpointBoundary::before_turn);
    {
      const auto command = recorder().watch({id, "t1", 2, "ExecCommand"});
      fs::rename(work / "part/file", work / "part/moved");
    }
    capture(1, TurnCheckpointBoundary::after_turn);
    save(1);
    // The user goes on at the new place, after the command has moved the file.
    work.write("part/moved", "first\n2\n3\nhis\n");
    if (is_rejected) {
      OpenReview review = open_review();
      const std::string undo = reject_session(review, id, false).undo_id;
      review.save_and_clean();
      // Undoing the rejection puts the edits back at part/moved. The namespace is written out
      // because the ID beside it is called undo as well.
      brask::undo(review, id, undo, events);
    }
    const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
    // The file is at its first name again, without the edit and with the line that was added
    // elsewhere.
    EXPECT_EQ(read_file(work / "part/file"), "1\n2\n3\nhis\n") << write_json(done);
    EXPECT_FALSE(fs::exists(work / "part/moved"));
  }
}

// No time says that he has removed it after the command.
TEST_P(WithoutCheckpoints, BringsNothingBackThatTheUserHasRemoved) {
  edit(0, "Write", "0", "1");
  // The command's write isn't on record, which gives the engine a reason to look for the file in
  // what was kept before.
  edit(1, "ExecCommand", "1", "2");
  fs::remove(work / "part/file");
  try {
    // Refusing is as good as going back here. All that counts is that the deleted file isn't there
    // afterwards.
    rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  } catch (const Failure&) {
  }
  EXPECT_FALSE(fs::exists(work / "part/file"));
}

// No commit goes back, no branch, no tag, and nothing that was parked. Who does as the answer says
// has all of it again.
TEST_P(WithoutCheckpoints, TellsHowTheRepositoryGetsBackWhatItHad) {
  const auto in_shell = [&](const std::string& line) {
    // Runs in the workspace, which may be the folder `part`. Every line has to succeed, so advice
    // that doesn't work fails the test.
    const Output output = run({.program = "bash", .arguments = {"-ec", line}, .directory = place});
    EXPECT_TRUE(output.status.success()) << line << output.errors;
    return output.text;
  };
  // Sets up what is to be lost: a plain tag, a branch at the first commit, a second commit on main
  // and a tag with a message.
  in_shell(
      "export GIT_{AUTHOR,COMMITTER}_NAME=A GIT_{AUTHOR,COMMITTER}_EMAIL=a@b; git tag v1; "
      "git branch idea; echo 2 > $(git rev-parse --show-toplevel)/part/more; git add :/part; git "
      "commit -qm 2; git tag -am Notes v2");
  const std::string names = "git for-each-ref refs/heads refs/tags", before = in_shell(names);
  capture(0, TurnCheckpointBoundary::before_turn);
  {
    const auto command = recorder().watch({id, "t0", 1, "ExecCommand"});
    // Parks two changes, sets main back by one commit, deletes the branch, and moves one tag
    // before it deletes the other.
    in_shell(
        "export GIT_{AUTHOR,COMMITTER}_NAME=A GIT_{AUTHOR,COMMITTER}_EMAIL=a@b; "
        "for text in 1 2; do echo $text > $(git rev-parse --show-toplevel)/part/file; "
        "git stash -q; done; git reset -q --hard HEAD~1; git branch -D idea; git tag -f v1 v2; "
        "git tag -d v2");
  }
  sleep_for(std::chrono::milliseconds(2 * kClockTick));  // as long as a model thinks at the least
  work.write("part/file", "1");
  record(0, {work / "part/file", {true, false, "0"}, {true, false, "1"}});
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_TRUE(done["gitHeadThen"].text()) << write_json(done);
  std::vector<std::string> told;
  for (const auto& [member, reason] : *done["unrestoredReasons"].object()) {
    const std::string name(member);
    if (!name.starts_with("git ")) continue;
    // A stash entry's name goes on with its message, which is cut off. Where ": WIP" isn't found
    // the whole name is kept.
    told.push_back(name.substr(0, name.find(": WIP")));
    const std::string why(*reason.text());
    // The command stands between the first two quotes of the reason.
    const std::size_t begin = why.find('"') + 1;
    const std::string line = why.substr(begin, why.find('"', begin) - begin);
    // The stash lines are only looked at. Applying them would bring back changes that the turn
    // itself has made and parked.
    if (line.starts_with("git stash")) {
      EXPECT_THAT(line, testing::StartsWith("git stash apply"));
    } else {
      in_shell(line);
    }
  }
  EXPECT_THAT(told, testing::ElementsAre("git branch: idea", "git branch: main", "git stash@{0}",
                                         "git stash@{1}", "git tag: v1", "git tag: v2"));
  // With each line carried out, every branch and tag is at its old commit again.
  EXPECT_EQ(in_shell(names), before);
  // The folder fits the commit that main has returned to, so the advice for it has also brought
  // part/more back.
  EXPECT_EQ(in_shell("git status --porcelain :/part"), "");
}

// It goes with the turns, and may be all that the model would know of them.
TEST_F(RollbackTest, RefusesWhereItCantReadWhatTheModelHad) {
  save(0);
  const fs::path session = *sessions.find_directory(id, scope()) / id;
  // Puts a plain file with senseless text where the session keeps what the model had.
  std::ofstream(session / "snapshots") << "damaged";
  EXPECT_THAT([&] { rewind("t0"); },
              testing::ThrowsMessage<Failure>(testing::HasSubstr("Cannot read")));
  // The refusal has to come before anything is deleted, so the stored turn is still there.
  EXPECT_TRUE(fs::exists(session / "turns/turn-0000.json"));
}

// The first turn has removed the file, and that was taken back.
TEST_P(WithoutCheckpoints, KnowsAFileThatHasComeBack) {
  const auto run = [&](std::uint32_t index, const std::string& line) {
    capture(index, TurnCheckpointBoundary::before_turn);
    const TurnOfTool by{id, "t" + std::to_string(index), index + 1, "ExecCommand"};
    {
      // The line goes to keep_lost_by before it's run, so a file that it names can be kept in
      // time.
      auto all = recorder();
      const auto command = all.watch(by);
      const auto losses = all.keep_lost_by(by, {line, ""});
      brask::run({.program = "sh", .arguments = {"-c", line}, .directory = place});
    }
    capture(index, TurnCheckpointBoundary::after_turn);
    save(index);
  };
  // Relative to the workspace, so both variants mean the same file.
  const fs::path file = GetParam() ? "file" : "part/file";
  run(0, "rm " + file.string());
  rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(place / file), "0");
  // The new text comes from a command and not from an edit on record.
  run(1, "python3 -c 'open(\"" + file.string() + "\", \"w\").write(\"1\")'");
  run(2, "rm " + file.string());
  rewind("t2", RewindWorkspaceScope::conversation_and_workspace);
  // The file was removed twice, first with "0" and then with "1". What comes back has to be what
  // the second removal took, and not what was kept the first time.
  EXPECT_EQ(read_file(place / file), "1");
  // Git doesn't know this file, so "0" isn't in any commit.
  work.write("part/other", "0");
  // Overwrites one file and moves another in the same line. In the folder `part` the parent path
  // is empty, and the name is just "other".
  run(3, "echo 1 >" + (file.parent_path() / "other").string() + "; mv " + file.string() + " moved");
  rewind("t3", RewindWorkspaceScope::conversation_and_workspace);
  EXPECT_EQ(read_file(work / "part/other"), "0");
}

// The user may have undone a part of that by hand.
TEST_F(RollbackTest, TakesBackALineThatTheUserHasPutBackToAnEarlierEdit) {
  capture(0, TurnCheckpointBoundary::before_turn);
  // Leaves three records, 0 to 1, 1 to 2 and 2 to 3.
  for (const char* text : {"1", "2", "3"}) {
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    const FileState before = look(work / "part/file");
    work.write("part/file", text);
    record(0, {"part/file", before, look(work / "part/file")});
  }
  capture(0, TurnCheckpointBoundary::after_turn);
  save(0);
  sleep_for(std::chrono::milliseconds(2 * kClockTick));
  // The user returns to what the first edit has left. The last record doesn't fit the file any
  // more, but the first one does.
  work.write("part/file", "1");
  const Json done = rewind("t0", RewindWorkspaceScope::conversation_and_workspace);
  // Only the step from "1" to "0" is left to undo. Nothing of "2" or "3" may come back on the way.
  EXPECT_EQ(read_file(work / "part/file"), "0") << write_json(done);
}

}  // namespace
}  // namespace brask
