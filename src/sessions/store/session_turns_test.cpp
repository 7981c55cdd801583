/*
 * Runs SessionTurns on real files in a temporary directory and checks the turn files and the
 * session metadata that result. The application reports on a turn through save, the engine through
 * a receipt and end, and save_external is for turns stored without the application. All of them
 * share one store and one event bus, so a test steers the outcome by the order of its calls, by
 * liveness callbacks and by files that it writes or damages itself. Where another process is
 * needed, a second store or a lock held by the test plays its part.
 */
#include "sessions/store/session_turns.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/history/session_tree.h"
#include "agent/turn/session_meta.h"
#include "base/async/cancel.h"
#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/json_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "sessions/records/background_delivery.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/retired_turns.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/stored_sessions.h"
#include "sessions/store/turn_files.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

constexpr auto kInProgress = TurnStatus::inprogress;
constexpr auto kCompleted = TurnStatus::completed;

class SessionTurnsTest : public testing::Test {
 protected:
  // A turn made here begins at 1000 and has no end time unless the test sets one. Its id follows
  // from the index, so index 1 gives "t1", the id that receipts and the list of retired turns have
  // to name.
  static DialogTurnData turn(std::uint64_t index, TurnStatus status, std::string text = "Hello") {
    DialogTurnData turn{.turn_id = "t" + std::to_string(index),
                        .turn_index = index,
                        .session_id = "s1",
                        .start_time = 1000,
                        .status = status};
    turn.user_message.content = std::move(text);
    return turn;
  }

  void save(DialogTurnData turn) { turns.save(std::move(turn), {}, events); }
  // Plays the engine: the receipt is saved first, and only then is end called with the history
  // tree. The receipt stays behind, so a turn whose first save comes later can still be found
  // complete.
  void complete(std::uint64_t index, std::uint64_t at) {
    const EngineSession engine = store.engine_sessions().of("s1");
    TurnReceipt end = TurnReceipt::of("s1", "t" + std::to_string(index), {});
    end.ended_at_ms = at;
    end.save(engine);
    turns.end(end, SessionTree::open(engine.history(), {}), {}, events);
  }

  bool end_left_turns() { return turns.end_left_turns(store.catalog({})); }
  SessionMetadata session() { return store.find_metadata("s1").value(); }
  // Reads the turn file directly and not through turns.load, which may itself end a turn and write
  // it.
  DialogTurnData stored(std::uint64_t index) {
    return read_turn_file(session_turn_path(directory, "s1", index)).value().turn;
  }

  // The order of these members matters. They are built from top to bottom, later ones out of
  // earlier ones, and destroyed in reverse, so the store and the turns are gone before the
  // temporary directory is.
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const fs::path directory = files / "sessions/workspaces/default";
  const EventBus events{64};
  const WorkspaceStore workspaces{roots};
  SessionStore store{workspaces};
  SessionTurns turns{store};
};

TEST_F(SessionTurnsTest, BringASessionAboutAndKeepItsMetadataUpToDate) {
  EventBus::Receiver receiver = events.subscribe();
  auto first = turn(0, kInProgress, " Mend the build \nplease");
  first.agent_type = "coder";
  first.model_rounds.resize(1);
  first.model_rounds[0].text_items.resize(3);
  first.model_rounds[0].tool_items.resize(1);
  save(first);
  EXPECT_EQ(session().session_name, "Mend the build");
  EXPECT_EQ(session().agent_type, "coder");
  // One message of the user and one for each of the three text items. The tool item isn't among
  // them; it goes into tool_call_count.
  EXPECT_EQ(session().message_count, 4);
  EXPECT_EQ(session().last_turn->status, kInProgress);

  // The same turn again counts once.
  first.model_rounds[0].text_items.resize(1);
  first.status = kCompleted;
  first.end_time = 5000;
  save(first);
  auto second = turn(1, kCompleted);
  second.end_time = 4000;
  second.user_message.metadata = {{"backgroundDelivery",
                                   {{"schemaVersion", 1},
                                    {"source", "scheduled_job"},
                                    {"taskId", "backup"},
                                    {"runId", second.turn_id}}}};
  save(second);
  EXPECT_EQ(session().custom("lastBackgroundDelivery")["taskId"], "backup");
  EXPECT_EQ(session().turn_count, 2);
  // Turn 0 now has its user message and one text, turn 1 its user message alone: 2 + 1. If the
  // first save of turn 0 were not taken off again, its 4 would still be in the sum.
  EXPECT_EQ(session().message_count, 3);
  EXPECT_EQ(session().tool_call_count, 1);
  // The latest end counts, 5000 of turn 0 and not 4000 of turn 1, whereas the last turn goes by
  // the index.
  EXPECT_EQ(session().last_finished_at, 5000);
  EXPECT_EQ(session().last_turn->turn_id, "t1");

  int created = 0;
  while (receiver.try_take()) ++created;
  EXPECT_EQ(created, 1);
}

// Else it would go with the archive when somebody empties that.
TEST_F(SessionTurnsTest, BringAChatBackFromTheArchive) {
  save(turn(0, kInProgress));
  store.set_archived("s1", {}, true);
  // Turn 0 is known already, so saving it again is no new message, and the scheduled run after it
  // is new but not typed by the user. Neither brings the session back; turn 2 does.
  save(turn(0, kCompleted));
  auto daily = turn(1, kInProgress, "Look at the logs");
  daily.user_message.metadata = {{kScheduledRun, true}};
  save(daily);
  EXPECT_EQ(session().status, SessionStatus::archived);
  save(turn(2, kInProgress, "One more thing"));
  EXPECT_EQ(session().status, SessionStatus::active);
}

// As when the user opens a project whose folder he has renamed.
TEST_F(SessionTurnsTest, FollowASessionThatMovesWhileTheyWait) {
  save(turn(0, kCompleted));
  const fs::path now = directory.parent_path() / "renamed";
  fs::create_directory(now);
  // Held so that the save looks the session up under its old directory and then has to wait; the
  // sleep gives it time to get there. The rename must come before the release, and the release
  // before join, which would otherwise wait for a task that waits for this very lock.
  auto lock = std::optional(store.stored().metadata.lock(directory));
  Task<> saving = spawn([&] { turns.save_external(turn(1, kCompleted), {}); });
  sleep_for(std::chrono::milliseconds(20));
  fs::rename(directory / "s1", now / "s1");
  lock.reset();
  saving.join();
  EXPECT_FALSE(fs::exists(directory / "s1"));
  EXPECT_EQ(turns.load("s1", {}).size(), 2u);
}

// The application can't tell of turns that it doesn't store. Each ending counts once, so it doesn't
// come back when the user has seen it.
TEST_F(SessionTurnsTest, AreUnreadWhenTheyEndWithoutTheApplication) {
  save(turn(0, kCompleted));
  EXPECT_EQ(session().unread_completion, std::nullopt);
  const auto store_one = [&](std::uint64_t index, TurnStatus status) {
    turns.save_external(turn(index, status), {});
    return session().unread_completion.value_or("");
  };
  EXPECT_EQ(store_one(1, kInProgress), "");
  EXPECT_EQ(store_one(1, kCompleted), "completed");
  EXPECT_EQ(session().custom("unreadCompletionTarget")["turnId"], "t1");
  SessionMetadata seen = session();
  seen.unread_completion.reset();
  store.save_metadata(seen, UiSessionMetadataFields{UiSessionMetadataField::unread_completion}, {},
                      events);
  // The same completion once more: turn 1 was complete on disk already, so nothing has ended now
  // and the mark stays cleared. Turns 2 and 3 end for the first time and set it again.
  EXPECT_EQ(store_one(1, kCompleted), "");
  EXPECT_EQ(store_one(2, TurnStatus::error), "error");
  EXPECT_EQ(store_one(3, TurnStatus::cancelled), "interrupted");
}

// A window that hasn't heard of it may still save them.
TEST_F(SessionTurnsTest, StayAwayWhenTakenBackUnlessTheyRunAgain) {
  save(turn(0, kCompleted));
  const fs::path retired = RetiredTurns::path(directory / "s1");
  write_json_file(retired, RetiredTurns{{"t1"}});
  const auto is_stored = [&] { return fs::exists(session_turn_path(directory, "s1", 1)); };
  save(turn(1, kCompleted));
  EXPECT_FALSE(is_stored());
  bool runs = true;
  turns.add_liveness([&](const auto&, const auto&) { return runs; });
  // While the turn runs, its save gets through in spite of the list. The completed save after it
  // gets through as well, though nothing runs any more, because the turn file is there by then.
  save(turn(1, kInProgress));
  runs = false;
  save(turn(1, kCompleted));
  EXPECT_EQ(stored(1).status, kCompleted);

  // Without the file the same save is refused again, so having run once doesn't take t1 off the
  // list.
  fs::remove(session_turn_path(directory, "s1", 1));
  save(turn(1, kCompleted));
  EXPECT_FALSE(is_stored());
  replace_file(retired, "{");
  save(turn(1, kCompleted));
  EXPECT_TRUE(is_stored());
  EXPECT_FALSE(fs::exists(retired));
  // A stem lacks only the last extension. This matches the damaged list, set aside under a longer
  // name, and not a file called retired-turns.json, whose stem is retired-turns.
  const auto is_kept = [](const fs::path& file) { return file.stem() == "retired-turns.json"; };
  EXPECT_TRUE(std::any_of(fs::directory_iterator(directory / "s1"), {}, is_kept));
}

// What is added to and taken from the metadata for each saved turn has to come to the
// same as counting all of them, in whatever order they come.
TEST_F(SessionTurnsTest, CountTheSameOneByOneAndAllTogether) {
  struct Step {
    std::uint64_t index;
    TurnStatus status;
    std::uint64_t end_time;
    std::size_t texts;
    DialogTurnKind kind = DialogTurnKind::user_dialog;
  };
  // The steps cover what could upset a running sum: a turn saved again with more texts, an index
  // skipped and filled later, a greatest end time that is withdrawn, and a turn that becomes a
  // local command.
  const Step steps[] = {{0, kInProgress, 0, 0},
                        {0, kCompleted, 9000, 2},
                        {2, kCompleted, 3000, 1},  // the one before it comes late
                        {1, kCompleted, 2000, 1},
                        {0, kCompleted, 1000, 5},
                        {2, kCompleted, 4000, 0, DialogTurnKind::local_command}};
  for (const Step& step : steps) {
    auto saved = turn(step.index, step.status);
    saved.kind = step.kind;
    if (step.end_time != 0) saved.end_time = step.end_time;
    saved.model_rounds.resize(1);
    saved.model_rounds[0].text_items.resize(step.texts);
    save(saved);
  }
  EXPECT_EQ(session().turn_count, 3);
  // Turn 0 ends up with 5 texts and its user message, turn 1 with one text and turn 2 with none.
  EXPECT_EQ(session().message_count, 6 + 2 + 1);
  // The greatest end was 9000, and 3000 once turn 0 had been saved anew with 1000. As a local
  // command turn 2 still counts as a turn and a message, but neither its 4000 nor its place as the
  // last turn counts, which leaves 2000 and t1.
  EXPECT_EQ(session().last_finished_at, 2000);
  EXPECT_EQ(session().last_turn->turn_id, "t1");
}

// The engine and the application both report on a turn, and neither waits for the other.
TEST_F(SessionTurnsTest, StayCompleteOnceTheEngineSaysSo) {
  save(turn(0, kInProgress));
  complete(0, 7000);
  EXPECT_EQ(stored(0).end_time, 7000);
  EXPECT_EQ(session().last_turn->status, kCompleted);
  EXPECT_EQ(session().last_finished_at, 7000);
  // Dropped as a whole, its text included, since the stored turn has ended.
  save(turn(0, kInProgress, "Late"));
  EXPECT_EQ(stored(0).user_message.content, "Hello");

  complete(1, 500);  // before anything of the turn was saved
  // The receipt that complete left behind makes this a completed turn, although the save says that
  // it runs. The receipt's 500 lies before the start at 1000, so the end is raised to 1000.
  save(turn(1, kInProgress));
  EXPECT_EQ(stored(1).status, kCompleted);
  EXPECT_EQ(stored(1).end_time, 1000);  // not before it began

  save(turn(2, TurnStatus::error));
  // An ending that is stored already stands: the engine's completion doesn't replace the error.
  complete(2, 8000);
  EXPECT_EQ(stored(2).status, TurnStatus::error);
}

// It gets long results cut, and saves the turn again when the user has rated it, say.
TEST_F(SessionTurnsTest, LoseNothingWhenTheApplicationSavesWhatItWasShown) {
  DialogTurnData whole = turn(0, kCompleted);
  whole.model_rounds.resize(1);
  const std::string text(40'000, 'x');
  // The long text is the whole result of one call and lies in an array within an object in the
  // other, so a save has to restore what was cut at the top as well as deeper down.
  whole.model_rounds[0].tool_items = {
      {.id = "a", .tool_result = ToolResultData{.result = text, .result_for_assistant = "short"}},
      {.id = "b",
       .tool_result = ToolResultData{.result = {{"code", 0}, {"lines", JsonArray{text, "end"}}}}}};
  save(whole);
  const auto results = [&](const DialogTurnData& turn) {
    std::string all;
    for (const ToolItemData& item : turn.model_rounds[0].tool_items) {
      all += write_record(*item.tool_result);
    }
    return all;
  };
  const std::string before = results(stored(0));
  auto shown = turns.load("s1", {}).at(0);
  EXPECT_LT(results(shown).size(), before.size());
  shown.others.set("rating", 5);
  save(shown);
  // The save brought the cut results along, yet the stored ones are kept and only the rating is
  // taken over. Storing them as they were shown would lose the long text for good.
  EXPECT_EQ(results(stored(0)), before);
  EXPECT_EQ(*stored(0).others.find("rating"), 5);

  // Other results take their place.
  shown.model_rounds[0].tool_items[0].tool_result->result = "new";
  save(shown);
  EXPECT_EQ(stored(0).model_rounds[0].tool_items[0].tool_result->result, "new");
}

// A window shows only the end of a long turn.
TEST_F(SessionTurnsTest, KeepTheRoundsBeforeThoseThatAWindowSaves) {
  const auto with_rounds = [](std::string_view ids, TurnStatus status = kCompleted) {
    // Each character becomes the id of a round with one text, so "abc" stands for three rounds
    // and, with the user's own, four messages.
    DialogTurnData turn = SessionTurnsTest::turn(0, status);
    for (const char id : ids) {
      turn.model_rounds.push_back({.id = std::string(1, id), .text_items = {{.content = "Hi"}}});
    }
    return turn;
  };
  const auto rounds = [&] {
    std::string ids;
    for (const ModelRoundData& round : stored(0).model_rounds) ids += round.id;
    return ids;
  };
  save(with_rounds("abcde", kInProgress));
  save(with_rounds("defg"));
  // The first saved round, d, is found among the stored ones. What stands before it, a to c, is
  // kept, and the rest comes from the save.
  EXPECT_EQ(rounds(), "abcdefg");
  EXPECT_EQ(session().message_count, 1 + 7);
  // In the middle and at the end its word holds, and so it does for an answer that was begun anew.
  save(with_rounds("ceX"));
  // Here c is the round that is found, so a and b stay. From there on the save is taken as it is:
  // d, f and g go, and X comes in.
  EXPECT_EQ(rounds(), "abceX");
  // Neither y nor z is stored, so nothing tells where they would join on, and they replace all the
  // rounds.
  save(with_rounds("yz"));
  EXPECT_EQ(rounds(), "yz");

  // Their calls tell which they are when the engine has stored them under ids of its own.
  DialogTurnData told = with_rounds("123");
  for (ModelRoundData& round : told.model_rounds) round.tool_items = {{.id = "call" + round.id}};
  save(told);
  DialogTurnData shown = with_rounds("bc");
  shown.model_rounds[0].tool_items = {{.id = "call2"}};
  save(shown);
  // Round b has the call that stored round 2 has, so it takes the place of that one, and only
  // round 1 before it is kept.
  EXPECT_EQ(rounds(), "1bc");

  // One that runs again has none of its former rounds, whatever their ids.
  const EngineSession engine = store.engine_sessions().of("s1");
  turns.add_liveness([](const auto&, const auto&) { return true; });
  turns.begin(turn(0, kInProgress), SessionTree::open(engine.history(), {}), {}, events);
  save(with_rounds("z", kInProgress));
  EXPECT_EQ(rounds(), "z");
}

TEST_F(SessionTurnsTest, AreSettledOnlyWhenNobodyIsAtWorkOnThem) {
  save(turn(0, kInProgress));
  {
    SessionStore other(workspaces);  // as of another process; the first one still lives
    SessionTurns other_turns(other);
    EXPECT_EQ(other_turns.load("s1", {}).at(0).status, kInProgress);
    other_turns.save(turn(1, kInProgress), {}, events);
    turns.add_liveness([](const auto&, const auto& turn_id) { return turn_id == "t0"; });
    // The callback doesn't vouch for t1, but the other store that saved it still exists, so
    // neither load nor end_left_turns may end it.
    EXPECT_EQ(turns.load("s1", {}).at(1).status, kInProgress);
    EXPECT_FALSE(end_left_turns());
  }
  // A list of chats tells of it, though nobody has opened this one.
  EXPECT_TRUE(end_left_turns());
  EXPECT_EQ(session().last_turn->status, TurnStatus::cancelled);
  // Only t1, whose store is gone, was cancelled. The callback still vouches for t0.
  const auto settled = turns.load("s1", {});
  EXPECT_EQ(settled.at(0).status, kInProgress);
  EXPECT_EQ(settled.at(1).status, TurnStatus::cancelled);
  EXPECT_EQ(session().last_turn->status, TurnStatus::cancelled);
  EXPECT_THAT(turns.load("s1", {}, 1).at(0).turn_id, "t1");
  // Here a limit of 0 gives no turns, unlike LastTurns, where 0 stands for all.
  EXPECT_THAT(turns.load("s1", {}, 0), ElementsAre());
}

TEST_F(SessionTurnsTest, AreEndedOnDiskOnlyByWhoMayWriteThere) {
  save(turn(0, kCompleted));
  const fs::path journal = directory / "s1" / "session-revert.json";
  const auto make_old = [](const fs::path& file) {
    fs::last_write_time(file, fs::last_write_time(file) - std::chrono::hours(1));
  };
  // Writes the turn file past turns.save and dates it an hour back. Calling it again puts turn 1
  // back in progress after a step that has ended it on disk.
  const auto leave = [&](const std::string& more = "") {  // as a process that is gone
    const fs::path file = session_turn_path(directory, "s1", 1);
    replace_file(file, R"({"turnId":"t1","turnIndex":1,"sessionId":"s1","status":"inprogress")" +
                           more + "}");
    make_old(file);
  };
  // The load has to come first, since it is what may write the ending; the second word then tells
  // whether that reached the disk. "cancelled inprogress" is an ending that is shown but not
  // stored.
  const auto shown_and_stored = [&] {
    const TurnStatus shown = turns.load("s1", {}).at(1).status;
    return std::string(to_word(shown)) + " " + std::string(to_word(stored(1).status));
  };
  // With this schema_version the turn is left as it is, both in what is shown and on disk.
  leave(R"(,"schema_version":3)");
  EXPECT_EQ(shown_and_stored(), "inprogress inprogress");
  leave();
  {
    const auto held = try_lock_session(directory, "s1");
    EXPECT_EQ(shown_and_stored(), "inprogress inprogress");
  }
  // The user takes turns back, and none of them runs.
  replace_file(journal, "{}");
  EXPECT_EQ(shown_and_stored(), "cancelled inprogress");
  // An hour-old journal no longer keeps the ending from being written.
  make_old(journal);
  EXPECT_EQ(shown_and_stored(), "cancelled cancelled");
  fs::remove(journal);

  const EngineSession engine = store.engine_sessions().of("s1");
  // A receipt decides how the turn ended, so it is completed and not cancelled. When the receipt
  // can't be read, as further below, the turn counts as cancelled again.
  TurnReceipt::of("s1", "t1", {TerminalStatus::completed, "Done."}).save(engine);
  leave();
  EXPECT_EQ(shown_and_stored(), "completed completed");
  replace_file(TurnReceipt::path(engine, "t1"), "{");
  leave();
  EXPECT_EQ(shown_and_stored(), "cancelled cancelled");
}

TEST_F(SessionTurnsTest, CanBeLookedAtWhileTheyRunWhoeverWritesThere) {
  turns.add_liveness([](const auto&, const auto&) { return true; });
  save(turn(0, kCompleted));
  save(turn(1, kInProgress));
  const MetadataFiles elsewhere;  // as of another process
  const auto writing = elsewhere.lock(directory);
  // The lock is held until the test is over, so a load that waited for it would hang. The time
  // limit turns that into a failure.
  const auto shown = within(std::chrono::seconds(60), [&] { return turns.load("s1", {}); });
  ASSERT_TRUE(shown);
  EXPECT_EQ(shown->at(1).status, kInProgress);
}

// A daemon may die when it has written a turn and not yet the metadata.
TEST_F(SessionTurnsTest, AreCountedByWhoeverReadsThemNext) {
  save(turn(0, kCompleted));
  auto second = turn(1, kCompleted);
  // Writes the turn file alone, so the metadata still says 1 until the next reader compares the
  // two.
  write_session_turn(directory, second);
  EXPECT_EQ(session().turn_count, 1);
  turns.load_window("s1", {}, LastTurns{1});
  EXPECT_EQ(session().turn_count, 2);
  EXPECT_EQ(session().last_turn->turn_id, "t1");

  // No other turn of an external agent may begin before the last one has ended.
  auto external = turn(2, kInProgress);
  external.agent_type = "acp:omp";
  save(external);
  external.status = kCompleted;
  write_session_turn(directory, external);
  // The metadata still has turn 2 in progress, which would keep t3 from beginning. Its ending is
  // found in the turn file, the metadata follows, and t3 gets the next index.
  EXPECT_EQ(turns.place_of("s1", {}, "t3").index, 3);
  EXPECT_EQ(session().last_turn->status, kCompleted);

  // One that can't be read may be mended yet, and keeps its place.
  replace_file(session_turn_path(directory, "s1", 2), "{");
  EXPECT_EQ(turns.place_of("s1", {}, "t3").index, 3);
}

TEST_F(SessionTurnsTest, GoWhereTheirSessionIs) {
  const SessionScope worktree{.workspace_path = "/worktree", .project_workspace_path = "/project"};
  // The session is filed under its project. The save below names the worktree without the project
  // and still has to find the session there, instead of beginning a second one under the
  // worktree's own path.
  store.create_session(worktree, {.session_id = "s1"}, events);
  turns.save(turn(0, kCompleted), {.workspace_path = "/worktree"}, events);
  EXPECT_EQ(store.list_sessions(worktree).size(), 1);
  EXPECT_EQ(store.list_sessions({.workspace_path = "/worktree"}).size(), 0);
}

TEST_F(SessionTurnsTest, AreNotSavedWhileSomeoneElseHoldsTheSession) {
  save(turn(0, kCompleted));
  // The save doesn't wait for this lock but fails at once, and the stored turn stays as it was.
  const auto held = try_lock_session(directory, "s1");
  EXPECT_EQ(failure_of([&] { save(turn(0, kCompleted, "Other")); }),
            "Cannot lock turn for persistence: session is already open for writing");
  EXPECT_EQ(stored(0).user_message.content, "Hello");
}

TEST_F(SessionTurnsTest, GiveASessionItsTitle) {
  const auto chinese = [](int characters) {
    std::string text;
    while (characters-- > 0) text += "长";
    return text;
  };
  // Titles are cut by characters and not by bytes: 60 of these three-byte ones stay whole, and the
  // 61st is replaced by dots. The original text goes before the content. An image gives a title
  // only if its data URL is of an image type, and a list of images with a wrong element, such as
  // the 7, counts for nothing.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"content":" First line \nsecond"})", "First line"},
      {R"({"content":"x","metadata":{"original_text":"Typed"}})", "Typed"},
      {R"({"content":")" + chinese(60) + R"("})", chinese(60)},
      {R"({"content":")" + chinese(61) + R"("})", chinese(60) + "..."},
      {R"({"content":[" ",{"type":"image","dataUrl":"data:image/png;base64,AA"}]})", "[Image]"},
      {R"({"content":[{"type":"image","dataUrl":"data:text/plain,AA"}]})", "New Session"},
      {R"({"content":"","images":[{"imagePath":"/a.png"}]})", "[Image]"},
      {R"({"content":"","images":[{"imagePath":"/a.png"},7]})", "New Session"},
      {R"({"content":""})", "New Session"},
  };
  int number = 0;
  for (const auto& [message, title] : cases) {
    auto saved = parse_record<DialogTurnData>(R"({"turnId":"t","userMessage":)" + message + "}");
    // A session of its own for each message, since they all have the same turn id and would
    // otherwise be saves of one turn.
    saved.session_id = "s" + std::to_string(number++);
    turns.save(saved, {}, events);
    EXPECT_EQ(store.find_metadata(saved.session_id)->session_name, title) << message;
  }
}

// As on a full disk.
TEST_F(SessionTurnsTest, CanBeReadWhereTheirRepairFails) {
  save(turn(0, kInProgress));
  fs::remove(directory / ".index.lock");
  // A directory in the place of the lock file can't be opened for writing, so the index can't be
  // locked to settle turn 0. The load has to give the turn nevertheless.
  fs::create_directory(directory / ".index.lock");
  EXPECT_EQ(turns.load("s1", {}, std::nullopt).size(), 1u);
}

}  // namespace
}  // namespace brask
