// SegmentReader: one segment, open for any number of threads.
#pragma once

#include <filesystem>

#include "search/index/index_document.h"
#include "search/index/posting_lists.h"
#include "search/index/segment_doc_table.h"

namespace brask::search {

struct SegmentReader {
  SegmentMeta meta;
  SegmentDocTable documents;
  PostingLists postings;
};

// Throws AppError when a file is missing or its beginning is damaged; the rest is looked
// at when it is read. With QUARRIX_PROFILE_OPEN_SEGMENT in the environment it says on
// standard error how long each part took.
SegmentReader open_segment(const std::filesystem::path& segment);

}  // namespace brask::search
