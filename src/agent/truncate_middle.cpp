/*
 * Shortens a text by keeping its two ends as views and joining them, copied into a new string,
 * around a remark that tells how much is missing. truncate_middle() cuts at the exact character.
 * truncate_middle_smart() first looks for a remark of the same form in the text, cuts what stood
 * around it, and adds the old number to the new one. The remark itself comes on top of the limit.
 */
#include "agent/truncate_middle.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/text/utf8.h"

namespace brask {

namespace {

struct Kept {
  std::string_view first;
  std::string_view last;
};

// join() writes these and earlier_cut_at() reads them back, so both depend on the same wording.
constexpr std::string_view kRemark = "\n…[", kRemarkEnd = "]…\n", kTruncated = " truncated",
                           kFullOutput = "; full output: ";

// Between the two, with how many lines are missing, when anybody cares.
std::string join(Kept kept, std::size_t missing, std::size_t lines, std::string_view full_output) {
  std::string cut(kept.first);
  cut.append(kRemark).append(std::to_string(missing)).append(" chars");
  if (lines > 0) cut += " / ~" + std::to_string(lines) + " lines";
  cut += kTruncated;
  if (!full_output.empty()) cut.append(kFullOutput).append(full_output);
  return cut.append(kRemarkEnd).append(kept.last);
}

// What an earlier cut has left, and how it was told.
struct EarlierCut {
  Kept kept;
  std::size_t missing = 0;
  std::string_view full_output;
};

// `at` must be where kRemark was found. Nothing comes back unless a number, " chars", kTruncated
// and kRemarkEnd follow. A line count between them is skipped, not read.
std::optional<EarlierCut> earlier_cut_at(std::string_view text, std::size_t at) {
  EarlierCut cut{.kept = {.first = text.substr(0, at)}};
  std::string_view remark = text.substr(at + kRemark.size());
  const std::size_t end = remark.find(kRemarkEnd);
  if (end == remark.npos) return std::nullopt;
  cut.kept.last = remark.substr(end + kRemarkEnd.size());
  remark = remark.substr(0, end);
  const char* const after = remark.data() + remark.size();
  const auto [rest, error] = std::from_chars(remark.data(), after, cut.missing);
  const std::size_t told = remark.find(kTruncated);
  if (error != std::errc() || !std::string_view(rest, after).starts_with(" chars") ||
      told == remark.npos) {
    return std::nullopt;
  }
  remark.remove_prefix(told + kTruncated.size());
  if (remark.starts_with(kFullOutput)) cut.full_output = remark.substr(kFullOutput.size());
  return cut;
}

// The only one, since a text may quote others.
std::optional<EarlierCut> earlier_cut(std::string_view text, std::string_view full_output) {
  std::optional<EarlierCut> only;
  for (std::size_t at = text.find(kRemark); at != text.npos; at = text.find(kRemark, at + 1)) {
    const auto cut = earlier_cut_at(text, at);
    // Without a full_output any well-formed remark will do. With one, the remark must name the
    // same file: one that names /f is passed over for /g.
    if (!cut || (!full_output.empty() && cut->full_output != full_output)) continue;
    if (only) return std::nullopt;
    only = cut;
  }
  return only;
}

}  // namespace

std::string truncate_middle(std::string_view text, std::size_t characters,
                            std::string_view full_output, std::size_t omitted) {
  if (characters == 0 || count_characters(text) <= characters) return std::string(text);
  const std::size_t first = characters / 2;
  const Kept kept{first_characters(text, first), last_characters(text, characters - first)};
  return join(kept, count_characters(text) - characters + omitted, 0, full_output);
}

std::string truncate_middle_smart(std::string_view text, std::size_t characters,
                                  std::string_view full_output) {
  if (characters == 0 || count_characters(text) <= characters) return std::string(text);
  const auto earlier = earlier_cut(text, full_output);
  const Kept whole = earlier ? earlier->kept : Kept{text, text};
  // Of 10 characters 3 go to the beginning and 7 to the end. Of 1 the end gets it: the lower bound
  // makes 1, the upper one 0.
  const std::size_t first =
      std::min(std::max<std::size_t>(characters * 35 / 100, 1), characters - 1);
  Kept kept{first_characters(whole.first, first), last_characters(whole.last, characters - first)};

  // Whole lines, unless most of what may stay would go with the rest.
  if (const auto at = kept.first.rfind('\n');
      at != kept.first.npos && at >= kept.first.size() * 60 / 100) {
    // The line break goes too, since kRemark brings one. Of 17 characters with the last break at
    // 15, 15 stay, as 15 is at least 10.
    kept.first = kept.first.substr(0, at);
  }
  if (const auto at = kept.last.find('\n');
      at != kept.last.npos && at <= kept.last.size() * 40 / 100) {
    kept.last = kept.last.substr(at + 1);
  }

  const std::size_t left = count_characters(kept.first) + count_characters(kept.last);
  if (earlier) {
    const std::size_t before = count_characters(whole.first) + count_characters(whole.last);
    // The difference is what this cut drops, without the old remark's own characters. No lines are
    // told, as the earlier count wasn't read.
    return join(kept, earlier->missing + before - left, 0, earlier->full_output);
  }
  const auto middle =
      text.substr(kept.first.size(), text.size() - kept.first.size() - kept.last.size());
  return join(kept, count_characters(text) - left, std::ranges::count(middle, '\n'), full_output);
}

}  // namespace brask
