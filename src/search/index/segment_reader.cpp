/*
 * Opens the parts of a segment and moves them into one SegmentReader. The sums are read first,
 * because each part is opened with its own entry of them.
 */
#include "search/index/segment_reader.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "search/index/app_error.h"
#include "search/index/segment_files.h"

namespace brask::search {

namespace {

SegmentMeta read_meta(const std::filesystem::path& path, const std::optional<StoredSums>& sums) {
  const std::string text = read_needed(path);
  SegmentMeta meta = decoded<SegmentMeta>(text, "segment meta " + path.string());
  // The text is decoded first, so this catches what can still be decoded but no longer fits its
  // sums.
  if (sums && !sums->fit(text)) throw bad_index(path.string() + " is damaged");
  return meta;
}

}  // namespace

SegmentReader open_segment(const std::filesystem::path& segment) {
  using Clock = std::chrono::steady_clock;
  std::vector<double> laps;  // in milliseconds
  auto last = Clock::now();
  const auto lap = [&] {
    const auto now = Clock::now();
    // The exchange returns the old `last` and stores `now`, so each lap begins where the one
    // before ended.
    laps.push_back(
        std::chrono::duration<double, std::milli>(now - std::exchange(last, now)).count());
  };

  const FileSums sums = read_sums(segment, kSegmentFiles.size());
  SegmentMeta meta = read_meta(segment / name_of(SegmentFile::meta), sums[SegmentFile::meta]);
  // Starts anew, so that the time for the sums and the meta file is in no lap.
  last = Clock::now();
  SegmentDocTable documents(segment, sums);
  lap();
  SummedFile terms(segment / name_of(SegmentFile::terms), sums[SegmentFile::terms]);
  lap();
  PostingLists postings(std::move(terms),
                        {segment / name_of(SegmentFile::postings), sums[SegmentFile::postings]});
  lap();
  SegmentReader reader{std::move(meta), std::move(documents), std::move(postings)};
  lap();
  if (std::getenv("QUARRIX_PROFILE_OPEN_SEGMENT")) {
    // The laps go by position, in the order of the calls above; another lap() between them would
    // shift the labels.
    std::fprintf(stderr,
                 "segment_open id=%s doc_addresses_ms=%.3f term_dict_ms=%.3f postings_ms=%.3f "
                 "reader_new_ms=%.3f\n",
                 reader.meta.segment_id.c_str(), laps[0], laps[1], laps[2], laps[3]);
  }
  return reader;
}

}  // namespace brask::search
