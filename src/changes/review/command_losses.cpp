#include "changes/review/command_losses.h"

#include <unistd.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "agent/permission/shell_line.h"
#include "agent/permission/shown_files.h"
#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/async/guarded.h"
#include "base/async/wait.h"
#include "base/files/disk_room.h"
#include "base/files/is_within.h"
#include "base/files/made_again.h"
#include "base/git/linked_tree.h"
#include "base/log/attempt.h"
#include "changes/checkpoints/capture.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/review/coming_edits.h"
#include "changes/review/remembered_folder.h"
#include "changes/review/writing.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A command waits while its files are copied, and what it deletes takes its room on the disk until
// the user has decided on that. A disk copies so much in some seconds.
constexpr std::uintmax_t kMostBytes = std::uintmax_t{1} << 30;
// Each has a record of its own.
constexpr std::size_t kMostFiles = 5000;

struct Place {
  fs::path path;
  Loss loss;
  std::vector<fs::path> files = {};
  std::uintmax_t size = 0;
  bool can_be_kept = true;
};

// What nobody may read, and what is too large, is a place of its own: all around it is kept.
void look_at(const fs::path& file, const fs::file_status& status, Place& place,
             std::vector<Place>& places) {
  std::error_code error;
  if (fs::is_regular_file(status)) {
    const std::uintmax_t size = fs::file_size(file, error);  // the largest when nobody can tell
    if (::access(file.c_str(), R_OK) != 0 || size > kMostBytes) {
      places.push_back({.path = file, .loss = place.loss, .can_be_kept = false});
      return;
    }
    place.size += size;
  } else if (!fs::is_symlink(status)) {
    return;  // such as a socket
  }
  place.files.push_back(file);
  place.can_be_kept &= place.size <= kMostBytes && place.files.size() <= kMostFiles;
}

// Adds what is there to the places. What is called like a build's folder is one of its own: it may
// be too much to keep, and still have the only copy of a site.
void look_into(const fs::path& path, const Loss& loss, std::vector<Place>& places) {
  Place place{path, loss};
  std::error_code error;
  const fs::file_status status = fs::symlink_status(path, error);
  if (!fs::is_directory(status)) {
    look_at(path, status, place, places);
    places.push_back(std::move(place));
    return;
  }
  // What is in a folder that nobody may read nobody removes.
  fs::recursive_directory_iterator it(path, fs::directory_options::skip_permission_denied, error);
  for (const fs::recursive_directory_iterator end; !error && it != end && place.can_be_kept;
       it.increment(error)) {
    std::error_code gone;
    const fs::file_status inside = it->symlink_status(gone);
    if (!fs::is_directory(inside)) {
      look_at(it->path(), inside, place, places);
    } else if (is_made_again(it->path())) {
      it.disable_recursion_pending();
      if (!is_cache(it->path())) {
        look_into(it->path(), {loss.is_written, loss.is_unsure, true, loss.is_moved}, places);
      }
    }
  }
  place.can_be_kept &= !error;
  places.push_back(std::move(place));
}

// What surely goes comes first, and of that small files, such as keys.
SortedLosses sort_out(const Losses& losses) {
  SortedLosses sorted;
  std::vector<Place> places;
  for (const auto& [path, loss] : losses) {
    if (loss.is_passing) {
      sorted.unkept.emplace(path, loss);
    } else {
      look_into(path, loss, places);
    }
  }
  std::ranges::sort(places, {}, [](const Place& it) {
    return std::pair(it.loss.is_unsure || it.loss.is_passing, it.size);
  });
  std::uintmax_t room = kMostBytes;
  for (Place& place : places) {
    // Where a disk is nearly full, an agent deletes to make room.
    const bool has_room = place.size <= room &&
                          place.size <= disk_room(place.path.parent_path()) / 2 &&
                          sorted.kept.size() + place.files.size() <= kMostFiles;
    if (!place.can_be_kept || !has_room) {
      sorted.unkept.emplace(place.path, place.loss);
      continue;
    }
    room -= place.size;
    for (fs::path& file : place.files) {
      Loss& loss = sorted.kept[std::move(file)];
      loss.is_written |= place.loss.is_written;
      loss.is_unsure |= place.loss.is_unsure && !place.loss.is_passing;
      loss.is_moved |= place.loss.is_moved;
    }
  }
  return sorted;
}

std::string said_of_sure(Losses unkept, const WorkingDirectory& root) {
  std::erase_if(unkept, [](const auto& it) { return it.second.is_unsure || it.second.is_passing; });
  return unkept.empty() ? ""
                        : "There is no way to keep " + named_briefly(unkept, root.text) +
                              ", which will never come back";
}

// What the checkpoints of a turn haven't got of a working tree; all of it if there are none.
LeftOut left_out_of(const ChangeRecording& recording, const fs::path& top) {
  const bool has_none = recording.store.checkpoints() && recording.kept_until() == 0;
  return has_none ? LeftOut{top} : unkept_by_checkpoints(top).all;
}

}  // namespace

SortedLosses lost_with(const fs::path& folder) {
  return is_folder(folder) ? sort_out({{folder, {}}}) : SortedLosses();
}

Losses unkept_by(const ExecShellIntent& command, const WorkingDirectory& root, bool runs_on) {
  std::optional<Unkept> now;  // git takes a while
  const auto left_out = [&](const fs::path& top) {
    if (!now) now = unkept_by_checkpoints(top);
    return now->all;
  };
  const Losses lost = lost_by(command, root, left_out);
  Losses unkept = sort_out(lost).unkept;
  std::erase_if(unkept, [](const auto& it) { return it.second.is_unsure && it.second.is_passing; });
  // Of what it writes behind its call there is only the last checkpoint.
  const auto here = root.here();
  const auto git = here ? git_directories(*here) : std::nullopt;
  const auto is_kept = [&](fs::path file) {
    if (!now || git->top != *here || !is_within(file, git->top)) return false;
    while (file != git->top && !now->missed.contains(file)) file = file.parent_path();
    return file == git->top;
  };
  for (const auto& it : lost) {
    const bool is_written = it.second.is_written && !it.second.is_unsure;
    if (runs_on && is_written && !is_kept(it.first)) unkept.insert(it);
  }
  const ShellLine line = read_line(command.command);
  if (!unkept.empty() || !may_change_any(line)) return unkept;
  if (!may_lose_any(command, root, left_out)) {
    for (const fs::path& it : now ? now->missed : LeftOut()) unkept[it].is_unsure = true;
  } else if (runs_on || line.runs_on || !RememberedFolder::has_room_for(root.text)) {
    unkept[""];
  }
  return unkept;
}

std::string surely_lost_by(const ExecShellIntent& command, const WorkingDirectory& root) {
  // Git takes a while, and needn't be asked when there is room for all.
  const auto all = [](const fs::path& top) { return LeftOut{top}; };
  if (said_of_sure(sort_out(lost_by(command, root, all)).unkept, root).empty()) return "";
  const auto left_out = [](const fs::path& top) { return unkept_by_checkpoints(top).all; };
  return said_of_sure(sort_out(lost_by(command, root, left_out)).unkept, root);
}

CommandLosses::CommandLosses(std::shared_ptr<const ChangeRecording> recording, const TurnOfTool& by,
                             const ExecShellIntent& command)
    : recording_(std::move(recording)), by_(by) {
  const auto [losses, unkept] = sort_out(lost_by(
      command, recording_->root, [&](const fs::path& top) { return left_out_of(*recording_, top); },
      true));
  lost_ = said_of_sure(unkept, recording_->root);
  if (losses.empty()) return;
  const bool runs_on = is_same_tool(by.tool, "job_start") || read_line(command.command).runs_on;
  for (const auto& [place, loss] : losses) {
    throw_if_cancelled();
    File file{.place = place, .before = glance(place)};
    file.is_written = loss.is_written && !file.before.link;
    file.kept = keep_before(*recording_, by_, place, file.is_written ? kWhatIsThere : "", {});
    if (!file.before.link) file.stamp = json_file_stamp(place);  // which follows a link
    file.is_moved = loss.is_moved;
    // Who only names a file may leave it alone, and the user may write it then.
    file.may_go_later = runs_on && file.kept && !loss.is_unsure;
    files_.push_back(std::move(file));
  }
  // What changes at nearly the same moment has the same time.
  sleep_for(std::chrono::milliseconds(kClockTick));
}

CommandLosses::~CommandLosses() {
  const CancelShield shield;
  if (attempt("changes", "Can't note yet what " + by_.tool + " has destroyed", [&] { record(); })) {
    // The command's own end has to be later: what is found then may be the doing of others.
    if (!files_.empty()) sleep_for(std::chrono::milliseconds(1));
    return;
  }
  // Such as on a full disk. The next daemon finds it.
  static auto& left = *new Guarded<std::vector<FileMutationPort::Kept>>;
  for (File& it : files_) left.lock()->push_back(std::move(it.kept));
}

void CommandLosses::record() {
  const auto is_as_before = [](const File& it) {
    return it.before.link ? it.before.link == glance(it.place).link
                          : it.stamp == json_file_stamp(it.place);
  };
  for (const File& it : files_) {
    if (it.may_go_later && is_as_before(it)) leave_kept(*it.kept);
  }
  std::erase_if(files_, is_as_before);
  if (files_.empty()) return;
  OpenReview review = recording_->store.open(recording_->scope);
  const std::vector<TurnSteps> steps = review.steps_since(begun_at_ms_);
  // Nobody has to decide on what was only moved, but who goes back wants it in its place.
  for (const bool is_moved : {true, false}) {
    if (std::ranges::count(files_, is_moved, &File::is_moved) == 0) continue;
    NewEdits edits(review, by_.session_id, begun_at_ms_);
    const std::size_t known = review.edits_of(by_.session_id).size();
    for (const File& it : files_) {
      if (it.is_moved != is_moved) continue;
      // Of those that the session has edited its watch tells where they have been moved.
      const std::string recorded = resolved_path(recording_->root, it.place);
      const bool is_gone = !glance(it.place).exists;
      if (it.is_written && is_gone && review.last_edit(by_.session_id, recorded)) continue;
      recording_->heard(it.place);
      if (it.kept) {
        record_kept(review, edits, *it.kept, steps);
      } else if (it.before.link && is_gone) {
        edits.add(edit_by(*recording_, by_, it.place), it.before, {});
      }
    }
    if (is_moved) review.edit(by_.session_id).operations.resize(known);
    edits.save(is_moved ? EventBus(0) : recording_->events);
  }
}

}  // namespace brask
