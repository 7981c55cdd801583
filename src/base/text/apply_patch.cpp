#include "base/text/apply_patch.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/failure.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using Lines = std::vector<std::string_view>;

// A patch may say any number.
constexpr std::size_t kFarthestLine = std::size_t{1} << 62;

struct Range {
  std::size_t start;
  std::size_t count;
};

struct Hunk {
  Range old_range;
  Range new_range;
  Lines old_lines = {};
  Lines new_lines = {};

  void add(std::string_view line) {
    const std::string_view text = line.substr(std::min<std::size_t>(line.size(), 1));
    if (!line.starts_with('+')) old_lines.push_back(text);
    if (!line.starts_with('-')) new_lines.push_back(text);
  }
  // Whether these are the lines that its head has promised. People who write patches count badly,
  // so that decides only what could be read in two ways.
  bool is_whole() const {
    return old_lines.size() >= old_range.count && new_lines.size() >= new_range.count;
  }
};

// "-12,3": three lines from 12 on.
Range read_range(std::string_view range) {
  if (!range.starts_with('-') && !range.starts_with('+')) {
    throw Failure(fill_in("Invalid unified diff hunk range: '{}'", range));
  }
  const std::size_t comma = range.find(',');
  const auto start = parse_number<std::size_t>(range.substr(1, comma - 1));
  if (!start) throw Failure(fill_in("Invalid hunk start line: '{}'", range));
  if (comma == range.npos) return {*start, 1};
  const auto count = parse_number<std::size_t>(range.substr(comma + 1));
  if (!count) throw Failure(fill_in("Invalid hunk line count: '{}'", range));
  return {*start, *count};
}

// "@@ -12,3 +12,4 @@ whatever"
Hunk read_header(std::string_view line) {
  std::string_view rest = line.substr(3);
  rest = rest.substr(0, rest.find(" @@"));
  const auto next_range = [&](std::string_view which) {
    rest = trim_start(rest);
    const std::size_t end = rest.find_first_of(" \t");
    const std::string_view range = rest.substr(0, end);
    if (range.empty()) {
      throw Failure(fill_in("Missing {} range in hunk header: '{}'", which, line));
    }
    rest.remove_prefix(range.size());
    return range;
  };
  const std::string_view old_range = next_range("old"), new_range = next_range("new");
  return {read_range(old_range), read_range(new_range)};
}

std::vector<Hunk> read_hunks(std::string_view patch) {
  std::vector<Hunk> hunks;
  bool in_hunk = false;
  const Lines lines = split_lines(patch);
  for (std::size_t at = 0; at < lines.size(); ++at) {
    std::string_view line = lines[at];
    if (line.ends_with('\r')) line.remove_suffix(1);
    const auto starts = [&](auto... words) { return (line.starts_with(words) || ...); };
    // A line that goes may itself begin with "-- ", as comments do in some languages, and the one
    // that comes with "++ ".
    const bool names_files = starts("--- ") && at + 1 < lines.size() &&
                             lines[at + 1].starts_with("+++ ") &&
                             (!in_hunk || hunks.back().is_whole());
    if (starts("@@ ")) {
      hunks.push_back(read_header(line));
      in_hunk = true;
    } else if (names_files || starts("diff ", "index ")) {
      in_hunk = false;
    } else if (in_hunk && (line.empty() || starts(' ', '+', '-'))) {
      hunks.back().add(line);
    }
  }
  return hunks;
}

// Where the lines stand, as near to the expected place as possible.
std::optional<std::size_t> find_lines(const Lines& content, const Lines& wanted,
                                      std::int64_t expected) {
  constexpr std::int64_t kFarthest = 50;
  const std::int64_t start = std::max<std::int64_t>(expected, 0);
  const auto fits = [&](std::int64_t at) {
    const auto place = static_cast<std::size_t>(at);
    return place <= content.size() && wanted.size() <= content.size() - place &&
           std::ranges::equal(std::span(content).subspan(place, wanted.size()), wanted);
  };
  if (fits(start)) return start;
  for (std::int64_t distance = 1; distance <= kFarthest; ++distance) {
    if (expected >= distance && fits(start - distance)) return start - distance;
    if (fits(start + distance)) return start + distance;
  }
  return std::nullopt;
}

}  // namespace

std::string apply_patch(std::string_view content, std::string_view patch, bool reverse) {
  std::vector<Hunk> hunks = read_hunks(patch);
  if (hunks.empty()) return std::string(content);

  Lines lines = split_lines(content);
  std::int64_t offset = 0;  // of the lines that follow
  std::size_t number = 0;
  for (Hunk& hunk : hunks) {
    ++number;
    if (reverse) {
      std::swap(hunk.old_range, hunk.new_range);
      std::swap(hunk.old_lines, hunk.new_lines);
    }
    const auto first_line =
        static_cast<std::int64_t>(std::min(hunk.old_range.start, kFarthestLine));
    const std::int64_t expected = offset + std::max<std::int64_t>(first_line - 1, 0);
    const std::int64_t start = std::max<std::int64_t>(expected, 0);
    // Lines that take nobody's place come behind the line that is named.
    const auto found = hunk.old_lines.empty()
                           ? std::min<std::size_t>(start + (first_line > 0 ? 1 : 0), lines.size())
                           : find_lines(lines, hunk.old_lines, expected);
    if (!found) {
      throw Failure(fill_in("Failed to apply patch hunk #{} near line {}", number, start + 1));
    }
    const auto place = lines.begin() + static_cast<std::ptrdiff_t>(*found);
    const auto behind = lines.erase(place, place + std::ssize(hunk.old_lines));
    lines.insert(behind, hunk.new_lines.begin(), hunk.new_lines.end());
    offset += std::ssize(hunk.new_lines) - std::ssize(hunk.old_lines);
  }

  const std::string_view line_end = content.find("\r\n") == content.npos ? "\n" : "\r\n";
  std::string patched;
  for (const std::string_view line : lines) patched.append(line).append(line_end);
  if (!patched.empty() && !content.ends_with('\n')) {
    patched.resize(patched.size() - line_end.size());
  }
  return patched;
}

}  // namespace brask
