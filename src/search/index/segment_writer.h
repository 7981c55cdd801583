// SegmentWriter: writes one segment, document after document, in bounded memory.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "search/index/index_document.h"
#include "search/index/posting_buckets.h"
#include "search/index/posting_writer.h"
#include "search/index/segment_files.h"

namespace brask::search {

// How much memory the postings of a segment may take before they move to the disk.
inline constexpr std::size_t kPostingMemory = 128 << 20;

// One that is dropped without finish() leaves a directory that no reader accepts.
// Throws AppError. Used by one thread.
class SegmentWriter {
 public:
  // Makes the directory, in place of what a failed attempt left there.
  explicit SegmentWriter(const std::filesystem::path& segment,
                         std::size_t posting_memory = kPostingMemory);

  // The text is kept only when `kind` is inline_source. Each term comes once.
  void add_document(DocKeyView key, const DocMetadata& metadata, DocSourceKind kind,
                    std::string_view content, std::span<const Term> terms);

  // For documents that were added without terms: everything at once, in dictionary order.
  PostingWriter& postings() { return postings_; }

  std::uint32_t doc_count() const { return static_cast<std::uint32_t>(path_offsets_.size()); }

  // Returns when everything is safe on the disk; what the segment says of itself then
  // counts its documents. A segment without documents disappears.
  std::optional<SegmentMeta> finish(SegmentMeta meta);

 private:
  const std::filesystem::path segment_;
  FileWriter path_map_;
  std::vector<std::uint64_t> path_offsets_;
  std::string records_;
  ScratchFile sources_;
  PostingBuckets buckets_;
  PostingWriter postings_;
};

}  // namespace brask::search
