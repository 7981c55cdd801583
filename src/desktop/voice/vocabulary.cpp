/*
 * Stores terms with their aliases, and swaps aliases for terms in dictated text. add and remove
 * run inside document_.change: they take a copy of the list from terms_of, alter it and put it
 * back with version 1. Until the newer file exists, terms_of reads the list from the older one, so
 * the first change carries those terms over. correct_dictation works apart from the files: it
 * passes one text through replace_alias for each alias in turn.
 */
#include "desktop/voice/vocabulary.h"

#include <algorithm>
#include <set>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/case_fold.h"
#include "base/text/utf8.h"
#include "base/text/word_character.h"
#include "base/time/rfc3339.h"

template struct brask::RecordCode<brask::VoiceVocabularyEntry>;

namespace brask {

namespace {

// voice_commands.cpp reports this limit to callers as a literal 300, so the two have to change
// together.
constexpr std::size_t kMostTerms = 300;
constexpr std::size_t kMostAliases = 10;
constexpr std::size_t kLongest = 64;

// Empty for what can't be a word or a few.
std::string normal(const Json& value) {
  const std::string_view text = value.text().value_or("");
  // Has to look at the raw text, since one_line tidies up the blanks. Callers skip an empty
  // result, so "a\nb" is dropped, not joined.
  if (text.find_first_of("\r\n") != text.npos) return "";
  const std::string words = one_line(text);
  return count_characters(words) <= kLongest ? words : "";
}

// The aliases of an entry that differ from its term, and from each other.
std::vector<std::string> aliases_in(const Json& entry, const std::string& term) {
  // Starting with the term itself keeps out an alias that differs from it only in case. For "Two
  // Words", the aliases "two words", "a", "A", "b" leave "a" and "b".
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
    // Looks at the aliases as they grow, and drops without a failure what goes beyond the limit.
    if (!is_known && entry.aliases.size() < kMostAliases) entry.aliases.push_back(alias);
  }
  return entry.aliases.size() > before;
}

// Whether words in such letters stand apart. Chinese ones don't, nor do those of Thailand and
// around.
bool is_apart(char32_t c) {
  // The ranges are the Unicode blocks of Thai and Lao, of Myanmar, and of Khmer.
  const bool has_no_blanks = is_cjk(c) || (c >= 0x0E00 && c <= 0x0EFF) ||
                             (c >= 0x1000 && c <= 0x109F) || (c >= 0x1780 && c <= 0x17FF);
  return is_in_word(c) && !has_no_blanks;
}

// Whether a word goes on where the alias begins or ends.
bool is_inside_word(std::u32string_view text, std::size_t at, std::size_t size) {
  const auto goes_on = [&](std::size_t next) {  // from the character before it
    // The start and the end of the text count as borders. In "hired issues" the alias "red is" is
    // inside words, as "i" and "r" are both letters that stand apart.
    return next > 0 && next < text.size() && is_apart(text[next - 1]) && is_apart(text[next]);
  };
  return goes_on(at) || goes_on(at + size);
}

// Folds one character to one character, so a position found here is also valid in the unfolded
// text.
std::u32string folded(std::string_view text) {
  std::u32string characters = characters_of(text);
  for (char32_t& c : characters) c = fold_case(c);
  return characters;
}

// Leaves alone what is a part of the term where that stands in the text already.
bool replace_alias(std::string& text, const std::string& alias, const std::string& term) {
  // An empty alias would be found at each position without moving on, and the search below would
  // not end.
  if (alias.empty()) return false;
  const std::u32string characters = characters_of(text), heard = folded(text),
                       wanted = folded(alias), whole = folded(term);
  // An alias equal to the whole term but for case is no part, so replacing it can still set the
  // case right.
  const bool is_part = wanted != whole && whole.find(wanted) != whole.npos;
  const auto is_in_term = [&](std::size_t at) {
    const std::size_t end = at + wanted.size();
    // The window holds just those places where the term would cover the match. For "desk" at 6 in
    // "brask desk" it begins at 10 - 10 = 0, the term is found, and the match stays.
    const std::size_t begin = end - std::min(end, whole.size());
    return std::u32string_view(heard).substr(begin, at + whole.size() - begin).find(whole) !=
           heard.npos;
  };
  std::string replaced;
  // How much of the original has been dealt with. Skipped matches are copied later, along with the
  // text around them.
  std::size_t done = 0;
  const auto keep_until = [&](std::size_t end) {
    for (; done < end; ++done) append_utf8(replaced, characters[done]);
  };
  for (std::size_t at = 0; (at = heard.find(wanted, at)) != heard.npos; at += wanted.size()) {
    if (is_inside_word(heard, at, wanted.size()) || (is_part && is_in_term(at))) continue;
    keep_until(at);
    replaced += term;
    done = at + wanted.size();
  }
  // A replacement moves this past the alias, so 0 means that there was none and the text stays as
  // it was.
  if (done == 0) return false;
  keep_until(characters.size());
  text = std::move(replaced);
  return true;
}

}  // namespace

VoiceVocabulary::VoiceVocabulary(const std::filesystem::path& directory)
    : older_(directory / "voice" / "vocabulary.json"), document_(directory / "voice_vocab.json") {}

VoiceTerms VoiceVocabulary::terms_of(const Document& document) const {
  // A file that exists counts even when its list is empty; otherwise removed terms would come back
  // from the older one.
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
    // Must come before the document is overwritten, because terms_of goes by its version.
    Added done{.terms = terms_of(document)};
    for (const Json& raw : elements(entries)) {
      const std::string term = normal(raw["term"]);
      if (term.empty()) continue;
      const auto aliases = aliases_in(raw, term);
      // Finds terms from earlier in the same call too. A known one keeps its source and date, and
      // can gain aliases even when the list is full.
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
    // A term that isn't in the list is no failure; the list comes back as it was.
    std::erase_if(terms, [&](const auto& it) { return equal_ignoring_case(it.term, term); });
    document = {.version = 1, .terms = terms};
    return terms;
  });
}

VoiceCorrection correct_dictation(std::string text, const VoiceTerms& terms) {
  VoiceCorrection corrected{.text = std::move(text)};
  // Later aliases see the text with earlier replacements in it, so the order of the list matters.
  for (const VoiceVocabularyEntry& entry : terms) {
    for (const std::string& alias : entry.aliases) {
      if (!replace_alias(corrected.text, alias, entry.term)) continue;
      // One change for an alias, however often it was replaced, and with its stored spelling: "K8S
      // and k8s" gives a single one from "k8s".
      corrected.changes.push_back({{"from", alias}, {"to", entry.term}, {"inVocabulary", true}});
    }
  }
  return corrected;
}

}  // namespace brask
