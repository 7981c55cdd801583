/*
 * Works out, for files that commands have changed, which text each doing found and which it left,
 * from the checkpoints on both sides of it. It first gathers the paths by moment, so that the
 * states of a moment are read at one go, and then pairs them up file by file.
 */
#include "changes/rewind/whereabouts.h"

#include <algorithm>
#include <utility>

#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"

namespace brask {

DoneEdits edits_by_doings(const std::map<std::string, Whereabouts>& files,
                          const RetiredWork& work) {
  std::map<std::size_t, FilePaths> asked;  // by moment
  for (const auto& [path, file] : files) {
    for (const auto& [moment, before, after] : file.doings) {
      asked[moment].insert(before);
      asked[moment + 1].insert(after);
    }
  }
  std::map<std::size_t, FileStates> states;
  for (auto& [moment, paths] : asked) {
    states.emplace(moment, states_in_snapshot(work.moments[moment], std::move(paths)));
  }
  DoneEdits all;
  for (const auto& [path, file] : files) {
    std::vector<FileMutation> edits;
    const bool is_known = std::ranges::all_of(file.doings, [&](const Whereabouts::Doing& it) {
      const FileStates &then = states.at(it.moment), &next = states.at(it.moment + 1);
      const auto found = then.find(it.before), left = next.find(it.after);
      // Where either side is lacking, the file gets no entry at all. An entry without edits thus
      // means that no doing has changed the text.
      if (found == then.end() || left == next.end()) return false;
      if (!has_same_content(found->second, left->second)) {
        edits.push_back({it.after, found->second, left->second});
      }
      return true;
    });
    if (is_known) all.emplace(path, std::move(edits));
  }
  return all;
}

}  // namespace brask
