/*
 * Splits a text into the members between its two "---" lines and the body behind them.
 * read_definition() finds the two lines and hands what is between them to read_members(), which
 * takes one line at a time and sorts each value into scalars or lists. Its helpers get the
 * remaining lines by reference and move them on past what they have used, so no line is read as a
 * member twice. definition_value() runs the same reader over a value to see whether it survives
 * without quotes.
 */
#include "base/text/definition_file.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <span>

#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/line_ends.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using Lines = std::span<const std::string_view>;

std::string unquoted(std::string_view text) {
  text = trim(text);
  const bool is_quoted = text.size() >= 2 && text.front() == text.back() &&
                         (text.front() == '"' || text.front() == '\'');
  if (!is_quoted) return std::string(text);
  const bool is_double = text.front() == '"';
  text = text.substr(1, text.size() - 2);
  std::string plain;
  for (std::size_t at = 0; at < text.size(); ++at) {
    // At the end of the text this is a zero, which matches no escape, so a last backslash stands
    // for itself.
    const char next = at + 1 < text.size() ? text[at + 1] : '\0';
    if (is_double && text[at] == '\\' && (next == 'n' || next == '"' || next == '\\')) {
      plain += next == 'n' ? '\n' : next;
      ++at;
    } else {
      plain += text[at];
      // The first quote of a pair is already added and the second is skipped: it''s becomes it's.
      if (!is_double && text[at] == '\'' && next == '\'') ++at;
    }
  }
  return plain;
}

bool is_indented(std::string_view line) { return line.starts_with(' ') || line.starts_with('\t'); }

// The items "- a" below a name. `lines` goes on behind them, if there are any.
std::vector<std::string> take_items(Lines& lines) {
  std::vector<std::string> items;
  std::size_t end = 0;
  // Blank lines and comments are passed over. Once there is an item, so are indented lines that
  // are none; before that, such a line ends the search at once, since it may be a wrapped value or
  // a nested member.
  for (; end < lines.size(); ++end) {
    const std::string_view line = trim(lines[end]);
    if (line.starts_with("- ")) {
      if (std::string item = unquoted(line.substr(2)); !item.empty()) {
        items.push_back(std::move(item));
      }
    } else if (!line.empty() && !line.starts_with('#') &&
               (items.empty() || !is_indented(lines[end]))) {
      break;  // without any, the lines are looked at again
    }
  }
  if (!items.empty()) lines = lines.subspan(end);
  return items;
}

// An indented text of several lines, which stay lines unless it is folded.
std::string take_block(Lines& lines, bool folded) {
  std::string text;
  while (!lines.empty() && (is_blank(lines.front()) || is_indented(lines.front()))) {
    const std::string_view line = trim(lines.front());
    lines = lines.subspan(1);
    // The lines "one", "" and "two" give "one two" when folded; otherwise the blank line stays, as
    // "one\n\ntwo".
    if (folded && line.empty()) continue;
    text.append(line).append(1, folded ? ' ' : '\n');
  }
  return std::string(trim(text));
}

std::vector<std::string> inline_items(std::string_view text) {
  std::vector<std::string> items;
  // The last part ends at the size of the text, which puts `begin` one behind it and ends the
  // loop. "a, 'b', , " gives a and b, as empty items are dropped.
  for (std::size_t begin = 0; begin <= text.size();) {
    const std::size_t end = std::min(text.find(',', begin), text.size());
    std::string item = unquoted(text.substr(begin, end - begin));
    if (!item.empty()) items.push_back(std::move(item));
    begin = end + 1;
  }
  return items;
}

std::size_t indentation(std::string_view line) {
  return std::min(line.find_first_not_of(" \t"), line.size());
}

bool names_a_member(std::string_view line) {
  const std::size_t colon = line.find(':');
  return colon != line.npos && (colon + 1 == line.size() || line[colon + 1] == ' ');
}

// The lines that are indented more than the one with the name, as one: where a long value was
// wrapped it goes on there. Members of the value itself are passed over.
std::string take_rest(Lines& lines, std::size_t indented, bool has_begun) {
  std::string rest;
  // Only a value that starts below its name can consist of members. Behind one that has begun on
  // the line of the name, "fail: at once" is more of its text.
  const bool has_members = !has_begun && !lines.empty() && names_a_member(trim(lines.front()));
  while (!lines.empty() && !is_blank(lines.front()) && indentation(lines.front()) > indented) {
    if (!has_members) rest.append(" ").append(trim(lines.front()));
    lines = lines.subspan(1);
  }
  return rest;
}

void read_members(Lines lines, DefinitionFile& file) {
  while (!lines.empty()) {
    const std::size_t indented = indentation(lines.front());
    const std::string_view line = trim(lines.front());
    // The line goes before the helpers are called, as they expect to start with the one below it.
    lines = lines.subspan(1);
    const std::size_t colon = line.find(':');
    if (line.starts_with('#') || colon == line.npos) continue;
    const std::string name(trim(line.substr(0, colon)));
    std::string value(trim(line.substr(colon + 1)));
    const bool is_block = value == "|" || value == "|-" || value == ">" || value == ">-";
    // Wrapped lines are added before the form of the value is looked at, so "[a," with "b]"
    // indented below it becomes "[a, b]" and is read as a list.
    if (!value.empty() && !is_block) value += take_rest(lines, indented, true);
    if (value.empty()) {
      if (auto items = take_items(lines); !items.empty()) {
        file.lists[name] = std::move(items);
      } else {
        file.scalars[name] = unquoted(take_rest(lines, indented, false));
      }
    } else if (is_block) {
      file.scalars[name] = take_block(lines, value.front() == '>');
    } else if (value.starts_with('[') && value.ends_with(']')) {
      file.lists[name] = inline_items(std::string_view(value).substr(1, value.size() - 2));
    } else {
      file.scalars[name] = unquoted(value);
    }
  }
}

}  // namespace

std::optional<std::string> DefinitionFile::text(
    std::initializer_list<std::string_view> names) const {
  for (const std::string_view name : names) {
    const auto found = scalars.find(name);
    if (found == scalars.end()) continue;
    // Blanks that quotes have kept are still there in `scalars`; they go only here.
    const std::string_view value = trim(found->second);
    return value.empty() ? std::nullopt : std::optional<std::string>(value);
  }
  return std::nullopt;
}

std::optional<bool> DefinitionFile::flag(std::initializer_list<std::string_view> names) const {
  return parse_bool_text(text(names).value_or(""));
}

// The result points into `lists`, so it is valid no longer than the entry there. It is null for a
// name that has only a single value.
const std::vector<std::string>* DefinitionFile::list(std::string_view name) const {
  const auto found = lists.find(name);
  return found == lists.end() ? nullptr : &found->second;
}

DefinitionFile read_definition(std::string_view text) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  // With the mark before it, the first line would not equal "---".
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  const std::vector<std::string_view> lines = split_lines(text);
  const auto is_edge = [](std::string_view line) { return trim(line) == "---"; };
  if (lines.empty() || !is_edge(lines.front())) {
    throw Failure("Missing YAML frontmatter opening '---'");
  }
  const auto end = std::find_if(lines.begin() + 1, lines.end(), is_edge);
  if (end == lines.end()) throw Failure("Missing YAML frontmatter closing '---'");

  DefinitionFile file;
  read_members(Lines(lines.begin() + 1, end), file);
  // The lines are views into `text`, so the end of the closing one gives the place where the body
  // starts.
  const auto behind = static_cast<std::size_t>(end->data() + end->size() - text.data());
  file.body = with_line_feeds(trim(text.substr(behind)));
  return file;
}

std::optional<bool> parse_bool_text(std::string_view text) {
  constexpr std::array<std::string_view, 4> kTrue = {"true", "yes", "on", "1"};
  constexpr std::array<std::string_view, 4> kFalse = {"false", "no", "off", "0"};
  const std::string word = to_lower(trim(text));
  if (std::ranges::count(kTrue, word) > 0) return true;
  if (std::ranges::count(kFalse, word) > 0) return false;
  return std::nullopt;
}

// Escapes just the three characters that unquoted() resolves between double quotes. A line feed
// must not stay as it is, since the reader would take what follows for a line of its own.
std::string quoted_definition_value(std::string_view value) {
  std::string quoted = "\"";
  for (const char c : value) {
    if (c == '\\' || c == '"' || c == '\n') quoted += '\\';
    quoted += c == '\n' ? 'n' : c;
  }
  return quoted + '"';
}

// Reads the value back as a member "v" and leaves the quotes out only if the same comes out: "a:
// b" stays bare, while "[a]" would become a list and " x " would lose its blanks.
std::string definition_value(std::string_view value) {
  DefinitionFile file;
  const std::string line = "v: " + std::string(value);
  const std::vector<std::string_view> lines = split_lines(line);
  read_members(lines, file);
  const auto read = file.scalars.find("v");
  const bool is_plain = lines.size() == 1 && !value.ends_with('\n') && read != file.scalars.end() &&
                        read->second == value && !value.empty();
  return is_plain ? std::string(value) : quoted_definition_value(value);
}

}  // namespace brask
