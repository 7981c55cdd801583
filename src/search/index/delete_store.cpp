/*
 * Writes and reads delete segments, each a directory with a JSON description, a binary file of
 * records and the sums of both. Writing builds the bytes in memory, hands the files to one
 * FilesToSync and returns only after waiting for it. Reading goes the other way and holds each
 * file against its sum, where there is one, before it returns the records. Both directions count
 * on the same order of files and of fields in a record.
 */
#include "search/index/delete_store.h"

#include <algorithm>
#include <array>

#include "base/json/record_code.h"
#include "base/text/utf8.h"
#include "search/index/artifacts.h"
#include "search/index/bytes.h"
#include "search/index/summed_file.h"

template struct brask::RecordCode<brask::search::DeleteSegmentMeta>;

namespace brask::search {

namespace {

// The position is also that of the file's sum, so writing and reading must keep this order.
constexpr std::array<const char*, 2> kFiles = {"DELETE_META.json", "delete_records.bin"};

std::string text_of(ByteReader& in) {
  const std::string_view text = in.text();
  if (!is_utf8(text)) {
    throw AppError(AppError::Kind::protocol, "delete string decode failed: invalid utf-8");
  }
  return std::string(text);
}

}  // namespace

DeleteSegmentRef DeleteStore::write_delete_segment(const DeleteSegmentId& id,
                                                   const std::vector<DeleteRecord>& records) {
  const std::filesystem::path directory = artifact_path(deletes_, id);
  DeleteSegmentRef ref{.id = id, .delete_count = static_cast<std::uint32_t>(records.size())};
  std::string bytes;
  append_header(bytes, kDeleteRecords, ref.delete_count);
  // size_bytes leaves out the header and the two lengths: a record for "repository" and "a" adds
  // 10 + 1 + 8 = 19, though it takes 27 bytes in the file.
  for (const DeleteRecord& record : records) {
    append_number(bytes, record.seq_no);
    append_text(bytes, record.key.repo_id);
    append_text(bytes, record.key.logical_path);
    ref.size_bytes += record.key.repo_id.size() + record.key.logical_path.size() + 8;
  }
  // Without records there is no minimum to take, and the range stays as it is in a new
  // DeleteSegmentRef.
  if (!records.empty()) {
    const auto [first, last] = std::ranges::minmax(records, {}, &DeleteRecord::seq_no);
    ref.min_seq_no = first.seq_no;
    ref.max_seq_no = last.seq_no;
  }
  const DeleteSegmentMeta meta{id, ref.min_seq_no, ref.max_seq_no, ref.delete_count};

  with_io_errors([&] { std::filesystem::create_directories(directory); });
  FilesToSync files;
  const std::array sums = {write_whole(directory / kFiles[0], write_record_pretty(meta), files),
                           write_whole(directory / kFiles[1], bytes, files)};
  write_sums(directory, sums, files);
  files.wait();
  return ref;
}

std::vector<DeleteRecord> DeleteStore::read_delete_segment(const DeleteSegmentId& id) const {
  const std::filesystem::path directory = artifact_path(deletes_, id);
  const auto sums = read_sums(directory, kFiles.size());
  const auto check = [&](std::size_t file, const std::string& bytes) {
    if (sums[file] && !sums[file]->fit(bytes)) {
      throw bad_index((directory / kFiles[file]).string() + " is damaged");
    }
  };
  const std::string meta = read_needed(directory / kFiles[0]);
  decoded<DeleteSegmentMeta>(meta, "delete meta " + (directory / kFiles[0]).string());
  check(0, meta);
  const std::string bytes = read_needed(directory / kFiles[1]);
  ByteReader in{bytes};
  std::vector<DeleteRecord> records;
  for (std::uint32_t left = take_header(in, kDeleteRecords); left > 0; --left) {
    DeleteRecord record;
    record.seq_no = in.number<std::uint64_t>();
    record.key.repo_id = text_of(in);
    record.key.logical_path = text_of(in);
    records.push_back(std::move(record));
  }
  // The sum is compared last, so a file that is cut short is reported by the reader's own error.
  check(1, bytes);
  return records;
}

void DeleteStore::remove_delete_segment(const DeleteSegmentId& id) {
  with_io_errors([&] { std::filesystem::remove_all(artifact_path(deletes_, id)); });
}

}  // namespace brask::search
