/*
 * Turns a query into what a document must hold to match it. tree_of() makes one tree of all
 * patterns, and ways_to_match() lists for it, from the leaves up, the folded texts of each way to
 * match and where the gaps between them are. plan_literals() then forgets the gaps and drops
 * needless ways, and QueryPlan::build() gets the index terms for the rest. Where a list of ways or
 * branches is empty, nothing is demanded, so to give up costs speed but no match.
 */
#include "search/query/query_plan.h"

#include <algorithm>
#include <array>
#include <optional>

#include "base/text/case_fold.h"
#include "base/text/utf8.h"

namespace brask::search {

namespace {

constexpr std::size_t kMaxBranches = 128;

// Texts with something unknown between them, and none that is empty but the first and the
// last: {"foo", ""} is "foo" with something behind it.
using Runs = std::vector<std::string>;
// One for each way to match. None when there are too many.
using Ways = std::vector<Runs>;

const Runs kNothing = {""};
// Unlike kNothing, which join() leaves without effect, this keeps the texts on its two sides from
// growing together.
const Runs kGap = {"", ""};

// The texts where the two meet touch each other and become one: {"foo", ""} and {"bar"} give
// {"foo", "bar"}, but {"foo"} and {"bar"} give {"foobar"}.
Runs join(Runs first, const Runs& second) {
  first.back() += second.front();
  // Two gaps with nothing between them are one: {"a", ""} and {"", "b"} give {"a", "b"}. Otherwise
  // an empty text would be left in the middle.
  if (first.back().empty() && first.size() > 1 && second.size() > 1) first.pop_back();
  first.insert(first.end(), second.begin() + 1, second.end());
  return first;
}

std::string folded(std::string_view text) {
  std::string folded;
  fold_case(text, folded);
  return folded;
}

// Bytes that are no characters look different to an index.
Runs runs_of(std::string_view literal) {
  static constexpr std::string_view kInvalid = "\uFFFD";
  Runs runs = kNothing;
  const std::string text = folded(literal);
  for (std::size_t from = 0;;) {
    const std::size_t to = text.find(kInvalid, from);
    runs = join(std::move(runs), {text.substr(from, to - from)});
    if (to == text.npos) return runs;
    runs = join(std::move(runs), kGap);
    from = to + kInvalid.size();
  }
}

// A letter in all its cases is one letter.
Runs runs_of(const RegexTree& set) {
  // Gives a text only if all characters of the set fold to the same one: [Ff] is {"f"}, while [fg]
  // is a gap, and so is an empty set.
  constexpr char32_t kMostCases = 4;
  std::optional<std::string> letter;
  for (const auto [first, last] : set.set.ranges()) {
    // A range of five or more characters is a gap at once, so that a set like [^x] isn't walked
    // through character by character.
    if (last - first >= kMostCases || (set.of_bytes && last > 0x7F)) return kGap;
    for (char32_t character = first; character <= last; ++character) {
      std::string text;
      append_utf8(text, character);
      text = folded(text);
      if (letter.value_or(text) != text) return kGap;
      letter = text;
    }
  }
  return letter ? runs_of(*letter) : kGap;
}

// An empty result of a part that is needed goes all the way up to the root, as no case may take it
// for a way that is known.
Ways ways_to_match(const RegexTree& tree) {
  using Kind = RegexTree::Kind;
  Ways ways;
  switch (tree.kind) {
    case Kind::empty:
      return {kNothing};
    case Kind::literal:
      return {runs_of(tree.text)};
    case Kind::set:
      return {runs_of(tree)};
    case Kind::look:
      return {kGap};
    case Kind::group:
      return ways_to_match(tree.parts[0]);
    case Kind::repeat:
      ways = ways_to_match(tree.parts[0]);
      // Another one may follow before what comes next.
      if (tree.max > 1) {
        // Only the first turn touches what stands before it, and the gap stands for all others:
        // "x(ab)+y" gives {"xab", "y"}.
        for (Runs& way : ways) way = join(std::move(way), kGap);
      }
      // Without a turn the neighbours touch: "a(bc)?d" gives {"ad"} and {"abcd"}. An empty list
      // must stay empty, or the way without a turn would pass for the only one.
      if (tree.min == 0 && !ways.empty()) ways.insert(ways.begin(), kNothing);
      break;
    case Kind::sequence:
      ways = {kNothing};
      for (const RegexTree& part : tree.parts) {
        const Ways next = ways_to_match(part);
        // Checked before anything is joined, since the ways multiply: 64 so far and 4 for the next
        // part would make 256.
        if (next.empty() || ways.size() * next.size() > kMaxBranches) return {};
        Ways longer;
        for (const Runs& way : ways) {
          for (const Runs& end : next) longer.push_back(join(way, end));
        }
        ways = std::move(longer);
      }
      break;
    case Kind::choice:
      for (const RegexTree& part : tree.parts) {
        Ways next = ways_to_match(part);
        // A match may take just the part whose ways are unknown, so the others can't be demanded
        // either.
        if (next.empty() || ways.size() + next.size() > kMaxBranches) return {};
        std::ranges::move(next, std::back_inserter(ways));
      }
      break;
  }
  // Only a repeat can get here with too many: 128 ways of its part, and the one without a turn.
  if (ways.size() > kMaxBranches) return {};
  return ways;
}

// Whether every text with `all` also has `some`.
bool includes(const RequiredLiterals& all, const RequiredLiterals& some) {
  // A part may stand anywhere in a longer literal: {"foobar", "x"} includes {"oba"}.
  return std::ranges::all_of(some, [&](const std::string& part) {
    return std::ranges::any_of(
        all, [&](const std::string& literal) { return literal.find(part) != literal.npos; });
  });
}

void keep_each_once(std::vector<Term>& terms) {
  std::ranges::sort(terms);
  terms.erase(std::ranges::unique(terms).begin(), terms.end());
}

// What such a class has depends on whether case counts: "[A-Z&&[a-c]]".
bool combines_classes(std::string_view pattern) {
  // Looks at the whole pattern and not just into classes, so "a--b" counts as well.
  return std::ranges::any_of(std::array{"&&", "--", "~~"}, [&](const char* operation) {
    return pattern.find(operation) != pattern.npos;
  });
}

}  // namespace

RegexTree tree_of(const QueryConfig& query) {
  RegexFlags flags{.lines = true, .dot_matches_line_end = query.dot_matches_new_line};
  std::vector<RegexTree> trees;
  const auto add = [&](const std::string& pattern) {
    // The index knows no case, and sees words best where each letter has one.
    flags.ignore_case = query.case_insensitive && combines_classes(pattern);
    trees.push_back(query.fixed_strings ? literal_tree(pattern, false)
                                        : parse_regex(pattern, flags));
  };
  const auto patterns = query.patterns.empty() ? std::vector{query.pattern} : query.patterns;
  refuse_long_patterns(patterns);
  for (const std::string& pattern : patterns) add(pattern);
  return RegexTree::of_choice(std::move(trees));
}

std::vector<RequiredLiterals> plan_literals(const RegexTree& tree) {
  std::vector<RequiredLiterals> plan;
  for (Runs& way : ways_to_match(tree)) {
    // From here on neither the order of the texts nor what is between them matters.
    std::erase(way, "");
    if (way.empty()) return {};
    if (std::ranges::any_of(plan, [&](const auto& other) { return includes(way, other); })) {
      continue;
    }
    // The new way lets through all that these do: for "foobar|foo", {"foobar"} goes when {"foo"}
    // comes.
    std::erase_if(plan, [&](const auto& other) { return includes(other, way); });
    plan.push_back(std::move(way));
  }
  return plan;
}

QueryPlan QueryPlan::build(const RegexTree& tree, TokenizerOptions options) {
  QueryPlan plan;
  for (RequiredLiterals& literals : plan_literals(tree)) {
    std::vector<Term> terms, all;
    for (const std::string& literal : literals) {
      std::ranges::copy(collect_query_posting_terms(literal, options), std::back_inserter(terms));
      std::ranges::copy(all_query_posting_terms(literal, options), std::back_inserter(all));
    }
    // set_difference() needs both in ascending order, and a term that is twice in `all` but once
    // in `terms` would be left over in `more`.
    keep_each_once(terms);
    keep_each_once(all);
    std::vector<Term> more;
    std::ranges::set_difference(all, terms, std::back_inserter(more));
    plan.branches.push_back({std::move(literals), std::move(terms), std::move(more)});
  }
  return plan;
}

bool QueryPlan::may_match(std::string_view text) const {
  if (branches.empty()) return true;
  const std::string all = folded(text);
  return std::ranges::any_of(branches, [&](const Branch& branch) {
    return std::ranges::all_of(
        branch.literals, [&](const std::string& literal) { return all.find(literal) != all.npos; });
  });
}

}  // namespace brask::search
