/*
 * Takes a line apart in one pass, character by character, and collects the simple commands in it
 * without giving up on bad syntax. Characters grow into a word, end_word() files the word under
 * the current command by what stood before it, and end_command() passes the command to
 * add_command(), which strips what only starts it. Scripts in quotes and substitutions go to a
 * fresh reader one level deeper, and its commands join the same list, ahead of the command that
 * holds them.
 */
#include "agent/workspace/rough_commands.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

#include "base/text/trim.h"

namespace brask {

namespace {

constexpr std::string_view kShells[] = {"sh", "bash", "dash", "zsh", "ksh", "eval"};
constexpr std::string_view kBeforeCommands[] = {
    "if",   "then",    "else", "elif", "do",    "while", "until",   "!",    "{",
    "time", "command", "exec", "sudo", "nohup", "nice",  "timeout", "xargs"};
constexpr std::string_view kRunForEach[] = {"-exec", "-execdir", "-ok", "-okdir"};

// "X=1" and "X=a/b" count, but "--file=x" and "./a=b" don't, because a dash or dot stands before
// the "=".
bool is_assignment(std::string_view word) {
  const std::size_t equals = word.find('=');
  return equals != word.npos && equals > 0 && word.find_first_of("/-.") > equals;
}

class RoughReader {
 public:
  // Scripts can hold others, each in quotes of its own.
  explicit RoughReader(int depth) : depth_(depth) {}

  std::vector<RoughCommand> read(std::string_view line) {
    rest_ = line;
    while (!rest_.empty()) read_next();
    end_command(true);
    return std::move(commands_);
  }

 private:
  enum class Next { word, input, ignored };

  char take() {
    const char c = rest_.front();
    rest_.remove_prefix(1);
    return c;
  }
  bool skip(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }

  void add(char c) {
    word_.text += c;
    in_word_ = true;
  }

  void end_word() {
    // A flag tells whether there is a word, not its text, so that '' still gives an empty word.
    // Without a word `next_` stays, so the blank in "> out" doesn't use it up.
    if (!std::exchange(in_word_, false)) return;
    CommandWord word = std::exchange(word_, {});
    const Next kind = std::exchange(next_, Next::word);
    if (kind == Next::word) found_.command.words.push_back(std::move(word));
    if (kind == Next::input) found_.command.inputs.push_back(std::move(word));
  }

  // `stays` is false when the command runs in a shell of its own, or only if another fails.
  void end_command(bool stays) {
    end_word();
    // A ">" with nothing behind it mustn't swallow the first word of the next command.
    next_ = Next::word;
    RoughCommand found = std::exchange(found_, {});
    // The separators on both sides of a command count: the old `is_sure_` comes from the one
    // before it, and `stays` from the one behind, which is also kept for the next command. In "a
    // || cd b; c" neither "a" nor "cd b" holds for all, but "c" does. The exchange stands first
    // because && could skip it otherwise.
    found.runs_for_all = std::exchange(is_sure_, stays) && stays && parentheses_ == 0;
    add_command(std::move(found));
  }

  void add_command(RoughCommand found) {
    auto& words = found.command.words;
    bool is_started = false;  // by another program, whose options stand first
    while (!words.empty()) {
      const std::string& word = words[0].text;
      const bool starts_another = contains(kBeforeCommands, word) || word == "env";
      const bool is_of_starter =
          is_started && (word.starts_with('-') || word == "{}" ||
                         (!word.empty() && word[0] >= '0' && word[0] <= '9'));
      if (!starts_another && !is_of_starter && !is_assignment(word)) break;
      found.gets_more |= word == "xargs";
      found.runs_for_all &= !starts_another;
      is_started |= starts_another;
      // `word` refers to this element, so it is erased last.
      words.erase(words.begin());
    }
    if (words.empty() && found.command.inputs.empty()) return;
    if (!words.empty() && contains(kShells, program_name(words[0].text))) {
      for (const CommandWord& word : words) {
        if (word.text.find_first_of(" \t\n") != std::string::npos) add_inner(word.text);
      }
    }
    const auto run = std::ranges::find_if(
        words, [](const CommandWord& word) { return contains(kRunForEach, word.text); });
    if (run != words.end()) {
      // "find . -exec rm {} \;" becomes "rm {} ;" and "find .". A second "-exec" is split off in
      // the recursion. The words are copied before they are erased.
      add_command({.command = {.words = {run + 1, words.end()}, .inputs = {}}, .gets_more = true});
      words.erase(run, words.end());
    }
    commands_.push_back(std::move(found));
  }

  void add_inner(std::string_view line) {
    constexpr int kDeepest = 8;
    // Depths 0 to 8 are read. What is nested deeper is dropped, which bounds the recursion.
    if (depth_ == kDeepest) return;
    for (RoughCommand& inner : RoughReader(depth_ + 1).read(line)) {
      inner.runs_for_all = false;
      commands_.push_back(std::move(inner));
    }
  }

  void read_next() {
    if (std::string_view(" \t\r\n;&|()<>'\"#").find(rest_[0]) == std::string_view::npos) {
      return read_text();
    }
    switch (const char c = take()) {
      case ' ':
      case '\t':
      case '\r':
        return end_word();
      case '\n':
        end_command(true);
        return skip_documents();
      case ';':
        return end_command(true);
      case '&':
        if (skip(">")) return read_output();
        return end_command(skip("&"));
      case '|':
        skip("|") || skip("&");
        return end_command(false);
      case '(':
        end_command(true);
        ++parentheses_;
        return;
      case ')':
        end_command(true);
        // A ")" may have no partner, as in a "case", and must not bring the count below zero.
        parentheses_ -= parentheses_ > 0;
        return;
      case '>':
        // In "2>err" the number names a stream and is no argument. In "echo 2 >x" the blank has
        // already ended the word, so it stays.
        if (word_.text.find_first_not_of("0123456789") == std::string::npos) {
          word_ = {};
          in_word_ = false;
        }
        return read_output();
      case '<':
        return read_input();
      case '\'': {
        const std::size_t end = std::min(rest_.find('\''), rest_.size());
        word_.text += rest_.substr(0, end);
        in_word_ = true;
        return rest_.remove_prefix(std::min(end + 1, rest_.size()));
      }
      case '"':
        in_word_ = true;
        while (!rest_.empty() && !skip("\"")) read_text();
        return;
      default:
        if (in_word_) return add(c);
        return rest_.remove_prefix(std::min(rest_.find('\n'), rest_.size()));  // a comment
    }
  }

  // One character, or what the shell puts in its place, also between double quotes.
  void read_text() {
    if (skip("\\\n")) return;
    if (skip("\\")) return rest_.empty() ? add('\\') : add(take());
    if (skip("`")) return read_inner(rest_.find('`'));
    if (skip("$(")) return read_inner(end_of_parentheses());
    const char c = take();
    if (c == '$' && !rest_.empty() && rest_[0] != ' ' && rest_[0] != '"') word_.expands = true;
    add(c);
  }

  void read_inner(std::size_t end) {
    end = std::min(end, rest_.size());
    add_inner(rest_.substr(0, end));
    rest_.remove_prefix(std::min(end + 1, rest_.size()));
    word_.expands = true;
    // The output isn't known, so "$" stands in for it: "$(ls)x" becomes the word "$x".
    add('$');
  }

  // Counting begins at 1 for the "$(" already taken. For "$((1+2))" the rest is "(1+2))", and the
  // result is 5.
  std::size_t end_of_parentheses() const {
    int open = 1;
    for (std::size_t i = 0; i < rest_.size(); ++i) {
      open += rest_[i] == '(' ? 1 : rest_[i] == ')' ? -1 : 0;
      if (open == 0) return i;
    }
    return rest_.size();
  }

  void read_output() {
    end_word();
    skip(">") || skip("|") || skip("&");
    // Set after end_word(), which resets it. In "2>&1" it is the "1" that gets ignored.
    next_ = Next::ignored;
  }

  void read_input() {
    end_word();
    if (skip("<<")) {
      next_ = Next::ignored;
    } else if (skip("<")) {
      skip("-");
      rest_ = trim_start(rest_);
      const std::size_t end = std::min(rest_.find_first_of(" \t\n;&|<>)"), rest_.size());
      std::string mark(rest_.substr(0, end));
      std::erase_if(mark, [](char c) { return c == '\'' || c == '"' || c == '\\'; });
      documents_.push_back(std::move(mark));
      rest_.remove_prefix(end);
    } else {
      next_ = Next::input;
    }
  }

  // Texts that stand in the line for commands to read.
  void skip_documents() {
    for (const std::string& mark : std::exchange(documents_, {})) {
      while (!rest_.empty()) {
        const std::size_t end = std::min(rest_.find('\n'), rest_.size());
        // Trimmed because "<<-" allows tabs before the mark. If the mark never comes, all the
        // remaining text is skipped.
        const bool is_end = trim(rest_.substr(0, end)) == mark;
        rest_.remove_prefix(std::min(end + 1, rest_.size()));
        if (is_end) break;
      }
    }
  }

  const int depth_;
  std::string_view rest_;
  std::vector<RoughCommand> commands_;
  RoughCommand found_;
  CommandWord word_;
  bool in_word_ = false;
  Next next_ = Next::word;
  bool is_sure_ = true;  // that the command runs at all, and in the shell of the line
  int parentheses_ = 0;
  std::vector<std::string> documents_;  // the marks at their ends
};

}  // namespace

std::vector<RoughCommand> rough_commands(std::string_view line) {
  return RoughReader(0).read(line);
}

}  // namespace brask
