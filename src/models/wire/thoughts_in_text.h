// ThoughtsInText: some servers leave in the answer what the model has thought before it, between
// "<think>" and "</think>". This tells the two apart, also while the text comes.
#pragma once

#include <string>
#include <string_view>

namespace brask {

class ThoughtsInText {
 public:
  struct Pieces {
    std::string thoughts;
    std::string answer;
  };

  // What is certain by now. A piece that could be half a mark is kept for the next call.
  Pieces take(std::string_view more);
  // The end has come.
  Pieces rest();
  // Whether the end of the thoughts is still to come.
  bool is_thinking() const { return place_ == Place::thoughts; }

 private:
  enum class Place { beginning, thoughts, behind, answer };

  Place place_ = Place::beginning;
  std::string held_;
};

// Some servers leave out the first mark as well, and only the end of the text tells. Takes such
// thoughts out of the whole answer, and gives them.
std::string take_unmarked_thoughts(std::string& answer);

}  // namespace brask
