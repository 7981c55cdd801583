// PostingBuckets: gathers the terms of documents, in bounded memory, and turns them
// into lists of documents.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <span>
#include <vector>

#include "search/index/posting_writer.h"
#include "search/index/summed_file.h"

namespace brask::search {

class PostingBuckets {
 public:
  // Beyond `most_memory` bytes the postings move to a scratch file in `directory`.
  PostingBuckets(const std::filesystem::path& directory, std::size_t most_memory);

  // Each term of the document once. Documents come in ascending order.
  void append_terms(DocumentId document, std::span<const Term> terms);

  // Writes everything in dictionary order, once and at the end.
  void finish(PostingWriter& writer);

 private:
  // A term's place in the dictionary, and below it the document.
  using Posting = std::uint64_t;

  // Calls back with each term and its postings.
  void each_term(const auto& found);
  void spill();
  void merge_runs(PostingWriter& writer);

  const std::size_t most_memory_;
  // By the first 8 bits of a posting; each fits the processor's cache when it is sorted.
  std::array<std::vector<Posting>, 256> parts_;
  std::size_t count_ = 0;
  std::vector<Posting> sorted_;
  ScratchFile runs_;  // each in dictionary order, and later documents in later runs
  std::vector<std::uint64_t> run_ends_;
};

}  // namespace brask::search
