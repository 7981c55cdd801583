#include "agent/workspace/reading_git.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <system_error>
#include <vector>

#include "agent/workspace/command_safety.h"
#include "agent/workspace/reading_programs.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

// With these git looks at files of the working tree, and not only at what it has stored.
constexpr std::string_view kLookAtFiles[] = {"status", "diff", "blame", "ls-files", "describe"};

// And with these it shows what is in files, as they are or were.
constexpr std::string_view kShowChanges[] = {"diff", "log", "show", "blame"};

// Options of "diff", "log" and "blame" that don't change which files they show. The first ones have
// them tell no more than names and numbers.
constexpr std::string_view kTellOfChanges[] = {"--stat",      "--numstat",     "--shortstat",
                                               "--name-only", "--name-status", "--summary"};
constexpr std::string_view kKnownOptions[] = {
    "--cached",  "--staged",   "--oneline",     "--graph",         "--reverse",      "--all",
    "-p",        "--patch",    "--merges",      "--no-merges",     "--first-parent", "-w",
    "-b",        "--decorate", "--no-decorate", "--abbrev-commit", "--no-color",     "--tags",
    "--remotes", "--branches", "--topo-order",  "--date-order"};
constexpr std::string_view kKnownWithValue[] = {
    "-U",           "--unified=",   "--since=", "--until=",   "--after=",  "--before=",
    "--author=",    "--grep=",      "--date=",  "--format=",  "--pretty=", "--skip=",
    "--max-count=", "--committer=", "--color=", "--decorate="};

// These show nothing of what is in files. Some of them do when they are to work with patches.
constexpr std::string_view kShowNoText[] = {"am",
                                            "apply",
                                            "bisect",
                                            "branch",
                                            "check-ignore",
                                            "cherry-pick",
                                            "clean",
                                            "clone",
                                            "config",
                                            "count-objects",
                                            "describe",
                                            "fetch",
                                            "for-each-ref",
                                            "fsck",
                                            "gc",
                                            "help",
                                            "init",
                                            "lfs",
                                            "ls-files",
                                            "ls-remote",
                                            "ls-tree",
                                            "maintenance",
                                            "merge",
                                            "merge-base",
                                            "mv",
                                            "name-rev",
                                            "prune",
                                            "pull",
                                            "push",
                                            "rebase",
                                            "remote",
                                            "rev-list",
                                            "rev-parse",
                                            "revert",
                                            "rm",
                                            "shortlog",
                                            "sparse-checkout",
                                            "submodule",
                                            "switch",
                                            "symbolic-ref",
                                            "tag",
                                            "update-index",
                                            "update-ref",
                                            "version",
                                            "worktree"};
constexpr std::string_view kMayShowPatches[] = {"add",     "checkout", "commit", "reset",
                                                "restore", "stash",    "status"};

bool is_number(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// Where the subcommand stands in a line that classify_command_safety() has allowed.
const CommandWord* find_subcommand(const SimpleCommand& command) {
  if (command.words.empty() || program_name(command.words[0].text) != "git") return nullptr;
  const auto words = std::span(command.words).subspan(1);
  const auto found =
      std::ranges::find_if(words, [](const auto& word) { return !word.text.starts_with('-'); });
  return found == words.end() ? nullptr : &*found;
}

// Whether git, there, would hand files of the working tree to a program that the settings of the
// repository or of a submodule name, or take the working tree from among secrets. Filters that
// the user has set up for all repositories are his own.
bool hands_files_to_others(const path& directory, const SecretPlaces& secrets, int depth = 0) {
  constexpr std::string_view kSubmodule = "160000 ";
  if (depth > 8) return true;
  const auto ask_git = [&](std::vector<std::string> arguments) {
    return run_git(directory, std::move(arguments), {.shell_path = false}).text;
  };
  const std::string settings =
      ask_git({"config", "-z", "--show-scope", "--get-regexp",
               "^(filter\\..*\\.(clean|process)|lfs\\.extension\\..*\\.clean|core\\.worktree|"
               "blame\\.ignorerevsfile)$"});
  const auto records = split_records(settings);
  for (std::size_t i = 0; i + 1 < records.size(); i += 2) {
    if (records[i] != "local" && records[i] != "worktree") continue;
    const std::size_t name_end = std::min(records[i + 1].find('\n'), records[i + 1].size());
    const std::string_view name = records[i + 1].substr(0, name_end);
    const std::string_view value =
        records[i + 1].substr(std::min(name_end + 1, records[i + 1].size()));
    if (name == "core.worktree") {
      const std::string top = ask_git({"rev-parse", "--show-toplevel"});
      if (top.empty() || secrets.lie_below(trim(top)) || secrets.hold(trim(top))) return true;
    } else if (name == "blame.ignorerevsfile") {
      // Git tells of a line that is no commit.
      const path top = trim(ask_git({"rev-parse", "--show-toplevel"}));
      if (value.starts_with('~') || secrets.hold(top / value)) return true;
    } else if (!value.empty() && value != "git-lfs clean -- %f" &&
               value != "git-lfs filter-process") {
      return true;
    }
  }
  const std::string index = ask_git({"ls-files", "--stage", "-z", ":/"});
  return std::ranges::any_of(split_records(index), [&](std::string_view entry) {
    if (!entry.starts_with(kSubmodule)) return false;
    const path submodule = directory / entry.substr(entry.find('\t') + 1);
    std::error_code error;
    return std::filesystem::exists(submodule / ".git", error) &&
           hands_files_to_others(submodule, secrets, depth + 1);
  });
}

// What a command shows of changes.
struct ShownChanges {
  bool only_tells = false;  // of them, and not what is in files
  std::vector<std::string_view> revisions;
  std::span<const CommandWord> files;  // behind "--"
};

// Nothing when nobody can tell.
std::optional<ShownChanges> read_changes(const SimpleCommand& command,
                                         const CommandWord* subcommand) {
  ShownChanges shown{.only_tells = subcommand->text == "log"};
  bool shows_patches = subcommand->text == "blame";
  const CommandWord* const end = command.words.data() + command.words.size();
  const CommandWord* word = subcommand + 1;
  for (; word != end && word->text != "--"; ++word) {
    const std::string_view text = word->text;
    const auto begins = [&](std::string_view option) { return text.starts_with(option); };
    if (text == "-n") {  // takes the next word, whatever that is
      if (++word == end || !is_number(word->text)) return std::nullopt;
    } else if (!begins("-")) {
      shown.revisions.push_back(text);
    } else if (contains(kTellOfChanges, text)) {
      shown.only_tells = true;
    } else if (!is_number(text.substr(begins("-n") ? 2 : 1)) && !contains(kKnownOptions, text) &&
               !std::ranges::any_of(kKnownWithValue, begins)) {
      return std::nullopt;
    }
    shows_patches |= text == "-p" || text == "--patch" || begins("-U") || begins("--unified=");
  }
  shown.only_tells &= !shows_patches;
  if (word != end) shown.files = {word + 1, end};
  return shown;
}

// The same, and nothing of other commands.
std::optional<ShownChanges> shown_changes(const SimpleCommand& command) {
  const CommandWord* subcommand = find_subcommand(command);
  if (!subcommand || !shows_changes(subcommand->text) || subcommand->text == "show") {
    return std::nullopt;  // that one also shows files as they are
  }
  return read_changes(command, subcommand);
}

// Other objects, such as "HEAD:file", would be shown as they are.
bool is_commits(std::string_view range, const path& directory) {
  while (!range.empty()) {
    const std::size_t dots = std::min(range.find(".."), range.size());
    const std::string name(range.substr(0, dots));
    range.remove_prefix(dots);
    range.remove_prefix(std::min(range.find_first_not_of('.'), range.size()));
    const auto found = [&] {
      return run_git(directory, {"rev-parse", "-q", "--verify", name + "^{commit}"}).text;
    };
    if (!name.empty() && is_blank(found())) return false;
  }
  return true;
}

// Whether one of the objects, each in a line, is what was in a file, without its name.
bool names_file_contents(const path& directory, std::string objects) {
  for (std::size_t dots = 0; (dots = objects.find("..", dots)) != objects.npos;) {
    objects.replace(dots, 2, "\n");
  }
  const std::string kinds = run_git(directory, {"cat-file", "--batch-check=%(objecttype)"},
                                    {.foreign_filters = false,
                                     .input = std::move(objects),
                                     .shell_path = false,
                                     .time = std::chrono::seconds(10)})
                                .text;
  return ("\n" + kinds).find("\nblob\n") != std::string::npos;
}

// What git says to the same command when it's to give only the names of files, old ones as well.
// Nothing when that can't be asked.
std::optional<std::string> names_of_shown(const GitCall& call) {
  constexpr std::string_view kShow[] = {"diff",      "log",        "show",
                                        "diff-tree", "diff-index", "diff-files"};
  const auto& words = call.command.words;
  const bool is_grep = words[1].text == "grep";
  const bool is_stash = words[1].text == "stash" && words.size() > 2 && words[2].text == "show";
  const std::span given = std::span(words).subspan(is_stash ? 3 : 2);
  if ((!is_stash && !is_grep && !contains(kShow, words[1].text)) ||
      (is_grep && has_option(given, "O", {"open-files-in-pager"}))) {
    return std::nullopt;
  }
  std::vector<std::string> arguments = {words[1].text};
  if (is_stash) arguments.emplace_back("show");
  for (const char* option :
       is_grep ? std::vector{"-l", "-z"} : std::vector{"--name-only", "-z", "--no-renames"}) {
    arguments.emplace_back(option);
  }
  // It runs before anybody has allowed it, so it has to be one that only reads.
  std::string line = "git log ";
  for (const CommandWord& word : given) {
    arguments.push_back(word.text);
    line += shell_quote(word.text) + " ";
  }
  if (classify_command_safety(line) != CommandSafety::read_only) return std::nullopt;
  const Output output =
      run_git(call.directory, std::move(arguments),
              {.foreign_filters = false, .shell_path = false, .time = std::chrono::seconds(10)});
  const bool has_found_nothing = is_grep && output.errors.empty();
  if (!output.status.success() && !has_found_nothing) return std::nullopt;
  return output.text;
}

bool is_no_kept_file(const CommandWord& word, const path& directory, const SecretPlaces& secrets) {
  const path place = directory / word.text;
  std::error_code error;
  return !word.expands && word.text.find_first_of(":*?[\\~") == word.text.npos &&
         !std::filesystem::is_directory(place, error) && !secrets.hold(place);
}

}  // namespace

std::optional<std::string_view> git_subcommand(const SimpleCommand& command) {
  const CommandWord* const found = find_subcommand(command);
  return found ? std::optional<std::string_view>(found->text) : std::nullopt;
}

bool shows_changes(std::string_view subcommand) { return contains(kShowChanges, subcommand); }

std::optional<GitCall> read_git_call(SimpleCommand command, path directory) {
  constexpr std::string_view kHarmless[] = {"--no-pager", "-P", "-p", "--paginate",
                                            "--no-optional-locks"};
  auto& words = command.words;
  if (words.empty() || program_name(words[0].text) != "git") return std::nullopt;
  GitCall call;
  while (words.size() > 1 && words[1].text.starts_with('-')) {
    const std::string option = words[1].text;
    const bool takes_next = (option == "-C" || option == "-c") && words.size() > 2;
    if (takes_next && option == "-C") {
      call.is_there &= !words[2].expands;
      directory /= words[2].text;
    } else if (!takes_next && !contains(kHarmless, option)) {
      call.is_there = false;
    }
    words.erase(words.begin() + 1, words.begin() + (takes_next ? 3 : 2));
  }
  call.command = std::move(command);
  call.directory = std::move(directory);
  return call;
}

bool GitCall::may_show_text() const {
  const auto& words = command.words;
  if (words.size() < 2 || contains(kShowNoText, words[1].text)) return false;
  const std::span given = std::span(words).subspan(2);
  const bool is_stash = words[1].text == "stash" && !given.empty();
  if (words[1].text == "reflog" || (is_stash && given[0].text == "list")) {
    SimpleCommand log = command;  // which gets the options of both
    log.words[1].text = "log";
    return !only_tells_of_changes(log);
  }
  if (!contains(kMayShowPatches, words[1].text)) return !only_tells_of_changes(command);
  if (words[1].text == "status") return has_option(given, "v", {"verbose"});
  const bool shows_stash = is_stash && given[0].text == "show";
  return has_option(given, "", {"patch"}) ||
         std::ranges::any_of(
             given,
             [&](std::string_view text) {
               return text.starts_with("-p") ||  // behind other letters it may belong to a message
                      (shows_stash && text.starts_with('-') && !contains(kTellOfChanges, text));
             },
             &CommandWord::text);
}

GitCall::Shown GitCall::files_shown() const {
  const auto& words = command.words;
  if (!may_show_text()) return {};
  Shown shown{.is_all = is_there};
  const std::string& name = words[1].text;
  const bool is_blame = name == "blame" || name == "annotate";
  const auto repository = git_directories(directory.lexically_normal());
  std::string objects;
  bool is_behind_options = false;
  for (const CommandWord& word : std::span(words).subspan(2)) {
    const std::string_view text = word.text;
    shown.is_all &= !word.expands;
    if (!is_behind_options && text.starts_with('-')) {
      is_behind_options = text == "--";
      continue;
    }
    std::error_code error;
    const path place = directory / text;
    if (is_blame || std::filesystem::is_regular_file(place, error)) shown.files.push_back(place);
    if (is_behind_options) continue;
    // "HEAD:file" begins at the top, ":!file" leaves one out.
    const std::size_t colon = text.rfind(':');
    if (colon == text.npos) {
      objects += text;
      objects += '\n';
    } else if (!text.starts_with(":!") && !text.starts_with(":^") && !text.starts_with(":(")) {
      shown.files.push_back(directory / text.substr(colon + 1));
      if (repository) shown.files.push_back(repository->top / text.substr(colon + 1));
    }
  }
  if (!repository || is_blame || !shown.is_all) return shown;
  try {
    shown.is_all = !names_file_contents(directory, std::move(objects));
    if (name == "cat-file") {
      shown.is_all &= std::ranges::all_of(words, [](const CommandWord& word) {
        return !word.text.starts_with('-') || word.text.size() == 2;
      });
      return shown;
    }
    const auto changes = name == "show" ? read_changes(command, &words[1]) : std::nullopt;
    if (!shown.is_all || (changes && changes->only_tells)) return shown;
    const auto changed = names_of_shown(*this);
    if (!changed) {
      shown.is_all = false;
      return shown;
    }
    // What tells of a commit stands in lines before the first name.
    for (const std::string_view record : split_records(*changed)) {
      const std::string_view file = record.substr(record.rfind('\n') + 1);
      // Searches name the revision as well, and begin where they run.
      shown.files.push_back(name == "grep" ? directory / file.substr(file.find(':') + 1)
                                           : repository->top / file);
    }
  } catch (const Failure&) {
    shown.is_all = false;
  } catch (const std::system_error&) {
    shown.is_all = false;
  }
  return shown;
}

bool git_does_more_than_read(std::string_view subcommand, const path& directory,
                             const SecretPlaces& secrets) {
  if (secrets.may_be_anywhere() && shows_changes(subcommand)) return true;
  if (!contains(kLookAtFiles, subcommand)) return false;
  try {
    return hands_files_to_others(directory, secrets);
  } catch (const std::system_error&) {
    return true;  // there is no git, or no such directory
  }
}

std::string_view script_before_git(std::string_view subcommand) {
  // What hands_files_to_others() looks for, but that submodules are always suspicious.
  constexpr std::string_view kNamesNoPrograms = R"sh(
! git config --local --includes --get-regexp \
  '^(filter\..*\.(clean|process)|lfs\.extension\..*\.clean|core\.worktree|blame\.ignorerevsfile|extensions\.worktreeconfig)$' |
  grep -qv '^[^ ]* git-lfs \(clean -- %f\|filter-process\)$' &&
! git ls-files --stage :/ | grep -q '^160000 ')sh";
  return contains(kLookAtFiles, subcommand) ? kNamesNoPrograms : "";
}

bool only_tells_of_changes(const SimpleCommand& command) {
  const auto shown = shown_changes(command);
  return shown && shown->only_tells;
}

bool shows_nothing_kept(const SimpleCommand& command, const path& directory,
                        const SecretPlaces& secrets) {
  const auto shown = shown_changes(command);
  return shown && (shown->only_tells ||
                   (!shown->files.empty() &&
                    std::ranges::all_of(shown->revisions,
                                        [&](auto it) { return is_commits(it, directory); }) &&
                    std::ranges::all_of(shown->files, [&](const CommandWord& file) {
                      return is_no_kept_file(file, directory, secrets);
                    })));
}

std::string without_foreign_programs(std::string line) {
  line = trim(line);
  const auto pipelines = read_command_line(line);
  if (!pipelines) return line;
  // From the end, so that the places of the others stay.
  for (const CommandPipeline& pipeline : std::views::reverse(*pipelines)) {
    for (const SimpleCommand& command : std::views::reverse(pipeline)) {
      const CommandWord* subcommand = find_subcommand(command);
      if (subcommand && shows_changes(subcommand->text)) {
        line.insert(subcommand->end, " --no-ext-diff --no-textconv");
      }
    }
  }
  return line;
}

void forbid_foreign_programs(Environment& environment) {
  static const GitSettings kSettings = {
      {"core.fsmonitor", "false"},
      // A directory of a repository can look like a repository itself, with settings of its own.
      {"safe.bareRepository", "explicit"},
      {"core.hooksPath", "/dev/null"},
      {"diff.autoRefreshIndex", "false"},  // it would write the index
      // Changes in submodules and those of merges would be shown with programs of theirs.
      {"diff.submodule", "short"},
      {"log.diffMerges", "separate"},
      {"gpg.program", "false"},
      {"gpg.openpgp.program", "false"},
      {"gpg.x509.program", "false"},
      {"gpg.ssh.program", "false"}};
  add_settings(environment, kSettings);
  environment["GIT_OPTIONAL_LOCKS"] = "0";  // nothing is written, so no hook hears of it
  environment["GIT_NO_LAZY_FETCH"] = "1";
  environment.erase("CDPATH");  // "cd" would go elsewhere
}

}  // namespace brask
