#include "agent/permission/command_patterns.h"

#include <re2/re2.h>

#include <algorithm>
#include <filesystem>
#include <ranges>
#include <set>
#include <string>
#include <system_error>

#include "agent/permission/git_call.h"
#include "agent/permission/program_table.h"
#include "agent/permission/programs.h"
#include "base/process/find_program.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/wildcard.h"

namespace brask {

namespace {

std::string text_of(const ShellCommand& command) {
  return joined(command.words | std::views::transform(&ShellWord::text), " ");
}

// "rm -rf a", "rm -fR a" and "rm a --force -r" say the same.
struct SortedWords {
  std::set<std::string> options = {};
  std::vector<std::string> others = {};
  bool is_exact = true;  // no star stands right behind an option, as in "python3 -c*"
};

// Of a pattern as well, which may end with a star. Behind "--", and behind more others than `most`,
// no word is an option.
SortedWords sorted_words(const ShellCommand& command, std::size_t most = std::string::npos) {
  static const RE2 kOption("--|--?\\w\\S*"), kLetters("-([A-Za-z]+)\\*?");
  // To others "-name" may be one option, and "-f" a file.
  constexpr std::string_view kWithLetters[] = {"*",  "cp",  "docker", "git", "ln",
                                               "mv", "npm", "podman", "rm"};
  // "docker build -f" names a file, and "docker logs -f" goes on.
  constexpr std::string_view kWithOwn[] = {"build", "buildx", "compose", "logs"};
  const std::string program = program_name(command);
  const bool has_own = (program == "docker" || program == "podman") && command.words.size() > 1 &&
                       contains(kWithOwn, command.words[1].text);
  const bool has_letters = contains(kWithLetters, program) && !has_own;
  // To these "-r" is something else than "-R".
  constexpr std::string_view kWithSmallR[] = {"chmod", "curl", "ls", "sort", "tree"};
  const bool has_small_r = contains(kWithSmallR, program);
  SortedWords sorted;
  auto& options = sorted.options;
  for (const ShellWord& word : command.words) {
    std::string name = word.text, letters;
    sorted.is_exact &= !name.starts_with('-') || !name.ends_with('*');
    const bool is_behind = sorted.others.size() > most || options.contains("--");
    if (is_behind || !RE2::FullMatch(name, kOption)) {
      sorted.others.push_back(name);
    } else if (RE2::FullMatch(name, kLetters, &letters) && (letters.size() < 4 || has_letters)) {
      for (const char letter : letters) {
        const bool is_recursive = letter == 'R' || (letter == 'r' && !has_small_r);
        options.insert(is_recursive ? "--recursive" : std::string{'-', letter});
      }
    } else {
      for (const std::string option : {"--force", "--recursive"}) {
        if (name.size() > 2 && option.starts_with(name)) name = option;
      }
      options.insert(name);
    }
  }
  if (has_letters && (options.contains("-f") || options.contains("--force"))) {
    options.insert({"-f", "--force"});
  }
  return sorted;
}

// Whether the options of a pattern stand anywhere in a command that begins with its other words.
bool has_options_of(const SortedWords& pattern, const ShellCommand& command) {
  // Nobody means each "rm -f" by "* --force*".
  const bool is_its_program = !pattern.others.empty() &&
                              (pattern.others[0] != "*" || pattern.is_exact) &&
                              matches_wildcard(pattern.others[0], command.words[0].text);
  if (!is_its_program || pattern.options.empty()) return false;
  // In "python3 a.py -c b", "docker run a b -v" and "git switch -c a" the option is for what runs
  // there, or for the subcommand.
  static const RE2 kHandsOn("git |docker compose |ssh .*|(\\S+ ){1,2}(run|exec) .*");
  const std::string others = joined(pattern.others, " ") + " ";
  const ProgramRow* const row = find_row(program_name(command));
  const bool hands_on =
      !pattern.is_exact &&
      (RE2::FullMatch(others, kHandsOn) ||
       (row && (row->words == "!gt" || row->words.find_first_of("Cx") != row->words.npos)));
  const SortedWords words =
      sorted_words(command, hands_on ? pattern.others.size() : std::string::npos);
  return matches_wildcard(others + "*", joined(words.others, " ") + " ") &&
         std::ranges::all_of(pattern.options, [&](const std::string& wanted) {
           return std::ranges::any_of(words.options, [&](const std::string& option) {
             return matches_wildcard(wanted, option) || matches_wildcard(wanted + "=*", option);
           });
         });
}

bool names_command(std::string_view pattern, const ShellCommand& command) {
  const std::string words = text_of(command);
  // "git log *" also means "git log".
  return matches_wildcard(pattern, words) || matches_wildcard(pattern, words + " ");
}

// Npx also starts what the system has, such as "rm", and "npm" would start that as well.
bool is_package(const std::string& name) {
  if (name.find_first_of("./~$") == 0 || find_row(name)) return false;
  const auto program = find_program(name, split_search_path(own_search_path()));
  std::error_code error;
  const std::string real = program ? std::filesystem::canonical(*program, error) : "";
  return !program || contains_any(real, {"/node_modules/", "/nodejs/"});
}

// Whether a pattern that names a program also means what that starts. "sudo apt-get *" says so, and
// "npx *" means packages, wherever npx has them from. "sudo *" would mean just any program.
bool is_meant_as_started(const std::vector<ShellCommand>& meant, const ShellCommand& command,
                         std::size_t place) {
  if (!command.is_started || place >= meant.size() || !meant[place].is_started) return false;
  const std::string starter = program_name(meant[place - 1]);
  return names_command(text_of(meant[place]), command) &&
         (!meant[place].words[0].text.starts_with('*') ||
          ((starter == "npx" || starter == "bunx") && is_package(command.words[0].text)));
}

// Whether it writes or runs what the command doesn't that stands in the line.
bool does_more_than(const ShellCommand& meant, const ShellCommand& command) {
  const Started by_meant = started_by(meant), by_command = started_by(command);
  return (does_more(meant) && !does_more(command)) ||
         by_meant.commands.size() + by_meant.scripts.size() >
             by_command.commands.size() + by_command.scripts.size();
}

// Puts a value in the place of a variable, and nothing in that of all others. False where the
// command doesn't name it.
bool put_value(ShellCommand& command, std::string_view name, std::string_view value) {
  static const RE2 kVariable("\\$[=^~]?\\{?([A-Za-z_]\\w*|[0-9@*!])\\}?");
  const bool is_sed = program_name(command) == "sed";
  bool is_there = false;
  for (ShellWord& word : command.words) {
    // In a script for sed most hold a number.
    const bool is_script = is_sed && !word.text.starts_with('-');
    re2::StringPiece found[2];
    for (std::size_t at = 0; word.is_unknown && kVariable.Match(word.text, at, word.text.size(),
                                                                RE2::UNANCHORED, found, 2);) {
      const bool is_meant = std::string_view(found[1]) == name;
      const std::size_t begin = found[0].data() - word.text.data(), size = found[0].size();
      const std::string put(is_meant ? value : is_script ? std::string_view(found[0]) : "");
      word.text.replace(begin, size, put);
      at = begin + put.size();
      is_there |= is_meant;
    }
  }
  std::erase_if(command.words, [](const ShellWord& it) { return it.is_open && it.text.empty(); });
  return is_there;
}

// Whether variables may have a command of the line write or run what its words don't say.
bool may_get_options(const ShellCommand& command, const ShellLine& line) {
  if (std::ranges::none_of(command.words, &ShellWord::is_unknown)) return false;
  // "--pre$a=x" is an option where "a" has no value, as "$@" has none. But the folder of "git -C
  // $a" has a name.
  const auto git = read_git_call(command, {});
  ShellCommand bare = git ? git->command : command;
  put_value(bare, "", "");
  return does_more_than(bare, command) ||
         std::ranges::any_of(line.variables, [&](const ShellVariable& it) {
           const ShellWord& value = it.value;
           const bool is_known = !value.is_unknown && !value.is_open &&
                                 value.text.find_first_of(" \t\n\\") == value.text.npos;
           ShellCommand meant = command;
           if (!put_value(meant, it.name, is_known ? value.text : "")) return false;
           if (is_known) return does_more_than(meant, command);
           const ProgramRow* row = find_row(program_name(command));
           return !does_more(command) && (!row || can_do_more(*row));
         });
}

}  // namespace

bool has_all_said(const ShellLine& line) {
  const auto is_said = [&](const ShellCommand& command) {
    return command.inputs.empty() && command.outputs.empty() && !may_get_options(command, line);
  };
  if (!std::ranges::all_of(line.commands, is_said)) return false;
  // The shell runs what stands in "a[$(…)]".
  if (std::ranges::any_of(line.variables,
                          [](const auto& it) { return it.name.find('[') != it.name.npos; })) {
    return false;
  }
  if (line.is_clear) return true;
  // A pattern may stand for several words, and these for another program than the one that seems to
  // be started behind them.
  const auto is_fixed = [&](const ShellCommand& command) {
    const ShellCommand* const next = &command + 1;
    const bool starts = next != line.commands.data() + line.commands.size() && next->is_started;
    const std::size_t size = command.words.size();
    const std::size_t first = starts ? size + 1 - std::min(size, next->words.size()) : 0;
    return !command.gets_more && std::ranges::none_of(command.words, &ShellWord::is_unknown) &&
           std::ranges::none_of(command.words | std::views::take(first), &ShellWord::is_open);
  };
  return line.only_starts && std::ranges::all_of(line.commands, is_fixed) &&
         std::ranges::all_of(line.variables, [](const ShellVariable& it) {
           // Others may name a program, or have one do something else.
           static const RE2 kHarmless(
               "(CI|NO_COLOR|FORCE_COLOR|TZ|LANG|LC_ALL)=([\\w.:/][-\\w.:/]*)?|NODE_ENV=test|"
               "(RUST_BACKTRACE|PYTHONUNBUFFERED)=1|(GIT_)?PAGER=cat");
           return RE2::FullMatch(it.name + "=" + it.value.text, kHarmless);
         });
}

bool allows_command(std::string_view pattern, std::string_view text, bool also_started) {
  text = trim(text);
  if (text == pattern) return true;
  if (pattern.find('*') == pattern.npos) return false;
  ShellLine line = read_line(text);
  // Most patterns are about other programs.
  const bool is_other = !line.commands.empty() && !names_command(pattern, line.commands[0]);
  if (is_other || !has_all_said(line)) return false;
  if (!also_started) std::erase_if(line.commands, &ShellCommand::is_started);
  const std::vector<ShellCommand> meant = read_line(pattern).commands;
  const auto is_named = [&](const ShellCommand& command) {
    return names_command(pattern, command) ||
           is_meant_as_started(meant, command, &command - line.commands.data());
  };
  if (!std::ranges::all_of(line.commands, is_named)) return false;
  // Who allows "sort *" thinks of sorting. He names "sort -o *" if it may write. "git log*" is as
  // good as "git log *".
  if (pattern.starts_with("git ")) pattern.remove_suffix(pattern.ends_with('*'));
  return std::ranges::none_of(line.commands, does_more) ||
         std::ranges::any_of(read_line(pattern).commands, does_more);
}

bool concerns_command(std::string_view pattern, std::string_view line) {
  if (pattern.ends_with(" *")) pattern.remove_suffix(2);
  const std::string with_arguments = std::string(pattern) + " *";
  const auto is_meant = [&](std::string_view text) {
    return matches_wildcard(pattern, text) || matches_wildcard(with_arguments, text);
  };
  const auto wanted = read_line(pattern).commands;
  const SortedWords sorted = wanted.size() == 1 ? sorted_words(wanted[0]) : SortedWords();
  const auto is_command_meant = [&](const ShellCommand& command) {
    return is_meant(text_of(command)) || has_options_of(sorted, command);
  };
  // A program that nobody knows may start what its words say. One word alone, as in "docker rm",
  // mostly means something else.
  const auto is_started = [&](const ShellCommand& command) {
    if (touched_by(command) || read_git_call(command, {})) return false;
    const bool is_clear = pattern.find(' ') != pattern.npos;
    ShellCommand rest = command;
    while (rest.words.size() > 1) {
      const bool ends_options = rest.words[0].text == "--";
      rest.words.erase(rest.words.begin());
      if ((is_clear || ends_options) && is_meant(text_of(rest))) return true;
    }
    return false;
  };
  return is_meant(trim(line)) ||
         std::ranges::any_of(commands_meant_by(line), [&](const ShellCommand& found) {
           if (found.words.empty()) return false;
           if (is_meant(text_of(found))) return true;
           ShellCommand command = found;
           command.words[0].text = program_name(command.words[0].text);
           if (is_command_meant(command) || is_started(command)) return true;
           auto git = read_git_call(std::move(command), {});
           if (!git || is_command_meant(git->command)) return git.has_value();
           const bool is_part = git->subcommand() == "subtree" || git->subcommand() == "lfs";
           if (is_part) git->command.words.erase(git->command.words.begin() + 1);
           return is_part && is_command_meant(git->command);  // "git subtree push"
         });
}

std::string_view without_readers(std::string_view line) {
  line = trim(line);
  const ShellLine read = read_line(line);
  std::span<const ShellCommand> commands = read.commands;
  while (commands.size() > 1 && commands.back().reads_pipe && only_serves_others(commands.back())) {
    commands = commands.first(commands.size() - 1);
  }
  return read.is_clear ? line.substr(0, commands.back().words.back().end) : line;
}

bool may_be_meant(std::string_view pattern, ShellCommand command) {
  if (pattern.ends_with(" *")) pattern.remove_suffix(2);
  const ShellLine meant = read_line(pattern);
  if (meant.commands.size() != 1 || command.words.empty()) return false;
  const auto& wanted = meant.commands[0].words;
  auto& words = command.words;
  const auto fits = [](const ShellWord& part, const ShellWord& word) {
    if (!word.is_unknown) return matches_wildcard(part.text, word.text);
    return part.text.starts_with(word.text.substr(0, word.text.find_first_of("${")));
  };
  if (wanted.empty()) return false;
  if (words[0].text == kAnyWords) return true;
  const std::string name = program_name(words[0].text);
  words[0].is_unknown = name.find_first_of("${") != name.npos;
  bool is_unsure = words[0].is_unknown;
  if (!is_unsure) words[0].text = name;
  if (!fits(wanted[0], words[0])) return false;
  if (is_unsure && words.size() == 1) return true;
  words[0] = wanted[0];
  // "git -c *" is about what stands before the subcommand.
  const bool is_gits_own = wanted.size() > 1 && wanted[1].text.starts_with('-');
  auto git = is_gits_own ? std::nullopt : read_git_call(command, {});
  if (git) command = std::move(git->command);
  // Options may stand before what is meant, and only the program knows which of them take the next
  // word: "npm --prefix web publish".
  std::size_t found = 1, passed = 0;
  bool is_behind_option = false;
  for (std::size_t i = 1; i < words.size() && found < wanted.size(); ++i) {
    const bool is_found = fits(wanted[found], words[i]);
    is_behind_option = !is_found && (is_behind_option || words[i].text.starts_with('-'));
    if (!is_found && !is_behind_option) break;
    ++(is_found ? found : passed);
  }
  if (found == wanted.size() && passed > 0) return true;
  for (std::size_t i = 1; i < wanted.size(); ++i) {
    if (i == words.size()) return command.gets_more;
    if (!fits(wanted[i], words[i])) return false;
    is_unsure |= words[i].is_unknown;
    if (words[i].is_unknown && i + 1 == words.size()) return true;
  }
  return is_unsure;
}

}  // namespace brask
