/*
 * Turns free text into a piece of a branch name, character by character, with single dashes
 * between words and none at either end.
 */
#include "changes/worktrees/branch_words.h"

#include "base/text/composed.h"
#include "base/text/lower_case.h"
#include "base/text/utf8.h"
#include "base/text/word_character.h"

namespace brask {

std::string branch_words(std::string_view text, std::size_t most_characters,
                         std::u32string_view ends) {
  std::string words;
  std::size_t count = 0;
  for (const char32_t c : characters_of(lower_case(composed(to_utf8(text))))) {
    if (count == most_characters) break;
    if (is_in_word(c)) {
      append_utf8(words, c);
      ++count;
    } else if ((ends.empty() || ends.find(c) != ends.npos) && !words.empty() &&
               !words.ends_with('-')) {
      words += '-';
      ++count;
    }
  }
  // The limit may fall right behind a dash: "Add OAuth" with 4 characters gives "add-", and so
  // "add".
  if (words.ends_with('-')) words.pop_back();
  return words;
}

}  // namespace brask
