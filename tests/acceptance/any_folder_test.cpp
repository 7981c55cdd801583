// The same small task in each kind of folder that people have: done, and taken back.
#include <gmock/gmock.h>

#include "base/process/run.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

// `made` runs in an empty directory of its own. An empty `told` means that all must be as before;
// otherwise the reasons for what stays changed have to contain it.
struct Folder {
  std::string kind;
  std::string made;  // by a line of shell, in an empty directory; the agent works in "p"
  // Why not all that a command did can go back. What it has destroyed does all the same.
  std::string told = {};
  bool needs_root = false;
};

const std::vector<Folder>& folders() {
  // `files`, `commit` and `more` are the functions of kWords. `more` comes after the commit, so
  // "b" holds a line that Git hasn't got and "mine" is untracked; going back to the commit
  // wouldn't be enough.
  static const std::vector<Folder> all = {
      {"of a repository", "git init -q p; cd p; files; commit; more"},
      {"without a commit", "git init -q p; cd p; files; more"},
      {"a linked working tree",
       "git init -q main; cd main; files; commit; git worktree add -q ../p; cd ../p; more"},
      {"beside its bare repository",
       "git init -q first; cd first; files; commit; cd ..; git clone -q --bare first .bare; "
       "echo 'gitdir: ./.bare' > .git; git worktree add -q -b mine p; cd p; more"},
      {"with files of another group",
       "git init -q p; cd p; files; commit; more; chgrp -R 4321 .; chmod g+s .", "", true},
      {"of another user", "git init -q p; cd p; files; commit; more; chown -R 4321 .",
       "until it is trusted", true},
      {"a part of a repository", "git init -q .; mkdir p; cd p; files; commit; more",
       "only a part of a Git repository"},
      {"that knows no git", "mkdir p; cd p; files; more", "isn't in Git"},
  };
  return all;
}

// Git reads no settings of the machine, so the name for the commit is given on the spot. "mine"
// gets mode 600 so that lost permissions show in content().
constexpr const char* kWords = R"(
  export GIT_CONFIG_GLOBAL=/dev/null GIT_CONFIG_NOSYSTEM=1
  files() { for name in a b c d; do echo 1 > $name; done; }
  commit() { git add .; git -c user.name=A -c user.email=a@b commit -q -m A; }
  more() { echo 2 >> b; echo mine > mine; chmod 600 mine; }
  )";

std::string in_shell(const std::filesystem::path& directory, const std::string& line) {
  // With -e the first command that fails ends the script, and its errors become the Failure.
  const Output done =
      run({.program = "sh", .arguments = {"-ec", kWords + line}, .directory = directory});
  if (!done.status.success()) throw Failure(done.errors);
  return done.text;
}

// Names, permissions, owners and texts.
std::string content(const std::filesystem::path& directory) {
  // ".git" is left out both as a directory and as a file, which it is in a linked working tree.
  // grep with an empty pattern prints each line with its file's name.
  return in_shell(directory,
                  "find . -name .git -prune -o -printf '%P %M %U %G %l\\n' | sort; "
                  "grep -r --exclude-dir=.git --exclude=.git '' . | sort");
}

TEST_F(ChatTest, TakesBackTheSameTaskInAnyFolder) {
  for (const Folder& it : folders()) {
    if (it.needs_root && ::geteuid() != 0) continue;
    SCOPED_TRACE(it.kind);
    const TemporaryDirectory around;
    in_shell(around.path(), it.made);
    const std::string folder = std::filesystem::canonical(around / "p");
    const std::string before = content(folder), texts = in_shell(folder, "cat a b c mine");
    const auto call = [&](const char* command, Json params) {
      params.set("workspacePath", folder);
      params.set("sessionId", session);
      return daemon->answer(daemon->call(command, params));
    };
    session =
        daemon->result("create_session", {{"workspacePath", folder}})["sessionId"].text().value();

    // One of each: a new file, an edit, an overwritten file, deletions of "c" and "mine", a move
    // into a new directory and a link.
    model.reply(
        tool_calls({{"w", "Write", {{"path", "new"}, {"content", "1"}}},
                    {"e", "Edit", {{"path", "a"}, {"old_string", "1"}, {"new_string", "2"}}},
                    {"r",
                     "ExecCommand",
                     {{"command", "echo 3 > b; rm c mine; mkdir in; mv d in; ln -s a e"}}}}));
    model.reply(text({"Done"}));
    call("start_dialog_turn", {{"turnId", "turn"}, {"userInput", "Do it"}});
    std::string asked;
    for (;;) {
      const Json event = daemon->next_event();
      if (event["event"] == "agentic://dialog-turn-completed") break;
      if (event["event"] != "agentic://tool-confirmation-required") continue;
      asked += write_json(event["payload"]);
      call("confirm_tool_execution", {{"requestId", event["payload"]["requestId"]}});
    }
    EXPECT_NE(content(folder), before);
    // Holds for each folder, also where `told` is set: no question may call the command final.
    EXPECT_EQ(asked.find("can't be undone"), asked.npos) << asked;

    const Json back =
        call("rewind_session_to_turn",
             {{"targetTurnId", "turn"}, {"workspaceScope", "conversationAndWorkspace"}});
    if (it.told.empty()) {
      EXPECT_EQ(content(folder), before) << write_json(back);
    } else {
      EXPECT_THAT(write_json(back["result"]["unrestoredReasons"]), HasSubstr(it.told));
      // "new" must be gone: ls prints its name if it is there, and the output would differ from
      // `texts`. As it should fail, `|| true` keeps -e from ending the script.
      EXPECT_EQ(in_shell(folder, "cat a b c mine || true; ls new || true"), texts)
          << write_json(back);
    }
  }
}

}  // namespace
}  // namespace brask
