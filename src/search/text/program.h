// Program: a regular expression as a graph of small steps, which an automaton walks along
// all ways at once.
#pragma once

#include <cstdint>
#include <vector>

#include "search/text/alphabet.h"
#include "search/text/regex_tree.h"

namespace brask::search {

struct Program {
  struct Node {
    enum class Kind : std::uint8_t {
      match,
      step,  // reads a symbol of sets[set], then `next`
      look,  // `next`, where `look` holds
      fork,  // `next`, or else `other`
    };
    Kind kind;
    Look look;
    std::uint32_t next;
    std::uint32_t other;  // of a step: the number of its set
  };

  std::vector<Node> nodes;
  std::uint32_t start;
  std::vector<std::vector<bool>> sets;  // of symbols
  unsigned asked;                       // the sides that its looks ask for
  bool backwards;
  Alphabet alphabet;
};

// A program that reads backwards finds where a match begins from where it ends. Throws
// BadPattern if the program would become too large.
Program compile(const RegexTree& tree, bool backwards = false);

}  // namespace brask::search
