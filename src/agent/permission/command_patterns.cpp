#include "agent/permission/command_patterns.h"

#include <re2/re2.h>

#include <algorithm>
#include <ranges>
#include <set>
#include <string>

#include "agent/permission/git_call.h"
#include "agent/permission/programs.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/wildcard.h"

namespace brask {

namespace {

std::string text_of(const ShellCommand& command) {
  return joined(command.words | std::views::transform(&ShellWord::text), " ");
}

// The words that the shell makes of "{push,origin}".
ShellCommand with_open_braces(const ShellCommand& command) {
  ShellCommand open = command;
  open.words.clear();
  for (const ShellWord& word : command.words) {
    const std::size_t begin = word.text.find('{'), end = word.text.find('}');
    const bool is_list = word.may_be_more && begin < end && end != word.text.npos;
    std::string_view rest = word.text;
    if (is_list) rest = rest.substr(begin + 1, end - begin - 1);
    do {
      const std::string part(is_list ? take_until(',', rest) : word.text);
      open.words.push_back(word);
      if (is_list) open.words.back().text.replace(begin, end - begin + 1, part);
    } while (is_list && !rest.empty());
  }
  return open;
}

// The same text for "rm -rf a", "rm -fr a" and "rm a -f -r". Others may stand `between` the
// options. Blank where it has none of one letter.
std::string with_options_first(const ShellCommand& command, std::string_view between) {
  static const RE2 kLetters("-[A-Za-z]{1,3}");  // longer ones are names, as for "find"
  std::set<char> letters;
  std::string others;
  for (const ShellWord& word : command.words) {
    if (RE2::FullMatch(word.text, kLetters)) {
      letters.insert(word.text.begin() + 1, word.text.end());
    } else {
      others += word.text + " ";
    }
  }
  if (letters.empty()) return "";
  std::string text(between);
  for (const char letter : letters) (text += letter) += between;
  return text + "\n" + others;
}

// Other commands of git that do the same as one that people know.
void name_usually(GitCall& git) {
  constexpr std::string_view kPush[] = {"send-pack", "http-push"};
  constexpr std::string_view kPushParts[] = {"subtree", "lfs"};
  auto& words = git.command.words;
  if (contains(kPush, git.subcommand())) words[1].text = "push";
  if (words.size() > 2 && contains(kPushParts, git.subcommand()) && words[2].text == "push") {
    words.erase(words.begin() + 1);
  }
}

}  // namespace

bool allows_command(std::string_view pattern, std::string_view text) {
  text = trim(text);
  if (text == pattern) return true;
  if (pattern.find('*') == pattern.npos) return false;
  const ShellLine line = read_line(text);
  // Who allows "sort *" thinks of sorting. He names "sort -o *" if it may write.
  const bool means_more = std::ranges::any_of(read_line(pattern).commands, does_more);
  return line.is_clear && std::ranges::all_of(line.commands, [&](const ShellCommand& command) {
           return command.inputs.empty() && matches_wildcard(pattern, text_of(command)) &&
                  (means_more || !does_more(command));
         });
}

bool concerns_command(std::string_view pattern, std::string_view line) {
  if (pattern.ends_with(" *")) pattern.remove_suffix(2);
  const std::string with_arguments = std::string(pattern) + " *";
  const auto is_meant = [&](std::string_view text) {
    return matches_wildcard(pattern, text) || matches_wildcard(with_arguments, text);
  };
  const auto wanted = read_line(pattern).commands;
  const std::string options_first =
      wanted.size() == 1 ? with_options_first(wanted[0], "*") : std::string();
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
           ShellCommand command = with_open_braces(found);
           command.words[0].text = program_name(command.words[0].text);
           if (is_meant(text_of(command)) || is_started(command)) return true;
           if (!options_first.empty() &&
               matches_wildcard(options_first + "*", with_options_first(command, ""))) {
             return true;
           }
           auto git = read_git_call(std::move(command), {});
           if (git && is_meant(text_of(git->command))) return true;
           if (git) name_usually(*git);
           return git && is_meant(text_of(git->command));
         });
}

std::string_view without_cut(std::string_view line) {
  static const RE2 kCut(
      R"((?s)(.*[^|&\\ ]) *\| *(?:head|tail)(?: +(?:-[-a-z=]*[0-9]*|\+?[0-9]+))* *)");
  line = trim(line);
  for (re2::StringPiece rest; RE2::FullMatch(re2::StringPiece(line), kCut, &rest);) {
    line = {rest.data(), rest.size()};
  }
  if (line.ends_with(" 2>&1")) line.remove_suffix(5);
  return line;
}

bool may_be_meant(std::string_view pattern, ShellCommand command) {
  if (pattern.ends_with(" *")) pattern.remove_suffix(2);
  const ShellLine meant = read_line(pattern);
  if (meant.commands.size() != 1 || command.words.empty()) return false;
  const auto& wanted = meant.commands[0].words;
  auto& words = command.words;
  const auto fits = [](const ShellWord& part, const ShellWord& word) {
    if (!word.is_unknown) return matches_wildcard(part.text, word.text);
    return part.text.starts_with(word.text.substr(0, word.text.find('$')));
  };
  if (wanted.empty()) return false;
  const std::string name = program_name(words[0].text);
  words[0].is_unknown = name.find('$') != name.npos;
  bool is_unsure = words[0].is_unknown;
  if (!is_unsure) words[0].text = name;
  if (!fits(wanted[0], words[0])) return false;
  if (is_unsure && words.size() == 1) return true;
  words[0] = wanted[0];
  if (auto git = read_git_call(command, {})) command = std::move(git->command);
  for (std::size_t i = 1; i < wanted.size(); ++i) {
    if (i == words.size()) return command.gets_more;
    if (!fits(wanted[i], words[i])) return false;
    is_unsure |= words[i].is_unknown;
    if (words[i].is_unknown && i + 1 == words.size()) return true;
  }
  return is_unsure;
}

}  // namespace brask
