// What an agent has done is taken back, whoever it is and wherever it works: the user rejects an
// edit, or goes back to the moment before a turn. Each case is played by our own agent and by one
// of another program, here and on another machine.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/prctl.h>

#include <fstream>
#include <functional>

#include "base/files/read_file.h"
#include "base/process/run.h"
#include "chat_fixture.h"
#include "connect.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// Their texts. One that isn't like most begins with its permissions, "0600 ", and a link is
// "-> target".
using Files = std::map<std::string, std::string>;

// An edit uses all three texts. A write leaves "old" empty, and a command stands in "path" with
// both others empty.
struct Step {
  enum Kind { edits, writes, runs } kind;
  std::string path;  // or the command
  std::string old = {}, text = {};
  // Reaches the stub agent as "edit! " instead of "edit " in its prompt. Our own agent gets its
  // calls from the model, so the mark changes nothing there.
  bool is_told_late = false;  // by agents that tell of an edit only when it's done
};
Step edit(std::string path, std::string old, std::string text) {
  return {Step::edits, std::move(path), std::move(old), std::move(text)};
}
Step late(Step step) {
  step.is_told_late = true;
  return step;
}
Step write(std::string path, std::string text) { return {Step::writes, std::move(path), "", text}; }
Step run(std::string command) { return {Step::runs, std::move(command)}; }

// What others do: the user in his second window, and another chat.
class Others {
 public:
  virtual ~Others() = default;
  // The table of cases is static and knows no fixture. Its functions reach the running test
  // through this interface, which TakingBack implements.
  virtual void save(const std::string& path, const std::string& text) = 0;
  virtual void accept(const std::string& path) = 0;
  virtual void rename(const std::string& path, const std::string& now) = 0;
  // Writes a file in an editor of his own, and commits it in the application.
  virtual void commit(const std::string& path, const std::string& text) = 0;
  virtual void type(const std::string& command) = 0;  // in a terminal of the application
  virtual void other_chat(const std::vector<Step>& steps) = 0;
  // Goes on in the chat whose work is taken back, while other_chat() makes a new one for its
  // steps.
  virtual void next_turn(const std::vector<Step>& steps) = 0;
};
using Act = std::function<void(Others&)>;

// The two flags are independent and give four players. Endings choose among them with the
// functions below, so that one case can expect different results.
struct Player {
  const char* name;
  bool is_ours, is_here;
};
bool anybody(const Player&) { return true; }
bool here(const Player& it) { return it.is_here; }
// Nobody sees there what commands do.
bool there(const Player& it) { return !it.is_here; }
// It tells of an edit when it has been made, and no checkpoint has what the file held.
bool another_there(const Player& it) { return !it.is_here && !it.is_ours; }
// The exact opposite of another_there, so that a pair of endings with these two covers all
// players, and none of them twice.
bool all_but_another_there(const Player& it) { return !another_there(it); }
// Ours writes over nothing that isn't text.
bool another_here(const Player& it) { return it.is_here && !it.is_ours; }

// Each ending is played from the start in a project of its own, so the endings of a case don't
// build on one another.
struct Ending {
  // "reject FILE", "reject edit N", "reject all", "go back", or "go back strictly", which is all or
  // nothing
  std::string way;
  // A bare {} in the table makes an empty optional, which means refused. A project left without
  // files would have to be written Files{}.
  std::optional<Files> after;           // nothing where it's refused, and no file changes
  // After going back, this must equal the answer's list of unrestored files, order included. A
  // refusal must mention the first name, so an ending that is refused needs at least one.
  std::vector<std::string> named = {};  // what stays though the turn has, or may have, changed it
  bool (*who)(const Player&) = anybody;
};

// In order of time: "before" is laid out and committed, the turn begins, "meanwhile" runs, the
// turn ends, "since" runs, and then the taking back starts, with "during" alongside it.
struct Case {
  std::string about;
  Files before;
  std::vector<Step> turn;
  std::vector<Ending> endings;
  // Needs a command in the turn that starts with kWait. Without it the file "waits" never appears,
  // and play() waits for it forever.
  Act meanwhile = {};  // while a command of the turn waits
  Act since = {};
  Act during = {};  // while it is taken back
};

// Until those who act meanwhile are done.
constexpr std::string_view kWait = "touch $S/waits; while [ -e $S/waits ]; do sleep 0.01; done; ";

const std::string kFive = "1\n2\n3\n4\n5\n";

Files many(int count, const std::string& text) {
  Files files;
  for (int i = 0; i < count; ++i) files["src/" + std::to_string(i) + ".c"] = text;
  return files;
}

const std::vector<Case>& cases() {
  static const std::vector<Case> all{
      {.about = "the user saves files that no agent has touched while a command runs",
       .before = {{"a", "1\n"}, {"his", "1\n"}},
       .turn = {run(std::string(kWait) + "echo 2 > a; echo 2 > made")},
       .endings = {{"go back", Files{{"a", "1\n"}, {"his", "2\n"}, {"new", "0600 2\n"}}},
                   {"go back strictly", Files{{"a", "1\n"}, {"his", "2\n"}, {"new", "0600 2\n"}}}},
       .meanwhile =
           [](Others& it) {
             // Both saves happen before the command goes on to write "a" and "made". Going back
             // must undo these two and keep his two, without naming any. "new" is expected with
             // "0600 " because found() shows a mode that isn't 0644.
             it.save("his", "2\n");
             it.save("new", "2\n");
           }},
      {.about = "he saves a file that the agent has edited while a command runs",
       .before = {{"a", kFive}},
       .turn = {edit("a", "1\n", "A\n"), run(std::string(kWait))},
       .endings = {{"reject a", Files{{"a", kFive + "his\n"}}},
                   {"go back", Files{{"a", kFive + "his\n"}}}},
       .meanwhile = [](Others& it) { it.save("a", "A\n2\n3\n4\n5\nhis\n"); }},
      {.about = "he commits what he has written in another editor while a command runs",
       .before = {{"a", "1\n"}},
       .turn = {run(std::string(kWait) + "echo 2 > a")},
       .endings = {{"go back", Files{{"a", "1\n"}, {"his", "2\n"}}}},
       .meanwhile = [](Others& it) { it.commit("his", "2\n"); }},
      {.about = "he saves a file in the application while a command works on it",
       .before = {{"a", kFive}},
       .turn = {edit("a", "1\n", "A\n"), run(std::string(kWait) + "sed -i s/5/C/ a")},
       .endings = {{"reject a", Files{{"a", "1\n2\nhis\n4\nC\n"}}},
                   {"go back", Files{{"a", "1\n2\nhis\n4\nC\n"}}, {"a"}}},
       .meanwhile = [](Others& it) { it.save("a", "A\n2\nhis\n4\n5\n"); }},
      {.about = "he adds a line in a terminal while a command runs",
       .before = {{"a", kFive}},
       .turn = {edit("a", "1\n", "A\n"), run(std::string(kWait))},
       .endings = {{"reject a", Files{{"a", kFive + "his\n"}}, {}, here},
                   {"go back", Files{{"a", kFive + "his\n"}}, {"a"}}},
       .meanwhile = [](Others& it) { it.type("echo his >> a"); }},
      {.about = "a command of another chat writes while one runs",
       .before = {{"a", "1\n"}, {"b", "1\n"}},
       .turn = {run(std::string(kWait))},
       .endings = {{"go back",
                    Files{{"a", "1\n"}, {"b", "2\n"}, {"theirs", "2\n"}},
                    {"b", "theirs"}}},
       .meanwhile = [](Others& it) { it.other_chat({run("echo 2 > b; echo 2 > theirs")}); }},
      {.about = "a formatter changes 1,101 files",
       .before = many(1101, "x=1\n"),
       .turn = {run("sed -i 's/=/ = /' src/*")},
       .endings = {{"go back", many(1101, "x=1\n")}, {"go back strictly", many(1101, "x=1\n")}}},
      {.about = "he adds a line elsewhere after the edit",
       .before = {{"a", kFive}},
       .turn = {edit("a", "2\n", "A\n")},
       .endings = {{"reject a", Files{{"a", kFive + "his\n"}}}},
       .since = [](Others& it) { it.save("a", "1\nA\n3\n4\n5\nhis\n"); }},
      {.about = "he changes the next line after the edit",
       .before = {{"a", kFive}},
       .turn = {edit("a", "2\n", "A\n")},
       .endings = {{"reject a", Files{{"a", "1\n2\nhis\n4\n5\n"}}}},
       .since = [](Others& it) { it.save("a", "1\nA\nhis\n4\n5\n"); }},
      {.about = "he corrects the edit",
       .before = {{"a", kFive}, {"b", kFive}},
       .turn = {edit("a", "2\n", "A\n"), edit("b", "2\n", "A\n")},
       .endings = {{"reject a", {}, {"a"}},
                   {"reject all", Files{{"a", "1\nhis\n3\n4\n5\n"}, {"b", kFive}}, {"a"}}},
       .since = [](Others& it) { it.save("a", "1\nhis\n3\n4\n5\n"); }},
      {.about = "two chats edit one file",
       .before = {{"a", kFive}},
       .turn = {edit("a", "1\n", "A\n")},
       .endings = {{"reject a", Files{{"a", "1\n2\n3\n4\nB\n"}}}},
       .since = [](Others& it) { it.other_chat({edit("a", "5\n", "B\n")}); }},
      {.about = "the first of two edits goes",
       .before = {{"a", kFive}},
       .turn = {edit("a", "1\n", "A\n"), run("true"), edit("a", "5\n", "B\n")},
       .endings = {{"reject edit 1", Files{{"a", "1\n2\n3\n4\nB\n"}}}}},
      {.about = "three edits come at once",
       .before = {{"a", kFive}},
       .turn = {edit("a", "1\n", "A\n"), edit("a", "3\n", "B\n"), edit("a", "5\n", "C\n")},
       .endings = {{"reject a", Files{{"a", kFive}}}, {"go back", Files{{"a", kFive}}}}},
      {.about = "an edit is told late, of a line that stands there twice",
       .before = {{"a", "1\r\n2\r\n1\r\n3\r\n"}},
       .turn = {late(edit("a", "2\r\n", "1\r\n"))},
       .endings = {{"reject a", Files{{"a", "1\r\n2\r\n1\r\n3\r\n"}}, {}, all_but_another_there},
                   {"reject a", {}, {"a"}, another_there}}},
      {.about = "a file is edited, and then replaced by a link out of the project",
       .before = {{"a", "1\n"}},
       .turn = {edit("a", "1", "2"), run("echo 2 > $S/out; ln -sf $S/out a")},
       .endings = {{"reject a", Files{{"a", "1\n"}}, {}, here},
                   {"reject a", {}, {"a"}, there},
                   {"go back", Files{{"a", "1\n"}}}}},
      {.about = "the folder of an edited file is replaced by a link out of the project",
       .before = {{"d/a", "1\n"}},
       .turn = {edit("d/a", "1", "2"),
                run("rm -rf $S/out; mkdir $S/out; echo 2 > $S/out/a; rm -r d; ln -s $S/out d")},
       .endings = {{"reject d/a", {}, {"d/a"}}, {"go back", Files{{"d/a", "1\n"}}}}},
      {.about = "one file is edited by two names",
       .before = {{"a", kFive}, {"link", "-> a"}},
       .turn = {edit("link", "1\n", "A\n"), edit("a", "5\n", "B\n")},
       .endings = {{"reject all", Files{{"a", kFive}, {"link", "-> a"}}},
                   {"reject a", Files{{"a", kFive}, {"link", "-> a"}}}}},
      {.about = "a key that only he may read and a script are deleted",
       .before = {{"key", "0600 1\n"}, {"run", "0755 1\n"}},
       .turn = {edit("key", "1", "2"), edit("run", "1", "2"), run("rm key run")},
       .endings = {{"reject all", Files{{"key", "0600 1\n"}, {"run", "0755 1\n"}}},
                   {"go back", Files{{"key", "0600 1\n"}, {"run", "0755 1\n"}}}}},
      {.about = "an edited script loses the right to run",
       .before = {{"run", "0755 1\n"}},
       .turn = {edit("run", "1", "2"), run("chmod -x run")},
       .endings = {{"reject run", Files{{"run", "0755 1\n"}}, {}, here},
                   {"reject run", Files{{"run", "1\n"}}, {}, there}}},
      {.about = "an edited file gets another name, and a folder goes",
       .before = {{"a", "1\n"}, {"d/a", "1\n"}, {"d/b", "1\n"}},
       .turn = {edit("a", "1", "2"), edit("d/a", "1", "2"), run("mv a b; rm -r d")},
       .endings = {{"go back", Files{{"a", "1\n"}, {"d/a", "1\n"}, {"d/b", "1\n"}}}}},
      {.about = "a file has other line ends and letters, and none at its end",
       .before = {{"a", "1\r\n\xE9\r\n3\r\n4"}},
       .turn = {write("a", "new\n")},
       .endings = {{"reject a", Files{{"a", "1\r\n\xE9\r\n3\r\n4"}}, {}, another_here},
                   {"reject a", {}, {"a"}, another_there}}},
      {.about = "what isn't text is overwritten",
       .before = {{"a", std::string("\0\xFF\n", 3)}},
       .turn = {write("a", "new\n")},
       .endings = {{"reject a", Files{{"a", std::string("\0\xFF\n", 3)}}, {}, another_here},
                   {"reject a", {}, {"a"}, another_there}}},
      {.about = "what isn't text is overwritten, and he has changed it since",
       .before = {{"a", std::string("\0\xFF\n", 3)}},
       .turn = {write("a", "new\n")},
       .endings = {{"reject a", {}, {"a"}}},
       .since = [](Others& it) { it.save("a", "new\nhis\n"); }},
      {.about = "he gives edited files other names",
       .before = {{"a", "1\n"}, {"d/a", "1\n"}},
       .turn = {edit("a", "1", "2"), edit("d/a", "1", "2"), write("new", "2\n")},
       .endings = {{"reject all", Files{{"b", "1\n"}, {"e/a", "1\n"}}, {}, here},
                   {"go back", Files{{"b", "1\n"}, {"e/a", "1\n"}}}},
       .since =
           [](Others& it) {
             // The edits must be found under the new names: "b" and "e/a" get their "1" back and
             // keep these names. "made" goes altogether, since the agent created it as "new".
             it.rename("a", "b");
             it.rename("d", "e");
             it.rename("new", "made");
           }},
      {.about = "another chat moves an edited file, works on it and has it formatted",
       .before = {{"d/a", kFive}},
       .turn = {edit("d/a", "1\n", "A\n")},
       .endings = {{"reject d/a", {}, {"e/a"}, here},
                   {"go back", Files{{"e/a", "A;\n2;\nC;\n4;\nB;\n"}}, {"e/a"}}},
       .since =
           [](Others& it) {
             // The lines become A, 2, C, 4, B, and then each gets a semicolon. The agent's "A" is
             // now "A;", so its edit can't be told from later work. The file stays as it is and is
             // named by its new path, though the request asks for the old one.
             it.other_chat({edit("d/a", "5\n", "B\n"), run("mv d e"), edit("e/a", "3\n", "C\n"),
                            run("sed -i 's/$/;/' e/a")});
           }},
      {.about = "he works on an edited file whose folder then goes, and on one of the same name",
       .before = {{"cart/a", kFive}, {"pay/a", kFive}},
       .turn = {edit("cart/a", "1\n", "A\n")},
       .endings = {{"reject all",
                    Files{{"cart/a", kFive + "his\n"}, {"pay/a", "A\n2\n3\n4\n5\n"}},
                    {},
                    here}},
       .since =
           [](Others& it) {
             // "pay/a" now has exactly the text that the agent gave "cart/a", and "cart" is then
             // deleted. The rejection has to bring back "cart/a" with his line and leave "pay/a"
             // alone, however alike the two are.
             it.save("cart/a", "A\n2\n3\n4\n5\nhis\n");
             it.save("pay/a", "A\n2\n3\n4\n5\n");
             it.next_turn({run("rm -r cart")});
           }},
      {.about = "a formatter goes over an edited file",
       .before = {{"a", "a=1\nb=2\nc=3\nd=4\n"}},
       .turn = {edit("a", "a=1", "a=7"), run("sed -i '/d/s/=/ = /' a")},
       .endings = {{"reject a", Files{{"a", "a=1\nb=2\nc=3\nd=4\n"}}, {}, here},
                   {"reject a", Files{{"a", "a=1\nb=2\nc=3\nd = 4\n"}}, {}, there}}},
      {.about = "a name ends with a blank",
       .before = {{"notes", "1\n"}, {"notes ", "1\n"}},
       .turn = {edit("notes", "1", "2"), edit("notes ", "1", "2")},
       .endings = {{"reject notes ", Files{{"notes", "2\n"}, {"notes ", "1\n"}}}}},
      {.about = "git ignores an edited file",
       .before = {{".gitignore", "a\n"}, {"a", "1\n"}},
       .turn = {edit("a", "1", "2")},
       .endings = {{"reject a", Files{{".gitignore", "a\n"}, {"a", "1\n"}}},
                   {"go back", Files{{".gitignore", "a\n"}, {"a", "1\n"}}}}},
      {.about = "git ignores an edited file, and he has accepted the edit",
       .before = {{".gitignore", "a\n"}, {"a", "1\n"}},
       .turn = {edit("a", "1", "2")},
       .endings = {{"go back", Files{{".gitignore", "a\n"}, {"a", "1\n"}}}},
       .since = [](Others& it) { it.accept("a"); }},
      {.about = "a command changes a repository in the project",
       .before = {{"a", "1\n"}, {"part/f", "1\n"}},
       .turn = {run("echo 2 > a; echo 2 > part/f")},
       .endings = {{"go back", Files{{"a", "1\n"}, {"part/f", "2\n"}}, {"part"}}}},
      {.about = "he saves again and again while the chat goes back",
       .before = {{"a", kFive}, {"b", "1\n"}},
       .turn = {edit("a", "1\n", "A\n"), edit("b", "1", "2")},
       .endings = {{"go back", Files{{"a", "his 99\n"}, {"b", "1\n"}}, {"a"}}},
       .since = [](Others& it) { it.save("a", "his\n"); },
       .during =
           [](Others& it) {
             // These saves fall between the request and its answer. Wherever they meet the
             // restoring, the last one, "his 99", must be what the file holds in the end, while
             // "b" goes back as usual.
             for (int i = 0; i < 100; ++i) it.save("a", "his " + std::to_string(i) + "\n");
           }},
      {.about = "nothing can be written in the folder of one of the files",
       .before = {{"a", "1\n"}, {"d/a", "1\n"}, {"e", "1\n"}},
       .turn = {edit("a", "1", "2"), edit("d/a", "1", "2"), edit("e", "1", "2"),
                run("rm d/a; chmod a-w d")},
       .endings = {{"reject all", Files{{"a", "1\n"}, {"e", "1\n"}}, {"d/a"}}}},
      {.about = "an edit is accepted, and the file is edited again",
       .before = {{"a", kFive}},
       .turn = {edit("a", "1\n", "A\n")},
       .endings = {{"go back", Files{{"a", kFive}}}, {"go back strictly", Files{{"a", kFive}}}},
       .since =
           [](Others& it) {
             // Accepting settles the first edit for the review, but going back to the first turn
             // must still undo it together with the later one, which gives all five lines again.
             it.accept("a");
             it.next_turn({edit("a", "5\n", "B\n")});
           }},
  };
  return all;
}

// Git refuses to commit without a name and an address. With the global configuration set to
// /dev/null, settings of whoever runs the tests have no effect on these commits.
std::map<std::string, std::string> author() {
  return {{"GIT_CONFIG_GLOBAL", "/dev/null"},
          {"GIT_AUTHOR_NAME", "A"},
          {"GIT_AUTHOR_EMAIL", "a@b"},
          {"GIT_COMMITTER_NAME", "A"},
          {"GIT_COMMITTER_EMAIL", "a@b"}};
}

// Two daemons work on the same projects: "daemon" runs the chats, and "window" does what the user
// does by hand. Both live as long as the test of one player, and play() gives each ending a new
// project and chat, so that nothing carries over.
class TakingBack : public ChatTest, public Others, public testing::WithParamInterface<Player> {
 protected:
  void SetUp() override {
    if (!GetParam().is_here && ::geteuid() != 0) {
      GTEST_SKIP() << "only root can make a machine with other files";
    }
    // Else root writes into every folder.
    ::prctl(PR_CAPBSET_DROP, CAP_DAC_OVERRIDE);
    // The drop comes before the daemons start because the bounding set takes effect when a program
    // is executed. What is started from here on, and what that starts, can no longer write into a
    // folder against its permissions, which the case of the unwritable folder relies on.
    fs::create_directory(sync);
    if (!GetParam().is_here) {
      fs::create_directory(top);
      machine.emplace(top, workspace);
    }
    // The stub has to be set up before start(), which brings up the daemon that will be asked for
    // it.
    if (!GetParam().is_ours) add_stub_agent();
    start();
    // The last file of those that come with a first start. Going back would name them.
    const fs::path last = files / "data/data/sparks/builtin-brask-focus/.builtin-manifest.json";
    while (!fs::exists(last)) sleep_for(std::chrono::milliseconds(5));
    // merge() keeps an entry that is already there, so the author's values win over those of
    // places(). The window needs them for the commits that the user makes in the application.
    auto environment = author();
    environment.merge(places());
    window.emplace(environment);
    if (machine) {
      for (RunningDaemon* one : {&*daemon, &*window}) connect(*one, *machine);
    }
  }

  // What each request says of the project.
  Json in_project(Json more = JsonObject()) const {
    // The path is the same for projects here and there. What tells them apart is the connection,
    // "c1", and a workspace id that includes the project's name.
    more.set("workspacePath", (workspace / project).string());
    if (machine) {
      more.set("workspaceId", "there-" + project);
      more.set("remoteConnectionId", "c1");
      more.set("remoteSshHost", "127.0.0.1");
    }
    return more;
  }
  // Speaks for the chat in "chat", so play() must have set it. Requests of another chat pass their
  // own id to in_project() instead.
  Json of_chat(Json more = JsonObject()) const {
    more.set("sessionId", chat);
    return in_project(std::move(more));
  }

  // Returns the id and leaves "chat" alone, so that other_chat() can use it while the first chat
  // stays the one to take back. Full access is set before the first turn, as nobody here would
  // answer a question about permission.
  std::string create() {
    Json request = in_project({{"sessionName", "Chat"}, {"clientId", "stub"}});
    const Json created = daemon->answer(
        daemon->call(GetParam().is_ours ? "create_session" : "create_acp_flow_session", request));
    EXPECT_TRUE(created["result"]["sessionId"].text()) << write_json(created);
    request.set("sessionId", created["result"]["sessionId"]);
    request.set("mode", "full_access");
    daemon->result("set_session_permission_mode", request);
    return std::string(created["result"]["sessionId"].text().value_or(""));
  }

  // Replaces all "$S" by the folder the test shares with the commands. Only commands pass through
  // here: the paths and texts of edits are used as they stand.
  std::string command(std::string text) const {
    for (std::size_t at; (at = text.find("$S")) != text.npos;) text.replace(at, 2, sync.string());
    return text;
  }

  // Has a chat do something, and comes back when it has begun.
  void begin(const std::string& id, const std::vector<Step>& steps) {
    // The test chooses the turn's id, so it can name the turn later without asking for it. Calls
    // are numbered from 0 within it: the second step of "p3-turn-7" is "p3-turn-7-1".
    const std::string turn = project + "-turn-" + std::to_string(++turns);
    Json request = in_project({{"sessionId", id}, {"clientId", "stub"}, {"turnId", turn}});
    std::vector<ScriptedCall> calls;
    // Each step is written down twice, as a call for our agent and as a line of the prompt for the
    // stub. The full stop keeps "Do p1-turn-1." from being a part of "Do p1-turn-10.".
    std::string prompt = "Do " + turn + ".";
    for (const Step& step : steps) {
      const std::string call = turn + "-" + std::to_string(calls.size());
      if (step.kind == Step::runs) {
        const std::string line = command(step.path);
        calls.push_back({call, "ExecCommand", {{"command", line}, {"description", "Work"}}});
        prompt += "\nrun " + line;
        continue;
      }
      const Json edit{{"path", step.path}, {"old_string", step.old}, {"new_string", step.text}};
      const Json whole{{"path", step.path}, {"content", step.text}};
      const bool is_edit = step.kind == Step::edits;
      calls.push_back({call, is_edit ? "Edit" : "Write", is_edit ? edit : whole});
      // One line per step, since JSON escapes the line ends in the texts: edit ["a","1\n","A\n"].
      // A null in the middle stands for writing the whole file.
      prompt += (step.is_told_late ? "\nedit! " : "\nedit ") +
                write_json(JsonArray{step.path, is_edit ? Json(step.old) : Json(), step.text});
    }
    // The steps come from the model here, so the prompt shrinks to its first sentence. Both
    // replies, the calls and the closing "Done", must be in place before the request is sent.
    if (GetParam().is_ours) {
      prompt = "Do " + turn + ".";
      model.reply(tool_calls(calls), prompt);
      model.reply(text({"Done"}), prompt);
    }
    request.set("userInput", prompt);
    // The answer says that the turn has begun, not that it's over. The caller has to follow with
    // end().
    const Json begun = daemon->answer(
        daemon->call(GetParam().is_ours ? "start_dialog_turn" : "start_acp_dialog_turn", request));
    EXPECT_FALSE(begun.find("error")) << write_json(begun);
  }
  // Drops the events of other chats while it waits, so a chat that finished during another's end()
  // would be waited for in vain. The waiting command prevents that when another chat acts in the
  // middle of a turn. A failed turn is reported and ends the wait.
  void end(const std::string& id) {
    for (;;) {
      const Json event = daemon->next_event();
      if (event["payload"]["sessionId"] != id) continue;
      if (event["event"] == "agentic://dialog-turn-completed") return;
      if (event["event"] == "agentic://dialog-turn-failed") {
        ADD_FAILURE() << write_json(event);
        return;
      }
    }
  }

  // The user's part. He has the same project open in another window.
  void save(const std::string& path, const std::string& text) override {
    // Goes through the application, unlike commit(), and names the file as the application does,
    // even when it really lies below "top".
    Json request{{"path", (workspace / project / path).string()}, {"content", text}};
    if (machine) request.set("remoteConnectionId", "c1");
    const Json saved = window->answer(window->call("write_file_content", request));
    EXPECT_FALSE(saved.find("error")) << write_json(saved);
  }
  void accept(const std::string& path) override {
    EXPECT_EQ(window->result("accept_file", of_chat({{"filePath", path}}))["success"], true);
  }
  void rename(const std::string& path, const std::string& now) override {
    // Carries no connection, so it's for projects on this machine. The case that renames is
    // limited to them: its "reject all" asks for here(), and going back is skipped elsewhere.
    const Json request{{"oldPath", (workspace / project / path).string()},
                       {"newPath", (workspace / project / now).string()}};
    EXPECT_FALSE(window->answer(window->call("rename_file", request)).find("error"));
  }
  void commit(const std::string& path, const std::string& text) override {
    // Written straight to the disk, so the application doesn't see who made the file. It first
    // hears of it when it is asked to add and commit it.
    std::ofstream(top / project / path) << text;
    const std::string tree = workspace / project;
    const Json files{{"repositoryPath", tree}, {"files", JsonArray{path}}};
    EXPECT_EQ(window->result("git_add_files", files)["success"], true);
    const Json message{{"repositoryPath", tree}, {"message", "His"}};
    EXPECT_EQ(window->result("git_commit", message)["success"], true);
  }
  void type(const std::string& command) override {
    window->result(
        "terminal_create",
        {{"sessionId", project}, {"shell", "sh"}, {"cwd", (workspace / project).string()}});
    // terminal_write only hands over the keys, with "\r" as Enter. The file "typed" shows that the
    // shell has got past the command, and is removed so that the next call doesn't find it.
    const std::string line = command + "; touch " + (sync / "typed").string() + "\r";
    window->result("terminal_write", {{"sessionId", project}, {"data", line}});
    while (!fs::exists(sync / "typed")) sleep_for(std::chrono::milliseconds(5));
    fs::remove(sync / "typed");
    window->result("terminal_close", {{"sessionId", project}});
  }
  // Returns when the other turn is over, so its changes are complete before the case goes on.
  void other_chat(const std::vector<Step>& steps) override {
    const std::string other = create();
    begin(other, steps);
    end(other);
  }
  void next_turn(const std::vector<Step>& steps) override {
    begin(chat, steps);
    end(chat);
  }

  // The reverse of found(): both use the same notation for modes and links, so what is laid out
  // can be compared with what is there later.
  void lay_out(const Files& wanted) const {
    for (const auto& [name, text] : wanted) {
      const fs::path path = top / project / name;
      fs::create_directories(path.parent_path());
      // A link is made with its target as written, whether or not that exists yet. It must not go
      // on to the lines below, which would write through it.
      if (text.starts_with("-> ")) {
        fs::create_symlink(text.substr(3), path);
        continue;
      }
      // "0600 1\n" has its mode in the first four characters and its text from the sixth on. stoi
      // reads octal digits and stops at the blank. The mode is set outright, also for 0644, so the
      // umask has no say.
      const bool has_mode = text.size() > 5 && text[0] == '0' && text[4] == ' ';
      std::ofstream(path) << text.substr(has_mode ? 5 : 0);
      fs::permissions(path, fs::perms(has_mode ? std::stoi(text, nullptr, 8) : 0644));
    }
  }
  // All there is, and what a folder "part" has in a repository of its own.
  void commit() const {
    // "part" comes first: once it has a commit of its own, the outer "git add" records it as a
    // repository and not its files one by one. Where there is no such folder, the test in front
    // skips it.
    constexpr const char* kEach = R"(for folder in part .; do
  [ ! -d $folder ] || (cd $folder && git init -q && git add . && git commit -qm 1) || exit
done)";
    brask::run({.program = "sh",
                .arguments = {"-c", kEach},
                .directory = top / project,
                .environment = author()});
  }
  Files found() const {
    Files all;
    // Folders don't show up by themselves, so an empty one left behind makes no difference. A link
    // to a folder isn't entered, as the iterator doesn't follow links unless told to.
    for (fs::recursive_directory_iterator it(top / project), end; it != end; ++it) {
      const std::string name = it->path().lexically_relative(top / project);
      // Git's own files change with each commit or checkpoint and say nothing about the project.
      // The name is checked before the kind.
      if (it->path().filename() == ".git") {
        it.disable_recursion_pending();
      } else if (it->is_symlink()) {
        // Has to come before the check for a regular file, which follows links and would report
        // the target's text as the file's.
        all[name] = "-> " + fs::read_symlink(it->path()).string();
      } else if (it->is_regular_file()) {
        const auto mode = static_cast<unsigned>(it->status().permissions());
        // Holds four octal digits, a blank and the closing zero. It stays empty for 0644, so
        // ordinary files compare by their text alone.
        char shown[8] = "";
        if (mode != 0644) std::snprintf(shown, sizeof shown, "%04o ", mode);
        all[name] = shown + read_file(it->path()).value();
      }
    }
    return all;
  }

  // Gives the answer to the request that ends the case.
  Json take_back(const Ending& ending, const Act& during) {
    // Rejecting one file is what remains when no other way matches, so the fixed words are tried
    // first.
    std::string method = "reject_file";
    Json request = of_chat();
    if (ending.way.starts_with("go back")) {
      // The exact words mean the lenient way, which restores what it can. Anything longer that
      // starts like this is the strict one.
      method = ending.way == "go back" ? "rewind_session_to_turn" : "rollback_session_to_turn";
      request.set("targetTurnId", first_turn);
      request.set("workspaceScope", "conversationAndWorkspace");
    } else if (ending.way == "reject all") {
      method = "rollback_session";
    } else if (ending.way.starts_with("reject edit ")) {
      method = "reject_operation";
      const Json edits = daemon->result("get_session_operations", request);
      // Edits are counted from 1 in the table: "reject edit 1" leaves "1" after its first 12
      // characters and takes entry 0 of the list.
      const std::size_t number = std::stoul(ending.way.substr(12));
      if (edits.array()->size() < number) {
        ADD_FAILURE() << write_json(edits);
        return {};
      }
      request.set("operationId", (*edits.array())[number - 1]["operation_id"]);
    } else {
      // All that follows "reject " is the name, a blank at its end included, which "notes "
      // depends on.
      request.set("filePath", (workspace / project / ending.way.substr(7)).string());
    }
    // Call and answer are kept apart so that others can act while the request is under way.
    const std::string id = daemon->call(method, request);
    if (during) during(*this);
    return daemon->answer(id);
  }

  // What was taken back comes back with one call, but for what others have written since; and goes
  // again with one more.
  void check_undo(const Ending& ending, const Files& before, bool has_others, const Json& answer) {
    // The answer has the id of the snapshot to return to, except after "reject all", where it
    // comes with an event.
    Json id = answer["result"]["undoSnapshotId"];
    if (ending.way == "reject all") id = daemon->event("session_rolled_back")["undoSnapshotId"];
    const Files after = found();
    // Normally undoing leads back to exactly what was there before. If somebody saved during the
    // taking back, the named files keep what he wrote: "a" held "his" before, but must hold "his
    // 99" after the undo.
    Files wanted = before;
    for (const std::string& name : ending.named) {
      if (has_others && after.contains(name)) wanted[name] = after.at(name);
    }
    // The first round undoes the taking back, and the second undoes that undo. Each answer has the
    // id for the next round, and neither may leave a file unrestored.
    for (const Files& there : {wanted, after}) {
      Json request = of_chat({{"workspaceScope", "conversationAndWorkspace"}});
      request.set("targetTurnId", id);
      const Json undone = daemon->answer(daemon->call("rewind_session_to_turn", request));
      EXPECT_EQ(found(), there) << write_json(undone);
      EXPECT_TRUE(undone["result"]["unrestoredFiles"].is_null()) << write_json(undone);
      id = undone["result"]["undoSnapshotId"];
    }
  }

  void play(const Case& it, const Ending& ending) {
    // A new number for each ending gives a folder, a repository and turn ids that no earlier one
    // has used.
    project = "p" + std::to_string(++projects);
    fs::create_directories(workspace / project);
    fs::create_directories(top / project);
    lay_out(it.before);
    commit();
    chat = create();
    begin(chat, it.turn);
    // Built from the number that begin() has just used. It must be kept before "since" runs,
    // because next_turn() raises the count, and going back still has to aim at the first turn.
    first_turn = project + "-turn-" + std::to_string(turns);
    if (it.meanwhile) {
      while (!fs::exists(sync / "waits")) sleep_for(std::chrono::milliseconds(5));
      // The command now hangs in its loop and the turn can't finish. Removing "waits" lets it go
      // on, so what the others did is there before the rest of the command runs.
      it.meanwhile(*this);
      fs::remove(sync / "waits");
    }
    end(chat);
    if (it.since) it.since(*this);

    // Taken after the others' changes, so a refusal is held to leave their work as well as the
    // agent's.
    const Files before = found();
    const Json answer = take_back(ending, it.during);
    EXPECT_EQ(found(), ending.after.value_or(before)) << write_json(answer);
    const bool is_refused = answer.find("error") || answer["result"]["success"] == false;
    // "reject all" does what it can and still reports failure when something stays. If the user
    // has corrected "a", then "b" goes back, and the answer is a refusal that names "a".
    const bool names_some = ending.way == "reject all" && !ending.named.empty();
    EXPECT_EQ(is_refused, !ending.after || names_some) << write_json(answer);
    if (is_refused) {
      EXPECT_THAT(write_json(answer), testing::HasSubstr(ending.named.at(0)));
    } else if (ending.way.starts_with("go back")) {
      // Null counts as an empty list, so an ending that names nothing accepts either.
      const Json& left = answer["result"]["unrestoredFiles"];
      EXPECT_EQ(left.is_null() ? Json(JsonArray()) : left,
                Json(JsonArray(ending.named.begin(), ending.named.end())))
          << write_json(answer);
    }
    // Where all was refused, nothing has changed and there is no step to undo.
    if (ending.after) check_undo(ending, before, it.during != nullptr, answer);
    // Commands in some cases put a file outside the project and link to it. It must still hold
    // "2", which shows that nothing was restored through the link. It's removed so that the next
    // ending doesn't check it again.
    const fs::path out = sync / "out";
    if (fs::exists(out)) {
      EXPECT_EQ(read_file(fs::is_directory(out) ? out / "a" : out), "2\n");
      fs::remove_all(out);
    }
  }

  // Beside the projects and not in them, so the signals between test and commands never count as
  // changed files.
  const fs::path sync = files / "sync";
  // Where the project's files really are. Requests speak of "workspace", while the test lays out
  // and reads files here. For a project on this machine the two are the same folder.
  const fs::path top = GetParam().is_here ? workspace : files / "theirs";
  std::optional<TestMachine> machine;
  std::optional<RunningDaemon> window;  // the user's other one
  // Set anew by play() for each ending. The helpers above read them, so none of those that speak
  // of a project or chat works before that.
  std::string project, chat, first_turn;
  int projects = 0;
};

// The flags are is_ours and is_here, in this order. The name becomes the end of the test's name,
// so it may have only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Everywhere, TakingBack,
                         testing::Values(Player{"Ours", true, true}, Player{"Another", false, true},
                                         Player{"OursThere", true, false},
                                         Player{"AnotherThere", false, false}),
                         [](const auto& it) { return it.param.name; });

// All cases of a player run in one test, so the daemons and the other machine are set up once and
// not for each ending. Checks that fail don't stop the loop, and the trace tells which case and
// ending they belong to.
TEST_P(TakingBack, TakesTheAgentsWorkAndNothingElse) {
  for (const Case& it : cases()) {
    for (const Ending& ending : it.endings) {
      if (!ending.who(GetParam())) continue;
      // There are no checkpoints of another machine, and no strict way for other programs' agents.
      if (machine && ending.way.starts_with("go back")) continue;
      if (!GetParam().is_ours && ending.way == "go back strictly") continue;
      SCOPED_TRACE(it.about + ": " + ending.way);
      play(it, ending);
    }
  }
}

}  // namespace
}  // namespace brask
