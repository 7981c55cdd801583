// DeleteStore: which documents were deleted, and when. Segments never change, so a
// deletion stands beside them and hides what is older.
#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "search/index/index_document.h"
#include "search/index/manifest.h"

namespace brask::search {

struct DeleteRecord {
  DocKey key;
  std::uint64_t seq_no = 0;

  bool operator==(const DeleteRecord&) const = default;
};

// "DELETE_META.json"
struct DeleteSegmentMeta {
  DeleteSegmentId delete_segment_id;
  std::uint64_t min_seq_no = 0;
  std::uint64_t max_seq_no = 0;
  std::uint32_t delete_count = 0;

  static void fields(auto& f, auto& meta) {
    f("delete_segment_id", meta.delete_segment_id, required);
    f("min_seq_no", meta.min_seq_no, required);
    f("max_seq_no", meta.max_seq_no, required);
    f("delete_count", meta.delete_count, required);
  }
};

// For any number of tasks, as long as each writes other ids. Everything throws AppError.
class DeleteStore {
 public:
  explicit DeleteStore(const std::filesystem::path& index) : deletes_(index / "deletes") {}

  // Returns when everything is safe on the disk.
  DeleteSegmentRef write_delete_segment(const DeleteSegmentId& id,
                                        const std::vector<DeleteRecord>& records);
  // In the order in which they were written.
  std::vector<DeleteRecord> read_delete_segment(const DeleteSegmentId& id) const;
  void remove_delete_segment(const DeleteSegmentId& id);

 private:
  const std::filesystem::path deletes_;
};

}  // namespace brask::search
