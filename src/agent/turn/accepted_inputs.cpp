/*
 * Keeps inputs as JSON lines in a file that each object names at random, and replays the lines to
 * read them. One with text stores an input, one with "begun" marks it, one with the turn alone
 * ends it. The file's lock, held from the first add() on, shows that its owner lives: take_back()
 * and take_left() need it before they hand over what another has left, while turns() and keeps()
 * read without it. Within the object, state_ guards the lock and the ids.
 */
#include "agent/turn/accepted_inputs.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <fstream>

#include "agent/engine_session.h"
#include "base/crypto/random.h"
#include "base/files/read_file.h"
#include "base/log/log.h"
#include "base/text/lines.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Those of a file, of which each line adds an input or tells that one has begun or is done.
std::vector<TurnInput> inputs_in(const std::string& text) {
  std::vector<TurnInput> inputs;
  for (const std::string_view line : split_lines(text)) {
    try {
      const Json said = parse_json(line);
      const std::string turn(said["turn"].text().value_or(""));
      const auto known = std::ranges::find(inputs, turn, &TurnInput::turn_id);
      if (said["begun"] == true && known != inputs.end()) {
        known->has_begun = true;
        continue;
      }
      if (known != inputs.end()) inputs.erase(known);
      const auto words = said["text"].text();
      if (!words) continue;
      const JsonArray* images = said["images"].array();
      inputs.push_back({.text = std::string(*words),
                        .images = images ? *images : JsonArray(),
                        .turn_id = turn,
                        .is_news = said["news"] == true,
                        .steers = said["steers"] == true});
    } catch (const JsonError&) {  // a crash has cut it off, before anybody was told that it's kept
    }
  }
  return inputs;
}

// The file that has the input of that turn.
std::optional<fs::path> find_file(const fs::path& session, std::string_view turn_id) {
  std::error_code error;
  for (const auto& file :
       fs::directory_iterator(EngineSession(session).notes() / "accepted", error)) {
    const auto inputs = inputs_in(read_file(file.path()).value_or(""));
    if (std::ranges::find(inputs, turn_id, &TurnInput::turn_id) != inputs.end()) return file.path();
  }
  return std::nullopt;
}

// Nothing while the process that has the file is alive, and when there is no such file.
std::optional<FileLock> lock_left(const fs::path& path) {
  Descriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC));
  return file ? FileLock::try_acquire(std::move(file), FileLockMode::exclusive) : std::nullopt;
}

// Says why it couldn't. Then nothing of the line stays.
std::error_code append(const fs::path& path, const Json& line) {
  std::error_code is_new;
  // Needs the file's lock to be held: going back to this size would also cut off a line that
  // another had added since.
  const auto size = fs::file_size(path, is_new);
  // Cleared, so that an older error isn't told as the reason; EIO stands in when none was set. The
  // flush in std::endl brings a write error to light before good() is asked.
  errno = 0;
  std::ofstream file(path, std::ios::app);
  file << write_json(line) << std::endl;
  if (file.good()) return {};
  const int reason = errno != 0 ? errno : EIO;
  // What a full disk has cut off would spoil the next line as well.
  file.close();
  std::error_code ignored;
  if (!is_new) fs::resize_file(path, size, ignored);
  return {reason, std::generic_category()};
}

}  // namespace

AcceptedInputs::AcceptedInputs(const fs::path& session)
    : directory_(EngineSession(session).notes() / "accepted"),
      file_(directory_ / (new_hex_id() + ".jsonl")) {}

AcceptedInputs::~AcceptedInputs() {
  const auto state = state_.lock();
  std::error_code ignored;
  if (state->lock && state->turns.empty()) fs::remove(file_, ignored);
}

void AcceptedInputs::add(const TurnInput& input) {
  const auto state = state_.lock();
  // Somebody may have tidied the file away. Of a session that was deleted nothing comes back.
  while (!state->lock || !state->lock->is_at(file_)) {
    state->lock.reset();
    std::error_code error;
    fs::create_directory(directory_.parent_path(), error);
    fs::create_directory(directory_, error);
    auto lock = FileLock::try_acquire(file_);
    // Who looks for what others have left may see the file before it is locked, and remove it.
    if (!lock || !lock->is_at(file_)) continue;
    state->lock = std::move(lock);
    fs::permissions(file_, fs::perms::owner_read | fs::perms::owner_write, error);
  }
  if (const auto error = append(file_, {{"turn", input.turn_id},
                                        {"text", input.text},
                                        {"images", input.images},
                                        {"news", input.is_news},
                                        {"steers", input.steers}})) {
    throw Failure("What you said can't be stored in " + file_.string() + ": " + error.message());
  }
  state->turns.insert(input.turn_id);
}

void AcceptedInputs::begin(const std::string& turn_id) {
  const auto state = state_.lock();
  // turns() no longer tells of it once this line is there, but take_left() and take_back() still
  // hand it over, with has_begun set.
  if (state->turns.contains(turn_id)) append(file_, {{"turn", turn_id}, {"begun", true}});
}

void AcceptedInputs::remove(const std::string& turn_id) {
  const auto state = state_.lock();
  state->left.erase(turn_id);
  if (state->turns.erase(turn_id) == 0) return;
  std::error_code error;
  if (state->turns.empty()) {
    // With the last input gone the file is emptied rather than given one more line, so finished
    // inputs don't pile up in it.
    fs::resize_file(file_, 0, error);
  } else {
    append(file_, {{"turn", turn_id}});
  }
}

void AcceptedInputs::leave(const std::string& turn_id) {
  const auto state = state_.lock();
  if (state->turns.contains(turn_id)) state->left.insert(turn_id);
}

std::vector<TurnInput> AcceptedInputs::turns(const fs::path& session) {
  std::vector<TurnInput> turns;
  std::error_code error;
  for (const auto& file :
       fs::directory_iterator(EngineSession(session).notes() / "accepted", error)) {
    std::ranges::copy_if(
        inputs_in(read_file(file.path()).value_or("")), std::back_inserter(turns),
        [](const TurnInput& it) { return !it.steers && !it.is_news && !it.has_begun; });
  }
  return turns;
}

bool AcceptedInputs::keeps(const fs::path& session, std::string_view turn_id) {
  return find_file(session, turn_id).has_value();
}

bool AcceptedInputs::take_back(const fs::path& session, std::string_view turn_id,
                               const std::function<bool(TurnInput)>& keep) {
  const auto path = find_file(session, turn_id);
  const auto lock = path ? lock_left(*path) : std::nullopt;
  if (!lock) return false;
  // Read again under the lock: between find_file() and the lock another process may have taken the
  // input, and it would be handed over twice.
  auto inputs = inputs_in(read_file(*path).value_or(""));
  const auto found = std::ranges::find(inputs, turn_id, &TurnInput::turn_id);
  if (found == inputs.end() || !keep(std::move(*found))) return false;
  // `keep` has it by now, so a failure here is only logged and the result stays true. The input
  // may then be handed over once more.
  if (const auto error = append(*path, {{"turn", std::string(turn_id)}})) {
    log_warning("agent",
                "What was said for " + std::string(turn_id) + " is kept twice: " + error.message());
  }
  return true;
}

void AcceptedInputs::take_left(const std::function<bool(TurnInput)>& keep) {
  std::error_code error;
  std::vector<fs::path> files;
  for (const auto& file : fs::directory_iterator(directory_, error)) {
    // Listed first, since the loop below removes files from this directory. The object's own file
    // is left out, as its inputs are still in use.
    if (file.path() != file_) files.push_back(file.path());
  }
  for (const fs::path& path : files) {
    const auto lock = lock_left(path);
    if (!lock) continue;
    bool is_empty = true;
    for (TurnInput& input : inputs_in(read_file(path).value_or(""))) {
      const std::string id = input.turn_id;
      const bool is_kept = keep(std::move(input));
      // One refusal keeps the file. The lines added for the others see to it that the next call
      // offers only what was refused.
      is_empty &= is_kept;
      if (is_kept) append(path, {{"turn", id}});
    }
    if (!is_empty) continue;
    fs::resize_file(path, 0, error);  // for those who have opened it meanwhile
    fs::remove(path, error);
  }
  // A copy, with the lock let go at once, because remove() below takes it again. What `keep`
  // refuses stays in `left` for the next call.
  const auto left = state_.lock()->left;
  if (left.empty()) return;
  for (TurnInput& input : inputs_in(read_file(file_).value_or(""))) {
    const std::string id = input.turn_id;
    if (left.contains(id) && keep(std::move(input))) remove(id);
  }
}

}  // namespace brask
