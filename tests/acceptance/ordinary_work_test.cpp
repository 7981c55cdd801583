// What agents do all day works for them as it does in a terminal.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <ranges>

#include "base/files/read_file.h"
#include "base/test_file.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "chat_fixture.h"
#include "connect.h"

namespace brask {
namespace {

using testing::HasSubstr;
using Lines = std::vector<std::string>;

// The lines of ordinary_work.txt, by the headings above them.
struct Group {
  std::string about;
  Lines lines;
};
// GoogleTest finds this by argument-dependent lookup when it prints a parameter, so it has to stay
// in the namespace of `Group`. Without it a failing test would show the raw bytes of the struct.
void PrintTo(const Group& group, std::ostream* out) { *out << group.about; }

// Reads the file at the first call and keeps the result. The vector is never destroyed, so it can
// be used while tests are being registered, before main, and until the process ends.
const std::vector<Group>& groups() {
  static const auto& all = *new std::vector<Group>([] {
    std::vector<Group> read;
    const std::string text = read_file(test_file("acceptance/ordinary_work.txt")).value();
    for (const std::string_view line : split_lines(text)) {
      // The headings decide where a line goes, and what stands before the first one is skipped. "#
      // Git", "$ cat <<E", "> a", "> E" become one group about "Git" with the single line "cat
      // <<E\na\nE".
      if (line.starts_with("# ")) {
        read.push_back({.about = std::string(line.substr(2))});
      } else if (!read.empty() && line.starts_with("$ ")) {
        read.back().lines.emplace_back(line.substr(2));
      } else if (!read.empty() && line.starts_with(">")) {
        // A bare ">" stands for an empty line. It has size 1, and substr(2) would throw for it, so
        // the start is cut to 1 and nothing but the newline is added. A line with ">" needs one
        // with "$ " before it in its group, since back() is only defined then.
        read.back().lines.back().append("\n").append(line.substr(std::min<size_t>(line.size(), 2)));
      }
    }
    return read;
  }());
  return all;
}
// The first group isn't tested itself: it holds the commands that make_project() runs, and the
// test suite below starts with the second.
const Lines& lines_of_project() { return groups().front().lines; }

// What is the same for all who work there, so that they can be compared.
struct SameForAll {
  static constexpr std::pair<const char*, const char*> kSettings[] = {
      {"GIT_AUTHOR_DATE", "2026-01-02T03:04:05Z"},
      {"GIT_COMMITTER_DATE", "2026-01-02T03:04:05Z"},
      {"GIT_CONFIG_NOSYSTEM", "1"},
      {"LC_ALL", "C.UTF-8"},
      {"TIME_STYLE", "+"},
      {"npm_config_offline", "true"},
      {"npm_config_update_notifier", "false"}};
  // This base stands before ChatTest in the test class, so the variables are set before anything
  // of ChatTest is constructed, and are unset only after all of that is gone.
  SameForAll() {
    for (const auto& [name, value] : kSettings) ::setenv(name, value, 1);
  }
  ~SameForAll() {
    for (const auto& [name, value] : kSettings) ::unsetenv(name);
  }
};

struct OrdinaryWorkTest : SameForAll, ChatTest {
  // What each line prints, and "[exit 0" behind it.
  Lines run_in_shell(const Lines& lines) const {
    const TemporaryDirectory outputs;
    // The path of `outputs` comes right after the script and thus becomes $0, the lines become $1
    // and so on. Each line gets a shell of its own, so a "cd" or a variable doesn't reach the next
    // one, and a line that fails doesn't stop the others.
    Command command{.program = "bash",
                    .arguments = {"-c", R"sh(
                        for line; do
                          n=$((n + 1))
                          "$BASH" -c "$line" >>"$0/$n" 2>&1 </dev/null
                          echo $? >"$0/$n.status"
                        done)sh",
                                  outputs.path()},
                    .directory = workspace,
                    .environment = {{"HOME", daemon->files().path()}}};
    // As arguments the lines reach the loop unchanged, without any quoting, even if they hold
    // quotes or newlines.
    std::ranges::copy(lines, std::back_inserter(command.arguments));
    run(command);
    Lines said;
    // Counts from 1, since the script raises n before it names the first file.
    for (std::size_t i = 1; i <= lines.size(); ++i) {
      const std::string file = outputs / std::to_string(i);
      std::string text = read_file(file).value();
      // Leaves exactly one newline at the end: "a\n\n" is cut to "a" and becomes "a\n". For text
      // of newlines only, npos + 1 is 0, so it becomes empty and stays so.
      text.resize(text.find_last_not_of('\n') + 1);
      if (!text.empty()) text += '\n';
      // The status file holds "0\n", which gives "a\n[exit 0\n". The pop_back() after it takes the
      // last newline away.
      said.push_back(text + "[exit " + read_file(file + ".status").value());
      said.back().pop_back();
    }
    return said;
  }

  void make_project() const {
    std::filesystem::create_directory(workspace);
    const Lines said = run_in_shell(lines_of_project());
    for (std::size_t i = 0; i < said.size(); ++i) {
      // An assertion leaves only this function, not the test that called it. The message names the
      // command that failed and what it printed.
      ASSERT_TRUE(said[i].ends_with("[exit 0")) << lines_of_project()[i] << "\n" << said[i];
    }
  }

  // What the model hears of each line. The user is asked `questions`, and allows it.
  Lines run_by_agent(const Lines& lines, Lines& questions, const Json& place = JsonObject()) {
    std::vector<ScriptedCall> calls;
    for (const std::string& line : lines) {
      // The number goes on from one run to the next. The model is sent the whole chat each time,
      // so with repeated ids the answers of an earlier turn would mix with those of this one.
      calls.push_back({"call_" + std::to_string(++calls_),
                       "ExecCommand",
                       {{"command", line}, {"description", "Work"}}});
    }
    // One turn takes two replies: the first makes all calls at once, the second ends the turn
    // after their results have come in.
    model.reply(tool_calls(calls));
    model.reply(text({"Done."}));
    Json turn{{"sessionId", session}, {"userInput", "Go"}, {"workspacePath", workspace.string()}};
    for (const auto& [name, value] : *place.object()) turn.set(name, value);
    daemon->result("start_dialog_turn", turn);
    for (;;) {
      const Json event = daemon->next_event();
      const Json& said = event["payload"];
      if (event["event"] == "agentic://tool-confirmation-required") {
        const auto asked = std::ranges::find_if(
            calls, [&](const ScriptedCall& call) { return said["toolCallId"] == call.id; });
        // A question that belongs to none of the calls is kept as JSON. It then equals no line,
        // and the comparison in the test fails and shows it.
        questions.push_back(asked == calls.end() ? write_json(said) : lines[asked - calls.begin()]);
        daemon->call("confirm_tool_execution", {{"requestId", said["requestId"]}});
      }
      if (event["event"] == "agentic://dialog-turn-completed") break;
      if (event["event"] == "agentic://dialog-turn-failed") {
        ADD_FAILURE() << "The turn has failed: " << write_json(said);
        return {};
      }
    }
    // The first request is the one that was answered with the calls. Only the second carries their
    // results.
    model.request();
    const Json heard = model.request().body();
    std::map<std::string_view, std::string> answers;
    for (const Json& message : *heard["messages"].array()) {
      if (message["role"] != "tool") continue;
      // The keys are views into `heard`, which therefore has to live as long as the map.
      answers[*message["tool_call_id"].text()] = *message["content"].text();
    }
    Lines results;
    // A call without an answer gives an empty string, so the results keep the order and the number
    // of `lines`.
    for (const ScriptedCall& call : calls) results.push_back(answers[call.id]);
    return results;
  }

  int calls_ = 0;
};

// What two projects don't have in common. Of what programs make there only the names are looked at,
// since they write times into some of it.
std::string differences(const std::filesystem::path& one, const std::filesystem::path& other) {
  // Prints nothing if the projects are equal. The first diff compares contents and leaves out what
  // programs build, the second compares path, type, mode and link target of everything outside
  // .git, and the third compares status, stashes, refs, commits and settings as git tells them.
  constexpr std::string_view kCompare = R"sh(
      diff -r --no-dereference -x .git -x 'build*' -x __pycache__ -x '.ninja_*' "$1" "$2"
      names() { cd "$1" && find . -name .git -prune -o -printf '%P %y %m %l\n' | sort; }
      diff <(names "$1") <(names "$2")
      commits() {
        cd "$1" && git status --branch --porcelain --ignored && git stash list &&
          git for-each-ref refs/heads refs/tags && git log --all --format='%H %s' && git config --local --list
      }
      diff <(commits "$1") <(commits "$2"))sh";
  // The empty argument takes the place of $0, so that the two paths become $1 and $2.
  return run({.program = "bash", .arguments = {"-c", std::string(kCompare), "", one, other}}).text;
}

struct OrdinaryLinesTest : OrdinaryWorkTest, testing::WithParamInterface<Group> {};

TEST_P(OrdinaryLinesTest, DoTheSameAsInATerminal) {
  const Lines& lines = GetParam().lines;
  // They have the same place one after the other, since programs write down where they are.
  std::filesystem::remove(workspace);
  make_project();
  const auto twin = files / "twin";
  std::filesystem::create_directory(twin);  // "ls -l .." counts the folders
  const Lines expected = run_in_shell(lines);
  // The twin is still empty here, and rename() may replace an empty folder. It moves the result of
  // the terminal away, so that the agent starts from a new project at the same path.
  std::filesystem::rename(workspace, twin);
  make_project();
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  Lines questions;
  const Lines heard = run_by_agent(lines, questions);
  ASSERT_EQ(heard.size(), lines.size());
  // The agent's answer also tells the time taken. "a\n[exit 0, 0.1s]" is cut at its last ", " to
  // "a\n[exit 0", which is the form that run_in_shell() gives. Searching from the end spares
  // commas in the output.
  for (std::size_t i = 0; i < lines.size(); ++i) {
    // "[exit 0, 0.1s]"
    EXPECT_EQ(heard[i].substr(0, heard[i].rfind(", ")), expected[i]) << "$ " << lines[i];
  }
  EXPECT_THAT(questions, testing::IsEmpty());
  EXPECT_EQ(differences(twin, workspace), "");
}

INSTANTIATE_TEST_SUITE_P(, OrdinaryLinesTest,
                         testing::ValuesIn(groups().begin() + 1, groups().end()),
                         [](const auto& group) {
                           // Names of tests may not hold spaces or signs, so "Look around, then
                           // edit" becomes "Lookaroundthenedit". Two headings that differ only in
                           // what is dropped would give the same name, which GoogleTest rejects.
                           std::string name;
                           for (const char c : group.param.about) {
                             if (is_letter_or_digit(c)) name += c;
                           }
                           return name;
                         });

// Such as on a full disk. What a line would remove is looked up before it runs.
TEST_F(OrdinaryWorkTest, GoesOnWhereNobodyCanLookFirst) {
  auto settings = places();
  const auto temporary = files / "temporary";
  settings["TMPDIR"] = temporary;
  std::filesystem::create_directory(temporary);
  daemon.emplace(settings);
  daemon->event("brask://daemon-ready");  // it makes folders there
  std::filesystem::remove_all(temporary);
  std::filesystem::remove(workspace);
  make_project();
  // Each round removes the first C file that is left: greet.c in the first, main.c in the second.
  // That main.c is gone at the end shows that the line has run in both modes.
  for (const char* mode : {"full_access", "auto_approve"}) {
    daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", mode}});
    Lines questions;
    const Lines heard = run_by_agent({"rm $(ls src/*.c | head -1) && ls src"}, questions);
    EXPECT_THAT(heard, testing::ElementsAre(HasSubstr("[exit 0"))) << mode;
    // With full access nothing is asked even though the lookup isn't possible; in the other mode
    // the user has to decide.
    EXPECT_EQ(questions.empty(), mode == std::string("full_access"));
  }
  EXPECT_FALSE(std::filesystem::exists(workspace / "src/main.c"));
  EXPECT_FALSE(std::filesystem::exists(temporary));
}

// A folder that the line has yet to make, in all modes and wherever the project lies.
struct BuildingTest : OrdinaryWorkTest {
  // Each line makes its folder, enters it and builds from there, so the folder doesn't exist yet
  // when the line is judged. All three end by running the program, whose greeting shows that the
  // build has worked.
  const Lines lines = {
      "mkdir -p build && cd build && cmake .. >cmake.log && make -j$(nproc) 2>&1 | tail -1 && "
      "./hello",
      "mkdir -p ninja && cd ninja && cmake -G Ninja .. >cmake.log && ninja -j$(nproc) | tail -1 && "
      "./hello",
      "mkdir -p out && cd out && make -C .. -j$(nproc) >make.log && ../hello"};

  BuildingTest() {
    std::filesystem::remove(workspace);
    make_project();
    // Finding out what the compiler can do takes most of the time.
    write("CMakeLists.txt", R"(cmake_minimum_required(VERSION 3.13)
project(hello NONE)
add_custom_target(hello ALL cc -o hello ${CMAKE_SOURCE_DIR}/src/main.c ${CMAKE_SOURCE_DIR}/src/greet.c))");
  }

  // Builds in the files of `project`, which are at the `place`.
  void build_in_all_modes(const std::filesystem::path& project, const Json& place) {
    enum class Does { runs, asks, refuses };
    for (const auto& [mode, does] :
         {std::pair("ask", Does::asks), std::pair("auto_approve", Does::asks),
          std::pair("full_access", Does::runs), std::pair("read_only", Does::refuses)}) {
      SCOPED_TRACE(mode);
      for (const char* made : {"build", "ninja", "out"}) {
        // What the mode before has built must go, or the folders would already exist when this
        // mode judges the lines.
        std::filesystem::remove_all(project / made);
      }
      daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", mode}});
      Lines questions;
      const Lines heard = run_by_agent(lines, questions, place);
      // Where the user is asked, it is once for each line and in their order; in the other modes
      // not at all.
      EXPECT_EQ(questions, does == Does::asks ? lines : Lines());
      const std::string expected = does == Does::refuses ? "read-only" : "Hello, world\n[exit 0, ";
      EXPECT_THAT(heard, testing::Each(HasSubstr(expected)));
    }
  }
};

TEST_F(BuildingTest, WorksInAllModesHere) { build_in_all_modes(workspace, JsonObject()); }

TEST_F(BuildingTest, WorksInAllModesOnAServer) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make a machine with other files";
  const auto theirs = files / "theirs";
  // The project moves to where only the machine shows it, under the path that it had here. The
  // empty folder left at that path would catch whatever is wrongly run on this side, which the
  // last check looks for.
  std::filesystem::rename(workspace, theirs);
  std::filesystem::create_directory(workspace);
  const TestMachine machine(theirs, workspace);
  start();
  connect(*daemon, machine);
  const Json place{{"remoteConnectionId", "c1"}, {"remoteSshHost", "127.0.0.1"}};
  Json chat = place;
  chat.set("workspacePath", workspace.string());
  session = daemon->result("create_session", chat)["sessionId"].text().value();
  build_in_all_modes(theirs, place);
  EXPECT_TRUE(std::filesystem::is_empty(workspace));
}

}  // namespace
}  // namespace brask
