// WithdrawnFact: something that was remembered and holds no longer, since somebody has corrected,
// replaced or forgotten it. Conversations go on telling of it, and whoever reads them asks here
// what not to believe.
//
// Its words are kept as numbers, each of which stands for many words. That is enough to know the
// fact again when it comes by, and too little to read it here.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

using WordMarks = std::vector<std::uint64_t>;  // in order, each once
// Of the words that say something, without their endings.
WordMarks marks_of(std::string_view text);

// All of a text in order, cut where a sentence or a line ends, and within very long ones.
std::vector<std::string_view> sentences_of(std::string_view text);

struct WithdrawnFact {
  std::uint64_t at = 0;  // in milliseconds since 1970
  std::string root;      // where its scope lies
  WordMarks words;
  WordMarks wrong;                          // those of them that its correction doesn't have
  std::optional<std::string> corrected_by;  // the id of an entry

  // Nothing when what stands there now says the same. An empty text is no correction.
  static std::optional<WithdrawnFact> of(std::string_view text, std::string_view now);
  // What only a deleted chat has told may hold all the same: the user is believed when he says it
  // in another one, whenever that was, but no agent who has heard of it.
  static WithdrawnFact only_gone(std::string_view text, const std::filesystem::path& root);

  bool is_told_by(const WordMarks& sentence) const;
  // Also when only some of its words are there, as when somebody says it in his own.
  bool may_be_told_by(const WordMarks& sentence) const;

  static void fields(auto& f, auto& it) {
    f("at", it.at, required);
    f("root", it.root, required);
    f("words", it.words, required);
    f("wrong", it.wrong, required);
    f("correctedBy", it.corrected_by);
  }
  bool operator==(const WithdrawnFact&) const = default;
};

struct WithdrawnFacts {
  std::vector<WithdrawnFact> facts;  // the oldest first

  // The oldest of very many are dropped.
  void add(std::vector<WithdrawnFact> more);
  static void fields(auto& f, auto& it) { f("facts", it.facts, required); }
};

}  // namespace brask
