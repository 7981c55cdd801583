/*
 * Runs a SessionStore against real files in a temporary directory: sessions are made, listed,
 * renamed, archived, deleted, branched and moved, while other processes, crashes and damaged files
 * get in the way. Each test has a fixture of its own. A second SessionStore over the same
 * workspaces plays another process, since what it learns of the first one's sessions comes from
 * the disk. Events pile up in the receiver until heard() takes them, so a test calls it once to
 * drop the earlier ones before it looks for new ones. Many tests also look below the store, at its
 * index, its records and the engine's directories, and so depend on the layout on disk.
 */
#include "sessions/store/session_store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "agent/turn/turn_lock.h"
#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/atomic_write_json.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/time/wall_clock.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/session_branch.h"
#include "sessions/store/session_state.h"
#include "sessions/store/stored_sessions.h"
#include "settings/earlier_layouts.h"
#include "settings/workspace_directories.h"
#include "ssh/saved_connections.h"
#include "workspaces/catalog/opened_workspaces.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

class SessionStoreTest : public testing::Test {
 protected:
  // The members are built before this body runs, so `directory` is worked out while the project's
  // folder is still missing. The folder matters later: a session may go over to another workspace
  // once its own is gone.
  SessionStoreTest() { fs::create_directory(files / "project"); }

  SessionMetadata create(SessionStore& store, const std::string& name,
                         const SessionScope& scope = {}) {
    return store.create_session(scope, {.session_name = name}, events);
  }

  Json index_of(const fs::path& directory) {
    return read_json_file(directory / "index.json").value_or(Json());
  }

  // Keeps the order of the list, so ElementsAre checks the sorting too, and UnorderedElementsAre
  // is for tests where the order says nothing.
  static std::vector<std::string> names(const std::vector<SessionMetadata>& sessions) {
    std::vector<std::string> names;
    for (const auto& session : sessions) names.push_back(session.session_name);
    return names;
  }

  // What has been emitted since the last time: "created Plan".
  std::vector<std::string> heard() {
    std::vector<std::string> heard;
    while (const auto received = receiver.try_take()) {
      const HostEvent& event = *std::get<0>(*received);
      // Takes what follows the last dash of the event's name. Without a dash rfind() gives npos,
      // and npos + 1 is 0, so the whole name stays. An event whose payload has no session name
      // ends in a space, as in "deleted ".
      heard.push_back(event.name.substr(event.name.rfind('-') + 1) + " " +
                      std::string(event.payload["sessionName"].text().value_or("")));
    }
    return heard;
  }

  // The order of these members counts. `roots` needs `files`, `directory` needs `roots`, the
  // receiver subscribes to `events`, and `store` and `turns` refer to what stands before them.
  // They are destroyed the other way round, so the temporary directory goes last, after all that
  // may still write there.
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  // Nobody opens "w1" in `workspaces`. The tests name it together with the path, and the store has
  // to remember from that where the id leads.
  const SessionScope scope{.workspace_id = "w1", .workspace_path = files / "project"};
  const fs::path directory = local_workspace_sessions_dir(roots, files / "project");
  const EventBus events{64};
  EventBus::Receiver receiver = events.subscribe();
  WorkspaceStore workspaces{roots};
  SessionStore store{workspaces};
  SessionTurns turns{store};
};

TEST_F(SessionStoreTest, KeepsTheSessionsOfAWorkspaceAndAnIndexOfThem) {
  const auto plan = create(store, " Plan ", scope);
  const auto draft = create(store, "", scope);
  EXPECT_EQ(draft.session_name, "New Session");
  EXPECT_EQ(plan.project_workspace_id, "w1");
  EXPECT_THAT(heard(), ElementsAre("created Plan"));  // nobody sees the draft yet
  EXPECT_THAT(names(store.list_sessions(scope)), ElementsAre("Plan"));

  // Once more the same, whatever else is asked for.
  const SessionMetadata again{.session_id = plan.session_id, .session_name = "Other"};
  EXPECT_EQ(store.create_session(scope, again, events).session_name, "Plan");

  // A title of its own turns the draft into a session that users see. It comes first in the list
  // since it was changed last. The index has counted both from the start.
  EXPECT_EQ(store.rename_session(draft.session_id, "Second", {}), "Second");
  EXPECT_THAT(names(store.list_sessions(scope)), ElementsAre("Second", "Plan"));
  const Json index = index_of(directory);
  EXPECT_EQ(index["metadata_file_count"], Json(2));
  EXPECT_EQ(index["sessions"].array()->size(), 2);

  store.delete_session(plan.session_id, {}, events);
  store.delete_session(plan.session_id, {}, events);
  // The queue was emptied after the two sessions were made, so this also shows that neither asking
  // for an existing id, nor the rename, nor the second deletion is announced.
  EXPECT_THAT(heard(), ElementsAre("deleted "));
  EXPECT_EQ(store.find_metadata(plan.session_id), std::nullopt);
  EXPECT_EQ(index_of(directory)["metadata_file_count"], Json(1));
  EXPECT_EQ(failure_of([&] { store.rename_session(plan.session_id, "x", scope); }),
            "Session not found: '" + plan.session_id + "'");
}

// Another window may still show it, and save what it knows of it.
TEST_F(SessionStoreTest, BringsBackNoSessionThatAnotherProcessHasDeleted) {
  SessionStore other{workspaces};
  SessionMetadata plan = create(store, "Plan", scope);
  other.delete_session(plan.session_id, {}, events);
  EXPECT_TRUE(store.was_deleted(plan.session_id));
  // Four ways to write are tried in turn: the whole record, one field of a record without a time
  // of creation, a turn, and the permission mode. Each would have to make the session's directory
  // again, and none may.
  store.save_metadata(plan, std::nullopt, scope, events);
  plan.created_at = 0;
  store.save_metadata(plan, UiSessionMetadataFields{UiSessionMetadataField::session_name}, scope,
                      events);
  turns.save({.turn_id = "t", .session_id = plan.session_id, .timestamp = 1}, scope, events);
  save_permission_mode(store, plan.session_id, scope, "ask");
  EXPECT_FALSE(fs::exists(directory / plan.session_id));

  // Asking for the id expressly is different: it begins the session anew. The same turn that was
  // dropped above, with the same early timestamp, is then kept.
  store.create_session(scope, {.session_id = plan.session_id}, events);
  turns.save({.turn_id = "t", .session_id = plan.session_id, .timestamp = 1}, scope, events);
  EXPECT_EQ(turns.load(plan.session_id, scope).size(), 1u);
}

// That process was killed before it had removed the conversation.
TEST_F(SessionStoreTest, RemovesWhatIsLeftOfADeletedSession) {
  const std::string id = create(store, "Plan", scope).session_id;
  store.delete_session(id, {}, events);
  const EngineSession left = store.engine_sessions().of(id);
  // Puts a history back under the deleted id, dated `ago` before now, lets the store clean up, and
  // tells whether the file is still there.
  const auto write = [&](std::chrono::hours ago) {
    fs::create_directories(left.history().parent_path());
    // The stream is a temporary and closes at the end of this statement. Were it still open, its
    // late flush would set the file's time again and undo the next line.
    std::ofstream(left.history()) << "a secret";
    fs::last_write_time(left.history(), fs::file_time_type::clock::now() - ago);
    store.finish_deletions();
    return fs::exists(left.history());
  };
  EXPECT_FALSE(write(std::chrono::hours(1)));
  // Minus one hour dates the file an hour ahead, so it is younger than the deletion. What was
  // written after a deletion doesn't belong to the deleted session and has to stay.
  EXPECT_TRUE(write(std::chrono::hours(-1))) << "somebody goes on under that id";
}

// What people paste into a chat gets into its title as well.
TEST_F(SessionStoreTest, ShowsNothingOfAChatToOtherUsers) {
  const auto session = create(store, "my key is 123", scope);
  save_permission_mode(store, session.session_id, scope, "read_only");
  int count = 0;
  for (const auto& entry : fs::recursive_directory_iterator(directory)) {
    // Empty files are left out, for they tell nothing of the chat, whoever may read them.
    if (!entry.is_regular_file() || entry.file_size() == 0) continue;
    ++count;
    EXPECT_EQ(entry.status().permissions(), fs::perms::owner_read | fs::perms::owner_write)
        << entry.path();
  }
  // Keeps the test from passing because the loop found nothing to look at. The number has to
  // change when the store begins to write another file with content here.
  EXPECT_EQ(count, 3);
}

// The end of its last turn makes the application save that turn.
TEST_F(SessionStoreTest, BringsNoDeletedSessionBackForALateSave) {
  // Taken before any session is made, so the turn is older than both deletions below. That age is
  // what marks it as a late save.
  const auto start = static_cast<std::uint64_t>(unix_milliseconds());
  DialogTurnData turn{.turn_id = "t1", .timestamp = start};
  // Once deleted directly, and once by way of the archive. Both ways have to leave behind what is
  // needed to refuse the late save.
  for (const bool archived : {false, true}) {
    SessionMetadata session = create(store, "Plan", scope);
    turn.session_id = session.session_id;
    turns.save(turn, scope, events);
    if (archived) {
      store.set_archived(session.session_id, scope, true);
      store.delete_archived(scope, events);
    } else {
      store.delete_session(session.session_id, scope, events);
    }
    // Drops the events of the creation and the deletion, so that what is heard below could come
    // only from the two late saves.
    heard();
    turns.save(turn, scope, events);
    store.save_metadata(session, {}, scope, events);
    EXPECT_THAT(heard(), ElementsAre());
    EXPECT_FALSE(fs::exists(directory / session.session_id));
  }

  // Who goes on talking there has a new session.
  turn.timestamp = start + 60'000;
  // The id is still that of the session deleted last, but the turn is now dated one minute after
  // `start`, later than the deletion. So it counts as something newly said and makes a session,
  // the only one in the list.
  turns.save(turn, scope, events);
  EXPECT_EQ(store.list_sessions(scope).size(), 1u);
}

// The one that saves waits for the one that deletes, and goes on the moment it may.
TEST_F(SessionStoreTest, BringsNoSessionBackForASaveThatWaits) {
  // Which task gets the lock first is up to the scheduler, so one round would prove little.
  for (int i = 0; i < 10; ++i) {
    const SessionMetadata session = create(store, "Plan", scope);
    // Holding the lock lines both tasks up behind it. The pauses give the deletion time to queue
    // before the save comes, though they can't guarantee it. In either order the directory has to
    // be gone at the end: a save that comes first is deleted, and one that comes later is refused.
    auto lock = std::optional(store.stored().metadata.lock(directory));
    Task<> deletion = spawn([&] { store.delete_session(session.session_id, scope, events); });
    sleep_for(std::chrono::milliseconds(5));
    Task<> save = spawn([&] { store.save_metadata(session, {}, scope, events); });
    sleep_for(std::chrono::milliseconds(5));
    lock.reset();
    deletion.join();
    save.join();
    EXPECT_FALSE(fs::exists(directory / session.session_id));
  }
}

// It would bring half of the chat back.
TEST_F(SessionStoreTest, DeletesNoSessionThatAnotherWindowIsTakingBack) {
  const std::string id = create(store, "Plan", scope).session_id;
  const auto engine = store.engine_sessions().of(id);
  // The lock on turns is a file in this directory, so the directory has to be there before
  // somebody can hold it.
  fs::create_directories(engine.notes());
  auto going_back = try_lock_turns(engine);
  // The deletion waits for the lock instead of giving up, so it needs a task of its own; called
  // here it would block the test, which holds the lock. After 50 ms the session has to be still
  // complete, and it goes once the lock is released.
  Task<> deletion = spawn([&] { store.delete_session(id, scope, events); });
  sleep_for(std::chrono::milliseconds(50));
  EXPECT_TRUE(store.find_metadata(id));
  going_back.reset();
  deletion.join();
  EXPECT_FALSE(store.find_metadata(id));
  EXPECT_FALSE(fs::exists(engine.directory()));
}

// Nobody can say then whether another window is at work there.
TEST_F(SessionStoreTest, DeletesNoSessionWhoseLockFails) {
  const std::string id = create(store, "Plan", scope).session_id;
  const auto engine = store.engine_sessions().of(id);
  // A directory stands where the lock file belongs, so locking fails for another reason than that
  // somebody holds it. The store mustn't take this for a free session: it throws before it removes
  // anything, and the same call succeeds once the obstacle is gone.
  fs::create_directories(engine.notes() / "turn.lock");
  EXPECT_THROW(store.delete_session(id, scope, events), std::exception);
  EXPECT_TRUE(store.find_metadata(id));
  fs::remove(engine.notes() / "turn.lock");
  store.delete_session(id, scope, events);
  EXPECT_FALSE(store.find_metadata(id));
}

// The daemon that began to delete it may have died. Who ends what helpers have left running finds
// them with the engine.
TEST_F(SessionStoreTest, ForgetsTheRestOfASessionBeforeTheEngineDoes) {
  const std::string id = create(store, "Plan", scope).session_id;
  const auto engine = store.engine_sessions().of(id);
  fs::create_directories(engine.helpers());
  // Plays a deletion that got halfway: the session's own directory is gone, the engine's is still
  // there. The next delete_session() has to finish the work although it finds no record, and has
  // to call the forgetters before it removes the engine's part.
  fs::remove_all(directory / id);
  bool was_there = false;
  store.when_deleted([&](const std::string&) { was_there = fs::exists(engine.helpers()); });
  store.delete_session(id, scope, events);
  EXPECT_TRUE(was_there);
  EXPECT_FALSE(fs::exists(engine.directory()));
}

TEST_F(SessionStoreTest, KeepsTheSessionsOfAWorktreeWithThoseOfItsProject) {
  const std::string project = open_workspace_path(workspaces, files / "project").id;
  fs::create_directory(files / "tree");
  const std::string tree = open_workspace_path(workspaces, files / "tree").id;
  CatalogUpdate update = workspaces.begin_catalog_update();
  // Makes the second folder a worktree of the first. The change counts only after commit(), so the
  // session is made after that.
  update.catalog.find(tree)->worktree = {{"isMain", false}, {"mainWorkspaceId", project}};
  update.commit();

  // Only the id of the worktree is given. Its path comes from the catalog, and so does the
  // project, in whose directory the session is then kept and not in one of the worktree's own.
  const auto session = create(store, "Plan", {.workspace_id = tree});
  EXPECT_EQ(session.workspace_path, files / "tree");
  EXPECT_EQ(session.project_workspace_id, project);
  EXPECT_EQ(index_of(directory)["sessions"].array()->size(), 1u);
  EXPECT_THAT(names(store.list_sessions({.workspace_path = files / "tree"})), ElementsAre("Plan"));
}

TEST_F(SessionStoreTest, LosesNoSessionWhenSeveralProcessesWriteAtOnce) {
  constexpr int kEach = 20;
  // Each creation reads the index, adds one entry and writes it back. If two stores did that at
  // once, one entry would be lost, and fewer than 40 would be left at the end.
  SessionStore other(workspaces);  // shares no lock with the first but those on files
  const auto fill = [&](SessionStore& into) {
    for (int at = 0; at < kEach; ++at) create(into, "Plan", scope);
  };
  auto first = spawn([&] { fill(store); });
  auto second = spawn([&] { fill(other); });
  first.join();
  second.join();
  EXPECT_EQ(index_of(directory)["sessions"].array()->size(), 2 * kEach);
  EXPECT_EQ(index_of(directory)["metadata_file_count"], Json(2 * kEach));
}

TEST_F(SessionStoreTest, MakesADamagedIndexAnew) {
  create(store, "First", scope);
  create(store, "Second", scope);
  // Three kinds of damage: text that breaks off, an index without its count, and one whose count
  // is 0 while it lists a session that has no directory. The last two parse well, so checking the
  // syntax isn't enough.
  for (const char* damaged : {"{\"sessions\":[", R"({"schema_version":1,"sessions":[]})",
                              R"({"metadata_file_count":0,"sessions":[{"sessionId":"gone"}]})"}) {
    atomic_write_serialized(directory / "index.json", damaged);
    // Making and deleting a third session forces the index to be written twice. "First" and
    // "Second" have to be in it again afterwards, so 2 is right in each round.
    store.delete_session(create(store, "Third", scope).session_id, scope, events);
    EXPECT_EQ(index_of(directory)["sessions"].array()->size(), 2) << damaged;
  }
}

TEST_F(SessionStoreTest, MakesDamagedMetadataAnew) {
  const auto plan = create(store, "Plan", scope);
  turns.save({.turn_id = "t0",
              .session_id = plan.session_id,
              .agent_type = "Plan",
              .user_message = {{.content = "Where is the key?"}}},
             scope, events);
  const fs::path metadata = directory / plan.session_id / "metadata.json";
  const auto damage = [&](const char* text) {
    atomic_write_serialized(metadata, text);
    // A new store is asked, since the first may still remember what the record said before it was
    // damaged.
    return SessionStore(workspaces).list_sessions(scope);
  };
  // The record is empty, but the index still knows the title.
  EXPECT_THAT(names(damage("")), ElementsAre("Plan"));

  // Without an index the turns tell what they know.
  fs::remove(directory / "index.json");
  const auto from_turns = damage("[1");
  // Now the title is made from the first message of the user, and the number of turns and the
  // agent come from the turns as well. The "Plan" below is the agent of the turn, not the lost
  // title.
  ASSERT_THAT(names(from_turns), ElementsAre("Where is the key?"));
  EXPECT_EQ(from_turns[0].turn_count, 1u);
  EXPECT_EQ(from_turns[0].agent_type, "Plan");
  EXPECT_EQ(store.rename_session(plan.session_id, "Key", scope), "Key");
  std::vector<std::string> kept;
  for (const auto& file : fs::directory_iterator(metadata.parent_path())) {
    if (file.path().filename().string().starts_with("metadata.json.unreadable")) {
      kept.push_back(*read_file(file));
    }
  }
  // What couldn't be read is kept beside the new record. The empty text of the first damage shows
  // up as a single newline, as writing it ended it with one.
  EXPECT_THAT(kept, testing::Contains("\n"));
}

// A process may die between the change of a session and that of the index.
TEST_F(SessionStoreTest, BelievesTheSessionsAndNotTheIndex) {
  const auto plan = create(store, "Plan", scope);
  const std::string old = *read_file(directory / "index.json");
  create(store, "Other", scope);
  // The index from before the second session was made comes back. It is well formed and only out
  // of date, so the store has to compare it with the directories to find "Other".
  atomic_write_serialized(directory / "index.json", old);
  EXPECT_THAT(names(SessionStore(workspaces).list_sessions(scope)),
              UnorderedElementsAre("Plan", "Other"));

  fs::remove(directory / "index.json");
  fs::rename(directory / plan.session_id, directory / ".deleted-1");  // as while it is deleted
  // A directory that is about to be deleted still has a record in it. It mustn't be taken for a
  // session when the index is built anew.
  EXPECT_THAT(names(store.list_sessions(scope)), ElementsAre("Other"));
  EXPECT_EQ(index_of(directory)["sessions"].array()->size(), 1u);
}

TEST_F(SessionStoreTest, SeesAtOnceWhatOthersHaveChanged) {
  // Without a scope both go to the default workspace, which is why its directory is asked for by
  // the id "default" below.
  const std::string id = create(store, "Plan").session_id;
  create(store, "Talk");
  const auto shown = [&] { return names(store.list_sessions({})); };
  EXPECT_THAT(shown(), UnorderedElementsAre("Plan", "Talk"));
  SessionStore other(workspaces);
  other.rename_session(id, "Idea", {});
  EXPECT_THAT(shown(), UnorderedElementsAre("Idea", "Talk"));
  // Removes the directory behind the store's back and leaves the index as it was, so the list
  // can't rely on the index alone.
  fs::remove_all(other.storage_directory({.workspace_id = "default"}, id));
  EXPECT_THAT(shown(), ElementsAre("Talk"));
}

TEST_F(SessionStoreTest, GoesOnFromWhatWasSaidInAnotherSession) {
  const auto plan = create(store, "Plan", scope);
  create(store, "Plan (3)", scope);
  // The indexes have gaps, as in a conversation from which turns were removed. A branch at "t5"
  // takes t2 and t5, numbers them anew as 0 and 1, and leaves t7 out.
  for (const std::uint64_t index : {2, 5, 7}) {
    DialogTurnData turn{.turn_id = "t" + std::to_string(index),
                        .turn_index = index,
                        .session_id = plan.session_id,
                        .status = TurnStatus::inprogress};
    turns.save(std::move(turn), scope, events);
  }
  const auto fork = branch_session(store, turns, plan.session_id, {}, " t5 ", events);
  // The number follows the highest one in use, not the count of sessions: "Plan (3)" exists, so
  // the branch is 4, although 1 and 2 are free. The spaces around the turn's id don't matter.
  EXPECT_EQ(fork.session_name, "Plan (4)");
  const auto forked = turns.load(fork.session_id, scope);
  ASSERT_EQ(forked.size(), 2u);
  EXPECT_EQ(forked[1].turn_id, "t5");
  EXPECT_EQ(forked[1].turn_index, 1u);
  EXPECT_EQ(forked[1].status, TurnStatus::cancelled);  // it goes on only where it began

  save_permission_mode(store, fork.session_id, scope, "read_only");
  // Without a turn the branch goes up to the last one, here "t5" at its new index 1. The
  // permission mode goes along.
  const auto copy = branch_session(store, turns, fork.session_id, scope, {}, events);
  EXPECT_EQ(stored_permission_mode(*session_state_file(store, copy.session_id, scope)),
            "read_only");
  // The number is replaced and not added to: the base title stays "Plan", so a branch of "Plan
  // (4)" isn't called "Plan (4) (1)".
  EXPECT_EQ(copy.session_name, "Plan (5)");
  EXPECT_EQ(copy.turn_count, 2u);
  EXPECT_EQ(copy.custom("forkOrigin"), Json({{"sessionId", fork.session_id},
                                             {"turnId", "t5"},
                                             {"turnIndex", 1},
                                             {"baseTitle", "Plan"}}));
  EXPECT_EQ(failure_of([&] { branch_session(store, turns, plan.session_id, scope, "t9", events); }),
            "Turn 't9' not found in session '" + plan.session_id + "'");

  // Nothing is left of one that fails.
  const auto count = [&] {
    return std::distance(fs::directory_iterator(directory), fs::directory_iterator());
  };
  const auto before = count();
  fs::remove(directory / ".index.lock");
  // With a directory in the place of the lock file the index can't be locked, so the branch fails
  // on its way. `before` has counted the lock file, and the directory that replaces it counts as
  // one too, so any difference is something left over.
  fs::create_directory(directory / ".index.lock");
  EXPECT_THROW(branch_session(store, turns, plan.session_id, scope, {}, events), Failure);
  EXPECT_EQ(count(), before);
}

TEST_F(SessionStoreTest, PutsSessionsIntoTheArchive) {
  const auto plan = create(store, "Plan", scope);
  const auto draft = create(store, "", scope);
  const auto other = create(store, "Other", scope);
  std::string told;
  // When this is called the session has to be gone already. Otherwise somebody could forget what
  // belongs to a session that can still be opened.
  store.when_deleted([&](const std::string& id) {
    told += store.find_metadata(id) ? "forgotten too early" : "forgotten";
  });
  for (const char* part : {"engine, ", "queue, "}) {
    store.add_closer([&told, part](const std::string&) {
      told += part;
      // Nothing needs to be held while the session is closed; a closer that keeps others out would
      // return an object that lives as long as that.
      return nullptr;
    });
  }
  // The draft isn't counted, since users don't see it; for that reason it is still there at the
  // end. The second call finds both archived already.
  EXPECT_EQ(store.archive_all(scope, events), 2u);
  EXPECT_EQ(store.archive_all(scope, events), 0u);
  store.set_archived(plan.session_id, {}, false);
  heard();
  const auto engine = store.engine_sessions().of(other.session_id);
  fs::create_directories(engine.notes());
  {
    // Where delete_session() waits for whoever is at work, delete_archived() passes over such a
    // session and doesn't count it. The lock ends with this block, so the next call can take the
    // session.
    const auto turn = try_lock_turns(engine);  // of another process
    EXPECT_EQ(store.delete_archived(scope, events), 0u);
  }
  // The closers had run before the lock was tried, the last one added first, but nothing was
  // forgotten since the session stays. exchange() empties the text for the second attempt.
  EXPECT_EQ(std::exchange(told, ""), "queue, engine, ")
      << "all that is kept of it stays with the chat";
  EXPECT_EQ(store.delete_archived(scope, events), 1u);
  EXPECT_EQ(told, "queue, engine, forgotten");
  EXPECT_THAT(heard(), ElementsAre("deleted "));
  EXPECT_THAT(names(store.list_sessions(scope)), ElementsAre("Plan"));
  EXPECT_TRUE(store.find_metadata(draft.session_id));
  EXPECT_EQ(index_of(directory)["metadata_file_count"], Json(2));
}

// Each is kept from other windows until it is gone, which takes a descriptor.
TEST_F(SessionStoreTest, DeletesMoreArchivedSessionsThanItMayOpenFiles) {
  constexpr std::size_t kFiles = 256;
  // All are copies of one real record and get ids of their own below. The original isn't archived
  // and stays, so exactly 256 sessions are to be deleted.
  std::vector<SessionMetadata> many(kFiles, create(store, "Plan", scope));
  for (std::size_t i = 0; i < kFiles; ++i) {
    many[i].session_id = "s" + std::to_string(i);
    many[i].status = SessionStatus::archived;
    // Each session gets a place for its lock, without which there might be nothing to hold open
    // and nothing to run out of.
    fs::create_directories(store.engine_sessions().of(many[i].session_id).notes());
  }
  const MetadataFiles elsewhere;  // as of another process
  {
    const auto writing = elsewhere.lock(directory);
    // Writes all records at once below the store, which spares making and archiving 256 sessions
    // one by one. The directory has to be locked for this, as by any process that writes there.
    elsewhere.write(directory, many);
  }
  rlimit before{};
  ::getrlimit(RLIMIT_NOFILE, &before);
  // The process has some files open already, so 256 descriptors can't be enough for 256 locks held
  // at once. Only the soft limit is lowered: a process without privileges couldn't raise the hard
  // one again.
  const rlimit few{.rlim_cur = kFiles, .rlim_max = before.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &few);
  std::size_t deleted = 0;
  // Catches an exception here, so that the old limit is set again before the test goes on.
  EXPECT_NO_THROW(deleted = store.delete_archived(scope, events));
  ::setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(deleted, kFiles);
}

TEST_F(SessionStoreTest, KeepsTheTitleThatTheUserHasGiven) {
  const auto plan = create(store, "Plan", scope);
  EXPECT_EQ(store.suggest_title(plan.session_id, " Better ", scope), "Better");
  // "[Image]" stands for a message without words and is no title. It replaces nothing, and for a
  // session that doesn't exist it gives the default name below, without a failure.
  EXPECT_EQ(store.suggest_title(plan.session_id, "[Image]", scope), "Better");
  EXPECT_EQ(store.rename_session(plan.session_id, "Mine", scope), "Mine");
  EXPECT_EQ(store.suggest_title(plan.session_id, "Worse", scope), "Mine");
  EXPECT_EQ(store.suggest_title("gone", "[Image]", scope), "New Session");

  // Older versions stopped at the picture that a conversation began with.
  const auto turn = [&](std::uint64_t index, const char* message) {
    auto turn = parse_record<DialogTurnData>(message);
    turn.session_id = "old";
    turn.turn_index = index;
    turns.save(turn, scope, events);
  };
  turn(0, R"({"turnId":"a","userMessage":{"content":"","images":[{"imagePath":"/a.png"}]}})");
  turn(1, R"({"turnId":"b","userMessage":{"content":"What is this?"}})");
  // Saving a turn made the session, and its first message has only a picture. When a title is
  // suggested now, the first message with words is used, which is that of the second turn.
  EXPECT_EQ(store.find_metadata("old")->session_name, "[Image]");
  EXPECT_EQ(store.suggest_title("old", "[Image]", scope), "What is this?");
}

TEST_F(SessionStoreTest, FindsTheDirectoryOfAWorkspaceFromWhatIsKnownOfIt) {
  create(store, "Plan", scope);
  // This store has seen nothing so far. That "w1" leads to the project's directory it can know
  // only from what the first one wrote down.
  SessionStore later(workspaces);
  EXPECT_THAT(names(later.list_sessions({.workspace_id = "w1"})), ElementsAre("Plan"));
  EXPECT_THAT(names(later.list_sessions({.workspace_path = files / "project/"})),
              ElementsAre("Plan"));
  // The path of the project decides, not that of the worktree, so the worktree's folder needn't
  // exist.
  EXPECT_THAT(names(later.list_sessions({.workspace_path = "/project of a worktree",
                                         .project_workspace_path = files / "project"})),
              ElementsAre("Plan"));
  EXPECT_THAT(later.list_sessions({}), ElementsAre());

  // A connection leads to one machine, which needn't be named again.
  SessionScope remote{
      .workspace_path = "/srv", .remote_connection_id = "c1", .remote_ssh_host = "devbox"};
  create(later, "Far", remote);
  // Only the connection is left to tell the machine. It has to be enough for the store that made
  // the session and also for the first one, which learns of it from the disk.
  remote.remote_ssh_host.reset();
  EXPECT_THAT(names(later.list_sessions(remote)), ElementsAre("Far"));
  EXPECT_THAT(names(store.list_sessions(remote)), ElementsAre("Far")) << "in the first window";

  // Without a path there is a bucket, whose name is safe whatever the id is.
  create(later, "Odd", {.workspace_id = "../odd"});
  EXPECT_THAT(names(later.list_sessions({.workspace_id = "../odd"})), ElementsAre("Odd"));
  EXPECT_TRUE(fs::is_directory(files / "sessions/workspaces/id-8746f668ebda8e5b"));
}

TEST_F(SessionStoreTest, GoesAlongWithAProjectThatHasMoved) {
  // The path is made canonical first, since the temporary directory may itself lie behind a
  // symbolic link, and then two spellings of one folder would be mixed.
  const fs::path before = fs::canonical(files / "project"), now = before.string() + " there";
  const std::string id = open_workspace_path(workspaces, before).id;
  const std::string plan = create(store, "Plan", {.workspace_path = before}).session_id;
  fs::rename(before, now);
  // The old path still works, as a link to the new one. So three ways lead to one project: the new
  // path, the old one and the id, and each has to find the session, before and after the project
  // is opened at its new place.
  fs::create_directory_symlink(now, before);
  const SessionScope scopes[] = {
      {.workspace_path = now}, {.workspace_path = before}, {.workspace_id = id}};
  for (const bool is_opened : {false, true}) {
    if (is_opened) open_workspace_path(workspaces, now);
    for (const SessionScope& scope : scopes) {
      EXPECT_THAT(names(store.list_sessions(scope)), ElementsAre("Plan"));
      EXPECT_TRUE(store.find_native(plan, scope));
    }
  }
  // It has been opened there before anybody knew that it is the same.
  EXPECT_TRUE(store.find_native(plan, {.workspace_id = "new id", .workspace_path = now}));
}

// Nobody can know that a folder was renamed, but whoever goes on in another one says so.
TEST_F(SessionStoreTest, GoesOnElsewhereWhenItsFolderIsGone) {
  const std::string old = files / "project", renamed = files / "renamed", other = files / "other";
  const std::string plan = create(store, "Plan", scope).session_id;
  const std::string draft = create(store, "Draft", scope).session_id;
  fs::create_directory(other);
  const SessionScope to_renamed{.workspace_id = "w2", .workspace_path = renamed};
  const SessionScope to_other{.workspace_id = "w3", .workspace_path = other};
  // Does what somebody does who wants to speak in the session: settle() may first take it over to
  // the scope, then find_native() fails if it still belongs elsewhere. An empty text means that
  // there was no failure.
  const auto is_refused = [&](const SessionScope& scope) {
    store.settle(plan, scope);
    return !failure_of([&] { store.find_native(plan, scope); }).empty();
  };
  // The session's folder is still there, so settle() leaves it where it is, and the other
  // workspace can't have it.
  EXPECT_TRUE(is_refused(to_other));
  fs::rename(old, renamed);
  EXPECT_FALSE(store.settle(plan, scope));  // it may come back
  // The folder is gone and another workspace asks, so the session moves there. From then on it has
  // an existing folder again, which is why the third workspace is refused below.
  EXPECT_FALSE(is_refused(to_renamed));
  EXPECT_EQ(store.find_metadata(plan)->workspace_path, renamed);
  EXPECT_EQ(store.find_metadata(plan)->workspace_id, "w2");
  EXPECT_TRUE(is_refused(to_other));
  // A branch belongs to the workspace that asks for it, while the draft it comes from stays with
  // the old folder. No other "Draft (n)" exists, so the number is 1.
  EXPECT_EQ(branch_session(store, turns, draft, to_renamed, {}, events).workspace_path, renamed);
  EXPECT_THAT(names(store.list_sessions(to_renamed)), UnorderedElementsAre("Plan", "Draft (1)"));
  EXPECT_THAT(names(store.list_sessions(scope)), ElementsAre("Draft"));
}

TEST_F(SessionStoreTest, BelongsToItsConnectionWhateverBecomesOfThat) {
  SavedConnections connections(roots);
  const auto save = [&](const char* id, const char* host) {
    connections.put({.id = id, .host = host}, {});
  };
  const auto at = [](const char* connection, const char* host) {
    return SessionScope{
        .workspace_path = "/app", .remote_connection_id = connection, .remote_ssh_host = host};
  };
  const auto listed = [&](const SessionScope& scope) { return names(store.list_sessions(scope)); };
  save("one", "box");
  save("two", "box");
  const std::string plan = create(store, "One", at("one", "box")).session_id;
  create(store, "Two", at("two", "box"));
  EXPECT_THAT(listed(at("one", "box")), ElementsAre("One"));
  // The two connections lead to one host and one path, yet each archives and deletes only its own.
  // The list shows archived sessions too, so "Two" is still in it.
  EXPECT_EQ(store.archive_all(at("two", "box"), events), 1u);
  EXPECT_EQ(store.delete_archived(at("one", "box"), events), 0u);
  EXPECT_THAT(listed(at("two", "box")), ElementsAre("Two"));

  // The machine gets another address.
  save("one", "new box");
  // The session is found by the connection's id, although its record still names the old host.
  // settle() mustn't lose it when it brings that up to date.
  EXPECT_THAT(listed(at("one", "new box")), ElementsAre("One"));
  store.settle(plan, at("one", "new box"));
  EXPECT_THAT(listed(at("one", "new box")), ElementsAre("One"));

  // The connection is deleted, and others lead there. One leads to another machine behind that
  // host.
  connections.note_machine({.id = "one", .host = "new box"}, "machine");
  connections.forget("one");
  save("apart", "new box");
  connections.note_machine({.id = "apart", .host = "new box"}, "another");
  EXPECT_THAT(listed(at("apart", "new box")), ElementsAre());
  connections.forget("apart");
  save("three", "new box");
  save("four", "new box");
  store.set_archived(plan, {}, true);
  // Nothing says that "three" or "four" leads to another machine, so both may show the session.
  EXPECT_THAT(listed(at("three", "new box")), ElementsAre("One"));
  // Showing it isn't owning it: a connection that merely leads to the same place deletes nothing.
  // Only after settle() has given the session to "four" does it vanish from "three", and "four"
  // may delete it.
  EXPECT_EQ(store.delete_archived(at("three", "new box"), events), 0u);
  EXPECT_TRUE(store.find_native(plan, at("four", "new box")));
  store.settle(plan, at("four", "new box"));
  EXPECT_THAT(listed(at("three", "new box")), ElementsAre());
  EXPECT_EQ(store.delete_archived(at("four", "new box"), events), 1u);
}

TEST_F(SessionStoreTest, StaysWithTheDirectoriesOfOlderVersions) {
  const SessionScope remote{.workspace_path = "/srv/app",
                            .remote_connection_id = "ssh-jo@devbox#2222",
                            .remote_ssh_host = "devbox"};
  const std::pair<SessionScope, fs::path> cases[] = {
      {scope, older_project_data(roots, files / "project") / "sessions"},
      {remote, remote_project_data(roots, "devbox", "/srv/app") / "sessions"}};
  for (const auto& [workspace, older] : cases) {
    // The older directory has to exist before the store first looks for the workspace's place. It
    // is then used for new sessions too, for a folder on this machine and for one on another.
    fs::create_directories(older);
    create(store, "Plan", workspace);
    EXPECT_EQ(index_of(older)["metadata_file_count"], Json(1)) << older;
  }
}

// Those wrote down only the workspace of some chats on other machines, and that has the connection.
TEST_F(SessionStoreTest, FindsAChatOnAnotherMachineByItsWorkspace) {
  {
    CatalogUpdate update = workspaces.begin_catalog_update();
    update.catalog.workspaces["remote_1f"] = {
        .id = "remote_1f",
        .root_path = "/srv/app",
        .workspace_kind = "remote",
        .metadata = Json{{"sshHost", "devbox"}, {"connectionId", "c1"}}};
    update.commit();
  }
  const fs::path there = remote_project_data(roots, "devbox", "/srv/app") / "sessions";
  // This record has neither a connection nor a host, only the id of its workspace. Asked by id,
  // the store takes the rest from the catalog; asked by place, it has to go from the record to the
  // workspace to see that both mean the same machine.
  atomic_write_json(there / "old/metadata.json", {{"sessionId", "old"},
                                                  {"sessionName", "Old"},
                                                  {"workspaceId", "remote_1f"},
                                                  {"workspacePath", "/srv/app"}});
  const SessionScope by_id{.workspace_id = "remote_1f"};
  const SessionScope by_place{
      .workspace_path = "/srv/app", .remote_connection_id = "c1", .remote_ssh_host = "devbox"};
  for (const SessionScope& asked : {by_id, by_place}) {
    EXPECT_THAT(names(store.list_sessions(asked)), ElementsAre("Old"));
    EXPECT_TRUE(store.find_metadata("old", asked));
  }
}

// "a/b" and "a-b" had one directory, and an older version may still put sessions there.
TEST_F(SessionStoreTest, LeavesAnOlderDirectoryWhenAnotherProjectComesThere) {
  const fs::path older = older_project_data(roots, files / "a/b") / "sessions";
  ASSERT_EQ(older, older_project_data(roots, files / "a-b") / "sessions");
  fs::create_directories(older);
  const SessionScope mine{.workspace_path = files / "a/b"};
  const std::string id = create(store, "Mine", mine).session_id;
  EXPECT_THAT(names(store.list_sessions(mine)), ElementsAre("Mine"));
  // As long as nobody else has sessions there, the older directory is used like any other.
  EXPECT_TRUE(fs::exists(older / id));

  fs::create_directory(older / "other");
  atomic_write_json(older / "other/metadata.json", {{"sessionId", "other"},
                                                    {"sessionName", "Theirs"},
                                                    {"workspacePath", (files / "a-b").string()}});
  // Now a record in there names another project. The next look at the workspace moves its own
  // session out, still lists it, and leaves the other one untouched where its older program
  // expects it.
  EXPECT_THAT(names(store.list_sessions(mine)), ElementsAre("Mine"));
  EXPECT_FALSE(fs::exists(older / id));
  EXPECT_TRUE(fs::exists(older / "other"));
}

TEST_F(SessionStoreTest, SetsAnUnreadableRegistryAside) {
  const fs::path registry = files / "sessions/scopes.json";
  atomic_write_serialized(registry, "{\"byId\":{\"w0\":");
  SessionStore later(workspaces);
  create(later, "Plan", scope);
  std::vector<std::string> kept;
  for (const auto& entry : fs::directory_iterator(registry.parent_path())) {
    const std::string name = entry.path().filename();
    if (name.starts_with("scopes.json.unreadable-")) kept.push_back(*read_file(entry.path()));
  }
  // The text is kept as it was, with the newline that writing it added, so what it said can still
  // be read by hand.
  EXPECT_THAT(kept, ElementsAre("{\"byId\":{\"w0\":\n"));

  // Two processes add to one registry.
  create(store, "Plan", {.workspace_id = "w2"});
  create(later, "Plan", {.workspace_id = "w3"});
  const Json known = *read_json_file(registry);
  EXPECT_THAT(known["byId"].object()->size(), 3);
}

TEST_F(SessionStoreTest, SavesWhatTheUserInterfaceOwns) {
  using Field = UiSessionMetadataField;
  const auto created = create(store, "Plan", scope);
  auto changed = created;
  changed.session_name = "Other";
  changed.tags = {"later"};
  // Only the tags are named, so the changed title in the same record is ignored.
  store.save_metadata(changed, UiSessionMetadataFields{Field::tags}, {}, events);
  auto stored = store.find_metadata(created.session_id);
  EXPECT_EQ(stored->session_name, "Plan");
  EXPECT_THAT(stored->tags, ElementsAre("later"));

  // A whole record keeps when the session was made. One that is new is announced.
  heard();
  // Here the first empty braces mean no choice of fields, so the whole record is replaced. Its
  // time of creation isn't given and is taken from the stored one.
  store.save_metadata({.session_id = created.session_id, .session_name = "Whole"}, {}, {}, events);
  EXPECT_EQ(store.find_metadata(created.session_id)->created_at, created.created_at);
  store.save_metadata({.session_id = "mine", .session_name = "New"}, {}, {}, events);
  EXPECT_THAT(heard(), ElementsAre("created New"));
  // "Whole" isn't in the default workspace, although it was saved without a scope: an existing
  // session is changed where it lies, and only a new one goes where the scope says.
  EXPECT_THAT(names(store.list_sessions({})), ElementsAre("New"));
  EXPECT_EQ(
      failure_of([&] { store.save_metadata(changed, UiSessionMetadataFields(), {}, events); }),
      "At least one session metadata field is required");
}

}  // namespace
}  // namespace brask
