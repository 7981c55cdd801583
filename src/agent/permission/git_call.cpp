/*
 * Reads a shell command that starts git and works out, before it runs, what it would do: whether
 * it just reads, whose text it may show, and which files it would add, change or clear.
 * read_git_call() comes first, as it strips the options in front of the subcommand; the methods
 * then count on word 1 being the subcommand and the rest its arguments. A table of known
 * subcommands gives the first answer, and the options refine it. Where names of files are needed,
 * git itself is asked through Surroundings, or the question is handed to the caller. An is_all
 * that has turned false means that the list of files may lack some.
 */
#include "agent/permission/git_call.h"

#include <re2/re2.h>

#include <algorithm>
#include <set>
#include <span>

#include "agent/permission/foreign_programs.h"
#include "agent/permission/programs.h"
#include "base/files/is_within.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

// What git's own subcommands do, as far as this program knows them.
enum class Shows { nothing, patches_if_asked, changes, anything };  // of what is or was in files
// For in_some_forms the arguments decide: GitCall::only_reads() passes them to only_lists(),
// only_tells_of_cleaning() or only_tells().
enum class Reads { never, in_some_forms, always };                  // and does nothing else
// One row for names that behave alike. The names stand in one string with single blanks between
// them, which find_subcommand() takes apart.
struct Subcommands {
  Shows shows;
  Reads reads;
  std::string_view names;
};
// A name that stands in no row counts as a possible alias, and does_more() then assumes the worst
// of it. Where a string goes on in the next line, the blank before the closing quote has to stay,
// or "fsck" and "gc" would become the one name "fsckgc". The first row with a name wins, so a name
// belongs in one row.
constexpr Subcommands kSubcommands[] = {
    {Shows::nothing, Reads::never,
     "am apply archive bisect check-ignore cherry-pick clone count-objects fetch for-each-ref fsck "
     "gc help init lfs ls-remote maintenance merge mv name-rev prune pull push rebase revert rm "
     "sparse-checkout submodule switch symbolic-ref update-index update-ref version"},
    {Shows::nothing, Reads::in_some_forms, "branch clean config remote tag worktree"},
    {Shows::nothing, Reads::always,
     "describe ls-files ls-tree merge-base rev-list rev-parse shortlog"},
    {Shows::patches_if_asked, Reads::never, "add checkout commit reset restore"},
    {Shows::patches_if_asked, Reads::in_some_forms, "stash"},
    {Shows::patches_if_asked, Reads::always, "status"},
    {Shows::changes, Reads::always, "blame diff log show"},
    {Shows::anything, Reads::never,
     "annotate bundle cat-file credential diff-files diff-index diff-tree difftool "
     "fast-export format-patch interpret-trailers mailinfo mailsplit merge-file merge-tree "
     "mergetool notes pack-objects range-diff reflog request-pull rerere show-ref "
     "subtree unpack-file upload-archive upload-pack whatchanged"},
    {Shows::anything, Reads::always, "grep"},
};

// Those that do the same as this one; null for what may be an alias.
const Subcommands* find_subcommand(std::string_view name) {
  // The answer points into the constant table, so callers may keep it, and its fields are shared
  // by the whole row.
  for (const Subcommands& alike : kSubcommands) {
    for (std::string_view rest = alike.names; !rest.empty();) {
      if (take_until(' ', rest) == name) return &alike;
    }
  }
  return nullptr;
}

// Whether options have "log" and the like show what has changed in files.
bool wants_patches(std::span<const ShellWord> arguments) {
  // The letters are case-sensitive: "-U" and "-W" widen what is shown around a change, and are as
  // good as "-p" here because they bring the patch with them.
  return has_option(
      arguments, "puULcW",
      {"patch", "patch-with-raw", "patch-with-stat", "unified", "binary", "cc", "dd", "check",
       "color-words", "word-diff", "function-context", "remerge-diff", "diff-merges", "ext-diff"});
}

// Whether "diff" or "show" only tells of changes, and shows nothing of what is in files.
bool only_names_changes(std::span<const ShellWord> arguments) {
  // Asking for a patch outweighs asking for a summary: "--stat" alone only names changes, but
  // "--stat -p" prints both, so it doesn't count.
  return !wants_patches(arguments) &&
         has_option(arguments, "", {"stat", "numstat", "shortstat", "name-only", "name-status"});
}

// What git says of objects, each in a line: "commit", "blob", or "HEAD~9 missing".
std::optional<std::string> kinds_of(std::string objects, const path& directory,
                                    const Surroundings& around) {
  // No objects is an answer too, an empty one. Only a git that gives no answer leads to nullopt,
  // which files_shown() takes as a sign that its list may not be whole.
  if (is_blank(objects)) return "";
  // A range holds two objects, and git reads one name from each line: "main..topic" is asked as
  // "main" and "topic".
  for (std::size_t dots = 0; (dots = objects.find("..", dots)) != objects.npos;) {
    objects.replace(dots, 2, "\n");
  }
  return around.git(directory, {"cat-file", "--batch-check=%(objecttype)"}, objects);
}

// What git says to the same command when it's to give only the names of files, old ones as well.
// Nothing when that can't be asked.
std::optional<std::string> names_of_shown(const GitCall& call, const Surroundings& around) {
  constexpr std::string_view kShow[] = {"diff",      "log",        "show",
                                        "diff-tree", "diff-index", "diff-files"};
  const auto& words = call.command.words;
  const bool is_grep = words[1].text == "grep";
  const bool is_stash = words[1].text == "stash" && words.size() > 2 && words[2].text == "show";
  // For "git stash show" the word "show" is part of the command, so what was given begins at word
  // 3. It is put back by hand further down, behind "stash".
  const std::span given = std::span(words).subspan(is_stash ? 3 : 2);
  // Names would begin with something else than the top of the repository.
  if (!is_grep && has_option(given, "", {"relative", "line-prefix"})) return std::nullopt;
  if ((!is_stash && !is_grep && !contains(kShow, words[1].text)) ||
      (is_grep && has_option(given, "O", {"open-files-in-pager"}))) {
    return std::nullopt;
  }
  // Whoever only asks doesn't write the index.
  std::vector<std::string> arguments = {"-c", "diff.autoRefreshIndex=false", "-c",
                                        "diff.relative=false", words[1].text};
  // Without this the question would be a bare "git stash" with options, which puts changes away
  // instead of showing them.
  if (is_stash) arguments.emplace_back("show");
  // A rename is told as one file gone and one new, so that the old name is listed as well. The
  // null characters of "-z" keep names with line breaks or quotes whole, and the last two options
  // keep git from starting programs for the comparison.
  for (const char* option : is_grep ? std::vector{"-l", "-z"}
                                    : std::vector{"--name-only", "-z", "--no-renames", "-r",
                                                  "--no-ext-diff", "--no-textconv"}) {
    arguments.emplace_back(option);
  }
  // It runs before anybody has allowed it, so it has to be one that only reads.
  GitCall log{.command = {.words = {{.text = "git"}, {.text = "log"}}}};
  // The words are tried as arguments of "log", which always reads, so that the options alone
  // decide; "diff-tree" or "stash show" would fail only_reads() by name. Just the text is copied,
  // not the marks of words that the shell has yet to fill in. files_shown() has returned before
  // this when there are such words.
  for (const ShellWord& word : given) {
    if (is_grep || word.text != "--graph") arguments.push_back(word.text);  // drawn beside names
    log.command.words.push_back({.text = word.text});
  }
  if (!log.only_reads()) return std::nullopt;
  // Elsewhere nobody takes from git the filters that a repository names.
  const bool compares = words[1].text.starts_with("diff") && !around.are_here();
  if (compares && names_programs("diff", call.directory, GitRunner::ours, around)) {
    return std::nullopt;
  }
  return around.git(call.directory, std::move(arguments));
}

// Whether "git clean" removes nothing.
bool only_tells_of_cleaning(std::span<const ShellWord> options) {
  // Asking git to be interactive or taking the dry run back cancels "-n" here, wherever it stands
  // among the options.
  return has_option(options, "n", {"dry-run"}) &&
         !has_option(options, "i", {"no-dry-run", "interactive"});
}

// Whether "git remote", "config", "stash" or "worktree" tells something, and changes nothing.
// Settings can hold keys, so only some are told.
bool only_tells(std::string_view subcommand, std::span<const ShellWord> arguments) {
  constexpr std::string_view kHarmless[] = {"user.",   "core.", "branch.",
                                            "remote.", "init.", "pull."};
  const std::string_view first = arguments.empty() ? "" : std::string_view(arguments[0].text);
  if (subcommand == "config") {
    if (first == "--get") arguments = arguments.subspan(1);
    // Just one argument may be left, since a second one would be a value to write: "--get
    // user.name" and "user.name" pass, "user.name somebody" doesn't. A key with another beginning
    // fails as well, although git would only print it.
    return arguments.size() == 1 && std::ranges::any_of(kHarmless, [&](std::string_view begin) {
             return arguments[0].text.starts_with(begin);
           });
  }
  // For "stash" and "worktree" the word "list" has to stand alone. Even a harmless option behind
  // it makes the answer no.
  if (subcommand != "remote") return arguments.size() == 1 && first == "list";
  return arguments.empty() || (arguments.size() == 1 && first == "-v") ||
         (arguments.size() == 2 && first == "get-url" && !arguments[1].text.starts_with('-'));
}

// Whether "git restore" leaves the files as they are.
bool only_unstages(const GitCall& call) {
  // With "--staged" alone git writes the index and leaves the working tree. Adding "--worktree"
  // makes it overwrite files after all.
  return call.subcommand() == "restore" && has_option(call.command.words, "S", {"staged"}) &&
         !has_option(call.command.words, "W", {"worktree"});
}

// To git "stage" is another word for "add".
bool adds_files(const GitCall& call) {
  return call.subcommand() == "add" || call.subcommand() == "stage";
}

// Whether it is a "git stash" that takes changes out of the working tree.
bool puts_changes_away(const GitCall& call) {
  constexpr std::string_view kOthers[] = {"list",  "show",  "pop",    "apply", "drop",
                                          "clear", "store", "create", "branch"};
  const auto& words = call.command.words;
  // A bare "git stash" puts changes away, and so does one with options, as in "git stash -u". So
  // whatever isn't one of the other forms counts, which takes in "push" as well as words unknown
  // here.
  return call.subcommand() == "stash" && (words.size() < 3 || !contains(kOthers, words[2].text));
}

// What stands behind "clean", "stash", "checkout" and the like.
struct GivenToGit {
  std::vector<ShellWord> options = {};  // without what they take: "-fdxe.env" is "-fdx"
  std::vector<std::string> taken = {};  // by those that name something
  // These stay as they were typed, relative to where the command runs. They and the revision are
  // filled in only when there are surroundings to look at.
  std::vector<std::string> paths = {};
  std::string revision = {};  // the first word that is no path
};

// Goes through the words once and tells options, their values, paths and a revision apart. Without
// surroundings it can't tell paths from revisions, so it passes over both and gives the options
// and what they take, which is all that options() needs.
GivenToGit sort_out(const GitCall& call, const Surroundings* around) {
  struct Taking {
    std::string_view subcommand, letters, name;
  };
  constexpr Taking kTaking[] = {{"clean", "e", "--exclude"},    {"commit", "mFCct", "--message"},
                                {"stash", "m", "--message"},    {"restore", "s", "--source"},
                                {"checkout", "bB", "--orphan"}, {"switch", "cC", "--create"}};
  // A subcommand that isn't listed gets an empty Taking: a search for no letters finds nothing and
  // an empty name is refused, so none of its options takes a word.
  const auto* const known = std::ranges::find(kTaking, call.subcommand(), &Taking::subcommand);
  const Taking taking = known == std::end(kTaking) ? Taking() : *known;
  GivenToGit given;
  const auto& words = call.command.words;
  bool is_behind_options = false;
  for (std::size_t i = 2; i < words.size(); ++i) {
    const std::string& text = words[i].text;
    if (is_behind_options || !text.starts_with('-') || text == "-") {
      if (!around) continue;
      // Like git, this takes a word for a path if something of that name exists. Behind "--", with
      // a leading colon or with a pattern it is one in any case, even if nothing is there.
      const bool is_path = is_behind_options || text.starts_with(':') ||
                           text.find_first_of("*?[") != text.npos ||
                           !around->look_at(call.directory / text, call.directory).real.empty();
      if (is_path) {
        given.paths.push_back(text);
      } else if (given.revision.empty()) {
        // A single "-" means the branch that was checked out before, which git also knows as
        // "@{-1}". Words after the first that are no paths either are dropped.
        given.revision = text == "-" ? "@{-1}" : text;
      }
      continue;
    }
    is_behind_options = text == "--";
    const bool is_long = text.starts_with("--");
    const std::size_t end = is_long ? text.find('=') : text.find_first_of(taking.letters, 1);
    // In a group of letters the first one that takes something ends the group: in "-amfix" for
    // "commit" that is the "m" at 2, so the option becomes "-a" and "fix" is taken. A letter such
    // as "f" in a message or pattern thus never looks like an option to the callers.
    const bool takes =
        is_long ? !taking.name.empty() && text.substr(0, end) == taking.name : end != text.npos;
    given.options.push_back(words[i]);
    if (!takes) continue;
    // For "--message" without "=" the end is npos, and the smaller number keeps the text whole.
    given.options.back().text.resize(std::min(end, text.size()));
    const bool is_next = end == text.npos || end + 1 == text.size();
    if (!is_next) {
      given.taken.push_back(text.substr(end + 1));
    } else if (i + 1 < words.size()) {
      // Skipping ahead keeps the value from being sorted as a path or a revision in the next
      // round: in "commit -m fix" the word "fix" belongs to the message.
      given.taken.push_back(words[++i].text);
    }
  }
  // For "restore" the revision is the value of "--source" and not a word of its own. If it is
  // given twice, the last one counts.
  if (call.subcommand() == "restore" && !given.taken.empty()) given.revision = given.taken.back();
  return given;
}

// Files that git ignores are no obstacle to it: those of the commit that it brings take their
// places. What it fetches first may have any.
std::vector<path> ignored_files_replaced(const path& top, const std::string& commit, bool fetches,
                                         const Surroundings& around) {
  std::vector<std::string> question = {"ls-files",           "-z",         "--others", "--ignored",
                                       "--exclude-standard", "--directory"};
  // If nothing is fetched, the commit is known, and the files that it has and HEAD lacks are
  // enough. Before a fetch nobody knows what will come, so all ignored files are asked for.
  if (!fetches) question = {"diff", "-z", "--name-only", "--diff-filter=A", "HEAD", commit, "--"};
  // A revision that begins with a dash would be read by git as an option of this very question.
  if (!fetches && (commit.empty() || commit.starts_with('-'))) return {};
  const auto names = around.git(top, std::move(question));
  std::vector<path> files;
  for (const std::string_view name : split_records(names ? *names : std::string_view())) {
    // With "--directory" git gives a wholly ignored directory as one name with a slash at its end.
    // Such names are left out, as they name no single file.
    if (!name.ends_with('/')) files.push_back(top / name);
  }
  std::vector<path> there;
  // The commit may bring files whose places are still empty. Only where a file stands now can one
  // be lost.
  for (const Surroundings::Place& place : around.look_at(files, top)) {
    if (place.is_file) there.push_back(place.file);
  }
  return there;
}

// Files in submodules that lose what nobody has committed there.
enum class InSubmodules { none, changed, new_too, all };
// For anything but "submodule" it takes a command that clears the whole tree and also
// "--recurse-submodules". For "submodule" the first word that is no option decides: "foreach" can
// run anything and counts as new_too even without force, while "update" and "deinit" clear
// something only when forced.
InSubmodules cleared_in_submodules(const GitCall& call, bool takes_all, bool is_forced) {
  using enum InSubmodules;
  // The arguments are cut off behind word 2, which has to exist for that.
  if (call.command.words.size() < 3) return none;
  const std::span given = std::span(call.command.words).subspan(2);
  if (call.subcommand() != "submodule") {
    return takes_all && has_option(given, "", {"recurse-submodules"}) ? changed : none;
  }
  // The command for "foreach" may be a single quoted word, such as "git clean -fdx", so the text
  // is searched instead of compared.
  const auto cleans = [](const ShellWord& it) { return it.text.find("clean") != it.text.npos; };
  for (const ShellWord& it : given) {
    if (it.text.starts_with('-')) continue;
    if (it.text == "foreach") return std::ranges::any_of(given, cleans) ? all : new_too;
    return !is_forced ? none : it.text == "update" ? changed : it.text == "deinit" ? all : none;
  }
  return none;
}

// "git branch" and "git tag" list names, or make and delete them.
bool only_lists(bool tags, std::span<const ShellWord> arguments) {
  constexpr std::string_view kListing[] = {"--list",     "--merged",      "--no-merged",
                                           "--contains", "--no-contains", "--points-at"};
  constexpr std::string_view kOfBranches[] = {
      "-a", "-r", "-v", "-vv", "-av", "-avv", "--all", "--remotes", "--verbose", "--show-current"};
  const auto lists = [&](std::string_view word) {
    return contains(kListing, word) || (tags && word == "-l");
  };
  // A bare word is a pattern only behind an option that asks for a list: "git tag -l v1" lists,
  // whereas "git tag v1" makes a tag.
  const bool takes_patterns = !arguments.empty() && lists(arguments[0].text);
  // Without arguments this is true, as it should be: "git branch" and "git tag" alone list names.
  return std::ranges::all_of(arguments, [&](const ShellWord& argument) {
    const std::string_view word = argument.text;
    return lists(word) || (!tags && contains(kOfBranches, word)) || word.starts_with("--sort=") ||
           word.starts_with("--format=") || (takes_patterns && !word.starts_with('-'));
  });
}

}  // namespace

// The view points into the words of this call, so it mustn't outlive them or a change to them.
std::string_view GitCall::subcommand() const {
  return command.words.size() > 1 ? std::string_view(command.words[1].text) : "";
}

bool GitCall::shows_changes() const {
  const Subcommands* const known = find_subcommand(subcommand());
  return known && known->shows == Shows::changes;
}

// A subcommand that the shell has yet to fill in isn't looked up as an alias. may_show_text()
// takes it for one that may show text.
bool GitCall::may_be_alias() const {
  return !subcommand().empty() && !command.words[1].is_unknown && !find_subcommand(subcommand());
}

// With "status -b" as the meaning, "git st src" becomes "git status -b" followed by "src"; with
// "!make" it becomes "make" and "src", and the mark is cut off. The meaning stays unquoted so that
// it is split into words again, but the arguments are quoted because the shell has already dealt
// with them. The call needs a subcommand, or there is no word 2 to begin from.
std::string GitCall::as_aliased(std::string_view meant) const {
  const bool is_line = meant.starts_with('!');
  std::string line = (is_line ? "" : "git ") + std::string(meant.substr(is_line));
  for (const ShellWord& word : std::span(command.words).subspan(2)) {
    line += " " + shell_quote(word.text);
  }
  return line;
}

std::vector<ShellWord> GitCall::options() const { return sort_out(*this, nullptr).options; }

// Whether the command may run another program or write a file through its options. What isn't
// known counts as doing so, and this early return also makes sure that there are two words to
// skip.
bool GitCall::does_more() const {
  const Subcommands* const known = find_subcommand(subcommand());
  if (!known) return true;
  const std::string_view name = subcommand();
  // The letters depend on the subcommand because they mean other things elsewhere: "-x" runs a
  // command in "rebase", but in "clean" it takes ignored files as well.
  const std::string_view runs = name == "grep"                           ? "O"
                                : name == "clone"                        ? "u"
                                : name == "rebase" || name == "difftool" ? "x"
                                                                         : "";
  const auto arguments = std::span(command.words).subspan(2);
  const bool shows = known->reads == Reads::always || known->shows != Shows::nothing;
  return (shows && has_option(arguments, "", {"output"})) ||
         (name == "clone" && has_option(arguments, "c", {"config"})) ||
         has_option(arguments, runs,
                    {"open-files-in-pager", "upload-pack", "receive-pack", "exec", "extcmd"});
}

// Looser than only_reads(): it goes by the subcommand alone and doesn't weigh options, so "git
// diff --output=x" looks but doesn't only read.
bool GitCall::looks() const {
  const Subcommands* const known = find_subcommand(subcommand());
  // These also merge and fetch.
  constexpr std::string_view kOthers[] = {"subtree", "request-pull"};
  return known && !contains(kOthers, subcommand()) &&
         (known->reads == Reads::always || known->shows == Shows::anything);
}

bool GitCall::only_reads() const {
  // The last five run what the settings of a repository name: for changes in submodules, for
  // merges, for the references of others, and as a viewer of manuals.
  constexpr std::string_view kDoMore[] = {
      "ext-diff", "textconv", "submodule", "remerge-diff", "diff-merges", "alternate-refs", "help"};
  const Subcommands* const known = find_subcommand(subcommand());
  if (!is_plain || !is_there || !known || known->reads == Reads::never || does_more()) return false;
  const auto arguments = std::span(command.words).subspan(2);
  // The shell may turn such a word into an option or into several words, so a check of the options
  // as they stand would prove nothing.
  const auto may_be_option = [](const ShellWord& word) {
    return word.is_unknown || word.may_be_more;
  };
  if (std::ranges::any_of(arguments, may_be_option) ||
      has_option(arguments, "", {std::begin(kDoMore), std::end(kDoMore)})) {
    return false;
  }
  if (subcommand() == "branch" || subcommand() == "tag") {
    return only_lists(subcommand() == "tag", arguments);
  }
  // options() has cut off the patterns by now. In "git clean -fenode" the pattern is "node", and
  // what is left is "-f"; with the whole word the "n" would pass for a dry run.
  if (subcommand() == "clean") return only_tells_of_cleaning(options());
  if (known->reads == Reads::in_some_forms) return only_tells(subcommand(), arguments);
  // With the changes it shows, it runs what the repository names for showing them.
  return subcommand() != "status" || !has_option(arguments, "v", {"verbose"});
}

// Gives the submodules that are checked out directly in this repository, not those inside them;
// files_cleared() goes deeper by itself. An entry of the index with mode 160000 is a submodule. To
// let sed work on whole entries, null characters and line breaks trade places before it and trade
// back after it.
std::vector<path> submodules_in(const path& directory, const Surroundings& around) {
  constexpr std::string_view kSubmodule = "160000 ";
  // Names may have several lines.
  const auto index =
      around.git(directory, {"ls-files", "--stage", "-z", ":/"}, {},
                 "| tr '\\0\\n' '\\n\\0' | sed -n '/^160000 /p' | tr '\\0\\n' '\\n\\0'");
  std::vector<path> found;
  for (const std::string_view entry : split_records(index ? *index : std::string_view())) {
    if (!entry.starts_with(kSubmodule)) continue;
    // The name stands behind the tab and is relative to the directory that was asked, so it may
    // begin with "../" when that lies below the top.
    path submodule = directory / entry.substr(entry.find('\t') + 1);
    // A submodule that was never checked out has no ".git" and so nothing of its own to lose.
    const bool is_there = !around.look_at(submodule / ".git", directory).real.empty();
    if (is_there) found.push_back(std::move(submodule));
  }
  return found;
}

// Gives nothing for a command that isn't git. Otherwise "git -C a -C b log" in /r becomes "git
// log" in /r/a/b: the options in front are taken out, and what they meant stays in directory,
// is_plain and is_there.
std::optional<GitCall> read_git_call(ShellCommand command, path directory) {
  constexpr std::string_view kHarmless[] = {"--no-pager", "--no-optional-locks"};
  constexpr std::string_view kShowAlike[] = {"-P", "-p", "--paginate"};
  constexpr std::string_view kTakeNext[] = {"-C",           "-c",           "--git-dir",
                                            "--work-tree",  "--namespace",  "--super-prefix",
                                            "--config-env", "--attr-source"};
  constexpr std::string_view kPush[] = {"send-pack", "http-push"};  // which "git push" starts
  auto& words = command.words;
  if (words.empty()) return std::nullopt;
  // "git-push" is the program behind "git push".
  const std::string name = program_name(words[0].text);
  if (name.starts_with("git-") && name.size() > 4) {
    words[0].text = "git";
    // The added word ends where the first one does, as both come from the same piece of the line.
    words.insert(words.begin() + 1, ShellWord{.text = name.substr(4), .end = words[0].end});
  } else if (name != "git") {
    return std::nullopt;
  }
  GitCall call;
  // Each round looks at word 1 again, because the option there is erased at the end of it, along
  // with its value if it takes one.
  while (words.size() > 1 && words[1].text.starts_with('-')) {
    const std::string option = words[1].text;
    const bool takes_next = contains(kTakeNext, option) && words.size() > 2;
    if (takes_next && option == "-C") {
      call.is_there &= !words[2].is_unknown && !words[2].may_be_more;
      // Several "-C" add up, and an absolute one replaces what came before, just as joining paths
      // does.
      directory /= words[2].text;
    } else {
      const bool is_harmless = contains(kHarmless, option);
      call.is_plain &= is_harmless;
      // "-c" changes settings but not the repository, so the call is no longer plain but still
      // there. An option such as "--git-dir" clears both, since the files then may not be those of
      // the directory.
      call.is_there &= is_harmless || option == "-c" || contains(kShowAlike, option);
    }
    words.erase(words.begin() + 1, words.begin() + (takes_next ? 3 : 2));
  }
  const bool pushes = words.size() > 1 && contains(kPush, words[1].text);
  if (pushes) words[1].text = "push";
  call.command = std::move(command);
  call.directory = std::move(directory);
  return call;
}

// Begins with the row of the subcommand and lets options decide where they matter: "git log" and
// "git stash show" are no, and with "-p" yes; "git diff" is yes, and with "--stat" no.
bool GitCall::may_show_text() const {
  const auto& words = command.words;
  const Subcommands* const known = find_subcommand(subcommand());
  // Aliases are judged by what they stand for; what only the shell knows may be any subcommand.
  if (!known) return words.size() > 1 && (words[1].is_unknown || words[1].may_be_more);
  if (known->shows == Shows::nothing) return false;
  const std::string& name = words[1].text;
  const std::span given = std::span(words).subspan(2);
  const bool tells_of_stash =
      name == "stash" && !given.empty() && (given[0].text == "list" || given[0].text == "show");
  if (name == "log" || name == "reflog" || tells_of_stash) return wants_patches(given);
  if (name == "diff") return !only_names_changes(given);
  if (known->shows != Shows::patches_if_asked) return true;  // "show" also shows files as they are
  if (name == "status") return has_option(given, "v", {"verbose"});
  return has_option(given, "", {"patch"}) || std::ranges::any_of(given, [](const ShellWord& word) {
           return word.text.starts_with("-p");  // behind other letters it may belong to a message
         });
}

// Narrows the given files to those that the command may show. It can only narrow by the paths
// behind "--", as a word before that may be a revision.
std::vector<path> GitCall::shown_among(std::vector<path> files, const Surroundings& around) const {
  const auto& words = command.words;
  if (!may_show_text() || (subcommand() == "show" && only_names_changes(words))) return {};
  const auto end = std::ranges::find(words, "--", &ShellWord::text);
  // The distance is 0 without "--" and 1 when nothing follows it. Either way git isn't held to any
  // paths, so all files stay.
  if (words.end() - end < 2) return files;
  const path from = around.look_at(directory, directory).real;
  std::vector<path> named;
  for (const ShellWord& word : std::span(end + 1, words.end())) {
    // Patterns and words with a colon can't be compared as plain paths. One of them is enough to
    // keep all files, because leaving one out wrongly is worse than keeping too many.
    if (word.is_unknown || word.text.find_first_of("*?[:") != word.text.npos) return files;
    // The empty part adds a slash at the end, and taking the parent removes it again, so that
    // "src", "src/" and "./src" all become /r/src and "." becomes /r.
    named.push_back((from / word.text / "").lexically_normal().parent_path());
  }
  std::erase_if(files, [&](const path& file) {
    return std::ranges::none_of(named, [&](const path& it) { return is_within(file, it); });
  });
  return files;
}

// Collects files from two sources: those that the words name, and, if commits or changes are to be
// shown, those that git names when asked. The list may hold files that don't exist; is_all tells
// whether it may lack some.
GitCall::Shown GitCall::files_shown(const Surroundings& around) const {
  const auto& words = command.words;
  if (!may_show_text()) return {};
  Shown shown{.is_all = is_there};
  const std::string& name = words[1].text;
  const bool is_blame = name == "blame" || name == "annotate";
  const auto top = around.top_of_tree(directory);
  std::string objects;
  bool is_behind_options = false, names_files = false;
  for (const ShellWord& word : std::span(words).subspan(2)) {
    const std::string_view text = word.text;
    // Any file can take the place of a pattern, also for an option of "blame".
    const bool may_be_another = is_blame && text.find_first_of("*?[{") != text.npos;
    shown.is_all &= !word.is_unknown && !word.may_be_more && !may_be_another;
    if (!is_behind_options && text.starts_with('-')) {
      is_behind_options = text == "--";
      continue;
    }
    // The revision given to "blame" gets in here as well, as one name too many, which does no harm
    // to a list that has to be complete.
    if (is_blame) shown.files.push_back(directory / text);
    if (is_behind_options || text.starts_with("../")) continue;  // no revision begins so
    // "HEAD:file" begins at the top, ":!file" leaves one out. ":/text" and "HEAD^{/text}" are
    // commits that say so.
    const std::size_t colon = text.rfind(':');
    // What has no file behind a colon goes to git as an object, one in each line, so that
    // kinds_of() can tell commits from blobs.
    if (colon == text.npos || text.starts_with(":/") || text.find("^{/") != text.npos) {
      objects += text;
      objects += '\n';
    } else if (!text.starts_with(":!") && !text.starts_with(":^") && !text.starts_with(":(")) {
      names_files = true;
      shown.files.push_back(directory / text.substr(colon + 1));
      // "HEAD:a.txt" begins at the top and "HEAD:./a.txt" at the directory, so both places are
      // listed.
      if (top) shown.files.push_back(*top / text.substr(colon + 1));
    }
  }
  // "blame" shows the file it is given, and a "show" with nothing but "HEAD:a.txt" and the like
  // shows just those, so there is nothing to ask git.
  const bool has_named_all = is_blame || (name == "show" && is_blank(objects) && names_files);
  if (!top || has_named_all || !shown.is_all) return shown;
  // A "blob" is what was in a file, without its name.
  const auto kinds = kinds_of(std::move(objects), directory, around);
  shown.is_all = kinds && kinds->find("blob\n") == kinds->npos;
  if (name == "cat-file") {
    // Long options such as "--batch" let "cat-file" read names of objects from its input, where
    // they can't be seen here. Single letters such as "-p" leave the words as they are.
    shown.is_all &= std::ranges::all_of(words, [](const ShellWord& word) {
      return !word.text.starts_with('-') || word.text.size() == 2;
    });
    return shown;
  }
  const bool only_names = name == "show" && only_names_changes(std::span(words).subspan(2));
  // When a commit before the first one is asked for, the command itself will fail and show nothing
  // more, so the names collected so far are enough.
  const bool fails = kinds && RE2::PartialMatch(*kinds, "HEAD[~^].* missing");
  if (!shown.is_all || only_names || fails) return shown;
  const auto changed = names_of_shown(*this, around);
  if (!changed) {
    shown.is_all = false;
    return shown;
  }
  // What tells of a commit stands in lines before the first name.
  for (const std::string_view record : split_records(*changed)) {
    // Without a line break rfind() gives npos, and adding 1 makes it 0, so the whole record is the
    // name.
    const std::string_view file = record.substr(record.rfind('\n') + 1);
    // Searches name the revision as well, and begin where they run.
    shown.files.push_back(name == "grep" ? directory / file.substr(file.find(':') + 1)
                                         : *top / file);
  }
  return shown;
}

// Makes a question whose answer lists the new files that "git add" would take, and leaves the
// asking to the caller. It is empty when the command adds none. "git add -f keys" becomes
// "ls-files -z --others --full-name -- keys".
std::vector<std::string> GitCall::question_of_added(bool is_repository_coming) const {
  if (!adds_files(*this)) return {};
  const std::span given = std::span(command.words).subspan(2);
  if (has_option(given, "u", {"update"})) return {};  // it only takes what git knows
  std::vector<std::string> question = {"ls-files", "-z", "--others", "--full-name"};
  // Where there is no repository yet, "ls-files" can't answer. A search for the empty pattern
  // without an index finds the files instead.
  if (is_repository_coming) question = {"grep", "--no-index", "-l", "-z", "-e", ""};
  // Ignored files are left out unless "--force" is given, since "git add" passes over them as
  // well.
  if (!has_option(given, "f", {"force"})) question.emplace_back("--exclude-standard");
  question.emplace_back("--");
  for (const ShellWord& word : given) {
    if (!word.text.starts_with('-')) question.push_back(word.text);
  }
  // If no path was given, the question is put to the whole tree from its top.
  if (question.back() == "--") question.emplace_back(":/");
  return question;
}

// Like question_of_added(), but also for files that git already knows and for "commit" and
// "stash". An "add --update" has no question of that kind and is answered further down with the
// comparison to HEAD.
std::vector<std::vector<std::string>> GitCall::questions_of_taken(
    const Surroundings& around) const {
  std::vector<std::string> added = question_of_added();
  if (!added.empty()) {
    // The option goes right behind "ls-files", ahead of the "--" after which it would be taken for
    // a path.
    added.insert(added.begin() + 1, "--modified");
    return {std::move(added)};
  }
  const bool stashes = puts_changes_away(*this), commits = subcommand() == "commit";
  if (!stashes && !commits && !adds_files(*this)) return {};
  const GivenToGit given = sort_out(*this, &around);
  // A plain commit takes what is in the index, hence "--cached". With "-a" or paths it takes files
  // from the working tree, so these are compared to HEAD: "commit -am fix" is sorted into "-a" and
  // the message, and asks for "HEAD".
  const bool takes_all =
      !commits || has_option(given.options, "a", {"all"}) || !given.paths.empty();
  std::vector<std::string> changed = {
      "-c",           "diff.relative=false",          "diff", "-z", "--name-only",
      "--no-renames", takes_all ? "HEAD" : "--cached"};
  if (!given.paths.empty()) {
    changed.emplace_back("--");
    changed.insert(changed.end(), given.paths.begin(), given.paths.end());
  }
  std::vector<std::vector<std::string>> questions = {std::move(changed)};
  if (stashes && has_option(given.options, "ua", {"include-untracked", "all"})) {
    questions.push_back({"ls-files", "-z", "--others", "--full-name"});
    // The question about untracked files was just added as the second one. "--all" takes ignored
    // files too, so only without it are they left out.
    if (!has_option(given.options, "a", {"all"})) questions[1].emplace_back("--exclude-standard");
  }
  return questions;
}

// Tells from the words alone, without asking git, which paths would be removed, written or filled
// with unknown files. The words stay as typed, and a revision as in "git checkout main a.txt" is
// listed among the written ones too.
GitCall::Changed GitCall::files_changed() const {
  Changed changed;
  const bool only_tells =
      has_option(command.words, "", {"check", "stat", "numstat", "summary", "cached"}) &&
      !has_option(command.words, "", {"apply"});
  // The names are inside the patch, so the whole directory counts. Options such as "--stat" make
  // "apply" only tell of it, until "--apply" turns that off again.
  if (subcommand() == "apply" && !only_tells) changed.filled = {{.text = "."}};
  const std::span given =
      std::span(command.words).subspan(std::min<std::size_t>(command.words.size(), 2));
  const bool removes_tree = subcommand() == "worktree" && !given.empty() &&
                            given[0].text == "remove" && has_option(given, "f", {"force"});
  const bool removes = subcommand() == "rm" || removes_tree, moves = subcommand() == "mv";
  const bool restores = subcommand() == "restore" || subcommand() == "checkout";
  // With "--cached" only the index changes and the files stay.
  if ((!removes && !moves && !restores) || has_option(command.words, "", {"cached"}) ||
      only_unstages(*this)) {
    return changed;
  }
  bool is_behind_options = false;
  for (const ShellWord& word : given.subspan(removes_tree ? 1 : 0)) {
    const bool is_option = word.text.starts_with('-') && !is_behind_options;
    is_behind_options |= word.text == "--";
    if (is_option) continue;
    (restores ? changed.written : changed.removed).push_back(word);
  }
  // The last word of "mv" is where things go: "mv a b dir" removes a and b and writes dir. A
  // single word names no target and stays among the removed.
  if (moves && changed.removed.size() > 1) {
    changed.written = {changed.removed.back()};
    changed.removed.pop_back();
  }
  return changed;
}

// Lists the files whose uncommitted contents would be lost: removed for those that go or are
// replaced though git doesn't keep them, written for those that git knows and sets back.
// Submodules come first, then ignored files in the way of a commit, then the tree itself. If git
// fails to answer about changes, is_all turns false.
GitCall::Cleared GitCall::files_cleared(const Surroundings& around) const {
  constexpr std::string_view kBringCommits[] = {"checkout", "switch",      "merge", "pull",
                                                "rebase",   "cherry-pick", "reset", "read-tree"};
  const std::string_view name = subcommand();
  const std::vector<ShellWord> options = this->options();
  const std::string_view first =
      command.words.size() > 2 ? std::string_view(command.words[2].text) : "";
  const bool cleans = name == "clean" && !only_tells_of_cleaning(options);
  const bool stashes = puts_changes_away(*this);
  const bool takes_all = stashes || (name == "reset" && has_option(options, "", {"hard"})) ||
                         ((name == "checkout" || name == "switch" || name == "checkout-index") &&
                          has_option(options, "f", {"force", "discard-changes"}));
  const bool restores = (name == "checkout" || name == "restore") && !only_unstages(*this);
  // Who says so twice means repositories in there as well.
  std::size_t forced = 0;
  for (const ShellWord& it : options) {
    const bool is_short = !it.text.starts_with("--");
    // Letters are counted one by one: "-ff" makes 2, and so do "-f --force" and "-fdf". The values
    // of options are already cut off, so an "f" in a pattern doesn't count.
    forced += it.text == "--force" ? 1 : is_short ? std::ranges::count(it.text, 'f') : 0;
  }
  Cleared cleared;
  const InSubmodules parts = cleared_in_submodules(*this, takes_all, forced > 0);
  std::set<path> seen;  // a repository may call a link back to itself a submodule
  // A lambda can't call itself by name, so it is handed to itself. The return type has to be
  // written out because it is used before the body is complete.
  const auto clear_parts = [&](const path& tree, const auto& clear_inner) -> void {
    using enum InSubmodules;
    // Comparing real paths ends the descent when a link leads back to a tree that was already
    // seen.
    if (!seen.insert(around.look_at(tree, directory).real).second) return;
    for (const path& part : submodules_in(tree, around)) {
      std::vector<std::string> others = {"ls-files", "-z", "--others"};
      // Only when everything goes, as with "clean" or "deinit", do ignored files count.
      if (parts != all) others.emplace_back("--exclude-standard");
      std::vector<std::vector<std::string>> questions = {
          {"-c", "diff.relative=false", "diff", "-z", "--name-only", "--no-renames", "HEAD"}};
      if (parts != changed) questions.push_back(std::move(others));
      for (std::vector<std::string>& it : questions) {
        const auto names = around.git(part, std::move(it));
        cleared.is_all &= names.has_value();
        for (const std::string_view file : split_records(names ? *names : std::string_view())) {
          if (!file.ends_with('/')) cleared.written.push_back(part / file);
        }
      }
      clear_inner(part, clear_inner);
    }
  };
  if (parts != InSubmodules::none && around.are_here()) clear_parts(directory, clear_parts);
  const bool unparks = name == "stash" && (first == "pop" || first == "apply");
  const bool brings = contains(kBringCommits, name) || unparks;
  if (!cleans && !takes_all && !restores && !brings) return cleared;
  const auto top = around.top_of_tree(directory);
  if (!top) return cleared;
  const GivenToGit words = sort_out(*this, &around);
  if (brings) {
    const bool is_latest = unparks && words.revision == first;
    cleared.removed = ignored_files_replaced(*top, is_latest ? "stash@{0}" : words.revision,
                                             name == "pull", around);
  }
  // A branch keeps what has changed.
  if (!cleans && !takes_all && (!restores || words.paths.empty())) return cleared;

  // Puts a question to git, held to the paths of the command if there are any, and adds the answer
  // to the given list. A single question without an answer is enough to make is_all false for
  // good.
  const auto ask = [&](const path& from, std::vector<std::string> question,
                       std::vector<path>& files) {
    if (!words.paths.empty()) question.emplace_back("--");
    question.insert(question.end(), words.paths.begin(), words.paths.end());
    const auto names = around.git(from, std::move(question));
    cleared.is_all &= names.has_value();
    for (const std::string_view file : split_records(names ? *names : std::string_view())) {
      // A slash at the end marks a directory, such as another repository, which git leaves alone.
      // Only a "clean" that is forced twice goes into it.
      if (file.ends_with('/') && (!cleans || forced < 2)) continue;
      // The question for "clean" doesn't ask for full names, so its answers begin at the
      // directory; the others begin at the top.
      files.push_back((name == "clean" ? directory : *top) / file);
    }
  };
  // "ls-files" lists only what lies below the place where it runs, so a stash of everything has to
  // ask from the top. Paths, however, are relative to where they were typed, and "clean" itself
  // begins at its directory.
  const path& from = words.paths.empty() && !cleans ? *top : directory;
  if (cleans || (stashes && has_option(options, "ua", {"include-untracked", "all"}))) {
    std::vector<std::string> others = {"ls-files", "-z", "--others"};
    if (!cleans) others.emplace_back("--full-name");
    // "-X" takes only ignored files. The standard rules stay in the question then, as they say
    // what is ignored.
    if (cleans && has_option(options, "X", {})) others.emplace_back("--ignored");
    const bool takes_ignored =
        cleans ? has_option(options, "x", {}) : has_option(options, "a", {"all"});
    if (!takes_ignored) others.emplace_back("--exclude-standard");
    for (const std::string& pattern : cleans ? words.taken : std::vector<std::string>()) {
      others.push_back("--exclude=" + pattern);
    }
    // Without "-d" git leaves untracked directories alone. This option makes git name one as
    // "build/" instead of each file in it, and ask() then passes over it.
    if (cleans && !has_option(options, "d", {}) && words.paths.empty()) {
      others.emplace_back("--directory");
    }
    ask(from, std::move(others), cleared.removed);
  }
  if (cleans) return cleared;
  // Comparing files may start a filter that the repository names. The question isn't put then, and
  // the list is marked as incomplete.
  if (!around.are_here() && names_programs("diff", directory, GitRunner::ours, around)) {
    cleared.is_all = false;
    return cleared;
  }
  std::vector<std::string> changes = {"-c", "diff.relative=false", "diff",
                                      "-z", "--name-only",         "--no-renames"};
  // What clears everything also drops staged changes, so the comparison is to HEAD. "git checkout
  // main -- a.txt" compares with main, and without a revision the comparison is to the index, from
  // which the files are then restored.
  if (takes_all) changes.emplace_back("HEAD");
  if (!takes_all && !words.revision.empty()) changes.push_back(words.revision);
  ask(from, std::move(changes), cleared.written);
  return cleared;
}

}  // namespace brask
