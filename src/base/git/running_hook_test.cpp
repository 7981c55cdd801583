/*
 * Runs real commits and pushes whose hooks change files, and asks running_hook() about each while
 * its hook, or what that left running, waits. The files "begun" and "ended" carry the handshake:
 * the waiting shell creates the first and stays until the test removes it, then creates the
 * second, and only after that the next case starts.
 */
#include "base/git/running_hook.h"

#include <gtest/gtest.h>

#include "base/async/wait.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

TEST(RunningHook, IsOneThatMayHavePutSomethingAside) {
  const TestRepository work;
  const auto in_shell = [&](const std::string& line) {
    const Output done = run({.program = "sh", .arguments = {"-c", line}, .directory = work.path()});
    EXPECT_TRUE(done.status.success()) << line << done.errors;
  };
  work.write("f", "1\n");
  work.write("g", "1\n");
  work.commit();
  work.write("g", "2\n");
  in_shell("git config user.name A; git config user.email a@b");
  // running_hook() counts changes from a little over 20 ms before the hook began. Without this
  // pause f, just written and equal to the index, could count as put aside even in the first case.
  sleep_for(std::chrono::milliseconds(100));
  struct Case {
    std::string command, hook, does;
    bool is_meant;
  };
  const std::string commit = "setsid -w git commit --allow-empty -m 2 > /dev/null 2>&1";
  // Here git gives the hook an index with the new g, but with f as last committed. The hook's
  // checkout turns f from "2" back to "1", which matches that index and differs from the
  // repository's own, so the answer is right only if GIT_INDEX_FILE is heeded.
  const std::string part = "echo 2 > f; git add f; setsid git commit -m 2 g > /dev/null 2>&1";
  const std::string push = "setsid git push . HEAD:refs/heads/new > /dev/null 2>&1";
  for (const auto& it : std::vector<Case>{
           {commit + " &", "pre-commit", "eval \"$wait\"", false},
           {commit + " &", "pre-commit", "sleep 0.05; touch f; eval \"$wait\"", true},
           // He goes on writing while it tests.
           {commit + " &", "pre-commit",
            "sleep 0.05; echo 2 >> f; eval \"$wait\"; git checkout -q f", false},
           // It has ended, and left something running.
           {commit, "pre-commit", "touch f; eval \"$wait\" &", false},
           {push + " &", "pre-push", "touch f; eval \"$wait\"", false},
           {push + " &", "pre-push", "touch f; exec sh -c \"$wait\" --hook-type=pre-push", true},
           // He commits another file than the one that he has staged.
           {part + " &", "pre-commit", "git checkout -q f; eval \"$wait\"", true},
       }) {
    work.write(".git/hooks/" + it.hook, "#!/bin/sh\n" + it.does + "\n");
    // Where the wait is the hook's last command, its "false" makes git give up the commit or push.
    in_shell(
        "chmod +x .git/hooks/*; "
        "export wait='touch begun; while [ -e begun ]; do sleep 0.01; done; touch ended; false'; " +
        it.command + "\nuntil [ -e begun ]; do sleep 0.01; done");
    EXPECT_EQ(running_hook(work.path()).has_value(), it.is_meant) << it.command << it.does;
    in_shell("rm begun; until [ -e ended ]; do sleep 0.01; done; rm ended .git/hooks/*");
  }
}

}  // namespace
}  // namespace brask
