/*
 * Finds the keys, records and texts of a segment's documents in its path map and docs file. The
 * constructor compares the counts in both headers and fills path_offsets_, from its own file when
 * that fits and by walking the path map otherwise. After that a lookup goes from the document
 * number to a record of fixed size. From there path_index leads through path_offsets_ to the key,
 * and the source offset leads to the text.
 */
#include "search/index/segment_doc_table.h"

#include <zstd.h>

#include <cstring>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/text/utf8.h"
#include "search/index/bytes.h"

namespace brask::search {

namespace {

std::uint32_t count_of(const SummedFile& file, const FileKind& kind, const char* name) {
  if (file.size() < kHeaderSize) {
    throw bad_index(std::string(name) + " file is truncated: expected at least 16 bytes, got " +
                    std::to_string(file.size()));
  }
  ByteReader in{file.unchecked()};
  const std::uint32_t count = take_header(in, kind);
  // The count was parsed from unchecked bytes. This read takes the same bytes through the checked
  // way before anyone uses the count; its result isn't needed.
  file.read(0, kHeaderSize);
  return count;
}

// Looks for ".." as a whole component only, so "a..b/c" and "..x" pass, while "/x", "../x", "a/.."
// and "a/../b" don't.
bool leads_out(std::string_view path) {
  return path.starts_with('/') || path == ".." || path.starts_with("../") ||
         path.ends_with("/..") || path.find("/../") != path.npos;
}

}  // namespace

SegmentDocTable::SegmentDocTable(const std::filesystem::path& segment, const FileSums& sums)
    : path_map_(segment / name_of(SegmentFile::path_map), sums[SegmentFile::path_map]),
      docs_(segment / name_of(SegmentFile::docs), sums[SegmentFile::docs]) {
  const std::uint32_t paths = count_of(path_map_, kPathMap, "path map");
  const std::uint32_t docs = count_of(docs_, kDocs, "docs");
  if (docs != paths) {
    throw bad_index("segment file count mismatch: docs=" + std::to_string(docs) +
                    ", paths=" + std::to_string(paths));
  }
  // Only the records have to fit here: for 3 documents that is 16 + 3 * 72 = 232 bytes. The range
  // of a text is tested in source().
  const std::uint64_t size = kHeaderSize + kDocRecordSize * std::uint64_t(docs);
  if (docs_.size() < size) {
    throw bad_index("docs file is truncated: expected at least " + std::to_string(size) +
                    " bytes, got " + std::to_string(docs_.size()));
  }
  load_path_offsets(segment, paths, sums[SegmentFile::path_offsets]);
}

void SegmentDocTable::load_path_offsets(const std::filesystem::path& segment, std::uint32_t count,
                                        const std::optional<StoredSums>& sums) {
  const std::filesystem::path path = segment / name_of(SegmentFile::path_offsets);
  const auto bytes = with_io_errors([&] { return read_file(path, kAnySize); });
  const std::size_t size = count * sizeof(std::uint64_t);
  std::string header;
  append_header(header, kPathOffsets, count);
  // The header was built with the count of the path map, so offsets for another number of
  // documents fail at the prefix. The size is tested before the copy; without sums a longer file
  // passes and its tail is ignored.
  if (bytes && bytes->starts_with(header) && bytes->size() >= kHeaderSize + size &&
      (!sums || sums->fit(*bytes))) {
    path_offsets_.resize(count);
    // An empty vector may have a null data(), which memcpy doesn't accept even for zero bytes.
    if (count > 0) std::memcpy(path_offsets_.data(), bytes->data() + kHeaderSize, size);
    return;
  }

  // Nothing is lost: the path map has them all.
  scan_path_offsets(count);
  // The string already holds the header, so with the offsets behind it it is the complete new
  // file.
  for (const std::uint64_t offset : path_offsets_) append_number(header, offset);
  try {
    // The table is already usable here, as path_offsets_ is filled. So a directory that can't be
    // written doesn't keep a segment from being opened.
    replace_file(path, header);
  } catch (const std::system_error&) {
    // The next one scans again.
  }
}

// Walks over every entry, since the length of each text stands only in front of it. Offsets count
// from the beginning of the file: the first is 16, and behind texts of 10 and 12 bytes the next is
// 16 + 4 + 10 + 4 + 12 = 46. Expects path_offsets_ to be empty.
void SegmentDocTable::scan_path_offsets(std::uint32_t count) {
  ByteReader in{path_map_.read(0, path_map_.size())};
  in.bytes(kHeaderSize);
  for (; count > 0; --count) {
    path_offsets_.push_back(path_map_.size() - in.left.size());
    for (const char* const label : {"repo id", "logical path"}) {
      const auto length = in.number<std::uint32_t>();
      if (length > in.left.size()) {
        throw bad_index(std::string(label) + " is out of range in path map");
      }
      in.bytes(length);
    }
  }
}

DocRecord SegmentDocTable::record(DocumentId document) const {
  if (document >= count()) {
    throw bad_index("segment doc " + std::to_string(document) + " is out of bounds");
  }
  // Document 2 begins at 16 + 2 * 72 = 160. The fields follow without gaps in the order in which
  // add_document() writes them, so both have to change together; the last 7 bytes aren't looked
  // at.
  ByteReader in{docs_.read(kHeaderSize + kDocRecordSize * std::uint64_t(document), kDocRecordSize)};
  DocRecord record;
  record.path_index = in.number<std::uint32_t>();
  record.source_offset = in.number<std::uint64_t>();
  record.source_length = in.number<std::uint32_t>();
  std::memcpy(&record.metadata, in.bytes(sizeof record.metadata).data(), sizeof record.metadata);
  const auto kind = in.number<std::uint8_t>();
  // Tested before the cast, so that callers only see the kinds 0 to 2.
  if (kind > 2) throw bad_index("invalid segment doc source kind: " + std::to_string(kind));
  record.kind = static_cast<DocSourceKind>(kind);
  return record;
}

DocKeyView SegmentDocTable::doc_key(DocumentId document) const {
  const std::uint32_t index = record(document).path_index;
  if (index >= path_offsets_.size()) {
    throw bad_index("path index " + std::to_string(index) + " is out of bounds");
  }
  const std::uint64_t offset = path_offsets_[index];
  if (offset > path_map_.size()) {
    throw bad_index("path map offset " + std::to_string(offset) + " is out of range");
  }
  // Its length is known only when it has been read, but the next one begins behind it.
  ByteReader in{path_map_.unchecked().substr(offset)};
  const std::string_view repo_id = in.text();
  const std::string_view logical_path = in.text();
  // Now in.left tells where the entry ends, and just its bytes are read the checked way, before
  // the texts are tested or handed out.
  path_map_.read(offset, path_map_.size() - offset - in.left.size());
  if (!is_utf8(repo_id) || !is_utf8(logical_path)) {
    throw AppError(AppError::Kind::protocol, "segment string decode failed: invalid utf-8");
  }
  if (leads_out(logical_path)) throw bad_index("a path in it leads out of the repository");
  return {repo_id, logical_path};
}

std::string_view SegmentDocTable::source(DocumentId document, std::string& unpacked) const {
  const DocRecord found = record(document);
  // Subtracting instead of adding keeps a huge offset from wrapping around: in a file of 1000
  // bytes, an offset of 900 leaves room for 100.
  if (found.source_offset > docs_.size() ||
      found.source_length > docs_.size() - found.source_offset) {
    throw bad_index("segment doc " + std::to_string(document) + " source is out of range");
  }
  const std::string_view field = docs_.read(found.source_offset, found.source_length);
  if (field.size() < kSourceHeaderSize) throw bad_index("stored field slice out of range");
  ByteReader in{field};
  const auto encoding = in.number<std::uint8_t>();
  const auto raw_length = in.number<std::uint32_t>();
  const auto stored_length = in.number<std::uint32_t>();
  if (stored_length > in.left.size()) throw bad_index("stored field slice out of range");
  const std::string_view stored = in.bytes(stored_length);
  // This view points into the docs file, while the one at the end points into `unpacked`, which
  // the caller then has to keep unchanged as long as he uses the text.
  if (encoding == 0) return stored;
  if (encoding != 1) throw bad_index("invalid inline source encoding: " + std::to_string(encoding));

  // A frame says how long it gets, so that a wrong length costs no memory.
  const auto length = ZSTD_getFrameContentSize(stored.data(), stored.size());
  // When the frame doesn't tell its size, zstd returns one of the two largest 64-bit numbers, so
  // raw_length is taken. If the smaller number is too small for the text, the decompression fails.
  unpacked.resize(std::min<std::uint64_t>(raw_length, length));
  const std::size_t result =
      ZSTD_decompress(unpacked.data(), unpacked.size(), stored.data(), stored.size());
  if (ZSTD_isError(result)) {
    throw bad_index(std::string("inline source zstd decode failed: ") + ZSTD_getErrorName(result));
  }
  unpacked.resize(result);
  return unpacked;
}

}  // namespace brask::search
