#include "agent/permission/shell_line.h"

#include <re2/re2.h>

#include <iterator>
#include <ranges>
#include <span>
#include <utility>

#include "agent/permission/programs.h"
#include "agent/permission/words_meant.h"
#include "base/text/ascii.h"
#include "base/text/escaped.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Behind a dollar sign they make it a variable; the last four are zsh's.
constexpr std::string_view kVariableBegins =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_@*#?$!-+^=~";
constexpr std::string_view kBeforeCommands[] = {"if",    "then", "else", "elif", "do",   "while",
                                                "until", "!",    "{",    "fi",   "done", "}"};
constexpr int kDeepest = 8;  // scripts can hold others, each in quotes of its own

bool is_assignment(std::string_view word) {
  const std::size_t equals = word.find('=');
  return equals != word.npos && (is_letter(word[0]) || word[0] == '_') &&
         word.find_first_of("/-.") > equals;
}

// Behind a backslash a blank belongs to the last word.
std::string_view without_blanks(std::string_view line) {
  return trim(line).ends_with('\\') ? trim_start(line) : trim(line);
}

std::string text_printed_by(const ShellCommand& command) {
  constexpr std::string_view kPrinters[] = {"echo", "printf", "write-output"};
  std::string text;
  if (!contains(kPrinters, program_name(command))) return text;
  for (const ShellWord& word : std::span(command.words).subspan(1)) {
    if (!text.empty() || !word.text.starts_with('-')) text += word.text + " ";
  }
  for (std::size_t at; (at = text.find("\\n")) != text.npos;) text.replace(at, 2, "\n");
  return text;
}

class LineReader {
 public:
  // A line within an `outer` one. If it `is_inner` it ends at its ")": only who reads it knows
  // which others are text.
  explicit LineReader(std::string_view line, LineReader* outer = nullptr, bool is_inner = false)
      : outer_(outer),
        depth_(outer ? outer->depth_ + 1 : 0),
        is_inner_(is_inner),
        line_text_(line),
        rest_(line) {}

  ShellLine read() {
    while (!rest_.empty() && !has_ended_) {
      const std::size_t begin = place();
      read_next();
      if (!in_word_) continue;
      word_.end = place();
      begin_ = std::min(begin_, begin);
    }
    end_command(true);
    end_line();
    if (!outer_) note_last_words();
    return std::move(line_);
  }
  // The same for a text between double quotes.
  ShellLine read_text() {
    while (!rest_.empty()) read_quoted();
    return std::move(line_);
  }

 private:
  enum class Next { word, input, output, text, ignored };
  // The mark at the end of a text that follows.
  struct Document {
    std::string mark;
    bool is_quoted, is_indented;
  };

  void starts() { line_.is_clear = false; }  // see `only_starts`
  void is_odd() { line_.is_clear = line_.only_starts = false; }
  void is_lost() {
    is_odd();
    line_.is_lost = true;
  }

  std::size_t place() const { return line_text_.size() - rest_.size(); }
  // Zero at the end.
  char next() const { return rest_.empty() ? '\0' : rest_.front(); }
  char take() {
    const char c = next();
    if (!rest_.empty()) rest_.remove_prefix(1);
    return c;
  }
  bool skip(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }

  void add(char c) {
    // zsh calculates what follows, and may run it.
    if (c == '[' && word_.is_unknown) is_odd();
    append({&c, 1});
    in_word_ = true;
  }
  // "$a'b'" becomes "${a}b", since a name ends before a quote.
  void append(std::string_view text) {
    static const RE2 kName("\\$[=^~+]?(\\w+)$"), kGoesOn("^\\w");
    if (word_.is_unknown && word_.text.size() == quote_ && RE2::PartialMatch(text, kGoesOn)) {
      RE2::Replace(&word_.text, kName, "${\\1}");
    }
    word_.text += text;
  }
  void note_quote() {
    in_word_ = is_quoted_ = true;
    quote_ = word_.text.size();
  }
  // A dollar sign that is one. Beside a variable nobody could tell which is which.
  void add_dollar() {
    has_dollar_ = true;
    add('$');
  }

  ShellWord take_word() {
    in_word_ = in_braces_ = is_quoted_ = false;
    quote_ = 0;
    signs_.clear();
    const std::size_t begin = std::exchange(begin_, std::string_view::npos);
    if (begin < word_.end) word_.written = line_text_.substr(begin, word_.end - begin);
    return std::exchange(word_, {});
  }

  // In a value and in the name of a file braces are letters like others.
  bool opens_braces() const {
    const auto is_value = [](const ShellWord& word) { return is_assignment(word.text); };
    return next_ == Next::word && !(is_value(word_) && std::ranges::all_of(found_.words, is_value));
  }

  std::size_t& words_made() { return outer_ ? outer_->words_made() : words_made_; }

  // The word that ends here, or those for which it stands.
  std::vector<ShellWord> take_words() {
    constexpr std::size_t kMost = 2'000;
    const bool opens = opens_braces();
    const std::vector<OpenSign> signs = std::exchange(signs_, {});
    std::vector<ShellWord> words;
    words.push_back(take_word());
    if (signs.empty()) return words;
    auto meant = words_meant(words[0], signs, opens, kMost - words_made());
    if (!meant) {
      is_lost();
      return words;
    }
    if (meant->size() > 1) words_made() += meant->size();
    return *std::move(meant);
  }

  void end_word() {
    if (!in_word_) return;
    std::vector<ShellWord> words = take_words();
    const bool is_unknown = std::ranges::any_of(words, &ShellWord::is_unknown);
    if (std::exchange(has_dollar_, false) && is_unknown) is_odd();
    const Next kind = std::exchange(next_, Next::word);
    if (kind == Next::word) {
      std::ranges::move(words, std::back_inserter(found_.words));
    } else if (kind == Next::input) {
      const ShellWord& word = words[0];
      // bash connects to a server for the last two.
      if (word.is_unknown || word.may_be_more || word.text.starts_with("/dev/tcp/") ||
          word.text.starts_with("/dev/udp/")) {
        is_odd();
      }
      found_.inputs.push_back(std::move(words[0]));
    } else if (kind == Next::output) {
      found_.outputs.push_back(std::move(words[0]));
    } else if (kind == Next::text) {
      if (!words[0].is_unknown) found_.source = as_source("echo " + as_word(words[0]));
      texts_.push_back(std::move(words[0].text));
    }
  }

  bool has_begun() const {
    return !found_.words.empty() || !found_.inputs.empty() || !found_.outputs.empty();
  }
  // `stays` is false when the command runs in a shell of its own.
  void end_command(bool stays) {
    end_word();
    if (std::exchange(next_, Next::word) != Next::word) is_odd();
    ShellCommand found = std::exchange(found_, {});
    found.runs_for_all = is_sure_ && stays;
    if (found.words.empty()) starts();
    is_sure_ = true;
    add_command(std::move(found));
    pipeline_ = rest_;
  }

  // Whoever writes more than that isn't understood.
  static std::string as_source(std::string_view text) {
    constexpr std::size_t kLongest = 4'000;
    return text.size() > kLongest ? "" : std::string(without_blanks(text));
  }

  // What the commands before a "|" are, without the words that lead to them.
  std::string source_before_bar() const {
    std::string_view text = trim(pipeline_.substr(0, pipeline_.size() - rest_.size() - 1));
    for (;;) {
      const std::size_t end = std::min(text.find_first_of(" \t\n"), text.size());
      if (end == text.size() || !contains(kBeforeCommands, text.substr(0, end))) break;
      text = trim(text.substr(end));
    }
    const bool is_group = text.starts_with('(') && text.ends_with(')');
    return as_source(is_group ? text.substr(1, text.size() - 2) : text);
  }

  void note_value(ShellWord word) {
    const std::size_t equals = word.text.find('=');
    if (equals == word.text.npos) return;
    const bool adds = equals > 0 && word.text[equals - 1] == '+';
    std::string name = word.text.substr(0, equals - adds);
    word.text.erase(0, equals + 1);
    if (adds) add_to_value(name, word);
    line_.variables.push_back({std::move(name), std::move(word)});
  }

  // Behind "+=" a word goes on with what the variable has held before.
  void add_to_value(const std::string& name, ShellWord& word) const {
    constexpr std::size_t kLongest = 1'000;
    const auto before = std::ranges::find(line_.variables.rbegin(), line_.variables.rend(), name,
                                          &ShellVariable::name);
    if (before == line_.variables.rend() || before->value.text.size() >= kLongest) return;
    const ShellWord& held = before->value;
    word.text.insert(0, held.text);
    word.is_unknown |= held.is_unknown;
    word.lines.insert(word.lines.begin(), held.lines.begin(), held.lines.end());
  }

  // "NAME=(a b)"
  void read_array() {
    std::string name = take_word().text;
    name.pop_back();
    if (name.ends_with('+')) name.pop_back();
    const std::size_t begin = line_.commands.size();
    read_inner(true);  // which may also run some
    for (const ShellCommand& part : std::span(line_.commands).subspan(begin)) {
      for (const ShellWord& value : part.words) line_.variables.push_back({name, value});
    }
    if (rest_.starts_with('#')) is_lost();  // which is no comment there
  }

  // Variables that get their values as the words of a command.
  void note_variables(const ShellCommand& command) {
    constexpr std::string_view kSet[] = {"export",   "local", "declare", "typeset",
                                         "readonly", "env",   "time",    "sudo"};
    constexpr std::string_view kRead[] = {"read", "mapfile", "readarray"};
    const auto& words = command.words;
    if (words.empty()) return;
    const std::string& name = words[0].text;
    if (name == "for" && words.size() > 3 && words[2].text == "in") {
      for (const ShellWord& value : std::span(words).subspan(3)) {
        line_.variables.push_back({words[1].text, value});
      }
    } else if (contains(kSet, name)) {
      std::ranges::for_each(words, [&](const ShellWord& word) { note_value(word); });
    } else if (contains(kRead, name)) {
      const ShellWord told{.text = "$()", .is_unknown = true, .lines = {command.source}};
      for (const ShellWord& word : std::span(words).subspan(1)) {
        if (!word.text.starts_with('-')) line_.variables.push_back({word.text, told});
      }
    } else if (name == "printf" && words.size() > 2 && words[1].text.starts_with("-v")) {
      const bool is_next = words[1].text.size() == 2;
      std::string line = name;
      for (const ShellWord& word : std::span(words).subspan(is_next ? 3 : 2)) {
        line += " " + as_word(word);
      }
      line_.variables.push_back({is_next ? words[2].text : words[1].text.substr(2),
                                 {.text = "$()", .is_unknown = true, .lines = {std::move(line)}}});
    }
  }

  // "$_" is the last word of a command before.
  void note_last_words() {
    static const RE2 kLastWord("\\$\\{?_\\b");
    const auto is_meant = [](const ShellWord& word) {
      return word.is_unknown && RE2::PartialMatch(word.text, kLastWord);
    };
    bool is_needed = false;  // by a command behind this one
    for (const ShellCommand& command : std::views::reverse(line_.commands)) {
      const auto& words = command.words;
      if (is_needed && !words.empty() && !is_meant(words.back())) {
        line_.variables.push_back({"_", words.back()});
      }
      is_needed = is_needed || std::ranges::any_of(words, is_meant) ||
                  std::ranges::any_of(command.outputs, is_meant);
    }
  }

  // What a loop reads stands behind it.
  void note_source_of_loop(const std::string& source) {
    for (ShellVariable& variable : line_.variables) {
      for (std::string& line : variable.value.lines) {
        if (line.empty()) line = source;
      }
    }
  }

  void add_command(ShellCommand found) {
    auto& words = found.words;
    if (words.size() > 2 && words[0].text == "for" && words[2].text == "do") {
      words.erase(words.begin(), words.begin() + 2);  // "for NAME do rm a"
    }
    const std::size_t given = words.size();
    for (; !words.empty() && contains(kBeforeCommands, words[0].text); words.erase(words.begin())) {
      found.runs_for_all = false;
    }
    if (words.size() < given) is_odd();
    for (; !words.empty() && is_assignment(words[0].text); words.erase(words.begin())) {
      note_value(words[0]);
      starts();
    }
    if (found.source.empty() && found.inputs.size() == 1) {
      found.source = as_source("cat " + shell_quote(found.inputs[0].text));
    }
    if (words.empty() && !found.source.empty()) note_source_of_loop(found.source);
    if (!words.empty()) cases_ += words[0].text == "case" ? 1 : words[0].text == "esac" ? -1 : 0;
    if (words.empty() && found.inputs.empty() && found.outputs.empty()) return;
    note_variables(found);
    const Started started = started_by(found);
    const std::string source = found.source;
    const bool gets_more = found.gets_more;
    line_.commands.push_back(std::move(found));
    for (const std::string& script : started.scripts) add_inner(script, gets_more, source);
    for (ShellCommand inner : started.commands) {
      starts();
      inner.is_started = true;
      inner.runs_for_all = false;
      if (inner.source.empty()) inner.source = source;
      if (depth_ < kDeepest) {
        ++depth_;
        add_command(std::move(inner));
        --depth_;
      }
    }
  }

  // `source` is where the words come from that a script for "xargs" or "find" gets.
  void add_inner(std::string_view line, bool gets_more = false, const std::string& source = {}) {
    if (depth_ >= kDeepest) return is_lost();
    ShellLine read = LineReader(line, this).read();
    for (ShellCommand& inner : read.commands) inner.runs_for_all = false;
    add_inner(std::move(read), gets_more, source);
  }
  void add_inner(ShellLine read, bool gets_more = false, const std::string& source = {}) {
    is_odd();
    const auto is_place = [](const ShellWord& word) {
      return word.text.find("{}") != word.text.npos;
    };
    for (ShellCommand& inner : read.commands) {
      if ((gets_more || !source.empty()) && std::ranges::any_of(inner.words, is_place)) {
        inner.gets_more = true;
        inner.source = source;
      }
      line_.commands.push_back(std::move(inner));
    }
    std::ranges::move(read.variables, std::back_inserter(line_.variables));
    line_.runs_on |= read.runs_on;
    line_.is_lost |= read.is_lost;
  }

  // Behind "[[", where these signs compare texts and join what is compared.
  bool is_for_test(char c) const {
    const auto& words = found_.words;
    const auto first = std::ranges::find_if_not(
        words, [](const ShellWord& word) { return contains(kBeforeCommands, word.text); });
    return std::string_view("()|&<>").find(c) != std::string_view::npos && first != words.end() &&
           first->text == "[[" && first->is_open && (in_word_ ? word_ : words.back()).text != "]]";
  }

  void read_next() {
    const char c = take();
    if (is_for_test(c)) {
      is_odd();
      return add(c);
    }
    switch (c) {
      case '\r':
        is_odd();
        return end_word();
      case ' ':
      case '\t':
        return end_word();
      case '\n':
        // "a ||" goes on in the next line.
        if (in_word_ || has_begun() || next_ != Next::word) end_command(true);
        return end_line();
      case ';':
        return end_command(true);
      case '&':
        if (skip(">")) return read_output();
        if (!skip("&")) {
          is_odd();
          line_.runs_on = true;
          return end_command(false);
        }
        end_command(true);
        found_.comes_anyway = false;
        return;
      case '|':
        if (skip("|")) {
          end_command(true);
        } else {
          std::string source = source_before_bar();
          const std::string_view pipeline = pipeline_;
          if (skip("&")) is_odd();
          end_command(false);
          pipeline_ = pipeline;
          found_.comes_anyway = false;
          found_.reads_pipe = true;
          found_.source = std::move(source);
        }
        is_sure_ = false;
        return;
      case '(':
        return read_parenthesis();
      case ')':
        is_odd();
        end_command(true);
        has_ended_ = is_inner_ && (cases_ <= 0 || !has_cases_);  // else it stands behind a pattern
        return;
      case '>':
        return read_output();
      case '<':
        return read_input();
      case '\'':
        return read_single_quotes();
      case '"':
        return read_double_quotes();
      case '$':
        return read_dollar(false);
      case '`':
        word_.is_open = true;
        return read_backticks();
      case '\\':
        if (skip("\n")) return starts();
        note_quote();
        if (skip("$")) return add_dollar();
        return add(rest_.empty() ? c : take());
      case '#':
        if (in_word_) return add(c);
        return rest_.remove_prefix(std::min(rest_.find('\n'), rest_.size()));  // a comment
      default:
        return read_plain(c);
    }
  }

  void read_plain(char c) {
    // "[ -f x ]" begins with the name of a program.
    if (c == '[' && !in_word_ && next() == ' ') {
      word_.text = c;
      in_word_ = true;
      return;
    }
    const bool begins_sequence = c == '.' && next() == '.' && !rest_.starts_with(".}");
    const std::string_view others = in_braces_ ? "~}," : in_word_ ? "" : "~";
    in_braces_ |= c == '{';
    if (std::string_view("*?[{").find(c) != std::string_view::npos ||
        others.find(c) != others.npos || (in_braces_ && begins_sequence)) {
      const std::size_t at = place() - 1;
      signs_.push_back({c, word_.text.size(), at - std::min(begin_, at)});
    }
    add(c);
  }

  void read_parenthesis() {
    is_odd();
    if (in_word_ && word_.text.ends_with('=')) return read_array();
    const std::string_view pipeline = pipeline_;
    end_command(true);
    if (!skip_sum()) read_inner();
    pipeline_ = pipeline;  // "| b" may stand behind "(a)", and gets all of it
  }

  void read_dollar(bool is_quoted) {
    if (skip("(nproc)")) {
      starts();
      return add('1');  // some number
    }
    word_.is_open |= !is_quoted;
    if (!is_quoted && next() == '\'') return read_escapes();
    if (!is_quoted && next() == '"') return is_odd();  // this is no dollar sign
    if (is_quoted && read_fixed_text()) return;
    if (skip("(")) return add_output_of(skip_sum() ? "" : read_inner());
    if (!is_quoted && skip_blank()) {
      is_odd();
      return end_word();
    }
    // These can also assign, and run what a value holds.
    if (next() == '{' || next() == '[') is_odd();
    if (next() == '{') return read_braces(is_quoted);
    if (next() != '[' && (next() == '\0' || kVariableBegins.find(next()) == kVariableBegins.npos)) {
      return add_dollar();
    }
    word_.is_unknown = true;
    add('$');
    if (next() == '$') add(take());  // "$$'a'" ends with a plain text
  }

  // Behind a dollar sign: what these variables hold ends with a blank.
  bool skip_blank() {
    static const RE2 kBlank("(?:IFS|PS[1-4])\\b|\\{(?:IFS|PS[1-4])\\}");
    re2::StringPiece rest(rest_.data(), rest_.size());
    if (!RE2::Consume(&rest, kBlank)) return false;
    rest_.remove_prefix(rest_.size() - rest.size());
    return true;
  }

  // "$(cat <<'END' …)" behind its dollar sign, which is how agents write a text of several lines.
  bool read_fixed_text() {
    static const RE2 kBegin("(\\( *cat *<< *'(\\w+)'\n)");
    const std::string_view before = rest_;
    re2::StringPiece rest(rest_.data(), rest_.size());
    std::string begin, mark;
    if (!documents_.empty() || !RE2::Consume(&rest, kBegin, &begin, &mark)) return false;
    rest_.remove_prefix(begin.size());
    const std::string text = read_until({mark, true, false});
    rest_ = trim_start(rest_);
    // For bash a line that goes on behind the mark may end the text as well.
    const bool ends_before = ("\n" + text).find("\n" + mark) != text.npos;
    if (ends_before || !skip(")")) {
      rest_ = before;
      return false;
    }
    starts();
    has_dollar_ |= text.find('$') != text.npos;
    append(std::string_view(text).substr(0, text.find_last_not_of('\n') + 1));
    return true;
  }

  // "${…}" behind its dollar sign: what separates words elsewhere doesn't there.
  void read_braces(bool is_quoted) {
    word_.is_unknown = true;
    add('$');
    if (depth_ >= kDeepest) return is_lost();
    // In "${a:-it's}" the quote is text, and in "${a%'}'}" it isn't.
    const std::size_t sign = rest_.find_first_of(":-+=?%#/^,}", 2);
    const bool is_text = is_quoted && sign != rest_.npos &&
                         std::string_view(":-+=?").find(rest_[sign]) != rest_.npos;
    ++depth_;
    while (next() != '}' && !rest_.empty()) {
      if (skip("\"")) {
        read_double_quotes();
      } else if (!is_text && skip("'")) {
        read_single_quotes();
      } else if (skip("\\")) {
        add(take());
      } else {
        read_quoted();
      }
    }
    --depth_;
    if (!skip("}")) return is_lost();
    add('}');
  }

  // Behind the dollar sign of $'…'.
  void read_escapes() {
    is_odd();
    take();
    note_quote();
    while (!rest_.empty() && !skip("'")) {
      const char c = take();
      if (c != '\\') {
        append({&c, 1});
        continue;
      }
      const char escaped = take();
      const bool is_itself = escaped == '\'' || escaped == '"' || escaped == '\\';
      // Whoever writes a plain letter in another way doesn't want it to be read.
      word_.is_unknown |= !is_itself && escaped != 'n' && escaped != 't';
      word_.text += is_itself ? escaped : escaped == 'n' ? '\n' : escaped == 't' ? '\t' : '$';
    }
  }

  void read_single_quotes() {
    const std::size_t end = rest_.find('\'');
    const std::string_view text = rest_.substr(0, end);
    // For fish a quote behind a backslash would be text.
    if (end == rest_.npos) is_lost();
    if (text.ends_with('\\')) is_odd();
    note_quote();
    append(text);
    note_quote();
    has_dollar_ |= text.find('$') != text.npos;
    rest_.remove_prefix(std::min(text.size() + 1, rest_.size()));
  }

  void read_double_quotes() {
    note_quote();
    while (!skip("\"")) {
      if (rest_.empty()) return is_lost();
      read_quoted();
    }
    note_quote();
  }

  // One character between double quotes, or what the shell puts in its place.
  void read_quoted() {
    const char c = take();
    if (c == '`') return read_backticks();
    if (c == '$') return read_dollar(true);
    if (c != '\\') return add(c);
    if (skip("\n")) return is_odd();
    if (skip("$")) return add_dollar();
    add(next() == '"' || next() == '\\' || next() == '`' ? take() : c);
  }

  // Between backticks some backslashes are for this shell, and the others for the inner one.
  void read_backticks() {
    std::string line;
    while (!skip("`")) {
      if (rest_.empty()) return is_lost();
      const char c = take();
      const bool escapes = c == '\\' && (next() == '`' || next() == '$' || next() == '\\');
      line += escapes ? take() : c;
    }
    add_inner(line);
    add_output_of(as_source(line));
  }

  void add_output_of(std::string line) {
    word_.lines.push_back(std::move(line));
    word_.is_unknown = true;
    for (const char c : std::string_view("$()")) add(c);
  }

  // Behind "(", up to its ")". Gives what stands there.
  std::string read_inner(bool is_array = false) {
    is_odd();
    if (depth_ >= kDeepest) {
      is_lost();
      return "";
    }
    LineReader inner(rest_, this, true);
    inner.has_cases_ = !is_array;
    ShellLine read = inner.read();
    if (!read.commands.empty()) {
      ++read.commands.front().shells_begun;
      ++read.commands.back().shells_ended;
    }
    add_inner(std::move(read));
    if (!inner.has_ended_) is_lost();
    std::ranges::move(inner.documents_, std::back_inserter(documents_));
    const std::size_t size = rest_.size() - inner.rest_.size() - inner.has_ended_;
    const std::string_view text = rest_.substr(0, size);
    rest_ = inner.rest_;
    return as_source(text);
  }

  // Behind the first "(" of "((a << 1))", where only numbers are meant. "((a); b)" is none.
  bool skip_sum() {
    constexpr std::size_t kLongest = 1'000;
    int open = 0;
    for (std::size_t i = 0; i < std::min(rest_.size(), kLongest); ++i) {
      open += rest_[i] == '(' ? 1 : rest_[i] == ')' ? -1 : 0;
      if (open > 0) continue;
      if (i == 0 || !rest_.substr(i).starts_with("))")) return false;
      add_inner(LineReader(rest_.substr(1, i - 1), this).read_text());
      rest_.remove_prefix(i + 2);
      return true;
    }
    return false;
  }

  // "<(…)" and ">(…)" stand for a file, which has no name here.
  void read_process() {
    std::string line = read_inner();
    if (std::exchange(next_, Next::word) != Next::word) {
      found_.source = std::move(line);
    } else {
      add('-');
    }
  }

  // Before "<" and ">" may stand the number of what comes from there, or goes there.
  std::string take_number() {
    if (!in_word_ || is_quoted_ ||
        word_.text.find_first_not_of("0123456789") != std::string::npos) {
      return "";
    }
    return take_word().text;
  }

  void read_output() {
    const bool is_of_errors = take_number() == "2";
    if (skip_harmless_target()) return is_of_errors ? void() : starts();
    is_odd();
    end_word();
    if (skip("(")) return read_process();
    skip(">") || skip("|");
    // "2>&1" names no file, and "1>&file" does.
    const bool joins = skip("&") && !rest_.empty() &&
                       std::string_view("-0123456789").find(next()) != std::string_view::npos;
    next_ = joins ? Next::ignored : Next::output;
  }

  // Errors may be thrown away, or go where the output goes.
  bool skip_harmless_target() {
    const std::string_view behind = trim_start(rest_.substr(0, rest_.find('\n')));
    const bool joined = behind.starts_with('&');
    const std::size_t end = std::min(behind.find_first_of(" \t\r\n&;|>)", joined), behind.size());
    const std::string_view target = behind.substr(0, end);
    // "nul" would be a file here.
    if (target != "&1" && target != "/dev/null" && !equal_ignoring_case(target, "$null")) {
      return false;
    }
    rest_.remove_prefix(static_cast<std::size_t>(behind.data() - rest_.data()) + end);
    return true;
  }

  void read_input() {
    // "{PATH}<file" sets a variable.
    if (in_braces_) is_odd();
    take_number();
    end_word();
    if (next_ != Next::word) is_odd();
    if (skip("(")) return read_process();
    if (skip("<<")) {
      is_odd();
      next_ = Next::text;
    } else if (skip("<")) {
      is_odd();
      const bool is_indented = skip("-");
      rest_ = trim_start(rest_);
      const std::size_t end = std::min(rest_.find_first_of(" \t\n;&|<>)"), rest_.size());
      std::string mark(rest_.substr(0, end));
      // Blanks may stand between quotes, as in "<<'THE END'".
      static const RE2 kWhole(R"(([^'"\\$]|\\.|'[^']*'|"[^"]*"|\$\w)*)");
      if (!RE2::FullMatch(mark, kWhole)) is_lost();
      const bool is_quoted =
          std::erase_if(mark, [](char c) { return c == '\'' || c == '"' || c == '\\'; }) > 0;
      documents_.push_back({std::move(mark), is_quoted, is_indented});
      rest_.remove_prefix(end);
    } else if (skip("&")) {  // "0<&3" names no file
      is_odd();
      next_ = Next::ignored;
    } else {
      if (skip(">")) is_odd();  // opened for both
      next_ = Next::input;
    }
  }

  // What stands in the line for commands to read, or is printed there, is for a shell if there is
  // one.
  void end_line() {
    if (!has_ended_) {  // else they follow behind the outer line
      for (const Document& document : std::exchange(documents_, {})) {
        texts_.push_back(read_until(document));
        if (document.is_quoted) continue;
        add_inner(LineReader(texts_.back(), this).read_text());
      }
    }
    const auto commands = std::span(line_.commands).subspan(line_begin_);
    std::vector<std::string> texts = std::exchange(texts_, {});
    if (std::ranges::any_of(commands, reads_commands)) {
      std::ranges::transform(commands, std::back_inserter(texts), text_printed_by);
      for (const std::string& text : texts) {
        if (!text.empty()) add_inner(text);
      }
    } else if (!texts.empty()) {  // a script for another program is as good as one in quotes
      for (const ShellCommand& command : std::vector(commands.begin(), commands.end())) {
        if (!touched_by(command).value_or(Touched()).runs_file) continue;
        line_.commands.push_back({.words = {command.words[0], {.text = joined(texts, "\n")}}});
      }
    }
    line_begin_ = line_.commands.size();
    pipeline_ = rest_;
  }

  std::string read_until(const Document& document) {
    std::string text;
    while (!rest_.empty()) {
      const std::string_view line = take_until('\n', rest_);
      std::string_view end = line;
      if (document.is_indented)
        end.remove_prefix(std::min(end.find_first_not_of('\t'), end.size()));
      if (end == document.mark) break;
      // In "$(…)" bash ends it at "END)" as well.
      if (is_inner_ && end.starts_with(document.mark) && end.find(')') != end.npos) is_lost();
      text.append(line) += '\n';
    }
    return text;
  }

  LineReader* const outer_;
  int depth_;
  const bool is_inner_;
  bool has_ended_ = false;
  const std::string_view line_text_;
  std::string_view rest_;
  std::string_view pipeline_ = rest_;  // from its first command on
  ShellLine line_;
  ShellCommand found_;
  ShellWord word_;
  bool in_word_ = false;  // it may be empty, as between two quotes
  bool is_quoted_ = false;
  std::size_t quote_ = 0;  // where in the word the last one begins or ends
  bool has_dollar_ = false;
  std::size_t begin_ = std::string_view::npos;  // of the word in the line
  std::vector<OpenSign> signs_;                 // in the word
  bool in_braces_ = false;
  std::size_t words_made_ = 0;  // by braces
  Next next_ = Next::word;
  bool is_sure_ = true;    // that the command runs at all, and in the shell of the line
  int cases_ = 0;          // that are open,
  bool has_cases_ = true;  // if "case" is no plain word here
  // Since the last end of a line:
  std::size_t line_begin_ = 0;       // its first command
  std::vector<Document> documents_;  // of texts that follow
  std::vector<std::string> texts_;   // those that stand in the line itself
};

void add_meant(std::vector<ShellCommand>& all, std::vector<ShellCommand> commands, int depth) {
  const bool is_read_by_shell = std::ranges::any_of(commands, reads_commands);
  for (ShellCommand& command : commands) {
    if (depth < kDeepest && (is_read_by_shell || may_run_texts(command))) {
      for (const ShellWord& word : command.words) {
        if (word.text.find_first_of(" \t\n") == std::string::npos) continue;
        // Of "CC=gcc $FLAGS" make takes no more for a line.
        const std::size_t begin = is_assignment(word.text) ? word.text.find('=') + 1 : 0;
        add_meant(all, read_line(std::string_view(word.text).substr(begin)).commands, depth + 1);
      }
    }
    all.push_back(std::move(command));
  }
}

}  // namespace

ShellLine read_line(std::string_view line) { return LineReader(without_blanks(line)).read(); }

std::string with_lines(const ShellWord& word) {
  std::string text = word.text;
  std::size_t at = 0;
  for (const std::string& line : word.lines) {
    at = text.find("$()", at);
    if (at == text.npos) break;
    text.insert(at + 2, line);
    at += line.size() + 3;
  }
  return text;
}

std::string as_word(const ShellWord& word) {
  if (!word.written.empty()) return word.written;
  const bool is_plain = !word.text.empty() && is_plain_word(word.text, "_-./:,+@%");
  return is_plain ? word.text : shell_quote(word.text);
}

std::vector<ShellCommand> commands_meant_by(std::string_view line) {
  std::vector<ShellCommand> all;
  add_meant(all, read_line(line).commands, 0);
  return all;
}

std::string program_name(std::string_view word) {
  word.remove_prefix(word.rfind('/') + 1);  // 0 when there is none
  std::string name = to_lower(word);
  if (name.ends_with(".exe")) name.resize(name.size() - 4);
  // "gcc-12" and "python3.11" are programs with their versions.
  const std::size_t end = name.find_last_not_of("0123456789.") + 1;
  if (end == 0) return name;  // "."
  if (end > 1 && end < name.size() && name[end - 1] == '-') return name.substr(0, end - 1);
  return name.substr(0, name.find('.', end));
}

std::string program_name(const ShellCommand& command) {
  return command.words.empty() ? "" : program_name(command.words[0].text);
}

std::string system_program(std::string_view word) {
  constexpr std::string_view kPlaces[] = {"/bin", "/usr/bin", "/usr/local/bin", "/sbin",
                                          "/usr/sbin"};
  const std::size_t slash = word.rfind('/');
  if (slash != word.npos && !contains(kPlaces, word.substr(0, slash))) return "";
  return program_name(word);
}

}  // namespace brask
