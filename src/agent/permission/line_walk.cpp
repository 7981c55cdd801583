/*
 * Follows a shell line through its commands, keeping the set of directories the shell may be in,
 * and turns words into the texts and paths they may stand for there. A word goes through values_of
 * first, which fills in what the line itself sets and what its embedded commands print; files_of
 * then takes the environment's values and expands patterns. For both, an empty optional means that
 * only the shell knows, which differs from an empty list. Since enter changes now_ and coming_,
 * and later lookups read them, commands have to come in the order of the line. The environment and
 * the output of commands are asked for once and kept.
 */
#include "agent/permission/line_walk.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "agent/permission/foreign_programs.h"
#include "agent/permission/programs.h"
#include "agent/permission/shown_files.h"
#include "agent/workspace/written_path.h"
#include "base/containers/add_once.h"
#include "base/text/escaped.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/wildcard.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

using std::filesystem::path;

// Braces within and behind each other can stand for more names than there is memory for, and the
// system expands them all, however deep they are.
bool may_stand_for_too_many(std::string_view text) {
  // Commas count only beside a brace, so a plain name with forty of them passes. At the limit,
  // four braces with eight commas each stand for 9 * 9 * 9 * 9 = 6561 names.
  constexpr int kMostBraces = 4, kMostCommas = 32;
  const auto braces = std::ranges::count(text, '{');
  return braces > kMostBraces || (braces > 0 && std::ranges::count(text, ',') > kMostCommas);
}

// The name of a variable, as far as there is one.
std::string_view take_name(std::string_view& text) {
  // Text that begins with another character gives an empty name, and nothing is taken off it.
  const auto end =
      std::ranges::find_if_not(text, [](char c) { return is_letter_or_digit(c) || c == '_'; });
  const std::string_view name(text.begin(), end);
  text.remove_prefix(name.size());
  return name;
}

// Behind a dollar sign: "NAME", what stands between the braces of "${NAME%.c}", or a single sign,
// as in "$1" and "$$".
std::string_view take_variable(std::string_view& text) {
  constexpr std::string_view kSigns = "0123456789@*#?!$-", kOfZsh = "=^~+";
  if (text.starts_with('{')) {
    // Without a closing brace, all the rest counts as the variable; both uses of min keep npos
    // from running past the end. "{NAME%.c}/x" gives "NAME%.c" and leaves "/x".
    const std::size_t end = std::min(text.find('}'), text.size());
    const std::string_view variable = text.substr(1, end - 1);
    text.remove_prefix(std::min(end + 1, text.size()));
    return variable;
  }
  text.remove_prefix(std::min(text.find_first_not_of(kOfZsh), text.size()));
  // A digit is one sign by itself: "$12" is "$1" with a "2" behind it, so only the "1" is taken.
  if (text.empty() || kSigns.find(text[0]) == kSigns.npos) return take_name(text);
  const std::string_view sign = text.substr(0, 1);
  text.remove_prefix(1);
  return sign;
}

// A text with the values of its variables, as the environment has them. Nothing where only the
// shell knows, unless something stands `instead`.
std::optional<std::string> with_values(std::string_view text, const path& directory,
                                       const Environment& environment,
                                       std::optional<std::string_view> instead = {}) {
  std::string known;
  while (!text.empty()) {
    const std::size_t dollar = text.find('$');
    known += text.substr(0, dollar);
    if (dollar == text.npos) break;
    text.remove_prefix(dollar + 1);
    // For "${NAME%.c}" the name includes the operation, so the environment has no such entry and
    // it counts as unknown here. Operations are worked out in changed_by, for variables that the
    // line sets.
    const std::string name(take_variable(text));
    const auto variable = environment.find(name);
    // Shells give these two other values while the line runs.
    const bool changes = name == "OLDPWD" || name == "_";
    // The walk may have changed the directory since the environment was read, so its own directory
    // counts.
    if (name == "PWD") {
      known += directory.native();
    } else if (variable != environment.end() && !changes &&
               variable->second.find_first_of(" \t\n*?[{") == std::string::npos) {
      // Only values without blanks and pattern characters get here. Outside quotes a shell would
      // split or expand the others, so that one text couldn't stand for them.
      known += variable->second;
    } else if (!instead) {
      return std::nullopt;
    } else {
      known += *instead;
    }
  }
  return known;
}

// What "${NAME%.c}", "${NAME/.c/.o}" and the like make of a value. Nothing for what is harder to
// read.
std::optional<std::string> changed_by(std::string_view operation, std::string value) {
  if (operation.empty() || operation == "[@]" || operation == "[*]") return value;
  // What stands behind these is for a variable without a value.
  if (operation.starts_with(":-") || operation.starts_with(":?")) return value;
  const char sign = operation[0];
  if (sign == '/') {
    // For "/.c/.o", `from` becomes ".c" and `to` keeps ".o", which makes "main.o" of "main.c".
    std::string_view to = operation.substr(operation.starts_with("//") ? 2 : 1);
    const std::string from(take_until('/', to));
    // These characters would make `from` a pattern or tie it to one end of the value, which a
    // plain search can't follow.
    if (from.empty() || from.find_first_of("*?[#%") != from.npos) return std::nullopt;
    // The search goes on behind what was put in. Otherwise putting "aa" for "a" would find its own
    // result again and never end.
    for (std::size_t at = 0; (at = value.find(from, at)) != value.npos; at += to.size()) {
      value.replace(at, from.size(), to);
      if (!operation.starts_with("//")) break;
    }
    return value;
  }
  if (sign != '%' && sign != '#') return std::nullopt;
  const bool takes_most = operation.size() > 1 && operation[1] == sign;
  const std::string_view pattern = operation.substr(takes_most ? 2 : 1);
  // The sizes run upwards for a single sign and downwards for a double one, so the first match is
  // the shortest or the longest. Of "a.tar.gz", "%.*" takes ".gz" and leaves "a.tar", while "%%.*"
  // takes ".tar.gz" and leaves "a". Without a match the value stays whole.
  for (std::size_t i = 0; i <= value.size(); ++i) {
    const std::size_t size = takes_most ? value.size() - i : i;
    const std::size_t begin = sign == '%' ? value.size() - size : 0;
    if (!matches_wildcard(pattern, std::string_view(value).substr(begin, size))) continue;
    value.erase(begin, size);
    break;
  }
  return value;
}

// By its name alone, which is all that there is of a folder that isn't there yet.
path plain(const path& file) { return directory_without_slashes(file.lexically_normal().native()); }

constexpr std::size_t kMostDirectories = 16;

// Each change that may fail would double them. For those that nobody looks at stands "/", which is
// in no project.
void limit(std::vector<path>& directories) {
  if (directories.size() <= kMostDirectories) return;
  // Fifteen places stay and "/" takes the sixteenth, so a set that was cut keeps its full size. By
  // that size enter sees that the shell may be anywhere.
  directories.resize(kMostDirectories);
  directories.back() = "/";
}

}  // namespace

// The walk hands such a command to enter instead of the visitor.
bool LineWalk::changes_directory(const ShellCommand& command) {
  const std::string name = program_name(command);
  return name == "cd" || name == "pushd" || name == "popd" || name == "set-location";
}

std::vector<std::string> LineWalk::lines_named(const ShellCommand& command,
                                               const path& directory) const {
  if (command.words.empty() || !command.words[0].is_unknown) return {};
  std::string rest;
  for (const ShellWord& word : std::span(command.words).subspan(1)) rest += " " + as_word(word);
  // The program's text goes in without quotes, while the other words are quoted as needed. So a
  // variable that holds "cat -n" in front of "a" gives "cat -n a", which reads as a program with
  // an option.
  std::vector<std::string> lines = texts_of(command.words[0], directory);
  for (std::string& line : lines) line += rest;
  return lines;
}

std::vector<ShellCommand> LineWalk::named_by_variable(const ShellCommand& command,
                                                      const path& directory) const {
  std::vector<ShellCommand> named;
  for (std::string& line : lines_named(command, directory)) {
    // One that only the shell knows may be itself, as "$0" is.
    if (line == "$" || line.starts_with("$ ")) line.replace(0, 1, "sh");
    std::ranges::move(read_line(line).commands, std::back_inserter(named));
  }
  return named;
}

// The path as it is written comes first in the result, and with_options_found has to skip it for
// that reason. What a pattern, braces or "~" expand to is added behind it.
std::optional<std::vector<path>> LineWalk::files_of(const ShellWord& word, path directory,
                                                    bool likely) const {
  std::string text = word.text;
  if (word.is_unknown) {
    // Any other line may set the variable itself.
    auto known =
        line_.is_clear || likely ? with_values(text, directory, environment()) : std::nullopt;
    if (!known) return std::nullopt;
    text = *std::move(known);
  }
  // The system finds nothing by way of a folder that isn't there yet.
  if (coming_.contains(directory) && !text.starts_with('~')) {
    // Each ".." is taken off by name alone: from "/p/new", which isn't there yet, "../src/a"
    // becomes "src/a" in "/p".
    text = path(text).lexically_normal();
    for (; text == ".." || text.starts_with("../"); text.erase(0, 3)) {
      directory = directory.parent_path();
    }
  }
  const std::size_t brace = text.find('{');
  const bool has_sequence = brace != text.npos && text.find("..", brace) != text.npos &&
                            text.find(',', brace) == text.npos;  // "{1..9}"
  // A sequence has no commas to count, so "{1..1000000}" would pass the other check.
  if (has_sequence || may_stand_for_too_many(text)) return std::nullopt;
  // An absolute text replaces the directory here, as the path operator does by the standard.
  std::vector<path> files = {directory / text};
  // In quotes these would be names like any other.
  if (begins_at_home(text)) files.emplace_back(home() + text.substr(1));
  if (text.find_first_of("*?[{") == text.npos && !text.starts_with('~')) return files;
  // The directory is escaped because its own name may hold such signs: "/p/a[1]" has to mean that
  // one folder. A "~" has to stay in front, or it would lose its meaning.
  const path pattern =
      text.starts_with('~') ? path(text) : path(escaped(directory.native(), "*?[]{}~\\,")) / text;
  // For some shells "**/" means any number of directories, for others one.
  const std::string& whole = pattern.native();
  const std::size_t stars = whole.find("**/");
  constexpr int kDeepest = 8;
  std::vector<std::string> patterns;
  std::string levels;
  for (int depth = 0; depth <= (stars == whole.npos ? 0 : kDeepest); ++depth, levels += "*/") {
    patterns.push_back(whole);
    if (stars != whole.npos) patterns.back().replace(stars, 3, levels);
  }
  auto found = around_.matching(patterns);
  // "~-" and "~2" are directories that the shell has been in, and for zsh a variable can be one.
  const bool is_of_shell = text.starts_with('~') && !begins_at_home(text);
  // When nothing matches, "~-" still leads somewhere, so an answer with only the written path
  // would be wrong.
  if (!found || (is_of_shell && found->empty())) return std::nullopt;
  std::ranges::move(*found, std::back_inserter(files));
  return files;
}

// Builds each combination, piece by piece. Where the line gives `i` the values 1 and 2, "$i.c"
// becomes "1.c" and "2.c". `depth` counts how many variables led here, one inside another.
std::optional<std::vector<ShellWord>> LineWalk::values_of(const ShellWord& word,
                                                          const path& directory, int depth) const {
  constexpr std::size_t kMostValues = 20'000;
  if (!word.is_unknown) return std::vector{word};
  // One empty text to begin with, as with no text at all the products below would stay empty.
  Texts texts = {""};
  std::size_t lines = 0;
  for (std::string_view rest = word.text; !rest.empty();) {
    const std::size_t dollar = rest.find('$');
    Texts values = {std::string(rest.substr(0, dollar))};
    rest.remove_prefix(std::min(values[0].size(), rest.size()));
    // An empty piece means that a dollar sign comes next. "$()" marks an embedded command, whose
    // own line stands in word.lines in the same order.
    if (values[0].empty()) {
      rest.remove_prefix(1);
      const bool is_line = rest.starts_with("()");
      if (is_line && lines == word.lines.size()) return std::nullopt;
      if (is_line) rest.remove_prefix(2);
      const std::string_view written = rest;
      if (!is_line) take_variable(rest);
      auto found = is_line
                       ? told_by(word.lines[lines++], directory, depth)
                       : held_by(written.substr(0, written.size() - rest.size()), directory, depth);
      if (!found) return std::nullopt;
      values = *std::move(found);
    }
    // Checked before the texts are multiplied, so that the memory is never asked for.
    if (texts.size() * values.size() > kMostValues) return std::nullopt;
    Texts longer;
    for (const std::string& text : texts) {
      for (const std::string& value : values) longer.push_back(text + value);
    }
    texts = std::move(longer);
  }
  std::vector<ShellWord> words;
  for (std::string& text : texts) {
    if (text.empty()) continue;  // which names no file
    // A dollar sign that is left belongs to something the line doesn't set, and files_of still has
    // to look it up in the environment.
    const bool is_unknown = text.find('$') != text.npos;
    words.push_back({.text = std::move(text), .is_unknown = is_unknown});
  }
  return words;
}

LineWalk::Meant LineWalk::all_files_of(const ShellWord& word, const path& directory,
                                       bool likely) const {
  const auto values = values_of(word, directory);
  Meant meant{.is_all = values.has_value()};
  for (const ShellWord& value : values.value_or(std::vector<ShellWord>())) {
    auto files = files_of(value, directory, likely);
    // One unknown value makes the whole incomplete, but the files of the others are still
    // gathered.
    meant.is_all &= files.has_value();
    if (files) std::ranges::move(*files, std::back_inserter(meant.files));
  }
  return meant;
}

std::vector<std::string> LineWalk::texts_of(const ShellWord& word, const path& directory) const {
  const auto values = values_of(word, directory);
  if (!values) return {"$"};
  Texts texts;
  for (const ShellWord& value : *values) {
    // With "$" to put in, with_values has an answer for each variable, so the result can be taken
    // without a test.
    texts.push_back(value.is_unknown ? *with_values(value.text, directory, environment(), "$")
                                     : value.text);
  }
  return texts;
}

// What the line itself doesn't set stays as it stands.
std::optional<LineWalk::Texts> LineWalk::held_by(std::string_view variable, const path& directory,
                                                 int depth) const {
  constexpr int kDeepest = 8;
  // `variable` keeps its braces, so that the last line can put it back as it stood. For
  // "{NAME%.c}" the name is "NAME" and the operation "%.c".
  std::string_view written = variable, operation = take_variable(written);
  const std::string_view name = take_name(operation);
  Texts texts;
  bool is_set = false;
  // Each value that the line gives the name counts, wherever it stands, and a single unknown one
  // makes the answer unknown.
  for (const ShellVariable& it : line_.variables) {
    if (it.name != name) continue;
    is_set = true;
    // Variables may name each other in a circle, as in "a=$b; b=$a", which only the depth brings
    // to an end.
    const auto values = depth < kDeepest ? values_of(it.value, directory, depth + 1) : std::nullopt;
    if (!values) return std::nullopt;
    for (const ShellWord& value : *values) {
      auto text = changed_by(operation, value.text);
      if (!text) return std::nullopt;
      texts.push_back(*std::move(text));
    }
  }
  if (is_set) return texts;
  return Texts{"$" + std::string(variable)};
}

const std::optional<LineWalk::Texts>& LineWalk::told_by(const std::string& line,
                                                        const path& directory, int depth) const {
  // The entry is there, still empty, before the question is asked. So for "x=$(cat $x)", where the
  // line leads back to itself, the second call finds "unknown" instead of going round forever.
  // References into a map stay valid while the inner calls add entries.
  const auto [told, is_new] = told_.try_emplace({line, directory});
  if (is_new) told->second = ask_for(line, directory, depth);
  return told->second;
}

// A line that only reads may run before anybody has allowed the whole.
std::optional<LineWalk::Texts> LineWalk::ask_for(const std::string& line, const path& directory,
                                                 int depth) const {
  constexpr std::size_t kMostLines = 16;
  if (line.empty()) return std::nullopt;
  if (line.starts_with("mktemp")) return Texts();  // a new file
  // By then it may tell something else.
  const auto is_written = [&](const ShellWord& output) {
    return output.text != "/dev/null" && line.find(output.text) != line.npos;
  };
  // In "sort a > list; rm $(cat list)" the file holds something else by the time "cat" runs, so
  // what it says now is no answer.
  if (std::ranges::any_of(line_.commands, [&](const ShellCommand& command) {
        return std::ranges::any_of(command.outputs, is_written);
      })) {
    return std::nullopt;
  }
  // The embedded line may have variables of its own: "ls $d" with two values for `d` is two lines
  // to ask.
  const auto lines = values_of({.text = line, .is_unknown = true}, directory, depth);
  if (!lines || lines->size() > kMostLines) return std::nullopt;
  Texts texts;
  for (const ShellWord& it : *lines) {
    const ShellLine read = read_line(it.text);
    // Both tests have to come before output_of, for each line by itself, as the values filled in
    // may have changed what it does.
    if (!only_reads(read) ||
        !is_held_to_looking(read, directory, GitRunner::ours, around_, false)) {
      return std::nullopt;
    }
    const auto told = around_.output_of(it.text, directory);
    if (!told) return std::nullopt;
    // A zero byte in the output means that names end with it, as "find -print0" writes them, and a
    // newline is then part of a name.
    const char end = told->find('\0') == told->npos ? '\n' : '\0';
    for (std::string_view rest = *told; !rest.empty();) {
      const std::string_view name = take_until(end, rest);
      if (name.empty()) continue;
      texts.emplace_back(name);
      // It may be several words for whoever reads it, and have quotes.
      if (end == '\0' || name.find_first_of(" \t'\"\\") == name.npos) continue;
      // All readings are kept side by side: the line "'a b' c" gives itself, "a b c", and then
      // "a", "b" and "c".
      std::string plain(name);
      std::erase_if(plain, [](char c) { return c == '\'' || c == '"' || c == '\\'; });
      std::ranges::replace(plain, '\t', ' ');
      texts.push_back(plain);
      for (std::string_view words = plain; !words.empty();) {
        const std::string_view word = take_until(' ', words);
        if (!word.empty()) texts.emplace_back(word);
      }
    }
  }
  if (texts.empty()) texts.emplace_back();  // "a$(true)" is "a"
  return texts;
}

std::optional<std::vector<ShellCommand>> LineWalk::with_more(const ShellCommand& command,
                                                             const path& directory) const {
  // Another machine is asked about each command.
  const std::size_t most_words = 20'000, most_commands = around_.are_here() ? 2'000 : 20;
  // A copy, since the empty texts are erased from it and the kept answer in told_ must stay as it
  // is.
  auto given = told_by(command.source, directory, 0);
  if (!given || given->size() > most_words) return std::nullopt;
  std::erase(*given, "");
  const auto is_place = [](const ShellWord& word) {
    return word.text.find("{}") != word.text.npos;
  };
  const auto places = std::ranges::count_if(command.words, is_place);
  // Makes one command with all the given texts: "cp {} /out" with "a" and "b" becomes "cp a b
  // /out". Where no word has "{}", the texts go to the end.
  const auto with = [&](std::span<const std::string> texts) {
    ShellCommand whole = command;
    whole.gets_more = false;
    whole.words.clear();
    for (const ShellWord& word : command.words) {
      if (!is_place(word)) {
        whole.words.push_back(word);
        continue;
      }
      for (const std::string& text : texts) {
        ShellWord filled = word;
        filled.text.replace(filled.text.find("{}"), 2, text);
        // The earlier spelling of the word no longer fits its text.
        filled.written.clear();
        whole.words.push_back(std::move(filled));
      }
    }
    for (const std::string& text : texts) {
      if (places == 0) whole.words.push_back({.text = text});
    }
    return whole;
  };
  // Where a copy goes to each of them, that is a command for each.
  const std::string itself = "{}";
  // A trial with "{}" standing for itself shows where the texts would end up. If the target of a
  // copy has the "{}", as in "cp a {}", joining all of them would turn all but the last into
  // sources.
  const Touched touched = touched_by(with(std::span(&itself, 1))).value_or(Touched());
  const bool copies_to_each =
      !touched.copied.empty() && !touched.changed.empty() && is_place(touched.changed[0]);
  if (places < 2 && !copies_to_each) return std::vector{with(*given)};
  if (given->size() > most_commands) return std::nullopt;
  std::vector<ShellCommand> commands;
  for (const std::string& text : *given) commands.push_back(with(std::span(&text, 1)));
  return commands;
}

std::optional<std::string> LineWalk::with_options_found(const ShellCommand& command,
                                                        const path& directory) const {
  // The length of the directory with its closing slash, by which "/p/-rf" in "/p" is cut to "-rf".
  const std::size_t begin = (directory / "").native().size();
  std::string line;
  bool has_found = false;
  for (const ShellWord& word : command.words) {
    ShellWord first = word;  // the name with which it begins
    first.text.resize(std::min(first.text.find('/'), first.text.size()));
    const auto files = word.may_be_more ? files_of(first, directory) : std::nullopt;
    std::string options;
    for (const path& file : files.value_or(std::vector<path>())) {
      const std::string name = file.native().substr(std::min(begin, file.native().size()));
      if (!name.starts_with('-') || name == first.text) continue;
      options += " " + shell_quote(name + word.text.substr(first.text.size()));
    }
    has_found |= !options.empty();
    // Names that look like options take the place of the pattern; the other names it matches are
    // left out.
    line += options.empty() ? " " + as_word(word) : options;
  }
  return has_found ? std::optional(line.substr(1)) : std::nullopt;
}

std::optional<std::string> LineWalk::without_unknown(const ShellCommand& command,
                                                     const path& directory) const {
  std::string line;
  bool has_unknown = false;
  const auto add = [&](const ShellWord& word) {
    if (!word.is_unknown) return void(line += " " + as_word(word));
    for (std::string text : texts_of(word, directory)) {
      // "a$" has a known part and becomes "a". "$" alone and "$/a" stay as they are and don't
      // count.
      const bool is_part = !text.starts_with("$/") && text.find_first_not_of('$') != text.npos;
      // What another command says may be an option.
      if (is_part) has_unknown |= std::erase(text, '$') > 0 || text.starts_with('-');
      line += " " + shell_quote(text);
    }
  };
  std::ranges::for_each(command.words, add);
  for (const ShellWord& output : command.outputs) {
    line += " >";
    add(output);
  }
  return has_unknown ? std::optional(line.substr(1)) : std::nullopt;
}

// Git is asked where the shell is until the line has made its folder.
std::optional<GitCall> LineWalk::git_call(ShellCommand command, const path& directory) const {
  const auto coming = coming_.find(directory);
  const bool is_coming = coming != coming_.end();
  for (ShellWord& word : command.words) {
    if (begins_at_home(word.text)) word.text = home() + word.text.substr(1);
    const path named = path(word.text).lexically_normal();  // "./../file" leads out as well
    // Git is asked from a directory further out, where ".." would lead elsewhere. From "/p/new",
    // "../a" is therefore written as "/p/a"; words that stay inside keep their text.
    if (is_coming && named.native().starts_with("..")) word.text = plain(directory / named);
  }
  return read_git_call(std::move(command), is_coming ? coming->second : directory);
}

void LineWalk::Places::come_from_failure() {
  may_have_failed = false;
  if (failed.empty()) return;
  // The places of failure come first and those reached so far behind them. In "cd a && b; c" from
  // "/p", `c` may run in "/p" or in "/p/a".
  for (path& other : std::exchange(directories, std::exchange(failed, {}))) {
    add_once(directories, std::move(other));
  }
  limit(directories);
}

void LineWalk::enter(const ShellCommand& command) {
  auto& [directories, left, failed, may_have_failed, is_anywhere] = now_;
  const auto& words = command.words;
  // Without an argument the shell goes home.
  const ShellWord target = words.size() > 1 ? words.back() : ShellWord{.text = "~"};
  const bool goes_back = program_name(command) == "popd" || target.text.starts_with('-') ||
                         target.text.starts_with('+');
  is_anywhere |= goes_back || words.size() > 2 || directories.size() == kMostDirectories;
  limit(left);
  // Taken after the limit and before the current places are added, so that it marks where those
  // begin. The rotation then puts them in front: with "/a" left before and "/b" current, the
  // result is "/b", "/a".
  const auto left_before = static_cast<std::ptrdiff_t>(left.size());
  for (const path& from : directories) add_once(left, from);
  if (goes_back) {
    directories = left;
    std::ranges::rotate(directories, directories.begin() + left_before);
    return;
  }
  // `stays` gathers where the shell may still be if this command doesn't run or its target is
  // unknown, `next` where it arrives.
  std::vector<path> stays, next;
  for (const path& from : directories) {
    const auto known = files_of(target, from);
    std::vector<path> meant = known.value_or(std::vector<path>());
    if (!known) {
      // It goes to these most likely. In a loop the shell may come to others as well.
      is_anywhere = true;
      meant = all_files_of(target, from, false).files;
      meant.resize(std::min(meant.size(), kMostDirectories));
    }
    const auto places = around_.look_at(meant, from);
    const bool is_there = std::ranges::any_of(places, &Surroundings::Place::is_directory);
    if (!known || !command.runs_for_all) add_once(stays, from);
    // Either this change or a command before it may fail, and then what comes after "&&" is
    // skipped while the shell is still in `from`.
    if (!is_there || may_have_failed) add_once(failed, from);
    for (const auto& to : places) {
      const path normal = plain(to.file);
      if (to.is_directory) {
        is_anywhere |= to.is_of_process;
        // For ".." shells take the last name off, whereas the system leaves the directory that a
        // link has led to.
        if (normal != to.file && normal != to.real &&
            around_.look_at(normal, from).real != to.real) {
          add_once(next, to.file);
        }
        add_once(next, normal);
      } else if (!is_there && to.real.empty() && !to.is_of_process) {
        // The line may make it before.
        const auto until_then = coming_.find(from);
        // A folder inside one that is itself still to come takes over the directory of the outer
        // one, so git_call gets the place from which the line first set out.
        coming_.emplace(normal, until_then == coming_.end() ? from : until_then->second);
        add_once(next, normal);
      }
    }
  }
  for (path& to : next) add_once(stays, std::move(to));
  // With nowhere to go, as when the target is a plain file, the shell remains where it was.
  if (!stays.empty()) directories = std::move(stays);
  limit(directories);
  limit(failed);
}

// Most lines need none.
const Environment& LineWalk::environment() const {
  if (!environment_) environment_ = around_.environment();
  return *environment_;
}

std::string LineWalk::home() const {
  // Both calls give the same kept object, without which the iterators couldn't be compared.
  const auto found = environment().find("HOME");
  return found == environment().end() ? "" : found->second;
}

}  // namespace brask
