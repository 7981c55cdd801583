#include "base/text/merge_lines.h"

#include <algorithm>
#include <cstddef>
#include <span>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "base/text/whole_lines.h"

namespace brask {

namespace {

using Lines = std::span<const std::string_view>;

// Lines of the base, from 0, that somebody has replaced.
struct Change {
  std::size_t begin = 0, end = 0;
  Lines lines = {};

  auto place() const { return std::tie(begin, end); }
  bool only_adds() const { return begin == end; }
  bool collides_with(const Change& other) const { return begin < other.end && other.begin < end; }
  bool operator==(const Change& other) const {
    return place() == other.place() && std::ranges::equal(lines, other.lines);
  }
};

// Lines that stand once in each of two texts, as many as are in the same order.
struct Common {
  std::size_t before, after;
  std::size_t previous = 0;  // from 1, in the list of all
};
std::vector<Common> common_lines(Lines before, Lines after) {
  constexpr std::size_t kNone = -1, kTwice = -2;
  std::unordered_map<std::string_view, std::pair<std::size_t, std::size_t>> places;
  const auto note = [](std::size_t& place, std::size_t at) {
    place = place == kNone ? at : kTwice;
  };
  for (std::size_t at = 0; at < before.size(); ++at) {
    note(places.try_emplace(before[at], kNone, kNone).first->second.first, at);
  }
  for (std::size_t at = 0; at < after.size(); ++at) {
    const auto known = places.find(after[at]);
    if (known != places.end()) note(known->second.second, at);
  }
  std::vector<Common> all;
  std::vector<std::size_t> ends;  // of the best rows of each length, from 1
  for (std::size_t at = 0; at < before.size(); ++at) {
    const auto [old, now] = places.at(before[at]);
    if (old != at || now >= kTwice) continue;
    const auto place = std::ranges::lower_bound(
        ends, now, {}, [&](std::size_t end) { return all[end - 1].after; });
    all.push_back({at, now, place == ends.begin() ? 0 : *std::prev(place)});
    if (place == ends.end()) {
      ends.push_back(all.size());
    } else {
      *place = all.size();
    }
  }
  std::vector<Common> row;
  for (std::size_t at = ends.empty() ? 0 : ends.back(); at > 0; at = all[at - 1].previous) {
    row.push_back(all[at - 1]);
  }
  std::ranges::reverse(row);
  return row;
}

void add_changes(Lines before, Lines after, std::size_t begin, std::vector<Change>& changes) {
  const std::size_t same = std::ranges::mismatch(before, after).in1 - before.begin();
  before = before.subspan(same);
  after = after.subspan(same);
  while (!before.empty() && !after.empty() && before.back() == after.back()) {
    before = before.first(before.size() - 1);
    after = after.first(after.size() - 1);
  }
  begin += same;
  if (before.empty() && after.empty()) return;
  const auto common = common_lines(before, after);
  if (common.empty()) return changes.push_back({begin, begin + before.size(), after});
  std::size_t x = 0, y = 0;
  for (const Common& it : common) {
    add_changes(before.subspan(x, it.before - x), after.subspan(y, it.after - y), begin + x,
                changes);
    x = it.before + 1;
    y = it.after + 1;
  }
  add_changes(before.subspan(x), after.subspan(y), begin + x, changes);
}

// Where equal lines follow each other nobody knows which of them somebody has added or removed.
// It's always the last ones, so that two who have done the same have done so in the same place.
void slide_down(Lines before, std::vector<Change>& changes) {
  std::size_t next = before.size();
  for (std::size_t at = changes.size(); at-- > 0; next = changes[at].begin) {
    auto& [begin, end, lines] = changes[at];
    if (begin < end && !lines.empty()) continue;
    for (; end < next; ++begin, ++end) {
      if (before[end] != (lines.empty() ? before[begin] : lines.front())) break;
      if (!lines.empty()) lines = {lines.data() + 1, lines.size()};  // that line stands behind them
    }
  }
}

// Whether some lines have all others, in their order.
bool has_all(Lines lines, Lines others) {
  auto next = others.begin();
  for (const std::string_view it : lines) {
    if (next != others.end() && *next == it) ++next;
  }
  return next == others.end();
}

// Whether each line of a change can be changed alone: it has as many lines as before, or none.
bool is_line_by_line(const Change& change) {
  const std::size_t count = change.end - change.begin;
  return count > 1 && (change.lines.empty() || change.lines.size() == count);
}

// What such a change does to one line of the base.
Change at_line(const Change& change, std::size_t line) {
  return {line, line + 1,
          change.lines.empty() ? Lines() : change.lines.subspan(line - change.begin, 1)};
}

}  // namespace

std::optional<MergedLines> merge_lines(std::string_view ours, std::string_view base,
                                       std::string_view theirs) {
  for (const std::string_view text : {ours, base, theirs}) {
    if (text.find('\0') != text.npos) return std::nullopt;
  }
  const auto before = whole_lines(base), one = whole_lines(ours), other = whole_lines(theirs);
  std::vector<Change> all, changes;
  add_changes(before, one, 0, all);
  add_changes(before, other, 0, changes);
  slide_down(before, all);
  slide_down(before, changes);
  MergedLines merged;
  const std::size_t own = all.size();
  for (std::size_t at = 0; at < changes.size(); ++at) {
    const Change change = changes[at];
    const auto end = all.begin() + own;
    const auto first = std::lower_bound(
        all.begin(), end, change, [](const Change& a, const Change& b) { return a.end < b.begin; });
    auto known = first;
    while (known != end && known->begin <= change.end && !known->collides_with(change)) ++known;
    const std::span beside(first, known);
    // What both have added counts once, also where one of them has added more.
    if (change.only_adds() && std::ranges::any_of(beside, [&](const Change& it) {
          return has_all(it.lines, change.lines);
        })) {
      continue;
    }
    if (known == end || known->begin > change.end) {
      for (Change& it : beside) {
        if (it.only_adds() && has_all(change.lines, it.lines)) it.lines = {};
      }
      all.push_back(change);
    } else if (*known != change) {
      std::vector<Change> lines;
      for (std::size_t line = change.begin; is_line_by_line(change) && line < change.end; ++line) {
        lines.push_back(at_line(change, line));
      }
      const bool is_part = is_line_by_line(*known) && known->begin <= change.begin &&
                           at_line(*known, change.begin) == change;
      merged.has_collisions |= lines.empty() && !is_part;
      changes.insert(changes.begin() + at + 1, lines.begin(), lines.end());
    }
  }
  std::ranges::rotate(all, all.begin() + own);
  std::ranges::stable_sort(all, {}, &Change::place);
  std::size_t at = 0;
  const auto add = [&](Lines lines) {
    for (const std::string_view it : lines) {
      // What was the last line may have others behind it now.
      if (!merged.text.empty() && merged.text.back() != '\n') merged.text += '\n';
      merged.text += it;
    }
  };
  for (const Change& it : all) {
    add(Lines(before).subspan(at, it.begin - at));
    add(it.lines);
    at = it.end;
  }
  add(Lines(before).subspan(at));
  return merged;
}

}  // namespace brask
