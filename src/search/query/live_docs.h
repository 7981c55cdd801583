// LiveDocs: which documents of an index are the newest of their key, and not deleted.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "search/index/segment_reader.h"

namespace brask::search {

struct HashKey {
  std::size_t operator()(const DocKeyView& key) const {
    const std::hash<std::string_view> hash;
    return hash(key.repo_id) * 31 ^ hash(key.logical_path);
  }
};
// A document is hidden if its key is in here with a higher number than the document's segment.
using HiddenKeys = std::unordered_map<DocKeyView, std::uint64_t, HashKey>;

class LiveDocs {
 public:
  // The newest segment comes first. Nothing of the arguments is kept.
  LiveDocs(std::span<const std::shared_ptr<const SegmentReader>> segments,
           const HiddenKeys& hidden);

  bool is_live(std::size_t segment, DocumentId document) const {
    return live_[segment].empty() || live_[segment][document];
  }

 private:
  std::vector<std::vector<bool>> live_;  // by segment; nothing where every document is
};

}  // namespace brask::search
