/*
 * Keeps the steps of each session in a JSON file of its own, with a lock file beside it that tells
 * other daemons whether tools of that session run. Reading combines the two: steps without an end
 * are marked as running while somebody holds the lock. That mark isn't saved, and end() and
 * note_lost() rely on it to tell a live tool from one that died with its daemon. Changes are made
 * to a list that was read, by add(), and reach the disk with save(). Retired sessions stay
 * readable under another file name until they are old enough to be removed.
 */
#include "changes/undo/turn_steps.h"

#include <fcntl.h>

#include <algorithm>
#include <chrono>
#include <system_error>

#include "base/files/entries_in.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/text/letters.h"
#include "settings/workspace_keys.h"

namespace brask {

template struct RecordCode<TurnSteps>;

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kRetired = ".retired.json";

// Locked while tools of the session run.
fs::path running_path(fs::path steps) { return steps.replace_extension(".running"); }

// Tries for the exclusive lock, which fails while anybody holds a shared one. A lock it does get
// is dropped at once. Without a lock file nothing runs, and none is created here.
bool is_running(const fs::path& steps) {
  Descriptor file(::open(running_path(steps).c_str(), O_RDWR | O_CLOEXEC));
  return file && !FileLock::try_acquire(std::move(file), FileLockMode::exclusive);
}

std::optional<TurnSteps> read_steps(const fs::path& file) {
  try {
    auto read = read_json_file<TurnSteps>(file);
    if (!read || !is_running(file)) return read;
    // The lock is for the session and not for one step, so every step without an end is taken to
    // be running.
    for (TurnStep& it : read->steps) it.is_running = it.ended_at_ms == 0 && it.lost_at_ms == 0;
    return read;
  } catch (const MalformedJsonFile& malformed) {
    set_aside(file, malformed.what());
    return std::nullopt;
  }
}

std::vector<fs::path> files_in(const fs::path& review, const auto& is_meant) {
  std::vector<fs::path> files = entries_in(review / "steps");
  std::erase_if(files,
                [&](const fs::path& it) { return it.extension() != ".json" || !is_meant(it); });
  return files;
}

std::vector<TurnSteps> read_all(const std::vector<fs::path>& files) {
  std::vector<TurnSteps> all;
  for (const fs::path& it : files) {
    if (auto steps = read_steps(it)) all.push_back(*std::move(steps));
  }
  return all;
}

bool is_retired(const fs::path& steps) { return steps.native().ends_with(kRetired); }

// A tool that hasn't ended before has died with its daemon.
const std::uint64_t kDaemonStart = now_ms();

}  // namespace

// For a daemon that started at 1000, an open step begun at 500 ended at 1000 at the latest. If it
// is marked as running, or began at 1500, it may still be writing, and the answer is the present
// time.
std::uint64_t TurnStep::end() const {
  if (ended_at_ms > 0) return ended_at_ms;
  if (lost_at_ms > 0) return lost_at_ms;
  return begun_at_ms < kDaemonStart && !is_running ? kDaemonStart : now_ms();
}

std::set<std::string> contents_of(const std::vector<TurnStep>& steps) {
  std::set<std::string> names;
  for (const TurnStep& it : steps) {
    for (const std::string* const digest : {&it.before, &it.after}) {
      if (!digest->empty() && is_plain_word(*digest, "")) names.insert(content_of(*digest));
    }
  }
  return names;
}

FileLock note_running(const fs::path& review, const std::string& session_id) {
  const fs::path steps = TurnSteps::path(review, session_id);
  fs::create_directories(steps.parent_path());
  // Shared, so several tools of a session can hold it at once; is_running() says yes until the
  // last one lets go.
  return FileLock::acquire(running_path(steps), FileLockMode::shared);
}

fs::path TurnSteps::path(const fs::path& review, const std::string& session_id) {
  return review / "steps" / (readable_key(session_id) + ".json");
}

TurnSteps TurnSteps::read(const fs::path& review, const std::string& session_id) {
  return read_steps(path(review, session_id)).value_or(TurnSteps{session_id});
}

std::vector<TurnSteps> TurnSteps::read_since(const fs::path& review, std::uint64_t moment) {
  return read_all(files_in(review, [&](const fs::path& steps) {
    // Some disks know only whole seconds, or every other one.
    const std::uint64_t changed = change_time(steps);
    // A time in whole seconds may have been rounded down: a file changed at 6000 is still read for
    // the moment 7500, as 6000 + 2000 is later. A running session is read whatever its file's
    // time, as its tool may not have noted anything yet.
    return changed + (changed % 1000 == 0 ? 2000 : kClockTick) >= moment || is_running(steps);
  }));
}

std::vector<TurnSteps> TurnSteps::read_of_chats(const fs::path& review) {
  return read_all(files_in(review, std::not_fn(is_retired)));
}

void TurnSteps::save(const fs::path& review) const {
  write_json_file(path(review, session_id), *this, {kOwnerOnly});
}

void TurnSteps::follow(const fs::path& review, const std::vector<ProjectMove>& moves) {
  if (moves.empty()) return;
  for (TurnSteps& session : read_of_chats(review)) {
    // Later steps replace earlier ones, so each new name gets the last state of its file. They are
    // collected first because add() changes the list that is being walked.
    std::map<std::string, TurnStep> last;  // by the new names
    for (const TurnStep& it : session.steps) {
      if (!it.file_path) continue;
      for (const ProjectMove& move : moves) {
        if (const auto now = move.follow(*it.file_path)) last.insert_or_assign(*now, it);
      }
    }
    for (auto& [now, it] : last) {
      // The copy becomes a step of the user that changes no text: both digests are what the last
      // step left, and `moved_from` gets the old name as the new one takes its place.
      it.turn_id = std::nullopt;
      it.moved_from = std::exchange(*it.file_path, now);
      it.before = it.after;
      it.begun_at_ms = it.ended_at_ms = now_ms();
      it.is_gone = true;
      session.add(std::move(it));
    }
    if (!last.empty()) session.save(review);
  }
}

void TurnSteps::retire(const fs::path& review, const std::string& session_id) {
  const fs::path steps = path(review, session_id);
  std::error_code error;
  fs::remove(running_path(steps), error);
  // "k.json" becomes "k.retired.json", which read_of_chats() leaves out and read_since() still
  // finds. Errors are ignored, so a session without any steps is fine.
  fs::rename(steps, fs::path(steps).replace_extension(kRetired), error);
}

void TurnSteps::forget_retired(const fs::path& review) {
  const auto then = fs::file_time_type::clock::now() - std::chrono::days(100);
  for (const fs::path& it : files_in(review, is_retired)) {
    std::error_code error;
    // Renaming keeps the time of the last write, so the days count from the last save and not from
    // retire(). If the time can't be read, it comes back as the earliest possible one; without the
    // check for an error the file would be removed.
    if (fs::last_write_time(it, error) < then && !error) fs::remove(it, error);
  }
}

void TurnSteps::add(TurnStep step) {
  note_lost();
  constexpr std::uint64_t kMostTurns = 256;  // as there are checkpoints of a session
  std::erase_if(steps,
                [&](const TurnStep& it) { return it.turn_index + kMostTurns < step.turn_index; });
  steps.push_back(std::move(step));
}

void TurnSteps::note_lost() {
  for (TurnStep& it : steps) {
    // Running steps are left open, as they may belong to another daemon that is still alive.
    const bool is_open = it.ended_at_ms == 0 && it.lost_at_ms == 0 && !it.is_running;
    if (is_open && it.begun_at_ms < kDaemonStart) it.lost_at_ms = kDaemonStart;
  }
}

}  // namespace brask
