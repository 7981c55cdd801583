#include "base/text/unified_diff.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

#include "base/text/whole_lines.h"

namespace brask {

namespace {

using Lines = std::vector<std::string_view>;

// Which lines have to go, and which to come.
struct Marks {
  std::vector<bool> removed;
  std::vector<bool> added;
};

// How many lines of both texts are done.
struct Point {
  int x;
  int y;
};

// The greedy search of Myers. Unchanged lines lead along a diagonal, x - y; a removed line
// leads to the next one and an added line to the one before. With each further change we
// see how far we get on every diagonal in reach. That takes time and memory by the square
// of the changes, so a search ends after some, at the farthest point it has found.
class Search {
 public:
  Search(std::span<const std::string_view> before, std::span<const std::string_view> after)
      : before_(before), after_(after), end_{size_of(before), size_of(after)} {}

  // Marks the changes on the way to the point that it returns.
  Point run(Marks& marks, std::size_t x_offset, std::size_t y_offset) {
    constexpr int kMostChanges = 500;
    int changes = 0;
    int place = add_row(0);
    const auto reached = [&] { return point(changes, place, rows_[changes][place]); };
    while (reached().x + reached().y < end_.x + end_.y && changes < kMostChanges) {
      place = add_row(++changes);
    }
    const Point farthest = reached();
    for (; changes > 0; --changes) {
      const Step step = last_step(changes, place);
      const Point at = point(changes, place, step.x);
      if (step.removes) {
        marks.removed[x_offset + at.x - 1] = true;
        --place;
      } else {
        marks.added[y_offset + at.y - 1] = true;
      }
    }
    return farthest;
  }

 private:
  static constexpr int kNowhere = -1;
  struct Step {
    int x;
    bool removes;  // a line, or else adds one
  };

  static int size_of(std::span<const std::string_view> lines) {
    return static_cast<int>(lines.size());
  }

  // After n changes there are n + 1 diagonals in reach, every second one from -n to n.
  static Point point(int changes, int place, int x) { return {x, x - (2 * place - changes)}; }

  // Finds out how far one more change gets, and returns the place that gets farthest: of
  // several the one in the middle, where both texts are equally done.
  int add_row(int changes) {
    std::vector<int> row;
    int best = 0;
    std::pair best_score(kNowhere, 0);
    for (int place = 0; place <= changes; ++place) {
      Point at = point(changes, place, changes == 0 ? 0 : last_step(changes, place).x);
      if (at.x != kNowhere) {
        while (at.x < end_.x && at.y < end_.y && before_[at.x] == after_[at.y]) ++at.x, ++at.y;
        const std::pair score(at.x + at.y, -std::abs(at.x - at.y));
        if (score > best_score) {
          best = place;
          best_score = score;
        }
      }
      row.push_back(at.x);
    }
    rows_.push_back(std::move(row));
    return best;
  }

  // The change that gets farther on a diagonal, from one of those beside it.
  Step last_step(int changes, int place) const {
    const std::vector<int>& from = rows_[changes - 1];
    int adding = place < changes ? from[place] : kNowhere;
    if (point(changes, place, adding).y > end_.y) adding = kNowhere;
    int removing = place > 0 ? from[place - 1] : kNowhere;
    removing = removing == kNowhere || removing == end_.x ? kNowhere : removing + 1;
    return {std::max(adding, removing), removing > adding};
  }

  const std::span<const std::string_view> before_, after_;
  const Point end_;
  std::vector<std::vector<int>> rows_;  // x by the number of changes and the place
};

// Lines [x, x_end) have become lines [y, y_end).
struct Change {
  std::size_t x, x_end, y, y_end;
};

std::vector<Change> compare(const Lines& before, const Lines& after) {
  Marks marks{std::vector<bool>(before.size()), std::vector<bool>(after.size())};
  for (std::size_t x = 0, y = 0; x < before.size() || y < after.size();) {
    Search search{std::span(before).subspan(x), std::span(after).subspan(y)};
    const Point reached = search.run(marks, x, y);
    x += reached.x;
    y += reached.y;
  }
  std::vector<Change> changes;
  for (std::size_t x = 0, y = 0; x < before.size() || y < after.size(); ++x, ++y) {
    Change change{x, x, y, y};
    while (change.x_end < before.size() && marks.removed[change.x_end]) ++change.x_end;
    while (change.y_end < after.size() && marks.added[change.y_end]) ++change.y_end;
    x = change.x_end;
    y = change.y_end;
    if (x > change.x || y > change.y) changes.push_back(change);
  }
  return changes;
}

std::string range(std::size_t from, std::size_t end) {
  if (end == from) return std::to_string(from) + ",0";
  return std::to_string(from + 1) + (end == from + 1 ? "" : "," + std::to_string(end - from));
}

}  // namespace

UnifiedDiff unified_diff(std::string_view before, std::string_view after, const std::string& path,
                         std::size_t context) {
  const Lines old_lines = whole_lines(before);
  const Lines new_lines = whole_lines(after);
  const std::vector<Change> changes = compare(old_lines, new_lines);
  UnifiedDiff diff;
  if (changes.empty()) return diff;
  diff.text = "--- a/" + path + "\n+++ b/" + path + "\n";
  const auto show = [&](char mark, const Lines& lines, std::size_t from, std::size_t end) {
    for (; from < end; ++from) {
      diff.text.append(1, mark).append(lines[from]);
      if (!lines[from].ends_with('\n')) diff.text += "\n\\ No newline at end of file\n";
    }
  };
  for (auto change = changes.begin(); change != changes.end();) {
    // Changes whose context would meet are shown together.
    auto last = change;
    while (last + 1 != changes.end() && (last + 1)->x - last->x_end <= 2 * context) ++last;
    const std::size_t lead = std::min(context, change->x);
    const std::size_t rest = std::min(context, old_lines.size() - last->x_end);
    diff.text += "@@ -" + range(change->x - lead, last->x_end + rest) + " +" +
                 range(change->y - lead, last->y_end + rest) + " @@\n";
    std::size_t x = change->x - lead;
    for (; change != last + 1; ++change) {
      show(' ', old_lines, x, change->x);
      show('-', old_lines, change->x, change->x_end);
      show('+', new_lines, change->y, change->y_end);
      diff.lines_removed += change->x_end - change->x;
      diff.lines_added += change->y_end - change->y;
      x = change->x_end;
    }
    show(' ', old_lines, x, x + rest);
  }
  return diff;
}

}  // namespace brask
