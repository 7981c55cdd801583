/*
 * Splits a shell line into pipelines, commands and words in a single pass, and reduces a program's
 * path to a bare name. LineReader eats the line from the front: read_next() chooses by one
 * character, the quote and dollar readers add to the word being built, and end_word() files it
 * under the latest command. Quotes are resolved on the way, so what the shell would still replace
 * has to be marked on the word while it's read. A refusal anywhere discards the whole result.
 */
#include "agent/workspace/command_words.h"

#include <algorithm>
#include <utility>

#include "base/text/ascii.h"

namespace brask {

namespace {

// Behind a dollar sign they make it a variable; the last four are zsh's.
constexpr std::string_view kVariableBegins =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_@*#?$!-+^=~";

class LineReader {
 public:
  explicit LineReader(std::string_view line) : size_(line.size()), rest_(line) {}

  std::optional<std::vector<CommandPipeline>> read() {
    while (!refused_ && !rest_.empty()) {
      read_next();
      // Counted in the line as written, quotes included: for "ls -la", four characters are left
      // behind "ls", so its end is 6 - 4 = 2.
      if (in_word_) word_.end = size_ - rest_.size();
    }
    end_command();
    if (refused_) return std::nullopt;
    return std::move(commands_);
  }

 private:
  // Only sets a flag: the method that calls it may still add to the word, which does no harm
  // because read() then returns nothing.
  void refuse() { refused_ = true; }

  // Zero at the end, where no character of a line is one.
  char next() const { return rest_.empty() ? '\0' : rest_.front(); }
  char take() {
    const char c = next();
    if (!rest_.empty()) rest_.remove_prefix(1);
    return c;
  }

  void add(char c) {
    if (c == '[' && word_.expands) refuse();  // zsh calculates what follows, and may run it
    word_.text += c;
    in_word_ = true;
  }

  void end_word() {
    // Without a word begun nothing is filed, so several blanks in a row make no empty words, and a
    // blank behind "<" leaves the file still awaited.
    if (!std::exchange(in_word_, false)) return;
    const CommandWord word = std::exchange(word_, {});
    in_braces_ = false;
    SimpleCommand& command = commands_.back().back();
    // Only the first word behind "<" is the file: "sort <a -r" has the words "sort" and "-r" and
    // the input "a".
    if (!std::exchange(input_follows_, false)) {
      command.words.push_back(word);
    } else if (word.expands || word.text.starts_with("/dev/tcp/") ||
               word.text.starts_with("/dev/udp/")) {
      refuse();  // bash connects to a server then
    } else {
      command.inputs.push_back(word);
    }
  }

  void end_command() {
    end_word();
    // A "<" whose command ends before any file was named.
    if (input_follows_) refuse();
  }

  void read_next() {
    const char c = take();
    switch (c) {
      case ' ':
      case '\t':
        return end_word();
      case '&':
        if (take() != '&') return refuse();
        end_command();
        commands_.emplace_back(1);
        return;
      case '|':
        if (next() == '|') return refuse();
        end_command();
        commands_.back().emplace_back();
        return;
      case '<':
        // "{PATH}<file" sets a variable.
        if (next() == '<' || in_braces_) return refuse();
        end_command();
        input_follows_ = true;
        return;
      case '\'':
        return read_single_quotes();
      case '"':
        return read_double_quotes();
      case '$':
        // $'…' has escapes of its own, and $"…" is no dollar sign.
        if (next() == '\'' || next() == '"') return refuse();
        return read_dollar();
      case '\\':
        if (next() == '\n') return refuse();
        // Goes to add() and not to read_plain(), so an escaped "*" stays text and doesn't mark the
        // word.
        return add(rest_.empty() ? c : take());
      case '\0':
      case '\n':
      case '\r':
      case ';':
      case '>':
      case '`':
      case '(':
      case ')':
        return refuse();
      case '#':
        // A quote in a comment is none, and the comment ends with its line.
        if (!in_word_) return refuse();
        return add(c);
      case '2':
        if (!in_word_ && next() == '>') return read_error_target();
        return add(c);
      default:
        return read_plain(c);
    }
  }

  void read_plain(char c) {
    const bool could_be_option = !in_word_ || word_.text.starts_with('-');
    if (could_be_option && (c == '*' || c == '?' || c == '[')) word_.expands = true;
    if (c == '{') in_braces_ = true;
    // Both "{a,b}" and "{1..3}" become several words, while "{}" stays as it is.
    if (in_braces_ && (c == ',' || (c == '.' && next() == '.'))) word_.expands = true;
    add(c);
  }

  void read_dollar() {
    // These can also assign, and run what a value holds.
    if (next() == '(' || next() == '{' || next() == '[') return refuse();
    // A dollar sign at the end or before, say, "/" is plain text. Otherwise the name stays in the
    // text behind it, unresolved.
    if (kVariableBegins.find(next()) != kVariableBegins.npos) word_.expands = true;
    add('$');
  }

  void read_single_quotes() {
    const std::size_t end = rest_.find('\'');
    if (end == rest_.npos) return refuse();
    const std::string_view text = rest_.substr(0, end);
    // For fish that quote would be text.
    if (text.ends_with('\\')) return refuse();
    word_.text += text;
    in_word_ = true;
    rest_.remove_prefix(end + 1);
  }

  void read_double_quotes() {
    in_word_ = true;
    while (!refused_) {
      const char c = take();
      if (c == '"') return;
      // take() gives zero at the end of the line, so a quote that's never closed is refused here.
      if (c == '\0' || c == '`') return refuse();
      if (c == '$') {
        read_dollar();
      } else if (c != '\\') {
        add(c);
      } else if (next() == '\n') {
        refuse();
      } else if (next() == '"' || next() == '\\' || next() == '$' || next() == '`') {
        add(take());
      } else {
        // Before other characters the backslash is itself text: "\d" in double quotes keeps both.
        add(c);
      }
    }
  }

  // Behind "2".
  void read_error_target() {
    rest_.remove_prefix(1);
    rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t"), rest_.size()));
    const bool joined = rest_.starts_with('&');
    // With "&1" the search starts at 1, past its own "&", so "2>&1&&ls" still ends the target
    // before "&&".
    const std::size_t end = std::min(rest_.find_first_of(" \t\r\n&;|>", joined), rest_.size());
    const std::string_view target = rest_.substr(0, end);
    // "nul" would be a file here.
    if (target != "&1" && target != "/dev/null" && !equal_ignoring_case(target, "$null")) refuse();
    rest_.remove_prefix(end);
  }

  const std::size_t size_;
  std::string_view rest_;
  // There is always a last command to add to. "a | b && c" ends as two pipelines, of two commands
  // and of one.
  std::vector<CommandPipeline> commands_ = {CommandPipeline(1)};
  CommandWord word_;
  bool in_word_ = false;  // it may be empty, as between two quotes
  bool in_braces_ = false;
  bool input_follows_ = false;
  bool refused_ = false;
};

}  // namespace

// An empty line gives one command without words, and so does the place behind a trailing "|";
// callers can't count on a first word.
std::optional<std::vector<CommandPipeline>> read_command_line(std::string_view line) {
  return LineReader(line).read();
}

std::string program_name(std::string_view word) {
  constexpr std::string_view kSystemPrograms[] = {"/bin", "/usr/bin", "/usr/local/bin", "/sbin",
                                                  "/usr/sbin"};
  if (const std::size_t slash = word.rfind('/'); slash != word.npos) {
    // The directory must match exactly: "/usr/bin/grep" becomes "grep", but "./grep" has no name.
    if (std::ranges::find(kSystemPrograms, word.substr(0, slash)) == std::end(kSystemPrograms)) {
      return "";
    }
    word.remove_prefix(slash + 1);
  }
  std::string name = to_lower(word);
  if (name.ends_with(".exe")) name.resize(name.size() - 4);
  return name;
}

}  // namespace brask
