// Terms: what the index knows of a text. A document can only hold a literal if it
// has every term of that literal.
//
// In sparse mode a term is the CRC-32 of a sparse n-gram: a piece of the text whose
// first and last pairs of characters weigh more than every pair between them, where a
// pair weighs its own CRC-32. Whether a piece is one depends on nothing around it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace brask::search {

// Files give it 64 bits; no tokenizer makes one of more than 32.
using Term = std::uint32_t;

enum class TokenizerMode : std::uint8_t { trigram, sparse_ngram };

// Upper and lower case make no difference to any term. An index is built and asked
// with the same options.
struct TokenizerOptions {
  // How many characters a sparse n-gram has, at least and at most.
  std::uint64_t min_sparse_len = 3;
  std::uint64_t max_sparse_len = 8;
  TokenizerMode mode = TokenizerMode::sparse_ngram;

  bool operator==(const TokenizerOptions&) const = default;
};

// The terms of documents, one after the other. Used by one thread.
class DocumentTerms {
 public:
  explicit DocumentTerms(TokenizerOptions options) : options_(options) {}

  // Each term once, in no order; valid until the next call.
  const std::vector<Term>& of(std::string_view bytes);

 private:
  void make_slots(std::size_t count);
  bool is_new(Term term);
  void add(std::span<const Term> terms);

  const TokenizerOptions options_;
  std::string folded_;
  std::vector<std::uint32_t> weights_;
  std::vector<Term> recent_;
  std::vector<Term> terms_;
  std::vector<Term> slots_;  // a hash table of terms_; 0 is a free slot
  bool has_zero_ = false;
};

// The fewest terms that a document with this literal must have, ascending, each once.
// None when the literal is too short to ask the index for.
std::vector<Term> collect_query_posting_terms(std::string_view literal, TokenizerOptions options);

// All terms that such a document must have, ascending, each once: far fewer documents
// have them all, and a look into a list costs less than one into a document.
std::vector<Term> all_query_posting_terms(std::string_view literal, TokenizerOptions options);

}  // namespace brask::search
