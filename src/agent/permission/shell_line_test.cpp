/*
 * Checks what is concluded from the text of a shell line: how it splits into commands and words,
 * whether it does nothing but read, and which reason, if any, marks it as dangerous. Each test is
 * a table of lines with the expected answer and shares no state with the others. A line goes
 * through read_line() first, and only_reads() then judges the commands that come out, so a mistake
 * in splitting shows up as a wrong verdict too. A failed expectation prints its line and the loop
 * goes on.
 */
#include "agent/permission/shell_line.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "agent/permission/dangerous_command.h"
#include "agent/permission/shown_files.h"

namespace brask {
namespace {

// The answer is yes only if the line is fully understood, has at least one command, and each
// command is a known reader without outputs. A first cd is left out of that check if it has at
// most one argument, no input and holds for all that follows. So "cd src && ls" passes, while "cd
// src | cat", "cd a b" and "ls && cd src" don't.
TEST(CommandSafety, LetsOnlyProvenReadersRunUnasked) {
  // Several of these sit right beside a refused form. The n in "git clean -fdxn" makes it a dry
  // run, "2>&1" and "2>/dev/null" don't count as outputs, and a # inside a word, as in a#b, begins
  // no comment.
  const std::vector<std::string> read_only = {
      "ls -la | grep foo && git status",
      "  cat < notes.txt ",
      "cd src && ls",
      "ls x || echo none; git status\ncat a",
      "grep x f 2>/dev/null",
      "rg x 2>&1 | head",
      "Get-Content a.txt 2>$null",
      "echo 'a|b' \"c;d \\\"e\\\"\" f\\;g a#b $HOME",
      "/usr/bin/rg.exe x src/*.cpp",
      "rg \"foo$\" src/*",
      "git --no-pager log --stat HEAD@{1}",
      "git -C repo log",
      "git branch -a --sort=-committerdate | head",
      "git branch --merged main",
      "git clean -fdxn",
      "git tag -l 'v1*'",
      "sed -n 1p f",
      "sed -n -e '/^a/,$p' -e 's|[^ ]*/|/|g; $!d' f",
      "sort -k2 -t, f | uniq -c",
      "find . -newer x",
      "find . \\( -name '*.h' -o -name '*.cpp' \\)",
      "printf '%-5s\\n' $USER",
      "date -u +%s",
      "date -Iseconds",
      "env",
      "command -v node",
      "test -f README.md && cat README.md",
      "xxd f | head",
      "diff -u a b",
      "less -N f",
      "yq -r .a f",
      "brask-mcp TOOLS",
      "brask-mcp call brask-orchestration job_status {}",
  };
  for (const auto& line : read_only) {
    EXPECT_TRUE(only_reads(line)) << line;
  }

  // One doubtful spot refuses the whole line. "2>&1x" names a file 1x, unlike "2>&1". Options hide
  // in clusters and short forms: "sort -uo x f" and "sort --outp=x f" both write x. In "git clean
  // -fdx -e.env" the rest after -e is a pattern, so nothing there asks for a dry run. With "sort *
  // f" the names that the pattern finds may themselves be options.
  const std::vector<std::string> may_write = {
      // Not understood, or with more than words, pipes and what joins commands.
      "",
      "  ",
      "2>/dev/null",
      "''",
      "ls &&",
      "ls | | cat",
      "ls; rm x",
      "ls > out",
      "ls &",
      "echo $(date)",
      "echo \"$(date)\"",
      "echo `date`",
      "cat <(ls)",
      "ls\nrm x",
      "ls > /dev/null",
      "rg x 2>err.txt",
      "rg x 2>&1x",
      "rg x 1>/dev/null",
      "dir 2>nul",
      "echo \"a",
      "cd src | cat",
      "ls && cd src",
      "cd a b",
      "cat <<E",
      "cat </dev/tcp/example.com/80",
      // Read otherwise by a shell than it seems.
      "echo $'\\'' ; rm -rf x #'",
      "echo #'\nrm -rf x\n#'",
      "ls () (rm -rf x) && ls",
      "echo ${X:='$(rm x)'} ${X@P}",
      "sort -\\\no x f",
      "sort {-o,x} f",
      "echo -o && sort $_ x f",
      "sort * f",
      "sort $\"-o\" x f",
      "cat {PATH}<f && ls",
      "printf -v PATH . && ls",
      "printf %n PATH",
      "echo '\\'' ; rm x; echo '",
      // Other programs, and others by that name.
      "rm x",
      "X=1 ls",
      "PATH=/tmp/ls ls",
      "./cat.sh",
      "cat.sh",
      "./cat x",
      "/tmp/bin/ls",
      "env rm -rf ~",
      "env A=b sh",
      // Readers that write or run something.
      "sort -uo x f",
      "sort --outp=x f",
      "sort --compress-program=./x f",
      "uniq a b",
      "uniq src/*",
      "xxd a b",
      "xxd -p a b",
      "command -p ls",
      "rg -e $X f",
      "uniq -- -a -b",
      "tree -o x",
      "file -C -m x",
      "yq -i .a=1 f",
      "yq -s .a f",
      "rg --pre ./x y",
      "rg --hostname-bin=./x y",
      "date -s 12:00",
      "date -us12:00",
      "date '-s\n12:00'",
      "date 010203042026",
      "ls | less -o x",
      "less '+!rm x' f",
      "less -b5kkeys f",
      "less '-Px$kkeys' f",
      "find . -name x -delete",
      "find . -fls x",
      "find . -exec rm {} +",
      "find . -fprint0 x",
      "sed -i.bak s/a/b/ f",
      "sed -n f -i",
      "sed --in-place p f",
      "sed -f x f",
      "sed 'w x' f",
      "sed 's/a/b/w x' f",
      "sed s/a/id/e f",
      "sed s/a f",
      "sed s, f",
      "sed '1e rm x' f",
      "sed 's/[]/]/x/;w x/' f",
      "sed -ne p -e 'w x' f",
      "git",
      "GIT STATUS",
      "git -c core.fsmonitor=./x status",
      "git --exec-path=. log",
      "test -v 'a[$(touch x)]'",
      "git push",
      "git status -sv",
      "git diff --textconv",
      "git diff --output=x",
      "git log --outp x",
      "git branch -D x",
      "git clean -fdx -e.env",
      "git branch x",
      "git branch -l x",
      "git branch --edit-description",
      "git tag x",
      "git tag -d x",
      "git tag --list -d x",
      "brask-mcp call brask-orchestration",
      "brask-mcp call other job_status",
      "brask-mcp call brask-orchestration job_start",
  };
  for (const auto& line : may_write) {
    EXPECT_FALSE(only_reads(line)) << line;
  }
}

TEST(ShellLine, KeepsBlanksOfNames) {
  // The backslash makes the last blank part of the name, so cutting blanks off the end of the line
  // first would turn "a " into another file.
  EXPECT_EQ(read_line(" rm a\\ ").commands[0].words[1].text, "a ");
}

TEST(ShellLine, OpensBracesAsShellsDo) {
  // Quoted commas don't separate, so 'c,d'{,e} gives c,d and c,de. A step and leading zeros are
  // kept: {08..10..2} gives 08 and 10. A lone {a}, an unclosed brace and the long range {1..999}
  // stay as written.
  for (const auto& [word, meant] : std::vector<std::pair<std::string, std::string>>{
           {"a{b,'c,d'{,e}}f", "abf ac,df ac,def"},
           {"{b..a}{08..10..2}", "b08 b10 a08 a10"},
           {"{a}{\\{,}$(ls)", "{a}{$() {a}$()"},
           {"{} {a,b '{a,b}' {1..999}", "{} {a,b {a,b} {1..999}"}}) {
    // The x stands as the program, so that the words under test are arguments. The outer command
    // is expected last, even where $(ls) is in the line.
    const ShellLine line = read_line("x " + word);
    std::string words;
    for (const ShellWord& it : line.commands.back().words) words += it.text + " ";
    EXPECT_EQ(words, "x " + meant + " ") << word;
  }
  // Twelve pairs would make 2^12 = 4096 words out of one, so the reader has to give up and say so
  // instead of returning a part of them.
  std::string many = "cat ";
  for (int i = 0; i < 12; ++i) many += "{a,b}";
  EXPECT_TRUE(read_line(many).is_lost);
}

// For PowerShell a backslash is an ordinary character. In the second line the string therefore
// ends at the quote after it, and rm runs, though other shells see one long string. Hence quotes,
// braces and a backslash before anything but a word character are refused, while C:\src passes.
TEST(CommandSafety, KnowsThatPowerShellReadsQuotesOtherwise) {
  for (const auto& [line, reads] : std::vector<std::pair<std::string, bool>>{
           {"Get-ChildItem C:\\src -Recurse 2>$null | Select-Object -First 5", true},
           {"echo \"\\\" ; rm x #\"", false},
           {"ls \\| rm x", false},
           {"dir | cat -Path {rm x}", false},
       }) {
    EXPECT_EQ(only_reads(line, true), reads) << line;
  }
}

TEST(DangerousCommand, NamesTheReason) {
  const std::string reset = "hard-resetting Git working tree";
  const std::string clean = "force-cleaning untracked/ignored files";
  const std::string push = "force-pushing Git history";
  const std::string remove = "recursive force-delete targeting root, home, parent, or .git";
  const std::string windows = "recursive Windows delete targeting system, parent, home, or .git";
  const std::string system = "system-level or disk-destructive shell command";
  // An empty reason means that nothing dangerous was found. Neighbours differ in one detail: "rm
  // -r ~/x" lacks the force, and "rm -rf build" has a harmless target. In "-e -n" the -n is the
  // pattern that -e takes, so that clean is no dry run.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"", ""},
      {"echo git reset --hard", ""},
      {"ssh box 'git reset --hard'", reset},
      {"git -C repo reset --hard", reset},
      {"git reset --soft HEAD~1", ""},
      {"git status && git clean -xf", clean},
      {"git clean -fdn", ""},
      {"git clean -fdx -e.env -e -n", clean},
      {"git push origin main --force-with-lease=main", push},
      {"git push -u origin main:main", ""},
      {"git push origin +main", push},
      {"git push origin :v1", "deleting branches or tags of a remote"},
      {"git push -d origin x", "deleting branches or tags of a remote"},
      {"rm -rf /", remove},
      {"ls;/bin/rm -rf /;ls", remove},
      {"rm -rf build", ""},
      {"rm -r -f ~/x", remove},
      {"rm -rf \"$HOME\"", remove},
      {"rm -r -f ${HOME}/x", remove},
      {"sudo rm -Rf /*", remove},
      {"rm -rf sub/.git", remove},
      {"rm -r ~/x", ""},
      {"Remove-Item -Recurse -Force C:\\Windows", windows},
      {"rmdir /s /q build", ""},
      {"shutdown -h now", system},
      {"mkfs.ext4 /dev/sda1", system},
      {"dd if=/dev/zero of=x", system},
      {"chmod -R 777 /srv", system},
  };
  for (const auto& [line, reason] : cases) {
    // The whole text is compared, so rewording a reason means changing it here as well.
    EXPECT_EQ(classify_dangerous_command(line).value_or(""), reason) << line;
  }
}

}  // namespace
}  // namespace brask
