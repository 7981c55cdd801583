#include "agent/workspace/reading_command.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <ranges>
#include <set>
#include <span>
#include <system_error>
#include <vector>

#include "agent/workspace/command_words.h"
#include "agent/workspace/secret_places.h"
#include "base/async/cancel.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;
using Words = std::span<const CommandWord>;

constexpr auto contains = [](const auto& list, std::string_view text) {
  return std::ranges::find(list, text) != std::ranges::end(list);
};

// These tell what files are called, and never what is in them.
constexpr std::string_view kTellNames[] = {
    "ls",    "dir",    "pwd",      "stat", "df",           "realpath", "readlink", "which",
    "where", "uname",  "whoami",   "id",   "printenv",     "env",      "true",     "false",
    "echo",  "printf", "basename", "cd",   "set-location", "dirname"};

// What has to be known of the others.
struct Reader {
  std::string_view program;
  bool takes_pattern = false;  // before the files, or behind an option that ends with "e"
  std::string_view recursive;  // the letters of options that search directories
  std::string_view follows;    // and of those that follow links there
};
constexpr Reader kReaders[] = {{"grep", true, "rRd", "R"},  {"egrep", true, "rRd", "R"},
                               {"fgrep", true, "rRd", "R"}, {"rg", true, "", "L"},
                               {"sed", true, "", ""},       {"git", false, "", ""}};

// Most programs take the beginning of a long name for the whole.
bool has_option(Words words, std::string_view letters,
                std::initializer_list<std::string_view> names) {
  return std::ranges::any_of(words, [&](const CommandWord& word) {
    const std::string_view option = std::string_view(word.text).substr(0, word.text.find('='));
    if (!option.starts_with('-')) return false;
    if (!option.starts_with("--")) return option.find_first_of(letters, 1) != option.npos;
    return option != "--" && std::ranges::any_of(names, [&](std::string_view name) {
             return name.starts_with(option.substr(2));
           });
  });
}

bool contains_word(Words words, std::string_view text) {
  return std::ranges::find(words, text, &CommandWord::text) != words.end();
}

// Only letters that take no value in any of the programs may stand before the "e".
bool expects_expression(std::string_view option) {
  return option.size() > 1 && option[0] == '-' && option.ends_with('e') &&
         option.substr(1, option.size() - 2).find_first_not_of("invwlcHoqsx") == option.npos;
}

// Whether a path leads through the entry of a process in /proc. "/proc/self" and its directory
// are others for the command than for us.
bool leads_through_process(const path& whole, int links = 0) {
  path walked;
  for (const path& name : whole) {
    const bool is_process =
        walked == "/proc" && (name.native().find("self") != std::string::npos ||
                              (name.native()[0] >= '0' && name.native()[0] <= '9'));
    if (is_process) return true;
    walked /= name;
    std::error_code error;
    const path target = std::filesystem::read_symlink(walked, error);
    if (error) continue;
    if (links == 40 || leads_through_process(walked.parent_path() / target, links + 1)) return true;
  }
  return false;
}

class Reach {
 public:
  explicit Reach(path directory) : directory_(std::move(directory)) {}

  const path& directory() const { return directory_; }

  // When the command changes the directory.
  void follow(const SimpleCommand& command) {
    const std::string name = program_name(command.words[0].text);
    if (name != "cd" && name != "set-location") return;
    const CommandWord word = command.words.size() > 1 ? command.words[1] : CommandWord{.text = "~"};
    const auto entered = place_of(word, word.text);
    if (entered && !entered->is_pattern && !leads_through_process(entered->path)) {
      directory_ = entered->path;
    } else {
      is_anywhere_ = true;
    }
  }

  bool may_show_secrets(const SimpleCommand& command) const {
    const std::string name = program_name(command.words[0].text);
    if (contains(kTellNames, name)) return false;
    if (is_anywhere_) return true;

    Words words = Words(command.words).subspan(1);
    const auto* known = std::ranges::find(kReaders, name, &Reader::program);
    const Reader reader = known == std::end(kReaders) ? Reader{} : *known;
    const bool is_rg = name == "rg";
    const bool is_recursive =
        is_rg ||
        has_option(words, reader.recursive, {"recursive", "dereference-recursive", "directories"});
    // Files that name files, and programs in an argument that open some themselves.
    if (has_option(words, "", {"files0-from"})) return true;
    if (name == "jq" || name == "yq") {
      for (const char* opens : {"import", "include", "load"}) {
        if (std::ranges::any_of(
                words, [&](const auto& it) { return it.text.find(opens) != it.text.npos; })) {
          return true;
        }
      }
    }
    if (is_recursive && secrets_.lie_below(directory_)) return true;

    const bool follows = has_option(words, reader.follows, {"follow"}) ||
                         (is_recursive && has_option(words, "", {"dereference-recursive"}));
    if (follows && links_lead_to_secrets(directory_, true)) return true;
    const bool searches_arguments = is_recursive || name == "git";
    const auto leads_there = [&](const CommandWord& word) {
      return leads_to_secrets(word, searches_arguments, follows);
    };
    if (std::ranges::any_of(command.inputs, leads_there)) return true;

    // Patterns look like paths. The first word is one, unless an option gives others, and so is
    // what follows "-e". Behind "--" options are words themselves.
    const bool is_plain = reader.takes_pattern && !contains_word(words, "--");
    bool is_pattern_next = is_plain && !has_option(words, "ef", {"regexp", "expression", "file"});
    for (std::size_t i = 0; i < words.size(); ++i) {
      if (!words[i].text.starts_with('-') && std::exchange(is_pattern_next, false)) continue;
      const bool is_expression = is_plain && i > 0 && expects_expression(words[i - 1].text);
      if (!is_expression && leads_there(words[i])) return true;
    }
    return false;
  }

 private:
  struct Place {
    std::filesystem::path path;
    bool is_pattern = false;  // which begins there
    bool is_deep = false;     // and goes on in directories below
  };

  // Nothing when that depends on what only the shell knows.
  std::optional<Place> place_of(const CommandWord& word, std::string_view text) const {
    const auto home = environment_.find("HOME");
    std::string known;
    if (text.starts_with('~')) {
      if (home == environment_.end() || (text.size() > 1 && text[1] != '/')) return std::nullopt;
      known = home->second;
      text.remove_prefix(1);
    }
    while (!text.empty()) {
      const std::size_t dollar = word.expands ? text.find('$') : text.npos;
      known += text.substr(0, dollar);
      if (dollar == text.npos) break;
      text.remove_prefix(dollar + 1);
      const auto is_of_name = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '_';
      };
      const auto end = std::ranges::find_if_not(text, is_of_name);
      const std::string name(text.begin(), end);
      text.remove_prefix(name.size());
      const auto variable = environment_.find(name);
      if (name == "PWD") {
        known += directory_.native();
      } else if (variable != environment_.end()) {
        known += variable->second;
      } else {
        return std::nullopt;
      }
    }
    const std::size_t pattern = known.find_first_of("*?[{");
    if (pattern == known.npos) return Place{directory_ / known};
    // Braces can hold whole paths.
    if (known[pattern] == '{' &&
        (known.find("{/") != known.npos || known.find(",/") != known.npos ||
         known.find('~') != known.npos || known.find("..") != known.npos)) {
      return std::nullopt;
    }
    const std::string rest = known.substr(pattern);
    if (rest.find("/..") != rest.npos) return std::nullopt;
    known.resize(known.rfind('/', pattern) == known.npos ? 0 : known.rfind('/', pattern) + 1);
    return Place{directory_ / known, true, rest.find('/') != rest.npos};
  }

  bool leads_to_secrets(const CommandWord& word, bool searches, bool follows) const {
    std::vector<std::string_view> texts = {word.text};
    // Options can have a file in the same word.
    if (word.text.starts_with('-')) {
      texts = {std::string_view(word.text).substr(std::min<std::size_t>(2, word.text.size()))};
    }
    if (const auto equals = word.text.find('='); equals != std::string::npos) {
      texts.push_back(std::string_view(word.text).substr(equals + 1));
    }
    return std::ranges::any_of(texts, [&](std::string_view text) {
      const auto place = place_of(word, text);
      if (!place || secrets_.hold(place->path) || leads_through_process(place->path)) return true;
      if ((searches || place->is_pattern) && secrets_.lie_below(place->path)) return true;
      return (follows || place->is_pattern) &&
             links_lead_to_secrets(place->path, follows || place->is_deep);
    });
  }

  // Looks at the links in a directory, or at every one below it; of a very large one that would
  // take too long.
  bool links_lead_to_secrets(const path& directory, bool is_deep) const {
    constexpr int kMostEntries = 50'000;
    int seen = 0;
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator
             entry(directory, std::filesystem::directory_options::skip_permission_denied, error),
         end;
         !error && entry != end; entry.increment(error)) {
      throw_if_cancelled();
      if (++seen > kMostEntries) return true;
      if (!is_deep) entry.disable_recursion_pending();
      if (!entry->is_symlink(error)) continue;
      if (secrets_.hold(entry->path()) || secrets_.lie_below(entry->path())) return true;
    }
    return false;
  }

  const SecretPlaces secrets_;
  const Environment environment_ = own_environment();
  path directory_;
  bool is_anywhere_ = false;  // since a change of the directory
};

// Where the subcommand stands in a line that git_reads() has allowed.
const CommandWord* subcommand_of_git(const SimpleCommand& command) {
  if (command.words.empty() || program_name(command.words[0].text) != "git") return nullptr;
  const auto words = Words(command.words).subspan(1);
  const auto found =
      std::ranges::find_if(words, [](const auto& word) { return !word.text.starts_with('-'); });
  return found == words.end() ? nullptr : &*found;
}

// Adds the filters that only the settings of a repository name. Git would run them to see whether
// a file has changed.
void add_foreign_filters(const path& directory, std::set<std::string>& filters) {
  const Output output = run_git(directory,
                                {"config", "--show-scope", "--name-only", "-z", "--get-regexp",
                                 R"(^(filter|lfs\.extension)\..*\.(clean|process)$)"},
                                {.shell_path = false});
  for (std::string_view rest = output.text; !rest.empty();) {
    const std::string_view scope = take_until('\0', rest);
    std::string_view name = take_until('\0', rest);
    if (scope != "local" && scope != "worktree") continue;
    // Programs of its own are run by another filter.
    if (take_until('.', name) == "lfs") name = "lfs.clean";
    filters.emplace(name.substr(0, name.rfind('.')));
  }
}

}  // namespace

bool may_show_secrets(std::string_view line, const path& directory) {
  const auto pipelines = read_command_line(trim(line));
  if (!pipelines) return true;
  Reach reach(directory);
  for (const SimpleCommand& command : *pipelines | std::views::join) {
    if (command.words.empty() || reach.may_show_secrets(command)) return true;
    reach.follow(command);
  }
  return false;
}

std::string without_foreign_programs(std::string line) {
  constexpr std::string_view kShowChanges[] = {"diff", "log", "show", "blame"};
  // Into the working trees of submodules git goes with their settings.
  constexpr std::string_view kEnterSubmodules[] = {"diff", "status"};
  line = trim(line);
  const auto pipelines = read_command_line(line);
  if (!pipelines) return line;
  // From the end, so that the places of the others stay.
  for (const CommandPipeline& pipeline : std::views::reverse(*pipelines)) {
    for (const SimpleCommand& command : std::views::reverse(pipeline)) {
      const CommandWord* subcommand = subcommand_of_git(command);
      if (!subcommand) continue;
      if (contains(kEnterSubmodules, subcommand->text)) {
        line.insert(subcommand->end, " --ignore-submodules=dirty");
      }
      if (contains(kShowChanges, subcommand->text)) {
        line.insert(subcommand->end, " --no-ext-diff --no-textconv");
      }
    }
  }
  return line;
}

void forbid_foreign_programs(Environment& environment, std::string_view line,
                             const path& directory) {
  std::vector<std::pair<std::string, std::string>> settings = {
      {"core.fsmonitor", "false"},
      // A directory of a repository can look like a repository itself, with settings of its own.
      {"safe.bareRepository", "explicit"},
      {"core.hooksPath", "/dev/null"},
      {"gpg.program", "false"},
      {"gpg.openpgp.program", "false"},
      {"gpg.x509.program", "false"},
      {"gpg.ssh.program", "false"}};
  std::set<std::string> filters;
  Reach reach(directory);
  const auto pipelines = read_command_line(trim(line)).value_or(std::vector<CommandPipeline>());
  for (const SimpleCommand& command : pipelines | std::views::join) {
    if (command.words.empty()) continue;
    if (subcommand_of_git(command) && std::filesystem::is_directory(reach.directory())) {
      add_foreign_filters(reach.directory(), filters);
    }
    reach.follow(command);
  }
  for (const std::string& filter : filters) {
    // An empty process stands before whatever else the filter would run.
    settings.emplace_back("filter." + filter + ".process", "");
    settings.emplace_back("filter." + filter + ".required", "false");
  }

  std::size_t count = 0;
  if (const auto ours = environment.find("GIT_CONFIG_COUNT"); ours != environment.end()) {
    count = static_cast<std::size_t>(std::strtoul(ours->second.c_str(), nullptr, 10));
  }
  for (const auto& [name, value] : settings) {
    const std::string number = std::to_string(count++);
    environment["GIT_CONFIG_KEY_" + number] = name;
    environment["GIT_CONFIG_VALUE_" + number] = value;
  }
  environment["GIT_CONFIG_COUNT"] = std::to_string(count);
  environment["GIT_OPTIONAL_LOCKS"] = "0";  // nothing is written, so no hook hears of it
  environment["GIT_NO_LAZY_FETCH"] = "1";
}

}  // namespace brask
