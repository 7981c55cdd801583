/*
 * Works out which files of a working tree may have gone while a command ran, and between which
 * times. It starts from files that were there right before the command and aren't now, then lets
 * later moments narrow the bounds. What went from the project around the tree meanwhile only marks
 * files already found.
 */
#include "work/workers/deleted_files.h"

#include <limits>
#include <set>
#include <string_view>

#include "changes/checkpoints/on_disk.h"
#include "changes/undo/turn_steps.h"

namespace brask {

namespace {

using Files = std::map<std::string_view, const CheckpointFileRecord*>;

// The map only points into the moment, which has to outlive it.
Files files_of(const CheckpointSnapshot& moment) {
  Files files;
  for (const CheckpointFileRecord& it : moment.files) files.emplace(it.path, &it);
  return files;
}

// Whether a file was there that git knew or not. A moment lists what differs from the commit.
bool has(const Files& files, std::string_view path, bool is_known) {
  const auto file = files.find(path);
  return file == files.end() ? is_known : !file->second->deleted;
}

// What git knew and a command has deleted, or what it didn't know.
std::set<std::string_view> deleted_around(std::uint64_t begin, std::uint64_t end,
                                          const std::vector<CheckpointSnapshot>& around) {
  const CheckpointSnapshot *before = nullptr, *after = nullptr;
  for (const CheckpointSnapshot& it : around) {
    // The moments are in order, so this ends at the last one before the command; the next line
    // keeps the first that reaches its end.
    if (it.captured_at_ms <= begin + kClockTick) before = &it;
    if (!after && it.whole_until() + kClockTick >= end) after = &it;
  }
  std::set<std::string_view> gone;
  // Each list tells differences from its own commit, so lists of two commits can't be compared.
  if (!before || !after || before->git_head != after->git_head) return gone;
  const Files then = files_of(*before), now = files_of(*after);
  for (const auto& [path, file] : now) {
    if (file->deleted && has(then, path, true)) gone.insert(path);
  }
  for (const auto& [path, file] : then) {
    if (file->untracked && !has(now, path, false)) gone.insert(path);
  }
  return gone;
}

}  // namespace

std::map<std::string, DeletedFile> deleted_while(std::uint64_t begin, std::uint64_t end,
                                                 const std::vector<std::string>& missing,
                                                 const CheckpointSnapshot& before,
                                                 const std::vector<CheckpointSnapshot>& kept,
                                                 const std::vector<CheckpointSnapshot>& around) {
  const std::filesystem::path tree = before.workspace_path;
  const Files then = files_of(before);
  std::map<std::string, DeletedFile> gone;
  const auto add = [&](std::string_view path, bool is_known) {
    if (is_there(tree / path) || !has(then, path, is_known)) return;
    gone.emplace(path, DeletedFile{.begin = before.captured_at_ms,
                                   .end = std::numeric_limits<std::uint64_t>::max(),
                                   .is_known = is_known});
  };
  for (const auto& [path, file] : then) add(path, !file->untracked);
  // These come second: emplace keeps the first entry, so a file untracked back then stays unknown
  // to git.
  for (const std::string& path : missing) add(path, true);
  for (const CheckpointSnapshot& moment : kept) {
    if (gone.empty()) return gone;
    if (moment.captured_at_ms <= before.captured_at_ms) continue;
    const Files files = files_of(moment);
    // With `before` at 90, a moment at 150 that has the file and one at 180 that lacks it give 150
    // to 180. One at 220 is skipped, even if the file was back by then.
    for (auto& [path, file] : gone) {
      if (file.end < moment.captured_at_ms) continue;
      (has(files, path, file.is_known) ? file.begin : file.end) = moment.captured_at_ms;
    }
    // Whatever was still there after the command had ended wasn't deleted by it.
    std::erase_if(gone, [&](const auto& it) { return it.second.begin > end + kClockTick; });
  }
  if (gone.empty()) return gone;
  for (const std::string_view path : deleted_around(begin, end, around)) {
    if (const auto it = gone.find(std::string(path)); it != gone.end()) {
      it->second.is_gone_around = true;
    }
  }
  return gone;
}

}  // namespace brask
