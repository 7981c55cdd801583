/*
 * Builds the tree of a pattern by recursive descent: a choice reads sequences, a sequence reads
 * groups and atoms, and a group reads a choice again. All of them share one reader, which holds
 * the cursor and the current flags; groups change the flags and put them back. Each method starts
 * at its first character and leaves the cursor behind its last. Any error ends the parsing with
 * BadPattern. Besides that, plain text can be made into a tree without giving its characters a
 * meaning, and the total length of patterns is limited.
 */
#include "search/text/regex_parser.h"

#include <set>
#include <utility>

#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "search/text/pattern_reader.h"

namespace brask::search {

namespace {

// Groups and brackets are read by recursion and repetitions wrap each other, so this bounds both
// the depth of the calls and that of the tree.
constexpr std::uint32_t kMaxNesting = 250;

// One character, or all its cases.
RegexTree character_tree(char32_t character, const RegexFlags& flags) {
  CharacterSet cases{{character, character}};
  // A character without other cases, such as "1", leaves the set as it was and becomes plain text
  // below.
  if (flags.ignore_case) flags.unicode ? cases.add_other_cases() : cases.add_other_ascii_cases();
  // Cases that are neighbours, such as those of "š", make one range.
  if (cases != CharacterSet{{character, character}}) {
    return RegexTree::of_set(std::move(cases), !flags.unicode);
  }
  std::string text;
  append_utf8(text, character);
  return RegexTree::of_text(std::move(text));
}

class Parser {
 public:
  Parser(std::string_view pattern, RegexFlags flags) : in_(pattern, flags) {}

  RegexTree whole() {
    RegexTree tree = choice();
    // choice stops at the end or at a ")", so what is left here is a ")" that no group has opened:
    // `a)b` fails at character 2.
    if (!in_.at_end()) in_.fail("unopened group");
    return tree;
  }

 private:
  // Up to the end of the group or of the pattern.
  RegexTree choice() {
    std::vector<RegexTree> branches;
    // Runs at least once, so an empty pattern has one empty branch and `a||b` has three.
    do {
      branches.push_back(sequence());
    } while (in_.take('|'));
    return RegexTree::of_choice(std::move(branches));
  }

  RegexTree sequence() {
    std::vector<RegexTree> parts;
    std::uint32_t repeated = 0;  // how often the last part is repeated already
    bool repeatable = false;
    for (;;) {
      in_.skip_space();
      if (in_.at_end() || in_.next() == '|' || in_.next() == ')') break;
      const char32_t c = in_.next();
      if (c == '*' || c == '+' || c == '?' || c == '{') {
        // Nothing can be repeated at the start of a branch or right after flags alone, as in
        // `(?i)*`.
        if (!repeatable) in_.fail("repetition operator missing expression");
        // Each further operator wraps the last part once more, as in `a+*`. The count shares its
        // limit with the open groups: outside of any, 250 operators in a row pass and one more
        // fails.
        if (depth_ + ++repeated > kMaxNesting) in_.fail("too many nested repetitions");
        parts.back() = repetition(std::move(parts.back()));
        continue;
      }
      repeated = 0;
      std::optional<RegexTree> part = c == '(' ? group() : atom();
      repeatable = part.has_value();
      if (part) parts.push_back(std::move(*part));
    }
    return RegexTree::of_sequence(std::move(parts));
  }

  RegexTree repetition(RegexTree repeated) {
    RegexTree tree;
    tree.kind = RegexTree::Kind::repeat;
    // What a case doesn't set keeps the default of the tree: `*` has no case here, and `+` sets
    // just the minimum.
    switch (in_.take()) {
      case '+':
        tree.min = 1;
        break;
      case '?':
        tree.max = 1;
        break;
      case '{':
        tree.min = tree.max = in_.count();
        // `{3}` sets both ends to 3, `{3,}` opens the upper one, and `{3,5}` reads a second
        // number.
        if (in_.take(',')) tree.max = in_.next_is('}') ? RegexTree::kNoLimit : in_.count();
        if (!in_.take('}')) in_.fail("unclosed counted repetition");
        if (tree.min > tree.max) {
          in_.fail("invalid repetition count range, the start must be <= the end");
        }
        break;
    }
    // `a*` has no "?", and false == false makes it greedy; `a*?` gives true == false and is lazy.
    // With swap_greed both results turn around.
    tree.greedy = in_.take('?') == in_.flags.swap_greed;
    tree.parts.push_back(std::move(repeated));
    return tree;
  }

  // Nothing for flags alone, as in "(?i)".
  std::optional<RegexTree> group() {
    in_.take();
    if (++depth_ > kMaxNesting) in_.fail("too many nested groups");
    // Kept so that flags set inside, as in `(a(?i)b)c`, end with the group: b ignores case, c
    // doesn't.
    RegexFlags outside = in_.flags;
    RegexTree tree;
    tree.kind = RegexTree::Kind::group;
    bool captures = true;
    if (in_.take('?')) {
      // This has to come before the test for a name, since `(?<=` and `(?<!` begin like
      // `(?<name>`.
      if (in_.ahead("=") || in_.ahead("!") || in_.ahead("<=") || in_.ahead("<!")) {
        in_.fail("look-around, including look-ahead and look-behind, is not supported");
      }
      if (in_.ahead("P<") || in_.ahead("<")) {
        name();
      } else {
        captures = false;
        const RegexFlags inside = flags();
        if (in_.take() == ')') {
          --depth_;
          // The flags stay set for the rest of the enclosing group, so `outside` is not put back
          // here.
          in_.flags = inside;
          return std::nullopt;
        }
        in_.flags = inside;
      }
    }
    tree.parts.push_back(choice());
    if (!in_.take(')')) in_.fail("unclosed group");
    --depth_;
    in_.flags = outside;
    if (captures) return tree;
    return std::move(tree.parts[0]);
  }

  void name() {
    while (in_.take() != '<') continue;
    std::string name;
    while (!in_.at_end() && in_.next() != '>') {
      const char32_t c = in_.take();
      const bool first = name.empty();
      // A name may hold ".", "[" and "]" after its first character: `a.b[0]` passes, while `1a`
      // and `.a` are refused.
      if (c != '_' && !word_characters().contains(c) &&
          (first || (c != '.' && c != '[' && c != ']'))) {
        in_.fail("invalid capture group character");
      }
      if (first && digits().contains(c)) in_.fail("invalid capture group character");
      append_utf8(name, c);
    }
    if (!in_.take('>')) in_.fail("unclosed capture group name");
    if (name.empty()) in_.fail("empty capture group name");
    // The names are those of the whole pattern, so the same one in two branches of a choice is
    // refused as well.
    if (!names_.insert(name).second) in_.fail("duplicate capture group name");
  }

  // Up to the ":" or ")" behind them.
  RegexFlags flags() {
    RegexFlags flags = in_.flags;
    // Shared by both sides of the "-", so `(?i-i)` counts as a duplicate.
    std::set<char32_t> seen;
    bool on = true, complete = true;
    if (in_.next_is(')')) in_.fail("repetition operator missing expression");
    for (;; in_.take()) {
      if (in_.at_end()) in_.fail("unclosed group");
      const char32_t c = in_.next();
      if (c == ':' || c == ')') break;
      if (c == '-') {
        if (!on) in_.fail("flag negation operator repeated");
        // From here on flags are turned off: `(?i-sm)` sets i and clears s and m. `complete` waits
        // for a flag behind the sign, so `(?i-)` is refused.
        on = complete = false;
        continue;
      }
      bool* const flag = c == 'i'   ? &flags.ignore_case
                         : c == 'm' ? &flags.lines
                         : c == 's' ? &flags.dot_matches_line_end
                         : c == 'U' ? &flags.swap_greed
                         : c == 'u' ? &flags.unicode
                         : c == 'x' ? &flags.free_spacing
                                    : nullptr;
      if (!flag) in_.fail("unrecognized flag");
      if (!seen.insert(c).second) in_.fail("duplicate flag");
      *flag = on;
      complete = true;
    }
    if (!complete) in_.fail("dangling flag negation operator");
    return flags;
  }

  RegexTree atom() {
    const RegexFlags& flags = in_.flags;
    switch (in_.next()) {
      case '[':
        return RegexTree::of_set(in_.brackets(depth_, kMaxNesting), !flags.unicode);
      case '.': {
        in_.take();
        // The dot is the opposite of what it leaves out; if that is empty, it matches every
        // character up to last_character().
        const CharacterSet left_out =
            flags.dot_matches_line_end ? CharacterSet() : CharacterSet{{'\n', '\n'}};
        return RegexTree::of_set(left_out.all_others(in_.last_character()), !flags.unicode);
      }
      case '^':
        in_.take();
        return RegexTree::of_look(flags.lines ? Look::line_start : Look::text_start);
      case '$':
        in_.take();
        return RegexTree::of_look(flags.lines ? Look::line_end : Look::text_end);
      case '\\':
        break;
      default:
        return character_tree(in_.literal(), flags);
    }
    static constexpr std::pair<char32_t, Look> kLooks[] = {{'A', Look::text_start},
                                                           {'z', Look::text_end}};
    const char32_t escaped = in_.after_next();
    for (const auto& [letter, look] : kLooks) {
      if (escaped == letter) return in_.take(), in_.take(), RegexTree::of_look(look);
    }
    if (escaped == 'b' || escaped == 'B') {
      in_.take(), in_.take();
      const bool inside = escaped == 'B';
      if (flags.unicode) {
        return RegexTree::of_look(inside ? Look::no_word_boundary : Look::word_boundary);
      }
      return RegexTree::of_look(inside ? Look::no_ascii_word_boundary : Look::ascii_word_boundary);
    }
    // The looks are handled above because escaped_character would refuse their letters. If
    // escaped_set finds nothing, it hasn't moved, and the escape is read from its backslash.
    if (auto set = in_.escaped_set()) return RegexTree::of_set(std::move(*set), !flags.unicode);
    const PatternReader::Escaped character = in_.escaped_character();
    // The byte 0xE9 has to stay one byte. character_tree would encode it as the character "é",
    // which takes two.
    if (character.is_byte) return RegexTree::of_text({static_cast<char>(character.code)});
    return character_tree(character.code, flags);
  }

  PatternReader in_;
  std::uint32_t depth_ = 0;
  std::set<std::string> names_;
};

}  // namespace

RegexTree parse_regex(std::string_view pattern, RegexFlags flags) {
  return Parser(pattern, flags).whole();
}

void refuse_long_patterns(std::span<const std::string> patterns) {
  constexpr std::size_t kMost = 100'000;
  std::size_t length = 0;
  // The limit is for all patterns together; exactly 100,000 bytes still pass.
  for (const std::string& pattern : patterns) length += pattern.size();
  if (length <= kMost) return;
  throw BadPattern(fill_in("the pattern has {} bytes, and may have {}", length, kMost));
}

RegexTree literal_tree(std::string_view text, bool ignore_case) {
  if (!ignore_case) return RegexTree::of_text(std::string(text));
  std::vector<RegexTree> parts;
  // The reader throws on text that isn't UTF-8, so it gets a converted copy. Without ignore_case
  // the bytes are kept as they are.
  const std::string valid = to_utf8(text);
  for (PatternReader in(valid, {}); !in.at_end();) {
    // take gives the bare character without looking at its meaning, so "*" or a backslash stands
    // for itself.
    parts.push_back(character_tree(in.take(), {.ignore_case = true}));
  }
  return RegexTree::of_sequence(std::move(parts));
}

}  // namespace brask::search
