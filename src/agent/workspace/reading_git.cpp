#include "agent/workspace/reading_git.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <system_error>
#include <vector>

#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

constexpr auto contains = [](const auto& list, std::string_view text) {
  return std::ranges::find(list, text) != std::ranges::end(list);
};

// With these git looks at files of the working tree, and not only at what it has stored.
constexpr std::string_view kLookAtFiles[] = {"status", "diff", "blame", "ls-files", "describe"};

// And with these it shows what is in files, as they are or were.
constexpr std::string_view kShowChanges[] = {"diff", "log", "show", "blame"};

// Options of "diff", "log" and "blame" that don't change which files they show. The first ones have
// them tell no more than names and numbers.
constexpr std::string_view kTellOfChanges[] = {"--stat",      "--numstat",     "--shortstat",
                                               "--name-only", "--name-status", "--summary"};
constexpr std::string_view kKnownOptions[] = {
    "--cached", "--staged", "--oneline",   "--graph",        "--reverse", "--all", "-p",
    "--patch",  "--merges", "--no-merges", "--first-parent", "-w",        "-b"};
constexpr std::string_view kKnownWithValue[] = {
    "-U",        "--unified=", "--since=", "--until=",  "--after=", "--before=",
    "--author=", "--grep=",    "--date=",  "--format=", "--pretty="};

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

// Nothing when nobody can tell, and of other commands.
std::optional<ShownChanges> shown_changes(const SimpleCommand& command) {
  const CommandWord* subcommand = find_subcommand(command);
  if (!subcommand || !shows_changes(subcommand->text) || subcommand->text == "show") {
    return std::nullopt;  // that one also shows files as they are
  }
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

std::vector<path> files_changed_in(const SimpleCommand& command, const path& directory) {
  const CommandWord* subcommand = find_subcommand(command);
  const auto repository = git_directories(directory.lexically_normal());
  if (!subcommand || !repository || subcommand->text == "blame") return {};
  // In the same command with other options: only names come of it, of old files as well.
  std::vector<std::string> arguments = {subcommand->text, "--name-only", "-z", "--no-renames"};
  const CommandWord* const end = command.words.data() + command.words.size();
  for (const CommandWord* word = subcommand + 1; word != end; ++word) {
    // Git knows patterns for files as well.
    if (word->expands && word->text.find_first_of("$`{~") != word->text.npos) return {};
    arguments.push_back(word->text);
  }
  std::vector<path> files;
  try {
    const Output names =
        run_git(directory, std::move(arguments),
                {.foreign_filters = false, .shell_path = false, .time = std::chrono::seconds(10)});
    // What tells of a commit stands in lines before the first name.
    for (const std::string_view record : split_records(names.text)) {
      files.push_back(repository->top / record.substr(record.rfind('\n') + 1));
    }
  } catch (const Failure&) {
    return {};
  } catch (const std::system_error&) {
    return {};
  }
  return files;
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
