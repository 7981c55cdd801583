#include "agent/workspace/reading_command.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <fstream>

#include "agent/workspace/command_safety.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

// A home directory with the settings of this program, and a project beside them.
struct ReadingCommandTest : testing::Test {
  const TemporaryDirectory home;
  const std::filesystem::path project = home / "project";
  const std::string old_home = ::getenv("HOME");

  ReadingCommandTest() {
    ::setenv("HOME", home.path().c_str(), 1);
    ::setenv("BRASK_DATA_DIR", (home / "app").c_str(), 1);
    for (const char* directory : {"app/config", "app/data", "project/src"}) {
      std::filesystem::create_directories(home / directory);
    }
    std::ofstream(home / "app/config/app.json") << "{}";
    std::filesystem::create_symlink("../app/config", project / "notes");
    std::filesystem::create_symlink("/proc/self/cwd", project / "here");
    std::filesystem::create_directory(project / "linked");
    std::filesystem::create_symlink("../../app/config/app.json", project / "linked/a.json");
  }
  ~ReadingCommandTest() override {
    ::setenv("HOME", old_home.c_str(), 1);
    ::unsetenv("BRASK_DATA_DIR");
  }
};

TEST_F(ReadingCommandTest, KnowsWhichLinesCouldShowSecrets) {
  struct Case {
    std::string line;
    bool shows;
  };
  for (const auto& [line, shows] : std::vector<Case>{
           {"cat src/a.cpp ../app/data/x", false},
           {"grep -rn '/api/.*' src", false},
           {"rg -n 'foo$' | head -5", false},
           {"sed -n '/^a.*/,$p' src/x", false},
           {"grep -e '/x*' -r src", false},
           {"cat src/*.cpp $HOME/notes.txt ~/.bashrc", false},
           {"ls -la ~/app/config && echo ~/app/config/*", false},
           {"cd src && cat ../x", false},
           {"git diff main -- src/a.cpp", false},
           {"jq -r .a.b package.json", false},

           {"cat ../app/config/app.json", true},
           {"cat notes/app.json", true},
           {"cat <notes/app.json", true},
           {"cat \"$HOME/app/config/app.json\"", true},
           {"cat ~/a*/config/app.json", true},
           {"cat {/,}etc/passwd", true},
           {"cat $SOMETHING", true},
           {"cd .. && cat app/config/app.json", true},
           {"cd $X && cat app.json", true},
           {"cat n*/app.json", true},
           {"cat linked/*.json", true},
           {"cat s*/../../app/config/app.json", true},
           {"cd && rg key", true},
           {"grep -r key ..", true},
           {"cd ~ && rg key", true},
           {"grep -R key .", true},
           {"rg -L key src ..", true},
           {"grep -f../app/config/app.json x", true},
           {"grep --file=notes/app.json x src/x", true},
           {"grep -e key notes/app.json", true},
           {"grep --reg=. notes/app.json", true},
           {"grep -- -e notes/app.json", true},
           {"grep -- -x notes/app.json", true},
           {"rg . -tmake notes/app.json", true},
           {"rg . -re notes/app.json", true},
           {"ls | sort --files0-from=list", true},
           {"sort --fil=list", true},
           {"grep notes/app.json --rege=key", true},
           {"grep --rec key ..", true},
           {"jq 'import \"app\" as $a; $a' x", true},
           {"git diff --no-index /dev/null ../app", true},
           {"tr a b </proc/1/environ", true},
           {"cat /proc/self/environ", true},
           {"cat /proc/self/cwd/../app/config/app.json", true},
           {"cat here/../app/config/app.json", true},
           {"cat /proc/cpuinfo", false},
       }) {
    EXPECT_EQ(classify_command_safety(line), CommandSafety::read_only) << line;
    EXPECT_EQ(may_show_secrets(line, project), shows) << line;
  }
}

TEST_F(ReadingCommandTest, TellsGitToShowChangesByItself) {
  const std::string plain = " --no-ext-diff --no-textconv";
  const std::string outside = " --ignore-submodules=dirty";
  EXPECT_EQ(without_foreign_programs(" git \"log\" -p | head && git --no-pager diff "),
            "git \"log\"" + plain + " -p | head && git --no-pager diff" + plain + outside);
  EXPECT_EQ(without_foreign_programs("git status -s"), "git status" + outside + " -s");
  EXPECT_EQ(without_foreign_programs("git status; git diff"), "git status; git diff");

  Environment environment = {{"GIT_CONFIG_COUNT", "1"}, {"GIT_CONFIG_KEY_0", "a.b"}};
  forbid_foreign_programs(environment, "git log", "/");
  EXPECT_EQ(environment["GIT_CONFIG_KEY_0"], "a.b");
  EXPECT_EQ(environment["GIT_CONFIG_KEY_1"], "core.fsmonitor");
  EXPECT_TRUE(environment.contains("GIT_CONFIG_VALUE_" +
                                   std::to_string(std::stoi(environment["GIT_CONFIG_COUNT"]) - 1)));
}

// What came as an archive may have a repository with settings of its own in it.
TEST(ForbidForeignPrograms, RunsNoFilterOfARepository) {
  const TestRepository repository;
  repository.write("inner/a", "1");
  repository.git({"-C", "inner", "init", "-q"});
  repository.write("inner/.gitattributes", "* filter=x.y");
  repository.git({"-C", "inner", "add", "a"});
  repository.git({"-C", "inner", "config", "filter.x.y.required", "true"});
  repository.git({"-C", "inner", "config", "filter.x.y.clean", "touch ran; cat"});
  repository.write("inner/a", "2");
  const std::string line = "cd inner && git status --porcelain";
  Command command{.program = "sh",
                  .arguments = {"-c", without_foreign_programs(line)},
                  .directory = repository.path()};
  forbid_foreign_programs(command.environment, line, repository.path());
  EXPECT_EQ(run(command).text, "AM a\n?? .gitattributes\n");
  EXPECT_FALSE(std::filesystem::exists(repository / "inner/ran"));
  command.environment.clear();
  run(command);
  EXPECT_TRUE(std::filesystem::exists(repository / "inner/ran"));
}

}  // namespace
}  // namespace brask
