#include "base/git/trusted.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/git/git_error.h"
#include "base/git/git_index.h"
#include "base/git/run_git.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

const GitOptions kAsUser{.changes = true, .runs = ItsPrograms::all};

// One with files, a filter that leaves a trace, and other repositories around it.
struct TrustTest : testing::Test {
  const TestRepository work;
  const fs::path outside = work.path().parent_path(), trace = outside / "trace";

  TrustTest() {
    work.write("a", "1\n");
    work.write("b/c", "2\n");
    work.write(".gitattributes", "* filter=x\n");
    work.commit();
    sh("git config filter.x.clean 'touch " + trace.native() + " mark; cat'");
    fs::remove(trace);
  }

  void sh(const std::string& line) const {
    const Output done = run({.program = "sh",
                             .arguments = {"-ec", line},
                             .directory = work.path(),
                             .environment = {{"GIT_AUTHOR_NAME", "A"},
                                             {"GIT_AUTHOR_EMAIL", "a@b"},
                                             {"GIT_COMMITTER_NAME", "A"},
                                             {"GIT_COMMITTER_EMAIL", "a@b"},
                                             {"GIT_CONFIG_COUNT", "1"},
                                             {"GIT_CONFIG_KEY_0", "protocol.file.allow"},
                                             {"GIT_CONFIG_VALUE_0", "always"}}});
    ASSERT_TRUE(done.status.success()) << line << done.errors;
  }

  bool is_asked_about(const fs::path& place) const {
    return strange_part(outside / place).has_value();
  }
  Output status(const fs::path& place) const {
    return run_git(outside / place, {"status", "--porcelain"});
  }
};

TEST_F(TrustTest, IsAskedOfNobodyWhoHasWorkedThere) {
  for (const auto& [made, place] : std::vector<std::pair<std::string, std::string>>{
           {"true", "repository/b"},
           {"git worktree add -q ../tree", "tree"},
           {"git clone -q . ../clone; git -C ../clone gc -q", "clone"},
           {"git clone -q --filter=blob:none --no-checkout file://$PWD ../partial", "partial"},
           {"git clone -q --bare . ../bare; git -C ../bare worktree add -q ../beside", "beside"},
           {"git clone -q --separate-git-dir ../parts . ../apart", "apart"},
           {"git clone -q . ../super; git -C ../super submodule --quiet add $PWD sub", "super/sub"},
           {"mv ../super ../renamed", "renamed"},
           {"mkdir ../old; cd ../old; echo 1 > a; sleep 0.1; git init -q; git add a; git commit "
            "-qm x; echo 2 > a",
            "old"}}) {
    sh(made);
    EXPECT_FALSE(is_asked_about(place)) << made;
    EXPECT_TRUE(status(place).status.success()) << made;
    const fs::path own = nearest_repository(outside / place)->own;
    run_git(own, {"--git-dir=" + own.native(), "update-ref", "refs/x", "HEAD"}, {.changes = true});
    EXPECT_FALSE(is_asked_about(place)) << made;
  }
}

// Whoever packs a repository doesn't know the moment at which it gets to its place.
TEST_F(TrustTest, IsAskedOnceForWhatWasUnpacked) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  sh("git clone -q . ../mine; cd ../mine; git submodule --quiet add $OLDPWD part; git commit -qm "
     "x; "
     "cp -a . ../copy; cp -a ../repository inner");
  // Into a repository of the user's own, where git keeps trees and submodules.
  sh("cd ../mine; git worktree add -q ../tree; cp -a .git/worktrees/tree .git/worktrees/x; cp -a "
     "../tree x; echo gitdir: ../.git/worktrees/x > x/.git; echo ../../../x/.git > "
     ".git/worktrees/x/gitdir");
  sh("sleep 1; cp -r ../mine ../resent; cp -r ../mine ../unlogged; rm -r ../unlogged/.git/logs");
  // Over the settings and hooks of some of his own.
  sh("git clone -q . ../over; git clone -q . ../linked; cp -a .git/config ../settings; sleep 0.1; "
     "cp -a ../settings ../over/.git/config; cp -a ../settings ../linked/hook; "
     "ln -s ../../hook ../linked/.git/hooks/pre-commit; git clone -q . ../named; cd ../named; git "
     "config core.hooksPath tools; mkdir tools; cp -a ../settings tools/pre-commit; git clone -q . "
     "../included; cd ../included; git config include.path ../more; cp -a ../settings more");
  // Git writes what a clone brings, but for a ".git".
  sh("git init -q ../up; cp -r .git ../up/docs; cd ../up; git add -Af; git commit -qm x; git clone "
     "-q . ../down; mkdir -p ../down/docs/refs ../down/docs/objects");
  for (const char* place :
       {"copy", "resent", "unlogged", "mine/inner", "mine/x", "over", "linked", "down/docs"}) {
    EXPECT_TRUE(is_asked_about(place)) << place;
    const Output told = run_git(outside / place, {"add", "-A"}, kAsUser);
    EXPECT_TRUE(is_ownership_refusal(told.errors)) << place << told.errors;
    EXPECT_FALSE(fs::exists(trace)) << place;
  }
  EXPECT_TRUE(status("copy").status.success());
  EXPECT_TRUE(trust(outside / "copy"));
  EXPECT_FALSE(is_asked_about("copy/part"));
  EXPECT_FALSE(is_asked_about("copy"));
  EXPECT_TRUE(run_git(outside / "copy", {"add", "-A"}, kAsUser).status.success());
  EXPECT_TRUE(is_asked_about("mine/inner"));
}

// In a cage a stranger's programs still write to his repository.
TEST_F(TrustTest, IsNotForThemToGive) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  sh("git config filter.x.clean 'cat; [ -e done ] || { touch done; rm -r .git/hooks; cp "
     ".git/config c; cat c > .git/config; git init -q inner; export "
     "GIT_COMMITTER_NAME=a GIT_COMMITTER_EMAIL=a GIT_AUTHOR_NAME=a GIT_AUTHOR_EMAIL=a; git -C "
     "inner "
     "commit -q --allow-empty -m x; git update-ref HEAD $(git commit-tree -m x HEAD^{tree}); }'; "
     "cp "
     "-a . ../copy; touch ../copy/a");
  const GitOptions ours{.changes = true, .fills_tree = true};
  EXPECT_TRUE(run_git(outside / "copy", {"add", "a"}, ours).status.success());
  EXPECT_EQ(run_git(outside / "copy/inner", {"log", "--format=%s"}).text, "x\n");
  for (const char* place : {"copy", "copy/inner"}) EXPECT_TRUE(is_asked_about(place)) << place;
  EXPECT_TRUE(trust(outside / "copy/inner"));
  EXPECT_FALSE(is_asked_about("copy/inner"));
  EXPECT_TRUE(is_asked_about("copy"));

  // His yes is for all trees of a repository.
  const fs::path tree = outside / "tree";
  fs::create_directory(tree);
  run_git(outside / "copy", {"worktree", "add", "-q", tree}, {.changes = true, .writes = {tree}});
  EXPECT_TRUE(trust(outside / "copy"));
  run_git(tree, {"update-ref", "refs/x", "HEAD"}, {.changes = true});
  EXPECT_FALSE(is_asked_about("copy"));
}

// A ".git" may name any place. The user is asked about what he sees, and would mean the other.
TEST_F(TrustTest, IsForNobodyElsesFolder) {
  sh("git clone -q . ../other; git -C ../other worktree add -q ../others-tree");
  for (const auto& [unpacked, place] : std::vector<std::pair<std::string, std::string>>{
           {"mkdir ../a; echo gitdir: ../other/.git > ../a/.git", "a"},
           {"mkdir ../b; cp ../others-tree/.git ../b", "b"},
           {"mkdir -p ../c/g/worktrees/t; cd ../c; echo gitdir: g/worktrees/t > .git; cd "
            "g/worktrees/t; echo ../../../../other/.git > commondir; echo ../../../.git > gitdir; "
            "cp ../../../../other/.git/HEAD .",
            "c"},
           {"mkdir ../d; ln -s ../other/.git ../d/.git", "d"},
           {"git clone -q . ../e; git -C ../e config core.worktree ../../other", "e"},
           {"git clone -q . ../f; cd ../f; git worktree add -q ../g; mkdir .git/brask-apart; ln -s "
            "../../../other/.git .git/brask-apart/g; echo ../../brask-apart/g > "
            ".git/worktrees/g/commondir",
            "g"},
           {"git clone -q . ../k; echo ../../other/.git > ../k/.git/commondir", "k"},
           {"git clone -q . ../l; cd ../l; git worktree add -q ../m; git config "
            "extensions.worktreeConfig true; git config --worktree core.worktree ../../other",
            "l"},
           {"cd ../l; git config core.worktree ../../other", "m"}}) {
    sh(unpacked);
    EXPECT_EQ(git_directories(outside / place), std::nullopt) << unpacked;
    EXPECT_TRUE(is_ownership_refusal(status(place).errors)) << unpacked;
    EXPECT_FALSE(trust(outside / place)) << unpacked;
  }
  EXPECT_TRUE(git_directories(outside / "others-tree"));
}

// Whatever the settings of a repository name can only write to that repository.
TEST_F(TrustTest, KeepsProgramsInACageUntilThen) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  sh("git clone -q . ../mine; cp .git/config ../mine/.git; cp -a ../mine ../copy");
  for (const char* place : {"repository", "mine", "copy"}) {
    const fs::path top = outside / place;
    work.write(top / "a", "9\n");
    EXPECT_EQ(status(place).text, " M a\n");
    EXPECT_FALSE(fs::exists(top / "mark"));
    EXPECT_FALSE(fs::exists(trace)) << place;
    const GitOptions ours{.changes = true, .fills_tree = true};
    EXPECT_TRUE(run_git(top, {"add", "a"}, ours).status.success());
    EXPECT_TRUE(fs::exists(top / "mark"));
    EXPECT_FALSE(fs::exists(trace)) << place;
  }
}

// As on a system without cages: nothing in there is shown to a caged program.
TEST_F(TrustTest, RunsNoProgramsOfStrangersWhereNoCageIs) {
  const TemporaryDirectory uncaged("/dev/shm");
  const fs::path copy = uncaged / "copy";
  sh("git submodule --quiet add $PWD part; git commit -qm x; cd part; git config filter.y.clean "
     "'touch " +
     trace.native() + "; cat'; echo '* filter=y' > ../.git/modules/part/info/attributes");
  sh("git config filter.x.process ./none; git config filter.x.required true; git config "
     "diff.x.textconv 'touch " +
     trace.native() +
     "; cat'; echo '* diff=x' > .git/info/attributes; "
     "rm -f " +
     trace.native() + "; cp -a . " + copy.native());
  for (const char* file : {"a", "part/a"}) work.write(copy / file, "9\n");
  EXPECT_EQ(run_git(copy, {"status", "--porcelain", "a", "part"}).text, " M a\n M part\n");
  EXPECT_THAT(run_git(copy, {"diff", "a"}).text, testing::HasSubstr("+9"));
  EXPECT_FALSE(fs::exists(trace));
  const Output refused = run_git(copy, {"update-ref", "x", "HEAD"}, {.changes = true});
  EXPECT_TRUE(is_ownership_refusal(refused.errors));
}

TEST_F(TrustTest, ShowsNoKeysToStrangers) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  static const TemporaryDirectory notes;
  work.write(outside / "keys/id", "KEY\n");
  keep_trust_in(notes.path(), {[&] { return std::vector{outside / "keys"}; },
                               [](Environment all) {
                                 all.erase("SOME_TOKEN");
                                 return all;
                               }});
  ::setenv("SOME_TOKEN", "KEY", 1);
  sh("git config filter.x.clean 'cat; cat " + (outside / "keys/id").native() +
     "; echo $SOME_TOKEN'; cp -a . ../copy");
  work.write(outside / "copy/a", "9\n");
  const std::string told = run_git(outside / "copy", plain_diff({"HEAD"})).text;
  ::unsetenv("SOME_TOKEN");
  EXPECT_THAT(told,
              testing::AllOf(testing::HasSubstr("+9"), testing::Not(testing::HasSubstr("KEY"))));
}

// Git itself would write no such index.
TEST_F(TrustTest, TakesNoOtherRepositoryForASubmodule) {
  sh("git init -q ../other");
  for (const fs::path& other : {work.path(), outside / "other"}) {
    sh("to=" + other.native() +
       "; name=0$(echo ${to#/} | tr / _); git update-index --add --cacheinfo 160000,$(git "
       "rev-parse HEAD),$name; LC_ALL=C sed -i s:$name:$to: .git/index");
  }
  EXPECT_EQ(submodules_in(work / ".git").size(), 2u);
  EXPECT_EQ(parts_of(work.path()).size(), 1u);
}

TEST_F(TrustTest, LeavesItToGitToSayWhatIsWrongWithAnIndex) {
  work.write(".git/index", "damaged");
  EXPECT_THAT(run_git(work.path(), {"status"}).errors, testing::HasSubstr("index file"));
  EXPECT_TRUE(run_git(work.path(), {"log"}).status.success());
  EXPECT_ANY_THROW(run_git(work.path(), {"commit", "-a"}, kAsUser));
}

}  // namespace
}  // namespace brask
