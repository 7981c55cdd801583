/*
 * Compiles a glob into lists of steps and matches paths against them. `Braces` first writes out
 * the alternatives as plain globs, and `read` turns each into steps; sets are kept aside and named
 * by their index. `matches` walks the steps with `accepted`, which tests a single one, and
 * remembers two places to go back to, so it needs no recursion.
 */
#include "search/files/glob.h"

#include <algorithm>
#include <iterator>

#include "base/text/ascii.h"
#include "base/text/utf8.h"

namespace brask::search {

namespace {

constexpr unsigned char byte(char c) { return static_cast<unsigned char>(c); }

// Takes the first character from a text that isn't empty.
char32_t take_character(std::string_view& text) {
  const unsigned char first = byte(text[0]);
  const std::size_t length = first < 0xC0 ? 1 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  const std::string_view bytes = text.substr(0, length);
  // Bytes that are no valid UTF-8 are taken one at a time and get a value of their own: 0xFF
  // becomes 0x1100FF, which no real character has.
  if (length == 1 || !is_utf8(bytes)) {
    text.remove_prefix(1);
    return first < 0x80 ? first : 0x11'0000 + first;  // behind all characters
  }
  text.remove_prefix(length);
  // The mask drops the bits that tell the length. For C3 A9 the length is 2 and the mask 0x1F,
  // which leaves 3; then 3 << 6 | 0x29 is 0xE9.
  char32_t character = first & (0x7F >> length);
  for (const char next : bytes.substr(1)) character = character << 6 | (next & 0x3F);
  return character;
}

// Pairs of first and last characters.
constexpr std::pair<std::string_view, std::string_view> kNamedSets[] = {
    {"alnum", "09AZaz"},   {"alpha", "AZaz"},   {"blank", "\t\t  "}, {"cntrl", "\x01\x1F\x7F\x7F"},
    {"digit", "09"},       {"graph", "!~"},     {"lower", "az"},     {"print", " ~"},
    {"punct", "!/:@[`{~"}, {"space", "\t\r  "}, {"upper", "AZ"},     {"xdigit", "09AFaf"},
};

}  // namespace

bool Glob::Set::has(char32_t c, bool ignore_case) const {
  // Setting bit 32 makes an ASCII capital small, and flipping it swaps the case. Other letters
  // have no other case here.
  const bool is_letter = (c | 32) >= 'a' && (c | 32) <= 'z';
  const char32_t other_case = ignore_case && is_letter ? c ^ 32 : c;
  // `!=` turns the answer around for a negated set, which has a character just when no range does.
  return negated != std::ranges::any_of(ranges, [&](const auto& range) {
           const auto& [from, to] = range;
           return (from <= c && c <= to) || (from <= other_case && other_case <= to);
         });
}

// The `[` stands before `at`, which is left behind the `]`.
Glob::Set Glob::read_set(std::string_view glob, std::size_t& at) {
  std::string_view rest = glob.substr(at);
  const auto next = [&] {
    // After a backslash the next character stands for itself, even `]`.
    if (!rest.empty() && rest[0] == '\\') rest.remove_prefix(1);
    if (rest.empty()) throw BadGlob("a `[` is never closed");
    return take_character(rest);
  };
  Set set;
  set.negated = rest.starts_with('!') || rest.starts_with('^');
  if (set.negated) rest.remove_prefix(1);
  // The first round runs even at a `]`, so `[]a]` holds `]` and `a`.
  for (bool first = true; first || !rest.starts_with(']'); first = false) {
    const auto named = std::ranges::find_if(kNamedSets, [&](const auto& named) {
      return rest.starts_with("[:" + std::string(named.first) + ":]");
    });
    if (named != std::end(kNamedSets)) {
      const auto& [name, pairs] = *named;
      // The 4 are the brackets and colons: `[:digit:]` has 5 + 4 bytes.
      rest.remove_prefix(name.size() + 4);
      for (std::size_t i = 0; i < pairs.size(); i += 2) {
        set.ranges.emplace_back(pairs[i], pairs[i + 1]);
      }
      continue;
    }
    const char32_t from = next();
    char32_t to = from;
    // A `-` right before the `]` is an ordinary character: `[a-]` holds `a` and `-`.
    if (rest.starts_with('-') && !rest.substr(1).starts_with(']')) {
      rest.remove_prefix(1);
      to = next();
      if (to < from) throw BadGlob("a range in `[]` goes backwards");
    }
    set.ranges.emplace_back(from, to);
  }
  // `rest` begins at the `]`. In `[ab]c` it has 2 of 5 bytes, so `at` becomes 4, where the `c` is.
  at = glob.size() - rest.size() + 1;
  return set;
}

// Writes out the alternatives in braces.
class Glob::Braces {
 public:
  explicit Braces(std::string_view glob) : glob_(glob) {}

  // All that may stand here, up to the end of the alternative or of the glob.
  std::vector<std::string> read(int depth = 0) {
    if (depth > 100) too_many();
    // One empty text rather than none, since everything read is appended to each or joined with
    // each.
    std::vector<std::string> all = {""};
    while (at_ < glob_.size()) {
      const std::size_t begin = at_;
      const char c = glob_[at_];
      // The comma or brace is left for `inside` to read. Outside of braces both are ordinary
      // characters.
      if (depth > 0 && (c == ',' || c == '}')) return all;
      ++at_;
      if (c == '{') {
        all = joined(all, inside(depth));
        continue;
      }
      // Called only to move `at_` behind the set, so that commas and braces in it divide nothing.
      if (c == '[') read_set(glob_, at_);
      if (c == '\\' && at_++ == glob_.size()) throw BadGlob("a `\\` stands at the end");
      for (std::string& each : all) each += glob_.substr(begin, at_ - begin);
    }
    if (depth > 0) throw BadGlob("a `{` is never closed");
    return all;
  }

 private:
  [[noreturn]] static void too_many() { throw BadGlob("it has too many alternatives"); }

  std::vector<std::string> inside(int depth) {
    std::vector<std::string> all;
    do {
      // `read` returns here only at a comma or a closing brace and throws at the end of the glob,
      // so the character looked at next exists.
      std::ranges::move(read(depth + 1), std::back_inserter(all));
    } while (glob_[at_++] == ',');
    return all;
  }

  std::vector<std::string> joined(const std::vector<std::string>& starts,
                                  const std::vector<std::string>& ends) const {
    constexpr std::size_t kMostBytes = 1 << 20;
    // No alternative is longer than the glob, so this limits their bytes to 1 MiB: a glob of 1024
    // bytes may have 1024 of them. `glob_` isn't empty, as a `{` was read.
    if (starts.size() * ends.size() > kMostBytes / glob_.size()) too_many();
    std::vector<std::string> all;
    for (const std::string& start : starts) {
      for (const std::string& end : ends) all.push_back(start + end);
    }
    return all;
  }

  const std::string_view glob_;
  std::size_t at_ = 0;
};

Glob::Glob(std::string_view glob, GlobOptions options) : options_(options) {
  try {
    for (const std::string& alternative : Braces(glob).read()) {
      alternatives_.push_back(read(alternative));
    }
  } catch (const BadGlob& fault) {
    throw BadGlob("`" + std::string(glob) + "` is no valid glob: " + fault.what());
  }
}

Glob::Steps Glob::read(std::string_view glob) {
  Steps steps;
  for (std::size_t at = 0; at < glob.size();) {
    const std::size_t begin = at;
    char c = glob[at++];
    if (c == '?') {
      steps.push_back({Step::any});
    } else if (c == '[') {
      // The index is that which the set gets on the next line. All alternatives share `sets_`.
      steps.push_back({Step::one_of, static_cast<std::uint32_t>(sets_.size())});
      sets_.push_back(read_set(glob, at));
    } else if (c == '*') {
      at = std::min(glob.find_first_not_of('*', at), glob.size());
      // Two stars are special when they have the place of a name to themselves.
      const bool alone = at - begin > 1 && (begin == 0 || glob[begin - 1] == '/') &&
                         (at == glob.size() || glob[at] == '/');
      steps.push_back({!alone ? Step::stars : at == glob.size() ? Step::rest : Step::directories});
      // At the end of the glob this leaves `at` one past its size, where the loop stops as well.
      if (alone) ++at;  // with the slash behind them
    } else {
      // A character follows for certain, since `Braces` has refused a glob that ends in a
      // backslash.
      if (c == '\\') c = glob[at++];
      // One step for each byte, also within longer characters. `accepted` makes the path small in
      // the same way.
      steps.push_back({Step::character, byte(options_.ignore_case ? to_lower(c) : c)});
    }
  }
  return steps;
}

// How many bytes of the path the step takes, and 0 when it doesn't fit.
std::size_t Glob::accepted(Step step, std::string_view path) const {
  if (path.empty()) return 0;
  if (step.kind == Step::character) {
    return byte(options_.ignore_case ? to_lower(path[0]) : path[0]) == step.value;
  }
  // Holds for sets too, even those that name the slash, and for stars, which grow by `Step::any`.
  if (path[0] == '/' && !options_.wildcards_match_slash) return 0;
  if (step.kind == Step::any && byte(path[0]) < 0x80) return 1;
  std::string_view rest = path;
  // Wildcards take whole characters, so `?` takes both bytes of C3 A9.
  const char32_t c = take_character(rest);
  const bool fits = step.kind == Step::any || sets_[step.value].has(c, options_.ignore_case);
  return fits ? path.size() - rest.size() : 0;
}

std::size_t Glob::size() const {
  std::size_t all = 0;
  for (const Steps& steps : alternatives_) all += steps.size();
  return all;
}

bool Glob::matches(std::string_view path) const {
  return std::ranges::any_of(alternatives_,
                             [&](const Steps& steps) { return matches(steps, path); });
}

// Everything open takes as little as it can at first. When a later step fails, the last star
// takes one character more; when that can't help, the last `**/` takes one directory more.
// Whatever came before these would only lead to the same places again.
bool Glob::matches(const Steps& steps, std::string_view path) const {
  // Most globs ask for an end, such as ".o", that most names don't have.
  if (!steps.empty() && steps.back().kind == Step::character &&
      !accepted(steps.back(), path.substr(path.size() - !path.empty()))) {
    // An empty path ends up here as well, since `accepted` takes nothing from it.
    return false;
  }
  constexpr std::size_t kNone = -1;
  struct Retry {
    std::size_t step = kNone, at = 0;
  };
  // Each holds the step behind the wildcard, and where in the path that step was last tried.
  Retry star, tree;
  for (std::size_t step = 0, at = 0;;) {
    if (step == steps.size()) {
      // When path is left over, the retry below goes on: `*.c` fits the first `.c` of "a.c.c", and
      // then the star grows until the second one ends the path.
      if (at == path.size()) return true;
    } else if (steps[step].kind == Step::rest) {
      return true;
    } else if (steps[step].kind == Step::stars) {
      star = {++step, at};
      continue;
    } else if (steps[step].kind == Step::directories) {
      tree = {++step, at};
      star = {};
      continue;
    } else if (const std::size_t size = accepted(steps[step], path.substr(at))) {
      ++step;
      at += size;
      continue;
    }
    const std::size_t more = star.step == kNone ? 0 : accepted({Step::any}, path.substr(star.at));
    if (more > 0) {
      step = star.step;
      at = star.at += more;
    } else if (tree.step != kNone && (at = path.find('/', tree.at)) != path.npos) {
      step = tree.step;
      tree.at = ++at;
      star = {};
    } else {
      return false;
    }
  }
}

}  // namespace brask::search
