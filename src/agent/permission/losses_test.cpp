/*
 * Checks lost_by, may_lose_any and named_briefly on a real git repository that each test gets
 * anew. The fixture writes the files, and its lost() hands over a fixed list of what neither git
 * nor a checkpoint has, so the tests don't depend on how that list is found. Many tests are tables
 * of a shell line and the names expected for it, where an empty text means that nothing is lost.
 * The lines are only judged and not run, so one project serves for a whole table; what must really
 * happen is done before by project.git, project.write or run.
 */
#include "agent/permission/losses.h"

#include <gtest/gtest.h>

#include <fstream>
#include <utility>
#include <vector>

#include "base/git/test_repository.h"
#include "base/process/run.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

struct LossesTest : testing::Test {
  const TestRepository project;
  // Makes the finder throw, as where git refuses to look. The lambda in lost() reads it at each
  // call, so a test may switch it on its way.
  bool is_refused = false;

  LossesTest() {
    // Nothing is committed here. "notes.txt", "src/a.cpp" and "new.txt" still count as kept, since
    // the list in lost() doesn't name them.
    for (const char* file :
         {"notes.txt", "src/a.cpp", "new.txt", ".env", "data/0.csv", "data/1.csv", "data/2.csv",
          "data/3.csv", "data/only.csv", "data/kept.db"}) {
      project.write(file, "1\n");
    }
    project.write(".gitignore",
                  "data/\n.env\nbuild/\nobj/*\n.gradle/\n*.jks\n*.d\nbundle/\nCMakeFiles/\n");
  }

  // The folder is put right behind the project's path, so it needs its own slash, as in "/src".
  // The project is then only a part of the repository.
  Losses lost(const std::string& line, const std::string& folder = "") {
    // Some of these exist only in the tests that write them. That does no harm to the others,
    // because lost_by drops what isn't there.
    const auto left_out = [&](const fs::path& top) {
      if (is_refused) throw Failure("dubious ownership");
      return LeftOut{top / "data",       top / ".env",          top / "build",
                     top / "obj/a",      top / ".gradle",       top / "vendor/a.jks",
                     top / "vendor/a.d", top / "vendor/bundle", top / "out/CMakeFiles",
                     top / "dist"};
    };
    const ExecShellIntent command{line, ""};
    const std::string root = project.path().native() + folder;
    Losses found = lost_by(command, root, left_out);
    // The made-up name goes in only when no file was found. So a line that removes a known file
    // and also runs "make" shows just the file.
    if (found.empty() && may_lose_any(command, root, left_out)) found["anything"];
    return found;
  }
  // Names are told from the project's top, also when the line runs in a folder of it.
  std::string names(const std::string& line, const std::string& folder = "") {
    return named_briefly(lost(line, folder), project.path());
  }
};

std::string repeated(std::string_view text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

using Cases = std::vector<std::pair<std::string, std::string>>;

TEST_F(LossesTest, NamesWhatNobodyElseHas) {
  // An alias of the repository, so that "git wipe" has to be read as the "git clean" behind it.
  project.git({"config", "alias.wipe", "clean -fdX"});
  // A folder is named as a whole only when nothing in it stays: "rm -r data" gives "data", but
  // with "-e '*.db'" the database is left, so the five tables are named one by one. Together with
  // ".env" that makes six, of which three are told and "3 others" counted. A lock in ".git" is
  // worth nothing and isn't named.
  for (const auto& [line, expected] :
       Cases{{"rm -r data", "data"},
             {"rm data/only.csv", "data/only.csv"},
             {"echo KEY=2 > .env", ".env"},
             {"rm new.txt notes.txt src/a.cpp", ""},
             {"rm -r src", ""},
             {"git clean -fdX", ".env, data"},
             {"git clean -fdx -e '*.db'", ".env, data/0.csv, data/1.csv and 3 others"},
             {"git clean -fdxe.env", "data"},
             {"git wipe", ".env, data"},
             {"rm data/only.csv .env", ".env, data/only.csv"},
             {"rm -f data/*.csv new.txt", "data/0.csv, data/1.csv, data/2.csv and 2 others"},
             {"npx --yes rimraf data && npx vite build", "data"},
             {"make > log", ""},
             {"tar czf data/0.csv src", "data/0.csv"},
             {"tar tf data/0.csv", ""},
             {"git clean -fdX data; rm .git/index.lock", "data"},
             // From where the line has gone, also to a folder that it makes itself.
             {"mkdir -p n/m && cd n/m && rm -f ../../data/on*", "data/only.csv"},
             {"mkdir n; cd n; cd ..; rm data/only.csv", "data/only.csv"},
             {"mkdir n && cd n && git rm -f ../data/only.csv", "data/only.csv"},
             {"cd src; cd -; rm data/only.csv", "data/only.csv"},
             {"pushd src; popd; rm data/only.csv", "data/only.csv"},
             {"D=src; cd $D; rm ../data/only.csv", "data/only.csv"},
             {"rm -rf .git", ".git"}}) {
    EXPECT_EQ(names(line), expected) << line;
  }
  // Whole repositories and working trees, with what their own git ignores.
  project.git({"init", "-q", "data/inner"});
  // A working tree needs a commit to start from, and the fixture has made none.
  project.git({"commit", "-q", "--allow-empty", "-m", "x"});
  project.git({"worktree", "add", "-q", "build/tree"});
  // With one "-f" git leaves a repository within the folder alone; it takes a second one to remove
  // it.
  EXPECT_EQ(names("git clean -fdx data/inner"), "");
  EXPECT_EQ(names("git clean -ffdx data/inner"), "data/inner");
  // Without "--force" git itself refuses to remove a tree that has changed or untracked files.
  EXPECT_EQ(names("git worktree remove build/tree"), "");
  EXPECT_EQ(names("git worktree remove --force build/tree"), "build/tree");
  // A part has no checkpoints.
  EXPECT_EQ(names("rm a.cpp", "/src"), "src/a.cpp");
  // Nobody knows which files "make" changes. At the top that is no matter, as "make > log" shows
  // above, because a checkpoint has the rest.
  EXPECT_EQ(names("make", "/src"), "anything");
}

// Then it may be any file that nobody has.
TEST_F(LossesTest, KnowsWhenOnlyTheShellKnows) {
  for (const auto& [line, expected] :
       Cases{{"set -- data/*.db; rm \"$@\"", ".env, data"},
             {"while read f; do rm $f; done <<< \"$NAME\"", ".env, data"},
             {"xargs rm <<< \"$NAME\"", ".env, data"},
             {"xargs rm <<< .env", ".env"},
             {"rm notes.txt \"$NAME.csv\"", ".env, data"},
             {"find . -name '*.db' | while read f; do rm $f; done", "data/kept.db"},
             {"F=$(mktemp); ls > $F; rm -f $F", ""},
             {"for f in src/*.cpp; do rm \"${f%.cpp}.o\"; done", ""},
             {"mv new.txt \"$NAME\"", ".env, data"}}) {
    const Losses found = lost(line);
    EXPECT_EQ(named_briefly(found, project.path()), expected) << line;
    // Removing a file, or moving another onto it, takes only its name. The content stays as it was
    // under any second name.
    for (const auto& [file, loss] : found) EXPECT_FALSE(loss.is_written) << line;
  }
}

TEST_F(LossesTest, JudgesByWhereLinksLead) {
  const TemporaryDirectory home;
  const fs::path note = home / "note";
  std::ofstream(note) << "mine";
  fs::create_directory_symlink(home.path(), project / "home");
  fs::create_symlink(note, project / "note");
  fs::create_directory_symlink("data", project / "linked");
  fs::create_directory_symlink("src", project / "code");
  // What counts is where the folder of a file leads, so "home/note" is named by its real path
  // outside. Removing a link loses only the link, which is kept, but writing to it changes its
  // target. "linked" leads to "data", where nothing is kept, and "code" to "src", where all is.
  for (const auto& [line, expected] : Cases{{"rm home/note", note},
                                            {"sed -i s/a/b/ home/note", note},
                                            {"echo > note", note},
                                            {"rm note home", ""},
                                            {"rm linked/only.csv code/a.cpp", "data/only.csv"}}) {
    EXPECT_EQ(names(line), expected) << line;
  }
  const fs::path elsewhere = home / "project";  // the project itself may be opened by a link
  fs::create_directory_symlink(project.path(), elsewhere);
  const auto left_out = [](const fs::path& top) { return LeftOut{top / ".env"}; };
  // The file is told by the path through which the project was opened, not by the one that the
  // link leads to.
  EXPECT_EQ(lost_by({"rm .env new.txt", ""}, elsewhere, left_out).begin()->first,
            elsewhere / ".env");
}

// Git can't tell in the project what nobody has committed in there.
TEST_F(LossesTest, LooksIntoSubmodules) {
  const TestRepository other;
  other.write("a", "1\n");
  other.write("b", "1\n");
  other.write(".gitignore", "*.csv\n");
  other.commit();
  // "dist" is in the fixture's list, so nothing in the submodule counts as kept by the project.
  project.add_submodule(other, "dist");
  project.commit();
  // One file of each kind: "a" is committed there and changed since, "new" is untracked, and
  // "only.csv" is ignored by the submodule's own rules. "b" stays as committed and must not be
  // named.
  project.write("dist/a", "his line\n");
  project.write("dist/new", "his file\n");
  project.write("dist/only.csv", "his table\n");
  const std::string a = "dist/a", both = "dist/a, dist/new";
  // Without "--force", "update" and "deinit" lose nothing. With it, "update" resets only the
  // changed file, while "deinit" empties the folder and takes the untracked and the ignored one
  // too.
  for (const auto& [line, expected] :
       Cases{{"git submodule update", ""},
             {"git submodule update --force", a},
             {"git submodule --quiet update -f dist", a},
             {"git submodule foreach git checkout .", both},
             {"git submodule foreach --recursive 'git checkout .'", both},
             {"git submodule deinit -f --all", both + ", dist/only.csv"},
             {"git submodule deinit --all", ""},
             {"git reset --hard --recurse-submodules", a},
             {"git submodule status", ""}}) {
    const Losses found = lost(line);
    EXPECT_EQ(named_briefly(found, project.path()), expected) << line;
    for (const auto& [file, loss] : found) EXPECT_FALSE(loss.is_passing) << line;
  }
  // Which may also clean the project, for all that anybody reads.
  EXPECT_TRUE(lost("git submodule foreach git clean -fdx").contains(project / "dist/only.csv"));
}

// Nobody would ever come to the end of these.
TEST_F(LossesTest, TakesNoLinkInACircleForMoreSubmodules) {
  const std::string commit = project.commit();
  for (const char* link : {"one", "two"}) {
    fs::create_directory_symlink(".", project / link);
    // 160000 is the mode by which git's index marks a submodule. Both entries are links to the
    // project itself, so a walk that followed them could go on by "one/two/one" without end.
    project.git({"update-index", "--add", "--cacheinfo", "160000," + commit + "," + link});
  }
  EXPECT_TRUE(lost("git submodule foreach git checkout .").empty());
}

// Nothing has the commits any more when these go, nor the files that were committed.
TEST_F(LossesTest, KnowsWhatGitItselfHas) {
  project.git({"add", "notes.txt"});
  project.git({"commit", "-qm", "Notes"});
  // Both lines reach into ".git". Once lost_by sees that, it goes through the changes a second
  // time with nothing kept by git, and so "notes.txt" counts as lost though it is committed.
  for (const char* line : {"find . -type f ! -name '*.csv' -delete", "find . -type f | xargs rm"}) {
    const Losses found = lost(line);
    EXPECT_TRUE(found.contains(project / ".git/HEAD")) << line;
    EXPECT_TRUE(found.contains(project / "notes.txt")) << line;
  }
  // This pattern finds nothing in ".git", so the repository still keeps the rest.
  EXPECT_EQ(names("find . -name '1.csv' -delete"), "data/1.csv");
}

// Git writes over what it ignores when a commit brings a file of that name.
TEST_F(LossesTest, KnowsWhatCommitsBring) {
  project.git({"add", ".gitignore"});
  project.git({"commit", "-qm", "One"});
  project.git({"checkout", "-qb", "theirs"});
  // "-f" is needed for the two files that .gitignore names.
  project.git({"add", "-f", ".env", "data/0.csv", "new.txt"});
  project.git({"commit", "-qm", "Two"});
  project.git({"checkout", "-q", "-"});
  // Going back has removed all three files, as only the other branch has them. Two are written
  // again with other content; "new.txt" isn't, so there is nothing of it to lose.
  for (const char* file : {".env", "data/0.csv"}) project.write(file, "mine\n");
  for (const char* line :
       {"git checkout theirs", "git switch -", "git merge theirs", "git rebase theirs",
        "git reset --hard theirs", "git checkout -q theirs && git checkout -q -"}) {
    EXPECT_EQ(names(line), ".env, data/0.csv") << line;
  }
  // None of these brings a file from another commit: the new branch starts where HEAD is.
  for (const char* line : {"git checkout -b other", "git merge --abort", "git checkout HEAD"}) {
    EXPECT_EQ(names(line), "") << line;
  }
  EXPECT_EQ(names("git pull"), ".env");
}

TEST_F(LossesTest, NamesLastWhatProgramsMakeAgain) {
  // Nine files, but they count as one, since all of "build" goes.
  for (int i = 0; i < 9; ++i) project.write("build/" + std::to_string(i), "1");
  for (const char* file : {".gradle/a", "vendor/a.jks"}) project.write(file, "1");
  EXPECT_EQ(names("git clean -fdX"), ".env, data, vendor/a.jks and 2 others");
  // What can be made again comes behind what can't, and among that the hidden names come last.
  // ".env" is hidden too, but nothing makes it again, so it stays in front.
  EXPECT_EQ(names("git clean -fdx -e data"), ".env, vendor/a.jks, build, .gradle");
  project.write("obj/a", "1");
  EXPECT_EQ(names("rm obj/* vendor/*"), "vendor/a.jks, obj/a");

  // Only the key is worth a copy, and a decision of the user's.
  for (const char* file :
       {"vendor/a.d", "vendor/bundle/b", "out/CMakeCache.txt", "out/CMakeFiles/c"})
    project.write(file, "1");
  const Losses lost_then = lost("rm -rf vendor out");
  // These are the two files in "vendor" and the folders "vendor/bundle" and "out/CMakeFiles".
  // "out/CMakeCache.txt" isn't in the fixture's list and so counts as kept.
  EXPECT_EQ(lost_then.size(), 4u);
  for (const auto& [file, loss] : lost_then)
    EXPECT_EQ(loss.is_passing, file != project / "vendor/a.jks") << file;
}

// Programs of which nobody knows what they do may write each file that they are given.
TEST_F(LossesTest, KnowsFilesThatOthersWriteInPlace) {
  // The second file is what SQLite keeps beside a database; whoever writes to the first is
  // expected to lose both.
  for (const char* file : {"data/my.db", "data/my.db-wal"}) project.write(file, "rows");
  // Really run, so that "in/data" has a twin for each file of "data", and lines that copy it back
  // write over the whole folder.
  run({.program = "sh",
       .arguments = {"-c", "mkdir in; cp -r data in; tar cf in/a.tar .env new.txt"},
       .directory = project.path()});
  // Each of its commands names 10,000 files. On any machine that is more than anybody looks at.
  const std::string endless =
      "for n in 0 1 2 3 4 5 6 7 8 9; do " + repeated("mogrify x$n$n$n$n; ", 10'000) + "done; ";
  // Unpacking "in/a.tar" is expected to touch "data" as well, though the archive holds only ".env"
  // and "new.txt": its content isn't read. With "-C data" the answer narrows to that folder. A
  // file that goes into a folder leaves the rest there alone, so "cp new.txt data" loses nothing.
  for (const auto& [line, expected] :
       Cases{{"mogrify -resize 50% data/[01].csv", "data/0.csv, data/1.csv"},
             {"sqlite3 data/only.csv 'delete from a'", "data/only.csv"},
             {"sqlite3 data/my.db 'delete from a'", "data/my.db, data/my.db-wal"},
             {"python3 src/a.cpp --out=data/0.csv", "data/0.csv"},
             {"for f in data/[01]*; do optipng \"$f\"; done", "data/0.csv, data/1.csv"},
             {"find data -name 'o*' -exec mogrify {} +", "data/only.csv"},
             {"find data -name '[01].csv' -exec cp new.txt {} \\;", "data/0.csv, data/1.csv"},
             {"ls .env data/only.csv | xargs -I% cp new.txt %", ".env, data/only.csv"},
             {"find data -name '*.csv' -exec cp -t src {} +", ""},
             {"tar xf in/a.tar", ".env, data"},
             {"tar x < in/a.tar", ".env, data"},
             {"patch -p1 < new.txt", ""},
             {endless + "rm notes.txt", ".env, data"},
             {"set -- .env; echo x > \"$1\"", ".env, data"},
             {"while read f; do cp new.txt \"$f\"; done < list", ".env, data"},
             {"for f in \"$@\"; do sed -i s/a/b/ \"data/$f\"; done", "data"},
             {"make > /nowhere/log.$$", ""},
             {"git checkout \"$BRANCH\"", ""},
             {"cp -r in/data .", "data"},
             {"rsync -a in/data/ data/", "data"},
             {"for f in in/data/[01]*; do mv -f \"$f\" data/; done", "data/0.csv, data/1.csv"},
             {"ls data | xargs -I% cp in/data/% data/%", "data"},
             {"tar c -C in/data . | tar x -C data", "data"},
             {"gzip .env", ".env"},
             {"cat data/0.csv | wc -l", ""},
             {"tar cf b.tar data/0.csv", ""},
             {"mkdir old && mv .env old && mogrify old/.env", ".env"},
             {"cp new.txt data; mv new.txt data", ""},
             {"npm test && pytest src", ""}}) {
    const Losses found = lost(line);
    EXPECT_EQ(named_briefly(found, project.path()), expected) << line;
    // Here the content changes in its place, so a second name for the file would not save it.
    for (const auto& [file, loss] : found) EXPECT_TRUE(loss.is_written) << line;
  }
  // Else one more name for the file keeps what it holds.
  for (const auto& [line, is_written] :
       std::vector<std::pair<std::string, bool>>{{"rm .env", false},
                                                 {"rm .env && mv new.txt old", false},
                                                 {"mv .env data/0.csv", false},
                                                 {"mv .env a && mogrify a", true},
                                                 {"truncate -s 0 .env", true}}) {
    EXPECT_EQ(lost(line).begin()->second.is_written, is_written) << line;
  }
}

// Where a program's own words name files, nobody knows whether it comes to that.
TEST_F(LossesTest, ReadsWhatStandsInQuotes) {
  // A file named in the program's text counts, but only as unsure. The bare name of a folder, as
  // in "print('data')", is expected to count for nothing.
  for (const auto& [line, expected] :
       Cases{{"python3 - <<'X'\nopen('.env', 'w').write('x')\nX", ".env"},
             {"python3 -c \"print('data')\"", ""}}) {
    const Losses found = lost(line);
    EXPECT_EQ(named_briefly(found, project.path()), expected) << line;
    for (const auto& [file, loss] : found) EXPECT_TRUE(loss.is_unsure) << line;
  }
}

// Without git nothing is kept, and neither is it where git refuses to look.
TEST_F(LossesTest, KnowsWhereNothingIsKept) {
  // The order matters, because the second round removes ".git" for good. In the first the finder
  // throws; in the second there is no repository, so it isn't even asked.
  for (const bool has_git : {true, false}) {
    is_refused = has_git;
    if (!has_git) fs::remove_all(project / ".git");
    // Now "notes.txt" is lost too, which the other tests take for kept. Lines that only read, or
    // write to a name that isn't there yet, such as "sorted", still lose nothing.
    for (const auto& [line, expected] : Cases{{"python3 fix.py", "anything"},
                                              {"mogrify -resize 50% *.jpg", "anything"},
                                              {"cd src && make", "anything"},
                                              {"sed -i s/a/b/ notes.txt", "notes.txt"},
                                              {"rm notes.txt; make", "notes.txt"},
                                              {"for f in *; do wc -l $f; done", ""},
                                              {"mkdir new && mv gone new", ""},
                                              {"cat notes.txt | sort > sorted", ""}}) {
      EXPECT_EQ(names(line), expected) << line;
    }
  }
}

}  // namespace
}  // namespace brask
