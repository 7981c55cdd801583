#include "changes/rewind/whereabouts.h"

#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"

namespace brask {

std::optional<std::vector<FileMutation>> Whereabouts::edits(const RetiredWork& work) const {
  std::vector<FileMutation> all;
  for (const auto& [moment, before, after] : doings) {
    const auto found = file_in_snapshot(work.moments[moment], work.workspace / before);
    const auto left = file_in_snapshot(work.moments[moment + 1], work.workspace / after);
    if (!found || !left) return std::nullopt;
    if (!has_same_content(*found, *left)) all.push_back({after, *found, *left});
  }
  return all;
}

}  // namespace brask
