/*
 * Keeps the steps of each session in a JSON file of its own, and gives those an end that a daemon
 * left open when it died. Callers read a record, add to it and save it; until `save`, changes are
 * in memory only.
 */
#include "changes/review/turn_steps.h"

#include <system_error>

#include "base/files/change_time.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/time/wall_clock.h"
#include "settings/workspace_keys.h"

namespace brask {

template struct RecordCode<TurnSteps>;

namespace fs = std::filesystem;

namespace {

// A malformed file is moved out of the way and counts as having no steps, so one bad file doesn't
// hide the other sessions.
std::optional<TurnSteps> read_steps(const fs::path& file) {
  try {
    return read_json_file<TurnSteps>(file);
  } catch (const MalformedJsonFile& malformed) {
    set_aside(file, malformed.what());
    return std::nullopt;
  }
}

// A tool that hasn't ended before has died with its daemon.
const std::uint64_t kDaemonStart = static_cast<std::uint64_t>(unix_milliseconds());

}  // namespace

// For a step that still runs this is the present time, so a later call gives a later end.
std::uint64_t TurnStep::end() const {
  if (ended_at_ms > 0) return ended_at_ms;
  if (lost_at_ms > 0) return lost_at_ms;
  return begun_at_ms < kDaemonStart ? kDaemonStart
                                    : static_cast<std::uint64_t>(unix_milliseconds());
}

fs::path TurnSteps::path(const fs::path& review, const std::string& session_id) {
  return review / "steps" / (readable_key(session_id) + ".json");
}

TurnSteps TurnSteps::read(const fs::path& review, const std::string& session_id) {
  return read_steps(path(review, session_id)).value_or(TurnSteps{session_id});
}

std::vector<TurnSteps> TurnSteps::read_since(const fs::path& review, std::uint64_t moment) {
  std::vector<TurnSteps> all;
  std::error_code error;
  for (fs::directory_iterator it(review / "steps", error), end; !error && it != end;
       it.increment(error)) {
    // A file last written before that moment needn't be read. One clock tick is allowed for, since
    // file times may lag behind.
    const bool is_new = change_time(it->path()) + kClockTick >= moment;
    if (!is_new || it->path().extension() != ".json") continue;
    if (auto steps = read_steps(it->path())) all.push_back(*std::move(steps));
  }
  return all;
}

void TurnSteps::save(const fs::path& review) const {
  write_json_file(path(review, session_id), *this, {kOwnerOnly});
}

void TurnSteps::add(TurnStep step) {
  note_lost();
  constexpr std::uint64_t kMostTurns = 256;  // as there are checkpoints of a session
  // Adds on the left because 5 - 256 would wrap in unsigned numbers. A step of turn 300 drops
  // turns up to 43 and keeps 44, as 44 + 256 isn't below 300.
  std::erase_if(steps,
                [&](const TurnStep& it) { return it.turn_index + kMostTurns < step.turn_index; });
  steps.push_back(std::move(step));
}

void TurnSteps::note_lost() {
  for (TurnStep& it : steps) {
    // A time once noted stays. Otherwise each new daemon would move the end to its own start.
    const bool is_open = it.ended_at_ms == 0 && it.lost_at_ms == 0;
    if (is_open && it.begun_at_ms < kDaemonStart) it.lost_at_ms = kDaemonStart;
  }
}

}  // namespace brask
