// Which version of each document counts, when several segments have one and some were
// deleted.
#pragma once

#include <memory>
#include <vector>

#include "search/index/delete_store.h"
#include "search/index/manifest.h"
#include "search/index/segment_store.h"

namespace brask::search {

struct LiveSegment {
  SegmentRef ref;
  std::shared_ptr<const SegmentReader> reader;
  std::vector<bool> live;  // by document
};

// The newest segment with a document has its live version, unless it was deleted after
// that segment's last change. Newest segments first. Throws AppError.
std::vector<LiveSegment> live_documents(const Manifest& manifest, SegmentStore& segments,
                                        const DeleteStore& deletes);

}  // namespace brask::search
