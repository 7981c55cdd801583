// Taking a conversation back to one of its turns, with the files of its workspace.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <random>

#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/process/process_group.h"
#include "model_server.h"
#include "running_daemon.h"
#include "saved_turn.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

// Three turns have each written a file and changed another.
class RewindTest : public testing::Test {
 protected:
  // Leaves what on_disk() calls "3mine123", the state from which the tests start. The ignored file
  // is written after the commit, so git neither tracks nor lists it.
  RewindTest() {
    work.write(".gitignore", "ignored\n");
    work.write("notes", "0");
    work.commit();
    work.write("ignored", "mine");
    start();
    daemon->result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry()}}});
    session = create();
    // Turn "2", for example, writes "2" to both notes and new/2. At the end notes holds "3", and
    // there is one file in new for each turn.
    for (const std::string turn : {"1", "2", "3"}) {
      const auto write = [&](const std::string& name) {
        // The id of a call is the name and the turn, as in notes1 and new/11, so no two calls of
        // the conversation share one.
        return ScriptedCall{name + turn, "Write", {{"path", name}, {"content", turn}}};
      };
      model.reply(tool_calls({write("notes"), write("new/" + turn)}));
      model.reply(text({"Done " + turn}));
      ask(turn);
      save(turn);
    }
    // Each turn has made two requests, one answered with calls and one with text, which makes 6.
    // They are taken out here, so that the first request a test reads is one of its own.
    while (model.requests() > 0 && given < 6) {
      model.request();
      ++given;
    }
  }

  // A chat that asks nobody.
  std::string create() {
    const Json created = daemon->result(
        "create_session", {{"workspacePath", work.path().string()}, {"sessionName", "Chat"}});
    const std::string id(created["sessionId"].text().value());
    // With full access no tool waits for a confirmation, so the tests can wait for the end of a
    // turn straight away.
    daemon->result(
        "set_session_permission_mode",
        {{"sessionId", id}, {"workspacePath", work.path().string()}, {"mode", "full_access"}});
    return id;
  }

  // The turn has to be a number, as its index is derived from it: turn "2" is saved with index 1.
  void save(const std::string& turn) {
    daemon->result("save_session_turn",
                   {{"workspacePath", work.path().string()},
                    {"turnData", saved_turn(session, turn, std::stoi(turn) - 1, "Do " + turn)}});
  }

  // Calling this again ends the daemon before and starts another on the same two directories,
  // which is how the tests see what has been kept on disk.
  void start() {
    daemon.emplace(std::map<std::string, std::string>{{"BRASK_DATA_DIR", files / "data"},
                                                      {"BRASK_HOME_DIR", files / "home"}});
  }
  // SIGKILL can't be caught, so the daemon gets no chance to finish or tidy up anything. Waiting
  // for it makes sure that it's gone before the next one uses its files.
  void kill() {
    ::kill(daemon->id(), SIGKILL);
    daemon->wait();
  }

  // Returns once the turn has been accepted, while it may still be running. The prompt is "Do "
  // and the turn, by which replies can be tied to one chat when two are running.
  void begin(const std::string& id, const std::string& turn) {
    daemon->result("start_dialog_turn", {{"sessionId", id},
                                         {"turnId", turn},
                                         {"userInput", "Do " + turn},
                                         {"workspacePath", work.path().string()}});
  }
  // Takes the next completion of any session, so it suits tests in which no other turn is running.
  // Where there is a helper or a second chat, the test has to look at the event itself.
  void ask(const std::string& turn) {
    begin(session, turn);
    daemon->event("agentic://dialog-turn-completed");
  }

  // The reply that is queued after this one goes to the helper, not to the chat that called it.
  static auto send_helper() {
    return tool_call(
        "send", "CallDeferredTool",
        {{"name", "AgentSpawn"}, {"arguments", {{"agent", "GeneralPurpose"}, {"prompt", "Help"}}}});
  }

  // What the user has said, as the model is told the next time.
  std::vector<std::string> told() {
    // This adds a turn "next" to the conversation, so it belongs after the checks of what is
    // shown. It also reads the next request of the model, so earlier ones have to be taken out
    // before.
    model.reply(text({"Yes"}));
    ask("next");
    const Json body = model.request().body();
    std::vector<std::string> all;
    for (const Json& message : *body["messages"].array()) {
      if (message["role"] == "user") all.emplace_back(message["content"].text().value_or(""));
    }
    return all;
  }

  // The ids of the turns in a row: "123" at the start, "1" after going back to the second turn.
  std::string shown() {
    std::string turns;
    const Json restored =
        daemon->result("restore_session_with_turns",
                       {{"sessionId", session}, {"workspacePath", work.path().string()}});
    for (const Json& turn : *restored["turns"].array()) turns += *turn["turnId"].text();
    return turns;
  }

  // The contents in a row, with "-" for a file that doesn't exist. "1mine1--" means that notes
  // holds "1", ignored holds "mine", new/1 holds "1", and new/2 and new/3 are gone.
  std::string on_disk() const {
    std::string all;
    for (const char* name : {"notes", "ignored", "new/1", "new/2", "new/3"}) {
      all += read_file(work / name).value_or("-");
    }
    return all;
  }

  // The tests copy this and replace single members to aim at another turn, session or scope.
  const Json rewind_to_2() const {
    return {{"sessionId", session},
            {"workspacePath", work.path().string()},
            {"targetTurnId", "2"},
            {"workspaceScope", "conversationAndWorkspace"}};
  }

  ModelServer model;
  const TestRepository work;
  const TemporaryDirectory files;  // outlive the daemon
  std::optional<RunningDaemon> daemon;
  std::string session;
  int given = 0;
};

// First come the requests that must be refused and must leave the files alone, then one that
// succeeds, and then a restart to see that it lasts.
TEST_F(RewindTest, TakesBackTurnsAndWhatTheyHaveDone) {
  ASSERT_EQ(on_disk(), "3mine123");
  const Json listed = daemon->result("get_turn_checkpoints", {{"sessionId", session}});
  // That is two for each of the three turns.
  EXPECT_EQ(listed["checkpoints"].array()->size(), 6u);

  // Changes one member of a request that would otherwise be good, so the refusal can be put down
  // to that member. If nothing is refused, "none" is returned and fails the comparison.
  const auto refusal = [&](const char* member, const Json& value) {
    Json request = rewind_to_2();
    request.set(member, value);
    const Json answer = daemon->answer(daemon->call("rewind_session_to_turn", request));
    return std::string(answer["error"]["message"].text().value_or("none"));
  };
  EXPECT_EQ(refusal("targetTurnId", "9"),
            "Nothing was kept of the moment before this message, so there is no way back to it");
  // Indexes count from 0, so turn "2" has the index 1.
  EXPECT_EQ(refusal("expectedStorageTurnIndex", 2), "expected turn index 2 but target is 1");
  EXPECT_EQ(refusal("expectedCatalogRevision", "v2-0"), "Session rewind target is stale");
  model.reply(stall());
  daemon->result("start_dialog_turn", {{"sessionId", session},
                                       {"turnId", "busy"},
                                       {"userInput", "Wait"},
                                       {"workspacePath", work.path().string()}});
  // Waits until the model has been asked. Before that the turn might not be running yet, and the
  // next check could find the session idle.
  model.request();
  EXPECT_THAT(refusal("targetTurnId", "2"), testing::HasSubstr("requires an idle session"));
  daemon->result("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", "busy"}});
  // The session isn't idle before this event, and the rewind below needs it to be.
  daemon->event("agentic://dialog-turn-cancelled");
  EXPECT_EQ(on_disk(), "3mine123");

  const Json done = daemon->result("rewind_session_to_turn", rewind_to_2());
  EXPECT_EQ(done["status"], "completed") << write_json(done);
  // The cancelled turn goes as well, since it came after the target.
  EXPECT_EQ(done["retiredTurnIds"], (JsonArray{"2", "3", "busy"}));
  // Notes gets its text from before turn 2, and the other two are removed because they didn't
  // exist then. new/1 isn't listed, as it came before.
  EXPECT_EQ(done["restoredFiles"], (JsonArray{"notes", "new/2", "new/3"}));
  // The user gets back the text of the turn he returned to, so he can change it and send it again.
  EXPECT_EQ(done["composer"], (Json{{"kind", "replace"}, {"text", "Do 2"}}));
  EXPECT_EQ(on_disk(), "1mine1--");
  // Turn 3 has been retired by now. Saving it late must not bring it back.
  save("3");  // by a window that hasn't heard of it
  EXPECT_EQ(shown(), "1");
  // What is undone isn't up for review any more.
  const Json of_session{{"sessionId", session}, {"workspacePath", work.path().string()}};
  // The 0 is the index of turn 1, the one that is left.
  EXPECT_EQ(daemon->result("get_session_turns", of_session), JsonArray{0});

  // A hard end right after the rewind: what is shown and what the model is told must both come
  // from what is on disk.
  kill();
  start();
  EXPECT_EQ(shown(), "1");
  EXPECT_THAT(told(), ElementsAre("Do 1", "Do next"));

  daemon->result("delete_session",
                 {{"sessionId", session}, {"workspacePath", work.path().string()}});
  // This asks the user's own repository, in which nothing of the program may be left behind.
  EXPECT_EQ(work.git({"for-each-ref", "refs/brask"}), "");
}

// Nobody waits for the command, but what it does until it ends is the turn's. A busy machine has no
// time to keep the files right before it: then what it has made stays, and is named.
TEST_F(RewindTest, TakesBackWhatAStoppedCommandStillWrites) {
  // The second round has the command run by a helper, so that stopping the turn has to reach one
  // level further down.
  for (const std::string turn : {"stopped", "stopped with its helper"}) {
    SCOPED_TRACE(turn);
    if (turn != "stopped") model.reply(send_helper());
    // Both marks lie outside the workspace, so going back doesn't touch them.
    const std::string is_told = files / ("told " + turn), ended = files / ("ended " + turn);
    // On TERM the command waits for the first mark and then another 0.3 seconds before it removes
    // notes and writes `late`. The sleep runs in the background with `wait` after it, because a
    // shell puts off its trap until a command in the foreground has ended. `begun` is made after
    // the trap is set, so once it exists the command is ready to be stopped.
    model.reply(
        tool_call("run", "ExecCommand",
                  {{"command", "trap 'until [ -e \"" + is_told +
                                   "\" ]; do sleep 0.01; done; sleep 0.3; rm notes; "
                                   "echo late >late; touch \"" +
                                   ended + "\"; exit' TERM; touch begun; sleep 1000 & wait"}}));
    begin(session, turn);
    while (!fs::exists(work / "begun")) sleep_for(std::chrono::milliseconds(5));
    // The helper's session may report its own end, so the loop below looks for the event of the
    // chat itself.
    daemon->result("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", turn}});
    while (daemon->event("agentic://dialog-turn-cancelled")["sessionId"] != session) continue;
    // Opening the stream is enough to make the file. The cancellation has been reported by now, so
    // the rewind is asked for while the command may still be about to write.
    std::ofstream(is_told).flush();
    Json request = rewind_to_2();
    request.set("targetTurnId", turn);
    const Json done = daemon->result("rewind_session_to_turn", request);
    // It may have been killed before it was done.
    within(std::chrono::seconds(3), [&] {
      while (!fs::exists(ended)) sleep_for(std::chrono::milliseconds(5));
    });
    // The command's `rm notes` has been undone, or has not happened at all.
    EXPECT_EQ(on_disk(), "3mine123");
    // Either the file is gone or the answer gives a reason for leaving it. Leaving it without a
    // word fails, and so does naming one that is gone.
    for (const char* name : {"begun", "late"}) {
      EXPECT_EQ(fs::exists(work / name), done["unrestoredReasons"][name].text().has_value())
          << write_json(done);
      // Otherwise the second round would find `begun` at once and stop its command too early.
      fs::remove(work / name);
    }
  }
}

TEST_F(RewindTest, EndsWhatAHelperHasLeftRunning) {
  // The replies are used in order: the chat calls the helper, the helper runs the command and says
  // "It runs.", and the chat ends with "Done."
  model.reply(send_helper());
  model.reply(tool_call("run", "ExecCommand",
                        {{"command", "sleep 1000 >/dev/null 2>&1 & echo $! >server"}}));
  for (const char* last : {"It runs.", "Done."}) model.reply(text({last}));
  // Turn 4 comes after the target, so going back to turn 2 takes it along, with its helper and
  // whatever that has started.
  begin(session, "4");
  while (daemon->event("agentic://dialog-turn-completed")["sessionId"] != session) continue;
  const pid_t server = std::stoi(read_file(work / "server").value());
  EXPECT_TRUE(is_alive(server));
  daemon->result("rewind_session_to_turn", rewind_to_2());
  // There is no waiting here: the process has to be gone by the time the rewind has answered.
  EXPECT_FALSE(is_alive(server));
}

TEST_F(RewindTest, LosesNothingThatNoTurnHasMade) {
  work.write("mine", "user's");
  // Git doesn't tell of this one any more, so no usual checkpoint would have what it holds.
  work.write(".gitignore", "ignored\nnew/1\n");
  // Turn 1 made this file, but its text is now another one, and the target lies after turn 1. It
  // has to stay as it is.
  work.write("new/1", "agent's");
  work.git({"switch", "-q", "-c", "other"});
  work.git(
      {"-c", "user.name=A", "-c", "user.email=a@b", "commit", "-q", "--allow-empty", "-m", "B"});
  const Json refused = daemon->answer(daemon->call("rewind_session_to_turn", rewind_to_2()));
  EXPECT_THAT(std::string(refused["error"]["message"].text().value_or("")),
              testing::HasSubstr("on the branch 'main' then, and is on the branch 'other' now"));
  // The refusal concerns the whole request, so not even the files that belong to the turns have
  // been changed.
  EXPECT_EQ(on_disk(), "3mineagent's23");

  // The same branch, which has another name by now.
  work.git({"switch", "-q", "main"});
  // Neither the new name nor the commit that follows makes it a different branch, so this time the
  // rewind has to go through.
  work.git({"branch", "-m", "trunk"});
  work.git(
      {"-c", "user.name=A", "-c", "user.email=a@b", "commit", "-q", "--allow-empty", "-m", "C"});
  const Json done = daemon->result("rewind_session_to_turn", rewind_to_2());
  EXPECT_EQ(done["restoredFiles"], (JsonArray{"notes", "new/2", "new/3"})) << write_json(done);
  EXPECT_EQ(on_disk(), "1mineagent's--");
  EXPECT_EQ(read_file(work / "mine"), "user's");
  EXPECT_EQ(read_file(work / ".gitignore"), "ignored\nnew/1\n");
  // The checkpoints are in a repository of their own among the daemon's data. Git is told to use
  // that one instead of the repository in the workspace.
  const std::string ours =
      "--git-dir=" + (files / "data/checkpoint_repositories/sha1.git").string();
  // The `*` stands for one part of the name that the test doesn't know. The answer is the full
  // name of the ref that holds the state from just before the rewind.
  const std::string kept =
      work.git({ours, "for-each-ref", "--format=%(refname)",
                "refs/brask/checkpoints/*/" + std::string(*done["undoSnapshotId"].text())});
  // The form `ref:path` shows a file as it is kept under that ref. The file is ignored, and its
  // text has been kept all the same, so undoing the rewind could bring it back.
  EXPECT_EQ(work.git({ours, "show", kept + ":files/new/1"}), "agent's");
}

// The turn after the first going back has the same number as the one that went.
TEST_F(RewindTest, LeavesWhatAnUndoHasBroughtBack) {
  fs::remove_all(work / ".git");  // which would tell when an edit was made
  // A new chat, so the three turns of the fixture aren't among those that can be undone here.
  session = create();
  // Puts the turn's letter behind the first 3. Turn a makes "3a" of "3", and turn b then makes
  // "3ba" of "3a", so the text tells which edits are in it.
  const auto edit = [&](const std::string& turn) {
    model.reply(tool_call(
        turn, "Edit", {{"file_path", "notes"}, {"old_string", "3"}, {"new_string", "3" + turn}}));
    model.reply(text({"Done"}));
    ask(turn);
  };
  // Returns the id of what was kept before going back. That id is accepted as a target too, which
  // is how an undo is undone.
  const auto go_back = [&](const Json& turn) {
    Json request = rewind_to_2();
    request.set("targetTurnId", turn);
    return daemon->result("rewind_session_to_turn", request)["undoSnapshotId"];
  };
  edit("a");
  // The inner call takes edit a back and the outer one brings it back, so notes holds "3a" again
  // while the chat's turn is gone.
  go_back(go_back("a"));
  edit("b");
  EXPECT_EQ(read_file(work / "notes"), "3ba");
  // This must take back b alone. If the records of turn a were mistaken for those of b, which has
  // the same number, the result would be "3".
  go_back("b");
  EXPECT_EQ(read_file(work / "notes"), "3a");
}

TEST_F(RewindTest, RollsBackWhatAgentsHaveDoneAndNothingElse) {
  // Gives the whole answer, because the first call is meant to fail and the second to succeed.
  const auto roll_back = [&] {
    return daemon->answer(daemon->call("rollback_session_to_turn", rewind_to_2()));
  };
  work.write("notes", "user's");
  // One file with a text that no turn has recorded stops everything: new/2 and new/3 stay, and so
  // do the turns.
  EXPECT_EQ(roll_back()["error"]["message"], "File 'notes' changed since its recorded snapshot");
  EXPECT_EQ(on_disk(), "user'smine123");
  EXPECT_EQ(shown(), "123");

  // The recorded text is back, which is enough for the rollback to go ahead, even though the file
  // has been written anew.
  work.write("notes", "3");
  // This lies in a directory that the agent made, next to files that will be removed. It belongs
  // to no turn, so it has to stay, and the directory with it.
  work.write("new/user", "x");
  const Json done = roll_back()["result"];
  EXPECT_EQ(done["status"], "completed") << write_json(done);
  EXPECT_EQ(done["retiredTurnIds"], (JsonArray{"2", "3"}));
  EXPECT_EQ(on_disk(), "1mine1--");
  EXPECT_EQ(read_file(work / "new/user"), "x");
  EXPECT_EQ(shown(), "1");
  const Json of_session{{"sessionId", session}, {"workspacePath", work.path().string()}};
  EXPECT_EQ(daemon->result("get_session_turns", of_session), JsonArray{0});
  EXPECT_THAT(told(), ElementsAre("Do 1", "Do next"));
}

// The user and another chat write while a turn has run a command and waits.
class BesideOthers : public RewindTest, public testing::WithParamInterface<const char*> {};
// The test runs once for each command. They agree on most files and differ over one that the user
// has changed after the turn.
INSTANTIATE_TEST_SUITE_P(Both, BesideOthers,
                         testing::Values("rewind_session_to_turn", "rollback_session_to_turn"));

TEST_P(BesideOthers, TakesBackNothingOfTheirs) {
  const bool is_rewind = std::string(GetParam()).starts_with("rewind");
  // Written before turn 4 begins, so "0" is what going back has to restore.
  for (const char* name : {"edited", "deleted", "chapter"}) work.write(name, "0");
  // The command changes files without naming them to any tool, so what it did has to be found by
  // comparing the workspace before and after.
  const Json line{{"command", "rm deleted; echo 4 > made"}, {"description", "Work"}};
  // The text after the reply ties it to the chat whose prompt contains it. Two chats ask the model
  // here, and neither may get the other's replies.
  model.reply(tool_calls({{"1", "Write", {{"path", "edited"}, {"content", "4"}}},
                          {"2", "Write", {{"path", "notes"}, {"content", "4"}}},
                          {"3", "ExecCommand", line}}),
              "Do 4");
  // The stream stops at wait() until go_on() is called. That keeps turn 4 open after its tools
  // have run, while the others write.
  model.reply(event_stream().wait().delta({{"content", "Done"}}).finish("stop").end(), "Do 4");
  begin(session, "4");
  model.request();
  // The second request is made with the results of the calls, so by now the command has ended.
  model.request();
  // A busy machine may not come to keep what the command has left before the user goes on. Then
  // nobody knows what he has written over.
  const auto is_kept = [&] {
    // With the error code, a directory that doesn't exist yet counts as empty instead of throwing.
    std::error_code none;
    const fs::path kept = files / "data/turn_checkpoints" / session / "in-turns";
    return std::ranges::any_of(fs::directory_iterator(kept, none), [](const auto& it) {
      return read_file(it.path()).value_or("").find("\"made\"") != std::string::npos;
    });
  };
  for (const Deadline late = after(std::chrono::seconds(2)); !is_kept() && Clock::now() < late;) {
    sleep_for(std::chrono::milliseconds(20));
  }
  // Noted before the user writes anything, as it decides how strict the last check may be.
  const bool knows_all = is_kept();
  sleep_for(std::chrono::milliseconds(20));
  work.write("chapter", "user's");
  work.write("new/users", "user's");
  // The file is written by an agent, but in another chat, so it isn't for turn 4 to take back.
  model.reply(tool_call("4", "Write", {{"path", "theirs"}, {"content", "other's"}}), "Do other");
  model.reply(text({"Done"}), "Do other");
  begin(create(), "other");
  // This has to be the end of the other chat, since turn 4 is held until go_on() below.
  daemon->event("agentic://dialog-turn-completed");
  model.go_on();
  daemon->event("agentic://dialog-turn-completed");
  save("4");
  // Left out for the rollback, which refuses altogether when a recorded file has been changed
  // since.
  if (is_rewind) work.write("edited", "4 and user's");

  Json request = rewind_to_2();
  request.set("targetTurnId", "4");
  // `done` refers into `answer`, which therefore has to stay as long as it is used.
  const Json answer = daemon->answer(daemon->call(GetParam(), request)), &done = answer["result"];
  EXPECT_EQ(done["status"], "completed") << write_json(answer);
  EXPECT_EQ(on_disk(), "3mine123");
  EXPECT_EQ(read_file(work / "deleted"), "0");
  // Nor to keep the files right before it: then this stays, and is named.
  EXPECT_EQ(fs::exists(work / "made"), done["unrestoredReasons"]["made"].text().has_value());
  EXPECT_EQ(read_file(work / "chapter"), "user's");
  EXPECT_EQ(read_file(work / "new/users"), "user's");
  EXPECT_EQ(read_file(work / "theirs"), "other's");
  // The rewind keeps the file with the user's addition. The rollback finds it as the turn left it
  // and restores "0".
  EXPECT_EQ(read_file(work / "edited"), is_rewind ? "4 and user's" : "0");
  if (!is_rewind) return;
  EXPECT_THAT(*done["unrestoredFiles"].array(), testing::Contains(Json("edited")));
  // If the command's files were kept in time, `made` could be removed, and the user's own change
  // is then the one thing left over.
  if (knows_all) EXPECT_EQ(done["unrestoredFiles"], JsonArray{"edited"});
}

// Two chats run commands at the same time, and both go back.
TEST_F(RewindTest, LeavesWhatNobodyCanTellApartInWhicheverChatGoesBackFirst) {
  const auto run = [&](const std::string& turn, const std::string& line) {
    model.reply(tool_call(turn, "ExecCommand", {{"command", line}, {"description", "Work"}}),
                "Do " + turn);
    model.reply(text({"Done"}), "Do " + turn);
  };
  // Each command waits for a mark that the other makes: `begun` comes before notes is written and
  // `written` after it. The change thus falls within both commands, and the files alone can't tell
  // whose it is.
  run("4", "until [ -e begun ]; do sleep 0.01; done; echo 4 > notes; touch written");
  run("other", "touch begun; until [ -e written ]; do sleep 0.01; done");
  const std::string other = create();
  begin(session, "4");
  begin(other, "other");
  // The two may end in either order, so the events are counted and not compared.
  for (int turn = 0; turn < 2; ++turn) daemon->event("agentic://dialog-turn-completed");

  // Both rewinds have to leave notes alone and name it. Whichever chat goes back first, its result
  // must not make the file look like the other's.
  for (const auto& [id, turn] : {std::pair(session, "4"), std::pair(other, "other")}) {
    Json request = rewind_to_2();
    request.set("sessionId", id);
    request.set("targetTurnId", turn);
    const Json done = daemon->result("rewind_session_to_turn", request);
    EXPECT_THAT(write_json(done["unrestoredFiles"]), testing::HasSubstr("\"notes\"")) << turn;
    EXPECT_EQ(read_file(work / "notes"), "4\n") << turn;
  }
}

// A crash may leave half of the list.
TEST_F(RewindTest, TakesBackAChatWhoseCheckpointsAreDamaged) {
  // The daemon has to be gone before the list is cut, or it could write the file anew.
  kill();
  const fs::path list =
      files / "data/turn_checkpoints" / session / "session-workspace-checkpoints.json";
  fs::resize_file(list, fs::file_size(list) / 2);
  start();
  Json request = rewind_to_2();
  // The conversation alone doesn't need the list of checkpoints, so the damage must not stand in
  // its way.
  request.set("workspaceScope", "conversation");
  const Json done = daemon->result("rewind_session_to_turn", request);
  EXPECT_EQ(done["status"], "completed") << write_json(done);
  EXPECT_EQ(shown(), "1");
  // The files stay as turn 3 left them, although the conversation is back at turn 1.
  EXPECT_EQ(on_disk(), "3mine123");
}

// The application saves the turns of such a chat like all others.
TEST_F(RewindTest, TakesBackAChatOnAnotherMachineWithoutItsFiles) {
  Json scope{{"workspaceId", "there"},
             {"workspacePath", work.path().string()},
             {"remoteConnectionId", "c1"},
             {"remoteSshHost", "there.example"}};
  scope.set("sessionId", daemon->result("create_session", scope)["sessionId"]);
  const Json images = JsonArray{{{"data_url", "data:image/png;base64,AA=="}}};
  // No turn is run: both are handed over as saved. The machine isn't connected in this test, so
  // going back has to work without reaching it.
  for (const int turn : {0, 1}) {
    Json said = saved_turn(scope["sessionId"], "there-" + std::to_string(turn), turn, "Do it");
    said.member("userMessage").set("metadata", {{"images", images}});
    Json saved = scope;
    saved.set("turnData", std::move(said));
    daemon->result("save_session_turn", saved);
  }
  Json back{{"sessionId", scope["sessionId"]},
            {"workspaceId", "there"},
            {"targetTurnId", "there-1"},
            {"workspaceScope", "conversationAndWorkspace"}};
  // With the files included, all of it is refused, rather than the conversation going back without
  // them.
  EXPECT_EQ(daemon->answer(daemon->call("rewind_session_to_turn", back))["error"]["message"],
            "Turn checkpoints and workspace rewind are unsupported for remote workspaces");
  back.set("workspaceScope", "conversation");
  const Json done = daemon->result("rewind_session_to_turn", back);
  EXPECT_EQ(done["retiredTurnIds"], JsonArray{"there-1"}) << write_json(done);
  EXPECT_EQ(done["composer"]["text"], "Do it");
  // The pictures were saved in the metadata of the user's message and come back with its text, to
  // be sent again.
  EXPECT_EQ(done["composerImages"], images);
  const Json left = daemon->result("restore_session_with_turns", scope);
  // What is left is there-0.
  EXPECT_EQ(left["turns"].array()->size(), 1u);
  EXPECT_EQ(on_disk(), "3mine123");
}

// Whenever it dies, either all has happened or nothing.
TEST_F(RewindTest, IsNeverHalfDone) {
  // The copies need a state that no daemon is changing while they are made.
  kill();
  const fs::path copies = files / "copies";
  const auto copy = [](const fs::path& from, const fs::path& to) {
    // Emptied first, since copying over what is there would leave files behind that a former round
    // has added.
    fs::remove_all(to);
    fs::create_directories(to.parent_path());
    fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::copy_symlinks);
  };
  copy(work.path(), copies / "work");
  copy(files / "data", copies / "data");
  copy(files / "home", copies / "home");
  std::mt19937 random(std::random_device{}());
  std::map<std::string, int> outcomes;
  for (int i = 0; i < 4; ++i) {
    // The workspace, data and home are put back together, as the checkpoints in the data belong to
    // just these files. They return to the same paths, so the session can be found again.
    copy(copies / "work", work.path());
    copy(copies / "data", files / "data");
    copy(copies / "home", files / "home");
    start();
    // Waits until the daemon answers, so that the time until it's killed is spent on the command
    // and not on starting.
    daemon->result("ping");
    // The answer isn't waited for. Rounds 1 and 3 rewind, rounds 0 and 2 roll back.
    daemon->call(i % 2 ? "rewind_session_to_turn" : "rollback_session_to_turn", rewind_to_2());
    // Mostly when it has begun to change anything.
    const auto latest = after(std::chrono::seconds(i == 0 ? 0 : 10));
    while (Clock::now() < latest && !fs::exists(files / "data/rollback-transactions")) {
      sleep_for(std::chrono::microseconds(100));
    }
    // Round 0 didn't wait above, so its end falls anywhere within half a second of the call. The
    // others end up to 30 ms after the directory was seen, when changes are likely to be under
    // way.
    sleep_for(std::chrono::microseconds(random() % (i == 0 ? 500'000 : 30'000)));
    kill();
    start();
    const std::string turns = shown();  // which it tells when it's ready
    // Joins files, turns and the number of messages that the model is told, which includes the one
    // that told() adds. With nothing done that is "3mine123 123 4".
    ++outcomes[on_disk() + " " + turns + " " + std::to_string(told().size())];
    kill();
    std::error_code none;
    // Whatever was begun has to be finished or undone after the restart, so no record of it may
    // remain except a temporary file. If the directory was never made, the loop has nothing to do.
    for (const auto& left : fs::directory_iterator(files / "data/rollback-transactions", none)) {
      EXPECT_EQ(left.path().extension(), ".tmp") << left.path();
    }
  }
  // Just two outcomes are allowed. A mixture such as "1mine1-- 123 4" would mean that the files
  // went back without the conversation.
  for (const auto& [outcome, count] : outcomes) {
    EXPECT_THAT(outcome, testing::AnyOf("3mine123 123 4", "1mine1-- 1 2")) << count << " times";
  }
}

}  // namespace
}  // namespace brask
