/*
 * Hands command lines to kept_file_shown() and compares what it finds with what each table
 * expects. The files are real ones, first in a temporary directory and then in a git repository,
 * because the answers depend on links, patterns and history. A row expects a path from the
 * directory, "?" when nobody can tell, or "" when no kept file is shown. The second test builds
 * its history step by step, and its tables count back from HEAD, so another commit in between
 * would change what the rows mean.
 */
#include "agent/permission/shown_files.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

// Links are followed before the name is compared, so "linked/settings" is kept because it leads to
// ".env". The canonical path may be a weak one because git also shows files that are gone from the
// disk.
const KeptFiles kKept{.hold = [](const std::filesystem::path& path) {
  const auto file = std::filesystem::weakly_canonical(path);
  return file.filename() == ".env" || file.extension() == ".key";
}};

// The file from the directory, "?" when nobody can tell.
std::string shown(std::string_view line, const std::filesystem::path& directory) {
  const auto found = kept_file_shown(read_line(line), directory, kKept);
  if (!found) return "";
  // A blank path is an answer of its own and has to be told from no answer first. The rest is
  // worked out from the text alone, so a file found through a link keeps the name of the link.
  return found->empty() ? "?" : found->lexically_relative(directory).lexically_normal();
}

TEST(KeptFiles, AreFoundWhereverTheyAreRead) {
  const TemporaryDirectory files;
  // The name is full of signs that mean something in a pattern. Taken as one, "[1]" would match
  // just "1", so a directory that isn't escaped wouldn't even match itself.
  const std::filesystem::path directory = files / "a[1]{b}*";
  std::filesystem::create_directories(directory / "src");
  std::filesystem::create_directories(directory / "linked");
  std::filesystem::create_directories(directory / "deep/er");
  for (const char* name : {".env", "src/a.key", "src/a.txt", "deep/er/c.key", "Löhne.key"})
    std::ofstream(directory / name);
  // The target counts from the directory of the link, so it is the ".env" at the top. "grep -R"
  // follows such a link.
  std::filesystem::create_symlink("../.env", directory / "linked/settings");
  // Several rows turn on a detail of the shell or the program. "cd gone" fails, so "cat" still
  // reads from the first directory, and a "cd" in parentheses ends with them. Quoted braces reach
  // grep as they are, and it knows no braces, so '{a.key,b}' excludes nothing here. "ls" leaves
  // out hidden files, so "ls | xargs -n 1 cat" comes to "Löhne.key" and not to ".env".
  for (const auto& [line, file] : std::vector<std::pair<std::string, const char*>>{
           {"cat .env", ".env"},
           {"cat .e*", ".env"},
           {"cat **/c*", "deep/er/c.key"},
           {"cat L?hne.*", "Löhne.key"},
           {"cat L??hne.*", "Löhne.key"},
           {"cd src && head -n 5 a.{txt,key}", "src/a.key"},
           {"cd src; cat ../.env", ".env"},
           {"cd gone; cat .env", ".env"},
           {"(cd src); cat .env", ".env"},
           {"make 2>&1 >log || sudo tail -3 .env", ".env"},
           {"x=$(grep . <.env)", ".env"},
           {"bash -c 'cat \".env\"'", ".env"},
           {"if true; then\n  base64 .env\nfi", ".env"},
           {"grep -r x src", "src/a.key"},
           {"grep -rn x --exclude-dir=node_modules .", ".env"},
           {"grep --directories=recurse x src", "src/a.key"},
           {"grep -- -x .env", ".env"},
           {"grep -nf.env src/a.txt", ".env"},
           {"fold .env", ".env"},
           {"tee <.env", ".env"},
           {"echo \"$(<.env)\"", ".env"},
           {"diff --from-file=.env src/a.txt", ".env"},
           {"grep -Rh x linked", "linked/settings"},
           {"diff src other", "src/a.key"},
           {"xxd -p .env", ".env"},
           {"grep -r --exclude='*.key' --include=a.key x src", "src/a.key"},
           {"grep -r --exclude='{a.key,b}' x src", "src/a.key"},
           {"grep -r --exclude=/a.key x src", "src/a.key"},
           {"grep -r --exclude-dir=src x src/", "src/a.key"},
           {"rg -g '!*.key' --iglob A.KEY x src", "src/a.key"},
           {"rg -g A.KEY --glob-case-insensitive x src", "src/a.key"},
           {"cat $FILE", "?"},
           {"find . -name 'a.*' -exec cat {} +", "src/a.key"},
           {"ls | xargs -n 1 cat", "Löhne.key"},
           {"for f in src/*; do cat $f; done", "src/a.key"},
           {"ls > new; xargs cat < new", "?"},
           {"python3 names.py | xargs cat", "?"},
           {"cd \"$HERE\" && cat x", "?"},

           {"grep -rn x --include='*.txt' .", ""},
           {"grep -rn x --include=*.{txt,md} --exclude-dir=deep .", ""},
           {"grep -A3 --color=$WHEN x src/a.txt", ""},
           {"grep -r --exclude=.env x . --exclude='*.key'", ""},
           {"ls -a; find . -name .env", ""},
           {"cat src/*.txt | sort | head -n 3", ""},
           {"find . -name '*.ts' -exec cat {} +", ""},
           {"find . -name '*.txt' | xargs grep x", ""},
           {"for f in src/*.txt; do cat \"$f\"; done", ""},
           {"cat >notes <<'END'\ncat .env\nEND\necho $?", ""},
           {"npm test 2>&1 | tail -20 # cat .env", ""},
           {"echo 'cat .env' >> notes && touch .env", ""}}) {
    EXPECT_EQ(shown(line, directory), file) << line;
  }
  // Nobody could go through all that these stand for.
  std::string beside = "cat ", within = "cat ";
  // Forty pairs side by side stand for 2^40 words, about a million millions.
  for (int i = 0; i < 40; ++i) beside += "{a,b}";
  // These braces lie 50,000 deep in each other, which would need as many nested calls if each
  // level took one.
  for (int i = 0; i < 50'000; ++i) within += "{a,";
  within += std::string(50'000, '}');
  for (const std::string& line : {beside, within}) EXPECT_EQ(shown(line, directory), "?");
}

// It knows files that are gone, and shows them in many ways.
TEST(KeptFiles, AreFoundInWhatGitShows) {
  const TestRepository repository;
  repository.write("src/a.key", "1");
  repository.write("b", "1");
  repository.commit();
  // The hash names the contents and no path, so the rows that use it expect "?".
  const std::string blob = repository.git({"rev-parse", "HEAD:src/a.key"});
  repository.git({"tag", "old"});
  repository.write("src/a.key", "2");
  // The stash keeps the change from "1" to "2" and puts the committed file back. Without that "git
  // rm" would refuse to remove a changed file.
  repository.git({"stash", "-q"});
  repository.git({"rm", "-q", "src/a.key"});
  repository.commit();
  // The last commit touches no kept file, so "git show HEAD" shows none. HEAD~1 is the commit that
  // removes "src/a.key", and HEAD~2 still has it.
  repository.write("src/b", "1");
  repository.commit();
  // Both are written after the last commit and stay untracked. "git add -A" would take ".env", but
  // "ignored.key" only comes along with "-f".
  repository.write(".env", "1");
  repository.write("ignored.key", "1");
  repository.write(".git/info/exclude", "ignored.key\n");
  // Who asks only for names needs none of the project's programs.
  repository.write(".git/info/attributes", "* diff=x\n");
  // "false" prints nothing and ends with 1, so a patch that used it as a converter would fail.
  repository.git({"config", "diff.x.textconv", "false"});
  // Nothing is staged beforehand, so "git add -A && git diff --cached" can only lead to ".env"
  // through what its own first command would stage. "git -C src log -p" still tells of the whole
  // tree, and the file is expected with its path from the top.
  for (const auto& [line, file] : std::vector<std::pair<std::string, const char*>>{
           {"git log -p", "src/a.key"},
           {"git rev-parse HEAD~2:src/a.key | xargs git cat-file -p", "?"},
           {"git show --oneline HEAD~1", "src/a.key"},
           {"git diff-tree -p HEAD~1", "src/a.key"},
           {"git diff HEAD~2 -- s*", "src/a.key"},
           {"git -C src log -p", "src/a.key"},
           {"cd src; git log -p | cat", "src/a.key"},
           {"git grep 1 old", "src/a.key"},
           {"git stash show -p", "src/a.key"},
           {"git log -p --graph", "src/a.key"},
           {"git blame --ignore-revs-file=.env b", ".env"},
           {"git show --relative=src HEAD~1", "?"},
           {"git diff --line-prefix=x HEAD~2", "?"},
           {"git status -sv", "?"},
           {"git reflog --patch-with-stat", "?"},
           {"git stash list -u", "?"},
           {"git show old:src/a.key", "src/a.key"},
           {"git cat-file -p old:src/a.key", "src/a.key"},
           {"git show " + blob, "?"},
           {"git cat-file -p " + blob, "?"},
           {"git add -A && git diff --cached", ".env"},
           {"git add . && git commit -m x && git show", ".env"},
           {"git stage -f ignored.key; git diff --staged", "ignored.key"},

           {"git log -p -- b", ""},
           {"git log -S 1 -- b", ""},
           {"git log --stat; git log --oneline --decorate -5", ""},
           {"git -C src status -s && git diff --stat HEAD~2", ""},
           {"git status --porcelain", ""},
           {"git show --stat HEAD~1 && git show HEAD", ""},
           {"git diff", ""},
           {"git diff HEAD~9 -- b", ""},  // which fails
           {"git archive HEAD", ""},
           {"git grep 1", ""},
           {"git show HEAD:b", ""},
           {"git add -A && git commit -m 'a.key' && git push -u origin main", ""},
           {"git add -A && git diff --cached --stat", ""},
           {"git add b && git diff --cached", ""},
           {"git stash list; git stash show", ""},
           {"git reflog -5 --date=iso", ""}}) {
    EXPECT_EQ(shown(line, repository.path()), file) << line;
  }
  // What has only changed comes along as well.
  repository.write("b.key", "1");
  repository.git({"add", "b.key"});
  repository.git({"commit", "-qm", "Key"});
  // An empty commit on top keeps "b.key" out of what "git show" tells of HEAD. A row that expects
  // it has to get it from the new commit.
  repository.git({"commit", "-qm", "Next", "--allow-empty"});
  repository.write("b.key", "2");
  // "git add -u", "git commit -a" and a plain stash take only tracked files, hence "b.key" and not
  // ".env". A commit without "-a" has nothing staged, and a path such as "src/" leaves both files
  // out.
  for (const auto& [line, file] : std::vector<std::pair<const char*, const char*>>{
           {"git add -u && git diff --cached", "b.key"},
           {"git commit -qam x; git show", "b.key"},
           {"git stash && git stash show -p", "b.key"},
           {"git stash -u -- .env && git stash show -p -u", ".env"},

           {"git commit -qm 'a' && git show", ""},
           {"git commit -am x && git show --stat", ""},
           {"git add . && git diff --cached -- src/", ""}}) {
    EXPECT_EQ(shown(line, repository.path()), file) << line;
  }
}

}  // namespace
}  // namespace brask
