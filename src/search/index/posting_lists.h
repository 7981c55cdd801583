// PostingLists: finds the documents of a segment that have certain terms, straight in
// the mapped files.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "search/index/posting_writer.h"
#include "search/index/summed_file.h"

namespace brask::search {

// The documents of one term, ascending, as they are stored. Valid as long as the
// PostingLists. Everything throws AppError when the bytes make no sense.
struct PostingList {
  std::uint32_t count = 0;
  bool as_varints = true;  // else as plain numbers, in old files
  std::string_view bytes;

  std::vector<DocumentId> documents() const;
  // Drops from `documents`, which ascend, those that aren't in this list.
  void keep_common(std::vector<DocumentId>& documents) const;
};

// For any number of threads.
class PostingLists {
 public:
  // Throws AppError when the files aren't what they should be.
  PostingLists(SummedFile terms, SummedFile postings);

  // Nothing when no document has the term.
  std::optional<PostingList> get(Term term) const;

  // The documents that have every one of the terms, ascending. Asking for no terms is a
  // mistake.
  std::vector<DocumentId> with_all(std::span<const Term> terms) const;

  // All terms, in dictionary order.
  std::uint32_t term_count() const { return starts_.back(); }
  Term term_at(std::uint32_t entry) const { return static_cast<Term>(key_at(entry)); }
  PostingList list_at(std::uint32_t entry) const;

 private:
  std::uint64_t key_at(std::uint32_t entry) const;
  std::uint32_t offset_at(std::uint32_t entry) const;

  SummedFile terms_;
  SummedFile postings_;
  std::array<std::uint32_t, kTermBuckets + 1> starts_{};  // of each bucket, and the end
  std::uint32_t postings_version_ = 0;
};

}  // namespace brask::search
