// Glob: a pattern for paths. `*` and `?` stand for any characters, `[a-z]` and `[!a-z]` for
// one, `**` for any number of directories, `{a,b}` for either, and `\` before a character
// takes away its meaning.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "base/failure.h"

namespace brask::search {

struct BadGlob : Failure {
  using Failure::Failure;
};

struct GlobOptions {
  bool wildcards_match_slash = false;  // `*.rs` then matches "src/main.rs"
  bool ignore_case = false;            // of ASCII letters
};

class Glob {
 public:
  // Throws BadGlob, which names the glob and what is wrong with it.
  explicit Glob(std::string_view glob, GlobOptions options = {});

  // Whether it stands for the whole path. What is no UTF-8 counts as a character a byte.
  bool matches(std::string_view path) const;

  // How long it is with all that its braces stand for.
  std::size_t size() const;

 private:
  class Braces;

  struct Step {
    enum Kind : std::uint8_t { character, any, one_of, stars, directories, rest } kind;
    std::uint32_t value = 0;  // the byte, or the index of the set
  };
  using Steps = std::vector<Step>;

  struct Set {
    std::vector<std::pair<char32_t, char32_t>> ranges;
    bool negated = false;
    bool has(char32_t c, bool ignore_case) const;
  };

  static Set read_set(std::string_view glob, std::size_t& at);
  Steps read(std::string_view glob);
  std::size_t accepted(Step step, std::string_view path) const;
  bool matches(const Steps& steps, std::string_view path) const;

  GlobOptions options_;
  std::vector<Steps> alternatives_;
  std::vector<Set> sets_;
};

}  // namespace brask::search
