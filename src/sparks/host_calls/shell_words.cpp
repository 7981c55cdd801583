/*
 * Walks through a line once, character by character, and gathers its words, with the open quote
 * and the unfinished word as the state between steps.
 */
#include "sparks/host_calls/shell_words.h"

namespace brask {

std::optional<std::vector<std::string>> split_shell_words(std::string_view line) {
  std::vector<std::string> words;
  // Empty and absent differ: two quotes with nothing between them give an empty word, while blanks
  // alone give none.
  std::optional<std::string> word;
  char quote = '\0';
  for (std::size_t at = 0; at < line.size(); ++at) {
    const char c = line[at];
    if (c == '\\' && quote != '\'') {
      // A backslash with nothing after it fails like an open quote.
      if (++at == line.size()) return std::nullopt;
      const char next = line[at];
      if (!word) word.emplace();
      // In double quotes a backslash stands for itself before most characters.
      if (quote == '"' && std::string_view("\"\\$`\n").find(next) == std::string_view::npos) {
        *word += c;
      }
      if (next != '\n') *word += next;
    } else if (quote != '\0' && c == quote) {
      // The word goes on after its quote ends: a"b c"d is the one word ab cd.
      quote = '\0';
    } else if (quote == '\0' && (c == '\'' || c == '"')) {
      quote = c;
      if (!word) word.emplace();
    } else if (quote == '\0' && (c == ' ' || c == '\t' || c == '\n')) {
      if (word) words.push_back(*std::move(word));
      word.reset();
    } else {
      if (!word) word.emplace();
      *word += c;
    }
  }
  if (quote != '\0') return std::nullopt;
  if (word) words.push_back(*std::move(word));
  return words;
}

}  // namespace brask
