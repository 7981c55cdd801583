/*
 * Boils texts down to small numbers, one for each telling word, and compares facts with sentences
 * by these alone. `WithdrawnFact::of` takes the marks of the old text and of what replaces it, and
 * keeps as `wrong` what only the old one has. Later `is_told_by` and `may_be_told_by` hold the
 * marks of a sentence against both sets. All of this relies on marks being sorted and unique, as
 * `marks_of` leaves them.
 */
#include "memory/records/withdrawn_fact.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "base/json/record_code.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "base/text/word_character.h"
#include "memory/records/words.h"

template struct brask::RecordCode<brask::WithdrawnFacts>;

namespace brask {

namespace {

// The numbers stand in files, so they are the same in every version.
std::uint64_t mark_of(std::string_view word) {
  constexpr std::uint32_t kOffset = 2166136261, kPrime = 16777619, kMarks = 1024;
  std::uint32_t hash = kOffset;
  // FNV-1a in 32 bits, where overflow is meant to wrap. Without the cast, bytes from 0x80 up would
  // give other marks where char is signed.
  for (const char c : word) hash = (hash ^ static_cast<unsigned char>(c)) * kPrime;
  // Folds the upper half into the lower, so that it counts as well, and leaves 0 to 1023.
  // Different words can share a mark.
  return (hash ^ (hash >> 16)) % kMarks;
}

bool says_something(std::string_view word) {
  constexpr std::array<std::string_view, 18> kFillers{"and", "are", "for",  "from", "has",  "have",
                                                      "its", "our", "that", "the",  "they", "this",
                                                      "was", "we",  "were", "with", "you",  "your"};
  if (std::ranges::any_of(word, is_digit)) return true;
  // A run such as "东京都" comes as itself and as "东京" and "京都"; only the pairs pass. `front` needs a
  // word that isn't empty, which tokens are.
  const std::size_t length = count_characters(word);
  // Of Chinese the pairs say enough.
  if (is_cjk(characters_of(word).front())) return length == 2;
  // More bytes than characters means letters beyond ASCII, and such a word counts even when it is
  // short.
  return (length < word.size() || length > 2) &&
         std::ranges::find(kFillers, word) == kFillers.end();
}

std::size_t shared(const WordMarks& a, const WordMarks& b) {
  std::size_t count = 0;
  for (const std::uint64_t mark : a) count += std::ranges::binary_search(b, mark);
  return count;
}

bool has_half(const WordMarks& sentence, const WordMarks& words) {
  // Half rounds up: of three marks two must be there, as 2 * 1 is less than 3. An empty `words`
  // always passes, so callers check for that where it matters.
  return 2 * shared(words, sentence) >= words.size();
}

}  // namespace

WordMarks marks_of(std::string_view text) {
  constexpr std::size_t kStem = 4;
  Tokens words = tokens_of(text);
  // What has only short words, such as "TV is on", is told by these.
  if (std::ranges::any_of(words, says_something)) {
    std::erase_if(words, [](const std::string& word) { return !says_something(word); });
  }
  WordMarks marks;
  // Four characters stand for the word, so "deploys" and "deployed" get the same mark. Changing
  // the length would make marks already stored useless for comparison.
  for (const std::string& word : words) marks.push_back(mark_of(first_characters(word, kStem)));
  std::ranges::sort(marks);
  marks.erase(std::ranges::unique(marks).begin(), marks.end());
  return marks;
}

std::vector<std::string_view> sentences_of(std::string_view text) {
  constexpr std::size_t kLongest = 400;
  std::vector<std::string_view> sentences;
  for (std::size_t at = 0; !text.empty();) {
    const char c = text[at++];
    // The check for the end comes first and keeps `text[at]` in range. A full stop needs a space
    // behind it, so "3.5" stays whole. Very long sentences are cut only at a space, so a text
    // without any can exceed the limit.
    const bool is_end = at == text.size() || c == '\n' ||
                        ((c == '.' || c == '!' || c == '?') && text[at] == ' ') ||
                        text.substr(0, at).ends_with("。") || (at >= kLongest && c == ' ');
    if (!is_end) continue;
    sentences.push_back(text.substr(0, at));
    text.remove_prefix(at);
    at = 0;
  }
  return sentences;
}

std::optional<WithdrawnFact> WithdrawnFact::of(std::string_view text, std::string_view now) {
  // Conversations often have no more of a long one.
  constexpr std::size_t kSurelyTold = 119;
  const WordMarks right = marks_of(now);
  WithdrawnFact fact;
  // Tries the beginning alone first, and the whole text only if the beginning has nothing that the
  // correction lacks. So a difference far down still counts, but then `words` covers all of the
  // text.
  for (const std::string_view part : {first_characters(text, kSurelyTold), text}) {
    fact.words = marks_of(part);
    if (now.empty()) fact.wrong = fact.words;
    if (fact.wrong.empty()) {
      std::ranges::set_difference(fact.words, right, std::back_inserter(fact.wrong));
    }
    if (!fact.wrong.empty()) return fact;
  }
  // Every old mark is in the new text too. "Push to main" against "Never push to main" gets here
  // with nothing wrong, but "never" turns the meaning, so all its words become wrong.
  if (says_it_already(now, text, 0)) return std::nullopt;
  fact.wrong = fact.words;  // it says the contrary in the same words
  return fact;
}

WithdrawnFact WithdrawnFact::only_gone(std::string_view text, const std::filesystem::path& root) {
  constexpr std::uint64_t kBeforeAllChats = 1;
  // `wrong` stays empty, so both checks below come down to whether a sentence has half of `words`.
  return {.at = kBeforeAllChats, .root = root.native(), .words = marks_of(text)};
}

bool WithdrawnFact::is_told_by(const WordMarks& sentence) const {
  // With "The port is 8080" corrected to "The port is 9090", `words` has port and 8080, and
  // `wrong` just 8080. "Port 9090" has half of the words but not the wrong one, so it doesn't tell
  // the old fact.
  return !words.empty() && std::ranges::includes(sentence, wrong) && has_half(sentence, words);
}

bool WithdrawnFact::may_be_told_by(const WordMarks& sentence) const {
  return !words.empty() && has_half(sentence, wrong) && has_half(sentence, words);
}

void WithdrawnFacts::add(std::vector<WithdrawnFact> more) {
  constexpr std::size_t kMost = 500;
  std::ranges::move(more, std::back_inserter(facts));
  // New facts go to the end and surplus ones leave from the front: 498 and 5 more make 503, and
  // the first 3 go. So `more` has to be newer than what is there, and in order.
  if (facts.size() > kMost) facts.erase(facts.begin(), facts.end() - kMost);
}

}  // namespace brask
