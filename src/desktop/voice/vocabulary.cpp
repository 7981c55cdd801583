#include "desktop/voice/vocabulary.h"

#include <algorithm>
#include <set>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"

template struct brask::RecordCode<brask::VoiceVocabularyEntry>;

namespace brask {

namespace {

constexpr std::size_t kMostTerms = 300;
constexpr std::size_t kMostAliases = 10;
constexpr std::size_t kLongest = 64;

// Empty for what can't be a word or a few.
std::string normal(const Json& value) {
  const std::string_view text = value.text().value_or("");
  if (text.find_first_of("\r\n") != text.npos) return "";
  const std::string words = one_line(text);
  return count_characters(words) <= kLongest ? words : "";
}

// The aliases of an entry that differ from its term, and from each other.
std::vector<std::string> aliases_in(const Json& entry, const std::string& term) {
  std::set<std::string> known = {to_lower(term)};
  std::vector<std::string> aliases;
  for (const Json& raw : elements(entry["aliases"])) {
    if (aliases.size() == kMostAliases) break;
    const std::string alias = normal(raw);
    if (!alias.empty() && known.insert(to_lower(alias)).second) aliases.push_back(alias);
  }
  return aliases;
}

auto find_term(VoiceTerms& terms, const std::string& term) {
  return std::ranges::find_if(terms,
                              [&](const auto& it) { return equal_ignoring_case(it.term, term); });
}

// Whether there was room for any of them.
bool merge(VoiceVocabularyEntry& entry, const std::vector<std::string>& aliases) {
  const std::size_t before = entry.aliases.size();
  for (const std::string& alias : aliases) {
    const bool is_known = std::ranges::any_of(
        entry.aliases, [&](const auto& other) { return equal_ignoring_case(other, alias); });
    if (!is_known && entry.aliases.size() < kMostAliases) entry.aliases.push_back(alias);
  }
  return entry.aliases.size() > before;
}

// Words in these letters stand apart. Chinese ones don't.
bool is_latin(char32_t c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
         (c >= 0xC0 && c <= 0x24F && c != 0xD7 && c != 0xF7) || (c >= 0x1E00 && c <= 0x1EFF);
}

// Whether a word goes on where the alias begins or ends.
bool is_inside_word(std::string_view text, std::size_t at, std::size_t size) {
  const auto begins = [](std::string_view it) {
    return !it.empty() && is_latin(characters_of(first_characters(it, 1)).front());
  };
  const auto ends = [](std::string_view it) {
    return !it.empty() && is_latin(characters_of(last_characters(it, 1)).front());
  };
  const std::string_view alias = text.substr(at, size);
  return (begins(alias) && ends(text.substr(0, at))) ||
         (ends(alias) && begins(text.substr(at + size)));
}

// Leaves alone what is a part of the term where that stands in the text already.
bool replace_alias(std::string& text, const std::string& alias, const std::string& term) {
  if (alias.empty()) return false;
  const std::string folded = to_lower(text), wanted = to_lower(alias), whole = to_lower(term);
  const bool is_part = wanted != whole && whole.find(wanted) != whole.npos;
  const auto is_in_term = [&](std::size_t at) {
    const std::size_t end = at + wanted.size();
    const std::size_t begin = end - std::min(end, whole.size());
    return std::string_view(folded).substr(begin, at + whole.size() - begin).find(whole) !=
           folded.npos;
  };
  std::string replaced;
  std::size_t done = 0;
  for (std::size_t at = 0; (at = folded.find(wanted, at)) != folded.npos; at += wanted.size()) {
    if (is_inside_word(folded, at, wanted.size()) || (is_part && is_in_term(at))) continue;
    replaced.append(text, done, at - done).append(term);
    done = at + wanted.size();
  }
  if (done == 0) return false;
  text = replaced.append(text, done);
  return true;
}

}  // namespace

VoiceVocabulary::VoiceVocabulary(const std::filesystem::path& directory)
    : older_(directory / "voice" / "vocabulary.json"), document_(directory / "voice_vocab.json") {}

VoiceTerms VoiceVocabulary::terms_of(const Document& document) const {
  if (document.version > 0 || std::filesystem::exists(document_.path())) return document.terms;
  try {
    const auto older = read_json_file<Document>(older_);
    return older ? older->terms : VoiceTerms();
  } catch (const Failure&) {
    return {};
  }
}

VoiceTerms VoiceVocabulary::terms() const {
  try {
    return terms_of(*document_.get());
  } catch (const Failure&) {
    return {};  // dictation works without it
  }
}

VoiceVocabulary::Added VoiceVocabulary::add(const Json& entries) {
  return document_.change([&](Document& document) {
    Added done{.terms = terms_of(document)};
    for (const Json& raw : elements(entries)) {
      const std::string term = normal(raw["term"]);
      if (term.empty()) continue;
      const auto aliases = aliases_in(raw, term);
      if (const auto known = find_term(done.terms, term); known != done.terms.end()) {
        done.merged += merge(*known, aliases);
      } else if (done.terms.size() < kMostTerms) {
        done.terms.push_back({.term = term,
                              .aliases = aliases,
                              .source = trimmed_text(raw["source"]).value_or("manual"),
                              .added_at = rfc3339_now()});
        ++done.added;
      }
    }
    document = {.version = 1, .terms = done.terms};
    return done;
  });
}

VoiceTerms VoiceVocabulary::remove(const std::string& term) {
  return document_.change([&](Document& document) {
    VoiceTerms terms = terms_of(document);
    std::erase_if(terms, [&](const auto& it) { return equal_ignoring_case(it.term, term); });
    document = {.version = 1, .terms = terms};
    return terms;
  });
}

VoiceCorrection correct_dictation(std::string text, const VoiceTerms& terms) {
  VoiceCorrection corrected{.text = std::move(text)};
  for (const VoiceVocabularyEntry& entry : terms) {
    for (const std::string& alias : entry.aliases) {
      if (!replace_alias(corrected.text, alias, entry.term)) continue;
      corrected.changes.push_back({{"from", alias}, {"to", entry.term}, {"inVocabulary", true}});
    }
  }
  return corrected;
}

}  // namespace brask
