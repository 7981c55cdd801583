/*
 * Splits a text that comes in pieces into the thoughts of the model and its answer. The place only
 * moves forward, and one call can pass through several places when a piece holds both marks. What
 * can't be decided yet waits in held_ for the next take() or for rest(). take_unmarked_thoughts is
 * separate and works on a finished answer.
 */
#include "models/wire/thoughts_in_text.h"

#include <algorithm>
#include <utility>

#include "base/text/trim.h"

namespace brask {

namespace {

constexpr std::string_view kBegin = "<think>", kEnd = "</think>";

// How much of the end of the text may be the beginning of the mark.
std::size_t half_a_mark(std::string_view text, std::string_view mark) {
  // "abc</th" gives 4 for "</think>". The loop ends at 0 at the latest, as any text ends with the
  // empty one.
  std::size_t size = std::min(text.size(), mark.size() - 1);
  while (!text.ends_with(mark.substr(0, size))) --size;
  return size;
}

}  // namespace

ThoughtsInText::Pieces ThoughtsInText::take(std::string_view more) {
  if (place_ == Place::answer) return {.thoughts = {}, .answer = std::string(more)};
  held_ += more;
  Pieces pieces;
  if (place_ == Place::beginning) {
    const std::string_view text = trim_start(held_);
    // Blanks alone, or "<thi", may still become the mark.
    if (text.size() < kBegin.size() && kBegin.starts_with(text)) return pieces;
    if (!text.starts_with(kBegin)) {
      place_ = Place::answer;
      // Given with its leading blanks, which were left out just for the comparison.
      pieces.answer = std::exchange(held_, {});
      return pieces;
    }
    held_ = std::string(text.substr(kBegin.size()));
    place_ = Place::thoughts;
  }
  if (place_ == Place::thoughts) {
    const std::size_t end = held_.find(kEnd);
    const bool is_over = end != held_.npos;
    const std::size_t size = is_over ? end : held_.size() - half_a_mark(held_, kEnd);
    pieces.thoughts = held_.substr(0, size);
    held_.erase(0, is_over ? end + kEnd.size() : size);
    if (!is_over) return pieces;
    place_ = Place::behind;
  }
  // Blanks behind the thoughts are held back, over several pieces if need be, and dropped once the
  // answer begins.
  if (is_blank(held_)) return pieces;
  pieces.answer = trim_start(std::exchange(held_, {}));
  place_ = Place::answer;
  return pieces;
}

ThoughtsInText::Pieces ThoughtsInText::rest() {
  std::string held = std::exchange(held_, {});
  if (place_ == Place::thoughts) return {.thoughts = std::move(held), .answer = {}};
  if (place_ == Place::behind) return {};
  return {.thoughts = {}, .answer = std::move(held)};
}

std::string take_unmarked_thoughts(std::string& answer) {
  // On a line of its own, and not in a block of code: somebody may write about the mark.
  const std::size_t line = answer.find("\n" + std::string(kEnd) + "\n");
  // With a first mark before this line the thoughts are not unmarked, and the answer stays whole.
  if (line == answer.npos || answer.find(kBegin) < line) return "";
  bool is_in_code = false;
  // An odd number of fences before the line means that it stands in an open block.
  for (std::size_t at = answer.find("```"); at < line; at = answer.find("```", at + 3)) {
    is_in_code = !is_in_code;
  }
  if (is_in_code) return "";
  std::string thoughts = answer.substr(0, line);
  answer = std::string(trim_start(std::string_view(answer).substr(line + 1 + kEnd.size())));
  return thoughts;
}

}  // namespace brask
