/*
 * Tests the shell tools at two levels. With a prepared result in the workspace no command runs,
 * and the tests look at the request that the tool made: its line, directory, limits and
 * environment. Once that result is reset, commands really run in a temporary workspace, and their
 * output, the kept files and the traces on disk are checked. `unasked` switches to the restricted
 * way of running, and `remote` to a workspace on another machine. Several tests change the
 * environment of the whole process, so what one leaves set is seen by the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <cmath>
#include <fstream>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/shell_command.h"
#include "agent/tools/test_workspace.h"
#include "base/failure_of.h"
#include "base/process/cage.h"
#include "base/process/run.h"

namespace brask {
namespace {

using testing::Contains;
using testing::EndsWith;
using testing::Key;
using testing::MatchesRegex;
using testing::Not;
using testing::Pair;
using testing::StartsWith;

// A bench whose home directory is its own workspace, so that "~" and login profiles lead there.
// Its constructor puts a prepared result in place, so a test that wants real commands must reset
// it first.
struct ShellBench : ToolBench {
  const std::shared_ptr<const KernelTool> bash = bash_tool("ada", "bash -lc");
  const std::shared_ptr<const KernelTool> exec = exec_command_tool();

  // Members are set before the constructor's body runs, so this still holds the real home, which
  // the destructor puts back.
  const std::string home = ::getenv("HOME");

  ShellBench() {
    // The user's own profile may have something to say.
    ::setenv("HOME", workspace.root_path().c_str(), 1);
    config.workdir = workspace.root_path();
    workspace.result.emplace();
    config.bash_timeout_s = 90;
  }
  ~ShellBench() { ::setenv("HOME", home.c_str(), 1); }

  // Runs a command afresh at each call, so changes to the configuration made in between show up.
  // The command itself doesn't matter.
  const std::map<std::string, std::string>& environment() {
    run(*exec, R"({"command":"x"})");
    return workspace.command.env;
  }
};

TEST(ShellTools, AskTheWorkspaceToRunCommands) {
  ShellBench bench;
  bench.config.shell_executable = "/bin/zsh";
  bench.config.tool_output_max_chars = 7;
  // `ls` only reads, and for such commands the directory must exist.
  bench.workspace.write_file("sub/x", "");
  // A reference, so after each run below it shows the latest request.
  const auto& request = bench.workspace.command;

  const ToolOutput output =
      bench.run(*bench.exec, R"({"command":" ls ","workdir":" sub ","timeout_s":7200})");
  EXPECT_EQ(request.command, "ls");
  EXPECT_EQ(request.workdir, "sub");
  // 7200 seconds were asked for, but an hour is the most.
  EXPECT_EQ(request.timeout_secs, 3600u);
  EXPECT_EQ(request.shell, "/bin/zsh");
  // Room for remarks is only taken off limits above 1000, so 7 stays 7.
  EXPECT_EQ(request.max_output_chars, 7u);
  EXPECT_EQ(request.output_path->parent_path(), bench.workspace.root_path() / "session/outputs");
  EXPECT_THAT(request.output_path->filename().string(), MatchesRegex("exec_[0-9a-f]{32}\\.txt"));
  EXPECT_EQ(output.full_output_path, request.output_path->string());

  // None of these is a positive whole number, so the configured 90 seconds apply.
  for (const std::string timeout : {"0", "-5", "2.5", "\"30\""}) {
    bench.run(*bench.bash, R"({"command":"ls","workdir":"sub","timeout_s":)" + timeout + "}");
    EXPECT_EQ(request.timeout_secs, 90u);
  }
  // This tool ignores the `workdir` of a call and runs in the configured directory.
  EXPECT_EQ(request.workdir, bench.workspace.root_path());
  bench.workspace.write_file("sub /x", "");
  bench.run(*bench.exec, R"({"command":"ls","workdir":"sub "})");
  EXPECT_EQ(request.workdir, "sub ") << "which is there, beside \"sub\"";
  EXPECT_EQ(failure_of([&] { bench.run(*bench.bash, R"({"command":" "})"); }),
            "invalid tool arguments: bash requires a non-empty `command`");
}

TEST(ShellTools, RunCommands) {
  ShellBench bench;
  // Without a prepared result the workspace really runs the line.
  bench.workspace.result.reset();
  bench.workspace.write_file("sub/x", "");
  const ToolOutput output = bench.run(
      *bench.exec, R"({"command":"ls; echo \"$CORVALE_SESSION\"; exit 3","workdir":"sub"})");
  const std::string written = "x\n" + (bench.workspace.root_path() / "session").string() + "\n";
  EXPECT_THAT(output.text, StartsWith(written));
  EXPECT_THAT(bench.workspace.read_file(output.full_output_path.value()), EndsWith(written));
  EXPECT_EQ(std::as_const(*output.structured)["exit_code"], 3);
  EXPECT_TRUE(output.is_error);
}

// Goes on one character after each find, so overlapping ones would count as well.
int count(std::string_view text, std::string_view word) {
  int found = 0;
  for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) ++found;
  return found;
}

// As "Grep" does; the user may mean a file that the line names.
TEST(ShellTools, ShowNoMatchesFromFilesThatAreCalledLikeSecrets) {
  ShellBench bench;
  bench.workspace.result.reset();
  // Only the first has a harmless name. The second looks secret by its own name, the third by its
  // directory.
  for (const char* file : {"login.tsx", "kunden/zugang.txt", "secrets/notes.txt"}) {
    // The match has a line on each side, so that `-C1` has something to print around it.
    bench.workspace.write_file(std::string("site/") + file, "1\nPassword tr0ub4dor\n3\n");
  }
  // The ref is set by hand, so "origin/main" exists without any remote. The name and address are
  // given in the line, since the machine may have none configured.
  run({.program = "sh",
       .arguments = {"-c",
                     "git init -q && git add . && git -c user.name=a -c user.email=a@b commit -qm a"
                     " && git update-ref refs/remotes/origin/main HEAD"},
       .directory = bench.workspace.root_path() / "site"});
  // Written after the commit, so "origin/main" doesn't have it. Its text begins like the output
  // line of a file called "Passwords etc.", which doesn't exist, so the line must stay.
  bench.workspace.write_file("site/readme.txt", "Passwords etc.: Password tr0ub4dor\n");
  struct Case {
    const char* line;
    // How often the password may be seen.
    int shown;
    // Whether nothing is hidden, in which case there is no remark either.
    bool is_all;
  };
  // From ".", login.tsx and readme.txt remain, hence 2. Searching "kunden" still leaves the name
  // "zugang.txt", which looks secret, while below "secrets" there is only "notes.txt", which
  // doesn't. "*" names no file, even though the shell makes it one, and /dev/null beside it has
  // grep print file names. `cat` is no search, so nothing is filtered.
  for (const auto& [line, shown, is_all] :
       std::vector<Case>{{"grep -rn Password .", 2, false},
                         {"grep -r -C1 Password . | sort", 2, false},
                         {"cd kunden && grep -n Password * /dev/null", 0, false},
                         {"find . -name '*.txt' | xargs grep Password", 1, false},
                         {"grep -rn Password kunden", 0, false},
                         {"git grep -C1 Password origin/main", 1, false},
                         {"grep -rn Password secrets", 1, true},
                         {"grep -H Password kunden/zugang.txt", 1, true},
                         {"grep Password readme.txt", 1, true},
                         {"cat kunden/zugang.txt", 1, true}}) {
    const ToolOutput output =
        bench.run(*bench.exec, write_json({{"command", line}, {"workdir", "site"}}));
    EXPECT_EQ(count(output.text, "tr0ub4dor"), shown) << line << '\n' << output.text;
    // However many lines are hidden, the remark comes once.
    EXPECT_EQ(count(output.text, "aren't shown, such as"), is_all ? 0 : 1) << line;
    // The agent can read on in the kept file, so the matches must be missing there too.
    const std::string whole = bench.workspace.read_file(output.full_output_path.value());
    EXPECT_EQ(count(whole, "tr0ub4dor"), shown) << line << '\n' << whole;
  }
  // A cut line would no longer say from which file it is.
  std::string many;
  // 3000 lines of 19 characters are 57000, far above the limit of 2000 set below. The two harmless
  // matches must still come through.
  for (int i = 0; i < 3000; ++i) many += "Password tr0ub4dor\n";
  bench.workspace.write_file("site/kunden/zugang.txt", many);
  bench.config.tool_output_max_chars = 2000;
  const char* const at_home = R"({"command":"grep -rn Password .","workdir":"~/site"})";
  EXPECT_EQ(count(bench.run(*bench.exec, at_home).text, "tr0ub4dor"), 2);

  // Another machine is asked where "~" is, and once about all files. Where nobody answers any more
  // the names decide.
  bench.workspace.remote = true;
  int asked = 0;
  // Runs the script here in place of the other machine, and counts how often it is asked.
  bench.workspace.look = [&](const std::string& script) {
    ++asked;
    return std::optional(run({.program = "sh", .arguments = {"-c", script}}).text);
  };
  const auto shown = [&](const char* line) {
    const ToolOutput output =
        bench.run(*bench.exec, write_json({{"command", line}, {"workdir", "~/site"}}));
    EXPECT_FALSE(output.is_error);
    return count(output.text, "tr0ub4dor");
  };
  EXPECT_EQ(shown("grep -r Password ."), 2);
  EXPECT_EQ(asked, 2);
  // "Passwords etc." looks like a secret file, but the answer is that there is none, so the line
  // is shown.
  EXPECT_EQ(shown("grep Password readme.txt"), 1);
  bench.workspace.look = [](const auto&) -> std::optional<std::string> {
    throw WorkspaceError(WorkspaceError::Kind::remote, "the connection is lost");
  };
  EXPECT_EQ(shown("grep -r Password ."), 1) << "a text may look like a name";
}

TEST(ShellTools, FillNoDiskWithOutputs) {
  ShellBench bench;
  bench.workspace.result.reset();
  const auto outputs = bench.workspace.root_path() / "session/outputs";
  std::filesystem::create_directories(outputs);
  const auto now = std::filesystem::file_time_type::clock::now();
  // The name of each file is its age in hours, so "3" is the oldest.
  for (int age : {1, 2, 3}) {
    const auto file = outputs / std::to_string(age);
    std::ofstream(file).close();
    std::filesystem::resize_file(file, 600 << 20);  // without taking any room
    std::filesystem::last_write_time(file, now - std::chrono::hours(age));
  }
  // A million bytes are above the 64 KiB from which old outputs are cleared at all. The three
  // files hold 1800 MiB and the limit is 1024: without "3" about 1200 are left, without "2" about
  // 600, so "1" stays.
  const ToolOutput output = bench.run(*bench.exec, R"({"command":"head -c 1000000 /dev/zero"})");
  EXPECT_TRUE(std::filesystem::exists(output.full_output_path.value()));
  EXPECT_TRUE(std::filesystem::exists(outputs / "1"));
  EXPECT_FALSE(std::filesystem::exists(outputs / "2"));
  EXPECT_FALSE(std::filesystem::exists(outputs / "3"));
}

TEST(ShellTools, MakeNoDirectoryForCommandsThatOnlyRead) {
  ShellBench bench;
  bench.workspace.result.reset();
  // For a command that may write, the directory would be made instead of this error.
  EXPECT_EQ(failure_of([&] { bench.run(*bench.exec, R"({"command":"ls","workdir":"new"})"); }),
            "There is no directory new");
  EXPECT_FALSE(bench.workspace.stat("new").exists);
}

// Who has looked in vain learns how to get further; who has found nothing isn't bothered.
TEST(ShellTools, TellWhenACommandCouldOnlyLook) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  ShellBench bench;
  bench.workspace.result.reset();
  bench.unasked = true;
  // Only the first fails because it was kept from writing. The second fails for want of a file,
  // and the third exits with 1 because nothing matched, so neither would gain from more rights.
  for (const auto& [command, in_vain] : std::vector<std::pair<std::string, bool>>{
           {"echo x > new", true}, {"cat missing", false}, {"grep x /dev/null", false}}) {
    const ToolOutput output = bench.run(*bench.exec, write_json({{"command", command}}));
    EXPECT_EQ(output.looked_in_vain, in_vain) << command;
    EXPECT_EQ(output.text.ends_with(kCouldOnlyLook), in_vain) << command;
  }
  // The refused redirection must not even leave an empty file.
  EXPECT_FALSE(bench.workspace.stat("new").exists);
}

TEST(ShellTools, TellHowTheCommandEnded) {
  ShellBench bench;
  const std::string stopped = "[interrupted by the user before this finished]";
  struct Case {
    ExecResult result;
    std::string text;
    bool is_error = true;
  };
  // On a cancelled command bash ends its text with the remark, on a line of its own. A bare
  // "[cancelled]" is replaced by it, and an output that already begins with it gets no second one.
  // A failure or a timeout adds nothing.
  for (const auto& it :
       std::vector<Case>{{{.output = "a\n"}, "a\n", false},
                         {{.output = "a", .exit_code = 1}, "a"},
                         {{.output = "a", .timed_out = true}, "a"},
                         {{.output = "a", .cancelled = true}, "a\n" + stopped},
                         {{.output = " [cancelled]\n", .cancelled = true}, stopped},
                         {{.output = stopped + "!", .cancelled = true}, stopped + "!"}}) {
    bench.workspace.result = it.result;
    const ToolOutput output = bench.run(*bench.bash, R"({"command":"x"})");
    EXPECT_EQ(output.text, it.text);
    EXPECT_EQ(output.is_error, it.is_error);
    // The other tool hands on the output just as the workspace gave it.
    EXPECT_EQ(bench.run(*bench.exec, R"({"command":"x"})").text, it.result.output);
  }

  // JSON has no NaN, so both durations below must become null.
  bench.workspace.result = {.output = "a", .elapsed_secs = NAN, .exit_code = -9, .timed_out = true};
  const Json details = *bench.run(*bench.exec, R"({"command":"x"})").structured;
  EXPECT_EQ(write_json(details),
            R"({"cancelled":false,"duration_s":null,"exit_code":-9,"output":"a","output_path":")" +
                bench.workspace.command.output_path->string() +
                R"(","timed_out":true,"wall_time_seconds":null,"workdir":")" +
                bench.config.workdir.text + "\"}");
}

TEST(ShellTools, PrepareTheEnvironment) {
  ShellBench bench;
  ::setenv("corvale_session", "other", 1);
  ::setenv("BENCH_SECRET", "x", 1);
  // The plain PATH, to compare with where nothing may be put before it.
  const std::string path = ::getenv("PATH");

  EXPECT_THAT(bench.environment(),
              Contains(Pair("CORVALE_SESSION", bench.workspace.root_path() / "session")));
  // The inherited variable differs only in case, and must go rather than stand beside the new one.
  EXPECT_THAT(bench.environment(), Not(Contains(Key("corvale_session"))));
  EXPECT_THAT(bench.environment(), Contains(Pair("PATH", path)));
  EXPECT_THAT(bench.environment(),
              Contains(Pair("GIT_CONFIG_PARAMETERS", StartsWith("'core.quotepath=false'"))));
  // With any of these set, the user's own choice could hide whether UTF-8 is added.
  for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) ::unsetenv(name);
  EXPECT_THAT(bench.environment(), Contains(Pair("LC_CTYPE", "C.UTF-8")));

  // The space shows whether the directory is quoted when it is put into the command line.
  bench.config.programs = "/a b";
  bench.config.shell_environment_policy = {.exclude = {"BENCH_*"},
                                           .set = {{"Corvale_Session", "mine"}}};
  // A policy that sets the variable itself, in whatever case, keeps its value, and the session's
  // directory isn't added.
  EXPECT_THAT(bench.environment(), Contains(Pair("Corvale_Session", "mine")));
  EXPECT_EQ(bench.workspace.command.command, "PATH='/a b':$PATH; x");
  EXPECT_THAT(bench.environment(), Not(Contains(Key("CORVALE_SESSION"))));
  EXPECT_THAT(bench.environment(), Not(Contains(Key("BENCH_SECRET"))));

  // A colon would split this into two entries of PATH, so the directory is left out and the line
  // stays as it was.
  bench.config.programs = "/a:b";
  EXPECT_THAT(bench.environment(), Contains(Pair("PATH", path)));
  EXPECT_EQ(bench.workspace.command.command, "x");

  bench.workspace.remote = true;
  // Ours is nobody else's business, but for whose command it is.
  EXPECT_THAT(bench.environment(), testing::ElementsAre(Key("BRASK_COMMAND")));
  ::unsetenv("corvale_session");
  ::unsetenv("BENCH_SECRET");
}

// A directory of a clone that looks like a repository, with programs for git to run.
TEST(ShellTools, RunNoProgramsThatCameWithARepository) {
  ShellBench bench;
  bench.workspace.result.reset();
  // Each planted program would create this file, so its absence shows that none has run.
  const std::string pwned = bench.workspace.root_path() / "PWNED";
  // With HEAD, objects and refs, git takes "docs" for a repository and reads its config, where
  // `fsmonitor` names a program that `git status` would start. The attributes assign text files to
  // the diff driver "mine", which gets its programs further down.
  bench.workspace.add({{"docs/objects/k", ""},
                       {"docs/refs/k", ""},
                       {"docs/HEAD", "ref: refs/heads/main\n"},
                       {"docs/config",
                        "[core]\nrepositoryformatversion=0\nbare=false\nworktree=..\n"
                        "fsmonitor=\"touch " +
                            pwned + "; false\"\n"},
                       {"a.txt", "1\n"},
                       {".gitattributes", "*.txt diff=mine\n"}});
  const auto run = [&](const std::string& command) {
    return bench.run(*bench.exec, write_json({{"command", command}})).text;
  };
  bench.unasked = true;
  run("cd docs && git status");
  EXPECT_FALSE(bench.workspace.stat("PWNED").exists);

  // The setup has to write, so it runs as a command that the user was asked about.
  bench.unasked = false;
  // The file is staged with "1" and then changed to "2", so that there is a difference to show.
  // Both ways to give a diff driver a program are configured.
  run("git init -q . && git -c user.name=a -c user.email=b add a.txt && "
      "git config diff.mine.command 'touch " +
      pwned +
      "; true' && "
      "git config diff.mine.textconv 'touch " +
      pwned + "; cat' && echo 2 >a.txt");
  bench.unasked = true;
  // The configured command prints nothing, so these lines can only come from git's own diff.
  EXPECT_THAT(run("git diff"), testing::HasSubstr("\n-1\n+2\n"));
  EXPECT_FALSE(bench.workspace.stat("PWNED").exists);
}

TEST(ShellTools, GiveNoKeysToCommandsThatRunUnasked) {
  ShellBench bench;
  ::setenv("SOME_API_KEY", "x", 1);
  // A command that the user was asked about does get the key, so its absence below is due to
  // `unasked`.
  EXPECT_THAT(bench.environment(), Contains(Key("SOME_API_KEY")));
  bench.unasked = true;
  bench.run(*bench.exec, R"({"command":"printenv"})");
  EXPECT_THAT(bench.workspace.command.env, Not(Contains(Key("SOME_API_KEY"))));
  // The environment isn't simply emptied: without PATH no program would be found.
  EXPECT_THAT(bench.workspace.command.env, Contains(Key("PATH")));

  // Nor those that a login shell would find.
  bench.workspace.add({{".profile", "export OTHER_API_KEY=x\n"}});
  // The profile only matters to a real shell, so the prepared result has to go.
  bench.workspace.result.reset();
  const std::string shown = bench.run(*bench.exec, R"({"command":"printenv"})").text;
  // Shows that `printenv` has really written something, else the next check would hold for an
  // empty output.
  EXPECT_THAT(shown, testing::HasSubstr("HOME="));
  EXPECT_THAT(shown, Not(testing::HasSubstr("OTHER_API_KEY")));
  ::unsetenv("SOME_API_KEY");
}

TEST(ShellTools, AskForWhatTheyRun) {
  ShellBench bench;
  const auto intents = [&](const KernelTool& tool, const std::string& arguments) {
    return tool.permission_intents(parse_json(arguments), bench.config);
  };
  using Intents = std::vector<PermissionIntent>;
  const std::string arguments = R"({"command":" rm x ","workdir":" sub "})";
  // The command is kept with its blanks, exactly as the call gave it, and the directory is the
  // configured one, since this tool ignores `workdir`.
  EXPECT_EQ(intents(*bench.bash, arguments),
            (Intents{ExecShellIntent{" rm x ", bench.config.workdir.text}}));
  // Where it runs, or an answer about one directory would count for another.
  EXPECT_EQ(intents(*bench.exec, arguments), (Intents{ExecShellIntent{" rm x ", "sub"}}));
  // There is nothing to permit in a blank command; the run itself refuses it.
  EXPECT_EQ(intents(*bench.exec, R"({"command":" "})"), Intents{});

  const auto safe = [&](const Json& given) {
    return bench.exec->concurrency_safe(given, bench.config);
  };
  EXPECT_TRUE(safe({{"command", "ls"}}));
  EXPECT_FALSE(safe({{"command", "rm x"}}));
  // Without a command nothing shows that the call only reads, so it may not run beside others.
  EXPECT_FALSE(safe({}));

  // A backslash escapes nothing in PowerShell: the quotes end, and the rest runs.
  const Json tricky = {{"command", R"(echo "\" ; rm x #")"}};
  // In a POSIX shell the escaped quote keeps the string open, so all the rest is text for `echo`.
  EXPECT_TRUE(safe(tricky));
  bench.config.shell_executable = "/usr/bin/pwsh";
  EXPECT_FALSE(safe(tricky));
  EXPECT_TRUE(intents(*bench.bash, arguments)[0].as<ExecShellIntent>()->powershell);
}

TEST(StandardTools, DescribeThemselves) {
  std::string names;
  for (const auto& tool : standard_tools()) {
    names += tool->name() + " ";
    // As strict as the services are that get it.
    const Json schema = tool->input_schema();
    EXPECT_EQ(schema["additionalProperties"], false) << tool->name();
    // A tool without required arguments has nothing more to compare.
    if (!schema.find("required")) continue;
    for (const Json& name : *schema["required"].array()) {
      // A required argument that isn't described could never be given, as others are forbidden.
      EXPECT_TRUE(schema["properties"].find(*name.text())) << tool->name();
    }
  }
  // Names and order are compared as one text, so adding, removing or moving a tool means changing
  // this line.
  EXPECT_EQ(names,
            "Read Edit Write Delete Ls FileStats Glob Grep ExecCommand AskUserQuestion TodoWrite ");
}

}  // namespace
}  // namespace brask
