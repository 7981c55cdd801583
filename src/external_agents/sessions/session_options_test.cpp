/*
 * Checks two things with small made-up lists: which offered model compatible_model() picks for an
 * earlier wish, and what tidy_omp_options() leaves of a single option. Helper lambdas build the
 * records and turn the result into a string to compare.
 */
#include "external_agents/sessions/session_options.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(SessionOptions, FindTheModelThatWasChosenOnce) {
  const auto find = [](std::vector<std::string> ids, const char* wanted,
                       const std::optional<std::string>& thought = {}) {
    std::vector<AcpSessionModelOption> offered;
    for (const std::string& id : ids) offered.push_back({.id = id, .name = id});
    return compatible_model(offered, wanted, thought);
  };
  const std::vector<std::string> levels{"R-low", "R-high", "R-xhigh"};
  EXPECT_EQ(find(levels, "R", "XHigh"), "R-xhigh");
  // "high" is the first level tried without a thought, although "R-low" is listed first.
  EXPECT_EQ(find(levels, "R"), "R-high");
  EXPECT_EQ(find(levels, "R-low"), "R-low");
  // Neither suffix is a known level, so the first variant in the list wins.
  EXPECT_EQ(find({"R-fast", "R-slow"}, "R"), "R-fast");
  EXPECT_EQ(find(levels, "Q", "low"), "Q");
}

TEST(SessionOptions, OfOmpAreRealChoices) {
  const auto tidied = [](const char* id, const char* current, std::vector<std::string> values) {
    std::vector<AcpSessionConfigOption> options = {{.id = id, .name = id, .current = current}};
    for (const std::string& value : values) options[0].options.push_back({value, value});
    tidy_omp_options(options);
    // Stays empty when the option was removed, so "" means that it was no choice.
    std::string text;
    for (const auto& option : options) {
      text = std::string(option.current.text().value_or("")) + ":";
      for (const auto& it : option.options) text += " " + it.value;
    }
    return text;
  };
  EXPECT_EQ(tidied("mode", "default", {"default"}), "");
  EXPECT_EQ(tidied("mode", "default", {"default", "plan"}), "default: default plan");
  EXPECT_EQ(tidied("thinking", "high", {"auto", "high", "", "low", "high", "off"}),
            "high: off low high auto");
  // "default" isn't offered, so "auto" takes its place as the current value.
  EXPECT_EQ(tidied("thinking", "default", {"low", "auto"}), "auto: low auto");
  EXPECT_EQ(tidied("thinking", "auto", {"auto", "off"}), "");
  EXPECT_EQ(tidied("thinking", "max", {"low", "high"}), "");
  EXPECT_EQ(tidied("thinking", "low", {"low"}), "");
}

}  // namespace
}  // namespace brask
