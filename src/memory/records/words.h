// Memories as words: what is compared when two may say the same, and what a search looks for.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// The words of a text, in order, each once. They are in lower case and may hold "-" and "_".
// Scripts that are written without blanks between words give whole runs, and all their pairs of
// characters.
using Tokens = std::vector<std::string>;
Tokens tokens_of(std::string_view text);

// How much two texts have in common, from 0 to 1.
float token_similarity(const Tokens& a, const Tokens& b);

// Whether a text makes another one superfluous. It has to have every word of it: "staging" and
// "production" may be all in which two long texts differ. The words have to stand in the same
// order, too: Alice doesn't review the code of Bob because he reviews hers.
bool says_it_already(std::string_view known, std::string_view text, float least);
// The same without a look at the order: quick, for who compares many.
bool has_all_words(const Tokens& known, const Tokens& text, float least);

// How near two meanings are, from -1 to 1. 0 when they can't be compared.
float cosine_similarity(std::span<const float> a, std::span<const float> b);

// What stands between blanks in a query, without punctuation around it, each once.
std::vector<std::string> query_terms(std::string_view query);
// The same in smaller parts, for a search that may find more.
std::vector<std::string> query_tokens(std::string_view query);

// The beginning of a text: at most that many characters, or bytes, with "…" or `end` included when
// something was cut off.
std::string cut_characters(std::string_view text, std::size_t most);
std::string cut_bytes(std::string_view text, std::size_t most, std::string_view end = "…");

// The first sentence, at most 72 characters of it.
std::string title_of(std::string_view text);

// A name for a file: "hello-world".
std::string slug_of(std::string_view text);

// "sk…cdef", as a key is shown.
std::string masked(std::string_view secret);

}  // namespace brask
