/*
 * Runs one LiveSessions over the fixture's config, store and event bus and checks what a client
 * would notice: events, failure texts, what is open and what is written down. Extensions, ports
 * and the way to a machine are taken up when a session is opened or set up, so a test fills in
 * those parts first and then opens sessions or starts turns. A turn goes on by itself after
 * start_turn has returned. A test therefore subscribes before the event that it waits for can be
 * sent, or waits for idle(), which yields the id of a session that has come to rest.
 */
#include "chat/live/live_sessions.h"

#include <gtest/gtest.h>

#include "agent/turn/kernel_extension.h"
#include "agent/turn/turn_lock.h"
#include "agent/workspace/local_workspace.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/failure_of.h"
#include "base/net/test_server.h"
#include "chat/live/conversation.h"
#include "chat/live/permission_modes.h"
#include "chat/live/test_sessions.h"
#include "models/engine_settings.h"
#include "sessions/place/work_place.h"
#include "settings/moved_projects.h"
#include "settings/project_move.h"

namespace brask {
namespace {

struct LiveSessionsTest : testing::Test, TestSessions {
  // The address is on this machine, so a turn doesn't depend on an outside service and stays under
  // way until something ends it. A test that needs a definite reply puts its own list in place of
  // this one.
  const JsonArray one_model = {{{"id", "m1"},
                                {"provider", "openai"},
                                {"model_name", "none"},
                                {"base_url", "http://127.0.0.1:9"},
                                {"api_key", "k"}}};
  // The base classes are built before this body runs, so config and events exist by now, and a
  // test body finds the model already set.
  LiveSessionsTest() { config.set("ai.models", one_model, events); }
};

// Opening a session takes its time.
TEST_F(LiveSessionsTest, ATurnCanBeCancelledBeforeItHasReachedItsSession) {
  struct Nothing : KernelExtension {
    std::string_view id() const override { return "nothing"; }
  };
  // This has to come before start_turn: the cancellation is announced while that call is still
  // busy or soon after, and a later subscription could miss it.
  auto heard = events.subscribe();
  DialogCancelStatus status{};
  // LiveSessions::open calls this factory in the middle of start_turn. The turn is registered as
  // arriving by then but has not been submitted, so cancelling here hits just the gap that the
  // test is about.
  parts.extensions.push_back([&] {
    status = sessions.cancel_turn("s", "t");
    return std::make_shared<Nothing>();
  });
  // The blanks around the id are meant: start_turn trims it before it registers the turn, so " t "
  // here and "t" in cancel_turn name the same one.
  sessions.start_turn({.session_id = "s"}, {.id = " t ", .input = {"Hello"}}, events);
  EXPECT_EQ(status, DialogCancelStatus::cancelled);
  // The loop passes over names that go on differently after the prefix, such as started and
  // failed, and stops at the first that goes on with a "c". The expectation then tells whether
  // that was the cancelled one.
  std::string end;
  while (!end.starts_with("agentic://dialog-turn-c")) end = std::get<0>(wait_for(heard))->name;
  EXPECT_EQ(end, "agentic://dialog-turn-cancelled");
}

// The session would be busy for ever.
TEST_F(LiveSessionsTest, ATurnCanBeCancelledWhileItsModeIsPrepared) {
  struct Slow : KernelExtension {
    explicit Slow(Watched<bool>& begun) : begun(begun) {}
    std::string_view id() const override { return "slow"; }
    // The wait has no end of its own, so the turn gets past the mounting only if the cancellation
    // reaches into it. Setting begun first tells the test that it has come this far.
    void on_mount(ExtensionMountCtx&) override {
      begun.set(true);
      wait_for(at(kNever));
    }
    Watched<bool>& begun;
  };
  Watched<bool> begun;
  parts.extensions.push_back([&] { return std::make_shared<Slow>(begun); });
  // The session starts in one mode and the turn asks for another, so there is a mode to prepare
  // once the turn has begun.
  sessions.open_session({.session_id = "s", .terms = {.agent_type = "corvale"}}, events);
  auto heard = events.subscribe();
  sessions.start_turn({.session_id = "s", .terms = {.agent_type = "research"}},
                      {.id = "t", .input = {"Hello"}}, events);
  // Without this wait the cancellation could come before the mounting, and the test would check an
  // easier case.
  wait_for(begun.until([](bool it) { return it; }));
  EXPECT_EQ(sessions.cancel_turn("s", "t"), DialogCancelStatus::cancelled);
  // The limit makes a failed test of a session that never comes to rest, where a plain wait would
  // hang.
  EXPECT_TRUE(within(std::chrono::seconds(60), [&] { wait_for(sessions.idle()); }));
  EXPECT_EQ(sessions.active_turn("s"), std::nullopt);
  std::string end;
  while (!end.starts_with("agentic://dialog-turn-c")) end = std::get<0>(wait_for(heard))->name;
  EXPECT_EQ(end, "agentic://dialog-turn-cancelled");
}

TEST_F(LiveSessionsTest, OpenBeforeThereAreModelsButAskNobodyElse) {
  // Opening gets by without a model, as only start_turn calls require_model. That is why the same
  // empty list lets open_session pass and makes say_hello fail.
  config.set("ai.models", JsonArray(), events);
  sessions.open_session({.session_id = "s"}, events);
  EXPECT_TRUE(sessions.is_open("s"));
  const auto say_hello = [&] {
    sessions.start_turn({.session_id = "s"}, {.input = {"Hi"}}, events);
  };
  EXPECT_EQ(failure_of(say_hello),
            "unable to resolve configured model `primary`: there is none yet, so add one in the "
            "settings");
  auto heard = events.subscribe();
  // A compaction tells how it went by events, so this waits for the first event of that turn other
  // than its start and returns the error in it, or "" if there is none.
  const auto compact = [&](const char* turn) {
    sessions.compact({.session_id = "s"}, turn, events);
    for (;;) {
      const auto event = std::get<0>(wait_for(heard));
      if (event->name.starts_with("agentic://dialog-turn-") && event->payload["turnId"] == turn &&
          !event->name.ends_with("started")) {
        return std::string(event->payload["error"].text().value_or(""));
      }
    }
  };
  // The session stays open through both changes of the list, so compact() has to hand it the newly
  // chosen model each time. The first call stops at the unknown provider. The second, with the
  // list mended, gets as far as finding too little to compact.
  config.set("ai.models", JsonArray{{{"id", "m"}, {"provider", "acme"}}}, events);
  EXPECT_EQ(compact("c"),
            "unable to resolve configured model `primary`: the provider `acme` of `m` is unknown; "
            "most services are spoken with as `openai`");
  config.set("ai.models", one_model, events);
  EXPECT_EQ(compact("d"), "Not enough compressible history");
}

TEST_F(LiveSessionsTest, ABranchGoesOnWithItsModelAfterARestart) {
  // An immediate refusal ends a turn quickly but lets it get as far as using its model. The empty
  // body is announced, so the client knows that the reply is complete, and the loop serves further
  // requests on the same connection.
  TestServer refusing([](TestServer::Connection& connection) {
    while (!connection.request().empty()) {
      connection.send("HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\n\r\n");
    }
  });
  const auto model = [&](const char* id, const char* name) {
    return Json{{"id", id}, {"model_name", name}, {"api_key", "k"}, {"base_url", refusing.url()}};
  };
  const JsonArray both{model("m1", "one"), model("m2", "two")};
  config.set("ai.models", both, events);
  auto heard = events.subscribe();
  // Waiting for the failure keeps the turns apart, so the next one begins only after this one has
  // tried its model.
  const auto ask = [&](const std::string& session, const std::string& turn, TurnTerms terms) {
    sessions.start_turn({.session_id = session, .terms = std::move(terms)},
                        {.id = turn, .input = {"Hi"}}, events);
    while (std::get<0>(wait_for(heard))->name != "agentic://dialog-turn-failed") {
    }
  };
  // The turn ids are the model ids again. Session "s" is asked with m1 and then with m2, so m2 is
  // what was last chosen for it.
  for (const char* model : {"m1", "m2"}) ask("s", model, {.model = model});
  const std::string chat = store.create_session({}, {.session_name = "Chat"}, events).session_id;
  // This chat names no model. It begins while both are there, goes on with m2 while m1 is gone
  // from the list, and is looked at once m1 is back.
  ask(chat, "first", {});
  config.set("ai.models", JsonArray{model("m2", "two")}, events);
  ask(chat, "second", {});
  config.set("ai.models", both, events);
  sessions.close_all();
  // A second LiveSessions over the same stores has nothing in memory of the first, so what it says
  // of the models comes from what was written down.
  LiveSessions later(config, store, turns, models, usage, routing, rules.all, parts);
  const auto model_of = [&](const std::string& session) {
    const std::string entry(*later.histories().tree(session).front()["id"].text());
    return later.switch_branch(session, entry, "", events).model;
  };
  EXPECT_EQ(model_of("s"), "two");
  EXPECT_EQ(model_of(chat), "one") << "the other has only stood in for it";
}

TEST_F(LiveSessionsTest, AnAgentWorksOnlyWhereItsSessionBelongs) {
  const auto scope = [&](const char* name) {
    std::filesystem::create_directories(files / name);
    return SessionScope{.workspace_path = (files / name).string()};
  };
  const std::string id =
      store.create_session(scope("mine"), {.session_name = "Plan"}, events).session_id;
  const auto open_in = [&](const SessionScope& place) {
    return sessions.open_session({.session_id = id, .scope = place}, events);
  };
  // setup() refuses the foreign workspace before anything is opened, which is why the session
  // isn't open afterwards either.
  EXPECT_THROW(open_in(scope("other")), Failure);
  EXPECT_FALSE(sessions.is_open(id));
  // The slash at the end doesn't make it another place. Once the session is open, the other
  // directory is still refused, as setup() runs before an open session is looked up.
  open_in(scope("mine/"));
  EXPECT_THROW(open_in(scope("other")), Failure);
}

// The user takes a chat into a worktree of its own, so that it changes nothing of his, and back.
TEST_F(LiveSessionsTest, AnOpenChatGoesWhereTheUserMovesIt) {
  const auto directory = [&](const char* name) {
    std::filesystem::create_directories(files / name);
    return (files / name).string();
  };
  const SessionScope project{.workspace_path = directory("project")};
  std::vector<std::string> places;
  // LiveSessions::open calls this once for a session that it builds, so places grows only when one
  // is really opened anew and not when an open one is found.
  parts.ports.push_back([&](const EngineSettings& settings, const EventBus&, KernelPorts&) {
    places.push_back(settings.workdir.text);
  });
  const std::string id = store.create_session(project, {.session_name = "Plan"}, events).session_id;
  const OpenSessionRequest request{.session_id = id, .scope = project};
  const auto move_to = [&](const std::string& place) {
    store.change_native(id, project, [&](SessionMetadata& session) {
      session.execution_target = {{"rootPath", place}};
    });
  };
  const std::string home = directory("project"), tree = directory("tree");
  sessions.open_session(request, events);
  // Five calls of open_session lead to three entries: home at first, then tree and home again
  // after the moves. The second call of each pair finds the session already in the right place.
  for (const std::string& place : {tree, home}) {
    move_to(place);
    sessions.open_session(request, events);
    sessions.open_session(request, events);
  }
  EXPECT_EQ(places, (std::vector{home, tree, home}));

  // Nobody answers there, so the turn goes on until it's cancelled.
  const auto ask = [&] { sessions.start_turn(request, {.input = {"Hello"}}, events); };
  ask();
  // The turn keeps the session busy in home while its record already says tree. ensure_open can't
  // end it then, and refuses the next turn.
  move_to(tree);
  EXPECT_EQ(failure_of(ask), "This chat has moved to " + tree +
                                 ". Ask again when what it still does in " + home + " has ended");
  auto heard = events.subscribe();
  sessions.cancel_session(id);
  while (std::get<0>(wait_for(heard))->name != "agentic://dialog-turn-cancelled") {
  }
  // With the old turn gone, the session can be ended and opened again, so the same request now
  // leads to tree.
  ask();
  EXPECT_EQ(places.back(), tree);
}

// What is said during a turn would be done where that runs.
TEST_F(LiveSessionsTest, NothingIsBegunInAnotherFolderThatHasTheOldNameOfTheProject) {
  const std::string before = (files / "app").string(), now = (files / "app-old").string();
  std::filesystem::create_directories(before);
  const std::string id =
      store.create_session({.workspace_path = before}, {.session_name = "Plan"}, events).session_id;
  const auto ask_in = [&](const std::string& place) {
    sessions.start_turn({.session_id = id, .scope = {.workspace_path = place}},
                        {.input = {"Hello"}}, events);
  };
  ask_in(before);
  std::filesystem::rename(before, now);
  // The old name exists again, so looking for a missing directory finds nothing. The inode number
  // kept with the session tells the two apart: the first directory lives on as app-old and keeps
  // its number.
  std::filesystem::create_directories(before);
  take_along(store.workspaces().roots(), {before, now});
  EXPECT_EQ(failure_of([&] { ask_in(now); }),
            before +
                " isn't there any more. Ask again when what this chat still does there has "
                "ended");
}

TEST_F(LiveSessionsTest, AChatThatNobodyHasMadeIsFoundWhileItsFirstTurnRuns) {
  const SessionScope scope{.workspace_path = files.path()};
  // The record must be there while the turn still runs, as start_turn makes it before it submits.
  // The second id counts as internal, so its turn runs without a record.
  for (const char* id : {"s", "brask-bg-worker-1"}) {
    sessions.start_turn({.session_id = id, .scope = scope, .terms = {.agent_type = "research"}},
                        {.input = {"Hello"}}, events);
  }
  const auto record = store.find_metadata("s");
  ASSERT_TRUE(record);
  EXPECT_EQ(record->agent_type, "research");
  EXPECT_EQ(record->workspace_path, files.path());
  EXPECT_FALSE(store.find_metadata("brask-bg-worker-1"));
}

// Should this process die first, somebody else has to begin the turn.
TEST_F(LiveSessionsTest, KnowsThatATurnWaitsForOneInAnotherWindow) {
  sessions.open_session({.session_id = "s"}, events);
  // Holding the lock of the engine's session stands for a turn in another window. It is let go in
  // the first round, so the first turn has to wait and the second finds the way free.
  auto other = try_lock_turns(store.engine_sessions().of("s"));
  for (const char* turn : {"first", "second"}) {
    sessions.start_turn({.session_id = "s"}, {.id = turn, .input = {"Hello"}}, events);
    EXPECT_EQ(sessions.is_waiting("s", turn), other.has_value());
    EXPECT_EQ(sessions.is_at_work("s"), !other) << "also before the turn has begun";
    // An id that was never started counts as waiting too as long as the session is busy. After the
    // loop nothing runs, and "second" no longer counts.
    EXPECT_TRUE(sessions.is_waiting("s", "what is said meanwhile"));
    other.reset();
    sessions.cancel_session("s");
    wait_for(sessions.idle());
  }
  EXPECT_FALSE(sessions.is_waiting("s", "second"));
}

// As when a plan is carried out at once. What the user forbids meanwhile holds all the same.
TEST_F(LiveSessionsTest, ATurnMayDoWhatItsOwnModeAllows) {
  struct Probe : KernelExtension {
    std::function<void(BeforeTurnCtx&)> look;
    explicit Probe(std::function<void(BeforeTurnCtx&)> look) : look(std::move(look)) {}
    std::string_view id() const override { return "probe"; }
    void before_turn(BeforeTurnCtx& turn) override { look(turn); }
  };
  std::string barred;
  // It asks the limits of the turn whether Write would be blocked, without running the tool, and
  // then gives a reason to abort, so the turn needs no answer from a model. Only a plan turn goes
  // on to start the second one.
  const auto look = [&](BeforeTurnCtx& turn) {
    for (const auto& limit : turn.helper_limits()) {
      if (limit->before_tool_call("Write", "c", {}).blocked) barred += turn.turn_id + " ";
    }
    turn.abort_reason = "Seen";
    if (!turn.turn_id.starts_with("plan")) return;
    sessions.start_turn({.session_id = turn.session_id, .terms = {.agent_type = "autopilot"}},
                        {.id = "do " + turn.session_id, .input = {"Do it"}}, events);
    if (turn.session_id == "b") sessions.switch_mode("b", "review", events);
  };
  parts.extensions.push_back([&] { return std::make_shared<Probe>(look); });
  for (const char* id : {"a", "b"}) {
    sessions.start_turn({.session_id = id, .terms = {.agent_type = "plan"}},
                        {.id = "plan " + std::string(id), .input = {"Plan it"}}, events);
    wait_for(sessions.idle());
  }
  // Planning bars Write in both sessions. "do a" runs as autopilot and may write, so it is absent.
  // "do b" asks for the same, but review was chosen for the session meanwhile, and that still bars
  // it.
  EXPECT_EQ(barred, "plan a plan b do b ");
}

// Who goes back there right after a turn needn't know that the other window still tidies up.
TEST_F(LiveSessionsTest, CanBeHeldAsSoonAsTheTurnOfAnotherWindowHasEnded) {
  // Opening makes the session's directory, which the lock needs, and closing leaves it to the
  // other window.
  sessions.open_session({.session_id = "s"}, events);
  sessions.close("s");
  auto other = try_lock_turns(store.engine_sessions().of("s"));
  const auto conversation = engine_conversations(sessions, store, events)("s");
  DialogTurnData turn{.turn_id = "t", .session_id = "s", .status = TurnStatus::inprogress};
  turns.save(turn, {}, events);
  // The stored turn is still in progress and the lock is taken, so there is nothing to wait for
  // and hold() gives up.
  EXPECT_FALSE(conversation->hold());
  turn.status = TurnStatus::completed;
  turns.save(turn, {}, events);
  // The turn is already stored as completed, but its lock is let go only 50 ms later. hold() has
  // to bridge that time instead of failing at once.
  const Task<> tidying = spawn([&] {
    sleep_for(std::chrono::milliseconds(50));
    other.reset();
  });
  EXPECT_TRUE(conversation->hold());
}

// In memory a long one takes hundreds of megabytes.
TEST_F(LiveSessionsTest, FewerStayOpenWhereTheyAreLong) {
  for (const char* id : {"a", "b", "c", "d"}) {
    sessions.open_session({.session_id = id}, events);
    // The file is stretched to 10 MiB after its session was opened, so its size counts when the
    // next opening looks for idle sessions to close.
    std::filesystem::resize_file(store.engine_sessions().of(id).history(), 10 << 20);
  }
  std::string open;
  for (const char* id : {"a", "b", "c", "d"}) open += sessions.is_open(id) ? id : "-";
  // A dash stands for a closed session: "a" and "b" had to go, and the two opened last remain.
  EXPECT_EQ(open, "--cd");
}

// Another window deletes it as well, while a third still opens it.
TEST_F(LiveSessionsTest, CanBeDeletedWhateverElseHappens) {
  const OpenSessionRequest request{.session_id = "s"};
  // The three calls meet in a different order from run to run, so one round would prove little. A
  // round also begins with opening what the last one deleted, which open_session allows.
  for (int i = 0; i < 20; ++i) {
    sessions.open_session(request, events);
    auto opening = spawn([&] { sessions.open_session(request, events); });
    auto deleting = spawn([&] { store.delete_session("s", {}, events); });
    EXPECT_NO_THROW(store.delete_session("s", {}, events));
    EXPECT_NO_THROW(deleting.join());
    EXPECT_NO_THROW(opening.join());
  }
}

TEST_F(LiveSessionsTest, SaysWhenASessionCanGoOnWhoseMachineHasComeBack) {
  bool answers = false;
  parts.reach = [&](const auto&, const auto&, const auto&) {
    if (!answers) throw Failure("nobody there");
    return std::make_shared<LocalWorkspacePort>(files.path());
  };
  const OpenSessionRequest request{
      .session_id = "s", .scope = {.workspace_path = "/srv", .remote_connection_id = "box"}};
  // workspace_at notes the session under "box" before it throws. That note is what answers_again
  // looks up below, so "another" wakes nobody and "box" sends "s".
  EXPECT_THROW(sessions.open_session(request, events), MachineUnreachable);
  sessions.answers_again("another");
  EXPECT_EQ(sessions.idle().try_take(), std::nullopt);
  answers = true;
  sessions.answers_again("box");
  EXPECT_EQ(wait_for(sessions.idle()), "s");
  sessions.open_session(request, events);
  EXPECT_TRUE(sessions.is_open("s"));
  answers = false;
  // This request names no place and there is no record, so the scope that the session was opened
  // with counts. That leads to the machine again, which is silent by now.
  EXPECT_THROW(sessions.open_session({.session_id = "s"}, events), MachineUnreachable)
      << "it hasn't moved";
}

// Its record may name the machine by the workspace only.
TEST_F(LiveSessionsTest, AChatGoesOnThereThatWasMadeWithoutAConnection) {
  parts.reach = [&](const auto&, const auto&, const auto&) {
    return std::make_shared<LocalWorkspacePort>(files.path());
  };
  // The chat is stored without a connection and opened with one. The two have to be taken for the
  // same workspace, or setup() would refuse the request.
  SessionScope scope{.workspace_id = "remote-ws-1", .workspace_path = "/srv"};
  const std::string id = store.create_session(scope, {}, events).session_id;
  scope.remote_connection_id = "box";
  EXPECT_EQ(sessions.open_session({.session_id = id, .scope = scope}, events).session_id, id);
}

TEST_F(LiveSessionsTest, ANewChatGoesOnWithAnOlderOneFromWhereverThatLies) {
  DialogTurnData turn{.turn_id = "t", .session_id = "old"};
  turn.user_message.content = "Never push.";
  turns.save(std::move(turn), {.workspace_path = "/project"}, events);
  const auto older = *store.find_directory("old", {}) / "old";
  // With the slash at the end the path has no file name, and the id of the older chat is taken
  // from that name. import_history has to drop the slash first.
  sessions.open_session({.session_id = "new", .legacy_directory = older.string() + "/"}, events);
  EXPECT_EQ(sessions.histories().tree("new").size(), 2);
}

// Where the session belongs is known only when its first turn begins.
TEST_F(LiveSessionsTest, WhatWasForbiddenBeforeTheFirstTurnStaysSoAfterARestart) {
  // The mode is set without a scope. Opening with one must write it down where the session
  // belongs, or the restore below would find nothing there.
  sessions.permission_modes().set("s", {}, DaemonPermissionMode::read_only);
  const SessionScope scope{.workspace_path = files.path()};
  sessions.open_session({.session_id = "s", .scope = scope}, events);
  sessions.permission_modes().forget("s");  // as the next daemon knows it
  sessions.permission_modes().restore("s", scope);
  EXPECT_EQ(sessions.permissions().session_mode("s"), DaemonPermissionMode::read_only);
}

// Nobody tells the user that it's more than the same word in his settings.
TEST_F(LiveSessionsTest, AutomaticPermissionIsNotFullAccess) {
  // The capital letter matters: the word is compared without regard to case before it is taken for
  // the milder mode.
  sessions.open_session({.session_id = "s", .permission_policy = "Auto"}, events);
  EXPECT_EQ(sessions.permissions().session_mode("s"), DaemonPermissionMode::auto_approve);
}

}  // namespace
}  // namespace brask
