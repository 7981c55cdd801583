/*
 * Cuts the marks of a release off the end of a name, first dash by dash and then as one dashed
 * date. The result is a view into the caller's text, which has to outlive it.
 */
#include "models/release_suffix.h"

#include <algorithm>

#include "base/text/letters.h"

namespace brask {

namespace {

// True for an empty text too.
bool is_digits(std::string_view text) { return std::ranges::all_of(text, is_digit); }

}  // namespace

std::string_view without_release(std::string_view name) {
  // Goes on until a part doesn't match: "x-20250929-latest" loses both.
  for (std::size_t dash; (dash = name.rfind('-')) != name.npos;) {
    const std::string_view end = name.substr(dash + 1);
    const bool is_release = (end.size() == 8 && is_digits(end)) || end == "latest" || end == "cf" ||
                            (name.substr(0, dash).ends_with("-astra") && is_digits(end));
    if (!is_release) break;
    name = name.substr(0, dash);
  }
  // "-2024-08-06"
  constexpr std::size_t kDate = 11;
  // For a shorter name the subtraction below would wrap.
  if (name.size() < kDate) return name;
  const std::string_view date = name.substr(name.size() - kDate);
  const bool is_date = date[0] == '-' && date[5] == '-' && date[8] == '-' &&
                       is_digits(date.substr(1, 4)) && is_digits(date.substr(6, 2)) &&
                       is_digits(date.substr(9));
  return is_date ? name.substr(0, name.size() - kDate) : name;
}

}  // namespace brask
