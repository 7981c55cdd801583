/*
 * Plans the changes that bring files of a workspace back to an earlier checkpoint, without making
 * them. The paths narrow step by step: those with no saved present state drop out, those that
 * match already are settled, and the rest become a FileChange. Such a change carries a check for
 * later, which fails if the file has become different since.
 */
#include "changes/rewind/checkpoint_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/sparse_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/portable_path.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

ExpectFile expect_as_of(const CheckpointSnapshot& now) {
  std::map<std::string, std::string> uncommitted;  // digests
  for (const CheckpointFileRecord& it : now.files) {
    const bool is_file = it.sha256 && it.mode != CheckpointFileRecord::kLink;
    // Links and entries without a digest stay out of the map, so they are judged by their time,
    // like committed files.
    if (is_file) uncommitted.emplace(it.path, *it.sha256);
  }
  // Where somebody has put the clock back, no time tells anything.
  const bool has_times = now.captured_at_ms < UINT64_MAX;
  return [uncommitted = std::move(uncommitted), workspace = fs::path(now.workspace_path),
          latest = has_times ? now.whole_until() + kClockTick : UINT64_MAX](
             const std::string& path, const std::string& held) {
    const auto known = uncommitted.find(path);
    // A path that the map lacks has no digest to compare with, so its last change must not be
    // later than the checkpoint's end plus one tick. Were that end 1000 and the tick 10, a change
    // at 1010 would pass and one at 1011 wouldn't.
    const bool is_same = known == uncommitted.end() ? change_time(workspace / path) <= latest
                                                    : known->second == held;
    // The digest is read again when the check runs, so a save after the comparison above makes it
    // fail.
    return [=](const fs::path& old) { return is_same && digest_at(old) == held; };
  };
}

CheckpointFiles files_of_checkpoint(const fs::path& workspace, const CheckpointSnapshot& then,
                                    const CheckpointSnapshot& now, FilePaths only) {
  // A link may have taken the place of the project's folder.
  if (then.workspace_path != now.workspace_path) {
    throw Failure("invalid workspace path: checkpoint belongs to " + then.workspace_path +
                  " but restore target is " + now.workspace_path);
  }
  std::erase_if(only, [](const std::string& path) { return !is_inner_path(path); });
  for (const CheckpointOmission& it : now.omissions) only.erase(it.path);
  CheckpointFiles files;
  const FilePaths kept = files_among(now, only);
  if (only.empty()) return files;
  // Changes may outlive this call and read their texts from this folder later, so they share its
  // ownership.
  const auto scratch = std::make_shared<const TemporaryDirectory>();
  const FilesOfThen known = files_of_then(then, only, scratch->path());
  const auto sparse = then.committed() ? sparse_files(workspace, *then.committed()) : FilePaths();
  const auto expect = expect_as_of(now);
  std::ranges::set_intersection(known.ignored, kept,
                                std::inserter(files.ignored, files.ignored.end()));
  for (const auto& [path, old] : known.states) {
    const fs::path place = workspace / path;
    // What a link in the place of a folder leads to has another path.
    const FileState here = is_behind_link(workspace, path) ? FileState() : glance(place);
    const std::string held = here.exists ? digest_at(place) : "";
    constexpr std::uint32_t kRun = S_IXUSR | S_IXGRP | S_IXOTH;
    const bool can_run = (here.mode.value_or(0) & kRun) != 0;
    const bool is_program = known.programs.contains(path), is_kept = kept.contains(path);
    if (!old.exists && !here.exists && is_kept && is_folder(place)) continue;  // a submodule
    // Equal text isn't enough: a script that was 0755 and is 0644 now has the same digest but no
    // run bit, and so gets a change.
    if ((held == digest_of(old) && can_run == is_program) ||
        (!here.exists && sparse.contains(path))) {
      files.settled.insert(path);
      continue;
    }
    // One that is in no checkpoint of now nobody could bring back.
    if (here.exists && !is_kept) continue;
    // If `old` doesn't exist, neither branch below gives the change a content, and it stands for a
    // removal.
    FileChange change{.path = place, .is_expected = expect(path, held), .replaces_others = true};
    if (old.link) {
      change.is_link = true;
      change.content = [old] { return *old.link; };
    } else if (old.exists) {
      change.executable = is_program;
      change.mode = old.mode;
      change.content = [scratch, old] {
        return old.content ? *old.content : read_file(old.stored_at, kAnySize).value();
      };
    }
    files.changes.emplace(path, std::move(change));
  }
  return files;
}

}  // namespace brask
