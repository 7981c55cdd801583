// Whose project a request is about, as the application sees it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/async/wait.h"
#include "base/crypto/encoding.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "model_server.h"
#include "running_daemon.h"
#include "saved_turn.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A project, a chat of it, and another project that is open in front of both.
struct PlaceTest : testing::Test {
  // The project is made and opened first and the folder named other after it, so a request that
  // went by whichever project is in front would land in the wrong one. The tests look into that
  // folder to see that nothing did.
  PlaceTest() {
    work.write("notes", "0");
    work.commit();
    fs::create_directory(files / "other");
    daemon.result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry()}}});
    project = daemon.result("open_workspace", {{"path", work.path().native()}})["id"];
    daemon.result("open_workspace", {{"path", (files / "other").native()}});
    session = daemon.result("create_session", {{"workspaceId", project}})["sessionId"];
    // With full access the scripted tool calls run without a confirmation, which nothing in these
    // tests would give.
    daemon.result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  }

  // The answer, or the text of the error.
  Json ask(const std::string& method, Json params) {
    // Goes through call() and answer() so that a refusal comes back as a value: a null error
    // yields the result, otherwise only the message is returned. Tests can thus compare either one
    // with plain text.
    const Json answer = daemon.answer(daemon.call(method, params));
    return answer["error"].is_null() ? answer["result"] : answer["error"]["message"];
  }
  // Runs one whole turn, with one reply of the model for the tool calls and one to end it. Both
  // are scripted before the turn starts, as the daemon may ask for them at once. The turn's name
  // must be a decimal number, since its index is worked out from it.
  void take_turn(const std::string& turn, const std::vector<ScriptedCall>& calls) {
    model.reply(tool_calls(calls));
    model.reply(text({"Done"}));
    const Json said{{"sessionId", session}, {"turnId", turn}, {"userInput", "Do " + turn}};
    // The last turn may still be at its end, in a folder that has gone.
    for (int tries = 0; tries < 500 && ask("start_dialog_turn", said)["success"] != true; ++tries) {
      // With 500 tries and 10 ms between them this waits for about five seconds, plus the time of
      // the calls. Running out of tries raises nothing here; the wait for the event comes next
      // either way.
      sleep_for(std::chrono::milliseconds(10));
    }
    daemon.event("agentic://dialog-turn-completed");
    // The turn is stored only once it has completed. Indexes count from zero, so turn "1" is
    // stored with index 0.
    daemon.result("save_session_turn",
                  {{"workspaceId", project},
                   {"turnData", saved_turn(session, turn, std::stoi(turn) - 1, "Do " + turn)}});
  }

  // The order of the members matters: they are destroyed in reverse, so the daemon goes before the
  // folders it works in and the model it talks to.
  ModelServer model;
  const TestRepository work;
  const TemporaryDirectory files;
  RunningDaemon daemon;
  Json project, session;
};

// Three turns write into the working tree, then the same project is asked about by each of its
// names, and at last the edits are undone one after the other.
TEST_F(PlaceTest, AChatWithAWorkingTreeOfItsOwnStaysInItsProject) {
  const std::string root = work.path();
  const Json bound = ask(
      "worktree_bind_session",
      {{"sessionId", session}, {"projectWorkspacePath", root}, {"projectWorkspaceId", project}});
  // Without a path in the answer the tree is an empty path, and it is left to the checks below to
  // fail.
  const fs::path tree = std::string(bound["workspacePath"].text().value_or(""));
  // The name serves both as the first field of the call and as the path, so the writes of the
  // three turns can be told apart.
  const auto write = [](const char* name) {
    return ScriptedCall{name, "Write", {{"path", name}, {"content", "agent's"}}};
  };
  for (const std::string turn : {"1", "2", "3"}) {
    // The temporary string lives until take_turn() has returned, so the pointer handed to write
    // stays valid.
    take_turn(turn, {write(("new" + turn).c_str()), {"i", "item_add", {{"title", "T" + turn}}}});
  }
  EXPECT_EQ(read_file(tree / "new1"), "agent's");
  // The porcelain status also lists untracked files, so an empty text shows that no new file got
  // into the main checkout.
  EXPECT_EQ(work.git({"status", "--porcelain"}), "");
  EXPECT_TRUE(fs::is_empty(files / "other"));

  // However the project is named, its chats, items and edits are the same.
  for (const Json& place :
       {Json{{"workspaceId", project}}, Json{{"workspacePath", root}},
        Json{{"workspacePath", root + "/"}}, Json{{"workspacePath", tree.native()}},
        Json{{"workspaceId", project}, {"workspacePath", tree.native()}}}) {
    // A copy, because the session is added only after the chats have been listed by the place
    // alone.
    Json request = place;
    EXPECT_EQ(ask("list_sessions", request).array()->size(), 1U) << write_json(place);
    request.set("sessionId", session);
    // One file for each of the three turns.
    EXPECT_EQ(ask("get_session_files", request).array()->size(), 3U) << write_json(place);
    // Items are asked for by path only, so the place that has nothing but an ID is passed over
    // here.
    if (const Json path = place["workspacePath"]; !path.is_null()) {
      EXPECT_EQ(ask("brask_item_list", {{"workspacePath", path}}).array()->size(), 3U)
          << path.text().value();
    }
  }

  // Its files are those of the tree.
  const Json in_tree{{"workspaceId", project}, {"workspacePath", tree.native()}};
  Json upload = in_tree;
  upload.set("relativePath", "sent");
  upload.set("contentBase64", to_base64("x"));
  EXPECT_EQ(ask("workspace_file_upload", upload)["status"], "completed");
  EXPECT_EQ(read_file(tree / "sent"), "x");
  Json read = in_tree;
  read.set("path", "sent");
  EXPECT_EQ(ask("read_file_content", read), "x");

  // The request names the root of the project while the file lies in the tree, so the session has
  // to lead to the right folder.
  Json edit{
      {"sessionId", session}, {"workspacePath", root}, {"filePath", (tree / "new1").native()}};
  EXPECT_EQ(ask("reject_file", edit)["success"], true);
  EXPECT_FALSE(fs::exists(tree / "new1"));
  // The first rejection has already taken the new file away, so there is nothing left to reject.
  EXPECT_EQ(ask("reject_file", edit)["success"], false);

  // Going back to a turn also undoes that turn itself: target "3" removes new3, then target "2"
  // removes new2. The later turn has to go first, or its own step would have nothing to show.
  Json back{{"sessionId", session}, {"workspacePath", root}, {"targetTurnId", "3"}};
  EXPECT_EQ(ask("rollback_session_to_turn", back)["status"], "completed");
  EXPECT_FALSE(fs::exists(tree / "new3"));
  back.set("targetTurnId", "2");
  back.set("workspaceScope", "conversationAndWorkspace");
  EXPECT_EQ(ask("rewind_session_to_turn", back)["status"], "completed");
  EXPECT_FALSE(fs::exists(tree / "new2"));
  // This file was uploaded and not written by a turn, so going back leaves it alone.
  EXPECT_EQ(read_file(tree / "sent"), "x");
}

TEST_F(PlaceTest, NoOtherProjectStandsInForOneThatNobodyKnows) {
  const Json upload{{"relativePath", "sent"}, {"contentBase64", to_base64("x")}};
  // Takes the request by value, so the shared upload stays as it is, and lays the members of the
  // place over it. The place must be an object, as its members are read without a check.
  const auto with = [](Json request, const Json& place) {
    for (const auto& [name, value] : *place.object()) request.set(name, value);
    return request;
  };
  const std::string unknown = "Workspace not found: 'gone'";
  EXPECT_EQ(
      ask("start_dialog_turn", {{"sessionId", "s"}, {"userInput", "Hi"}, {"workspaceId", "gone"}}),
      unknown);
  EXPECT_EQ(ask("workspace_file_upload", with(upload, {{"workspaceId", "gone"}})), unknown);
  const Json other = (files / "other").native();
  // Each of the two names is known, but they belong to different projects. Neither wins; the
  // request is refused.
  EXPECT_EQ(ask("workspace_file_upload",
                with(upload, {{"workspaceId", project}, {"workspacePath", other}})),
            "Workspace ID and workspace path conflict");
  // The ID may also stand beside a nested request. No path is given and the chat has no tree of
  // its own here, so the file goes to the root of the project.
  EXPECT_EQ(ask("workspace_file_upload", {{"workspaceId", project}, {"request", upload}})["status"],
            "completed");
  EXPECT_EQ(read_file(work / "sent"), "x");
  EXPECT_TRUE(fs::is_empty(files / "other"));
}

TEST_F(PlaceTest, ARenamedProjectGoesOnWithAllThatItHas) {
  const fs::path before = work.path(), now = before.native() + " there";
  for (const std::string turn : {"1", "2"}) {
    take_turn(turn, {{"i", "item_add", {{"title", "T" + turn}}},
                     {"w", "Write", {{"path", "new" + turn}, {"content", "agent's"}}}});
  }
  // The job is tied to the project by its old path and not by its ID, so it is found later only if
  // it follows the rename.
  ask("create_cron_job",
      {{"name", "Later"},
       {"schedule", {{"kind", "cron"}, {"expr", "0 3 * * *"}}},
       {"payload", {{"text", "Look"}}},
       {"target", {{"kind", "workspace"}, {"workspace", {{"workspacePath", before.native()}}}}}});

  fs::rename(before, now);
  // A new folder takes the old path before anything is opened again. The path alone would now
  // point to the wrong project, and opening it must give a new ID.
  fs::create_directory(before);
  const Json other = ask("open_workspace", {{"path", before.native()}})["id"];
  EXPECT_NE(other, project);
  EXPECT_EQ(ask("open_workspace", {{"path", now.native()}})["id"], project);
  for (const fs::path& place : {before, now}) {
    const Json there = {{"workspacePath", place.native()}};
    // The old path has a count of 0 and the new one 1. Each of the two turns added an item, so the
    // items come to 2 * 1 = 2 there and to 0 at the old path.
    const std::size_t mine = place == now ? 1 : 0;
    EXPECT_EQ(ask("list_sessions", there).array()->size(), mine) << place;
    EXPECT_EQ(ask("list_cron_jobs", there).array()->size(), mine) << place;
    EXPECT_EQ(ask("brask_item_list", there).array()->size(), 2 * mine) << place;
  }

  // One request serves both calls below: the turn is for going back, the file for the rejection.
  // The file is given relative to the renamed folder.
  const Json back = {{"workspacePath", now.native()},
                     {"workspaceId", project},
                     {"sessionId", session},
                     {"targetTurnId", "2"},
                     {"workspaceScope", "conversationAndWorkspace"},
                     {"filePath", "new1"}};
  // Going back to turn "2" leaves the file of turn "1" in place, so that there is still something
  // to reject.
  EXPECT_EQ(ask("rewind_session_to_turn", back)["status"], "completed");
  EXPECT_FALSE(fs::exists(now / "new2"));
  EXPECT_EQ(ask("reject_file", back)["success"], true);
  EXPECT_FALSE(fs::exists(now / "new1"));
  take_turn("3", {{"w", "Write", {{"path", "new3"}, {"content", "agent's"}}}});
  EXPECT_EQ(read_file(now / "new3"), "agent's");
  // A chat that is still open goes on before anybody has opened the folder again.
  const fs::path later = now.native() + " later";
  fs::rename(now, later);
  // One path is relative and has to follow the folder to its latest name. The other is absolute
  // and still points into the name that has just gone.
  take_turn("4", {{"w", "Write", {{"path", "new4"}, {"content", "agent's"}}},
                  {"v", "Write", {{"path", (now / "new5").native()}, {"content", "agent's"}}}});
  EXPECT_EQ(read_file(later / "new4"), "agent's");
  // The write to new5 must not bring the folder back under its former name.
  EXPECT_FALSE(fs::exists(now)) << "what he saves in an open window would go there, too";
  EXPECT_TRUE(fs::is_empty(before));
}

}  // namespace
}  // namespace brask
