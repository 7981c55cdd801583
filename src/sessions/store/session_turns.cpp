/*
 * Stores, reads and takes back the turns of sessions, with TurnPlaces for locks and writes and
 * TurnKeeper for reading and catching up. begin(), end() and save_external() lock the session,
 * look for a staged revert, and only then write; save() throws if the session is open for writing
 * elsewhere. Events about new sessions go out after the locks are released. begin() refuses to run
 * over a staged revert, so settle_revert() has to come before it. Reads go through the keeper, and
 * load_window() reads whole only those turns that its window shows.
 */
#include "sessions/store/session_turns.h"

#include <algorithm>
#include <set>
#include <system_error>

#include "agent/history/session_tree.h"
#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/files/json_file.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_id.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/retired_turns.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/tool_result_limits.h"
#include "sessions/store/turn_keeper.h"
#include "sessions/store/turn_repair.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Tries once and throws instead of waiting, with `what_fails` at the head of the message.
FileLock lock_session(const fs::path& directory, const std::string& session_id,
                      const std::string& what_fails) {
  auto lock = try_lock_session(directory, session_id);
  if (!lock) throw Failure(what_fails + ": session is already open for writing");
  return *std::move(lock);
}

}  // namespace

// The keeper is built on *places_, so places_ has to stay declared before keeper_ in the class:
// members are made in that order and destroyed in reverse.
SessionTurns::SessionTurns(SessionStore& sessions)
    : sessions_(sessions),
      places_(std::make_unique<TurnPlaces>(sessions.stored())),
      keeper_(std::make_unique<TurnKeeper>(sessions.stored(), *places_)) {}
// Defined here because the header only forward-declares TurnPlaces and TurnKeeper, and unique_ptr
// needs the complete types to delete them.
SessionTurns::~SessionTurns() = default;

void SessionTurns::add_liveness(IsAlive is_alive) { places_->add_liveness(std::move(is_alive)); }

void SessionTurns::save(DialogTurnData turn, SessionScope scope, const EventBus& events) {
  // The id becomes part of a path, so it is checked before any path is built from it.
  validate_session_id(turn.session_id);
  if (is_blank(turn.turn_id)) throw Failure("turn_id cannot be empty");
  // Zero stands for "not given". The start falls back on the timestamp, which therefore has to be
  // filled in first.
  if (turn.timestamp == 0) turn.timestamp = unix_milliseconds();
  if (turn.start_time == 0) turn.start_time = turn.timestamp;
  scope = sessions_.stored().directories.complete(std::move(scope));
  std::optional<SessionMetadata> appeared;
  {
    // Both locks last until the end of this block. The event follows after it, so that whoever
    // handles it does not find the session locked by this call.
    const auto [directory, lock] = sessions_.stored().lock_to_save(turn.session_id, scope);
    const auto session =
        lock_session(directory, turn.session_id, "Cannot lock turn for persistence");
    appeared = places_->write(directory, turn, scope, StoredBy::application);
  }
  if (appeared) emit_session_created(events, *appeared);
}

void SessionTurns::save_external(DialogTurnData turn, const SessionScope& scope) {
  validate_session_id(turn.session_id);
  if (!sessions_.find_directory(turn.session_id, scope)) {
    throw Failure("Session metadata not found: " + turn.session_id);
  }
  const auto alone = places_->lock(turn.session_id, sessions_.stored().directories.complete(scope));
  const fs::path& directory = alone.directory.path;
  // Read under the lock, so that the answer still holds when the turn is written. With a boundary
  // of 3, turns 0 to 2 are stored and turn 3 is refused.
  const auto boundary = staged_revert_boundary(directory / turn.session_id);
  if (boundary && turn.turn_index >= *boundary) {
    throw Failure("Cannot persist a Turn over the staged Session suffix: session_id=" +
                  turn.session_id + ", turn_index=" + std::to_string(turn.turn_index) +
                  ", boundary_turn=" + std::to_string(*boundary));
  }
  places_->write(directory, turn, scope, StoredBy::daemon);
}

std::uint64_t SessionTurns::begin(DialogTurnData turn, const SessionTree& history,
                                  SessionScope scope, const EventBus& events) {
  const std::string id = turn.session_id;
  validate_session_id(id);
  scope = sessions_.stored().directories.complete(std::move(scope));
  std::optional<SessionMetadata> appeared;
  {
    const auto alone = places_->lock(id, scope);
    const fs::path& directory = alone.directory.path;
    // Writing here would mix the new turn with hidden ones, so the caller has to get through
    // settle_revert() first.
    if (staged_revert_boundary(directory / id)) {
      throw Failure("Turns of " + id + " are being taken back");
    }
    auto turns = places_->outlines(directory, id);
    const TurnKeeper::Beginning next{history, scope};
    // Comes before the lookup of the turn: `known` points into `turns`, and the new turn's place
    // depends on what was stored before it.
    appeared = keeper_->catch_up(directory, id, turns, &next);
    const ViewTurn* const known = find_turn(turns, turn.turn_id);
    fs::path file = known ? known->file : fs::path();
    std::uint64_t place = known ? known->turn.turn_index : 0;
    // All three have to hold: the turn is stored, is not the last, and the engine's history does
    // not know it. A turn that the history knows keeps its place, even when it runs again.
    if (known && known != &turns.back() && !knows_turn(history, turn.turn_id)) {
      // It was saved while it waited, and others went first.
      place = next_index(turns, session_turn_files(directory, id));
      file = session_turn_path(directory, id, place);
      // Moved and not copied, so that the turn has one file only. From here on `file` is the valid
      // path, no longer known->file.
      fs::rename(known->file, file);
    }
    auto stored = known ? read_view_turn(file) : std::nullopt;
    // What is stored wins over what the caller passed. Only place and status are set anew.
    if (stored) {
      const bool has_ended = !is_running(stored->turn);
      turn = std::move(stored->turn);
      turn.turn_index = place;
      turn.status = TurnStatus::inprogress;
      // The results of the last run have to go, or the running turn would show old rounds, an old
      // end and an old error.
      if (has_ended) {  // and runs again
        turn.model_rounds.clear();
        turn.end_time.reset();
        turn.duration_ms.reset();
        turn.finish_reason.reset();
        turn.has_final_response.reset();
        turn.error.reset();
      }
    } else if (!turns.empty()) {
      // The application may have saved it there under a provisional id.
      const DialogTurnData& latest = turns.back().turn;
      // If the latest turn is number 4 and still running, this one takes place 4; if that has
      // ended, it takes 5. In a session without turns, the caller's own index stays.
      turn.turn_index = latest.turn_index + (is_running(latest) ? 0 : 1);
    }
    // Replaces what catch_up() gave only if there is something newer, so that a session which
    // appeared there is still announced.
    if (auto session = places_->write(directory, turn, scope, StoredBy::daemon, &turns)) {
      appeared = std::move(session);
    }
  }
  if (appeared) emit_session_created(events, *appeared);
  return turn.turn_index;
}

void SessionTurns::end(const TurnReceipt& receipt, const SessionTree& history,
                       const SessionScope& scope, const EventBus& events) {
  const std::string& id = receipt.session_id;
  // Unlike begin(), this gives up silently when the session is gone or a revert is staged: the
  // turn is over, and there is nothing left to store it in or beside.
  if (!sessions_.find_directory(id, scope)) return;
  std::optional<SessionMetadata> appeared;
  {
    const auto alone = places_->lock(id, sessions_.stored().directories.complete(scope));
    const fs::path& directory = alone.directory.path;
    if (staged_revert_boundary(directory / id)) return;
    const auto turns = places_->outlines(directory, id);
    const ViewTurn* const known = find_turn(turns, receipt.turn_id);
    // The outline has only part of a turn. Since the turn is written back below, it has to be read
    // whole, or the rest would be lost.
    auto stored = known ? read_view_turn(known->file) : std::nullopt;
    // The application may have been faster.
    if (stored && (!is_running(stored->turn) || stored->turn.recovery)) return;
    auto told =
        ended_engine_turns(history, sessions_.engine_sessions().of(id), id, receipt.turn_id);
    DialogTurnData turn;
    if (stored) {
      // The stored turn is the base, and what the engine tells is worked into it. If the engine
      // tells nothing, the stored turn is still settled and written.
      turn = std::move(stored->turn);
      if (!told.empty()) take_over(turn, told.front());
    } else {
      // Without a stored turn, the engine's account is all there is. Internal sessions get no turn
      // from it.
      if (told.empty() || is_internal_session_id(id)) return;
      turn = std::move(told.front());
      turn.turn_index = next_index(turns, session_turn_files(directory, id));
    }
    settle_interrupted_turn(turn, receipt);
    appeared = places_->write(directory, turn, scope, StoredBy::daemon, &turns);
  }
  if (appeared) emit_session_created(events, *appeared);
}

void SessionTurns::settle_revert(const std::string& session_id, const SessionScope& scope,
                                 std::string_view next_turn) {
  const auto found = sessions_.find_directory(session_id, scope);
  // A first look without the lock, which spares the usual case from waiting. It is repeated under
  // the lock, since somebody else may settle the revert in between.
  if (!found || !staged_revert_boundary(*found / session_id)) return;
  const auto alone = places_->lock(session_id, sessions_.stored().directories.complete(scope));
  const fs::path &directory = alone.directory.path, session = directory / session_id;
  const auto boundary = staged_revert_boundary(session);
  if (!boundary) return;  // another window was faster

  std::vector<fs::path> hidden;
  std::set<std::string, std::less<>> gone;
  RetiredTurns retired = RetiredTurns::read(session);
  for (const std::string& name : session_turn_files(directory, session_id)) {
    const fs::path file = session_turns_dir(directory, session_id) / name;
    const auto view = read_view_turn(file);
    // A turn file that cannot be read goes by the index in its name. It is moved aside like the
    // others, but adds no id to either list.
    if ((view ? view->turn.turn_index : parse_turn_file_index(file).value()) < *boundary) continue;
    // The application may have stored that already.
    if (view && !next_turn.empty() && view->turn.turn_id == next_turn) continue;
    hidden.push_back(file);
    if (!view) continue;
    // Two kinds of ids: `gone` has those of the engine, to find where its history goes on, and
    // `retired` has the turns' own, which was_taken_back() looks up.
    gone.insert(engine_turn_id(view->turn));
    retired.add(view->turn.turn_id);
  }

  // The journal goes last, so that whoever is killed in between leaves the rest to the next.
  const CancelShield shield;
  const EngineSession engine = sessions_.engine_sessions().of(session_id);
  std::error_code missing;
  // On an error file_size() returns the largest possible number, which passes as more than zero,
  // so `missing` has to be checked too. An empty or absent history needs no new leaf.
  if (fs::file_size(engine.history(), missing) > 0 && !missing) {
    const auto leaf = leaf_before(SessionTree::open(engine.history(), {}), gone);
    if (leaf) go_on_from(*leaf, engine);
  }
  // The ids were read from the turn files, so they have to be on disk before those files move. A
  // later run that finds some of the files gone could not collect them again.
  write_json_file(RetiredTurns::path(session), retired);
  if (auto metadata = sessions_.stored().metadata.read(directory, session_id)) {
    go_back_to(*metadata, read_all_session_turns(directory, session_id), unix_milliseconds());
    sessions_.stored().metadata.write(directory, *metadata);
  }
  // A fresh name each time, as a later revert may set aside turns with the same file names, and a
  // rename could replace the earlier ones.
  const fs::path aside = session / ("taken-back-" + new_hex_id());
  fs::create_directory(aside);
  for (const fs::path& file : hidden) fs::rename(file, aside / file.filename());
  const fs::path journal = revert_journal(session);
  fs::rename(journal, aside / journal.filename());
}

bool SessionTurns::was_taken_back(const std::string& session_id, const SessionScope& scope,
                                  const std::string& turn_id) {
  const auto directory = sessions_.find_directory(session_id, scope);
  // Being on the list is not enough: a turn that was taken back and is stored again under the same
  // id counts as present.
  return directory && RetiredTurns::read(*directory / session_id).contains(turn_id) &&
         !find_turn(keeper_->read_outlines(*directory, session_id), turn_id);
}

SessionTurns::Place SessionTurns::place_of(const std::string& session_id, const SessionScope& scope,
                                           const std::string& turn_id) {
  const auto directory = sessions_.find_directory(session_id, scope);
  if (!directory) return {};
  const auto outlines = keeper_->read_outlines(*directory, session_id);
  if (const ViewTurn* found = find_turn(outlines, turn_id)) {
    return {found->turn.turn_index, found->turn};
  }
  // The place is worked out but not reserved, since no lock is held here. A session that does not
  // exist gives index 0 and no turn.
  return {next_index(outlines, session_turn_files(*directory, session_id)), std::nullopt};
}

std::vector<DialogTurnData> SessionTurns::load(const std::string& session_id,
                                               const SessionScope& scope,
                                               std::optional<std::uint64_t> limit) {
  const auto directory = sessions_.find_directory(session_id, scope);
  if (!directory) return {};
  auto turns = keeper_->read_whole(*directory, session_id, limit);
  // Shortens only the copy in memory that is returned. Who needs full tool results calls
  // load_whole().
  compact_tool_results_for_session_view(turns);
  return turns;
}

std::vector<DialogTurnData> SessionTurns::load_whole(const std::string& session_id,
                                                     const SessionScope& scope) {
  const auto directory = sessions_.find_directory(session_id, scope);
  return directory ? keeper_->read_whole(*directory, session_id) : std::vector<DialogTurnData>();
}

bool SessionTurns::end_left_turns(const SessionCatalog& listed) {
  bool any = false;
  for (const SessionRecord& it : listed.sessions) {
    attempt<Failure>("sessions", "", [&] {
      // The keeper is called for each session, even once `any` is true, since |= does not
      // short-circuit as || would. A Failure ends only the step for its own session.
      any |= keeper_->end_left_turn(listed.directory_of(it->session_id), *it);
    });
  }
  return any;
}

std::optional<SessionViewWindow> SessionTurns::load_window(const std::string& session_id,
                                                           const SessionScope& scope,
                                                           const TurnSelection& selection) {
  const auto directory = sessions_.find_directory(session_id, scope);
  if (!directory) return std::nullopt;
  // First, since this may settle what the metadata say.
  auto outlines = keeper_->read_outlines(*directory, session_id);
  auto session = sessions_.find_metadata(session_id, scope);
  if (!session) return std::nullopt;
  keeper_->add_engine_story(*directory, *session, outlines);

  std::vector<DialogTurnData> turns;
  // Only the turns are moved out. The outlines keep their file paths, which are needed below.
  for (ViewTurn& outline : outlines) turns.push_back(std::move(outline.turn));
  auto window = view_window(*std::move(session), std::move(turns), selection);
  std::vector<ViewTurn> shown;
  for (std::size_t at = 0; at < window.turns.size(); ++at) {
    // The window counts from its own start: with window.start 10, its first turn belongs to
    // outlines[10]. This holds only while `turns` has the order of `outlines`.
    shown.push_back({std::move(window.turns[at]), std::move(outlines[window.start + at].file), {}});
  }
  read_whole_turns(shown);
  // Puts the turns, now read whole, back into the places they came from. The tool results came
  // with them, so they are shortened only after this.
  std::ranges::transform(shown, window.turns.begin(),
                         [](ViewTurn& it) { return std::move(it.turn); });
  compact_tool_results_for_session_view(window.turns);
  return window;
}

}  // namespace brask
