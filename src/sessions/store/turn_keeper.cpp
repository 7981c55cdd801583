#include "sessions/store/turn_keeper.h"

#include <algorithm>

#include "agent/turn/turn_lock.h"
#include "base/files/atomic_write_json.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "sessions/records/external_binding.h"
#include "sessions/records/session_id.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/turn_repair.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A record may name anything as the parent, a room as well.
bool can_name_session(const std::string& id) try {
  validate_session_id(id);
  return true;
} catch (const Failure&) {
  return false;
}

bool is_at_work(const SessionMetadata& session) {
  return session.last_turn && session.last_turn->status == TurnStatus::inprogress;
}

// Whether it says that it is at work on a turn which isn't running.
bool says_too_much(const SessionMetadata& session, const std::vector<ViewTurn>& turns) {
  if (!is_at_work(session)) return false;
  const ViewTurn* const last = find_turn(turns, session.last_turn->turn_id);
  return !last || !is_running(last->turn);
}

}  // namespace

// The last turn that the engine's history has, unless this process is at work on it.
std::string TurnKeeper::last_told(const SessionMetadata& session) try {
  const std::string& id = session.session_id;
  if (is_internal_session_id(id)) return "";
  const std::string last = story_of(session)->last_turn;
  return last.empty() || places_.is_alive(id, last) ? "" : last;
} catch (const Failure& unreadable) {  // that costs no turn which is stored
  log_warning("sessions", unreadable.what());
  return "";
}

std::shared_ptr<const EngineStory> TurnKeeper::story_of(const SessionMetadata& session) {
  EngineSession engine = sessions_.engine.of(session.session_id);
  const auto parent = session.parent_session_id();
  if (parent && can_name_session(*parent) && !fs::exists(engine.directory())) {
    engine = sessions_.engine.of(*parent).helper(session.session_id);
  }
  return stories_.get(
      session.session_id,
      {json_file_stamp(engine.history()), json_file_stamp(SessionMeta::path(engine))},
      [&] { return std::make_shared<const EngineStory>(EngineStory::read(engine)); });
}

// It gets its place when somebody speaks there again. Until then the user would miss his words.
void TurnKeeper::show_unsent_turn(const SessionMetadata& session,
                                  std::vector<ViewTurn>& turns) const {
  auto unsent = unsent_turn(session);
  if (!unsent || places_.is_alive(session.session_id, unsent->turn_id)) return;
  if (find_turn(turns, unsent->turn_id)) return;
  if (!turns.empty()) {
    unsent->turn_index = std::max(unsent->turn_index, turns.back().turn.turn_index + 1);
  }
  turns.push_back({*std::move(unsent), {}, {}});
}

std::vector<DialogTurnData> TurnKeeper::read_whole(const fs::path& directory,
                                                   const std::string& session_id,
                                                   std::optional<std::uint64_t> limit) {
  auto stored = read_outlines(directory, session_id);
  attempt<Failure>("sessions", "", [&] {
    if (const auto session = sessions_.metadata.read(directory, session_id)) {
      show_unsent_turn(*session, stored);
      story_of(*session)->hide_left(stored);
    }
  });  // that costs no turn which is stored
  const std::size_t count = std::min<std::size_t>(limit.value_or(kEveryTurn), stored.size());
  stored.erase(stored.begin(), stored.end() - static_cast<std::ptrdiff_t>(count));
  read_whole_turns(stored);
  std::vector<DialogTurnData> turns;
  for (ViewTurn& view : stored) turns.push_back(std::move(view.turn));
  return turns;
}

std::vector<ViewTurn> TurnKeeper::read_outlines(const fs::path& directory,
                                                const std::string& session_id) {
  auto turns = places_.outlines(directory, session_id);
  attempt("sessions", "History of " + session_id + " not repaired", [&] {
    catch_up(directory, session_id, turns, nullptr);
  });  // where nothing can be written, they can still be read
  return turns;
}

// Reads all that is stored of them, and how they have ended.
void TurnKeeper::read_open_turns(const EngineSession& engine, const std::string& session_id,
                                 std::vector<ViewTurn>& turns, OpenTurns& open) {
  for (ViewTurn& it : turns) {
    const auto known = open.find(it.turn.turn_id);
    if (known == open.end() || known->second.worker == OpenTurn::Worker::alive) continue;
    auto file =
        fs::is_regular_file(fs::symlink_status(it.file)) ? read_turn_file(it.file) : std::nullopt;
    if (!file || file->schema_version > 2) {  // a later version may know more of it
      open.erase(known);
      continue;
    }
    it.turn = std::move(file->turn);
    known->second.receipt = read_turn_receipt(engine, session_id, it.turn.turn_id);
  }
}

// Whoever has written the turns may have died before he could tell their end, store all of them, or
// bring the metadata up to date.
std::optional<SessionMetadata> TurnKeeper::catch_up(const fs::path& directory,
                                                    const std::string& session_id,
                                                    std::vector<ViewTurn>& turns,
                                                    const Beginning* next) {
  const auto session = sessions_.metadata.read(directory, session_id);
  const fs::path revert = revert_journal(directory / session_id);
  const bool is_reverting = fs::exists(revert);
  const std::string last = is_reverting ? ""
                           : next       ? last_turn_of(next->history)
                           : session    ? last_told(*session)
                                        : "";
  const bool lacks_last = !last.empty() && !find_turn(turns, last);
  if (turns.empty() && !lacks_last) return std::nullopt;
  const bool is_behind = session && (says_too_much(*session, turns) ||
                                     (!is_reverting && session->turn_count != turns.size()));
  // Nobody waits for the locks who only looks at a chat that is at work.
  if (!lacks_last && !is_behind &&
      are_merged(turns, places_.open_turns(directory, session_id, turns))) {
    return std::nullopt;
  }

  std::optional<MetadataFiles::Lock> lock;
  std::optional<FileLock> session_lock;
  if (!next) {
    lock.emplace(sessions_.metadata.lock(directory));
    session_lock = try_lock_session(directory, session_id);
    turns = places_.outlines(directory, session_id);
  }
  // A journal that a dead process has left behind keeps no turn from its end.
  const bool may_write = (next || session_lock) && (!is_reverting || places_.is_older(revert));
  if (!may_write && !is_reverting) return std::nullopt;  // somebody else is at work there
  OpenTurns open = places_.open_turns(directory, session_id, turns);
  std::vector<EngineTurn> told;
  std::optional<std::uint64_t> place;
  if (may_write) {
    const EngineSession engine = sessions_.engine.of(session_id);
    read_open_turns(engine, session_id, turns, open);
    told = next ? ended_engine_turns(next->history, engine, session_id)
                : read_engine_turns(engine, session_id);
    if (lacks_last) place = next_index(turns, session_turn_files(directory, session_id));
  }
  MergedTurns merged = merge_turns(std::move(turns), open, std::move(told), place);
  turns = std::move(merged.turns);
  if (may_write) {
    for (const fs::path& file : merged.doubles) fs::remove(file);
    for (const std::size_t at : merged.ended) {
      const StoredDialogTurnFile file{.is_draft = turns[at].is_draft, .turn = turns[at].turn};
      atomic_write_serialized(turns[at].file, write_record(file), {.mode = kOwnerOnly});
    }
  }
  catch_up_metadata(directory, session_id, turns, merged.ended);

  std::optional<SessionMetadata> appeared;
  for (DialogTurnData& turn : merged.added) {
    const SessionScope scope = next ? next->scope : SessionScope();
    if (auto shown = places_.write(directory, turn, scope, StoredBy::daemon, &turns))
      appeared = shown;
    fs::path file = session_turn_path(directory, session_id, turn.turn_index);
    if (fs::exists(file)) turns.push_back({std::move(turn), std::move(file), {}, true});
  }
  return appeared;
}

// `ended` are those of the turns that had no end.
void TurnKeeper::catch_up_metadata(const fs::path& directory, const std::string& session_id,
                                   const std::vector<ViewTurn>& turns,
                                   const std::vector<std::size_t>& ended) {
  auto session = sessions_.metadata.read(directory, session_id);
  if (!session || turns.empty()) return;
  const auto latest_before = session->last_turn;
  const bool has_news =
      is_at_work(*session) || (!ended.empty() && ended.back() + 1 == turns.size());
  bool changed = false;
  if (session->turn_count != turns.size() && !fs::exists(revert_journal(directory / session_id))) {
    refresh_from_turns(*session, read_all_session_turns(directory, session_id),
                       session->last_active_at);
    changed = true;
  }
  const auto is_external = [&](std::size_t at) { return is_external_turn(turns[at].turn); };
  if (std::ranges::any_of(ended, is_external)) {
    // The agent may have gone on when we were gone, and know what isn't stored here.
    session->set_custom("acpHistoryGap", true);
    changed = true;
  }
  for (const ViewTurn& it : turns) changed |= settle_last_turn(*session, it.turn);
  if (!changed) return;
  if (has_news && turns.back().is_draft) mark_unread(*session, turns.back().turn, latest_before);
  sessions_.metadata.write(directory, *session);
}

bool TurnKeeper::end_left_turn(const fs::path& directory, const SessionMetadata& session) {
  const std::string& id = session.session_id;
  if (!is_at_work(session) || places_.is_alive(id, session.last_turn->turn_id)) return false;
  if (has_turn(sessions_.engine.of(id))) return false;  // in another process
  read_outlines(directory, id);
  const auto now = sessions_.metadata.read(directory, id);
  return now && !is_at_work(*now);
}

void TurnKeeper::add_engine_story(const fs::path& directory, SessionMetadata& session,
                                  std::vector<ViewTurn>& turns) {
  story_of(session)->show(session, turns, staged_revert_boundary(directory / session.session_id));
  show_unsent_turn(session, turns);
}

}  // namespace brask
