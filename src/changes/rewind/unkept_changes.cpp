#include "changes/rewind/unkept_changes.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <system_error>

#include "base/async/cancel.h"
#include "base/files/alike_name.h"
#include "base/files/change_time.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/made_again.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/on_disk.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Into all folders: the user waits, and they may lie on a server.
constexpr auto kLongestLook = std::chrono::seconds(2);

// Whether the file, or anything in the folder, was written or replaced at a time that counts.
// Working trees in the folder have records of their own.
bool is_written(const fs::path& path, const auto& counts) {
  throw_if_cancelled();
  if (counts(path, change_time(path))) return true;
  if (!is_folder(path)) return false;
  std::error_code none;
  return std::ranges::any_of(entries_in(path), [&](const fs::path& it) {
    return it.filename() != ".git" && is_written(it, counts) &&
           !fs::is_regular_file(it / ".git", none);
  });
}

}  // namespace

FilePaths unseen_changes(const RetiredWork& work) {
  FilePaths names;
  std::uint64_t begin = std::numeric_limits<std::uint64_t>::max();
  for (const auto* spans : {&work.unseen, &work.untold}) {
    for (const ToolSpan& it : *spans) begin = std::min(begin, it.begin - kClockTick);
  }
  if (begin == std::numeric_limits<std::uint64_t>::max() || work.moments.empty()) return names;
  const CheckpointSnapshot& then = work.moments.front();
  const CheckpointSnapshot& now = work.moments.back();
  // What is on record goes back, or is named itself; and of a folder some of that is. The same
  // holds for what the checkpoint has of ignored folders.
  FilePaths on_record, kept;
  for (const auto& [path, edits] : work.edits) on_record.insert(path);
  for (const CheckpointFileRecord& it : then.files) kept.insert(it.path);
  const auto end = Clock::now() + kLongestLook;
  const auto has = [&](const FilePaths& files, const fs::path& place) {
    const std::string path = place.lexically_relative(work.workspace);
    const auto inside = files.lower_bound(path + "/");
    return files.contains(path) || (inside != files.end() && inside->starts_with(path + "/"));
  };
  const auto add = [&](const std::string& path, bool was_there, bool is_ignored = false) {
    const fs::path place = picked_on_disk(work.workspace / path);
    // Such as tables on a larger disk, behind a link.
    std::error_code error;
    const fs::path target = fs::canonical(place, error);
    const bool leads_out = is_folder(target) && !is_within(target, work.workspace);
    // There the user's programs write all day.
    const bool is_busy = leads_out || (is_ignored && is_folder(place));
    if (is_busy && is_cache(place)) return;  // they make it anew
    const auto counts = [&](const fs::path& changed, std::uint64_t time) {
      return time > begin && !has(on_record, changed) && !(is_ignored && has(kept, changed)) &&
             (!is_busy || work.ran_unseen(time - kClockTick, time));
    };
    // Of a folder that comes back some may have been too large to keep.
    const bool is_gone = was_there && !is_there(place) && !work.edits.contains(path);
    const auto is_changed = [&] { return is_written(leads_out ? target : place, counts); };
    const auto left = std::max(end - Clock::now(), Duration());
    if (is_gone || within(left, is_changed).value_or(true)) names.insert(path);
  };
  for (const CheckpointOmission& it : then.omissions) add(it.path, true);
  FilePaths ignored(then.ignored.begin(), then.ignored.end());
  ignored.insert(now.ignored.begin(), now.ignored.end());
  for (const std::string& path : ignored) {
    if (!path.starts_with(".brask")) add(path, true, true);  // ours has the index for searching
  }
  for (const CheckpointOmission& it : now.omissions) add(it.path, false);
  return names;
}

FilePaths changed_in_other_trees(const RetiredWork& work) {
  FilePaths names;
  const auto git = git_directories(work.workspace);
  if (!git || work.unseen.empty()) return names;
  for (const fs::path& tree : linked_trees(git->shared)) {
    if (tree == work.workspace || !is_within(tree, work.workspace) || !is_folder(tree)) continue;
    const std::string changed =
        git_bytes(tree, {"ls-files", "--modified", "--others", "--exclude-standard", "-z"});
    for (const std::string_view file : split_records(changed)) {
      const std::string path = (tree / file).lexically_relative(work.workspace);
      const std::uint64_t time = change_time(work.workspace / path);
      if (time > 0 && work.ran_unseen(time, time) && !work.ran_beside(path, time, time) &&
          !work.is_on_others_record(path, time - kClockTick, time + kClockTick)) {
        names.insert(to_utf8(path));
      }
    }
  }
  return names;
}

FilePaths changed_sparks(const RetiredWork& work, const fs::path& all) {
  const auto counts = [&](const fs::path&, std::uint64_t changed) {
    return changed > 0 && work.ran_unseen(changed - kClockTick, changed);
  };
  FilePaths names;
  for (const fs::path& spark : entries_in(all)) {
    // What its page stores beside these is the user's.
    for (const char* const part : {"spark.json", "source", "assets"}) {
      if (is_written(spark / part, counts)) names.insert(to_utf8(spark.native()));
    }
  }
  return names;
}

}  // namespace brask
