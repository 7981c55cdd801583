/*
 * Turns a list of replacements into one new text, or throws an EditConflict that says why it
 * can't. The hunks first get line ends that suit the original, then each is located in the
 * untouched original, and the sorted spans of all hunks are stitched together in one pass. No hunk
 * sees the result of another, so their order in the list doesn't change where they match.
 */
#include "agent/tools/edit_plan.h"

#include <algorithm>
#include <tuple>

#include "base/json/record_code.h"
#include "base/text/line_ends.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<EditHunk>;

namespace {

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

bool has_bare_line_feed(std::string_view text) {
  for (auto at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1)) {
    // A line feed at the very start has nothing before it, and `at - 1` would wrap around there.
    if (at == 0 || text[at - 1] != '\r') return true;
  }
  return false;
}

// Models write line feeds alone, whatever the file has.
void adapt_line_ends(std::string_view original, std::vector<EditHunk>& hunks) {
  if (!contains(original, "\r\n")) return;
  const bool is_mixed = has_bare_line_feed(original);
  for (EditHunk& hunk : hunks) {
    // In a file with both kinds of line ends, a hunk stays as written if it has no line break to
    // adapt or already occurs that way.
    if (is_mixed && (!contains(hunk.old_string, "\n") || contains(original, hunk.old_string))) {
      continue;
    }
    hunk.old_string = with_carriage_returns(hunk.old_string);
    hunk.new_string = with_carriage_returns(hunk.new_string);
  }
}

struct Occurrences {
  std::vector<EditSpan> spans;
  std::size_t count = 0;
};

// Counts every match, but keeps the places of the first `most_spans`. The search goes on behind
// each match, so `text` must not be empty: it would be found at the same place forever.
Occurrences find_all(std::string_view original, std::string_view text, std::size_t hunk,
                     std::size_t most_spans) {
  Occurrences found;
  for (auto at = original.find(text); at != original.npos;
       at = original.find(text, at + text.size())) {
    if (found.count++ < most_spans) found.spans.push_back({at, at + text.size(), hunk});
  }
  return found;
}

// Where the first line that says anything occurs, or else the last.
std::vector<EditSpan> find_context(std::string_view original, std::string_view text,
                                   std::size_t hunk) {
  std::vector<std::string_view> lines = split_lines(text);
  std::erase_if(lines, is_blank);
  if (lines.empty()) return {};
  for (const std::string_view line : {lines.front(), lines.back()}) {
    // The whole text has just been searched for in vain, so a line equal to it can't be found
    // either.
    if (line == text) continue;
    const auto found = find_all(original, line, hunk, kMostCandidates);
    if (found.count > 0) return found.spans;
  }
  return {};
}

std::vector<EditSpan> locate(std::string_view original, const EditHunk& hunk, std::size_t number) {
  const std::string_view text = hunk.old_string;
  Occurrences found =
      find_all(original, text, number, hunk.replace_all ? original.npos : kMostCandidates);
  if (found.count == 0) {
    throw EditConflict("not_found",
                       "`old_string` not found in file. Any ranges shown match context only.",
                       number, find_context(original, text, number));
  }
  if (hunk.replace_all) return found.spans;
  if (found.count > 1) {
    throw EditConflict("ambiguous",
                       "`old_string` matched " + std::to_string(found.count) +
                           " locations; provide more surrounding context or set `replace_all: "
                           "true`.",
                       number, found.spans);
  }
  // find_all skips matches that overlap: `aa` in `aaa` counts once, at 0. The search from the end
  // finds it at 1, and the difference shows the doubt.
  const std::size_t last = original.rfind(text);
  if (last != found.spans[0].start) {
    throw EditConflict("ambiguous",
                       "overlapping occurrences of `old_string`; provide more surrounding context.",
                       number, {found.spans[0], {last, last + text.size(), number}});
  }
  return found.spans;
}

}  // namespace

EditPlan plan_edits(std::string_view original, std::vector<EditHunk> hunks) {
  adapt_line_ends(original, hunks);
  EditPlan plan;
  for (std::size_t at = 0; at < hunks.size(); ++at) {
    const auto spans = locate(original, hunks[at], at + 1);
    plan.spans.insert(plan.spans.end(), spans.begin(), spans.end());
  }
  std::ranges::sort(plan.spans, {},
                    [](const EditSpan& span) { return std::tuple(span.start, span.hunk); });

  std::size_t done = 0;
  for (auto span = plan.spans.begin(); span != plan.spans.end(); ++span) {
    // Spans that merely touch are fine: after 0..3, one that starts at 3 passes and one that
    // starts at 2 doesn't.
    if (span->start < done) {
      const auto [lower, higher] = std::minmax((span - 1)->hunk, span->hunk);
      throw EditConflict(
          "overlap",
          "overlaps hunk " + std::to_string(lower) + "; use disjoint matches in the original file.",
          higher, {*(span - 1), *span});
    }
    // With `abcdef` and the spans 1..3 and 4..5, this copies `a` and then `d`, each followed by
    // its replacement, and `f` is added after the loop.
    plan.text.append(original.substr(done, span->start - done));
    plan.text.append(hunks[span->hunk - 1].new_string);
    done = span->end;
  }
  plan.text.append(original.substr(done));
  return plan;
}

}  // namespace brask
