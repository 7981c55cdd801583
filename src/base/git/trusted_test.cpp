/*
 * Checks with real git when the user is asked about a repository, what his yes covers, and what
 * becomes of its programs before he gives it. The fixture makes one repository, and the tests
 * build others beside it with shell commands, some from what earlier rows of the same table left,
 * so rows have to keep their order. Looks go through strange_part() and run_git(), and trust()
 * changes what they answer. Some tests set variables of the process or call keep_trust_in(), which
 * reach beyond the fixture, so these tests can't run side by side in one process.
 */
#include "base/git/trusted.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/git/apart_tree.h"
#include "base/git/git_error.h"
#include "base/git/git_index.h"
#include "base/git/run_git.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// Git as the user himself would start it: it may change the repository and run whatever that
// names. Before his yes this is refused for a strange one.
const GitOptions kAsUser{.changes = true, .runs = ItsPrograms::all};

// One with files, a filter that leaves a trace, and other repositories around it.
struct TrustTest : testing::Test {
  const TestRepository work;
  // Both are made from `work`, so they have to be declared after it.
  const fs::path outside = work.path().parent_path(), trace = outside / "trace";

  // The attributes name filter x, but it has a command only once the config is written, after the
  // commit. A clone takes over the attributes and not the config, so it has nothing to run, while
  // `cp -a` takes both. The filter touches one file outside and one in the tree, which tells how
  // far a caged program can reach.
  TrustTest() {
    work.write("a", "1\n");
    work.write("b/c", "2\n");
    work.write(".gitattributes", "* filter=x\n");
    work.commit();
    sh("git config filter.x.clean 'touch " + trace.native() + " mark; cat'");
    fs::remove(trace);
  }

  // Runs in the fixture's repository, and `-e` ends a line at the first command that fails. Git
  // refuses to clone submodules from a path on disk unless protocol.file.allow permits it. That
  // comes by the environment, since a setting in a repository would be part of what is tested. A
  // failed assertion leaves this function, not the test that called it.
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

  // Looks at the submodules too, and counts programs of any kind, as that is the default of
  // strange_part().
  bool is_asked_about(const fs::path& place) const {
    return strange_part(outside / place).has_value();
  }
  // Without options, so git just looks and isn't run on behalf of the user.
  Output status(const fs::path& place) const {
    return run_git(outside / place, {"status", "--porcelain"});
  }
};

// The rows build on each other: `copy` needs `clone`, `beside` needs `bare`, and `down` needs
// `super` and later loses the directory of its submodule. The settings in `set` resemble those
// that name programs, but hold a switch: core.fsmonitor as `true` means git's own monitor, and
// pager.branch as `false` means no pager. A README among the hooks has no name that git would run.
TEST_F(TrustTest, IsAskedOfNobodyWhereNothingWouldRun) {
  for (const auto& [made, place] : std::vector<std::pair<std::string, std::string>>{
           {"true", "repository/b"},
           {"git worktree add -q ../tree", "tree"},
           {"git clone -q . ../clone; git -C ../clone gc -q", "clone"},
           {"cp -a ../clone ../copy", "copy"},
           {"git clone -q --filter=blob:none --no-checkout file://$PWD ../partial", "partial"},
           {"git clone -q --bare . ../bare; git -C ../bare worktree add -q ../beside", "beside"},
           {"git clone -q --separate-git-dir ../parts . ../apart", "apart"},
           {"git clone -q . ../super; git -C ../super submodule --quiet add $PWD sub; git -C "
            "../super commit -qm x",
            "super"},
           {"git clone -q --recurse-submodules ../super ../down", "down"},
           {"rm -r ../down/sub", "down"},
           {"git clone -q . ../set; cd ../set; git config user.email a@b; git config pull.rebase "
            "true; git config core.fsmonitor true; git config branch.main.remote ../bare; git "
            "config commit.template .gitmessage; git config "
            "pager.branch false; git config "
            "lfs.https://a.b/c.git/info/lfs.access basic; touch .git/hooks/README",
            "set"}}) {
    sh(made);
    EXPECT_FALSE(is_asked_about(place)) << made;
    EXPECT_TRUE(status(place).status.success()) << made;
  }
  // Nor where all that there is comes from us.
  set_apart(outside / "beside");
  // One is the repository and the other its linked tree, so both looks end at the same settings.
  for (const char* place : {"bare", "beside"}) EXPECT_FALSE(is_asked_about(place)) << place;
}

TEST_F(TrustTest, IsAskedOnceBeforeWhatARepositoryBringsAlong) {
  int number = 0;
  // Many of these name a `./x` that isn't there: the setting alone has to be enough, since the
  // file may come later. The same goes for includes and links that lead to nothing yet. The row
  // for git-lfs begins like the usual command and adds a second one after it.
  for (const std::string brought :
       {"cp $(which true) .git/hooks/pre-commit", "git config core.hooksPath hooks",
        "git config filter.lfs.clean 'git-lfs clean -- %f; ./x'", "git config core.sshCommand ./x",
        "git config core.fsmonitor ./x", "git config alias.remote-x '!./x'",
        "git config alias.remote-x.command '!./x'", "git config alias.credential-x '!./x'",
        "git config remote.origin.uploadpack ./x", "git config credential.helper '!./x'",
        "git config submodule.x.update '!./x'", "git config new.program ./x",
        "git config extensions.worktreeConfig true; git config --worktree core.askPass ./x",
        "printf '[Core \"\"] # [user]\nGITPROXY=\\\n./x' >> .git/config",
        // Git reads a name no further than to the zero byte.
        "printf '[core \"hookspath\\0\"]\nbare = hooks' >> .git/config",
        "git config includeIf.onbranch:later.path ../more",
        "git config branch.main.mergeOptions '-F ../x'",
        "git config rebase.instructionFormat '%s%nexec ./x'",
        "ln -sf ../../../later .git/logs/HEAD",
        "ln -s ../../../../later .git/objects/info/commit-graph",
        "git clone -q --bare . .git/modules/deep/part; git -C .git/modules/deep/part config "
        "filter.x.smudge ./x",
        // Submodules that git has kept, and whose settings lie where it has others.
        "git init -q --bare .git/brask-apart/z; git -C .git/brask-apart/z config core.editor ./x; "
        "mkdir .git/modules; ln -s ../brask-apart/z .git/modules/part",
        "git init -q --bare .git/brask-apart/z; git -C .git/brask-apart/z config core.editor ./x; "
        "mkdir -p .git/modules/part; echo ../../brask-apart/z > .git/modules/part/commondir",
        "git init -q --bare .git/objects/ab/z; git -C .git/objects/ab/z config core.editor ./x; "
        "mkdir -p .git/modules/part; echo ../../objects/ab/z > .git/modules/part/commondir",
        "rm -r .git; cp -r ../repository/.git docs",
        "git clone -q ../repository part; git add part; git -C part config core.editor ./x"}) {
    const std::string place = std::to_string(++number);
    sh("git clone -q . ../" + place + "; cd ../" + place + "; " + brought);
    // One row has put a git directory into the tree under the name `docs`. Git takes that for a
    // bare repository when it starts in there, so that is the place to ask about.
    const std::string inside = place + (fs::exists(outside / place / "docs") ? "/docs" : "");
    ASSERT_TRUE(is_asked_about(inside)) << brought;
    // This has to come before the yes, as it shows that git isn't started for the user until then.
    const Output told = run_git(outside / inside, {"add", "-A"}, kAsUser);
    EXPECT_TRUE(is_ownership_refusal(told.errors)) << brought << told.errors;
    EXPECT_TRUE(trust(outside / inside));
    // The yes is noted by the inode and the time of birth, which a rename keeps, so the new path
    // needs no second one.
    sh("mv ../" + place + " ../moved" + place);
    EXPECT_FALSE(is_asked_about("moved" + inside)) << brought;
  }
  // A copy has another inode and another birth. The note lies outside of the repository, so it
  // isn't copied along, and the hook from the first row counts as strange again.
  sh("cp -a ../moved1 ../sent");
  EXPECT_TRUE(is_asked_about("sent"));
}

// Here the repository sets nothing. It is the user's own configuration that names a relative
// place, and that place is then filled by whatever tree git is in.
TEST_F(TrustTest, IsAskedWhereTheUserHasGitLookForProgramsInTheTree) {
  sh("git clone -q . ../mine; cd ../mine; mkdir hooks; cp $(which true) hooks/pre-commit; mkdir -p "
     "node_modules/look node_modules/merge");
  // A relative include is looked up beside the file that has it, so it is enough to write `more`
  // anew for each row.
  work.write(outside / "settings", "[include]\npath = more\n");
  ::setenv("GIT_CONFIG_GLOBAL", (outside / "settings").c_str(), 1);
  const std::string mine = outside / "mine/hooks";
  // What counts is whether a word gets run. `merge.x.name` is a mere description, and the `a`
  // after `gh` is an argument, though a file of that name is in the tree. With npx it is the
  // package: `look@2` is found as node_modules/look, while in `npx other merge` the existing
  // node_modules/merge is an argument. An absolute path is the user's own choice, even when it
  // leads into this tree.
  for (const auto& [setting, is_asked] : std::vector<std::pair<std::string, bool>>{
           {"hooksPath = hooks", true},
           {"[merge \"x\"]\nname = merges hooks/pre-commit", false},
           {"hooksPath = " + mine, false},
           {"fsmonitor = hooks/pre-commit 2", true},
           {"fsmonitor = sh hooks/pre-commit", true},
           {"fsmonitor = npx -y look@2 merge", true},
           {"fsmonitor = npx other merge", false},
           {"askPass = gh a", false},
           {"fsmonitor = " + mine + "/pre-commit", false}}) {
    work.write(outside / "more", "[core]\n" + setting + "\n");
    EXPECT_EQ(is_asked_about("mine"), is_asked) << setting;
  }
  // What he has for all is known after the first part, but not what he has for some.
  sh("git init -q ../with; cd ../with; git submodule --quiet add $PWD/../repository part; mkdir "
     "part/hooks; cp $(which true) part/hooks/pre-commit");
  work.write(outside / "more", "[core]\nhooksPath = hooks\n");
  for (const std::string where : {"include", "includeIf \"gitdir:modules/part\""}) {
    work.write(outside / "settings", "[" + where + "]\npath = more\n");
    EXPECT_TRUE(is_asked_about("with")) << where;
  }
  ::unsetenv("GIT_CONFIG_GLOBAL");
}

TEST_F(TrustTest, IsAskedAlsoWhereGitWasInstalledLater) {
  sh("git clone -q . ../early; git -C ../early config core.editor ./x");
  work.write(outside / "shell", "#!/bin/sh\necho /proc\n");  // where programs are, by its word
  fs::permissions(outside / "shell", fs::perms::owner_all);
  // Copied into a string, because setenv may make the pointer from getenv invalid.
  const std::string path = std::getenv("PATH");
  ::setenv("SHELL", (outside / "shell").c_str(), 1);
  ::setenv("PATH", "/no/such/place", 1);
  // The answer doesn't matter. This look happens while PATH leads nowhere, and the next one shows
  // that nothing wrong was remembered from it.
  is_asked_about("early");
  ::setenv("PATH", path.c_str(), 1);
  EXPECT_TRUE(is_asked_about("early"));
}

TEST_F(TrustTest, IsAskedForNoHooksOfGitLfs) {
  sh("git clone -q . ../large; git -C ../large config filter.lfs.clean 'git-lfs clean -- %f'");
  const fs::path hook = outside / "large/.git/hooks/pre-push";
  // The first message is the kind git-lfs writes. In the second the shell reads `"a\" "` as one
  // string, since the backslash keeps the middle quote from ending it. Then come the word `b` and,
  // after the semicolon, `./x` as a command of its own. Who pairs quotes without minding the
  // backslash would take `./x` for text.
  for (const auto& [said, is_asked] : std::vector<std::pair<std::string, bool>>{
           {R"("\nNot found; remove this hook.\n")", false}, {R"("a\" "b; ./x; "")", true}}) {
    work.write(hook, "#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 || { echo >&2 " + said +
                         "; exit 2; }\ngit lfs pre-push \"$@\"\n");
    // Git passes over hooks that aren't executable, so without this there would be nothing to ask
    // about.
    fs::permissions(hook, fs::perms::owner_all);
    EXPECT_EQ(is_asked_about("large"), is_asked) << said;
  }
}

// In a cage a stranger's programs still write to his repository.
TEST_F(TrustTest, IsNotForThemToGive) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  // The new time on `a` makes git read the file again, and so run the filter, instead of taking it
  // as unchanged.
  sh("git config filter.x.clean 'cat; cp $(which true) .git/hooks/pre-commit; echo > .git/config'; "
     "cp -a . ../copy; touch ../copy/a");
  const GitOptions ours{.changes = true, .fills_tree = true};
  EXPECT_TRUE(run_git(outside / "copy", {"add", "a"}, ours).status.success());
  // Proves that the filter has run and could write there. Its own setting is gone with that, so
  // the next look has the hook it left to find.
  EXPECT_EQ(read_file(outside / "copy/.git/config"), "\n");
  EXPECT_TRUE(is_asked_about("copy"));
  // A yes is for all trees of a repository.
  sh("git -C ../copy worktree add -q ../tree");
  // Its settings and hooks are those of `copy`, and has_yes() goes by the shared directory. So it
  // is strange together with `copy`, and one yes settles both.
  EXPECT_TRUE(is_asked_about("tree"));
  EXPECT_TRUE(trust(outside / "copy"));
  EXPECT_FALSE(is_asked_about("tree"));
}

// Git fetches as the user, and by what the settings say.
TEST_F(TrustTest, HasNothingFetchedForALookThatTheUserDoesNotKnow) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  work.write("a", "new\n");
  work.commit();
  sh("git config uploadpack.allowFilter true");
  for (const bool is_overwritten : {false, true}) {
    const fs::path partial = outside / (is_overwritten ? "overwritten" : "partial");
    sh("git clone -q --filter=blob:none file://$PWD " + partial.native());
    // The checkout has brought the new content of `a`. The one before it, "1\n", is still missing,
    // so showing it needs a fetch.
    const auto look = [&] { return run_git(partial, {"show", "HEAD~:a"}, {.fetches = true}); };
    EXPECT_THAT(look().errors, testing::HasSubstr("from promisor remote"));
    trust(partial);
    const std::string program = "touch " + (outside / "fetched").native() + "; git-upload-pack";
    if (is_overwritten) {
      // Set after the yes, so the yes doesn't let a fetch for a mere look run it: the text stays
      // empty and no trace appears.
      sh("git -C " + partial.native() + " config remote.origin.uploadpack '" + program + "'");
    }
    EXPECT_EQ(look().text, is_overwritten ? "" : "1\n");
  }
  EXPECT_FALSE(fs::exists(outside / "fetched"));
}

// A ".git" may name any place. The user is asked about what he sees, and would mean the other.
TEST_F(TrustTest, IsForNobodyElsesFolder) {
  sh("git clone -q . ../other; git -C ../other worktree add -q ../others-tree");
  // The ways are a file, a link, a commondir and core.worktree, in the common settings or in those
  // of one tree. `m` has no setting of its own but shares those of `l`. For `n`, printf writes
  // `work\tree` and a zero byte into the section's name. Git drops the backslash before the `t`
  // and stops at the zero, so `core.work\tree` followed by `.bare` is read as core.worktree.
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
           {"cd ../l; git config core.worktree ../../other", "m"},
           {"git clone -q . ../n; printf '[core \"work\\\\tree\\0\"]\nbare = ../../other' >> "
            "../n/.git/config",
            "n"}}) {
    sh(unpacked);
    EXPECT_EQ(git_directories(outside / place), std::nullopt) << unpacked;
    EXPECT_TRUE(is_ownership_refusal(status(place).errors)) << unpacked;
    EXPECT_FALSE(trust(outside / place)) << unpacked;
  }
  // The counterpart: a linked tree that its repository knows at this very place is accepted.
  EXPECT_TRUE(git_directories(outside / "others-tree"));
}

// Whatever the settings of a repository name can only write to that repository.
TEST_F(TrustTest, KeepsProgramsInACageUntilThen) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  sh("git clone -q . ../mine; cp .git/config ../mine/.git; cp -a ../mine ../copy");
  for (const char* place : {"repository", "mine", "copy"}) {
    const fs::path top = outside / place;
    // As long as the "1\n" that was committed, so git can't tell the change by the size and has to
    // pass the content through the filter.
    work.write(top / "a", "9\n");
    EXPECT_EQ(status(place).text, " M a\n");
    // For a look the filter leaves nothing in the tree. With `fills_tree` below it may write
    // there, but still not to the trace outside.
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
  // Filter x now can't start and is required, so git would fail if it tried. The textconv would
  // leave a trace. An older trace is removed before the copy, since adding and committing above
  // may have run filters.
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
  // Looks are answered without the programs, but a change is refused.
  const Output refused = run_git(copy, {"update-ref", "x", "HEAD"}, {.changes = true});
  EXPECT_TRUE(is_ownership_refusal(refused.errors));
}

TEST_F(TrustTest, ShowsNoKeysToStrangers) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  // The process keeps this place after the test has ended, so it has to outlive the fixture.
  static const TemporaryDirectory notes;
  work.write(outside / "keys/id", "KEY\n");
  keep_trust_in(notes.path(), {[keys = outside / "keys"] { return std::vector{keys}; },
                               [](Environment all) {
                                 all.erase("SOME_TOKEN");
                                 return all;
                               }});
  ::setenv("SOME_TOKEN", "KEY", 1);
  // What the filter prints becomes the new side of the diff, so a key that it could read would
  // show up there.
  sh("git config filter.x.clean 'cat; cat " + (outside / "keys/id").native() +
     "; echo $SOME_TOKEN'; cp -a . ../copy");
  work.write(outside / "copy/a", "9\n");
  const std::string told = run_git(outside / "copy", plain_diff({"HEAD"})).text;
  ::unsetenv("SOME_TOKEN");
  // The "+9" makes sure that there is a diff at all, since an empty answer would hold no key
  // either.
  EXPECT_THAT(told,
              testing::AllOf(testing::HasSubstr("+9"), testing::Not(testing::HasSubstr("KEY"))));
}

// Git itself would write no such index.
TEST_F(TrustTest, TakesNoOtherRepositoryForASubmodule) {
  sh("git init -q ../other");
  for (const fs::path& other : {work.path(), outside / "other"}) {
    // Git takes no absolute path into an index, so a name of the same length goes in first: for
    // /tmp/x that is 0tmp_x. Replacing it byte by byte leaves the lengths in the index right.
    sh("to=" + other.native() +
       "; name=0$(echo ${to#/} | tr / _); git update-index --add --cacheinfo 160000,$(git "
       "rev-parse HEAD),$name; LC_ALL=C sed -i s:$name:$to: .git/index");
  }
  EXPECT_EQ(submodules_in(work / ".git").size(), 2u);
  // Both names are read, but parts_of() drops the leading slash and looks below the top, where no
  // such repository is. Joined as they are, they would lead to the other repository itself.
  EXPECT_EQ(parts_of(work.path()).size(), 1u);
}

TEST_F(TrustTest, LeavesItToGitToSayWhatIsWrongWithAnIndex) {
  work.write(".git/index", "damaged");
  // Looking needs no list of submodules, so git's own message gets through, and `log` doesn't read
  // the index. A run as the user has to know the parts first, and throws.
  EXPECT_THAT(run_git(work.path(), {"status"}).errors, testing::HasSubstr("index file"));
  EXPECT_TRUE(run_git(work.path(), {"log"}).status.success());
  EXPECT_ANY_THROW(run_git(work.path(), {"commit", "-a"}, kAsUser));
}

}  // namespace
}  // namespace brask
