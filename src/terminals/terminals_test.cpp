/*
 * Sends the terminal commands through a router to real shells, to a test machine behind SSH and to
 * one session built by hand, and checks the answers and the events. All tests share a fixture with
 * one stream of events: call() gives a command, event() waits for the next fitting event and see()
 * gathers shown text. Waiting drops the events that it passes, so a test has to ask for things in
 * the order in which they come. Programs print sums such as $((1+1)), because the typed line is
 * echoed and would otherwise be taken for their output.
 */
#include "terminals/terminals.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "base/failure_of.h"
#include "base/files/change_time.h"
#include "base/files/temporary_directory.h"
#include "base/process/process_group.h"
#include "base/time/wall_clock.h"
#include "ssh/test_machine.h"
#include "terminals/terminal_commands.h"
#include "workspaces/catalog/workspace_commands.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// The commands as the application gives them, and the events that it gets.
class TerminalsTest : public testing::Test {
 protected:
  TerminalsTest() {
    add_terminal_commands(router_, terminals_);
    add_workspace_commands(router_, workspaces_);
  }
  // Ends the shells while the members that they use, such as the directory and the list of spans,
  // are still there.
  ~TerminalsTest() override { terminals_.close_all(); }

  // A refusal becomes a text that begins with "! ", so one comparison covers answers and errors
  // alike.
  Json call(const char* command, Json params = {}) {
    const Reply reply = router_.dispatch(command, std::move(params), bus_);
    if (const auto* error = std::get_if<RpcError>(&reply)) return "! " + error->message;
    return std::get<Json>(reply);
  }

  // A shell without anybody's settings, when it is ready.
  void open(const std::string& id, const char* shell = "bash") {
    const std::string home = files_.path();
    // HOME points to this directory, so each shell reads its file from here and shows a prompt
    // that see() can wait for.
    std::ofstream(home + "/.bashrc") << "PS1='ready> '\n";
    std::ofstream(home + "/.zshrc") << "PS1='ready> '\n";
    const Json opened =
        call("terminal_create",
             {{"sessionId", id}, {"shell", shell}, {"cwd", home}, {"env", {{"HOME", home}}}});
    ASSERT_EQ(opened["status"], Json("Running")) << write_json(opened);
    see(id, "ready> ");
  }
  void type(const std::string& id, const std::string& keys) {
    EXPECT_EQ(call("terminal_write", {{"sessionId", id}, {"data", keys}}), Json());
  }

  // The next event of a terminal of that kind.
  Json event(const std::string& id, const char* type) {
    // The explicit vector picks the other overload, which gives the whole event. Here only its
    // inner payload is of interest.
    return event(id, std::vector<Json>{type})["payload"];
  }
  // The next of these kinds, with its "type".
  Json event(const std::string& id, const std::vector<Json>& types) {
    Json found;
    const bool in_time = within(60s, [&] {
      for (;;) {
        const auto received = wait_for(events_);
        const auto* event = std::get_if<0>(&received);
        // Anything but an event means that some were missed. The awaited one may be among them, so
        // this fails at once instead of after a minute.
        if (!event) throw Failure("events were lost");
        const Json& payload = (*event)->payload;
        // Events that don't fit are gone for good, also those of other terminals.
        if ((*event)->name != "terminal_event") continue;
        if (std::ranges::find(types, payload["type"]) == types.end()) continue;
        if (payload["payload"]["session_id"] != Json(id)) continue;
        found = payload;
        return;
      }
    });
    EXPECT_TRUE(in_time) << "no event " << write_json(types.front());
    return found;
  }
  // What is shown up to a text.
  std::string see(const std::string& id, const std::string& text) {
    // What came after the text is kept for the next call: of "a ready> b", asking for "ready> "
    // returns "a ready> " and leaves "b".
    std::string& unseen = unseen_[id];
    // An event that doesn't come in time counts as a failure and adds no text, so without the
    // second condition this would go on forever.
    while (unseen.find(text) == unseen.npos && !testing::Test::HasFailure()) {
      unseen += event(id, "Data")["data"].text().value_or("");
    }
    if (unseen.find(text) == unseen.npos) ADD_FAILURE() << text << " not in " << unseen;
    // When the text is missing, find() gives npos and the minimum is the whole length, so all that
    // was shown is returned and used up.
    const std::size_t end = std::min(unseen.find(text), unseen.size());
    const std::string seen = unseen.substr(0, end + text.size());
    unseen.erase(0, seen.size());
    return seen;
  }

  // The order of the members matters: the directory comes first because the stores live in it, and
  // the terminals come after the stores, connections and spans that they refer to. They are
  // destroyed the other way round.
  const TemporaryDirectory files_;
  const EventBus bus_{4096};
  EventBus::Receiver events_ = bus_.subscribe();
  WorkspaceStore workspaces_{StorageRoots::from_user_root(files_ / "user")};
  SshConnections connections_{StorageRoots::from_user_root(files_ / "user")};
  struct Span {
    std::uint64_t begin, end;
  };
  Guarded<std::vector<Span>> typed_;  // when he may have written by what he has typed
  Terminals terminals_{workspaces_, connections_, [this](const auto&, auto begin, auto end) {
                         typed_.lock()->push_back({begin, end});
                       }};
  std::map<std::string, std::string> unseen_;
  Router router_;
};

// Takes each shell through a whole life: size, interrupt, stop, wide characters, history and exit.
TEST_F(TerminalsTest, RunRealShells) {
  for (const char* shell : {"bash", "zsh"}) {
    SCOPED_TRACE(shell);
    const std::string id = std::string("in ") + shell;
    open(id, shell);
    // Full-screen programs would stay at a size that stands in the environment.
    type(id, "echo $TERM $(stty size)/$(printenv COLUMNS LINES)/\r");
    // stty gives rows before columns. Nothing between the slashes means that neither COLUMNS nor
    // LINES is set.
    see(id, "xterm-256color 24 80//");
    call("terminal_resize", {{"sessionId", id}, {"cols", 100}, {"rows", 30}});
    type(id, "stty size\r");
    see(id, "30 100");

    // What is typed shows before anybody reads it, so the program has to say that it runs.
    const std::string program = "sh -c 'echo runs=$((1+1)); exec sleep 1000'\r";
    type(id, program);
    see(id, "runs=2");
    call("terminal_interrupt", {{"sessionId", id}});
    see(id, "ready> ");
    type(id, "echo after=$?\r");
    // 128 + 2, as shells report a program that SIGINT has ended.
    see(id, "after=130");
    type(id, program);
    see(id, "runs=2");
    // Blanks and small letters are accepted. The program is stopped and not ended, which matters
    // for the exit below.
    call("terminal_signal", {{"sessionId", id}, {"signal", " sigtstp "}});
    see(id, "ready> ");
    // Characters of two, three and four bytes in UTF-8 have to come through whole.
    type(id, "echo é€😀$((1+1))\r");
    see(id, "é€😀2");

    // Another window draws it all again.
    const Json history = call("terminal_get_history", {{"sessionId", id}});
    EXPECT_THAT(std::string(*history["data"].text()), HasSubstr("after=130"));
    EXPECT_GE(history["events"].array()->size(), 2u);
    EXPECT_EQ(history["cursor"], history["nextOffset"]);

    type(id, "exit 7\rexit 7\r");  // the first is only warned of the stopped program
    EXPECT_EQ(event(id, "Exit")["exit_code"], Json(7));
    EXPECT_EQ(call("terminal_write", {{"id", id}, {"data", "x"}}),
              Json("! Terminal session '" + id + "' is not accepting input"));
    // A terminal whose shell has exited can still be asked about, though it takes no more input.
    EXPECT_EQ(call("terminal_get", {{"id", id}})["status"], Json("Exited"));
  }
}

TEST_F(TerminalsTest, HaveAProgramDrawAnewWhatIsLost) {
  open("t");
  // A shell runs its trap only between commands, so the short sleeps let it answer soon. It prints
  // its size whenever it is told of a change.
  type("t", "sh -c 'trap \"stty size\" WINCH; echo runs=$((1+1)); while :; do sleep 0.01; done'\r");
  see("t", "runs=2");
  call("terminal_clear", {{"sessionId", "t"}});
  call("terminal_get_history", {{"sessionId", "t"}});
  see("t", "24 80");  // the system tells a program of its size only when that changes
}

TEST_F(TerminalsTest, CloseWithWhatRunsInThem) {
  // One shell tells its jobs, the other is too slow for that.
  for (const char* first : {"", "trap 'sleep 1003' HUP; "}) {
    // The second round opens the same id again, which works only because closing has forgotten the
    // first.
    open("a");
    type("a", std::string(first) + "sleep 1001 & sh -c 'echo runs=$((1+1)); exec sleep 1002'\r");
    // Asked before closing, since afterwards the terminal isn't found any more.
    const pid_t shell = static_cast<pid_t>(*call("terminal_get", {{"id", "a"}})["pid"].integer());
    see("a", "runs=2");
    EXPECT_EQ(call("terminal_close", {{"id", "a"}}), Json());
    // A shell that is slow to end does so when its terminal is gone.
    const bool is_slow = event("a", {"Exit", "SessionDestroyed"})["type"] == "SessionDestroyed";
    event("a", is_slow ? "Exit" : "SessionDestroyed");
    EXPECT_FALSE(is_alive(shell));
    // The shell is gone by now, but what it has started may need a moment longer.
    const Deadline soon = after(60s);
    while (has_living_member(shell) && Clock::now() < soon) sleep_for(5ms);
    EXPECT_FALSE(has_living_member(shell)) << first;
  }
  EXPECT_EQ(call("terminal_close", {{"id", "a"}}), Json("! Terminal session 'a' not found"));

  // What was typed and not sent stays so.
  open("c");
  // There is no "\r", so the line is never entered. Had closing sent it, the file would stand in
  // the shell's directory.
  type("c", "touch sent ");
  see("c", "touch sent ");
  EXPECT_EQ(call("terminal_close", {{"id", "c"}}), Json());
  EXPECT_FALSE(std::filesystem::exists(files_ / "sent"));

  // Who doesn't hear is killed.
  open("b");
  // With HUP and TERM ignored, only a kill can end this shell. It then has no exit code, and its
  // status is "Stopped" and not "Exited".
  type("b", "trap '' HUP TERM; echo deaf=$((1+1)); while :; do sleep 0.1; done\r");
  see("b", "deaf=2");
  EXPECT_EQ(call("terminal_signal", {{"id", "b"}, {"signal", "kill"}}), Json());
  EXPECT_EQ(event("b", "Exit")["exit_code"], Json());
  EXPECT_EQ(call("terminal_get", {{"id", "b"}})["status"], Json("Stopped"));
}

TEST_F(TerminalsTest, FollowTheShell) {
  std::filesystem::create_directory(files_ / "d");
  open("a");
  // The marks are printed by hand: E carries the command line, C says that it starts and D;3 that
  // it ended with 3. So the events speak of "make" though none runs.
  type("a", "printf '\\033]633;E;make\\007\\033]633;C\\007\\033]633;D;3\\007'\r");
  EXPECT_EQ(event("a", "CommandStarted")["command"], Json("make"));
  EXPECT_EQ(event("a", "CommandFinished")["exit_code"], Json(3));
  EXPECT_EQ(call("terminal_has_shell_integration", {{"id", "a"}}), Json(true));
  call("terminal_send_command", {{"id", "a"}, {"command", "cd d"}});
  // The shell reports the real path, and the temporary directory may be reached through a link.
  const std::string directory = std::filesystem::canonical(files_ / "d");
  EXPECT_EQ(event("a", "CwdChanged")["cwd"], Json(directory));

  // A command beside the terminal is run where the shell is, and shown there.
  const Json done =
      call("terminal_execute", {{"id", "a"}, {"command", "pwd; echo err >&2; exit 3"}});
  // Both outputs come back together. The "exit 3" ends only the command, as the terminal is used
  // further on.
  EXPECT_EQ(done["output"], Json(directory + "\nerr\n"));
  EXPECT_EQ(done["exitCode"], Json(3));
  // The text has to be looked for before the event below, because waiting for that one would drop
  // it.
  EXPECT_THAT(see("a", "err\n"), HasSubstr(directory));
  EXPECT_EQ(event("a", "CommandFinished")["command_id"], done["commandId"]);

  // However it has got there.
  type("a", "cd /usr && echo at=$((1+1))\r");
  // The sum is printed only if the cd has worked, so the shell is surely in /usr by then.
  see("a", "at=2");
  EXPECT_EQ(call("terminal_execute", {{"id", "a"}, {"command", "pwd"}})["output"], Json("/usr\n"));
  EXPECT_EQ(call("terminal_get", {{"id", "a"}})["cwd"], Json("/usr"));
}

// As a server's shell does behind "ssh", or any file that is shown.
TEST_F(TerminalsTest, BelieveTheSystemAndNotWhatIsShown) {
  open("a");
  // The printed mark claims a directory /usr on another host, while the shell itself hasn't moved.
  type("a", "printf '\\033]7;file://server/usr\\007'; echo shown=$((1+1))\r");
  see("a", "shown=2");
  const std::string home = std::filesystem::canonical(files_.path());
  EXPECT_EQ(call("terminal_execute", {{"id", "a"}, {"command", "pwd"}})["output"],
            Json(home + "\n"));
  type("a", "exit\r");
  event("a", "Exit");
  EXPECT_EQ(call("terminal_get", {{"id", "a"}})["cwd"], Json(home));
}

// What agents do is theirs as soon as his command is over, and while he has none.
TEST_F(TerminalsTest, NoteHowLongHisCommandsMayWrite) {
  const std::filesystem::path file = files_ / "f";
  // The time of a file may lag behind the clock by a tick, so a span may begin that much later
  // than the file says. Its end gets no such leeway.
  const auto covers_writing = [&](const Span& it) {
    const std::uint64_t written = change_time(file);
    return it.begin <= written + kClockTick && written <= it.end;
  };
  for (const char* shell : {"bash", "zsh"}) {
    open(shell, shell);
    type(shell, "\r");
    see(shell, "ready> ");
    const auto entered = static_cast<std::uint64_t>(unix_milliseconds());
    // Four ways to write: at once, after a while, from the background when the prompt is long
    // back, and after a further Enter that the program waits for.
    for (const auto& [line, question] :
         {std::pair("echo > f", ""),
          {"sleep 1; echo > f", ""},
          {"(sleep 1; echo > f) &", ""},
          {"sh -c 'echo reads=$((1+1)); read a; echo > f'", "reads=2"}}) {
      type(shell, std::string(line) + "\r");
      if (*question) {
        see(shell, question);
        type(shell, "\r");
      }
      EXPECT_TRUE(within(60s, [&] {
        while (std::ranges::none_of(*typed_.lock(), covers_writing)) sleep_for(10ms);
      })) << line;
      // Otherwise the next line could be measured by the time of this file.
      std::filesystem::remove(file);
    }
    const Span first = typed_.lock()->front();
    // The empty line was entered before `entered` was taken. Had it been noted as a command, the
    // first span would begin too early.
    EXPECT_GE(first.begin, entered);
    // The first command writes and ends at once, so its span has to be short.
    EXPECT_LT(first.end, first.begin + 4000);
    // The last sleep keeps the command running when the terminal closes, so closing itself has to
    // note the span. That is why nothing is waited for afterwards.
    type(shell, "sleep 1.5; echo > f; sleep 1003\r");
    while (!std::filesystem::exists(file)) sleep_for(10ms);
    terminals_.close(shell);
    EXPECT_TRUE(std::ranges::any_of(*typed_.lock(), covers_writing)) << "closed right then";
    std::filesystem::remove(file);
    typed_.lock()->clear();
  }
}

TEST_F(TerminalsTest, InterruptAProgramThatReadsNothing) {
  // A line has 36 bytes, so the pastes have 3600 and 18000. The first fits into the 4096 that a
  // Linux terminal keeps for its reader, the second doesn't.
  for (const std::size_t lines : {100, 500}) {
    const std::string id = "with " + std::to_string(lines);
    open(id);
    type(id, "sh -c 'echo runs=$((1+1)); exec sleep 1000'\r");
    see(id, "runs=2");
    std::string paste;
    for (std::size_t line = 0; line < lines; ++line)
      paste += "echo pasted=$((40+2)) and much more\r";
    auto typing = spawn([&] { return call("terminal_write", {{"id", id}, {"data", paste}}); });
    // Goes on after 300 ms at the latest, as the write may be stuck until the interrupt.
    wait_any(typing.end(), at(after(300ms)));
    EXPECT_EQ(call("terminal_interrupt", {{"sessionId", id}}), Json());
    typing.join();
    type(id, "echo after=$?\r");
    // "pasted=42" could only come from a shell that ran a pasted line, since the echo shows the
    // sum as it was typed.
    EXPECT_THAT(see(id, "after=130"), testing::Not(HasSubstr("pasted=42")));
  }
}

TEST_F(TerminalsTest, BeginInTheirWorkspace) {
  const std::string root = std::filesystem::canonical(files_.path()) / "project";
  std::filesystem::create_directory(root);
  const Json workspace = call("open_workspace", {{"path", root}});
  const auto cwd = [&](Json request) {
    request.set("workspaceId", workspace["id"]);
    return call("terminal_create", std::move(request))["cwd"];
  };
  // Without a directory the root of the workspace is taken. An asked one wins, yet that terminal
  // still counts for the workspace, hence two in the list.
  EXPECT_EQ(cwd({}), Json(root));
  EXPECT_EQ(cwd({{"cwd", "/"}}), Json("/"));
  EXPECT_EQ(call("terminal_list", {{"workspaceId", workspace["id"]}}).array()->size(), 2u);
}

TEST_F(TerminalsTest, RunCommandsWithALimit) {
  // One sleep is in the background and one in front. The limit has to end the command and still
  // give what was printed before.
  const Json late = call("terminal_execute",
                         {{"command", "echo begun; sleep 1003 & sleep 1003"}, {"timeoutMs", 3000}});
  EXPECT_EQ(late["output"], Json("begun\n"));
  EXPECT_EQ(late["completionReason"], Json("timedOut"));
  EXPECT_EQ(late["exitCode"], Json());
  // A command that kills itself is completed: only the limit makes it "timedOut".
  EXPECT_EQ(call("terminal_execute", {{"command", "kill -9 $$"}})["completionReason"],
            Json("completed"));
  // The largest number there is: added to the present time it would overflow.
  EXPECT_EQ(call("terminal_execute", {{"command", "sleep 0.1; echo hi"},
                                      {"timeoutMs", std::int64_t{9223372036854775807}}})["output"],
            Json("hi\n"));
  // What is left running doesn't hold up the answer.
  const auto begun = Clock::now();
  EXPECT_EQ(call("terminal_execute", {{"command", "sleep 100 & echo done"}})["output"],
            Json("done\n"));
  // The sleep left behind holds the output open for 100 seconds, so an answer within 60 shows that
  // nobody waited for it.
  EXPECT_LT(Clock::now() - begun, 60s);
}

// Each key is a request, and there is room for so many only.
TEST_F(TerminalsTest, RefuseWhatIsTypedBehindInputThatNobodyReads) {
  open("a");
  type("a", "stty raw; echo runs=$((1+1)); sleep 1004\r");
  see("a", "runs=2");
  const auto write = [&](const std::string& data) {
    return call("terminal_write", {{"id", "a"}, {"data", data}});
  };
  // A mebibyte is far more than the terminal holds, and the sleep reads none of it. The write
  // doesn't return, so it needs a task of its own.
  auto paste = spawn([&] { return write(std::string(1 << 20, 'x')); });
  const Json refusal("! Terminal session 'a' is not accepting input");
  Json answer;
  // The first keys may come before the paste has filled the room, so it is tried until one is
  // refused.
  for (const Deadline soon = after(60s); answer != refusal && Clock::now() < soon;) {
    answer = write("x");
  }
  EXPECT_EQ(answer, refusal);
  call("terminal_kill", {{"id", "a"}});
  // The waiting paste is answered too when its terminal ends, and with the same refusal.
  EXPECT_EQ(paste.join(), refusal);
}

TEST_F(TerminalsTest, ShowShellsOfOtherMachines) {
  const TestMachine machine;
  machine.connect(connections_);
  const Json opened =
      call("terminal_create",
           {{"sessionId", "far"}, {"connectionId", "c1"}, {"cwd", machine.files.path().string()}});
  EXPECT_EQ(opened["name"], Json("Remote"));
  EXPECT_EQ(opened["connectionId"], Json("c1"));
  EXPECT_TRUE(opened["pid"].is_null());
  // The server sets SSH_TTY only for a session with a terminal. Its number isn't known, so the
  // text is looked for in two pieces around it.
  type("far", "echo \"$PWD\" [$SSH_TTY] $(stty size)\r");
  see("far", machine.files.path().string() + " [/dev/");
  see("far", "] 24 80");
  call("terminal_resize", {{"sessionId", "far"}, {"cols", 100}, {"rows", 30}});
  EXPECT_EQ(
      call("terminal_execute", {{"sessionId", "far"}, {"command", "pwd"}}),
      Json("! SSH_PTY_CAPTURE_UNSUPPORTED: Use terminal_send_command or terminal_write on this "
           "SSH session"));
  // That there is such a directory here means nothing there.
  call("terminal_send_command", {{"sessionId", "far"}, {"command", "cd /"}});
  EXPECT_EQ(call("terminal_get", {{"id", "far"}})["cwd"], opened["cwd"]);
  // The SSH client tells the new size by itself, and what is typed may overtake it. A signal that
  // comes just before it waits is looked at only when something passes, so the loop writes.
  type("far", "until [ \"$(stty size)\" = '30 100' ]; do printf .; sleep 0.1; done; exit 3\r");
  EXPECT_EQ(event("far", "Exit")["exit_code"], Json(3));
  EXPECT_EQ(call("terminal_write", {{"sessionId", "far"}, {"data", "x"}}),
            Json("! SSH_PTY_CLOSED: The SSH terminal is no longer accepting requests"));
  // As when its last command was a client that couldn't connect.
  EXPECT_EQ(call("terminal_create",
                 {{"sessionId", "odd"}, {"connectionId", "c1"}, {"cwd", "/tmp"}})["initialCwd"],
            Json("/tmp"));
  // The SSH client also uses 255 for its own failures. Here the connection stands, so it is the
  // exit code of the shell.
  type("odd", "exit 255\r");
  EXPECT_EQ(event("odd", "Exit")["exit_code"], Json(255));
  connections_.disconnect("c1");  // while the machine is there
}

// As an SSH client does that takes its time to start, and has a shell around it.
TEST_F(TerminalsTest, TellTheirSizeAlsoToAClientThatListensLate) {
  // Until it has read a line there is no trap, and a change of size passes unnoticed. Waiting for
  // a sleep in the background lets the trap run at once, which a sleep in front would hold up.
  const char* const client = "read go; trap 'stty size; exit' WINCH; stty -echo; sleep 1000 & wait";
  // Built without the terminals, so the test has to call begin() itself. The client is passed as
  // $0, and the "exit" after it keeps the outer shell around it.
  TerminalSession session(
      {.id = "late",
       .name = {},
       .workspace_id = {},
       .source = {},
       .shell = {.type = ShellType::remote(), .path = {}},
       .directory = {},
       .environment = {},
       .size = {.columns = 80, .rows = 24},
       .way = Command{.program = "sh", .arguments = {"-c", "sh -c \"$0\"; exit $?", client}}},
      bus_);
  session.begin();
  // The size changes before the client listens, and the newline comes after. It can print "30 100"
  // only if it is told again.
  session.resize({.columns = 100, .rows = 30});
  session.write("\n");
  see("late", "30 100");
}

TEST_F(TerminalsTest, RefuseWhatMakesNoSense) {
  open("a");
  // Creating trims the id, so " a " meets the open "a", while writing looks for " a " as it
  // stands. A "sessionId" of the wrong kind is refused even with a good "id" beside it, and sizes
  // are checked before the terminal is looked for.
  const struct {
    const char* command;
    Json params;
    std::string refusal;
  } cases[] = {
      {"terminal_create", {{"sessionId", " a "}}, "Terminal session 'a' already exists"},
      {"terminal_create", {{"cwd", "/no/such"}}, "Working directory does not exist: '/no/such'"},
      {"terminal_create",
       {{"connectionId", "c"}},
       "SSH_NOT_CONNECTED: No authenticated SSH transport is active for this connection"},
      {"terminal_get", {{"sessionId", 5}, {"id", "a"}}, "Missing 'sessionId' parameter"},
      {"terminal_write", {{"id", " a "}, {"data", ""}}, "Terminal session ' a ' not found"},
      {"terminal_resize",
       {{"id", "b"}, {"cols", 0}, {"rows", 1}},
       "Terminal dimensions cols and rows must be greater than 0"},
      {"terminal_signal", {{"id", "a"}, {"signal", "HUP"}}, "Unsupported terminal signal: 'HUP'"},
      {"terminal_get_history",
       {{"id", "a"}, {"afterOffset", -1}},
       "Parameter 'afterOffset' must be a non-negative integer"},
      {"terminal_execute", {{"command", " "}}, "Command must not be empty"},
      {"terminal_execute",
       {{"command", "ls"}, {"connectionId", " "}},
       "SSH_PTY_CAPTURE_UNSUPPORTED: Use terminal_send_command or terminal_write on this SSH "
       "session"},
  };
  for (const auto& it : cases) {
    EXPECT_EQ(call(it.command, it.params), Json("! " + it.refusal)) << it.command;
  }
  // Only the beginning is compared, since the rest is the reader's own wording about the missing
  // "data".
  EXPECT_THAT(std::string(*call("terminal_write", {{"id", "a"}}).text()),
              HasSubstr("Invalid terminal_write request: "));
}

}  // namespace
}  // namespace brask
