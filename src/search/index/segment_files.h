// The files of a segment, which is a directory that is written once and never changed.
//
//   path_map.bin       the keys of the documents
//   path_offsets.bin   where each key stands
//   docs.bin           a record for every document, and the texts that are kept inline
//   term_dict.bin      the terms; postings.bin the documents of each
//   SEGMENT_META.json  what the segment says of itself
//   checksums.bin      the sums of all blocks of the others
#pragma once

#include <array>
#include <cstddef>
#include <string_view>

namespace brask::search {

// In this order they stand in "checksums.bin".
struct SegmentFile {
  enum Name : std::size_t { meta, path_map, path_offsets, docs, terms, postings };
};
inline constexpr std::array<std::string_view, 6> kSegmentFiles = {
    "SEGMENT_META.json", "path_map.bin",  "path_offsets.bin",
    "docs.bin",          "term_dict.bin", "postings.bin"};
constexpr std::string_view name_of(SegmentFile::Name file) { return kSegmentFiles[file]; }

// A record of "docs.bin".
inline constexpr std::size_t kDocRecordSize = 72;
// Before the bytes of an inline text: how it is encoded, its length and that of what
// is stored.
inline constexpr std::size_t kSourceHeaderSize = 9;

}  // namespace brask::search
