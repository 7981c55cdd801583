#include "base/text/merge_lines.h"

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "base/text/line_diff.h"
#include "base/text/whole_lines.h"

namespace brask {

namespace {

// Lines of the base, from 0, that somebody has replaced.
struct Change {
  std::size_t begin = 0, end = 0;
  std::string text;

  bool operator==(const Change&) const = default;
};

bool is_text(std::string_view text) { return text.find('\0') == text.npos; }

// The lines of the base, as bytes, in which the change may lie: where lines repeat, several places
// would do.
struct Place {
  std::size_t begin = 0, end = 0;
};

Place place_of_change(std::string_view before, std::string_view after) {
  const auto same_begin =
      static_cast<std::size_t>(std::ranges::mismatch(before, after).in1 - before.begin());
  const auto same_end = static_cast<std::size_t>(
      std::mismatch(before.rbegin(), before.rend(), after.rbegin(), after.rend()).first -
      before.rbegin());
  const std::size_t shorter = std::min(before.size(), after.size());
  const std::size_t twice = std::max(same_begin + same_end, shorter) - shorter;
  const std::size_t begin = same_begin - twice, end = before.size() - same_end + twice;
  return {begin == 0 ? 0 : before.rfind('\n', begin - 1) + 1,
          std::min(before.find('\n', end), before.size() - 1) + 1};
}

// Nothing when line ends have changed, of which a LineDiff says nothing, and for what is no text.
std::optional<std::vector<Change>> changes_between(std::string_view before,
                                                   std::string_view after) {
  if (!is_text(before) || !is_text(after)) return std::nullopt;
  const auto from = whole_lines(before), to = whole_lines(after);
  const LineDiff diff = line_diff(before, after, {.context = before.size() + after.size()});
  std::vector<Change> changes;
  std::size_t x = 0, y = 0;
  bool goes_on = false;  // the last change
  const auto stays = [&] {
    goes_on = false;
    return x < from.size() && y < to.size() && from[x++] == to[y++];
  };
  for (const DiffHunk& hunk : diff.hunks) {
    for (const DiffLine& line : hunk.lines) {
      if (line.kind == DiffLine::Kind::context) {
        if (!stays()) return std::nullopt;
        continue;
      }
      if (!std::exchange(goes_on, true)) changes.push_back({x, x, {}});
      if (line.kind == DiffLine::Kind::removed) changes.back().end = ++x;
      if (line.kind == DiffLine::Kind::added) changes.back().text += to.at(y++);
    }
  }
  while (x < from.size() || y < to.size()) {
    if (!stays()) return std::nullopt;
  }
  return changes;
}

}  // namespace

std::optional<std::string> merge_lines(std::string_view ours, std::string_view base,
                                       std::string_view theirs) {
  const auto lines = whole_lines(base);
  const auto one = changes_between(base, ours), other = changes_between(base, theirs);
  if (!one || !other) return std::nullopt;
  std::string merged;
  std::size_t at = 0;
  for (auto a = one->begin(), b = other->begin(); a != one->end() || b != other->end();) {
    const bool has_both = a != one->end() && b != other->end();
    const bool is_same = has_both && *a == *b;
    if (has_both && !is_same && a->begin <= b->end && b->begin <= a->end) return std::nullopt;
    const bool is_ours = has_both ? a->begin <= b->begin : a != one->end();
    const Change& next = is_ours ? *a : *b;
    for (; at < next.begin; ++at) merged += lines[at];
    merged += next.text;
    at = next.end;
    if (is_ours || is_same) ++a;
    if (!is_ours || is_same) ++b;
  }
  for (; at < lines.size(); ++at) merged += lines[at];
  return merged;
}

std::optional<std::string> merge_apart(std::string_view ours, std::string_view base,
                                       std::string_view theirs) {
  if (base.empty() || !is_text(ours) || !is_text(base) || !is_text(theirs)) return std::nullopt;
  const Place one = place_of_change(base, ours), other = place_of_change(base, theirs);
  if (other.end < one.begin) return merge_apart(theirs, base, ours);
  if (one.end >= other.begin) return std::nullopt;
  const std::size_t rest = base.size() - one.end;  // which ours has as it was
  return std::string(ours.substr(0, ours.size() - rest)).append(theirs.substr(one.end));
}

}  // namespace brask
