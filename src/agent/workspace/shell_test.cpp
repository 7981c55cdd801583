#include "agent/workspace/shell.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <fstream>

#include "agent/workspace/running_commands.h"
#include "base/async/task.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/run.h"
#include "settings/secret_places.h"

namespace brask {
namespace {

TEST(DetectShell, TakesTheConfiguredOneOrTheBestThereIs) {
  struct Case {
    std::optional<std::string> configured;
    std::string program, label;
    bool powershell;
  };
  const std::string path = own_environment().at("PATH");
  for (const auto& [configured, program, label, powershell] : std::vector<Case>{
           {" /bin/zsh ", "/bin/zsh", "bash -lc", false},
           {"C:\\PowerShell\\7\\PWSH.exe", "C:\\PowerShell\\7\\PWSH.exe", "PowerShell", true},
       }) {
    const DetectedShell shell = detect_shell(configured);
    EXPECT_EQ(shell.program, program);
    EXPECT_EQ(shell.label, label);
    EXPECT_EQ(shell.powershell, powershell);
  }
  EXPECT_TRUE(detect_shell(" ").program.ends_with("/bash"));
  EXPECT_EQ(exec_shell_hint(false),
            "ExecCommand: bash -lc. Use POSIX paths, single-quote literals and redirect to "
            "/dev/null.");
  ::setenv("PATH", "/no/such/place", 1);
  const DetectedShell last = detect_shell();
  ::setenv("PATH", path.c_str(), 1);
  EXPECT_EQ(last.program, "/bin/sh");
  EXPECT_EQ(last.label, "sh -lc");
}

TEST(AfterProfile, ReadsItOnceForAllUntilItChanges) {
  const TemporaryDirectory home;
  std::ofstream(home / ".bash_profile") << "echo >>~/reads; sleep 0.2; export ADDED=1\n";
  const auto environment = [&](const std::string& session) {
    return detect_shell().after_profile({{"PATH", own_environment().at("PATH")},
                                         {"HOME", home.path()},
                                         {"CORVALE_SESSION", session},
                                         {kCommandMark, session}});
  };
  TaskGroup<> commands;
  for (int i = 0; i < 8; ++i) {
    commands.spawn([&, session = std::to_string(i)] {
      const Environment made = environment(session);
      EXPECT_EQ(made.at("ADDED"), "1");
      EXPECT_EQ(made.at("CORVALE_SESSION"), session);
      EXPECT_EQ(made.at(kCommandMark), session);
    });
  }
  while (!commands.empty()) wait_for(commands.next()).join();
  EXPECT_EQ(read_file(home / "reads"), "\n");

  std::ofstream(home / ".bash_profile", std::ios::app) << "export ADDED=2\n";
  EXPECT_EQ(environment("9").at("ADDED"), "2");
  EXPECT_EQ(read_file(home / "reads"), "\n\n");
}

TEST(AfterProfile, LeavesTheUserHisPrograms) {
  const TemporaryDirectory home;
  std::ofstream(home / ".bash_profile") << "PATH=/of/bash:/bin\n";
  std::ofstream(home / ".zprofile") << "PATH=/of/zsh:/bin\n";
  for (const auto& [shell, path] : std::vector<std::pair<std::string, std::string>>{
           {"/bin/bash", "/my/venv/bin:/of/bash:/bin"},
           {"/bin/zsh", "/my/venv/bin:/of/zsh:/bin"},
           {"/bin/false", "/my/venv/bin:/of/bash:/bin"}}) {
    const Environment after =
        detect_shell().after_profile({{"PATH", "/my/venv/bin:./node_modules/.bin:/bin"},
                                      {"HOME", home.path()},
                                      {"SHELL", shell}});
    EXPECT_EQ(after.at("PATH"), path) << shell;
  }
}

TEST(WithoutKeys, LeavesOutWhateverSomebodyCouldLogInWith) {
  const Environment all = {{"AWS_SECRET_ACCESS_KEY", "x"},
                           {"DATABASE_URL", "postgres://me:word@db.example.com/shop"},
                           {"GH_PAT", "x"},
                           {"HTTPS_PROXY", "http://me:word@proxy:8080"},
                           {"MYSQL_PWD", "x"},
                           {"SSH_AUTH_SOCK", "/tmp/agent"},
                           {"STORE", "Server=db;Password=word"},
                           {"http_proxy", "me:word@proxy:8080"},
                           {"my_cert", "-----BEGIN RSA PRIVATE KEY-----"}};
  EXPECT_EQ(without_keys(all), Environment());
  const Environment plain = {
      {"EMAIL", "me@example.com"},        {"GIT_AUTHOR_NAME", "Me"}, {"HOME", "/home/me"},
      {"NO_PROXY", "localhost"},          {"PATH", "/bin:/usr/bin"}, {"PWD", "/home/me"},
      {"http_proxy", "http://proxy:8080"}};
  EXPECT_EQ(without_keys(plain), plain);

  // Git ends when one of its settings is missing.
  const Environment settings = {{"GIT_CONFIG_COUNT", "3"},
                                {"GIT_CONFIG_KEY_0", "core.quotepath"},
                                {"GIT_CONFIG_KEY_1", "http.extraheader"},
                                {"GIT_CONFIG_KEY_2", "url.https://me:word@host/.insteadof"},
                                {"GIT_CONFIG_VALUE_0", "false"},
                                {"GIT_CONFIG_VALUE_1", "Authorization: basic word"},
                                {"GIT_CONFIG_VALUE_2", "https://host/"}};
  Environment settings_left = settings;
  settings_left["GIT_CONFIG_VALUE_1"] = "";
  settings_left["GIT_CONFIG_KEY_2"] = "kept.back";
  EXPECT_EQ(without_keys(settings), settings_left);

  // Another machine's shell forgets the same.
  Command command{.program = "/bin/sh",
                  .arguments = {"-c", std::string(forget_keys()) + "env -u _ -u PWD | sort"},
                  .environment = all,
                  .inherit_environment = false};
  command.environment.insert(plain.begin(), plain.end());
  command.environment.insert(settings.begin(), settings.end());
  command.environment["http_proxy"] = "http://proxy:8080";
  command.environment["TWO_LINES"] = "a\nurl=postgres://me:word@db";
  Environment all_left = plain;
  all_left.insert(settings_left.begin(), settings_left.end());
  std::string left;
  for (const auto& [name, value] : all_left) left += name == "PWD" ? "" : name + "=" + value + "\n";
  EXPECT_EQ(run(command).text, left);
  // Also where "env" is an older one.
  command.environment.erase("TWO_LINES");
  command.arguments[1].insert(0, "env() { [ \"$1\" != -0 ] && command env \"$@\"; }\n");
  EXPECT_EQ(run(command).text, left);
}

TEST(FilterEnv, FollowsThePolicy) {
  const Environment all = {{"PATH", "p"},    {"Term", "t"},        {"LC_ALL", "c"},
                           {"LC_TIME", "d"}, {"my_key_file", "k"}, {"GITHUB_TOKEN", "s"}};
  struct Case {
    std::optional<ShellEnvPolicy> policy;
    std::string names;
  };
  for (const auto& [policy, names] : std::vector<Case>{
           {std::nullopt, "GITHUB_TOKEN LC_ALL LC_TIME PATH Term my_key_file "},
           {ShellEnvPolicy{}, "GITHUB_TOKEN LC_ALL LC_TIME PATH Term my_key_file "},
           {ShellEnvPolicy{.ignore_default_excludes = false}, "LC_ALL LC_TIME PATH Term "},
           {ShellEnvPolicy{.inherit = "CORE", .exclude = {"lc_*"}}, "PATH Term "},
           {ShellEnvPolicy{.include_only = {"PAT?"}, .set = {{"LC_ALL", "new"}}}, "LC_ALL PATH "},
           {ShellEnvPolicy{.inherit = "none", .exclude = {"*"}, .set = {{"X", ""}}}, "X "},
       }) {
    std::string left;
    for (const auto& [name, value] : filter_env(all, policy)) left += name + " ";
    EXPECT_EQ(left, names);
  }
  EXPECT_EQ(filter_env(all, ShellEnvPolicy{.set = {{"PATH", "q"}}}).at("PATH"), "q");
}

}  // namespace
}  // namespace brask
