/*
 * Writes a segment from documents that come one by one: add_document() for each, then finish()
 * once. Keys and texts go through file writers as they come, while the records and key offsets
 * wait in memory. The records stand before the texts in the docs file, so the place of a text is
 * known only when all documents are there. finish() therefore corrects the records, writes the
 * remaining files and their sums, and waits for the files to be synced.
 */
#include "search/index/segment_writer.h"

#include <cstring>
#include <limits>

#include "search/index/bytes.h"

namespace brask::search {

namespace {

// Returns its argument so that it can stand in the initialiser list. segment_ has to be declared
// before path_map_, as members are initialised in the order of their declaration.
const std::filesystem::path& made_anew(const std::filesystem::path& segment) {
  with_io_errors([&] {
    std::filesystem::remove_all(segment);
    std::filesystem::create_directories(segment);
  });
  return segment;
}

}  // namespace

SegmentWriter::SegmentWriter(const std::filesystem::path& segment, std::size_t posting_memory)
    : segment_(made_anew(segment)),
      path_map_(segment / name_of(SegmentFile::path_map)),
      sources_(segment),
      buckets_(segment, posting_memory),
      postings_(segment) {
  // The count isn't known yet; finish() puts it in at kCountOffset.
  append_header(path_map_.buffer(), kPathMap);
}

void SegmentWriter::add_document(DocKeyView key, const DocMetadata& metadata, DocSourceKind kind,
                                 std::string_view content, std::span<const Term> terms) {
  const DocumentId id = doc_count();
  // The largest number is refused as an id, so that the count, which is one more than the last id,
  // still fits.
  if (id == std::numeric_limits<DocumentId>::max()) {
    throw out_of_range("base snapshot doc count exceeds u32 range");
  }
  path_offsets_.push_back(path_map_.size());
  append_text(path_map_.buffer(), key.repo_id);
  append_text(path_map_.buffer(), key.logical_path);
  path_map_.flush_if_full();

  std::uint64_t source = 0;
  std::uint32_t source_size = 0;
  if (kind == DocSourceKind::inline_source) {
    // Leaves room for the 9 bytes in front of the text, as source_size below counts them too.
    if (content.size() > std::numeric_limits<std::uint32_t>::max() - kSourceHeaderSize) {
      throw out_of_range("inline source length exceeds u32 range");
    }
    const auto length = static_cast<std::uint32_t>(content.size());
    source = sources_.size();  // from the end of the records, which isn't known yet
    source_size = length + kSourceHeaderSize;
    std::string& stored = sources_.buffer();
    // Encoding 0 means that the text is stored as it is, hence the same length twice.
    stored += '\0';
    append_number(stored, length);
    append_number(stored, length);
    stored += content;
    sources_.flush_if_full();
  }
  // This is the path_index: each document adds its own key, so it equals the id.
  append_number(records_, id);
  append_number(records_, source);
  append_number(records_, source_size);
  static_assert(sizeof metadata == 48);
  records_.append(reinterpret_cast<const char*>(&metadata), sizeof metadata);
  records_ += static_cast<char>(kind);
  // Fills the record up to kDocRecordSize: 4 + 8 + 4 + 48 + 1 + 7 = 72. finish() relies on the
  // source offset at 4 and the kind at 64.
  records_.append(7, '\0');

  buckets_.append_terms(id, terms);
}

std::optional<SegmentMeta> SegmentWriter::finish(SegmentMeta meta) {
  const std::uint32_t count = doc_count();
  if (count == 0) {
    with_io_errors([&] { std::filesystem::remove_all(segment_); });
    return std::nullopt;
  }
  FilesToSync files;
  std::array<BlockSums, kSegmentFiles.size()> sums;
  std::string number;
  append_number(number, count);
  path_map_.replace(kCountOffset, number);
  sums[SegmentFile::path_map] = path_map_.finish(files);

  std::string offsets;
  append_header(offsets, kPathOffsets, count);
  for (const std::uint64_t offset : path_offsets_) append_number(offsets, offset);
  sums[SegmentFile::path_offsets] =
      write_whole(segment_ / name_of(SegmentFile::path_offsets), offsets, files);

  for (std::size_t at = 0; at < records_.size(); at += kDocRecordSize) {
    const bool is_inline = records_[at + 64] == static_cast<char>(DocSourceKind::inline_source);
    if (!is_inline) continue;
    // Moves the offset behind the header and all records: with 2 documents, a text at 30 gets 30 +
    // 16 + 144 = 190. This must happen exactly once, before the records are written.
    const std::uint64_t offset =
        number_at<std::uint64_t>(records_, at + 4) + kHeaderSize + records_.size();
    // Copied bytewise, since the place need not be aligned for a 64-bit number.
    std::memcpy(records_.data() + at + 4, &offset, sizeof offset);
  }
  FileWriter docs(segment_ / name_of(SegmentFile::docs));
  append_header(docs.buffer(), kDocs, count);
  docs.write(records_);
  docs.write(sources_.bytes());
  sums[SegmentFile::docs] = docs.finish(files);

  buckets_.finish(postings_);
  auto [terms, postings] = postings_.finish(files);
  sums[SegmentFile::terms] = std::move(terms);
  sums[SegmentFile::postings] = std::move(postings);

  meta.doc_count = count;
  meta.live_doc_count = count;
  sums[SegmentFile::meta] =
      write_whole(segment_ / name_of(SegmentFile::meta), write_record_pretty(meta), files);
  // Comes last, as it needs the sums of all six files, the meta file included.
  write_sums(segment_, sums, files);
  files.wait();
  return meta;
}

}  // namespace brask::search
