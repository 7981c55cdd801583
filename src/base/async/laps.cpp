/*
 * Splits time into adjoining laps and tells the longer ones.
 */
#include "base/async/laps.h"

#include <array>
#include <cstdio>

namespace brask {

namespace {

std::string seconds(Duration duration) {
  std::array<char, 32> text;
  std::snprintf(text.data(), text.size(), "%.1f s",
                std::chrono::duration<double>(duration).count());
  return text.data();
}

}  // namespace

void Laps::end(std::string_view what) {
  const Deadline now = Clock::now();
  // The end of one lap is the start of the next, so no time falls between them.
  all_.emplace_back(what, now - std::exchange(last_, now));
}

std::string Laps::told(Duration least) const {
  constexpr auto kNothing = std::chrono::milliseconds(50);
  Duration whole{};
  std::string parts;
  for (const auto& [what, duration] : all_) {
    whole += duration;
    // A short lap still counts in the whole: 1.9 s, 0.3 s and 0.04 s give 2.2 s with two parts.
    if (duration < kNothing) continue;
    parts += (parts.empty() ? ": " : ", ") + what + " " + seconds(duration);
  }
  return whole < least ? "" : seconds(whole) + parts;
}

}  // namespace brask
