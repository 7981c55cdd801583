// SearchMatcher: what people type into the search of files, a plain text or a small regular
// expression.
#pragma once

#include <bitset>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "search/text/character_set.h"
#include "search/text/landmarks.h"
#include "search/text/regex_tree.h"

namespace brask {

struct MatchRules {
  bool case_sensitive = false;
  bool is_regex = false;
  bool whole_word = false;
};

// Expressions know "|", "^", "$", ".", "[...]", the escapes \b \d \w \s \n \r \t, and "*", "+" and
// "?" behind one character. There are no groups: "(" stands for itself. The first branch that
// matches anywhere wins, even where a later one would match further left.
//
// For any number of threads.
class SearchMatcher {
 public:
  // Throws Failure, which says what is wrong with an expression.
  SearchMatcher(std::string_view pattern, MatchRules rules);

  // In bytes of the line.
  struct Match {
    std::size_t start;
    std::size_t end;
  };
  // The line has to be UTF-8. Takes time in proportion to its length.
  std::optional<Match> find(std::string_view line) const;

  // A place in the first line from `from` on that may match, or npos. Much quicker than to look at
  // every line.
  std::size_t find_candidate(std::string_view text, std::size_t from) const;

 private:
  enum class Quantifier { one, zero_or_one, zero_or_more, one_or_more };
  struct Token {
    bool is_word_boundary = false;
    // If case doesn't matter these are in lower case, of ranges only the ASCII letters.
    search::CharacterSet characters;
    search::CharacterSet ranges;
    bool is_negated = false;
    Quantifier quantifier = Quantifier::one;
    std::bitset<128> ascii = {};  // what it accepts of these, to be quick
  };
  struct Branch {
    std::vector<Token> tokens;
    bool at_start = false;
    bool at_end = false;
    std::optional<search::Landmarks> landmarks = {};
  };

  search::RegexTree tree_of(const Branch& branch) const;
  static std::vector<std::u32string> split(const std::u32string& pattern);
  Branch read_branch(std::u32string_view text) const;
  Token read_class(std::u32string_view& text) const;
  Token single(char32_t character) const;
  bool accepts(const Token& token, char32_t character) const;

  std::optional<Match> find_plain(std::string_view line) const;
  std::optional<Match> find_folded(std::string_view line) const;
  std::optional<Match> find_in_branch(const Branch& branch, const std::u32string& line) const;
  bool fits(std::string_view line, Match match) const;

  const MatchRules rules_;
  std::string plain_;      // in lower case, if case doesn't matter and it is ASCII
  std::u32string folded_;  // in lower case, if case doesn't matter
  bool is_ascii_ = true;
  std::vector<Branch> branches_;
  std::optional<search::Landmarks> landmarks_;  // of every match
};

}  // namespace brask
