#include "base/text/unified_diff.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

namespace brask {

namespace {

using Lines = std::vector<std::string_view>;

// The lines with their line feeds.
Lines cut_into_lines(std::string_view text) {
  Lines lines;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(line.size());
    lines.push_back(line);
  }
  return lines;
}

// Which lines have to go, and which to come.
struct Marks {
  std::vector<bool> removed;
  std::vector<bool> added;
};

// The greedy search of Myers. A point (x, y) stands for x lines of `before` that have
// become y lines of `after`; unchanged lines lead along a diagonal, x - y. With each
// further change we see how far we get on every diagonal in reach. That takes time and
// memory by the square of the changes, so it is done for a limited number at a time.
class Search {
 public:
  Search(std::span<const std::string_view> before, std::span<const std::string_view> after)
      : before_(before),
        after_(after),
        width_(static_cast<int>(before.size())),
        height_(static_cast<int>(after.size())) {}

  // Marks the changes on the way to the farthest point it finds, and returns that.
  std::pair<int, int> run(Marks& marks, int x_offset, int y_offset) {
    constexpr int kMostChanges = 500;
    std::pair<int, int> best;  // how far, and how close to the middle
    int best_place = 0;
    int changes = 0;
    for (;; ++changes) {
      std::vector<int> row;
      best = {kNowhere, 0};
      for (int place = 0; place <= changes; ++place) {
        const int diagonal = 2 * place - changes;
        int x = changes == 0 ? 0 : enter(changes, place).x;
        if (x != kNowhere) {
          while (x < width_ && x - diagonal < height_ && before_[x] == after_[x - diagonal]) ++x;
          const std::pair here(2 * x - diagonal, -std::abs(diagonal));
          if (here > best) {
            best = here;
            best_place = place;
          }
        }
        row.push_back(x);
      }
      reached_.push_back(std::move(row));
      if (best.first == width_ + height_ || changes == kMostChanges) break;
    }
    const int x = reached_[changes][best_place];
    const std::pair end(x, best.first - x);
    for (int place = best_place; changes > 0; --changes) {
      const Entry entry = enter(changes, place);
      if (entry.by_removing) {
        marks.removed[x_offset + entry.x - 1] = true;
        --place;
      } else {
        marks.added[y_offset + entry.x - (2 * place - changes) - 1] = true;
      }
    }
    return end;
  }

 private:
  static constexpr int kNowhere = -1;
  struct Entry {
    int x;
    bool by_removing;  // a line, or else by adding one
  };

  // Where the last of so many changes leads on a diagonal.
  Entry enter(int changes, int place) const {
    const std::vector<int>& from = reached_[changes - 1];
    const int diagonal = 2 * place - changes;
    int adding = place < changes ? from[place] : kNowhere;
    if (adding - diagonal > height_) adding = kNowhere;
    int removing = place > 0 ? from[place - 1] : kNowhere;
    removing = removing == kNowhere || removing == width_ ? kNowhere : removing + 1;
    return {std::max(adding, removing), removing > adding};
  }

  const std::span<const std::string_view> before_, after_;
  const int width_, height_;
  std::vector<std::vector<int>> reached_;  // x by the number of changes and the place
};

// Lines [x, x_end) have become lines [y, y_end).
struct Change {
  std::size_t x, x_end, y, y_end;
};

std::vector<Change> compare(const Lines& before, const Lines& after) {
  Marks marks{std::vector<bool>(before.size()), std::vector<bool>(after.size())};
  for (std::size_t x = 0, y = 0; x < before.size() || y < after.size();) {
    const auto [dx, dy] = Search(std::span(before).subspan(x), std::span(after).subspan(y))
                              .run(marks, static_cast<int>(x), static_cast<int>(y));
    x += dx;
    y += dy;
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
  const Lines old_lines = cut_into_lines(before);
  const Lines new_lines = cut_into_lines(after);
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
