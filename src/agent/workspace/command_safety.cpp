/*
 * Judges shell commands by their text, without running them. One entry point says whether a
 * command only reads: it takes the line apart into pipelines and words, checks each program
 * against lists and rules, and answers "may write" for whatever it can't read or doesn't know. The
 * other looks for a few destructive patterns in the lower-case line and names the danger. The two
 * answers are independent: finding no danger doesn't mean that a command only reads.
 */
#include "agent/workspace/command_safety.h"

#include <re2/re2.h>

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "agent/tool_effects.h"
#include "agent/workspace/command_words.h"
#include "agent/workspace/reading_programs.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// What stands behind the name of a program.
using Arguments = std::span<const CommandWord>;

// A lone "-" is no option, as it commonly stands for standard input.
constexpr bool is_option(std::string_view word) { return word.size() > 1 && word[0] == '-'; }

// What such a word becomes is settled only in the shell, so a rule that looks at its text can't
// judge it.
bool none_expands(Arguments arguments) {
  return std::ranges::none_of(arguments, &CommandWord::expands);
}

// Programs that read, whatever their arguments are.
constexpr std::string_view kReaders[] = {
    // of files
    "ls", "dir", "cat", "head", "tail", "wc", "stat", "df", "du", "realpath", "readlink",
    // in texts
    "grep", "egrep", "fgrep", "findstr", "nl", "cut", "tr", "jq", "basename", "dirname", "echo",
    // about the system
    "pwd", "which", "where", "type", "uname", "whoami", "id", "printenv", "true", "false",
    // in PowerShell
    "get-childitem", "get-content", "select-string", "get-location", "test-path", "measure-object",
    "select-object", "sort-object", "write-output"};

// Programs that read unless one of these options has them write or run something.
struct WritingOptions {
  std::string_view program;
  // Short options by their letters, and long ones in `names` without the dashes.
  std::string_view letters;
  std::vector<std::string_view> names;
};

// A program may be here and in kRules too, as date and git are; then it has to pass both.
const std::vector<WritingOptions> kWritingOptions = {
    {"sort", "o", {"output", "compress-program"}},
    {"tree", "oR", {"output"}},
    {"file", "C", {"compile"}},
    {"rg", "", {"pre", "hostname-bin"}},
    {"yq",
     "is",
     {"inplace", "in-place", "split-exp", "split-exp-file", "security-enable-system-operator"}},
    {"date", "", {"set"}},
    // The last five run what the settings of a repository name: for changes in submodules, for
    // merges, for the references of others, and as a viewer of manuals.
    {"git",
     "",
     {"output", "ext-diff", "textconv", "submodule", "remerge-diff", "diff-merges",
      "alternate-refs", "help"}},
};

// The others have a rule each, which gets arguments that stand for themselves.

bool env_reads(Arguments arguments) { return arguments.empty(); }

// Behind a plus sign these programs take a command to run at the start, so neither that nor an
// option is let through.
bool pager_reads(Arguments arguments) {
  return std::ranges::none_of(arguments, [](const CommandWord& argument) {
    return is_option(argument.text) || argument.text.starts_with('+');
  });
}

// A second file would be written.
bool uniq_reads(Arguments arguments) {
  const auto is_file = [](std::string_view word) { return !is_option(word); };
  // "uniq a b" counts two files and fails. Behind "--" a name may begin with a dash and would
  // escape the count, so "--" is refused altogether.
  return std::ranges::count_if(arguments, is_file, &CommandWord::text) <= 1 &&
         !contains_word(arguments, "--");
}

// -v and %n set variables, PATH for one, and zsh calculates numbers, which can run commands.
bool printf_reads(Arguments arguments) {
  // Lets through text, "%%" and the directives s, b, q and c with digits, dots or dashes before
  // them. "%-10s" passes; "%d", "%n" and "%*s" don't.
  static const RE2 only_texts("(?:[^%]|%%|%[-0-9.]*[sbqc])*");
  return arguments.empty() ||
         (!is_option(arguments[0].text) && RE2::FullMatch(arguments[0].text, only_texts));
}

// A number sets the clock, and so does -s. Behind other letters an "s" is a part of what follows
// them, as in "-Iseconds".
bool date_reads(Arguments arguments) {
  static const RE2 sets("(?s)[0-9.]*|-[uR]*s.*");
  return std::ranges::none_of(arguments,
                              [](const CommandWord& it) { return RE2::FullMatch(it.text, sets); });
}

bool find_reads(Arguments arguments) {
  // Compared as beginnings, so "-exec" covers -execdir, "-ok" covers -okdir and "-fprint" covers
  // -fprint0 and -fprintf.
  constexpr std::string_view kActions[] = {"-exec", "-ok", "-delete", "-fprint", "-fls"};
  return std::ranges::none_of(arguments, [&](const CommandWord& argument) {
    return std::ranges::any_of(
        kActions, [&](std::string_view action) { return argument.text.starts_with(action); });
  });
}

// Whether a script only prints, deletes and replaces lines. All that it may hold is listed,
// so that no version of sed finds the end of an expression elsewhere.
bool is_plain_sed_script(const std::string& script) {
  static const RE2 plain([] {
    // Builds the pattern for a text that stops at the mark `end`, with "@" holding its place until
    // the replacement below. The mark is kept out of square brackets too, so "s/[/]/x/" is
    // refused, where it could be unclear which slash ends the expression.
    const auto expression = [](char end) {
      std::string text =
          R"((?:[^@\\\[\n]|\\[^\n]|\[\^?[^@\]\[\\\n^][^@\]\[\\\n]*\]|\[\^?\[:[a-z]+:\]\])*)";
      std::ranges::replace(text, '@', end);
      return text;
    };
    const std::string address = "(?:[0-9]+|\\$|/" + expression('/') + "/)";
    // An address or a range may come first. The letters are those that print, delete, quit or move
    // lines about; w, r and e are left out, as they write files, read files or run commands.
    std::string command =
        "(?:" + address + "(?:,(?:" + address + "|\\+[0-9]+))? *!? *)?(?:[pdqDPNnGgHhx=]";
    for (const char end : {'/', '|', '#', ','}) {
      // Of the four marks only "|" has a meaning in the pattern and needs a backslash.
      const std::string mark = end == '|' ? "\\|" : std::string(1, end);
      // The flags leave out w and e as well, so "s/a/b/gp" passes and "s/a/b/w out" doesn't.
      command += "|s" + mark + expression(end) + mark + expression(end) + mark + "[gpiI0-9]*";
    }
    command += ")";
    return " *" + command + "(?: *[;\n] *" + command + ")* *;? *";
  }());
  return RE2::FullMatch(script, plain);
}

bool sed_reads(Arguments arguments) {
  bool has_script = false;
  while (!arguments.empty() && is_option(arguments[0].text)) {
    const std::string& option = arguments[0].text;
    // Letters can be joined, and an "e" at the end takes the next word as script. For "-ne" the
    // first letter outside the list is that e at index 2, which is not below 3 - 1, so it passes.
    // In "-i" the i is at 1, below 2, and fails. "-en" fails as well, since its e is not at the
    // end.
    const bool script_follows = option.ends_with('e');
    if (option.find_first_not_of("nErsuz", 1) < option.size() - script_follows) return false;
    arguments = arguments.subspan(1);
    if (!script_follows) continue;
    if (arguments.empty() || !is_plain_sed_script(arguments[0].text)) return false;
    arguments = arguments.subspan(1);
    has_script = true;
  }
  // Without -e the first word behind the options is the script, and the rest are files.
  if (!has_script && !arguments.empty()) {
    if (!is_plain_sed_script(arguments[0].text)) return false;
    arguments = arguments.subspan(1);
  }
  // sed may also accept options behind the files, so "sed p a.txt -i" has to fail here.
  return std::ranges::none_of(arguments, is_option, &CommandWord::text);
}

// "git branch" and "git tag" list names, or make and delete them.
bool only_lists(bool tags, Arguments arguments) {
  constexpr std::string_view kListing[] = {"--list",     "--merged",      "--no-merged",
                                           "--contains", "--no-contains", "--points-at"};
  constexpr std::string_view kOfBranches[] = {
      "-a", "-r", "-v", "-vv", "-av", "-avv", "--all", "--remotes", "--verbose", "--show-current"};
  // "-l" counts for tags only.
  const auto lists = [&](std::string_view word) {
    return contains(kListing, word) || (tags && word == "-l");
  };
  // A bare name is a pattern only if the first word asks for a list. "git branch --list x" passes,
  // while "git branch x" would make a branch and fails. Without arguments both commands list, and
  // all_of is true.
  const bool takes_patterns = !arguments.empty() && lists(arguments[0].text);
  return std::ranges::all_of(arguments, [&](const CommandWord& argument) {
    const std::string_view word = argument.text;
    return lists(word) || (!tags && contains(kOfBranches, word)) || word.starts_with("--sort=") ||
           word.starts_with("--format=") || (takes_patterns && !word.starts_with('-'));
  });
}

bool git_reads(Arguments arguments) {
  constexpr std::string_view kReading[] = {"status",    "diff",     "log",     "show",
                                           "rev-parse", "ls-files", "ls-tree", "describe",
                                           "shortlog",  "blame"};
  // Other options before the subcommand can change what it runs.
  while (!arguments.empty() &&
         (arguments[0].text == "--no-pager" || arguments[0].text == "--no-optional-locks")) {
    arguments = arguments.subspan(1);
  }
  if (arguments.empty()) return false;
  // Any other option in front, such as -c, lands here as the subcommand and fails at the list
  // below.
  const std::string& subcommand = arguments[0].text;
  arguments = arguments.subspan(1);
  if (subcommand == "branch" || subcommand == "tag") {
    return only_lists(subcommand == "tag", arguments);
  }
  // With the changes it shows, it runs what the repository names for showing them.
  if (subcommand == "status" && has_option(arguments, "v", {"verbose"})) return false;
  return contains(kReading, subcommand);
}

// `reads` gets the words behind the program and tells whether with these it only reads.
struct Rule {
  std::string_view program;
  bool (*reads)(Arguments);
};

constexpr Rule kRules[] = {{"env", env_reads},   {"less", pager_reads},    {"more", pager_reads},
                           {"uniq", uniq_reads}, {"printf", printf_reads}, {"date", date_reads},
                           {"find", find_reads}, {"sed", sed_reads},       {"git", git_reads}};

// Our own tools, called from a shell.
bool mcp_reads(Arguments arguments) {
  if (arguments.empty()) return false;
  if (equal_ignoring_case(arguments[0].text, "tools")) return true;
  // The form is "call", server, tool. The third word is the tool's name, and the answer for it
  // comes from the same place that decides about callers outside.
  return equal_ignoring_case(arguments[0].text, "call") && arguments.size() >= 3 &&
         arguments[1].text == "brask-orchestration" &&
         reads_from_outside(arguments[2].text, OutsideCaller::shell_command);
}

bool only_reads(const SimpleCommand& command) {
  if (command.words.empty()) return false;
  const std::string name = program_name(command.words[0].text);
  Arguments arguments = Arguments(command.words).subspan(1);
  // These pass before the check for words that expand, since no argument makes them write.
  if (contains(kReaders, name)) return true;
  if (name == "brask-mcp") return mcp_reads(arguments);

  // A program in neither table fails both searches and so counts as one that may write.
  const auto rule = std::ranges::find(kRules, name, &Rule::program);
  const auto options = std::ranges::find(kWritingOptions, name, &WritingOptions::program);
  const bool has_rule = rule != std::end(kRules);
  const bool has_options = options != kWritingOptions.end();
  // Only its format matters.
  if (name == "printf" && !arguments.empty()) arguments = arguments.first(1);
  // none_expands has to come before the rules, which take each word for what it says. "tree -o f"
  // has no rule, but its option o is listed, so it fails.
  return (has_rule || has_options) && none_expands(arguments) &&
         (!has_rule || rule->reads(arguments)) &&
         (!has_options || !has_option(arguments, options->letters, options->names));
}

// Takes the program with one argument at most. The caller allows this only at the start of a line,
// where it sets the place for what follows.
bool changes_directory(const SimpleCommand& command) {
  if (command.words.empty() || command.words.size() > 2) return false;
  const std::string name = program_name(command.words[0].text);
  return name == "cd" || name == "set-location";
}

// The rest is about dangerous commands. Their words are in small letters, with quotes.
using Words = std::span<const std::string>;

bool any(Words words, auto condition) { return std::ranges::any_of(words, condition); }

std::vector<std::string> split_words(std::string_view line) {
  // Splits at blanks and at the signs between commands, so "a&&git" gives two words. Quotes stay
  // on the words, and is_precious removes them.
  static const RE2 word("([^\\s;&|()]+)");
  std::vector<std::string> words;
  re2::StringPiece rest(line.data(), line.size());
  for (std::string next; RE2::FindAndConsume(&rest, word, &next);) words.push_back(next);
  return words;
}

// `words` begins behind "git".
std::optional<std::string_view> git_danger(Words words) {
  // These options take the next word as their value, which must not be mistaken for the
  // subcommand. As the line is in small letters, "-c" stands for -C too. The minimum below guards
  // against a value that is missing at the end.
  constexpr std::string_view kTakesValue[] = {"-c", "--git-dir", "--work-tree", "--namespace"};
  while (!words.empty() && words[0].starts_with('-')) {
    const std::size_t size = contains(kTakesValue, words[0]) ? 2 : 1;
    words = words.subspan(std::min(size, words.size()));
  }
  if (words.empty()) return std::nullopt;
  const std::string& subcommand = words[0];
  words = words.subspan(1);
  if (subcommand == "reset" && contains(words, "--hard")) return "hard-resetting Git working tree";
  // Meant for words such as "-fd" or "-fdx"; a plain "-f" is not named.
  if (subcommand == "clean" && any(words, [](std::string_view word) {
        return word.starts_with('-') && word.find('f') != word.npos &&
               word.find_first_of("dx") != word.npos;
      })) {
    return "force-cleaning untracked/ignored files";
  }
  // The last form is compared by its beginning, as it may carry a value behind an equals sign.
  if (subcommand == "push" && any(words, [](std::string_view word) {
        return word == "--force" || word == "-f" || word.starts_with("--force-with-lease");
      })) {
    return "force-pushing Git history";
  }
  return std::nullopt;
}

bool deletes_trees(Words words) {
  bool has_rm = false;
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (program_name(words[i]) != "rm") continue;
    has_rm = true;
    const std::string_view next = i + 1 < words.size() ? std::string_view(words[i + 1]) : "";
    // Both letters in the word right behind rm, in any order: "-rf" and "-fr", and also "-Rf",
    // which arrives in small letters.
    if (next.starts_with('-') && next.find('r') != next.npos && next.find('f') != next.npos) {
      return true;
    }
  }
  // Otherwise the two options may stand apart, and they are looked for in the whole line.
  return has_rm && (contains(words, "-r") || contains(words, "--recursive")) &&
         (contains(words, "-f") || contains(words, "--force"));
}

bool is_precious(std::string_view path) {
  // These must match the whole word, while kBeginnings also covers what lies below: "/" is
  // precious but "/tmp/x" isn't, and "~/x" is.
  constexpr std::string_view kPlaces[] = {"/", "~", "/*", "..", ".git", "$home", "${home}"};
  constexpr std::string_view kBeginnings[] = {"~/", "../", "$home/", "${home}/", "c:\\", "/c/"};
  while (path.starts_with('"') || path.starts_with('\'')) path.remove_prefix(1);
  while (path.ends_with('"') || path.ends_with('\'')) path.remove_suffix(1);
  return contains(kPlaces, path) || path.ends_with("/.git") ||
         std::ranges::any_of(kBeginnings, [&](auto begin) { return path.starts_with(begin); });
}

}  // namespace

// Read-only has to be shown for each command of each pipeline; the first one that fails settles
// the answer.
CommandSafety classify_command_safety(std::string_view command, bool powershell) {
  command = trim(command);
  // Without quotes and escapes every shell finds the same words.
  static const RE2 same_everywhere(R"((?:[\w .,:/*?$&>|=+~-]|\\\w)*)");
  // A backslash passes only before a letter, digit or underscore, as in a Windows path. Quotes,
  // semicolons and brackets are not in the set, so a PowerShell line with any of them counts as
  // one that may write.
  if (powershell && !RE2::FullMatch(command, same_everywhere)) return CommandSafety::may_write;

  const auto pipelines = read_command_line(command);
  if (!pipelines) return CommandSafety::may_write;
  for (const CommandPipeline& pipeline : *pipelines) {
    // Compares addresses, which works because the loop takes each pipeline by reference and not as
    // a copy.
    const bool is_first = &pipeline == &pipelines->front();
    // Skipped only when it stands alone in the first pipeline; elsewhere cd is looked up like
    // other programs, and is in neither list.
    if (is_first && pipeline.size() == 1 && changes_directory(pipeline[0])) continue;
    if (!std::ranges::all_of(pipeline, only_reads)) return CommandSafety::may_write;
  }
  return CommandSafety::read_only;
}

// The reasons are literals, so the views stay valid after the local line and words are gone.
std::optional<std::string_view> classify_dangerous_command(std::string_view command) {
  const std::string line = to_lower(command);
  const std::vector<std::string> words = split_words(line);
  const auto has = [&](std::string_view text) { return line.find(text) != line.npos; };

  for (std::size_t i = 0; i < words.size(); ++i) {
    // A line may hold several commands, so each "git" in it is tried and the first danger found is
    // returned.
    if (program_name(words[i]) != "git") continue;
    if (const auto danger = git_danger(Words(words).subspan(i + 1))) return danger;
  }
  // Both facts are taken from the whole line, not from one command, so "rm -rf build && cd .." is
  // named as well.
  if (deletes_trees(words) && any(words, is_precious)) {
    return "recursive force-delete targeting root, home, parent, or .git";
  }
  // Wants the delete command, its switches for whole trees and one of the places, all as plain
  // pieces of the line.
  if (((has("remove-item") && has("-recurse") && has("-force")) ||
       ((has("rmdir") || has("rd ")) && has("/s"))) &&
      (has("c:\\") || has("..") || has(".git") || has("$home") || has("%userprofile%"))) {
    return "recursive Windows delete targeting system, parent, home, or .git";
  }
  constexpr std::string_view kSystemCommands[] = {"mkfs", "reboot", "shutdown", "diskpart"};
  // "-r" is what -R has become in small letters. Programs are compared by name, and the beginning
  // "mkfs." catches forms such as mkfs.ext4.
  if (has("dd if=") || has("chmod -r 777 /") || any(words, [&](std::string_view word) {
        const std::string name = program_name(word);
        return contains(kSystemCommands, name) || name.starts_with("mkfs.");
      })) {
    return "system-level or disk-destructive shell command";
  }
  return std::nullopt;
}

}  // namespace brask
