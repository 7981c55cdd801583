// For tests: patterns and texts of the same few pieces, so that many of them match.
#pragma once

#include <random>
#include <string>
#include <vector>

namespace brask::search {

// All draws come from one engine with a fixed seed, so a failure comes back in the next run. One
// draw more or less changes all that follow.
class RandomTexts {
 public:
  std::string pattern(int depth = 3) {
    std::string pattern;
    for (int parts = 1 + pick(3); parts > 0; --parts) {
      std::string part;
      // 0 and 5 to 7 end in the default, so about half of the parts are plain text. At depth 0 all
      // are, which ends the recursion.
      switch (depth > 0 ? pick(8) : 0) {
        case 1:
          part = one_of({".", R"(\w)", "[a-c]", R"(\b)", "[^x]", R"((?-u:[\x80-\xFF]))", R"(\s?)"});
          break;
        case 2:
          part = "(" + this->pattern(depth - 1) + "|" + this->pattern(depth - 1) + ")";
          break;
        case 3:
          part = "(?i:" + this->pattern(depth - 1) + ")";
          break;
        case 4:
          part = "(?:" + this->pattern(depth - 1) + ")" + one_of({"?", "*", "+", "{2}", "{0,2}"});
          break;
        default:
          part = text(1);
      }
      pattern += part;
    }
    return pattern;
  }

  std::string text(int words) {
    std::string text;
    for (; words > 0; --words) {
      // Some have unusual cases: the Kelvin sign folds to "k" and "ſ" to "s", and "σ" and "ς"
      // share one capital.
      text += one_of({"foo", "Foo", "bar", "a", "b", "abc", "_", " ", "1", "K", "\u212a", "ſ", "é",
                      "É", "σς", "ΣΑ", "日本", "İ", "ß"});
    }
    return text;
  }

  // From 0 to count - 1, so `count` must be at least 1.
  int pick(int count) { return std::uniform_int_distribution(0, count - 1)(engine_); }
  bool one_in(int count) { return pick(count) == 0; }
  std::string one_of(const std::vector<std::string>& choices) {
    return choices[static_cast<std::size_t>(pick(static_cast<int>(choices.size())))];
  }

 private:
  std::mt19937 engine_{1};
};

}  // namespace brask::search
