// Matcher: finds the lines of a text that match a regular expression, and the matches.
//
// The text is any bytes. Where they aren't UTF-8, only patterns that ask for bytes match.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask::search {

struct MatchOptions {
  bool ignore_case = false;
  bool fixed_strings = false;  // no character is special
  bool whole_words = false;    // nothing of a word stands right before or behind a match
  bool whole_lines = false;    // a match is a whole line
  // Matches may hold line feeds. Without this each line is a text of its own: nothing ever
  // matches its line feed, and a pattern that would need to is refused.
  bool across_lines = false;
  bool dot_matches_line_feed = false;  // which brings matches across lines with it
};

// Part of a text, in bytes.
struct Span {
  std::size_t start, end;
  bool operator==(const Span&) const = default;
};

// One thread at a time may use a matcher. A copy is for another thread: it shares what was
// compiled.
class Matcher {
 public:
  // A match is one of any of the patterns. Throws BadPattern.
  explicit Matcher(const std::vector<std::string>& patterns, const MatchOptions& options = {});
  explicit Matcher(const std::string& pattern, const MatchOptions& options = {})
      : Matcher(std::vector{pattern}, options) {}
  Matcher(const Matcher& other);
  Matcher(Matcher&&) noexcept;
  ~Matcher();

  // Whether some match may concern several lines. Only asking for that isn't enough.
  bool across_lines() const;

  // The next line with a match, and with its line feed; `from` is where a line starts. Not
  // for matches across lines.
  std::optional<Span> next_line(std::string_view text, std::size_t from);

  // The next match that starts at `from` or later and ends by `to`. It is the one that a
  // backtracking engine finds: the leftmost, and of those the first to be tried.
  std::optional<Span> next_match(std::string_view text, std::size_t from,
                                 std::size_t to = std::string_view::npos);

 private:
  struct Compiled;
  struct Walkers;
  explicit Matcher(std::shared_ptr<const Compiled> compiled);

  std::shared_ptr<const Compiled> compiled_;
  std::unique_ptr<Walkers> walkers_;
};

}  // namespace brask::search
