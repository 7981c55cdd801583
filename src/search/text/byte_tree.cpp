#include "search/text/byte_tree.h"

#include <algorithm>
#include <span>

#include "base/text/utf8.h"

namespace brask::search {

namespace {

using Range = CharacterSet::Range;
using Bytes = std::vector<Range>;  // what each byte of a character may be

// Cuts a range until each piece is every combination of what its bytes may be.
void add_encoded(Range range, std::vector<Bytes>& out) {
  const auto cut_before = [&](char32_t middle) {
    add_encoded({range.first, middle - 1}, out);
    add_encoded({middle, range.last}, out);
  };
  // Where the length changes, and around the surrogates, which are no characters.
  for (const char32_t middle : {0x80, 0x800, 0xD800, 0xE000, 0x10000}) {
    if (range.first < middle && range.last >= middle) return cut_before(middle);
  }
  if (range.first >= 0xD800 && range.last < 0xE000) return;
  for (int bits = 6; bits <= 18 && range.last > 0x7F; bits += 6) {
    const char32_t low = (1u << bits) - 1;
    if ((range.first | low) == (range.last | low)) break;
    if (range.first & low) return cut_before((range.first | low) + 1);
    if ((range.last & low) != low) return cut_before(range.last & ~low);
  }
  std::string first, last;
  append_utf8(first, range.first);
  append_utf8(last, range.last);
  Bytes& bytes = out.emplace_back();
  for (std::size_t i = 0; i < first.size(); ++i) {
    bytes.push_back({static_cast<unsigned char>(first[i]), static_cast<unsigned char>(last[i])});
  }
}

// The tree of characters from their byte `at` on, all before being the same. Common beginnings are
// shared.
RegexTree tree_of(std::span<const Bytes> characters, std::size_t at) {
  if (characters[0].size() == at) return {};
  std::vector<RegexTree> branches;
  while (!characters.empty()) {
    const Range byte = characters[0][at];
    const auto other =
        std::ranges::find_if(characters, [&](const Bytes& bytes) { return bytes[at] != byte; });
    const auto same = static_cast<std::size_t>(other - characters.begin());
    branches.push_back(RegexTree::of_sequence(
        {RegexTree::of_set({byte}, true), tree_of(characters.first(same), at + 1)}));
    characters = characters.subspan(same);
  }
  return RegexTree::of_choice(std::move(branches));
}

}  // namespace

bool needs_bytes(const RegexTree& tree) {
  if (tree.kind == RegexTree::Kind::literal) return !is_utf8(tree.text);
  if (tree.kind == RegexTree::Kind::set)
    return tree.of_bytes && tree.set.ranges().back().last > 0x7F;
  return std::ranges::any_of(tree.parts, needs_bytes);
}

RegexTree in_bytes(const RegexTree& tree) {
  if (tree.kind == RegexTree::Kind::set && !tree.of_bytes) {
    std::vector<Bytes> characters;
    for (const Range range : tree.set.ranges()) add_encoded(range, characters);
    return tree_of(characters, 0);
  }
  RegexTree copy = tree;
  std::ranges::transform(tree.parts, copy.parts.begin(), in_bytes);
  return copy;
}

}  // namespace brask::search
