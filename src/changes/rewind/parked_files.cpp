/*
 * Takes the stash entries that aren't in `work.parked`, passes over those from before the first
 * moment, and has git list the files of each with their states before and after.
 */
#include "changes/rewind/parked_files.h"

#include <utility>

#include "base/git/parked.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"

namespace brask {

std::vector<ParkedFiles> parked_by_others(const RetiredWork& work) {
  std::vector<ParkedFiles> all;
  for (const std::string& entry : without_parked(parked_in(work.workspace), work.parked)) {
    ParkedFiles it{parked_time(entry)};
    // Needs at least one moment. The division rounds down, so with a first moment at 5900 ms an
    // entry of second 5 still counts.
    if (it.time_s < work.moments.front().captured_at_ms / 1000) continue;
    // It fails for a commit that somebody has put there by hand.
    const Output shown = run_git(
        work.workspace, {"stash", "show", "--include-untracked", "--raw", "-z", "--no-abbrev",
                         "--no-renames", "--no-ext-diff", parked_commit(entry)});
    for (const RawChange& file : raw_changes(shown.text)) {
      it.files.emplace(file.path,
                       MomentChange{std::string(file.before()), std::string(file.after())});
    }
    all.push_back(std::move(it));
  }
  return all;
}

}  // namespace brask
