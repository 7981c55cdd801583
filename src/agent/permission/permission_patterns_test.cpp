/*
 * Checks what grants and rules mean for paths, commands and addresses, mostly by tables whose rows
 * pair a pattern or a list of rules with an intent and the answer expected. Grants are tried with
 * allows(), which has to refuse in doubt, and prohibitions with concerns() and effect_of(), which
 * reach wider. Answers about paths depend on RealPaths, which remembers where links lead; so the
 * tests work on real directories, links and git working trees, and make a new RealPaths where an
 * answer must not rest on earlier look-ups. A port that counts its calls shows how often the
 * workspace was asked.
 */
#include "agent/permission/permission_patterns.h"

#include <gtest/gtest.h>

#include <fstream>
#include <tuple>

#include "agent/workspace/local_workspace.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

// The order of the members matters: `root` is made from `directory`, and `paths` from `root`. All
// three are ready before the constructor's body creates `src` and the link.
struct PermissionPatternsTest : testing::Test {
  const TemporaryDirectory directory;
  const std::filesystem::path root = directory / "ws";
  RealPaths paths{std::make_shared<LocalWorkspacePort>(root)};

  PermissionPatternsTest() {
    std::filesystem::create_directories(root / "src");
    // The target is read from where the link lies, in ws/src: one step up is ws, two are the
    // temporary directory. So src/out/escaped is a file beside the workspace, and src/out/ws/x
    // comes back into it.
    std::filesystem::create_directory_symlink("../..", root / "src/out");
  }
};

// Has a home directory of its own, and counts how often it's asked where links lead.
struct OtherMachine final : LocalWorkspacePort {
  std::string home;
  // Counts calls and not paths: several that are looked up together are one. Tests set it back to
  // 0 before the part they measure.
  int asked = 0;

  OtherMachine(const std::filesystem::path& root, std::string home)
      : LocalWorkspacePort(root), home(std::move(home)) {}
  WorkingDirectory root() const override { return {root_path().native(), true}; }
  // Puts `home` in place of a leading "~" and leaves the links to the base class. With /t/home as
  // `home`, "~/.ssh/id" is looked up as /t/home/.ssh/id, so the result doesn't depend on the
  // account that runs the test.
  std::vector<std::string> real_paths(const std::vector<std::string>& paths) override {
    ++asked;
    std::vector<std::string> whole = paths;
    for (std::string& path : whole) {
      if (path.starts_with('~')) path.replace(0, 1, home);
    }
    return LocalWorkspacePort::real_paths(whole);
  }
};

TEST_F(PermissionPatternsTest, AllowNoMoreThanTheySay) {
  struct Case {
    std::string pattern;
    // The kind counts as well as the text: "*" allows reading /etc/passwd, but not writing it.
    PermissionIntent intent;
    bool allowed;
  };
  const auto write = [](std::string path) { return WritePathIntent{std::move(path)}; };
  const auto run = [](std::string command) { return ExecShellIntent{std::move(command), ""}; };
  // Most rows with false are ways round a grant. `src/out/escaped` begins with src as it's
  // written, but the link takes it out of the workspace, so the spelling alone can't decide. `npm
  // run build | npm x` fits `npm *` because both commands do, while `npm x > y` fails by its
  // redirection, though the command fits. In /x/%2E%2e/y the escapes stand for "..", which makes
  // the address /y, no longer below /x/.
  for (const auto& [pattern, intent, allowed] : std::vector<Case>{
           {"src/", write("src/new/a.cpp"), true},
           {"src", write((root / "./src/a").string()), true},
           {".", write("a"), true},
           {"src/*.h", write("src/b/a.h"), true},
           {"src/", write("src/../../escaped"), false},
           {"src/", write("src/out/escaped"), false},
           {"src", write("lib/src"), false},
           {"src", write("src2/a"), false},
           {"*.md", write("../a.md"), false},
           {".", write(".git/config"), false},
           {".", write("src/.GIT/hooks/x"), false},
           {".git", write(".git/config"), true},
           {"*", write("src/a"), true},
           {"*", write("/etc/passwd"), false},
           {"*", write("src/out/escaped"), false},
           {"", write(".git/hooks/pre-commit"), false},
           {"/**", write("/etc/passwd"), true},
           {"*", ReadPathIntent{"/etc/passwd"}, true},

           {"npm test", run(" npm test "), true},
           {"npm test", run("echo npm test; id > pwn"), false},
           {"npm test", run("npm test && id"), false},
           {"npm *", run("npm run build | npm x"), true},
           {"npm *", run("npm x; id"), false},
           {"npm *", run("npm x | sh"), false},
           {"npm *", run("npm $(id)"), false},
           {"npm *", run("npm x > y"), false},
           {"https://a.com/*", NetworkIntent{"https://a.com/x"}, true},
           {"https://a.com/*", NetworkIntent{"https://b.com/?https://a.com/x"}, false},
           {"https://a.com/x/*", NetworkIntent{"https://a.com/x/../y"}, false},
           {"https://a.com/x/*", NetworkIntent{"https://a.com/x/%2E%2e/y"}, false},
           {"a.com", NetworkIntent{"https://a.com/x?y"}, true},
           {"localhost", NetworkIntent{"http://localhost:3000/"}, true},
           {"a.com", NetworkIntent{"https://b.a.com/"}, false},
           {"*.a.com", NetworkIntent{"https://evil.com/?.a.com"}, false},
           {"https://a.com", NetworkIntent{"http://a.com/"}, false},
       }) {
    EXPECT_EQ(allows(pattern, intent, paths), allowed) << pattern << " | " << resource_of(intent);
  }
}

TEST_F(PermissionPatternsTest, RulesForbidWhatTheyName) {
  using enum PermissionEffect;
  // The order is part of the test, since the last rule that fits counts. The first one is the
  // ground on which the others stand: what none of them means is asked about. For a write to
  // src/.env, `src` allows and the later `*.env` denies, so it's denied. Moving `*.env` above
  // `src` would turn that answer round.
  const std::vector<PermissionRule> rules = {{"*", "*", ask},
                                             {"write_path", "src", allow},
                                             {"*", "*.env", deny},
                                             {"*", "deploy/key", deny},
                                             {"bash", "rm", deny},
                                             {"execcommand", "git push *", deny},
                                             {"ExecCommand", "ls *", allow},
                                             {"WebFetch", "https://evil.example/*", deny},
                                             {"network", "paste.example", deny},
                                             {"WebFetch", "https://b.example/a%20b/*", deny},
                                             {"ReadFiles", "notes", deny},
                                             {"ReadFiles", "notes/open", allow},
                                             {"Write", "fixed", deny},
                                             {"Write", "fixed/not", allow},
                                             {"Delete", "kept", deny}};
  struct Case {
    std::string tool;
    std::vector<PermissionIntent> intents;
    // The one answer for the whole call: src/a alone is allowed, but together with b, which is
    // asked about, the call is asked about.
    PermissionEffect effect;
  };
  const auto run = [](std::string command) {
    return std::vector<PermissionIntent>{ExecShellIntent{std::move(command), ""}};
  };
  // For `Read` of notes/open the exception lifts the ban on notes, but it allows only `ReadFiles`,
  // so the `ask` of the first rule is left. Addresses are compared in one plain form: in
  // /x%3F/%2e./%61 b/c the second part is "..", which takes away x%3F, and %61 is "a", so it
  // becomes /a%20b/c and falls under the rule. Port 443 is the usual one for https and drops out,
  // while 8443 makes it another address; a rule that is just a host holds for other ports too.
  for (const auto& [tool, intents, effect] : std::vector<Case>{
           {"Write", {WritePathIntent{"src/a"}}, allow},
           {"Write", {WritePathIntent{"src/../a"}}, ask},
           {"Write", {WritePathIntent{"src/a"}, WritePathIntent{"b"}}, ask},
           {"Write", {WritePathIntent{"src/a"}, WritePathIntent{"src/.env"}}, deny},
           {"Read", {ReadPathIntent{"config/.env"}}, deny},
           {"Read", {ReadPathIntent{"deploy//key"}}, deny},
           {"read_files", {ReadPathIntent{"notes/a"}}, deny},  // by its other name
           {"Read", {ReadPathIntent{"notes/a"}}, deny},        // which reads just the same
           {"Read", {ReadPathIntent{(root / "").string() + "/deploy/key"}}, deny},
           {"Edit", {WritePathIntent{"fixed"}}, deny},
           {"Delete", {DeletePathIntent{"fixed"}}, deny},
           // An exception is one for all, and allows no more than it says.
           {"Read", {ReadPathIntent{"notes/open"}}, ask},
           {"Edit", {WritePathIntent{"fixed/not"}}, ask},
           {"Delete", {DeletePathIntent{"fixed/not"}}, ask},
           {"SavePlan", {WritePathIntent{"fixed"}}, ask},
           {"Edit", {WritePathIntent{"kept"}}, ask},  // which leaves it there
           {"ExecCommand", run("ls -la"), allow},
           {"ExecCommand", run("ls; /bin/rm -r x"), deny},
           {"ExecCommand", run("X=1 sudo rm x"), deny},
           {"ExecCommand", run("bash -c 'git push'"), deny},
           {"ExecCommand", run("make --eval='all: ; git push' all"), deny},
           {"ExecCommand", run("ls && g\"it\" \\\n pu\\sh x"), deny},
           {"ExecCommand", run("npm format"), ask},
           {"WebFetch", {NetworkIntent{"https://me@EVIL.example.:443"}}, deny},
           {"WebFetch", {NetworkIntent{"https://evil.example:8443/"}}, ask},
           {"WebFetch", {NetworkIntent{"https://b.example/x%3F/%2e./%61 b/c"}}, deny},
           {"WebFetch", {NetworkIntent{"https://paste.example/page"}}, deny},
           {"WebFetch", {NetworkIntent{"http://www.PASTE.example.:8080"}}, deny},
           {"WebFetch", {NetworkIntent{"https://other.example/paste.example"}}, ask},
           {"WebFetch", {NetworkIntent{"https://notpaste.example/"}}, ask},
       }) {
    // Reads the first intent for its message, so a row needs at least one.
    EXPECT_EQ(effect_of(rules, tool, intents, paths), effect) << tool << resource_of(intents[0]);
  }
  // Above, a ban on `Write` for "fixed" held for `Edit` too. One for "**" names no place, so it
  // stays with its own tool, and with no other rule there's no answer at all.
  EXPECT_EQ(effect_of({{"Write", "**", deny}}, "Edit", {WritePathIntent{"src/a"}}, paths),
            std::nullopt);
}

// Who forbids a command with some options means it in whatever order they come.
TEST_F(PermissionPatternsTest, AForbiddenOptionIsOneAnywhere) {
  // Letters of short options count wherever they stand: `rm -r -v a -f` has both r and f and so is
  // `rm -rf`, while `rm -r a` lacks the f. The place still matters in three ways: after "--"
  // nothing is an option, `-c` behind `git switch` belongs to the subcommand and not to git, and a
  // quoted message that begins with "--amend" is just a word. A star at the end of a long option
  // takes in longer ones, so `--force*` means --force-with-lease and plain `-f` doesn't.
  for (const auto& [pattern, line, is_meant] :
       std::vector<std::tuple<std::string, std::string, bool>>{
           {"rm -rf *", "rm -fr a", true},
           {"rm -rf *", "ls; /bin/rm -r -v a -f", true},
           {"rm -rf", "find . -name a | xargs rm -fr", true},
           {"rm -rf *", "rm --recursive a --force", true},
           {"rm -rf *", "rm -Rf a", true},
           {"git push -f", "git push origin main -f", true},
           {"git push --force *", "git push -f", true},
           {"rm -rf*", "rm a -fr", true},
           {"rm -rf *", "rm build -rf", true},
           {"rm -rf*", "eval rm -rf a", true},
           {"git push --force*", "git -C . push origin main --force-with-lease=main", true},
           {"git push --force*", "git push origin -f", true},
           {"git reset --hard *", "git reset HEAD~1 --hard", true},
           {"git push --force*", "git push origin main --follow-tags", false},
           {"git checkout --*", "git checkout main -q", false},
           {"rm -rf*", "rm -vrfd a", true},
           {"git clean -fd*", "git clean -ffdx", true},
           {"git checkout -- *", "git checkout HEAD -- a", true},
           {"python3 -c*", "python3 -Bc a", true},
           {"bash -c *", "bash -o pipefail -ec 'make a'", true},
           {"* -rf *", "rm -fr a", true},
           {"docker rm -f *", "docker rm --force a", true},
           {"git -c*", "git --no-pager -c a.b=c log", true},
           // Another program's, a subcommand's, or none.
           {"python3 -c*", "python3 a.py -c b", false},
           {"docker run -v*", "docker run a b -v", false},
           {"sudo -u*", "sudo sort -u a", false},
           {"git -c*", "git switch -c a", false},
           {"kubectl apply --force*", "kubectl apply -f a", false},
           {"git push --force*", "git push origin -- -f", false},
           {"git commit --amend*", "git commit -m '--amend is gone'", false},
           {"* --force*", "rm -f a", false},
           {"--force*", "git push --force", false},
           {"git push -f", "git push --force-with-lease", false},
           {"rm -rf *", "rm -r a", false},
           {"ls -R*", "ls -ltr", false},
           {"docker compose -f*", "docker compose logs -f a", false},
           {"rm -rf *", "rm -f a-r", false},
           {"rm -rf *", "echo -fr rm a", false},
           {"rm -rf build", "rm -fr dist", false},
           {"find * -exec *", "find . -ctime 1 -regex x", false}}) {
    EXPECT_EQ(concerns(pattern, ExecShellIntent{line, ""}, paths), is_meant) << pattern << line;
  }
  // Only git knows which of them take a word, so the user is asked.
  EXPECT_TRUE(may_be_forbidden({{"ExecCommand", "git -c *", PermissionEffect::deny}}, "ExecCommand",
                               {"git -C . -c a.b=c log"}));
}

// Each command of a line is judged by itself.
TEST_F(PermissionPatternsTest, AListOfAllowedCommandsLetsThemRunTogether) {
  using enum PermissionEffect;
  // Everything is denied first, so a line passes only where later rules allow it. `git push` has
  // to come after `git *` to take it back out. `id | wc` allows that one pipe as a whole, though
  // neither `id` nor `wc` is allowed by itself.
  const PermissionRuleLists lists = {{{"ExecCommand", "*", deny},
                                      {"ExecCommand", "git *", allow},
                                      {"ExecCommand", "make*", allow},
                                      {"ExecCommand", "cd *", allow},
                                      {"ExecCommand", "tail *", allow},
                                      {"ExecCommand", "git push", deny},
                                      {"ExecCommand", "id | wc", allow}}};
  // The second text is the command to blame: blank when the line is allowed, "?" when it's denied
  // but no command can be named. In `make && id -u` that's `id -u`. A lone `id` gives "?", since
  // naming it would tell nothing new, and `make > ../x` does too, as `make` is allowed and the
  // redirection is no command.
  for (const auto& [line, refused] : std::vector<std::pair<std::string, std::string>>{
           {"make && git status", ""},
           {"cd src && make -j8 2>&1 | tail -3", ""},
           {"git commit -m 'a; rm b | c'", ""},
           {"git add -A && git commit -m 'a; rm b && c'", ""},
           {"id | wc", ""},
           {"cd src; make || git status\ngit diff | tail -3", ""},

           {"make && id -u", "id -u"},
           {"make | sh", "sh"},
           {"make && git -C . push", "git -C . push"},
           {"make && git commit -m \"$(id)\"", "?"},
           {"make > ../x", "?"},
           {"make; id", "id"},
           {"make\nid", "id"},
           {"make; if make; then id; fi", "?"},
           {"git() { id; }; git status", "?"},
           {"id", "?"}}) {
    const ExecShellIntent intent{line, ""};
    EXPECT_EQ(effect_of(lists[0], "ExecCommand", {intent}, paths), refused.empty() ? allow : deny)
        << line;
    // An allowed line has no command to blame, so there's nothing more to compare.
    if (refused.empty()) continue;
    EXPECT_EQ(command_with(PermissionEffect::deny, lists, "ExecCommand", intent, false, paths),
              refused == "?" ? "" : "`" + refused + "`")
        << line;
  }
}

// A file from a Mac has another name than the one that a keyboard writes.
TEST_F(PermissionPatternsTest, MeanNamesThatLookAlike) {
  // The first has one character for the letter, the second an "a" and a combining mark after it.
  // They look the same but differ in their bytes, so a plain comparison would let a file slip past
  // its rule.
  const std::string typed = "Vertr\u00E4ge", from_mac = "Vertra\u0308ge";
  // The directory is made under one of the two names, and still both have to be found by both.
  std::filesystem::create_directory(root / from_mac);
  std::ofstream(root / from_mac / "a") << "1";
  for (const std::string& pattern : {typed, from_mac, typed + "/*"}) {
    for (const std::string& name : {typed, from_mac}) {
      EXPECT_TRUE(concerns(pattern, ReadPathIntent{name + "/a"}, paths)) << pattern << name;
      EXPECT_TRUE(allows(pattern, WritePathIntent{name + "/a"}, paths)) << pattern << name;
    }
    // Alike means the same letter in another encoding, not a letter without its mark.
    EXPECT_FALSE(concerns(pattern, ReadPathIntent{"Vertrage/a"}, paths));
  }
  EXPECT_TRUE(concerns("cat " + typed, ExecShellIntent{"cat " + from_mac, ""}, paths));
  // What isn't UTF-8 has the name that the user is told.
  EXPECT_TRUE(concerns("\uFFFD\uFFFD.txt", ReadPathIntent{"\xB1\xA8.txt"}, paths));
}

TEST_F(PermissionPatternsTest, TellWhenALinkLeadsOutOfTheWorkspace) {
  // The link leads from src/out to the directory above the workspace, so x lies beside ws.
  EXPECT_EQ(place_outside(WritePathIntent{"src/out/x"}, paths), (directory / "x").native());
  // None of these is a surprise to the user: src/x stays inside, src/out/ws/x leaves by the link
  // and comes back, and the last two are outside already as they're written.
  for (const char* plain : {"src/x", "src/out/ws/x", "/etc/x", "../x"}) {
    EXPECT_EQ(place_outside(WritePathIntent{plain}, paths), std::nullopt) << plain;
  }
}

TEST_F(PermissionPatternsTest, NoLinkLeadsRoundARule) {
  using enum PermissionEffect;
  std::filesystem::create_directories(directory / "home/keys");
  std::filesystem::create_directory_symlink("keys", directory / "home/.ssh");
  // Read from the workspace, this leads to home/.ssh, which is itself a link to home/keys. So
  // docs/id takes two links to reach home/keys/id.
  std::filesystem::create_directory_symlink("../home/.ssh", root / "docs");
  std::ofstream(directory / "home/keys/id") << "secret";
  std::filesystem::create_symlink("id", directory / "home/keys/alias");
  const auto other = std::make_shared<OtherMachine>(root, directory / "home");
  // The rule goes through a link too: it names ~/.ssh, but the files are in home/keys. Comparing
  // real places of files with the pattern as it's written would miss them.
  const std::vector<PermissionRule> rules = {{"*", "*", allow}, {"Read", "~/.ssh/**", deny}};
  const std::string whole = directory / "home/.ssh/id";
  for (const std::string& file :
       {std::string("docs/id"), std::string("src/../docs/id"), std::string("src/out/home/keys/id"),
        std::string("~/.ssh/id"), whole}) {
    // A new one for each name, because it would remember what the name before had it look up. The
    // count is set back after it's made, so that it holds just what effect_of() asks.
    RealPaths there(other);
    other->asked = 0;
    EXPECT_EQ(effect_of(rules, "Read", {ReadPathIntent{file}, ReadPathIntent{"a"}}, there), deny)
        << file;
    // Another machine may be slow to answer, so both files and what the rules need have to go in
    // one question.
    EXPECT_EQ(other->asked, 1);
  }
  RealPaths there(other);
  // The same file name in another directory stays allowed: it's the place that is forbidden.
  EXPECT_EQ(effect_of(rules, "Read", {ReadPathIntent{"src/id"}}, there), allow);
  EXPECT_FALSE(allows("src", WritePathIntent{"src/out/x"}, there));
  other->asked = 0;
  for (const char* granted : {"docs", "~/notes", "src/*"}) {
    // The std::string makes this compare the text; two plain literals would be compared by their
    // addresses.
    EXPECT_EQ(allows(granted, WritePathIntent{"src/new"}, there), granted == std::string("src/*"));
  }
  // Three grants were tried for one file, and where src/new leads was asked just once.
  EXPECT_EQ(other->asked, 1);

  // The search begins at a link, written with "./" and a slash at the end, while its files come as
  // docs/id. The ban on ~/.ssh has to be recognised in those names.
  const auto kept = files_kept_by(rules, "Read", RealPaths(other, "./docs/"), false);
  other->asked = 0;
  EXPECT_TRUE(kept("docs/id"));
  EXPECT_TRUE(kept("docs/more/id"));
  EXPECT_EQ(other->asked, 2);
  // `alias` is a link to `id` beside it, so a rule that names the link keeps the file it leads to.
  EXPECT_TRUE(files_kept_by({{"Read", "docs/alias", deny}}, "Read", RealPaths(other, "docs"),
                            false)("docs/id"));
}

// Workers and others have a working tree of their own.
TEST_F(PermissionPatternsTest, WhatIsForbiddenInAProjectIsSoInItsCopies) {
  using enum PermissionEffect;
  const TestRepository project;
  for (const char* file : {"keep/secret", "other"}) project.write(file, "x");
  // A new working tree gets its files from a commit, so without this the copy would have no
  // keep/secret.
  project.commit();
  project.git({"worktree", "add", "-q", "trees/copy"});
  const std::filesystem::path copy = project / "trees/copy", secret = project / "keep/secret";
  std::filesystem::create_symlink(secret, copy / "link");
  const auto workspace = std::make_shared<LocalWorkspacePort>(copy);
  // The same ban in three forms: the whole path of the project's own file, a directory seen from
  // the root, and a star. The first doesn't name the copy's file at all, and still has to keep it
  // from being read.
  for (const std::string& rule : {secret.string(), std::string("keep"), std::string("*/secret")}) {
    const std::vector<PermissionRule> rules = {{"*", "*", allow}, {"Read", rule, deny}};
    const auto kept = files_kept_by(rules, "Read", RealPaths(workspace), false);
    // The first two are the copy's own file, the next two the project's, since trees/copy is two
    // levels below it, and the link leads to the project's as well.
    for (const std::string& file :
         {std::string("keep/secret"), (copy / "keep/secret").string(),
          std::string("../../keep/secret"), secret.string(), std::string("link")}) {
      RealPaths there(workspace);
      EXPECT_EQ(effect_of(rules, "Read", {ReadPathIntent{file}}, there), deny) << rule << file;
      EXPECT_TRUE(kept(file)) << rule << file;
    }
    RealPaths there(workspace);
    // The other file shows that the ban doesn't spread over the whole copy.
    EXPECT_EQ(effect_of(rules, "Read", {ReadPathIntent{"other"}}, there), allow);
    EXPECT_FALSE(kept("other"));
  }
  // The same for who works in the project itself, or in another copy.
  project.git({"worktree", "add", "-q", "../beside"});
  for (const std::filesystem::path& root : {project.path(), project / "../beside"}) {
    // `root` and `paths` hide those of the fixture here. canonical() takes the ".." out of the
    // path of the second tree.
    RealPaths paths(std::make_shared<LocalWorkspacePort>(std::filesystem::canonical(root)));
    const auto read = [&](const std::filesystem::path& file) {
      return effect_of({{"Read", "keep", deny}}, "Read", {ReadPathIntent{file}}, paths);
    };
    // Both roots are tried with all three trees, so a ban has to hold from project to copy, from
    // copy to project, and between copies.
    for (const auto& place : {copy, project / "../beside", project.path()}) {
      EXPECT_EQ(read(place / "keep/secret"), deny) << root << place;
      EXPECT_EQ(read(place / "other"), std::nullopt) << root << place;
    }
  }
  // Who keeps agents from his own files may have workers change copies of them.
  RealPaths there(workspace);
  const auto write = [&](const std::string& rule, const std::string& file) {
    return effect_of({{"Write", rule, deny}}, "Write", {WritePathIntent{file}}, there);
  };
  // For writing, a whole path means the one file in the project, so the copy's file of that name
  // is free. A path seen from the root, as in the next line, still holds for the project's file
  // when the copy reaches it by "../..".
  EXPECT_EQ(write(project / "other", "other"), std::nullopt);
  EXPECT_EQ(write("other", "../../other"), deny);
}

TEST_F(PermissionPatternsTest, AnAnswerMeansTheDirectoryThatWasShown) {
  // Brackets have a meaning in patterns: unescaped, "a[1]" would stand for a1. So pattern_for()
  // has to escape them, and the third row checks that a1/x isn't allowed by mistake.
  std::filesystem::create_directory(root / "a[1]");
  for (const auto& [file, pattern, other] :
       std::vector<std::array<std::string, 3>>{{"src/a.h", "src", "b.h"},
                                               {"a.h", ".", "../b.h"},
                                               {"a[1]/x", "a\\[1\\]", "a1/x"},
                                               {"/etc/x.conf", "/etc/x.conf", "/etc/y.conf"}}) {
    // What pattern_for() writes is read back by allows() below: it has to fit the file that was
    // shown, and not the other one. Outside the workspace that's just the file itself, so
    // /etc/y.conf isn't allowed along with /etc/x.conf.
    EXPECT_EQ(pattern_for(WritePathIntent{file}, root), pattern);
    EXPECT_TRUE(allows(pattern, WritePathIntent{file}, paths)) << pattern;
    EXPECT_FALSE(allows(pattern, WritePathIntent{other}, paths)) << pattern;
  }
}

}  // namespace
}  // namespace brask
