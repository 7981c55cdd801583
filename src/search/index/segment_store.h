// SegmentStore: the segments of an index, each a directory that is written once.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <vector>

#include "base/async/guarded.h"
#include "search/index/index_document.h"
#include "search/index/manifest.h"
#include "search/index/segment_reader.h"
#include "search/index/segment_writer.h"
#include "search/index/terms.h"

namespace brask::search {

// For any number of tasks, as long as each writes other ids. Everything throws AppError.
class SegmentStore {
 public:
  SegmentStore(const std::filesystem::path& index, TokenizerOptions tokenizer)
      : segments_(index / "segments"), tokenizer_(tokenizer) {}

  // For whoever has his documents come one by one.
  SegmentWriter create_segment(const SegmentId& id) const;

  // Writes at least one document; they are numbered as they stand. Returns when they are
  // safe on the disk.
  SegmentRef write_segment(const SegmentId& id, std::uint64_t min_seq_no, std::uint64_t max_seq_no,
                           const std::vector<IndexDocument>& documents) const;

  // Opened once, and shared from then on. It has to be what the manifest says of it.
  std::shared_ptr<const SegmentReader> open_segment(const SegmentRef& ref);

  // Fails for segments of versions that made other terms of letters beyond ASCII: searches would
  // miss them. What these wrote has no sums.
  void refuse_old_terms(const std::vector<SegmentRef>& segments) const;

  // Whoever has it open can go on reading. One that isn't there is no error.
  void remove_segment(const SegmentId& id);

 private:
  std::shared_ptr<const SegmentReader> reader_of(const SegmentId& id);

  const std::filesystem::path segments_;
  const TokenizerOptions tokenizer_;
  Guarded<std::map<SegmentId, std::shared_ptr<const SegmentReader>>> readers_;
};

}  // namespace brask::search
