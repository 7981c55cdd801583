/*
 * Walks a folder level by level and keeps the content of its files within limits of time and size.
 * Besides the files it remembers which folders were listed to the end, as only there a missing
 * entry proves that a file didn't exist. Lookups and the search for changes rest on these two, and
 * has_room_for does the same walk but gives up at the first gap.
 */
#include "changes/review/remembered_folder.h"

#include <deque>
#include <system_error>

#include "agent/workspace/glob_pattern.h"
#include "base/async/deadline.h"
#include "base/files/change_time.h"
#include "changes/checkpoints/capture.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

RememberedFolder::RememberedFolder(const fs::path& folder, std::uint64_t since) {
  read(folder, since, false);
}

bool RememberedFolder::has_room_for(const fs::path& folder) {
  RememberedFolder all;
  all.read(folder, 0, true);
  return all.is_whole_;
}

void RememberedFolder::read(const fs::path& folder, std::uint64_t since, bool wants_all) {
  const Deadline last = after(std::chrono::milliseconds(500));
  const CaptureLimits limits;
  std::uintmax_t size = 0;
  const auto read_one = [&](const fs::directory_entry& entry) -> std::optional<File> {
    std::error_code error;
    const bool is_link = entry.is_symlink(error);
    const bool is_file = is_link || entry.is_regular_file(error);
    if (!is_file || change_time(entry.path()) < since) return std::nullopt;
    const std::uintmax_t its_size = is_link ? 0 : entry.file_size(error);
    // The limits are for one file and for the sum of those read so far. A file that doesn't fit
    // gets an empty state, which marks the whole as incomplete; the walk goes on with smaller
    // ones.
    const bool fits = its_size <= limits.untracked_file && size + its_size <= limits.all_files;
    FileState state = !error && fits ? look(entry.path()) : FileState();
    is_whole_ &= state.content || state.link;
    if (!state.content && !state.link) return std::nullopt;
    size += its_size;
    return File{std::move(state), file_identity(entry.path())};
  };
  for (std::deque<fs::path> folders{without_links(folder)}; !folders.empty(); folders.pop_front()) {
    std::error_code error;
    fs::directory_iterator it(folders.front(), error);
    for (; !error && it != end(it) && Clock::now() < last; it.increment(error)) {
      std::error_code gone;
      const bool is_folder = it->symlink_status(gone).type() == fs::file_type::directory;
      // What another tree of the repository has is looked after there.
      if (is_folder && !skip_search_dir(it->path().filename().native()) &&
          (since == 0 || !is_there(it->path() / ".git"))) {
        folders.push_back(it->path());
      }
      entries_.emplace(it->path(), is_folder ? std::nullopt : read_one(*it));
    }
    // An error while stepping also puts the iterator at the end, so both have to be checked.
    const bool is_listed = !error && it == end(it);
    if (is_listed) listed_.insert(folders.front());
    is_whole_ &= is_listed;
    if (wants_all && !is_whole_) return;
  }
}

std::optional<FileState> RememberedFolder::find(const fs::path& file) const {
  const fs::path real = without_links(file.parent_path()) / file.filename();
  // Climbs until something is known. If new/a.txt is asked for and the listed top has no entry
  // new, the file didn't exist. If the folder is an entry but was skipped or not listed to the
  // end, nobody can tell.
  for (fs::path at = real; at.has_relative_path(); at = at.parent_path()) {
    const auto known = entries_.find(at);
    if (known != entries_.end()) return at == real ? known->second : std::nullopt;
    if (listed_.contains(at.parent_path())) return FileState();
  }
  return std::nullopt;
}

std::map<fs::path, RememberedFolder::File> RememberedFolder::changed_since(
    std::uint64_t moment) const {
  std::map<fs::path, File> files;
  for (const auto& [path, file] : entries_) {
    if (!file) continue;    // most, where only the latest were read
    fs::path there = path;  // or the folder from which it has gone
    while (!is_there(there)) there = there.parent_path();
    // The tick makes up for coarse file times: a change just before the moment counts too.
    if (change_time(there) + kClockTick >= moment) files.emplace(path, *file);
  }
  return files;
}

}  // namespace brask
