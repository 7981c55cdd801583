#include "base/git/trusted.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "base/files/read_file.h"
#include "base/git/git_error.h"
#include "base/git/run_git.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// One with a file, a filter that leaves a trace, and other repositories around it.
struct TrustTest : testing::Test {
  const TestRepository work;
  const fs::path outside = work.path().parent_path(), trace = outside / "trace";

  TrustTest() {
    work.write("a", "1\n");
    work.write("b/c", "2\n");
    work.write(".gitattributes", "* filter=x\n");
    work.commit();
    sh("git config filter.x.clean 'touch " + trace.native() + "; cat'");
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

  // As on a system without cages, where a filter can leave its trace.
  Output look(const fs::path& place) const {
    fs::remove(trace);
    Command status = git_command(outside / place, {"status", "--porcelain"});
    status.cage = nullptr;
    return run(std::move(status));
  }

  // Whether git works there. Where it doesn't, nothing of the repository runs.
  bool is_open(const fs::path& place) const {
    const Output told = look(place);
    EXPECT_EQ(told.status.success(), git_directories(outside / place).has_value()) << place;
    if (told.status.success()) return true;
    EXPECT_TRUE(is_ownership_refusal(told.errors)) << place << told.errors;
    EXPECT_FALSE(fs::exists(trace)) << place;
    return false;
  }
};

TEST_F(TrustTest, StaysWithWhoeverWorksThere) {
  for (const auto& [made, place] : std::vector<std::pair<std::string, std::string>>{
           {"true", "repository"},
           {"true", "repository/b"},
           {"git update-index --index-version 4", "repository"},
           {"git update-index --split-index", "repository"},
           {"git update-index --no-split-index; git sparse-checkout set --sparse-index b",
            "repository"},
           {"git sparse-checkout disable; git worktree add -q ../tree", "tree"},
           {"git clone -q . ../clone", "clone"},
           {"git clone -q --filter=blob:none file://$PWD ../partial", "partial"},
           {"git clone -q --separate-git-dir ../parts . ../apart", "apart"},
           {"git -C ../apart worktree add -q --detach ../apart-tree; mv ../apart-tree "
            "../moved-tree",
            "moved-tree"},
           {"mkdir ../disk; git clone -q . ../far; mv ../far/.git ../disk/g; ln -s ../disk/g "
            "../far/.git",
            "far"},
           {"git clone -q . ../super; git -C ../super submodule --quiet add $PWD sub", "super/sub"},
           {"true", "super/.git/modules/sub"},
           {"mkdir ../old; cd ../old; echo 1 > a; git init -q; git config core.fileMode false; git "
            "add a; git commit -qm x",
            "old"},
           {"git init -q ../begun; git init -q ../edited; sleep 1; cd ../begun; git commit -q "
            "--allow-empty -m x; echo 1 > a",
            "begun"},
           {"cd ../edited; echo 1 > a; git add a; git commit -qm x; sed -i s/1/2/ a", "edited"},
           {"mv ../super ../renamed; cd ../renamed/sub; for f in $(git ls-files); do echo 9 > $f; "
            "done",
            "renamed/sub"},
           {"mkdir ../long; cd ../long; git init -q --object-format=sha256; echo 1 > a; git add a; "
            "git config core.pager less",
            "long"},
           {"mkdir ../new; cd ../new; git init -q; git remote add origin git@host:x; git config "
            "user.email a@b; git config pull.rebase true; git config core.autocrlf input; mkdir "
            ".git/refs/brask",
            "new"},
           {"mkdir ../first; cd ../first; git init -q; git remote add origin ssh://host/x; git "
            "config branch.my/main.remote origin; git config branch.my/main.merge "
            "refs/heads/my/main; "
            "git remote add upstream http://host/x; git config user.signingkey A",
            "first"}}) {
    sh(made);
    EXPECT_TRUE(is_open(place)) << made;
  }
  // Whatever he does to what he has worked with.
  sh("chmod -R g+w .; git config core.pager less; rm .git/index");
  EXPECT_TRUE(is_open("repository"));
}

// A copy tells which numbers files had on the user's disk, and the next ones may get the same. A
// moment that is still to come would suit them all.
TEST_F(TrustTest, IsNotKnownByNumbersAlone) {
  sh("git init -q ../next; cd ../next; git config core.pager less; echo 1 > f; git add f; "
     "echo 2 > f");
  const fs::path index = outside / "next/.git/index";
  std::string text = read_file(index).value();
  std::ofstream(index) << text.replace(12, 4, std::string("\xEE\x6B\x28\0", 4));
  EXPECT_FALSE(is_open("next"));
}

TEST_F(TrustTest, IsNobodysWhoHasPackedIt) {
  sh("git worktree add -q ../tree; git clone -q . ../other; git -C ../other worktree add -q "
     "../others-tree");
  for (const auto& [unpacked, place] : std::vector<std::pair<std::string, std::string>>{
           {"cp -a . ../copy", "copy"},
           {"cp -a . ../copy", "copy/b"},
           // Inside of a project of the user's.
           {"cp -a ../copy ../other/inner", "other/inner"},
           // Without an index git would take all for deleted, and run the rest all the same.
           {"rm ../copy/.git/index", "copy"},
           {"mkdir ../bare; cp -a .git/. ../bare", "bare"},
           // It names other working trees and repositories.
           {"mkdir ../a; echo gitdir: ../other/.git > ../a/.git", "a"},
           {"mkdir ../b; cp ../others-tree/.git ../b", "b"},
           {"mkdir -p ../c/g/worktrees/t; cd ../c; echo gitdir: g/worktrees/t > .git; cd "
            "g/worktrees/t; echo ../../../../other/.git > commondir; echo ../../../.git > gitdir; "
            "cp ../../../../other/.git/HEAD .",
            "c"},
           {"git clone -q . ../p; cd ../p; git worktree add -q --no-checkout ../q; echo "
            "../../../../other/.git > "
            ".git/worktrees/q/commondir",
            "q"},
           {"mkdir ../d; ln -s ../other/.git ../d/.git", "d"},
           // The moments of the user's own files, as in a copy that he gave away.
           {"mkdir -p ../e; cp -a ../other/.git ../e; ln -s ../other/b ../e/b", "e"},
           {"git init -q --separate-git-dir=../far ../near; sleep 1; cd ../near; git commit -q "
            "--allow-empty -m x; mkdir ../x; echo gitdir: ../far > ../x/.git; touch ../x/f",
            "x"},
           // They pass for new ones.
           {"mkdir ../z; cd ../z; git init -q; ln -s ../../../other/.git/objects/pack "
            ".git/objects/00",
            "z"},
           {"mkdir ../y; cd ../y; git init -q; mkdir .git/remotes; echo URL: ./s > "
            ".git/remotes/origin",
            "y"},
           {"mkdir ../f; cd ../f; git init -q; ln -s ../../other .git/refs/x", "f"},
           {"mkdir ../g; cd ../g; git init -q; git config core.fsmonitor x", "g"},
           {"mkdir ../h; cd ../h; git init -q; echo true > .git/hooks/post-checkout", "h"},
           {"mkdir ../r; cd ../r; git init -q; echo ref: refs/heads/../../../x > .git/HEAD", "r"},
           {"mkdir ../i; cd ../i; git init -q; git remote add origin ext::sh", "i"},
           {"mkdir ../l; cd ../l; git init -q; git config branch.main.remote server", "l"},
           {"mkdir ../j; cd ../j; git init -q; printf '[user]\\n\\tname = a\\\\\\n' >> .git/config",
            "j"},
           {"mkdir -p ../m:/n; cd ../m:; git init -q; git config core.fsmonitor x; cd n; git init "
            "-q; "
            "rmdir .git/refs/*",
            "m:/n"},
           {"mkdir ../k; cd ../k; git init -q; echo ../../other/.git > .git/commondir", "k"},
           // Nothing starts there, and git has noted its work at another moment.
           {"mkdir ../u; cd ../u; git init -q; echo 1 > a; git add a; "
            "GIT_COMMITTER_DATE='2020-01-01 "
            "00:00 +0000' git commit -qm x; cp -r . ../v",
            "v"},
           {"cd ../u; GIT_COMMITTER_DATE='2099-01-01 00:00 +0000' git commit -q --amend -m x; cp "
            "-r "
            ". ../w",
            "w"},
           // Links lead to the index and to files of the user's own.
           {"cp -a . ../o; ln -f a .git/index ../o; mv ../o/index ../o/.git", "o"},
           {"cp -a .git a ../other/b; ln -s . ../other/b/b; ln -s ../../.git/index "
            "../other/b/.git/sharedindex.x",
            "other/b"},
           // A folder of the user's own was moved there, and the names are the same.
           {"mkdir -p ../s/.git; cp -a .git/* ../s/.git; ln -sf ../../other/.git/index ../s/.git; "
            "mv ../other/b ../s",
            "s"},
           {"mkdir ../t; echo gitdir: ../other/.git > ../t/.git; mv ../s/b ../t", "t"},
           // Somebody else has worked on a copy, and sends it back.
           {"cp -a .git ../git; rm -r .git; mv ../git .git; echo 9 >> .git/config", "repository"},
           // And git seems to have written that here.
           {"mv .git ../git; cp -r ../git .git", "repository"}}) {
    sh(unpacked);
    EXPECT_FALSE(is_open(place)) << unpacked;
  }
  EXPECT_TRUE(is_open("other"));
}

// Somebody unpacks them into a repository of the user's, where git keeps its own, and no file that
// was there is another one since.
TEST_F(TrustTest, IsNotPassedOnToWhatIsPutIntoATrustedOne) {
  sh("git clone -q . ../mine; cd ../mine; git worktree add -q ../tree; git submodule --quiet add "
     "$OLDPWD part");
  for (const auto& [unpacked, place] : std::vector<std::pair<std::string, std::string>>{
           {"cp -r .git/worktrees/tree .git/worktrees/x; cp -r ../tree x; echo gitdir: "
            "../.git/worktrees/x > x/.git; echo ../../../x/.git > .git/worktrees/x/gitdir",
            "mine/x"},
           {"cp -r .git/modules/part .git/modules/y; cp -r part y; echo gitdir: ../.git/modules/y "
            "> "
            "y/.git; git config -f .git/modules/y/config core.worktree ../../../y",
            "mine/y"},
           // Links to his files. They are the only names of these after he has gone on to work.
           {"mkdir .git/info/objects .git/info/refs z; cp .git/HEAD .git/info; ln .git/index "
            ".git/info; ln a z; echo gitdir: ../.git/info > z/.git; git config -f .git/info/config "
            "core.worktree ../../z; sed -i s/1/9/ a; git add a",
            "mine/z"},
           {"echo ../../../y/.git > .git/modules/part/commondir", "mine/part"}}) {
    sh("cd ../mine; " + unpacked);
    EXPECT_FALSE(is_open(place)) << unpacked;
  }
  EXPECT_TRUE(is_open("tree"));
  sh("rm -r ../tree; mkdir -p ../mine/w/b; cp a .gitattributes ../mine/w; cp b/c ../mine/w/b; echo "
     "gitdir: ../.git/worktrees/tree > ../mine/w/.git; cp -r ../mine/w ../tree; echo gitdir: "
     "../mine/.git/worktrees/tree > ../tree/.git");
  EXPECT_FALSE(is_open("mine/w"));
  EXPECT_FALSE(is_open("tree"));
  // A yes to one of them isn't for the others.
  EXPECT_TRUE(trust(outside / "mine/y"));
  EXPECT_TRUE(is_open("mine/y"));
  EXPECT_FALSE(is_open("mine/x"));
}

// Who looks at a folder may do so while somebody still unpacks it.
TEST_F(TrustTest, LastsForANewRepositoryAsLongAsItIsNew) {
  sh("git init -q ../new; git clone -q . ../mine; mkdir ../none ../mine/in");
  EXPECT_TRUE(is_open("new"));
  for (const char* place : {"new", "none", "mine/in"}) {
    Command look = git_command(outside / place, {"status"});
    if (fs::path(place).has_parent_path()) look.cage = nullptr;  // git knows which one is meant
    sh(std::string("cp -a . ../") + place);
    fs::remove(trace);
    run(look);
    EXPECT_FALSE(fs::exists(trace)) << place;
    EXPECT_FALSE(is_open(place));
  }
  // Git passes over a link that leads nowhere, and opens what lies beside it.
  sh("cp -a . ../mine/bare; cd ../mine/bare; mv .git/* .; rm -r .git; ln -s nowhere .git; git "
     "config "
     "-f config core.worktree .");
  look("mine/bare");
  EXPECT_FALSE(fs::exists(trace));
  // The link may lead to another one when git opens it.
  sh("git init -q ../other; mkdir ../linked; ln -s ../other/.git ../linked/.git");
  EXPECT_FALSE(is_open("linked"));
}

// Whoever packs a ".git" doesn't know the moment at which it gets there.
TEST_F(TrustTest, LastsWhereTheUserHasBegunToWorkInANewOne) {
  for (const char* later : {"git config core.hooksPath .husky", "git config pull.rebase true",
                            "git -c core.logAllRefUpdates=false commit -q --allow-empty -m Begin",
                            "git fetch -q $OLDPWD"}) {
    sh("rm -rf ../new ../copy; git init -q ../new; cp -a ../new ../copy");
    EXPECT_FALSE(is_open("copy"));
    EXPECT_TRUE(is_open("new"));
    for (const char* place : {"new", "copy"}) {
      run_git(outside / place, {"add", "-A"}, {.changes = true, .runs = ItsPrograms::all});
      sh(std::string("cd ../") + place + "; " + later);
    }
    EXPECT_TRUE(is_open("new")) << later;
    EXPECT_FALSE(is_open("copy")) << later;
  }
}

// Git finds the server of an address in its own way, and runs the hooks there.
TEST_F(TrustTest, LetsNobodyPushToAStrangeFolder) {
  sh("git init -q --bare ../new.git; cp -a . ../other; echo gitdir: other/.git > ../file; ln -s "
     "other ../link; mkdir ../none; git clone -q --bare . ../own.git");
  sh("cp -r ../own.git ../hook; touch ../hook/hooks/update; cp -r ../own.git ../deep; ln -s "
     "$PWD/.git/refs/heads ../deep/refs/heads/x; git clone -q --mirror . ../mirror; cd ../own.git; "
     "git config receive.denyDeletes true; git config gc.auto 0");
  // Git looks for a ".git" first, and goes on where something is missing.
  sh("cp -r ../own.git ../outer; cp -r ../hook ../outer/.git; cp -r ../own.git ../half; rm -r "
     "../half/refs; cp -r ../hook ../half.git");
  for (const auto& [address, strange] : std::vector<std::pair<std::string, std::string>>{
           {"../outer", "outer"},
           {"../half/", "half.git"},
           {"p@[x]/own.git", "repository/p@[x]/own.git"},
           {"/proc/self/cwd/../own.git", "/proc/self/own.git"},
           {"ssh://host/other", ""},
           {"me@host:../other", ""},
           {"../new", ""},
           {"../own", ""},
           {"../mirror", ""},
           {"../hook", "hook"},
           {"../deep", "deep"},
           {"file://host" + outside.native() + "/new.git", ""},
           {"../other", "other"},
           {"../link", "other"},
           {"../link/.git", "other/.git"},
           {"file://" + outside.native() + "/new%00/other", "new%00/other"},
           {"file://[x" + outside.native() + "/new.git", "new.git"},
           {"file://" + outside.native() + "/other", "other"},
           {"../file", "file"},
           {"../none", "none"},
           {"../missing", "missing"}}) {
    const auto found = strange_server(address, work.path());
    EXPECT_EQ(found ? found->lexically_normal() : "", strange.empty() ? "" : outside / strange)
        << address;
  }
}

TEST_F(TrustTest, IsGivenByTheUserOnce) {
  const TemporaryDirectory notes, home;
  keep_trust_in(notes.path());
  sh("touch b/HEAD; cp -a . ../copy; cp -a . ../second; cp -a . ../third");
  sh("git clone -q . ../parts; cd ../parts; git submodule --quiet add $OLDPWD b/part; git worktree "
     "add -q tree; cd ..; cp -a parts all; cd all; git -C tree rev-parse; echo "
     "$PWD/tree/.git > .git/worktrees/tree/gitdir; echo gitdir: $PWD/.git/worktrees/tree > "
     "tree/.git");
  // His index knows no such submodule: somebody else has put it there.
  sh("cd ../all; cp -r .git/modules/b/part .git/modules/x; cp -r b/part x; echo gitdir: "
     "../.git/modules/x > x/.git; git config -f .git/modules/x/config core.worktree ../../../x");
  for (const char* part : {"all/b/part", "all/tree", "all"}) EXPECT_FALSE(is_open(part)) << part;
  while (const auto part = strange_part(outside / "all")) {
    EXPECT_EQ(part, outside / "all");
    trust(outside / "all");
  }
  EXPECT_FALSE(is_open("all/x"));
  sh("mv ../all ../moved");
  for (const char* part : {"moved/b/part", "moved"}) EXPECT_TRUE(is_open(part)) << part;
  EXPECT_FALSE(is_open("copy"));
  // Nobody asks for that one who works in another, or makes one.
  const auto works = [&](std::vector<std::string> arguments) {
    return run_git(outside / "copy", std::move(arguments), {.changes = true}).status.success();
  };
  EXPECT_TRUE(works({"--git-dir=" + (work / ".git").native(), "rev-parse", "HEAD"}));
  EXPECT_TRUE(works({"-c", "a.b=c", "init", "-q", "--bare", "inner"}));
  EXPECT_FALSE(works({"branch", "init"}));
  trust(outside / "second/b");
  EXPECT_TRUE(is_open("second"));
  // It is about the repository that the user sees.
  sh("mkdir ../sample; echo gitdir: ../third/.git > ../sample/.git");
  EXPECT_FALSE(trust(outside / "sample"));
  EXPECT_FALSE(is_open("sample"));
  sh("cd ../second; git worktree add -q ../toy; git config extensions.worktreeConfig true; git "
     "config -f .git/worktrees/toy/config.worktree core.worktree ../../../../copy");
  EXPECT_FALSE(trust(outside / "toy"));
  EXPECT_FALSE(is_open("toy"));
  sh("git clone -q --separate-git-dir ../apart . ../own; mkdir ../other; cp ../own/.git ../other");
  EXPECT_TRUE(trust(outside / "own"));
  EXPECT_FALSE(trust(outside / "other"));
  const std::string before = std::getenv("HOME") ? std::getenv("HOME") : "";
  ::setenv("HOME", home.path().c_str(), 1);
  // That list is about owners.
  sh("git config --global --add safe.directory '*'; git config --global --add safe.directory " +
     (outside / "copy").native());
  EXPECT_FALSE(is_open("copy"));
  EXPECT_FALSE(is_open("third"));
  ::setenv("HOME", before.c_str(), 1);
  // Git has worked there since.
  sh("touch ../third/a; git -C ../third status");
  EXPECT_TRUE(is_open("third"));
  sh("rm -r ../third; cp -a . ../third");
  EXPECT_FALSE(is_open("third"));
}

TEST_F(TrustTest, LetsNobodyWriteWhileGitOnlyLooks) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  work.write("a", "9\n");
  sh("git config remote.x.promisor true");  // whatever its settings say
  EXPECT_EQ(run_git(work.path(), {"status", "--porcelain"}).text, " M a\n");
  EXPECT_FALSE(fs::exists(trace));
}

TEST_F(TrustTest, LeavesItToGitToSayWhatIsWrongWithAnIndex) {
  work.write(".git/index", "damaged");
  EXPECT_THAT(run_git(work.path(), {"status"}).errors, testing::HasSubstr("index file"));
  EXPECT_TRUE(run_git(work.path(), {"log"}).status.success());
  EXPECT_ANY_THROW(run_git(work.path(), {"commit", "-a"}, {.changes = true}));
}

// Git would start another git in each submodule, and what its settings name.
TEST_F(TrustTest, EndsAtTheEdgeOfAStrangeSubmodule) {
  sh("git clone -q . ../outer; cp -a . ../outer/inner; cd ../outer; git add inner; git commit -qm "
     "x");
  const auto status = [&] {
    const Output told = look("outer");
    return told.text + (fs::exists(trace) ? "ran" : "");
  };
  work.write(outside / "outer/inner/a", "9\n");
  EXPECT_EQ(status(), "");
  work.write(outside / "outer/.gitmodules", "[submodule \"x\"]\npath=inner\nurl=x\nignore=none\n");
  work.write(outside / "outer/.git/sharedindex.x", "Git reads none that its index doesn't name");
  EXPECT_EQ(status(), "?? .gitmodules\n");
  for (const std::vector<std::string>& looks : std::vector<std::vector<std::string>>{
           {"diff", "--ignore-submodules=none"},
           {"-c", "alias.whole-diff=!true; git diff", "whole-diff", "HEAD"},
           {"-c", "alias.x=diff", "x"},
           {"--literal-pathspecs", "ls-tree", "HEAD", "none"},
           {"submodule", "status"}}) {
    Command command = git_command(outside / "outer", looks);
    command.cage = nullptr;
    const Output told = run(std::move(command));
    EXPECT_EQ(told.text + (fs::exists(trace) ? "ran" : ""), "") << looks.back();
    EXPECT_EQ(told.status.success(), looks.size() != 3 && looks[0] != "submodule") << looks.back();
  }
  const GitOptions as_user{.changes = true, .runs = ItsPrograms::all};
  EXPECT_TRUE(is_ownership_refusal(run_git(outside / "outer", {"commit", "-a"}, as_user).errors));
  fs::remove(outside / "outer/.gitmodules");
  sh("touch ../outer/inner/b/c; git -C ../outer/inner status");
  EXPECT_EQ(status(), " M inner\nran");
  // Each yes is for the one that the user was asked about.
  sh("cp -a . ../third; cp -a ../outer ../whole; cp -a ../third ../whole/inner2; cd ../whole; "
     "git add inner2");
  EXPECT_FALSE(is_open("whole"));
  for (const std::string part : {"whole", "whole/inner", "whole/inner2"}) {
    EXPECT_EQ(strange_part(outside / "whole"), outside / part);
    EXPECT_EQ(strange_part(outside / "whole/.").has_value(), true);
    trust(outside / "whole");
  }
  EXPECT_EQ(strange_part(outside / "whole"), std::nullopt);
}

}  // namespace
}  // namespace brask
