#include "base/text/line_diff.h"

#include <algorithm>
#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <unordered_map>

#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using Kind = DiffLine::Kind;
using Lines = std::vector<std::string_view>;

// How to get from one list of lines to the other, step by step: of what can stay as much as
// possible does, and a line is removed before another takes its place.
std::vector<Kind> align(std::span<const std::string_view> before,
                        std::span<const std::string_view> after) {
  constexpr std::size_t kMostPairs = 4'000'000;
  std::vector<Kind> steps;
  std::size_t x = 0, y = 0;
  if (!after.empty() && before.size() <= kMostPairs / after.size()) {
    std::unordered_map<std::string_view, std::uint32_t> known;
    const auto numbers = [&](std::span<const std::string_view> lines) {
      std::vector<std::uint32_t> numbers;
      for (const std::string_view line : lines) {
        numbers.push_back(known.try_emplace(line, known.size()).first->second);
      }
      return numbers;
    };
    const auto from = numbers(before), to = numbers(after);
    // How many lines can stay from each pair of places on. The shorter list has 2,000 at most.
    const std::size_t width = to.size() + 1;
    std::vector<std::uint16_t> common((from.size() + 1) * width);
    for (std::size_t row = from.size(); row-- > 0;) {
      std::uint16_t* const here = &common[row * width];
      const std::uint16_t* const below = here + width;
      for (std::size_t at = to.size(); at-- > 0;) {
        here[at] = from[row] == to[at] ? below[at + 1] + 1 : std::max(below[at], here[at + 1]);
      }
    }
    while (x < from.size() && y < to.size()) {
      const std::uint16_t* const here = &common[x * width + y];
      const bool stays = from[x] == to[y];
      const bool comes = !stays && here[width] < here[1];
      steps.push_back(stays ? Kind::context : comes ? Kind::added : Kind::removed);
      if (!comes) ++x;
      if (stays || comes) ++y;
    }
  }
  steps.insert(steps.end(), before.size() - x, Kind::removed);
  steps.insert(steps.end(), after.size() - y, Kind::added);
  return steps;
}

// Two texts without the lines at both ends that are the same, but for so many around the changes:
// of a file with millions of lines only the others take memory.
struct ChangedPart {
  std::string_view before, after;
  std::size_t first = 0;  // how many lines stand before them
};

ChangedPart changed_part(std::string_view before, std::string_view after, std::size_t context) {
  if (before == after) return {};
  const std::size_t same = std::ranges::mismatch(before, after).in1 - before.begin();
  std::size_t begin = before.substr(0, same).rfind('\n') + 1;
  const std::string_view old_rest = before.substr(begin), new_rest = after.substr(begin);
  const auto first_line = [](std::string_view text) {
    return split_lines(text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1));
  };
  // Where they differ in a line end only, more may be the same.
  if (first_line(old_rest) == first_line(new_rest)) return {before, after};
  const auto end =
      std::mismatch(old_rest.rbegin(), old_rest.rend(), new_rest.rbegin(), new_rest.rend()).first;
  std::string_view rest = old_rest.substr(old_rest.rend() - end);
  take_until('\n', rest);
  for (std::size_t line = 0; line < context && !rest.empty(); ++line) take_until('\n', rest);
  for (std::size_t line = 0; line < context && begin > 0; ++line) {
    begin = before.substr(0, begin - 1).rfind('\n') + 1;
  }
  return {before.substr(begin, before.size() - rest.size() - begin),
          after.substr(begin, after.size() - rest.size() - begin),
          static_cast<std::size_t>(std::ranges::count(before.substr(0, begin), '\n'))};
}

// Two texts beside each other, as far as a diff may show them.
struct Comparison {
  Lines before, after;
  std::size_t first = 0;    // how many lines stand before these
  std::size_t same = 0;     // and how many of these before the steps
  std::vector<Kind> steps;  // to get from one to the other

  // The stretches of steps that are shown together.
  struct Range {
    std::size_t begin, end;
  };
  std::vector<Range> shown;
};

Comparison compare(std::string_view before, std::string_view after,
                   const LineDiffOptions& options) {
  Comparison all;
  if (!options.ignore_white_space) {
    const ChangedPart part = changed_part(before, after, options.context);
    before = part.before;
    after = part.after;
    all.first = part.first;
  }
  all.before = split_lines(before);
  all.after = split_lines(after);
  std::deque<std::string> kept;
  Lines words[2];
  // What counts of the lines when they are compared.
  const auto compared = [&](const Lines& lines, Lines& words) -> const Lines& {
    if (!options.ignore_white_space) return lines;
    for (const auto line : lines) words.push_back(kept.emplace_back(one_line(line)));
    return words;
  };
  const Lines &from = compared(all.before, words[0]), &to = compared(all.after, words[1]);

  const std::size_t start = std::ranges::mismatch(from, to).in1 - from.begin();
  const std::size_t most_same_end = std::min(from.size(), to.size()) - start;
  std::size_t same_end = 0;
  while (same_end < most_same_end && from.end()[-1 - same_end] == to.end()[-1 - same_end]) {
    ++same_end;
  }
  const std::vector<Kind> changed =
      align(std::span(from).subspan(start, from.size() - same_end - start),
            std::span(to).subspan(start, to.size() - same_end - start));

  std::vector<Kind>& steps = all.steps;
  steps.assign(std::min(start, options.context), Kind::context);
  all.same = start - steps.size();
  steps.insert(steps.end(), changed.begin(), changed.end());
  steps.insert(steps.end(), std::min(same_end, options.context), Kind::context);
  const std::size_t context = std::min(options.context, steps.size());
  for (std::size_t at = 0; at < steps.size(); ++at) {
    if (steps[at] == Kind::context) continue;
    const std::size_t begin = at - std::min(at, context);
    const std::size_t end = std::min(at + context + 1, steps.size());
    if (!all.shown.empty() && all.shown.back().end >= begin) {
      all.shown.back().end = end;
    } else {
      all.shown.push_back({begin, end});
    }
  }
  return all;
}

}  // namespace

std::optional<std::size_t> LineDiff::anchor() const {
  if (hunks.empty()) return std::nullopt;
  const auto& lines = hunks.front().lines;
  const auto first =
      std::ranges::find_if(lines, [](const DiffLine& line) { return line.kind != Kind::context; });
  return first->new_number ? first->new_number : first->old_number;
}

LineDiff line_diff(std::string_view before, std::string_view after, LineDiffOptions options) {
  const Comparison all = compare(before, after, options);
  LineDiff diff;
  std::size_t at = 0, x = all.same, y = x;
  for (const auto& range : all.shown) {
    DiffHunk& hunk = diff.hunks.emplace_back();
    for (; at < range.end; ++at) {
      const Kind kind = all.steps[at];
      DiffLine line{kind, {}, {}, {}};
      if (kind != Kind::added) line.old_number = all.first + ++x;
      if (kind != Kind::removed) line.new_number = all.first + ++y;
      if (at < range.begin) continue;
      line.text = line.old_number ? all.before[x - 1] : all.after[y - 1];
      if (line.old_number && hunk.old_lines++ == 0) hunk.old_start = all.first + x;
      if (line.new_number && hunk.new_lines++ == 0) hunk.new_start = all.first + y;
      if (kind == Kind::removed) ++diff.deletions;
      if (kind == Kind::added) ++diff.additions;
      hunk.lines.push_back(line);
    }
  }
  return diff;
}

LineCounts count_changed_lines(std::string_view before, std::string_view after) {
  const Comparison all = compare(before, after, {});
  const auto count = [&](Kind kind) {
    return static_cast<std::size_t>(std::ranges::count(all.steps, kind));
  };
  return {all.shown.size(), count(Kind::added), count(Kind::removed)};
}

}  // namespace brask
