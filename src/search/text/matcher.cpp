/*
 * Compiles patterns into one tree and searches texts with automata made from it. pattern_of
 * decides whether lines may be treated as separate texts, and Compiled holds the result, which
 * copies of a matcher share. Walkers belong to a single matcher and are made on first use.
 * next_line jumps between landmarks and reads the lines around them, while next_match walks
 * forwards to the end of a match and then backwards to its start.
 */
#include "search/text/matcher.h"

#include <algorithm>

#include "search/text/automaton.h"
#include "search/text/landmarks.h"
#include "search/text/lines.h"
#include "search/text/program.h"
#include "search/text/regex_parser.h"

namespace brask::search {

namespace {

// Leaves a match nothing to do with other lines. Each line is a text of its own.
void keep_to_lines(RegexTree& tree) {
  // Removed before the test for an empty set: \s just loses its line feed, while [\n] has nothing
  // left and is refused.
  if (tree.kind == RegexTree::Kind::set) tree.set.remove({{'\n', '\n'}});
  if (tree.text.find('\n') != tree.text.npos ||
      (tree.kind == RegexTree::Kind::set && tree.set.empty())) {
    throw BadPattern("the pattern asks for a line feed, but is matched line by line");
  }
  if (tree.look == Look::text_start) tree.look = Look::line_start;
  if (tree.look == Look::text_end) tree.look = Look::line_end;
  for (RegexTree& part : tree.parts) keep_to_lines(part);
}

// Has to be asked before keep_to_lines, which turns these edges into those of lines.
bool asks_for_text_edge(const RegexTree& tree) {
  return (tree.kind == RegexTree::Kind::look &&
          (tree.look == Look::text_start || tree.look == Look::text_end)) ||
         std::ranges::any_of(tree.parts, asks_for_text_edge);
}

struct Pattern {
  RegexTree tree;
  bool across_lines;
};

Pattern pattern_of(const std::vector<std::string>& patterns, const MatchOptions& options) {
  const RegexFlags flags{.ignore_case = options.ignore_case,
                         .lines = true,
                         .dot_matches_line_end = options.dot_matches_line_feed};
  if (patterns.empty()) throw BadPattern("there is no pattern to search for");
  refuse_long_patterns(patterns);
  std::vector<RegexTree> all;
  for (const std::string& pattern : patterns) {
    all.push_back(options.fixed_strings ? literal_tree(pattern, options.ignore_case)
                                        : parse_regex(pattern, flags));
  }
  // The patterns become the parts of one choice in the order given, so a single search covers them
  // all.
  RegexTree tree = RegexTree::of_choice(std::move(all));
  if (must_match(tree, '\0')) throw BadPattern("the pattern asks for a NUL byte");
  // The option alone isn't enough. A pattern such as foo can't hold a line feed and stays line by
  // line, whereas \Afoo needs to know where the whole text starts.
  const bool across_lines = (options.across_lines || options.dot_matches_line_feed) &&
                            (can_match(tree, '\n') || asks_for_text_edge(tree));
  if (!across_lines) keep_to_lines(tree);
  const auto between = [&](Look before, Look behind) {
    tree = RegexTree::of_sequence(
        {RegexTree::of_look(before), std::move(tree), RegexTree::of_look(behind)});
  };
  // If both options are set, whole lines win and the words aren't looked at.
  if (options.whole_lines) {
    between(Look::line_start, Look::line_end);
  } else if (options.whole_words) {
    between(Look::no_word_before, Look::no_word_after);
  }
  return {std::move(tree), across_lines};
}

}  // namespace

struct Matcher::Compiled {
  explicit Compiled(Pattern pattern) : pattern(std::move(pattern)) {}

  // Must stay the first member: the program and the landmarks are made from its tree, in the order
  // of declaration.
  Pattern pattern;
  Program program = compile(pattern.tree);
  std::optional<Landmarks> landmarks = Landmarks::of(pattern.tree);
};

// Each is made when it is first wanted.
struct Matcher::Walkers {
  // `lines` serves next_line. `ends` and `starts` serve next_match, the latter on the program in
  // `backwards`.
  std::optional<Automaton> lines, ends, starts;
  std::optional<Program> backwards;
};

Matcher::Matcher(const std::vector<std::string>& patterns, const MatchOptions& options)
    : Matcher(std::make_shared<const Compiled>(pattern_of(patterns, options))) {}
Matcher::Matcher(std::shared_ptr<const Compiled> compiled)
    : compiled_(std::move(compiled)), walkers_(std::make_unique<Walkers>()) {}
// Shares the compiled part but begins with empty walkers, so the two matchers don't disturb each
// other.
Matcher::Matcher(const Matcher& other) : Matcher(other.compiled_) {}
Matcher::Matcher(Matcher&&) noexcept = default;
// Defaulted here because unique_ptr needs the complete Walkers to delete them.
Matcher::~Matcher() = default;

bool Matcher::across_lines() const { return compiled_->pattern.across_lines; }

std::optional<Span> Matcher::next_line(std::string_view text, std::size_t from) {
  if (from >= text.size()) return std::nullopt;
  auto& lines = walkers_->lines;
  if (!lines) lines.emplace(compiled_->program, Automaton::Goal::any_end);
  if (const auto& landmarks = compiled_->landmarks) {
    // Where they lead nowhere too often, reading everything is faster.
    const std::size_t first = from;
    // The first 16 misses are free. After that the search must have advanced by more than 128
    // bytes for each miss, so more than 2048 after 16, or the loop gives up.
    for (std::size_t misses = 0; misses < 16 || from - first > misses * 128; ++misses) {
      const std::size_t landmark = landmarks->find(text, from);
      if (landmark == text.npos) return std::nullopt;
      // A match may begin before its landmark, so the line is read from its start. It can't reach
      // back before `from`, which is itself the start of a line.
      const Span line{start_of_line(text, landmark), end_of_line(text, landmark)};
      if (lines->find_line(text, line.start, line.end)) return line;
      from = line.end;
    }
  }
  const auto start = lines->find_line(text, from, text.size());
  if (!start) return std::nullopt;
  return Span{*start, end_of_line(text, *start)};
}

std::optional<Span> Matcher::next_match(std::string_view text, std::size_t from, std::size_t to) {
  to = std::min(to, text.size());
  if (from > to) return std::nullopt;
  auto& [lines, ends, starts, backwards] = *walkers_;
  // All three are made together, so `ends` stands for the others as well.
  if (!ends) {
    ends.emplace(compiled_->program, Automaton::Goal::end);
    backwards = compile(compiled_->pattern.tree, true);
    starts.emplace(*backwards, Automaton::Goal::start);
  }
  const bool is_long = to - from > 1024;  // a line is read as fast as it is searched
  // The text is cut at `to`, since a landmark behind it can't belong to a match that ends by then.
  if (is_long && compiled_->landmarks &&
      compiled_->landmarks->find(text.substr(0, to), from) == text.npos) {
    return std::nullopt;
  }
  const auto end = ends->find(text, from, to);
  if (!end) return std::nullopt;
  // A match that ends here also starts somewhere at or after `from`, so the result is used
  // unchecked. For foo in "xfoo" the end is 4, and the way back gives 1.
  return Span{*starts->find(text, from, *end), *end};
}

}  // namespace brask::search
