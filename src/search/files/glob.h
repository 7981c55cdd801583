// Glob: a pattern for paths. `*` and `?` stand for any characters, `[a-z]` and `[!a-z]` for
// one, `**` for any number of directories, `{a,b}` for either, and `\` before a character
// takes away its meaning.
#pragma once

#include <bitset>
#include <cstdint>
#include <string>
#include <string_view>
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

  // Whether it stands for the whole path. Names are bytes here, as for git.
  bool matches(std::string_view path) const;

 private:
  struct Step {
    enum Kind : std::uint8_t { character, any, one_of, stars, directories, rest } kind;
    std::uint32_t value = 0;  // the character, or the index of its set
  };
  using Steps = std::vector<Step>;

  Steps read(std::string_view glob);
  bool accepts(Step step, char c) const;
  bool matches(const Steps& steps, std::string_view path) const;

  GlobOptions options_;
  std::vector<Steps> alternatives_;
  std::vector<std::bitset<256>> sets_;
};

}  // namespace brask::search
