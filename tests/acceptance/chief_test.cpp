// The Chief: missions for other assistants and their workers.
#include <gmock/gmock.h>

#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

struct ChiefTest : ChatTest {
  const TestRepository project;

  ChiefTest() {
    project.write("notes", "mine\n");
    project.commit();
  }

  Json chief(const std::string& command, const Json& params = {}) {
    const Json answer = daemon->answer(daemon->call("brask_super_agent_" + command, params));
    if (answer["error"].object()) ADD_FAILURE() << command << ": " << write_json(answer["error"]);
    return answer["result"];
  }

  // A mission with one worker who writes, for the model that has been told what he does.
  Json dispatch(const std::string& title, const JsonArray& paths = {}) {
    return chief("dispatch_mission", {{"leadAssistantId", "anna"},
                                      {"title", title},
                                      {"workspacePath", project.path().string()},
                                      {"templateIds", JsonArray{"coder"}},
                                      {"allowedPaths", paths}});
  }
  void let_worker_write(const std::string& task, const std::string& file, const std::string& text) {
    model.reply(tool_calls({{"1", "Write", {{"path", file}, {"content", text}}}}), task);
    model.reply(brask::text({"Done"}), task);
  }

  // The same, by our own engine: nobody is signed in to the one that workers usually have.
  Json start_worker(const std::string& title, const JsonArray& paths = {}) {
    const Json mission = dispatch(title, paths)["mission"]["id"];
    for (;;) {
      for (const Json& it : approvals("escalation", 1)) {
        if (it["missionId"] != mission) continue;
        return chief("resume_worker",
                     {{"workerId", it["workerId"]}, {"overrideEngine", "Standard"}});
      }
    }
  }

  // What waits for the user, when there is as much of that kind.
  JsonArray approvals(std::string_view kind, std::size_t count) {
    for (;; sleep_for(std::chrono::milliseconds(50))) {
      JsonArray pending = *chief("list_approvals", {{"status", "pending"}}).array();
      std::erase_if(pending, [&](const Json& it) { return it["kind"].text() != kind; });
      if (pending.size() >= count) return pending;
    }
  }
  Json resolve(const JsonArray& approvals, const char* decision) {
    JsonArray ids;
    for (const Json& it : approvals) ids.push_back(it["id"]);
    return chief("resolve_approvals", {{"approvalIds", ids}, {"decision", decision}});
  }

  // As the user would see it, with nothing left of the workers.
  void expect_tidy() {
    EXPECT_EQ(project.git({"status", "--porcelain"}), "");
    EXPECT_EQ(project.git({"branch", "--format=%(refname:short)"}), "main");
    EXPECT_EQ(project.git({"worktree", "list", "--porcelain"}).find("\n\nworktree"),
              std::string::npos);
  }
};

TEST_F(ChiefTest, MergesWhatTheUserApproves) {
  let_worker_write("Change the notes", "notes", "theirs\n");
  start_worker("Change the notes");
  const JsonArray pending = approvals("merge_worktree", 1);
  EXPECT_EQ(read_file(project / "notes"), "mine\n");
  const Json resolved = resolve(pending, "approve");
  EXPECT_EQ(resolved["approvedCount"], 1) << write_json(resolved) << write_json(pending[0]);
  EXPECT_EQ(read_file(project / "notes"), "theirs\n");
  expect_tidy();
}

}  // namespace
}  // namespace brask
