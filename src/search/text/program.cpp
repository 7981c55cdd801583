/*
 * Turns the tree of a regular expression into a flat list of nodes that refer to each other by
 * number. It builds from the end: the match node comes first, and each part gets the number of the
 * node behind it and returns the number of its own beginning. Equal character sets share one
 * number, which the steps carry. Once the tree is added, finish gathers the sides that the looks
 * ask for, builds the alphabet from all sets and moves the nodes out, so the compiler can't be
 * used again.
 */
#include "search/text/program.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <span>
#include <unordered_map>

#include "base/text/utf8.h"
#include "search/text/byte_tree.h"
#include "search/text/regex_parser.h"

namespace brask::search {

namespace {

// In bytes of nodes. A short pattern can ask for a lot, since repetitions copy their part:
// `a{1000}{1000}` needs a million steps.
constexpr std::size_t kLargestProgram = 100 << 20;

// Builds from the end: each part is given the node that comes after it.
class Compiler {
 public:
  Compiler(bool of_bytes, bool backwards) : of_bytes_(of_bytes), backwards_(backwards) {}

  // Getting `next` back unchanged means that the part added no node. repeat relies on this to stop
  // copying.
  std::uint32_t add(const RegexTree& tree, std::uint32_t next) {
    switch (tree.kind) {
      case RegexTree::Kind::empty:
        return next;
      case RegexTree::Kind::literal:
      case RegexTree::Kind::set: {
        const std::vector<std::uint32_t>& sets = sets_of(tree);
        for (std::size_t i = 0; i < sets.size(); ++i) {
          // For the text ab, b is added first and a then leads to it. Backwards the order turns
          // around, so that b is read before a.
          next = add({Node::Kind::step, {}, next, sets[backwards_ ? i : sets.size() - 1 - i]});
        }
        return next;
      }
      case RegexTree::Kind::look:
        return add({Node::Kind::look, tree.look, next, 0});
      case RegexTree::Kind::group:
        return add(tree.parts[0], next);
      case RegexTree::Kind::repeat:
        return repeat(tree, next);
      case RegexTree::Kind::sequence:
        for (std::size_t i = 0; i < tree.parts.size(); ++i) {
          next = add(tree.parts[backwards_ ? i : tree.parts.size() - 1 - i], next);
        }
        return next;
      case RegexTree::Kind::choice: {
        std::vector<Way> ways;
        for (const RegexTree& part : tree.parts) ways.push_back(way_of(part));
        // The pointers are taken once `ways` is complete, because push_back may move its elements.
        Ways all;
        for (const Way& way : ways) all.push_back(&way);
        return choose(all, 0, next);
      }
    }
    return next;
  }

  Program finish(std::uint32_t start) && {
    unsigned asked = 0;
    for (const Node& node : nodes_) {
      if (node.kind != Node::Kind::look) continue;
      for (const unsigned side : {kTextEdge, kLineFeed, kWord, kAsciiWord, kNoCharacter}) {
        // A side matters where it makes a difference.
        for (const unsigned other : {0u, side}) {
          // Each side is tried in both places of the look, with the opposite place empty and then
          // the same. One difference is enough to ask for it.
          if (holds(node.look, 0, other) != holds(node.look, side, other) ||
              holds(node.look, other, 0) != holds(node.look, other, side)) {
            asked |= side;
          }
        }
      }
    }
    std::vector<CharacterSet> sets(numbers_.size());
    // The map is ordered by ranges, not by number. Each set goes to the index that the steps have
    // stored.
    for (const auto& [ranges, number] : numbers_) sets[number] = CharacterSet(ranges);
    Program program{
        std::move(nodes_), start, {}, asked, backwards_, Alphabet(sets, of_bytes_, asked & kWord)};
    for (const auto& set : sets) program.sets.push_back(program.alphabet.symbols_of(set));
    return program;
  }

  std::uint32_t add_match() { return add({Node::Kind::match, {}, 0, 0}); }

 private:
  using Node = Program::Node;

  std::uint32_t add(const Node& node) {
    // Checked before each node is added, so a pattern that grows too large throws on the way and
    // not after using up the memory.
    if (nodes_.size() * sizeof node >= kLargestProgram) {
      throw BadPattern("the pattern is too large: compiled, it would take more than 100 MiB");
    }
    nodes_.push_back(node);
    return static_cast<std::uint32_t>(nodes_.size() - 1);
  }

  // `next` of a fork is the preferred way. A lazy repetition swaps the two, so that leaving comes
  // before another round.
  std::uint32_t fork(std::uint32_t inside, std::uint32_t after, bool inside_first) {
    if (!inside_first) std::swap(inside, after);
    return add({Node::Kind::fork, {}, inside, after});
  }

  // One part of a choice: the sets of the characters that it surely begins with, and what follows.
  struct Way {
    std::vector<std::uint32_t> steps;
    std::span<const RegexTree> rest;
  };
  using Ways = std::vector<const Way*>;

  Way way_of(const RegexTree& tree) {
    // Those that read backwards end in the same way seldom, and only where a match was found.
    if (backwards_) return {{}, {&tree, 1}};
    std::span<const RegexTree> parts(&tree, 1);
    if (tree.kind == RegexTree::Kind::sequence) parts = tree.parts;
    Way way;
    // For `ab[cd]e*` the steps are a, b and [cd], and the rest is `e*`. The rest is a view into
    // the tree, which must stay in place.
    while (!parts.empty() && (parts.front().kind == RegexTree::Kind::literal ||
                              parts.front().kind == RegexTree::Kind::set)) {
      std::ranges::copy(sets_of(parts.front()), std::back_inserter(way.steps));
      parts = parts.subspan(1);
    }
    way.rest = parts;
    return way;
  }

  // Ways that begin alike share their beginning, so that an automaton has as few of them open as
  // it can. They have the first `done` steps behind them.
  std::uint32_t choose(const Ways& ways, std::size_t done, std::uint32_t next) {
    std::size_t alike = done;
    while (std::ranges::all_of(ways, [&](const Way* way) {
      return way->steps.size() > alike && way->steps[alike] == ways[0]->steps[alike];
    })) {
      ++alike;
    }
    std::uint32_t first = next;
    if (ways.size() == 1) {
      for (std::size_t i = ways[0]->rest.size(); i-- > 0;) first = add(ways[0]->rest[i], first);
    } else {
      // The ways differ at `alike`, or one ends there, so each group is smaller than `ways` and
      // the recursion ends.
      const std::vector<Ways> groups = group(ways, alike);
      for (std::size_t i = groups.size(); i-- > 0;) {
        const std::uint32_t start = choose(groups[i], alike, next);
        // Going from the last group to the first, each fork prefers its own group to all later
        // ones, which keeps the order of the choice.
        first = i + 1 == groups.size() ? start : fork(start, first, true);
      }
    }
    while (alike-- > done) first = add({Node::Kind::step, {}, first, ways[0]->steps[alike]});
    return first;
  }

  // By the step that comes next. A way may only pass others that can't match where it does: the
  // first one that leads to a match has to win.
  std::vector<Ways> group(const Ways& ways, std::size_t at) const {
    const bool is_clear = are_apart(ways, at);
    std::vector<Ways> groups;
    std::unordered_map<std::uint32_t, std::size_t> known;  // by step, those that may still grow
    for (const Way* way : ways) {
      std::size_t into = groups.size();
      if (way->steps.size() == at) {
        // A way without further steps may match any text here, so later ways must not pass it: in
        // `ab||ac`, ac may not join ab, or it would win over the empty way.
        known.clear();
      } else if (is_clear) {
        // In `a1|b|a2`, a2 joins a1, since a text that begins with a can't match b. If the sets
        // overlap, each way stays a group of its own.
        into = known.try_emplace(way->steps[at], into).first->second;
      }
      if (into == groups.size()) groups.emplace_back();
      groups[into].push_back(way);
    }
    return groups;
  }

  // Whether no character is in two of the sets that come next, unless these are the same.
  bool are_apart(const Ways& ways, std::size_t at) const {
    std::set<std::uint32_t> steps;
    for (const Way* way : ways) {
      if (way->steps.size() > at) steps.insert(way->steps[at]);
    }
    std::vector<CharacterSet::Range> ranges;
    for (const std::uint32_t step : steps) std::ranges::copy(*ranges_[step], back_inserter(ranges));
    std::ranges::sort(ranges, {}, &CharacterSet::Range::first);
    // Sorted by their beginning, ranges that overlap show up as neighbours: [a-f] before [d-z]
    // fails, as f is not below d. Equal sets are in `steps` once and don't count against each
    // other.
    return std::ranges::adjacent_find(ranges, [](const auto& before, const auto& behind) {
             return before.last >= behind.first;
           }) == ranges.end();
  }

  std::uint32_t repeat(const RegexTree& tree, std::uint32_t next) {
    const RegexTree& part = tree.parts[0];
    std::uint32_t start = next;
    std::uint32_t required = tree.min;
    if (tree.max == RegexTree::kNoLimit) {
      // The fork comes before the part, which has to lead back to it; its ends are filled in
      // afterwards. The reference to it is taken after the part is added, since that may move the
      // nodes.
      const std::uint32_t loop = fork(0, 0, true);
      start = add(part, loop);
      Node& node = nodes_[loop];
      node.next = tree.greedy ? start : next;
      node.other = tree.greedy ? next : start;
      if (required == 0) return loop;
      // The copy inside the loop counts as one: `a{3,}` gets two more in front of it, and `a+`
      // none.
      --required;
    } else {
      // `a{2,4}` becomes `aa(a(a)?)?`: each optional copy leads to the next one, and each fork can
      // leave straight to `next`.
      for (std::uint32_t i = tree.min; i < tree.max; ++i) {
        const std::uint32_t inside = add(part, start);
        if (inside == start) return next;  // it matches nothing but the empty text
        start = fork(inside, next, tree.greedy);
      }
    }
    for (; required > 0; --required) {
      const std::uint32_t inside = add(part, start);
      if (inside == start) break;
      start = inside;
    }
    return start;
  }

  const std::vector<std::uint32_t>& sets_of(const RegexTree& tree) {
    const auto [known, is_new] = sets_of_.try_emplace(&tree);
    std::vector<std::uint32_t>& sets = known->second;
    if (!is_new) return sets;
    const auto add_set = [&](const std::vector<CharacterSet::Range>& ranges) {
      const auto [set, is_first] = numbers_.try_emplace(ranges, numbers_.size());
      // The pointer stays valid, as a std::map doesn't move its keys when it grows.
      if (is_first) ranges_.push_back(&set->first);
      sets.push_back(set->second);
    };
    if (tree.kind == RegexTree::Kind::set) {
      add_set(tree.set.ranges());
    } else if (of_bytes_) {
      // In bytes, "é" takes two steps, 0xC3 and 0xA9; otherwise it is one. The loop needs unsigned
      // char, since a signed one would turn these into negative numbers.
      for (const unsigned char byte : tree.text) add_set({{byte, byte}});
    } else {
      for (const char32_t character : characters_of(tree.text)) add_set({{character, character}});
    }
    return sets;
  }

  bool of_bytes_, backwards_;
  std::vector<Node> nodes_;
  std::map<std::vector<CharacterSet::Range>, std::uint32_t> numbers_;
  std::vector<const std::vector<CharacterSet::Range>*> ranges_;  // of each number
  // Known by address, so a part that a repetition adds again isn't worked out twice. References to
  // the lists stay valid while others are added.
  std::unordered_map<const RegexTree*, std::vector<std::uint32_t>> sets_of_;
};

}  // namespace

Program compile(const RegexTree& tree, bool backwards) {
  const bool of_bytes = needs_bytes(tree);
  // The reference keeps the converted tree alive to the end of the function; the compiler holds
  // addresses and views of its parts.
  const RegexTree& steps = of_bytes ? in_bytes(tree) : tree;
  Compiler compiler(of_bytes, backwards);
  const std::uint32_t start = compiler.add(steps, compiler.add_match());
  return std::move(compiler).finish(start);
}

}  // namespace brask::search
