// Somebody starts the application for the first time, on a machine where something is missing or
// wrong: what he reads, and what he does until the agent has written his script.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/async/task.h"
#include "base/git/test_repository.h"
#include "model_server.h"
#include "running_daemon.h"

namespace brask {
namespace {

using testing::HasSubstr;

// Plays out first starts against a running daemon and a scripted model server. A row of the table
// holds the shell line that spoils the machine, the user's steps and a piece of the message he
// should read. play() builds a Beginner for the row and takes the steps in order; error messages
// and failed turns gather in has_read, while a file in the project shows whether the script ran.
// The steps build on each other, since the chat and the count of turns last from one question to
// the next. The test plays the rows side by side and compares both results.
class Beginner {
 public:
  Beginner(const std::string& machine, const std::optional<ScriptedReply>& refusal)
      : daemon_({{"TMPDIR", tmp_.path()}}, machine.empty() ? "" : "cd \"$HOME\"; " + machine) {
    project_.write("notes", "");
    project_.commit();
    // The refusal is queued ahead of the good replies, so the first question runs into it and a
    // later one gets the script. The file `said` appears only if both tool calls work: one writes
    // hi.sh, the other runs it.
    if (refusal) model_.reply(*refusal);
    model_.reply(tool_calls({{"w", "Write", {{"path", "hi.sh"}, {"content", "echo hi > said"}}},
                             {"r", "ExecCommand", {{"command", "sh hi.sh"}}}}));
    model_.reply(text({"Done"}));
  }

  void opens_drive() { told(call("open_workspace", {{"path", drive_}})); }
  // As the application does, again and again.
  void looks_at_drive() {
    // Sends 60 requests in two rounds of 30 and waits only for the last of each round, so the
    // others can pile up while the drive hangs.
    for (int i = 0; i < 2; ++i) {
      std::string last;
      for (int j = 0; j < 30; ++j) last = daemon_.call("git_get_status", {{"path", drive_}});
      told(daemon_.answer(last));
    }
  }

  void enters_model() { enter(model_.url()); }
  void enters_short_address() { enter(model_.url("")); }
  void enters_host_alone() { enter(model_.url().substr(7)); }
  void enters_wrong_address() { enter("http://127.0.0.1:1/v1"); }
  void resets_settings() { told(call("reset_config")); }

  void asks() {
    // chat_ stays null when the session couldn't be created, so the next question tries again
    // instead of starting a turn without a session.
    if (chat_.is_null()) {
      const Json created = call("create_session", {{"workspacePath", project_.path().string()}});
      told(created);
      chat_ = created["result"]["sessionId"];
      if (chat_.is_null()) return;
      // waits() answers no confirmation, so the tools have to run without asking.
      call("set_session_permission_mode", {{"sessionId", chat_}, {"mode", "full_access"}});
    }
    // The ids begin at "turn-1", the turn that goes_back() returns to.
    const std::string turn = "turn-" + std::to_string(++turns_);
    const Json begun = call("start_dialog_turn",
                            {{"sessionId", chat_}, {"turnId", turn}, {"userInput", "A script"}});
    told(begun);
    // A turn that was refused at once sends no events to wait for; its error has been read
    // already.
    if (begun["error"].is_null()) waits();
  }
  // Until there is something to read.
  void waits() {
    // Returns at the end of the turn, or earlier at the first superseded attempt if nothing has
    // been read yet. In that case the turn is still running: the user can mend the address and
    // call waits() again, which now passes over superseded attempts because has_read is filled.
    for (;;) {
      const Json event = daemon_.next_event();
      const Json &name = event["event"], &it = event["payload"];
      if (name == "agentic://dialog-turn-completed") return;
      // The next attempt may fail as well, before he has mended what it was.
      if (name == "agentic://model-round-attempt-superseded" && has_read.empty()) {
        return read(it["diagnostic"]["rawError"]);
      }
      if (name == "agentic://dialog-turn-failed") return read(it["error"]);
    }
  }

  void adds_tools() {
    call("add_mcp_server", {{"serverId", "files"}, {"config", {{"command", "npx"}}}});
    told(call("start_mcp_server", {{"serverId", "files"}}));
  }

  void goes_back() {
    const Json back =
        call("rewind_session_to_turn", {{"sessionId", chat_},
                                        {"targetTurnId", "turn-1"},
                                        {"workspaceScope", "conversationAndWorkspace"}});
    told(back);
    // The reasons are keyed by the path of the project, and without an entry nothing is read.
    read(back["result"]["unrestoredReasons"][project_.path().string()]);
  }

  void mends(const std::string& line) { daemon_.change_machine(line); }

  bool has_script() const { return std::filesystem::exists(project_ / "said"); }
  std::string has_read;

 private:
  Json call(const char* command, const Json& params = {}) {
    return daemon_.answer(daemon_.call(command, params));
  }
  void enter(const std::string& address) {
    Json entry = model_.entry();
    entry.set("base_url", address);
    told(call("set_config", {{"path", "ai.models"}, {"value", JsonArray{entry}}}));
  }
  void told(const Json& answer) { read(answer["error"]["message"]); }
  void read(const Json& text) {
    // A good answer has no error text, so it adds nothing. That is how has_read stays empty when
    // all goes well.
    if (text.text()) has_read += std::string(*text.text()) + "\n";
  }

  // The order of these members matters. The daemon is given the path of tmp_ and drive_ is derived
  // from the daemon, so each has to come after what it uses. In reverse, the daemon ends before
  // the model server, the project and the temporary directory go.
  const TemporaryDirectory tmp_;
  const TestRepository project_;
  ModelServer model_;
  RunningDaemon daemon_;
  const std::string drive_ = daemon_.files() / "drive";
  Json chat_;
  int turns_ = 0;
};

struct Mend {
  std::string line;
};
using Step = std::variant<void (Beginner::*)(), Mend>;

struct FirstStart {
  const char* wrong;
  std::vector<Step> steps;
  const char* told = "";     // nothing where nothing keeps him from his script
  std::string machine = {};  // what makes it so, in the directory with all the daemon's files
  std::optional<ScriptedReply> refusal = {};
};

constexpr auto kModel = &Beginner::enters_model;
constexpr auto kAsk = &Beginner::asks;

const std::vector<FirstStart>& first_starts() {
  // The rows are static because the tasks of the test refer to them while they run. In the last
  // row `sleep` inherits descriptor 3 and holds it open after the shell has closed its own. The
  // fuse connection therefore stays up with nobody answering, and whatever touches the drive
  // blocks.
  static const std::vector<FirstStart> all = {
      {"no model", {kAsk, kModel, kAsk}, "there is none yet, so add one in the settings"},
      {"a wrong key",
       {kModel, kAsk, kModel, kAsk},
       "HTTP 401: Incorrect API key",
       "",
       status(401, {}, {{"error", {{"message", "Incorrect API key"}, {"code", nullptr}}}})},
      {"an address without its end",
       {&Beginner::enters_short_address, kAsk, kModel, kAsk},
       "does the base URL lack \"/v1\" at its end?",
       "",
       status(404, {}, {{"detail", "Not Found"}})},
      {"an address without its beginning",
       {&Beginner::enters_host_alone, kAsk, kModel, kAsk},
       "it has to begin with \"https://\" or \"http://\""},
      // The message goes out as soon as the address is right.
      {"a model that doesn't run",
       {&Beginner::enters_wrong_address, kAsk, kModel, &Beginner::waits},
       "the connection was refused"},
      {"settings that somebody has broken",
       {kModel, &Beginner::resets_settings, kModel, kAsk},
       "repair the file, or reset the settings",
       "mkdir -p data/config; echo '{\"ai\": {' > data/config/app.json"},
      {"a home that can't be written",
       {kModel, kAsk, Mend{"umount -l data"}, kModel, kAsk},
       "Read-only file system",
       "mkdir data; mount -t tmpfs -o ro none data"},
      {"a full disk",
       {kModel, kAsk, Mend{"rm data/films"}, kModel, kAsk},
       "No space left on device",
       "mkdir data; mount -t tmpfs -o size=64m none data; cat /dev/zero > data/films || true"},
      {"no program may run from where temporary files lie",
       {kModel, kAsk},
       "",
       "mount -t tmpfs -o noexec none \"$TMPDIR\""},
      {"no git",
       {kModel, kAsk, &Beginner::goes_back},
       "Once it is installed",
       "for each in $(which -a git); do mount --bind /dev/null $each; done"},
      {"no node",
       {&Beginner::adds_tools, kModel, kAsk},
       "`npx` comes with Node.js",
       "for each in $(which -a node npx); do mount --bind /dev/null $each; done"},
      {"a project on a drive that hangs",
       {&Beginner::opens_drive, &Beginner::looks_at_drive, kModel, kAsk},
       "is its drive there?",
       "mkdir drive; exec 3<>/dev/fuse; sleep 600 & "
       "mount -i -t fuse -o fd=3,rootmode=40000,user_id=0,group_id=0 hangs drive; exec 3<&-"},
  };
  return all;
}

struct Ending {
  bool has_script;
  std::string has_read;
};

Ending play(const FirstStart& start) {
  Beginner he(start.machine, start.refusal);
  for (const Step& step : start.steps) {
    if (const auto* mend = std::get_if<Mend>(&step)) {
      he.mends(mend->line);
    } else {
      (he.*std::get<0>(step))();
    }
  }
  return {he.has_script(), he.has_read};
}

TEST(FirstStart, EndsWithAScript) {
  const bool can_change_machine = RunningDaemon::can_change_machine();
  // The row with the hanging drive opens /dev/fuse itself, so it needs more than the right to
  // mount.
  const bool can_hang = can_change_machine && ::access("/dev/fuse", R_OK | W_OK) == 0;
  std::vector<std::pair<const FirstStart*, Task<Ending>>> played;
  for (const FirstStart& it : first_starts()) {
    const bool hangs = it.machine.find("/dev/fuse") != std::string::npos;
    // Rows without a machine line run everywhere; the others are left out where this user can't
    // change the machine.
    if (it.machine.empty() || (hangs ? can_hang : can_change_machine)) {
      played.emplace_back(&it, spawn([&it] { return play(it); }));
    }
  }
  for (auto& [it, task] : played) {
    SCOPED_TRACE(it->wrong);
    const Ending end = task.join();
    EXPECT_TRUE(end.has_script) << end.has_read;
    EXPECT_THAT(end.has_read, HasSubstr(it->told));
    // Every text contains the empty string, so the check above passes for a row without a message.
    // This one makes sure that nothing was read there, and that something was read in the other
    // rows.
    EXPECT_EQ(end.has_read.empty(), std::string_view(it->told).empty()) << end.has_read;
  }
}

}  // namespace
}  // namespace brask
