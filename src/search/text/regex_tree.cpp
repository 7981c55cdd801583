/*
 * Builds the nodes of a parsed pattern and answers questions about what its matches contain. The
 * builders keep trees small by leaving out needless nodes. The questions walk down from the top:
 * plain_text gives up at the first node that is neither a literal, a group nor a sequence, while
 * can_match and must_match combine the answers of the parts according to the kind of node.
 */
#include "search/text/regex_tree.h"

#include <algorithm>

#include "base/text/utf8.h"

namespace brask::search {

RegexTree RegexTree::of_text(std::string text) {
  RegexTree tree;
  // Without text the kind stays `empty`, and so of_sequence can drop the node.
  if (!text.empty()) tree.kind = Kind::literal;
  tree.text = std::move(text);
  return tree;
}

RegexTree RegexTree::of_set(CharacterSet set, bool of_bytes) {
  RegexTree tree;
  tree.kind = Kind::set;
  tree.set = std::move(set);
  tree.of_bytes = of_bytes;
  return tree;
}

RegexTree RegexTree::of_look(Look look) {
  RegexTree tree;
  tree.kind = Kind::look;
  tree.look = look;
  return tree;
}

RegexTree RegexTree::of_sequence(std::vector<RegexTree> parts) {
  std::vector<RegexTree> joined;
  for (RegexTree& part : parts) {
    if (part.kind == Kind::empty) continue;
    // The parts "a", empty and "b" end as the one literal "ab".
    if (part.kind == Kind::literal && !joined.empty() && joined.back().kind == Kind::literal) {
      joined.back().text += part.text;
    } else {
      joined.push_back(std::move(part));
    }
  }
  if (joined.empty()) return {};
  if (joined.size() == 1) return std::move(joined[0]);
  RegexTree tree;
  tree.kind = Kind::sequence;
  tree.parts = std::move(joined);
  return tree;
}

RegexTree RegexTree::of_choice(std::vector<RegexTree> parts) {
  // Empty parts stay here, unlike in a sequence: leaving one out would take away the branch that
  // matches the empty text.
  if (parts.size() == 1) return std::move(parts[0]);
  RegexTree tree;
  tree.kind = Kind::choice;
  tree.parts = std::move(parts);
  return tree;
}

std::optional<std::string> plain_text(const RegexTree& tree) {
  // A literal that isn't UTF-8 goes on to the next test and gives nothing there.
  if (tree.kind == RegexTree::Kind::literal && is_utf8(tree.text)) return tree.text;
  if (tree.kind != RegexTree::Kind::group && tree.kind != RegexTree::Kind::sequence) {
    return std::nullopt;
  }
  std::string whole;
  for (const RegexTree& part : tree.parts) {
    const auto text = plain_text(part);
    if (!text) return std::nullopt;
    whole += *text;
  }
  return whole;
}

bool can_match(const RegexTree& tree, char character) {
  switch (tree.kind) {
    case RegexTree::Kind::literal:
      return tree.text.find(character) != tree.text.npos;
    case RegexTree::Kind::set:
      return tree.set.contains(static_cast<char32_t>(character));
    // Looks and empty nodes have no parts, so the answer for them is no.
    default:
      return std::ranges::any_of(tree.parts,
                                 [&](const auto& part) { return can_match(part, character); });
  }
}

bool must_match(const RegexTree& tree, char character) {
  const auto must = [&](const RegexTree& part) { return must_match(part, character); };
  const auto only = static_cast<char32_t>(character);
  switch (tree.kind) {
    case RegexTree::Kind::literal:
      return tree.text.find(character) != tree.text.npos;
    case RegexTree::Kind::set:
      return tree.set == CharacterSet{{only, only}};
    // Every branch has to hold it, since any may be the one taken: "ab|bc" must match 'b' but not
    // 'a'.
    case RegexTree::Kind::choice:
      return std::ranges::all_of(tree.parts, must);
    case RegexTree::Kind::repeat:
      // With a `min` of 0 the part may be absent from a match, whatever it holds.
      return tree.min > 0 && must(tree.parts[0]);
    default:
      return std::ranges::any_of(tree.parts, must);
  }
}

}  // namespace brask::search
