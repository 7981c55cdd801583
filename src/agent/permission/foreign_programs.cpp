#include "agent/permission/foreign_programs.h"

#include <re2/re2.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <ranges>
#include <vector>

#include "agent/permission/git_call.h"
#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "base/containers/add_once.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/git/trusted.h"
#include "base/process/cage.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

// Whether a repository, or one in it, has settings by which git runs programs or takes files from
// elsewhere, and neither the user nor the system has them. All are asked for at once: another
// machine is far away.
bool has_such_settings(const path& directory, GitRunner runner, const Surroundings& around,
                       int depth = 0) {
  const std::string about_files =
      "filter\\..*\\.(clean|process)|lfs\\.extension\\..*\\.clean|core\\.worktree";
  const std::string others =
      "|core\\.(fsmonitor|pager|sshcommand)|pager\\..*|diff\\.external|merge\\..*\\.driver|"
      "diff\\..*\\.(textconv|command)|gpg\\..*program|extensions\\.partialclone|"
      "remote\\..*\\.uploadpack";
  constexpr std::string_view kHarmless[] = {"", "true", "false", "git-lfs clean -- %f",
                                            "git-lfs filter-process"};
  const auto found = around.git(
      directory, {"config", "-z", "--show-scope", "--get-regexp",
                  "^(" + about_files + (runner == GitRunner::ours ? "" : others) + ")$"});
  if (!found || depth > 8) return true;  // an old git can't tell whose they are
  const auto records = split_records(*found);
  for (std::size_t i = 0; i + 1 < records.size(); i += 2) {
    std::string_view value = records[i + 1];
    const std::string_view name = take_until('\n', value);
    if ((records[i] != "local" && records[i] != "worktree") || contains(kHarmless, value)) continue;
    const auto git = around.are_here() ? nearest_repository(directory) : std::nullopt;
    const bool is_its_own = name == "core.worktree" && git && !is_of_another_tree(*git);
    if (!is_its_own) return true;
  }
  return std::ranges::any_of(submodules_in(directory, around), [&](const path& it) {
    return has_such_settings(it, runner, around, depth + 1);
  });
}

// Whether the shell may make another line of it than the one that was read, so that it does more.
bool may_shift(const ShellLine& line) {
  return std::ranges::any_of(line.commands, [](const ShellCommand& command) {
    return touched_by(command).value_or(Touched()).may_shift;
  });
}

// Whether only commands that do nothing else tell what the word is, such as "base64 -d". Who runs
// "$(npm prefix)/run" may run anything anyway.
bool may_be_any_words(const ShellWord& word, const ShellLine& line) {
  std::vector<std::string> sources = word.lines;
  for (const auto& [name, value] : line.variables) {
    if (word.text.find("$" + name) == word.text.npos) continue;
    sources.insert(sources.end(), value.lines.begin(), value.lines.end());
  }
  return word.is_open && std::ranges::any_of(sources, [](const std::string& it) {
           return std::ranges::none_of(read_line(it).commands, may_run_texts);
         });
}

// What the line itself has an alias stand for: by "-c", "git config", "--config-env" and variables.
std::vector<std::string> set_by(const ShellLine& line, std::string_view alias, const LineWalk& walk,
                                const path& place) {
  constexpr std::string_view kByVariable = "--config-env", kKey = "GIT_CONFIG_KEY_";
  std::vector<ShellCommand> commands = line.commands;
  for (const auto& [name, value] : line.variables) {
    if (name == "GIT_CONFIG_PARAMETERS") {
      std::ranges::move(read_line(value.text).commands, std::back_inserter(commands));
    }
    if (!name.starts_with(kKey)) continue;
    for (const ShellVariable& it : line.variables) {
      if (it.name != "GIT_CONFIG_VALUE_" + name.substr(kKey.size())) continue;
      commands.push_back({.words = {value, it.value}});
    }
  }
  std::vector<std::string> meant;
  for (const ShellCommand& command : commands) {
    for (std::size_t i = 0; i < command.words.size(); ++i) {
      ShellWord value = command.words[i];
      bool is_variable = i > 0 && command.words[i - 1].text == kByVariable;
      if (value.text.starts_with(std::string(kByVariable) + "=")) {
        is_variable = true;
        value.text.erase(0, kByVariable.size() + 1);
      }
      const std::size_t equals = value.text.find('=');
      if (!equal_ignoring_case(std::string_view(value.text).substr(0, equals), alias)) continue;
      if (equals != value.text.npos) {
        value.text.erase(0, equals + 1);
      } else if (i + 1 < command.words.size()) {
        value = command.words[i + 1];
      }
      if (is_variable) value = {.text = "$" + value.text, .is_unknown = true};
      for (const std::string& text : walk.texts_of(value, place)) {
        const bool is_known = !value.is_unknown || text.find('$') == text.npos;
        meant.push_back(is_known ? text : "!" + std::string(kAnyWords));
      }
    }
  }
  return meant;
}

}  // namespace

bool names_programs(std::string_view subcommand, const path& directory, GitRunner runner,
                    const Surroundings& around) try {
  // With these git looks at files of the working tree, and not only at what it has stored.
  constexpr std::string_view kLookAtFiles[] = {"status", "diff", "blame", "ls-files", "describe"};
  if (runner == GitRunner::others && around.are_here()) {
    return strange_part(directory, ItsPrograms::for_looks).has_value();
  }
  return (runner == GitRunner::others || contains(kLookAtFiles, subcommand)) &&
         has_such_settings(directory, runner, around);
} catch (const Failure&) {
  return true;  // git can't read what is there
}

std::vector<std::string> meant_by_aliases(const std::string& text, const path& directory,
                                          const Surroundings& around) {
  constexpr std::size_t kMost = 32;
  // Of the ways to have git know an alias that isn't read here, such as a file with settings.
  static const RE2 kSetsOthers("(?i)alias|git_config|include(if)?\\.|git/?config|home=");
  const ShellLine whole = read_line(text);
  const auto is_named = [](const ShellCommand& it) {
    return !it.words.empty() && it.words[0].is_unknown;
  };
  if (text.find("git") == text.npos && std::ranges::none_of(whole.commands, is_named)) return {};
  const bool sets_others = RE2::PartialMatch(text, kSetsOthers);
  const LineWalk said(whole, directory, around);  // also for what stands for a part of it
  std::vector<std::string> lines = {text};
  // What an alias stands for may have others in it.
  for (std::size_t i = 0; i < lines.size() && i < kMost; ++i) {
    const ShellLine line = read_line(lines[i]);
    LineWalk walk(line, directory, around);
    walk.run([&](const ShellCommand& command, const path& place) {
      for (std::string& it : said.lines_named(command, place)) {
        const std::size_t end = std::min(it.find(' '), it.size());
        const bool is_known = it.find('$') >= end;
        if (!is_known && !may_be_any_words(command.words[0], whole)) continue;
        if (!is_known) it.replace(0, end, kAnyWords);
        add_once(lines, std::move(it));
      }
      const auto git = walk.git_call(command, place);
      if (!git || !git->may_be_alias()) return false;
      const std::string setting = "alias." + std::string(git->subcommand());
      std::vector<std::string> meant = set_by(whole, setting, said, place);
      const auto known =
          around.git(git->is_there ? git->directory : place, {"config", "--get", setting});
      if (known && !is_blank(*known)) meant.emplace_back(trim(*known));
      if (!known || (meant.empty() && sets_others)) meant.push_back("!" + std::string(kAnyWords));
      for (const std::string& it : meant) add_once(lines, git->as_aliased(it));  // maybe itself
      return false;
    });
  }
  lines.erase(lines.begin());
  return lines;
}

bool is_held_to_looking(const ShellLine& line, const path& directory, GitRunner runner,
                        const Surroundings& around, bool rules_keep_files) {
  const bool is_caged = around.are_here() && runner == GitRunner::ours && Cage::exists();
  bool is_held = is_caged || !may_shift(line);
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto git = walk.git_call(command, place);
    if (!git || !is_held) return !is_held;
    // Git would show there what lies in another folder.
    const auto there = around.are_here() ? nearest_repository(git->directory) : std::nullopt;
    is_held = !there || !is_of_another_tree(*there);
    // In a cage programs do no more than look, but may look at what the rules keep.
    if (is_held && (!is_caged || rules_keep_files)) {
      is_held = git->is_there && !walk.is_anywhere() &&
                !names_programs(git->subcommand(), git->directory, runner, around);
    }
    return !is_held;
  });
  return is_held && !around.are_too_many();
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
