/*
 * Compares the stash that a checkpoint has noted with the present one, and gives a reason and a
 * line for git for each entry that commands may have taken and for new ones that matter here.
 */
#include "changes/review/left_in_stash.h"

#include <algorithm>

#include "base/git/log_entry.h"
#include "base/git/parked.h"
#include "base/git/run_git.h"
#include "base/text/fill_in.h"

namespace brask {

std::map<std::string, std::string> changed_stash(
    const CheckpointSnapshot& then,
    const std::function<bool(std::uint64_t begin, std::uint64_t end)>& ran,
    const std::function<bool(const std::string& path)>& is_meant) {
  std::map<std::string, std::string> reasons;
  if (!then.parked) return reasons;  // nobody has looked
  const Parked all = parked_in(then.workspace_path);
  const auto message = [](const std::string& entry) { return entry.substr(entry.find('\t') + 1); };
  // Without a command in that time, missing entries aren't reported.
  const bool may_have_taken = ran(then.captured_at_ms, parked_at(then.workspace_path));
  for (const std::string& it : may_have_taken ? without_parked(*then.parked, all) : Parked()) {
    reasons.emplace("git stash: " + message(it),
                    fill_in("It was taken from there. \"git stash store {}\" parks it again",
                            parked_commit(it)));
  }
  // The list has the oldest entry first, while git counts from the youngest: of three, index 0 is
  // stash@{2} and index 2 is stash@{0}.
  for (std::size_t at = 0; at < all.size(); ++at) {
    if (without_parked({all[at]}, *then.parked).empty()) continue;
    // What a command has put there may be the user's, or nowhere else, such as ignored files.
    const std::string entry = fill_in("stash@{{}}", all.size() - 1 - at);
    // The log knows whole seconds, so the whole second is asked about: 7 becomes 7000 to 7999.
    const std::uint64_t second = LogEntry(all[at]).seconds() * 1000;
    if (!ran(second, second + 999)) {
      const Output files =
          run_git(then.workspace_path, {"stash", "show", "--include-untracked", "--relative",
                                        "--no-renames", "--name-only", "-z", entry});
      // An entry for which git names no files is skipped as well.
      const auto names = split_records(files.text);
      if (std::ranges::none_of(names, [&](auto it) { return is_meant(std::string(it)); })) continue;
    }
    reasons.emplace(fill_in("git {}: {}", entry, message(all[at])),
                    fill_in("It was parked meanwhile, and is still there. \"git stash apply {}\" "
                            "brings what it has",
                            entry));
  }
  return reasons;
}

}  // namespace brask
