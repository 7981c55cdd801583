// SegmentDocTable: the documents of a segment, read in place by any number of threads.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "search/index/index_document.h"
#include "search/index/posting_writer.h"
#include "search/index/segment_files.h"
#include "search/index/summed_file.h"

namespace brask::search {

struct DocRecord {
  std::uint32_t path_index = 0;
  std::uint64_t source_offset = 0;
  std::uint32_t source_length = 0;
  DocMetadata metadata;
  DocSourceKind kind = DocSourceKind::inline_source;
};

// Documents are numbered from 0. Whatever is damaged or makes no sense is an AppError,
// for a document at the moment it is read. All views are valid as long as the table.
class SegmentDocTable {
 public:
  SegmentDocTable(const std::filesystem::path& segment, const FileSums& sums);

  std::uint32_t count() const { return static_cast<std::uint32_t>(path_offsets_.size()); }

  DocRecord record(DocumentId document) const;
  DocKeyView doc_key(DocumentId document) const;

  // The text of an inline document. `unpacked` holds it when it was stored compressed.
  std::string_view source(DocumentId document, std::string& unpacked) const;

 private:
  void load_path_offsets(const std::filesystem::path& segment, std::uint32_t count,
                         const std::optional<StoredSums>& sums);
  void scan_path_offsets(std::uint32_t count);

  SummedFile path_map_;
  SummedFile docs_;
  std::vector<std::uint64_t> path_offsets_;
};

}  // namespace brask::search
