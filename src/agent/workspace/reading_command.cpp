#include "agent/workspace/reading_command.h"

#include <algorithm>
#include <array>
#include <optional>
#include <ranges>
#include <span>
#include <system_error>
#include <vector>

#include "agent/workspace/command_words.h"
#include "agent/workspace/reading_git.h"
#include "agent/workspace/reading_programs.h"
#include "base/async/cancel.h"
#include "base/process/environment.h"
#include "base/text/contains_any.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;
using Words = std::span<const CommandWord>;
using FileTest = std::function<bool(const path&)>;

// These can read the names of their files from a file.
constexpr std::string_view kTakeLists[] = {"sort", "wc", "du"};

constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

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

// Whether a word could be about anything outside of the directory, as far as its text tells.
bool may_lead_out(const CommandWord& word, const std::string& directory) {
  const std::string& text = word.text;
  if (text.starts_with('~') || (word.expands && text.find('$') != text.npos) ||
      text.find("../") != text.npos || text == ".." || text.ends_with("/..")) {
    return true;
  }
  // It can have a path right behind it.
  const bool is_option = text.starts_with('-') && text.find('=') == text.npos;
  for (std::size_t at = text.find('/'); at != text.npos; at = text.find('/', at + 1)) {
    const bool begins = at == 0 || is_option ||
                        std::string_view("=:,{'\"").find(text[at - 1]) != std::string_view::npos;
    if (!begins) continue;
    const std::string_view place = std::string_view(text).substr(at);
    if (!place.starts_with(directory) ||
        (place.size() > directory.size() && place[directory.size()] != '/')) {
      return true;
    }
    at += directory.size();
    if (is_option) return false;
  }
  return false;
}

// Whether a part of a path that holds a pattern, such as ".*" or ".{.,x}", may stand for "..".
bool may_be_parent(std::string_view part) {
  if (part.starts_with('{')) {
    return std::ranges::any_of(std::array{"{.", ",.", "{,", ",}", ",,"},
                               [&](const char* start) { return part.find(start) != part.npos; });
  }
  if (part.size() < 2 || part[0] != '.') return false;
  if (part[1] == '{') return part.find_first_of(".*?[", 2) != part.npos;
  if (part[1] != '[') return part[1] == '.' || part[1] == '*' || part[1] == '?';
  const std::string_view set = part.substr(2, part.find(']', 2) - 2);
  return set.find_first_of(".!^") != set.npos || set.find('-', 1) != set.npos;
}

// Whether a pattern may stand for anything but files in and below the directory where it begins.
bool may_lead_elsewhere(const std::string& pattern) {
  int braces = 0;
  for (const char c : pattern) {
    braces += c == '{' ? 1 : c == '}' ? -1 : 0;
    if (c == '/' && braces != 0) return true;  // whole paths can stand there
  }
  if (pattern.find('{') != pattern.npos &&
      (pattern.find('~') != pattern.npos || pattern.find("..") != pattern.npos)) {
    return true;
  }
  return std::ranges::any_of(path(pattern),
                             [](const path& part) { return may_be_parent(part.native()); });
}

// For ".." shells take the last name off, whereas the system leaves the directory that a link has
// led to.
bool is_one_place(const path& directory) {
  std::error_code error;
  return std::ranges::find(directory, "..") == directory.end() ||
         std::filesystem::equivalent(directory, directory.lexically_normal(), error);
}

class Reach {
 public:
  Reach(path workspace, path directory, const FileTest& kept)
      : secrets_(kept, SecretPlaces::Keys::users_too, workspace),
        workspace_(std::move(workspace)),
        directory_(std::move(directory)) {}

  void enter(const CommandWord& word) {
    const auto entered = place_of(word, word.text);
    const bool goes_back = word.text.starts_with('-') || word.text.starts_with('+');
    if (entered && !goes_back && !entered->is_pattern && !leads_through_process(entered->path) &&
        is_one_place(entered->path)) {
      directory_ = entered->path;
    } else {
      is_anywhere_ = true;
    }
  }

  bool may_do_more_than_read(const SimpleCommand& command) const {
    const std::string name = program_name(command.words[0].text);
    if (only_tells_names(name)) return false;
    if (is_anywhere_) return true;

    if (secrets_.may_be_anywhere() && shows_nothing_kept(command, directory_, secrets_)) {
      return Reach(workspace_, directory_, {}).may_do_more_than_read(command);
    }

    Words words = Words(command.words).subspan(1);
    const ReadingProgram reader = reading_program(name);
    const bool is_recursive = reader.searches_directories_with(words);
    // Files that name files, and programs in an argument that open some themselves.
    if (contains(kTakeLists, name) && has_option(words, "", {"files0-from"})) return true;
    if (name == "jq" || name == "yq") {
      // The program may be in a file, whose name may be among those that a pattern stands for.
      const auto may_open = [](const CommandWord& word) {
        return word.expands || contains_any(word.text, {"import", "include", "load"});
      };
      if (has_option(words, "f", {"from-file"}) || std::ranges::any_of(words, may_open))
        return true;
    }
    if (is_recursive && secrets_.lie_below(directory_)) return true;
    const auto subcommand = git_subcommand(command);
    if (subcommand && git_does_more_than_read(*subcommand, directory_, secrets_)) return true;

    const bool follows = reader.follows_links_with(words);
    if (follows && links_lead_to_secrets(directory_, true)) return true;
    const bool searches_arguments = is_recursive || (subcommand && shows_changes(*subcommand));
    const auto leads_there = [&](const CommandWord& word) {
      return leads_to_secrets(word, searches_arguments, follows);
    };
    if (std::ranges::any_of(command.inputs, leads_there)) return true;

    // Patterns look like paths. The first word is one, unless an option gives others, and so is
    // what follows "-e".
    const bool is_plain = reader.takes_pattern && !contains_word(words, "--");
    bool is_pattern_next = reader.is_pattern_first(words);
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
        return is_letter(c) || (c >= '0' && c <= '9') || c == '_';
      };
      const auto end = std::ranges::find_if_not(text, is_of_name);
      const std::string name(text.begin(), end);
      text.remove_prefix(name.size());
      const auto variable = environment_.find(name);
      // Shells give these two other values while the line runs.
      const bool changes = name == "OLDPWD" || name == "_";
      if (name == "PWD") {
        known += directory_.native();
      } else if (variable != environment_.end() && !changes) {
        known += variable->second;
      } else {
        return std::nullopt;
      }
    }
    const std::size_t pattern = known.find_first_of("*?[{");
    if (pattern == known.npos) return Place{directory_ / known};
    const std::size_t begin = known.rfind('/', pattern) + 1;  // 0 when there is none
    const std::string rest = known.substr(begin);
    if (may_lead_elsewhere(rest)) return std::nullopt;
    known.resize(begin);
    return Place{directory_ / known, true, rest.find('/') != rest.npos};
  }

  bool leads_to_secrets(const CommandWord& word, bool searches, bool follows) const {
    std::vector<std::string_view> texts = {word.text};
    // Options can have a file in the same word, behind any number of letters.
    if (word.text.starts_with('-')) {
      const std::string_view option = word.text;
      texts = {option.substr(std::min<std::size_t>(2, option.size()))};
      for (std::size_t i = 2; i + 1 < option.size() && is_letter(option[i]); ++i) {
        texts.push_back(option.substr(i + 1));
      }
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
  const path workspace_;
  path directory_;
  bool is_anywhere_ = false;  // since a change of the directory
};

}  // namespace

bool may_do_more_than_read(std::string_view line, const path& workspace, const path& directory,
                           const FileTest& kept) {
  const auto pipelines = read_command_line(trim(line));
  if (!pipelines) return true;
  Reach reach(workspace, directory, kept);
  for (const CommandPipeline& pipeline : *pipelines) {
    for (const SimpleCommand& command : pipeline) {
      if (command.words.empty() || reach.may_do_more_than_read(command)) return true;
      const std::string name = program_name(command.words[0].text);
      if (name == "cd" || name == "set-location") {
        reach.enter(command.words.size() > 1 ? command.words[1] : CommandWord{.text = "~"});
      }
    }
  }
  return false;
}

bool may_do_more_than_read_there(std::string_view line, std::string directory, bool keeps_files,
                                 const std::function<bool(const std::string&)>& succeeds) {
  const auto pipelines = read_command_line(trim(line));
  const std::string root = directory;
  if (!pipelines || root == "/") return true;
  for (const SimpleCommand& command : *pipelines | std::views::join) {
    if (command.words.empty()) return true;
    const std::string name = program_name(command.words[0].text);
    const auto leads_out = [&](const CommandWord& word) { return may_lead_out(word, root); };
    // The environment isn't ours, so nobody has taken the keys out of it.
    if (name == "env" || name == "printenv" ||
        std::ranges::any_of(Words(command.words).subspan(1), leads_out) ||
        std::ranges::any_of(command.inputs, leads_out)) {
      return true;
    }
    if (name == "cd") {
      if (command.words.size() != 2) return true;
      directory = path(directory) / command.words[1].text;
    }
    const auto subcommand = git_subcommand(command);
    const bool shows_files = subcommand
                                 ? shows_changes(*subcommand) && !only_tells_of_changes(command)
                                 : !only_tells_names(name);
    if (keeps_files && shows_files) return true;
    const std::string check(script_before_git(subcommand.value_or("")));
    if (!check.empty() && !succeeds("cd -- " + shell_quote(directory) + " &&" + check)) return true;
  }
  return false;
}

}  // namespace brask
