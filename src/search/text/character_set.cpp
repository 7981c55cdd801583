/*
 * Keeps characters as sorted ranges that neither overlap nor touch, which lets look-ups,
 * complements and intersections go through them in order. Whatever appends ranges out of order
 * calls put_in_order afterwards. The second half builds sets from the Unicode tables:
 * unicode_property simplifies a name and hands it to find or category, which unpack the ranges.
 * The shared sets for words, digits and white space are built on first use.
 */
#include "search/text/character_set.h"

#include <algorithm>
#include <iterator>

namespace brask::search {

CharacterSet::CharacterSet(std::initializer_list<Range> ranges)
    : CharacterSet(std::vector<Range>(ranges)) {}

CharacterSet::CharacterSet(std::vector<Range> ranges) : ranges_(std::move(ranges)) {
  put_in_order();
}

void CharacterSet::put_in_order() {
  std::ranges::sort(ranges_, {}, &Range::first);
  std::size_t kept = 0;
  for (const Range& range : ranges_) {
    // Touching ranges are joined as well: a-c and d-f become a-f. Writing in place is fine, as
    // `kept` never overtakes the range being read.
    if (kept > 0 && range.first <= ranges_[kept - 1].last + 1) {
      ranges_[kept - 1].last = std::max(ranges_[kept - 1].last, range.last);
    } else {
      ranges_[kept++] = range;
    }
  }
  ranges_.resize(kept);
}

bool CharacterSet::contains(char32_t character) const {
  // Finds the first range that doesn't end before the character. Later ones begin even further on,
  // so only this one can contain it.
  const auto range = std::ranges::lower_bound(ranges_, character, {}, &Range::last);
  return range != ranges_.end() && range->first <= character;
}

void CharacterSet::add(const CharacterSet& other) {
  ranges_.insert(ranges_.end(), other.ranges_.begin(), other.ranges_.end());
  put_in_order();
}

// Collects the gaps between ranges and the rest up to `last`: for a-z and 0x7F these are 0-0x60
// and 0x7B-0x7F. The gap in front of a range isn't cut at `last`, so the set should not reach
// beyond it.
CharacterSet CharacterSet::all_others(char32_t last) const {
  CharacterSet others;
  char32_t next = 0;
  for (const Range& range : ranges_) {
    if (range.first > next) others.ranges_.push_back({next, range.first - 1});
    next = range.last + 1;
  }
  if (next <= last) others.ranges_.push_back({next, last});
  return others;
}

void CharacterSet::keep_only(const CharacterSet& other) {
  std::vector<Range> both;
  auto a = ranges_.begin();
  auto b = other.ranges_.begin();
  while (a != ranges_.end() && b != other.ranges_.end()) {
    const Range shared{std::max(a->first, b->first), std::min(a->last, b->last)};
    if (shared.first <= shared.last) both.push_back(shared);
    // The range that ends first can't share anything with what follows in the other set, while the
    // longer one still may. For a-m and h-z, h-m is kept and a-m is left behind.
    a->last < b->last ? ++a : ++b;
  }
  ranges_ = std::move(both);
}

void CharacterSet::remove(const CharacterSet& other) { keep_only(other.all_others()); }

void CharacterSet::add_other_ascii_cases() {
  // Copies, because ranges_ grows while they are read. For X-c they shrink to X-Z and a-c, which
  // add x-z and A-C.
  CharacterSet upper = *this, lower = *this;
  upper.keep_only({{'A', 'Z'}});
  lower.keep_only({{'a', 'z'}});
  for (Range range : upper.ranges_) ranges_.push_back({range.first + 32, range.last + 32});
  for (Range range : lower.ranges_) ranges_.push_back({range.first - 32, range.last - 32});
  put_in_order();
}

namespace {

// `own` is for sets that only this code asks for: unicode_property never searches that kind, so no
// pattern can name them.
enum class Kind { category, script, property, own };

// A set of characters. From `start` on, kLengths says how many characters are left out,
// how many follow that belong to it, how many are left out then, and so on.
struct Property {
  Kind kind;
  std::string_view short_name, long_name;
  std::size_t start, count;
};

// Letters from `first` to `last`, `step` apart, each with its distance to the next one
// that differs only in case. The last such letter leads back to the first.
struct CaseRun {
  char32_t first, last, step;
  int to_next;
};

#include "search/text/unicode_data.inc"

std::vector<CharacterSet::Range> ranges_of(const Property& property) {
  std::vector<CharacterSet::Range> ranges;
  char32_t next = 0;
  for (std::size_t i = property.start; i < property.start + property.count; i += 2) {
    // The lengths 65, 26, 6, 26 give 65-90 and then 97-122, since each pair counts on from the end
    // of the range before.
    const char32_t first = next + kLengths[i];
    next = first + kLengths[i + 1];
    ranges.push_back({first, next - 1});
  }
  return ranges;
}

std::optional<CharacterSet> find(std::string_view name, auto allowed) {
  for (const Property& property : kProperties) {
    // Names are compared as they are, so the caller has to bring them into the plain form of the
    // table. `allowed` picks the kinds, and the first fitting entry wins.
    if (allowed(property.kind) && (property.short_name == name || property.long_name == name)) {
      return CharacterSet(ranges_of(property));
    }
  }
  return std::nullopt;
}

CharacterSet categories(auto wanted) {
  std::vector<CharacterSet::Range> ranges;
  for (const Property& property : kProperties) {
    if (property.kind != Kind::category || !wanted(property.short_name)) continue;
    std::ranges::copy(ranges_of(property), std::back_inserter(ranges));
  }
  // Ranges of different categories lie in between each other; the constructor sorts and joins
  // them.
  return CharacterSet(std::move(ranges));
}

std::optional<CharacterSet> category(std::string_view name) {
  static constexpr std::string_view kGroups[] = {"letter",      "mark",   "number",
                                                 "punctuation", "symbol", "separator"};
  const auto assigned = [] { return categories([](auto) { return true; }); };
  if (name == "any") return CharacterSet{{0, CharacterSet::kLastCharacter}};
  if (name == "ascii") return CharacterSet{{0, 0x7F}};
  if (name == "assigned") return assigned();
  // Unassigned characters are found as what no category of the table covers.
  if (name == "cn" || name == "unassigned") return assigned().all_others();
  if (name == "c" || name == "other") {
    // Unassigned characters belong to this group too, so it is what the other groups leave over
    // rather than a union like those below.
    return categories([](auto known) { return known[0] != 'c'; }).all_others();
  }
  if (name == "lc" || name == "casedletter") {
    return categories([](auto known) { return known == "lu" || known == "ll" || known == "lt"; });
  }
  for (const std::string_view group : kGroups) {
    // A group goes by its full name or its first letter, and takes in each category whose short
    // name starts with that letter: "l" or "letter" covers lu, ll and lt among others.
    if (name != group && name != group.substr(0, 1)) continue;
    return categories([&](auto known) { return known[0] == group[0]; });
  }
  return find(name, [](Kind kind) { return kind == Kind::category; });
}

}  // namespace

void CharacterSet::add_other_cases() {
  // Up to four letters differ only in case; each round finds the next.
  for (std::vector<Range> found = ranges_; !found.empty();) {
    std::vector<Range> next;
    for (const Range& range : found) {
      auto run = std::ranges::lower_bound(kCaseRuns, range.first, {}, &CaseRun::first);
      // Runs with a step of two lie between each other.
      run -= std::min<std::ptrdiff_t>(run - std::begin(kCaseRuns), 3);
      for (; run != std::end(kCaseRuns) && run->first <= range.last; ++run) {
        char32_t first = std::max(run->first, range.first);
        const char32_t last = std::min(run->last, range.last);
        // Skips runs that had already ended before the range.
        if (first > last) continue;
        // Moves on to the next letter of the run. If it starts at 0x100 with step 2, a range from
        // 0x101 has its first letter at 0x102.
        first += (first - run->first) % run->step;
        const auto moved = [&](char32_t letter) {
          // Signed, because the next letter may lie below this one.
          return static_cast<char32_t>(static_cast<int>(letter) + run->to_next);
        };
        if (run->step == 1) {
          next.push_back({moved(first), moved(last)});
        } else {
          for (; first <= last; first += run->step) next.push_back({moved(first), moved(first)});
        }
      }
    }
    CharacterSet fresh(std::move(next));
    // Only new letters go into the next round. The links lead in circles, so without this the loop
    // would not end.
    fresh.remove(*this);
    // Has to come before the ranges are moved out of `fresh` below.
    add(fresh);
    found = std::move(fresh.ranges_);
  }
}

std::optional<CharacterSet> unicode_property(std::string_view name) {
  std::string_view type;
  // "Script=Greek" becomes the type "Script" and the name "Greek". Without a sign the type stays
  // empty.
  if (const auto sign = name.find_first_of("=:"); sign != name.npos) {
    type = name.substr(0, sign);
    name.remove_prefix(sign + 1);
  }
  const auto plain = [](std::string_view text) {
    std::string letters;
    for (const char c : text) {
      // "White_Space", "white space" and "WHITESPACE" all become "whitespace".
      if (c != ' ' && c != '_' && c != '-') letters += c >= 'A' && c <= 'Z' ? char(c + 32) : c;
    }
    return letters;
  };
  const std::string wanted = plain(name), kind = plain(type);
  const auto script = [](Kind known) { return known == Kind::script; };
  if (kind == "gc" || kind == "generalcategory") return category(wanted);
  if (kind == "sc" || kind == "script") return find(wanted, script);
  // An unknown type finds nothing, rather than falling back on the bare name.
  if (!kind.empty()) return std::nullopt;
  // A bare name may fit several kinds; properties go before categories, and those before scripts.
  if (auto found = find(wanted, [](Kind known) { return known == Kind::property; })) return found;
  if (auto found = category(wanted)) return found;
  return find(wanted, script);
}

const CharacterSet& word_characters() {
  // Built once, on the first call. The table must have this entry, as the result is used without a
  // test.
  static const CharacterSet set = *find("word", [](Kind kind) { return kind == Kind::own; });
  return set;
}

const CharacterSet& digits() {
  static const CharacterSet set = *unicode_property("nd");
  return set;
}

const CharacterSet& white_space() {
  static const CharacterSet set = *unicode_property("whitespace");
  return set;
}

}  // namespace brask::search
