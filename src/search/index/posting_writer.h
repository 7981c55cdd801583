// PostingWriter: writes the two files that say which documents have a term,
// "term_dict.bin" and "postings.bin".
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string_view>

#include "search/index/summed_file.h"
#include "search/index/terms.h"

namespace brask::search {

// The number of a document within its segment.
using DocumentId = std::uint32_t;

// The dictionary keeps its terms in 64 buckets, ascending in each.
inline constexpr std::size_t kTermBuckets = 64;
constexpr std::size_t bucket_of_term(std::uint64_t term) {
  return (term >> 33 ^ term ^ term >> 17) % kTermBuckets;
}

// Numbers that sort as the dictionary does, and the way back.
constexpr std::uint32_t dictionary_order(Term term) {
  return static_cast<std::uint32_t>(bucket_of_term(term)) << 26 | term >> 6;
}
constexpr Term term_in_order(std::uint32_t order) {
  const Term upper = order << 6;
  return upper | ((order >> 26 ^ upper >> 17) & 63);
}

inline constexpr std::size_t kTermEntriesOffset = 272;
inline constexpr std::size_t kTermEntrySize = 12;

class PostingWriter {
 public:
  explicit PostingWriter(const std::filesystem::path& segment);

  // In dictionary order. The documents ascend.
  void add(Term term, std::span<const DocumentId> documents);
  // The same with varints: the first document, then the distance to each next one.
  void add(Term term, std::uint32_t count, std::string_view varints);

  struct Sums {
    BlockSums terms;
    BlockSums postings;
  };
  Sums finish(FilesToSync& files);

 private:
  FileWriter terms_;
  FileWriter postings_;
  std::uint32_t count_ = 0;
  std::array<std::uint32_t, kTermBuckets> buckets_{};
  std::string varints_;
};

}  // namespace brask::search
