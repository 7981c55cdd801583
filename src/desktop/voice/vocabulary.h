// VoiceVocabulary: words that dictation has to get right, and what is often heard instead.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "base/json/record.h"

namespace brask {

struct VoiceVocabularyEntry {
  std::string term;
  std::vector<std::string> aliases;
  std::string source = "manual";
  std::string added_at;

  static void fields(auto& f, auto& it) {
    f("term", it.term, required);
    f("aliases", it.aliases);
    f("source", it.source);
    f("addedAt", it.added_at);
  }
};
using VoiceTerms = std::vector<VoiceVocabularyEntry>;

// For any number of tasks.
class VoiceVocabulary {
 public:
  // An older version had its file at another place in the directory; the list begins with that.
  explicit VoiceVocabulary(const std::filesystem::path& directory);

  VoiceTerms terms() const;

  // Both change the list and give it, or throw Failure. Of the entries to add those that make no
  // sense are left out.
  struct Added {
    VoiceTerms terms;
    std::size_t added = 0;
    std::size_t merged = 0;  // known ones that have got new aliases
  };
  Added add(const Json& entries);
  VoiceTerms remove(const std::string& term);

 private:
  struct Document {
    std::uint32_t version = 0;  // 0 when there is no file yet
    VoiceTerms terms;

    static void fields(auto& f, auto& it) {
      f("version", it.version, required);
      f("terms", it.terms, required);
    }
  };
  VoiceTerms terms_of(const Document& document) const;

  const std::filesystem::path older_;
  SavedDocument<Document> document_;
};

// The text with the term in place of each of its aliases.
struct VoiceCorrection {
  std::string text;
  JsonArray changes;
};
VoiceCorrection correct_dictation(std::string text, const VoiceTerms& terms);

}  // namespace brask
