#include "agent/permission/foreign_programs.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <system_error>
#include <vector>

#include "agent/permission/git_call.h"
#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "base/containers/add_once.h"
#include "base/files/canonical_text.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/process/cage.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

// With these git looks at files of the working tree, and not only at what it has stored.
constexpr std::string_view kLookAtFiles[] = {"status", "diff", "blame", "ls-files", "describe"};

struct GitSetting {
  std::string name, value;

  // Whether it counts only when git looks at files of the working tree.
  bool is_about_files() const {
    return name.starts_with("filter.") || name.starts_with("lfs.") || name == "core.worktree" ||
           name == "blame.ignorerevsfile";
  }
};

// The settings by which git runs programs, or takes files from elsewhere, as far as the repository
// itself has them, and neither the user nor the system. Nothing when git is too old to tell whose
// they are. All at once: another machine is far away.
std::optional<std::vector<GitSetting>> settings_of_repository(const path& directory,
                                                              const Surroundings& around) {
  const auto found = around.git(
      directory,
      {"config", "-z", "--show-scope", "--get-regexp",
       "^(filter\\..*\\.(clean|process)|lfs\\.extension\\..*\\.clean|"
       "core\\.(worktree|fsmonitor|hookspath|pager|sshcommand)|blame\\.ignorerevsfile|"
       "pager\\..*|log\\.diffmerges|diff\\.external|diff\\..*\\.(textconv|command)|gpg\\..*program|"
       "extensions\\.partialclone|remote\\..*\\.(uploadpack|promisor))$"});
  if (!found) return std::nullopt;
  const auto records = split_records(*found);
  std::vector<GitSetting> settings;
  for (std::size_t i = 0; i + 1 < records.size(); i += 2) {
    if (records[i] != "local" && records[i] != "worktree") continue;
    std::string_view value = records[i + 1];
    const std::string_view name = take_until('\n', value);
    settings.push_back({std::string(name), std::string(value)});
  }
  return settings;
}

// Whether that holds for the repository of a directory, or for one of its submodules.
bool any_repository(const path& directory, const Surroundings& around, const auto& holds,
                    int depth = 0) {
  return depth > 8 || holds(directory) ||
         std::ranges::any_of(submodules_in(directory, around), [&](const path& it) {
           return any_repository(it, around, holds, depth + 1);
         });
}

// Whether git, there, would hand files of the working tree to a program that the settings of the
// repository name, or take the working tree from among secrets. Filters that the user has set up
// for all repositories are his own.
bool hands_files_to_others(const path& directory, const std::vector<GitSetting>& settings,
                           const SecretPlaces& secrets, const Surroundings& around) {
  for (const GitSetting& it : settings) {
    const auto& [name, value] = it;
    if (!it.is_about_files()) continue;
    if (name == "core.worktree" || name == "blame.ignorerevsfile") {
      const auto git = named_directories(directory.lexically_normal());
      if (!around.are_here() || !git) return true;
      // Git tells of a line in that file that is no commit.
      const bool is_file = name == "blame.ignorerevsfile";
      const path top = canonical_text(is_file ? git->top : git->own / value);
      if (is_file ? value.starts_with('~') || secrets.hold(top / value)
                  : secrets.lie_below(top) || secrets.hold(top)) {
        return true;
      }
    } else if (!value.empty() && value != "git-lfs clean -- %f" &&
               value != "git-lfs filter-process") {
      return true;
    }
  }
  return false;
}

// The settings of a repository by which git runs programs unless somebody has switched them off,
// and the hook that hears of each look at the working tree.
bool runs_programs_of_its_own(const path& directory, const std::vector<GitSetting>& settings,
                              const Surroundings& around) {
  // What such a repository lacks is fetched in ways that it names itself.
  const auto names_program = [](const GitSetting& it) {
    // Merges are done once more to show them so, by programs that the project may name.
    if (it.name == "log.diffmerges") return it.value.starts_with('r');
    if (it.name == "core.hookspath") return it.value.starts_with('~');
    return !it.is_about_files() && it.value != "false" &&
           (it.value != "true" || it.name.ends_with(".promisor"));
  };
  if (std::ranges::any_of(settings, names_program)) return true;
  const auto shared = around.git(directory, {"rev-parse", "--git-common-dir"});
  if (!shared) return false;  // git finds no repository there
  path hooks = directory / shared->substr(0, shared->rfind('\n')) / "hooks";
  for (const GitSetting& it : settings) {
    if (it.name != "core.hookspath") continue;
    hooks = around.top_of_tree(directory).value_or(directory) / it.value;
  }
  const auto hook = around.look_at(hooks / "post-index-change", directory);
  return hook.is_of_process || !hook.real.empty();
}

// Whether the shell may make another line of it than the one that was read, so that it does more.
bool may_shift(const ShellLine& line) {
  return std::ranges::any_of(line.commands, [](const ShellCommand& command) {
    return touched_by(command).value_or(Touched()).may_shift;
  });
}

}  // namespace

bool names_programs(std::string_view subcommand, const path& directory, const SecretPlaces& secrets,
                    GitRunner runner, const Surroundings& around) {
  const bool is_others = runner == GitRunner::others;
  const bool looks_at_files = contains(kLookAtFiles, subcommand);
  return (is_others || looks_at_files) && any_repository(directory, around, [&](const path& it) {
           const auto settings = settings_of_repository(it, around);
           return !settings || (is_others && runs_programs_of_its_own(it, *settings, around)) ||
                  (looks_at_files && hands_files_to_others(it, *settings, secrets, around));
         });
}

std::vector<std::string> meant_by_aliases(const std::string& text, const path& directory,
                                          const Surroundings& around) {
  constexpr std::size_t kMost = 32;
  if (text.find("git") == text.npos) return {};
  // Who sets one in the line itself may mean anything, and so may git where it doesn't answer.
  const bool sets_any = text.find("alias.") != text.npos;
  std::vector<std::string> lines = {text};
  // What an alias stands for may have others in it.
  for (std::size_t i = 0; i < lines.size() && i < kMost; ++i) {
    const ShellLine line = read_line(lines[i]);
    LineWalk walk(line, directory, around);
    walk.run([&](const ShellCommand& command, const path& place) {
      const auto git = walk.git_call(command, place);
      if (!git || !git->is_there || !git->may_be_alias()) return false;
      const std::string setting = "alias." + std::string(git->subcommand());
      const auto known =
          sets_any ? std::nullopt : around.git(git->directory, {"config", "--get", setting});
      const std::string meant(trim(known ? std::string_view(*known) : "!$ALIAS"));
      if (!meant.empty()) add_once(lines, git->as_aliased(meant));  // it may stand for itself
      return false;
    });
  }
  lines.erase(lines.begin());
  return lines;
}

std::vector<GitRun> runs_of_git(const ShellLine& line, const path& directory,
                                const Surroundings& around) {
  std::vector<GitRun> runs;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    if (const auto git = walk.git_call(command, place)) {
      const bool is_known = git->is_there && !walk.is_anywhere();
      runs.push_back({std::string(git->subcommand()), is_known ? git->directory : path()});
    }
    return false;
  });
  return runs;
}

bool is_held_to_looking(const ShellLine& line, const path& directory, const SecretPlaces& secrets,
                        GitRunner runner, const Surroundings& around, bool rules_keep_files) {
  const bool is_caged = around.are_here() && runner == GitRunner::ours && Cage::exists();
  const auto runs = runs_of_git(line, directory, around);
  // Git would show there what lies in another folder.
  const bool is_elsewhere = is_caged && std::ranges::any_of(runs, [](const GitRun& run) {
                              const auto git = nearest_repository(run.directory);
                              return git && is_of_another_tree(*git);
                            });
  if (is_elsewhere) return false;
  // In a cage programs do no more than look, but may look at what the rules keep.
  if (is_caged && !rules_keep_files) return true;
  if (!is_caged && may_shift(line)) return false;
  return !around.are_too_many() && std::ranges::none_of(runs, [&](const GitRun& run) {
    return run.directory.empty() ||
           names_programs(run.subcommand, run.directory, secrets, runner, around);
  });
}

std::string without_foreign_programs(std::string text) {
  text = trim(text);
  ShellLine line = read_line(text);
  if (!line.is_clear) return text;
  // From the end, so that the places of the others stay.
  for (ShellCommand& command : std::views::reverse(line.commands)) {
    const auto git = read_git_call(std::move(command), {});
    if (git && git->shows_changes()) {
      text.insert(git->command.words[1].end, " --no-ext-diff --no-textconv");
    }
  }
  return text;
}

void forbid_foreign_programs(Environment& environment) {
  static const GitSettings kSettings = {
      // A directory of a repository can look like a repository itself, with settings of its own.
      {"safe.bareRepository", "explicit"},
      {"diff.autoRefreshIndex", "false"},  // it would write the index
      // Changes of merges would be shown with programs of theirs.
      {"log.diffMerges", "separate"}};
  add_settings(environment, kOnlyLooking);
  add_settings(environment, kSettings);
  environment["GIT_OPTIONAL_LOCKS"] = "0";     // nothing is written, so no hook hears of it
  environment["GIT_ALLOW_PROTOCOL"] = "none";  // nor fetched
  environment.erase("CDPATH");                 // "cd" would go elsewhere
}

}  // namespace brask
