// How the SessionStore saves and reads turns.
#include <algorithm>
#include <array>
#include <chrono>

#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/external_binding.h"
#include "sessions/records/session_id.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/retired_turns.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_title.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/tool_result_limits.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Of a session that a subagent works in, the first message says whose it is.
std::optional<SessionRelationship> child_relationship(const UserMessageData& message) {
  const Json* found = message.metadata ? message.metadata->find("sessionRelationship") : nullptr;
  if (!found || (*found)["kind"].text() != "subagent") return std::nullopt;
  try {
    return from_json<SessionRelationship>(*found);
  } catch (const JsonError& error) {
    throw Failure(std::string("Invalid child session relationship: ") + error.what());
  }
}

// Whether the turn may be saved as far as it has been taken back. One that runs again may, and once
// it is stored it's there again.
bool is_wanted(const fs::path& directory, const DialogTurnData& turn, bool is_alive) {
  return is_alive || !RetiredTurns::read(directory / turn.session_id).contains(turn.turn_id) ||
         find_stored_turn(directory, turn.session_id, turn.turn_id, turn.turn_index);
}

// A record may name anything as the parent, a room as well.
bool can_name_session(const std::string& id) try {
  validate_session_id(id);
  return true;
} catch (const Failure&) {
  return false;
}

bool is_same(const DialogTurnData& a, const DialogTurnData& b) {
  return a.session_id == b.session_id && a.turn_id == b.turn_id && a.turn_index == b.turn_index;
}

FileLock lock_session(const fs::path& directory, const std::string& session_id,
                      const std::string& what_fails) {
  auto lock = try_lock_session(directory, session_id);
  if (!lock) throw Failure(what_fails + ": session is already open for writing");
  return *std::move(lock);
}

}  // namespace

void SessionStore::save_turn(DialogTurnData turn, SessionScope scope, const EventBus& events) {
  validate_session_id(turn.session_id);
  if (is_blank(turn.turn_id)) throw Failure("turn_id cannot be empty");
  if (turn.timestamp == 0) turn.timestamp = unix_milliseconds();
  if (turn.start_time == 0) turn.start_time = turn.timestamp;
  scope = directories_.complete(std::move(scope));
  std::optional<SessionMetadata> appeared;
  {
    const auto [directory, lock] = lock_to_save(turn.session_id, scope);
    const auto session =
        lock_session(directory, turn.session_id, "Cannot lock turn for persistence");
    appeared = write_turn(directory, turn, scope, StoredBy::application);
  }
  if (appeared) emit_session_created(events, *appeared);
}

void SessionStore::save_external_turn(DialogTurnData turn, const SessionScope& scope) {
  constexpr auto kPatience = std::chrono::seconds(2);
  constexpr auto kMoment = std::chrono::milliseconds(20);
  validate_session_id(turn.session_id);
  const auto directory = find_directory(turn.session_id, scope);
  if (!directory) throw Failure("Session metadata not found: " + turn.session_id);
  for (const Deadline last = after(kPatience);; sleep_for(kMoment)) {
    const auto lock = metadata_.lock(*directory);
    const auto session = try_lock_session(*directory, turn.session_id);
    if (!session) {
      if (Clock::now() < last) continue;
      throw Failure("Session is already open for writing: " + turn.session_id);
    }
    const auto boundary = staged_revert_boundary(*directory / turn.session_id);
    if (boundary && turn.turn_index >= *boundary) {
      throw Failure("Cannot persist a Turn over the staged Session suffix: session_id=" +
                    turn.session_id + ", turn_index=" + std::to_string(turn.turn_index) +
                    ", boundary_turn=" + std::to_string(*boundary));
    }
    write_turn(*directory, turn, scope, StoredBy::daemon);
    return;
  }
}

SessionStore::TurnPlace SessionStore::place_of_turn(const std::string& session_id,
                                                    const SessionScope& scope,
                                                    const std::string& turn_id) {
  const auto directory = find_directory(session_id, scope);
  if (!directory) return {};
  auto outlines = outlines_.read(*directory, session_id);
  settle_turns(*directory, session_id, outlines);
  const auto found =
      std::ranges::find(outlines, turn_id, [](const ViewTurn& it) { return it.turn.turn_id; });
  if (found != outlines.end()) return {found->turn.turn_index, std::move(found->turn)};
  return {next_turn_index(*directory, session_id), std::nullopt};
}

std::uint64_t SessionStore::next_turn_index(const fs::path& directory,
                                            const std::string& session_id) {
  const auto outlines = outlines_.read(directory, session_id);
  const std::uint64_t next = outlines.empty() ? 0 : outlines.back().turn.turn_index + 1;
  // Those that can't be read keep their places.
  const auto files = session_turn_files(directory, session_id);
  return files.empty() ? next : std::max(next, parse_turn_file_index(files.back()).value_or(0) + 1);
}

// Gives the metadata when users may see the session for the first time now.
std::optional<SessionMetadata> SessionStore::write_turn(const fs::path& directory,
                                                        DialogTurnData& turn,
                                                        const SessionScope& scope, StoredBy by) {
  const auto relationship = child_relationship(turn.user_message);
  if (!is_wanted(directory, turn, is_alive_(turn.session_id, turn.turn_id))) return std::nullopt;
  if (deletions_.has(turn.session_id, turn.timestamp) &&
      !metadata_.read(directory, turn.session_id)) {
    return std::nullopt;
  }
  const auto completed_at = completion_of(turn);
  std::optional<DialogTurnData> replaced;
  bool readable = true;
  try {
    const fs::path path = session_turn_path(directory, turn.session_id, turn.turn_index);
    if (auto file = read_turn_file(path)) {
      replaced = std::move(file->turn);
    } else if (auto older =
                   find_stored_turn(directory, turn.session_id, turn.turn_id, turn.turn_index)) {
      replaced = std::move(older->turn);
    }
  } catch (const Failure&) {
    readable = false;
  }
  const bool known = replaced && is_same(*replaced, turn);
  // Its place has been given to another turn since.
  if (completed_at && replaced && !known) return std::nullopt;

  const auto has_ended = [&] {
    if (known) return replaced->status != TurnStatus::inprogress;
    const auto stored = find_stored_turn(directory, turn.session_id, turn.turn_id, turn.turn_index);
    return stored && stored->turn.status != TurnStatus::inprogress;
  };
  if (turn.status == TurnStatus::inprogress &&
      (completed_at || !is_alive_(turn.session_id, turn.turn_id)) && has_ended()) {
    return std::nullopt;
  }

  std::optional<std::string> writer;
  if (turn.status == TurnStatus::inprogress) {
    if (completed_at) {
      turn.status = TurnStatus::completed;
    } else {
      writer = writer_.sign_in(directories_.turn_writers(directory));
    }
  }
  if (turn.status == TurnStatus::completed && turn.end_time.value_or(0) == 0) {
    turn.end_time.reset();
    if (known && replaced->status == TurnStatus::completed) turn.end_time = replaced->end_time;
    if (!turn.end_time && completed_at) turn.end_time = std::max(*completed_at, turn.start_time);
  }
  if (known) restore_shown_results(turn, *replaced);
  auto session = metadata_.read(directory, turn.session_id);
  write_session_turn(directory, turn, std::move(writer));

  const bool appears = !session || session->is_unpublished_draft();
  const auto latest_before = session ? session->last_turn : std::nullopt;
  const std::uint64_t now = unix_milliseconds();
  if (!session) {
    session = {.session_id = turn.session_id,
               .session_name = std::string(kNewSessionTitle),
               .agent_type = turn.agent_type.value_or(SessionMetadata().agent_type),
               .created_at = std::min(turn.timestamp, now)};
    scope.fill(*session);
  }
  if (relationship) session->relationship = relationship;
  const std::uint64_t active = std::max(now, turn.timestamp);
  if (!readable ||
      !refresh_from_turn(*session, directory, turn, replaced ? &*replaced : nullptr, active)) {
    refresh_from_turns(*session, read_all_session_turns(directory, turn.session_id), active);
  }
  if (turn.agent_type && turn.kind == DialogTurnKind::user_dialog) {
    session->last_user_dialog_agent_type = session->last_submitted_agent_type = turn.agent_type;
  }
  if (by == StoredBy::daemon) mark_unread(*session, turn, latest_before);
  metadata_.write(directory, *session);
  return appears ? session : std::nullopt;
}

std::optional<std::uint64_t> SessionStore::completion_of(const DialogTurnData& turn) const {
  const auto completions = completions_.lock();
  const auto found = std::ranges::find_if(*completions, [&](const Completion& it) {
    return it.turn_id == turn.turn_id && it.session_id == turn.session_id;
  });
  return found == completions->end() ? std::nullopt : std::optional(found->at);
}

void SessionStore::complete_native_turn(const SessionScope& scope, const std::string& session_id,
                                        const std::string& turn_id, std::uint64_t turn_index,
                                        std::uint64_t completed_at_ms, const EventBus& events) {
  validate_session_id(session_id);
  const SessionScope place = directories_.complete(scope);
  const fs::path directory = directory_to_save(session_id, place);
  {
    constexpr std::size_t kMostCompletions = 1024;
    const auto completions = completions_.lock();
    completions->push_back({session_id, turn_id, completed_at_ms});
    if (completions->size() > kMostCompletions) completions->pop_front();
  }
  const fs::path path = session_turn_path(directory, session_id, turn_index);
  std::vector<DialogTurnData> known;
  if (!is_internal_session_id(session_id) && !fs::exists(path)) {
    known = read_engine_turns(engine_sessions_ / session_id, session_id);
  }
  auto lock = std::optional(metadata_.lock(directory));
  if (!fs::exists(path)) {
    const auto appeared = write_engine_turns(directory, session_id, place, std::move(known));
    lock.reset();
    if (appeared) emit_session_created(events, *appeared);
    return;
  }
  const auto session_lock = lock_session(directory, session_id, "Cannot lock native turn");
  const auto file = read_turn_file(path);
  const bool ours = file && file->schema_version <= 2 && file->turn.session_id == session_id &&
                    file->turn.turn_id == turn_id && file->turn.turn_index == turn_index &&
                    file->persistence_writer.value_or(writer_.id()) == writer_.id();
  if (!ours || file->turn.recovery || fs::exists(directory / session_id / "session-revert.json") ||
      (file->turn.status != TurnStatus::inprogress && file->turn.status != TurnStatus::completed)) {
    return;
  }
  DialogTurnData turn = file->turn;
  turn.status = TurnStatus::completed;
  if (turn.end_time.value_or(0) == 0) turn.end_time = std::max(turn.start_time, completed_at_ms);
  write_session_turn(directory, turn);
  auto session = metadata_.read(directory, session_id);
  if (session && refresh_from_turn(*session, directory, turn, &file->turn, *turn.end_time)) {
    metadata_.write(directory, *session);
  }
}

void SessionStore::store_missing_turns(const fs::path& directory,
                                       const std::string& session_id) try {
  const auto session = metadata_.read(directory, session_id);
  if (!session || is_internal_session_id(session_id)) return;
  if (staged_revert_boundary(directory / session_id)) return;
  const std::string last = story_of(*session)->last_turn;
  if (last.empty() || is_alive_(session_id, last)) return;
  // Mostly the metadata tell where it is stored, and nobody has to look at all the others.
  const auto& noted = session->last_turn;
  if (noted && noted->turn_id == last &&
      fs::exists(session_turn_path(directory, session_id, noted->turn_index))) {
    return;
  }
  const auto is_last = [&](const ViewTurn& it) { return engine_turn_id(it.turn) == last; };
  if (std::ranges::any_of(outlines_.read(directory, session_id), is_last)) return;
  auto known = read_engine_turns(engine_sessions_ / session_id, session_id);
  const auto lock = metadata_.lock(directory);
  write_engine_turns(directory, session_id, {}, std::move(known));
} catch (const std::exception& error) {
  log_warning("sessions", "What was said in " + session_id +
                              " while no window was open isn't shown: " + error.what());
}

std::optional<SessionMetadata> SessionStore::write_engine_turns(const fs::path& directory,
                                                                const std::string& session_id,
                                                                const SessionScope& scope,
                                                                std::vector<DialogTurnData> turns) {
  if (turns.empty()) return std::nullopt;
  const auto session_lock = try_lock_session(directory, session_id);
  if (!session_lock || staged_revert_boundary(directory / session_id)) return std::nullopt;
  const auto stored = outlines_.read(directory, session_id);
  const auto is_stored = [&](const DialogTurnData& turn) {
    const auto id = [](const ViewTurn& it) { return engine_turn_id(it.turn); };
    return std::ranges::find(stored, turn.turn_id, id) != stored.end();
  };
  const auto last_stored = std::find_if(turns.rbegin(), turns.rend(), is_stored);
  std::uint64_t index = next_turn_index(directory, session_id);
  std::optional<SessionMetadata> appeared;
  for (auto turn = last_stored.base(); turn != turns.end(); ++turn) {
    if (turn->status == TurnStatus::inprogress) break;
    turn->turn_index = index++;
    if (auto session = write_turn(directory, *turn, scope, StoredBy::daemon)) {
      appeared = std::move(session);
    }
  }
  return appeared;
}

std::vector<DialogTurnData> SessionStore::load_turns(const std::string& session_id,
                                                     const SessionScope& scope,
                                                     std::optional<std::uint64_t> limit) {
  const auto directory = find_directory(session_id, scope);
  if (!directory) return {};
  auto turns = read_turns(*directory, session_id);
  if (limit && *limit < turns.size()) {
    turns.erase(turns.begin(), turns.end() - static_cast<std::ptrdiff_t>(*limit));
  }
  compact_tool_results_for_session_view(turns);
  return turns;
}

std::vector<DialogTurnData> SessionStore::load_whole_turns(const std::string& session_id,
                                                           const SessionScope& scope) {
  const auto directory = find_directory(session_id, scope);
  return directory ? read_turns(*directory, session_id) : std::vector<DialogTurnData>();
}

std::optional<SessionViewWindow> SessionStore::load_window(const std::string& session_id,
                                                           const SessionScope& scope,
                                                           const TurnSelection& selection) {
  const auto directory = find_directory(session_id, scope);
  if (!directory) return std::nullopt;
  store_missing_turns(*directory, session_id);
  auto outlines = outlines_.read(*directory, session_id);
  // First, since this may settle what the metadata say.
  settle_turns(*directory, session_id, outlines);
  auto session = find_metadata(session_id, scope);
  if (!session) return std::nullopt;
  story_of(*session)->show(*session, outlines, staged_revert_boundary(*directory / session_id));
  show_unsent_turn(*session, outlines);

  std::vector<DialogTurnData> turns;
  for (ViewTurn& outline : outlines) turns.push_back(std::move(outline.turn));
  auto window = view_window(*std::move(session), std::move(turns), selection);
  std::vector<ViewTurn> shown;
  for (std::size_t at = 0; at < window.turns.size(); ++at) {
    shown.push_back({std::move(window.turns[at]), std::move(outlines[window.start + at].file), {}});
  }
  read_whole_turns(shown);
  std::ranges::transform(shown, window.turns.begin(),
                         [](ViewTurn& it) { return std::move(it.turn); });
  compact_tool_results_for_session_view(window.turns);
  return window;
}

// It gets its place when somebody speaks there again. Until then the user would miss his words.
void SessionStore::show_unsent_turn(const SessionMetadata& session,
                                    std::vector<ViewTurn>& turns) const {
  auto unsent = unsent_turn(session);
  if (!unsent || is_alive_(session.session_id, unsent->turn_id)) return;
  const auto id = [](const ViewTurn& it) { return it.turn.turn_id; };
  if (std::ranges::find(turns, unsent->turn_id, id) != turns.end()) return;
  if (!turns.empty()) {
    unsent->turn_index = std::max(unsent->turn_index, turns.back().turn.turn_index + 1);
  }
  turns.push_back({*std::move(unsent), {}, {}});
}

std::shared_ptr<const EngineStory> SessionStore::story_of(const SessionMetadata& session) {
  fs::path directory = engine_sessions_ / session.session_id;
  const auto parent = session.parent_session_id();
  if (parent && can_name_session(*parent) && !fs::exists(directory)) {
    directory = engine_sessions_ / *parent / "subagents" / session.session_id;
  }
  const auto stamp_of = [&](const char* file) { return json_file_stamp(directory / file); };
  const std::array stamps = {stamp_of("session.jsonl"), stamp_of(".state/meta.json")};
  {
    const auto stories = stories_.lock();
    const KnownStory* known = stories->find(session.session_id);
    if (known && known->stamps == stamps) return known->story;
  }
  auto story = std::make_shared<const EngineStory>(EngineStory::read(directory));
  stories_.lock()->put(session.session_id, {stamps, story});
  return story;
}

std::vector<DialogTurnData> SessionStore::read_turns(const fs::path& directory,
                                                     const std::string& session_id) {
  store_missing_turns(directory, session_id);
  auto stored = read_session_turn_files(directory, session_id);
  settle_turns(directory, session_id, stored);
  std::vector<DialogTurnData> turns;
  for (ViewTurn& view : stored) turns.push_back(std::move(view.turn));
  return turns;
}

// Settles what was left unfinished, and tells the metadata. These may also lack turns: who wrote
// them has died before he could say so. Where nothing can be written, the turns can still be read.
void SessionStore::settle_turns(const fs::path& directory, const std::string& session_id,
                                std::vector<ViewTurn>& turns) try {
  const auto unfinished = [](const auto& it) { return it.status == TurnStatus::inprogress; };
  auto session = metadata_.read(directory, session_id);
  const bool last_unfinished = session && session->last_turn && unfinished(*session->last_turn);
  const bool miscounted = session && session->turn_count != turns.size() &&
                          !fs::exists(directory / session_id / "session-revert.json");
  if (turns.empty() ||
      !(last_unfinished || miscounted || std::ranges::any_of(turns, unfinished, &ViewTurn::turn))) {
    return;
  }
  const auto lock = metadata_.lock(directory);
  const HistoryRepair repair{.sessions = directory,
                             .turn_writers = directories_.turn_writers(directory),
                             .engine_sessions = engine_sessions_,
                             .start = start_,
                             .writer_id = writer_.id(),
                             .is_alive = is_alive_};
  const auto external = [&] {
    return std::ranges::count_if(turns, [&](const ViewTurn& it) {
      return unfinished(it.turn) && is_external_turn(it.turn);
    });
  };
  const auto running = external();
  const std::uint64_t current = turns.back().turn.turn_index;
  repair.settle_turns(session_id, turns, current);
  repair.show_interrupted(session_id, turns, current);
  session = metadata_.read(directory, session_id);
  if (!session) return;
  if (miscounted) {
    refresh_from_turns(*session, read_all_session_turns(directory, session_id),
                       session->last_active_at);
  }
  Json metadata = to_json(*session);
  bool changed = miscounted;
  if (external() < running) {
    // The agent may have gone on when we were gone, and know what isn't stored here.
    JsonObject custom = session->custom_members();
    custom.set("acpHistoryGap", true);
    metadata.set("customMetadata", std::move(custom));
    changed = true;
  }
  for (const ViewTurn& view : turns) changed |= settle_last_turn(metadata, view.turn);
  if (changed) metadata_.write(directory, from_json<SessionMetadata>(metadata));
} catch (const std::exception& error) {
  log_warning("sessions", "History of " + session_id + " not repaired: " + error.what());
}

}  // namespace brask
