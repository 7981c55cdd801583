#include "changes/review/coming_edits.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <set>
#include <system_error>

#include "agent/workspace/written_path.h"
#include "base/crypto/random.h"
#include "base/files/alike_name.h"
#include "base/files/change_time.h"
#include "base/files/copy_file.h"
#include "base/files/disk_room.h"
#include "base/files/entries_in.h"
#include "base/files/half_written.h"
#include "base/files/json_file.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "changes/review/review_store.h"
#include "changes/review/writing.h"
#include "changes/undo/file_state.h"
#include "changes/undo/turn_steps.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Lies beside a file that is kept, and says whose doing the change will be.
constexpr const char* kNote = ".json";
fs::path note_of(const fs::path& kept) { return kept.native() + kNote; }

// Begins the names of both where the command may go on.
constexpr const char* kLeft = "left-";

// That change, and the digest of what it is to leave, if anybody knows. An agent that tells of its
// edit when it writes may have done so before the file was kept.
struct ComingEdit : OperationRecord {
  std::optional<std::string> left = {};
  bool is_kept_late = false;
  std::uint64_t found_at_ms = 0;  // when it had come: one more name gives a file a later time

  static void fields(auto& f, auto& it) {
    OperationRecord::fields(f, it);
    f("left", it.left);
    f("kept_late", it.is_kept_late);
    f("found_at_ms", it.found_at_ms);
  }
};

// Both begin with the name of the process that has kept the file.
bool is_by(const fs::path& file, const std::string& process) {
  return file.filename().native().starts_with(process);
}

void take_up(OpenReview& review, NewEdits& edits, const ComingEdit& coming, const fs::path& kept,
             const std::vector<TurnSteps>& steps) {
  FileState before = look_in_place(kept);
  if (before.exists != coming.before.existed) return;
  if (before.exists) before.stored_at = kept;
  before.changed_at_ms = coming.found_at_ms;
  if (coming.is_kept_late) before = {.exists = true};  // nobody knows what the agent has found
  before.mode = coming.before.mode;
  FileState after = look_in_place(review.place_of(coming.file_path));
  const OperationRecord* const last = review.last_edit(coming.session_id, coming.file_path);
  const bool is_on_record = last && has_same_content(review.state(last->after), after);
  if (is_on_record || has_same_content(before, after)) return;
  // Else the user may have gone on writing in an editor of his own, and nobody knows what the tool
  // has left. So the file stays as it is when the edit is rejected.
  const bool is_as_left =
      !after.exists || coming.left == kWhatIsThere || coming.left == digest_of(after);
  const std::uint64_t kept_at_ms = change_time(note_of(kept));
  const auto theirs = review.steps_of_others(steps, coming.session_id,
                                             review.place_of(coming.file_path), kept_at_ms);
  if (!is_as_left || !theirs.empty()) {
    after.content.reset();
    after.stored_at.clear();
  }
  edits.add(coming, before, after);
  if (theirs.empty()) return;
  TurnStep& step = edits.steps().steps.back();
  step.after = std::ranges::min(theirs, {}, &TurnStep::begun_at_ms).before;
  step.begun_at_ms = std::min(step.begun_at_ms, kept_at_ms);
}

}  // namespace

FileMutationPort::Kept keep_before(const ChangeRecording& recording, const TurnOfTool& by,
                                   const std::string& path, const std::optional<std::string>& left,
                                   const std::function<std::string()>& read) {
  using Kept = FileMutationPort::Kept;
  const ReviewScope& scope = recording.scope;
  const fs::path folder = ReviewFiles::coming_contents(recording.store.directory_of(scope));
  const fs::path place = named_on_disk(written_path(recording.root, path));
  const bool is_removed = left == "";
  struct stat status = {}, around = {};
  bool is_new = false;
  if (!scope.is_remote) {
    is_new = (is_removed ? ::lstat(place.c_str(), &status) : ::stat(place.c_str(), &status)) != 0;
    if (is_new ? is_removed : !S_ISREG(status.st_mode)) return nullptr;
  }
  LivingProcesses& processes = recording.store.processes();
  const fs::path name = folder / (processes.name() + "-" + new_hex_id());
  // Of a new file there is only the note.
  const Kept kept(is_new ? nullptr : new fs::path(name), [name](const fs::path* file) {
    ::unlink(note_of(name).c_str());
    ::unlink(name.c_str());
    delete file;
  });
  try {
    processes.mine();  // else another one takes over what this one keeps
    fs::create_directories(folder);
    if (scope.is_remote) {
      replace_file(*kept, read(), {kOwnerOnly});
    } else if (!is_new && is_removed && status.st_nlink == 1) {
      keep_file_at(place, *kept);
    } else if (!is_new) {
      copy_file_to(fs::canonical(place), *kept);
    }
    if (!scope.is_remote) {
      ComingEdit coming{edit_by(recording, by, path), left};
      coming.before.existed = !is_new;
      if (!is_new) {
        coming.found_at_ms = change_time(status);
        coming.before.mode = status.st_mode & 07777;
        if (is_removed && ::stat(place.parent_path().c_str(), &around) == 0) {
          coming.folder_mode = around.st_mode & 07777;
        }
        coming.is_kept_late =
            !is_removed && by.begun_at_ms > 0 && coming.found_at_ms + kClockTick >= by.begun_at_ms;
      }
      write_json_file(note_of(name), coming, {.mode = kOwnerOnly, .may_be_lost = true});
    }
    // The change has to go on record as well.
    constexpr std::uintmax_t kRecords = 4 << 20;
    if (disk_room(folder) < kRecords) throw Failure("The disk with our records is full");
  } catch (const std::exception& failure) {
    if (!is_new) throw;
    log_warning("changes", "Can't note that " + path + " is made: " + failure.what());
  }
  return kept;
}

void record_kept(OpenReview& review, NewEdits& edits, const fs::path& kept,
                 const std::vector<TurnSteps>& steps) {
  auto coming = read_json_file<ComingEdit>(note_of(kept));
  if (!coming) return;
  coming->left = kWhatIsThere;  // others may be in the place of those that it has removed
  take_up(review, edits, *coming, kept, steps);
}

void leave_kept(const fs::path& kept) {
  auto coming = read_json_file<ComingEdit>(note_of(kept));
  if (!coming) return;
  const fs::path left = kept.parent_path() / (kLeft + kept.filename().native());
  fs::rename(kept, left);
  write_json_file(note_of(left), *coming, {.mode = kOwnerOnly, .may_be_lost = true});
}

void OpenReview::take_up_lost_edits() {
  std::optional<std::set<std::string>> living;
  for (const fs::path& note : entries_in(ReviewFiles::coming_contents(directory_))) {
    if (note.extension() != kNote || is_by(note, store_.processes().name())) continue;
    try {
      // While a disk is out, all its files look deleted. A link may lead to the project.
      std::error_code unknown;
      if (!fs::is_directory(index().workspace_path, unknown)) return;
      const bool is_left = note.filename().native().starts_with(kLeft);
      if (!is_left) {
        if (!living) living = store_.processes().all();
        if (std::ranges::any_of(*living, std::bind_front(is_by, note))) continue;
      }
      const fs::path kept = fs::path(note).replace_extension();
      const auto coming = read_json_file<ComingEdit>(note);
      if (is_left && coming) {
        // It's mostly one more name of the file.
        const fs::path place = place_of(coming->file_path);
        std::error_code gone;
        if (fs::equivalent(place, kept, gone) || digest_at(place) == digest_at(kept)) continue;
      }
      remove_half_written();
      if (coming) {
        NewEdits edits(*this, coming->session_id);
        take_up(*this, edits, *coming, kept, steps_since(change_time(note)));
        edits.save(EventBus(0));
      }
      fs::remove(note);
      fs::remove(kept);
    } catch (const MalformedJsonFile& malformed) {
      set_aside(note, malformed.what());
    } catch (const std::exception& failure) {
      log_warning("changes", "Can't take up " + note.string() + ": " + failure.what());
    }
  }
}

}  // namespace brask
