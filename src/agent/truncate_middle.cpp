#include "agent/truncate_middle.h"

#include <algorithm>

#include "base/text/utf8.h"

namespace brask {

namespace {

struct Kept {
  std::string_view first;
  std::string_view last;
};

// `lines` is how many are missing, when anybody cares.
std::string join(std::string_view text, Kept kept, std::ptrdiff_t lines,
                 std::string_view full_output) {
  const std::size_t missing =
      count_characters(text) - count_characters(kept.first) - count_characters(kept.last);
  std::string cut(kept.first);
  cut += "\n…[" + std::to_string(missing) + " chars";
  if (lines > 0) cut += " / ~" + std::to_string(lines) + " lines";
  cut += " truncated";
  if (!full_output.empty()) cut.append("; full output: ").append(full_output);
  cut += "]…\n";
  return cut.append(kept.last);
}

}  // namespace

std::string truncate_middle(std::string_view text, std::size_t characters,
                            std::string_view full_output) {
  if (characters == 0 || count_characters(text) <= characters) return std::string(text);
  const std::size_t first = characters / 2;
  const Kept kept{first_characters(text, first), last_characters(text, characters - first)};
  return join(text, kept, 0, full_output);
}

std::string truncate_middle_smart(std::string_view text, std::size_t characters,
                                  std::string_view full_output) {
  if (characters == 0 || count_characters(text) <= characters) return std::string(text);
  const std::size_t first =
      std::min(std::max<std::size_t>(characters * 35 / 100, 1), characters - 1);
  Kept kept{first_characters(text, first), last_characters(text, characters - first)};

  // Whole lines, unless most of what may stay would go with the rest.
  if (const auto at = kept.first.rfind('\n');
      at != kept.first.npos && at >= kept.first.size() * 60 / 100) {
    kept.first = kept.first.substr(0, at);
  }
  if (const auto at = kept.last.find('\n');
      at != kept.last.npos && at <= kept.last.size() * 40 / 100) {
    kept.last = kept.last.substr(at + 1);
  }

  const auto middle =
      text.substr(kept.first.size(), text.size() - kept.first.size() - kept.last.size());
  return join(text, kept, std::ranges::count(middle, '\n'), full_output);
}

}  // namespace brask
