/*
 * Answers questions about a model by the beginning of its name: its output limit, whether it takes
 * system notes, and which effort word goes with a configured one. The functions keep no state
 * apart from one compiled pattern. thinking_effort asks takes_system_notes in its last test, so a
 * family added there also begins to get an effort.
 */
#include "models/wire/claude_models.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <string>

#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "models/wire/pricing.h"

namespace brask {

namespace {

bool begins_with_any(std::string_view name, const auto& beginnings) {
  return std::ranges::any_of(beginnings, [&](const char* each) { return name.starts_with(each); });
}

// "claude-opus-4-5" of "eu.vendor.Claude-Opus-4-5".
std::string claude_name(std::string_view model) {
  const std::size_t begin = model.find("claude-");
  return to_lower(begin == model.npos ? model : model.substr(begin));
}

}  // namespace

std::uint32_t usual_output_limit(std::string_view model) {
  constexpr std::array kOlder = {"claude-haiku-4-5", "claude-sonnet-4-5", "claude-opus-4-5",
                                 "claude-opus-4-1",  "claude-opus-4-0",   "claude-sonnet-4-0",
                                 "claude-3"};
  // Beginnings are compared, so claude-3-haiku falls under claude-3. Every other name, even an
  // unknown one, gets 128000.
  return begins_with_any(claude_name(model), kOlder) ? 64'000 : 128'000;
}

bool takes_system_notes(std::string_view model) {
  constexpr std::array kKnown = {"claude-opus-5-5",   "claude-opus-5",    "claude-opus-4-8",
                                 "claude-sonnet-5-5", "claude-haiku-5-5", "claude-fable-5-2",
                                 "claude-fable-5-1",  "claude-fable-5",   "claude-mythos"};
  // Meets versions from 6 on, such as claude-opus-6 and claude-opus-10; claude-opus-4-8 has to be
  // listed above.
  static const RE2 kLater(R"(^claude-(?:opus|sonnet|haiku|fable)-(?:[6-9]|\d{2,}))");
  const std::string name = claude_name(model);
  return begins_with_any(name, kKnown) || RE2::PartialMatch(name, kLater);
}

std::optional<std::string_view> thinking_effort(std::string_view model,
                                                std::string_view configured) {
  struct Row {
    std::string_view configured, best, good, others;
  };
  constexpr Row kWords[] = {{"low", "low", "low", "low"},
                            {"minimal", "low", "low", "low"},
                            {"medium", "medium", "medium", "medium"},
                            {"high", "high", "high", "high"},
                            {"xhigh", "xhigh", "high", "high"},
                            {"max", "max", "max", "high"}};
  const std::string name = base_model(model);
  const std::string word = to_lower(trim(configured));
  const Row* row = std::ranges::find(kWords, word, &Row::configured);
  if (row == std::end(kWords)) return std::nullopt;
  // Has to come before the last test, which also accepts claude-opus-5 and would give the column
  // for others. So xhigh stays xhigh here but becomes high for claude-opus-4-6, and max becomes
  // high for claude-sonnet-5.
  if (begins_with_any(name, std::array{"claude-opus-4-7", "claude-opus-4-8", "claude-opus-5"})) {
    return row->best;
  }
  if (name.starts_with("claude-opus-4-6")) return row->good;
  if (begins_with_any(name, std::array{"claude-sonnet-4-6", "claude-sonnet-5"}) ||
      takes_system_notes(name)) {
    return row->others;
  }
  return std::nullopt;
}

}  // namespace brask
