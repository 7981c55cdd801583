/*
 * Writes the block sums of a segment's files to one file and reads them back. Behind the header
 * each file has its size and then its sums, and at the end stand the sums of everything before
 * them.
 */
#include "search/index/segment_files.h"

#include <string>

#include "base/files/read_file.h"
#include "search/index/bytes.h"

namespace brask {

namespace {

constexpr std::string_view kName = "checksums.bin";

}  // namespace

void write_segment_sums(const std::filesystem::path& segment, const SegmentSums& sums) {
  std::string bytes;
  append_header(bytes, kBlockSums, kSegmentFiles.size());
  for (const BlockSums& file : sums.files) {
    append_number(bytes, file.size);
    for (const std::uint64_t sum : file.sums) append_number(bytes, sum);
  }
  // The sums are made once, before the loop appends anything, so they don't cover themselves.
  for (const std::uint64_t sum : sums_of(bytes).sums) append_number(bytes, sum);
  FileWriter file(segment / kName);
  file.write(bytes);
  file.finish();
}

std::optional<SegmentSums> read_segment_sums(const std::filesystem::path& segment) {
  const auto bytes = with_io_errors([&] { return read_file(segment / kName); });
  if (!bytes) return std::nullopt;
  ByteReader in{*bytes};
  if (take_header(in, kBlockSums) != kSegmentFiles.size()) throw bad_index("block sums count");
  SegmentSums sums;
  for (BlockSums& file : sums.files) {
    file.size = in.number<std::uint64_t>();
    // The number of sums isn't stored but follows from the size, rounded up: kBlockSize + 1 bytes
    // have 2 sums, an empty file has none.
    const std::uint64_t blocks = file.size / kBlockSize + (file.size % kBlockSize != 0);
    ByteReader list{in.bytes(blocks * sizeof(std::uint64_t))};
    file.sums.reserve(blocks);
    while (!list.left.empty()) file.sums.push_back(list.number<std::uint64_t>());
  }
  // What has been parsed so far is just what the sums at the end cover.
  const std::size_t size = bytes->size() - in.left.size();
  for (const std::uint64_t sum : sums_of(std::string_view(*bytes).substr(0, size)).sums) {
    if (in.number<std::uint64_t>() != sum) throw bad_index(std::string(kName) + " is damaged");
  }
  if (!in.left.empty()) throw bad_index(std::string(kName) + " is damaged");
  return sums;
}

}  // namespace brask
