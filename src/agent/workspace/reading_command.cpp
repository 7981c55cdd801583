#include "agent/workspace/reading_command.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <ranges>
#include <span>
#include <system_error>
#include <vector>

#include "agent/workspace/command_words.h"
#include "agent/workspace/secret_places.h"
#include "base/async/cancel.h"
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

bool has_option(Words words, std::string_view letters, std::string_view name) {
  return std::ranges::any_of(words, [&](const CommandWord& word) {
    if (!word.text.starts_with('-')) return false;
    if (!word.text.starts_with("--")) {
      return word.text.find_first_of(letters, 1) != std::string::npos;
    }
    return !name.empty() && word.text.find(name) != std::string::npos;
  });
}

class Reach {
 public:
  explicit Reach(path directory) : directory_(std::move(directory)) {}

  void enter(const CommandWord& word) {
    const auto entered = place_of(word, word.text);
    if (entered && !entered->is_pattern) {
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
    const bool is_recursive = is_rg || has_option(words, reader.recursive, "recurs");
    // Files that name files, and programs in an argument that open some themselves.
    if (has_option(words, "", "files0")) return true;
    if (name == "jq" || name == "yq") {
      for (const char* opens : {"import", "include", "load"}) {
        if (std::ranges::any_of(
                words, [&](const auto& it) { return it.text.find(opens) != it.text.npos; })) {
          return true;
        }
      }
    }
    if (is_recursive && secrets_.lie_below(directory_)) return true;

    const bool follows = has_option(words, reader.follows, "follow") ||
                         (is_recursive && has_option(words, "", "--deref"));
    if (follows && links_lead_to_secrets(directory_, true)) return true;
    const bool searches_arguments = is_recursive || name == "git";
    const auto leads_there = [&](const CommandWord& word) {
      return leads_to_secrets(word, searches_arguments, follows);
    };
    if (std::ranges::any_of(command.inputs, leads_there)) return true;

    // Its own option for patterns, or files of them, leaves no other pattern.
    bool is_pattern_next = reader.takes_pattern && !has_option(words, "ef", "regexp") &&
                           !has_option(words, "", "file");
    for (std::size_t i = 0; i < words.size(); ++i) {
      const std::string& text = words[i].text;
      const bool is_option = text.starts_with('-');
      if (!is_option && std::exchange(is_pattern_next, false)) continue;
      const bool is_expression =
          reader.takes_pattern && i > 0 && words[i - 1].text.starts_with('-') &&
          !words[i - 1].text.starts_with("--") && words[i - 1].text.ends_with('e');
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
      if (!place || secrets_.hold(place->path)) return true;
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

}  // namespace

bool may_show_secrets(std::string_view line, const path& directory) {
  const auto pipelines = read_command_line(trim(line));
  if (!pipelines) return true;
  Reach reach(directory);
  for (const CommandPipeline& pipeline : *pipelines) {
    for (const SimpleCommand& command : pipeline) {
      if (command.words.empty() || reach.may_show_secrets(command)) return true;
      const std::string name = program_name(command.words[0].text);
      if (name == "cd" || name == "set-location") {
        reach.enter(command.words.size() > 1 ? command.words[1] : CommandWord{.text = "~"});
      }
    }
  }
  return false;
}

std::string without_foreign_programs(std::string line) {
  constexpr std::string_view kShowChanges[] = {"diff", "log", "show", "blame"};
  line = trim(line);
  const auto pipelines = read_command_line(line);
  if (!pipelines) return line;
  // From the end, so that the places of the others stay.
  for (const CommandPipeline& pipeline : std::views::reverse(*pipelines)) {
    for (const SimpleCommand& command : std::views::reverse(pipeline)) {
      const CommandWord* subcommand = subcommand_of_git(command);
      if (subcommand && contains(kShowChanges, subcommand->text)) {
        line.insert(subcommand->end, " --no-ext-diff --no-textconv");
      }
    }
  }
  return line;
}

void forbid_foreign_programs(Environment& environment) {
  constexpr std::pair<std::string_view, std::string_view> kSettings[] = {
      {"core.fsmonitor", "false"},
      // A directory of a repository can look like a repository itself, with settings of its own.
      {"safe.bareRepository", "explicit"},
      {"core.hooksPath", "/dev/null"},
      {"gpg.program", "false"},
      {"gpg.openpgp.program", "false"},
      {"gpg.x509.program", "false"},
      {"gpg.ssh.program", "false"}};
  std::size_t count = 0;
  if (const auto ours = environment.find("GIT_CONFIG_COUNT"); ours != environment.end()) {
    count = static_cast<std::size_t>(std::strtoul(ours->second.c_str(), nullptr, 10));
  }
  for (const auto& [name, value] : kSettings) {
    const std::string number = std::to_string(count++);
    environment["GIT_CONFIG_KEY_" + number] = name;
    environment["GIT_CONFIG_VALUE_" + number] = value;
  }
  environment["GIT_CONFIG_COUNT"] = std::to_string(count);
  environment["GIT_OPTIONAL_LOCKS"] = "0";  // nothing is written, so no hook hears of it
  environment["GIT_NO_LAZY_FETCH"] = "1";
}

}  // namespace brask
