// How the SessionStore saves and reads turns.
#include <algorithm>
#include <array>
#include <chrono>
#include <ranges>
#include <set>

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

// A record may name anything as the parent, a room as well.
bool can_name_session(const std::string& id) try {
  validate_session_id(id);
  return true;
} catch (const Failure&) {
  return false;
}

bool is_running(const DialogTurnData& turn) { return turn.status == TurnStatus::inprogress; }

const ViewTurn* find_turn(const std::vector<ViewTurn>& turns, const std::string& turn_id) {
  const auto found = std::find_if(turns.rbegin(), turns.rend(), [&](const ViewTurn& it) {
    return engine_turn_id(it.turn) == turn_id;
  });
  return found == turns.rend() ? nullptr : &*found;
}

// Behind `turns`, and the files that can't be read: these keep their places.
std::uint64_t next_index(const std::vector<ViewTurn>& turns,
                         const std::vector<std::string>& files) {
  const std::uint64_t next = turns.empty() ? 0 : turns.back().turn.turn_index + 1;
  return files.empty() ? next : std::max(next, parse_turn_file_index(files.back()).value_or(0) + 1);
}

// Earlier versions have stored a turn at two places now and then, and the window has saved the
// later one.
std::vector<const ViewTurn*> doubles_in(const std::vector<ViewTurn>& turns) {
  std::set<std::string_view> seen;
  std::vector<const ViewTurn*> doubles;
  for (const ViewTurn& it : turns | std::views::reverse) {
    if (!it.turn.turn_id.empty() && !seen.insert(it.turn.turn_id).second) doubles.push_back(&it);
  }
  return doubles;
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
  validate_session_id(turn.session_id);
  const auto directory = find_directory(turn.session_id, scope);
  if (!directory) throw Failure("Session metadata not found: " + turn.session_id);
  const auto alone = lock_for_writing(*directory, turn.session_id);
  const auto boundary = staged_revert_boundary(*directory / turn.session_id);
  if (boundary && turn.turn_index >= *boundary) {
    throw Failure("Cannot persist a Turn over the staged Session suffix: session_id=" +
                  turn.session_id + ", turn_index=" + std::to_string(turn.turn_index) +
                  ", boundary_turn=" + std::to_string(*boundary));
  }
  write_turn(*directory, turn, scope, StoredBy::daemon);
}

// Whoever else has the session open for writing is done in a moment.
SessionStore::Alone SessionStore::lock_for_writing(const fs::path& directory,
                                                   const std::string& session_id) {
  constexpr auto kPatience = std::chrono::seconds(2);
  constexpr auto kMoment = std::chrono::milliseconds(20);
  for (const Deadline last = after(kPatience);; sleep_for(kMoment)) {
    auto lock = metadata_.lock(directory);
    if (auto session = try_lock_session(directory, session_id)) {
      return {std::move(lock), *std::move(session)};
    }
    if (Clock::now() >= last) {
      throw Failure("Session is already open for writing: " + session_id);
    }
  }
}

std::uint64_t SessionStore::begin_turn(DialogTurnData turn, const SessionTree& history,
                                       SessionScope scope, const EventBus& events) {
  const std::string id = turn.session_id;
  validate_session_id(id);
  scope = directories_.complete(std::move(scope));
  const fs::path directory = directory_to_save(id, scope);
  std::optional<SessionMetadata> appeared;
  {
    const auto alone = lock_for_writing(directory, id);
    if (staged_revert_boundary(directory / id)) {
      throw Failure("Turns of " + id + " are being taken back");
    }
    auto turns = outlines_.read(directory, id);
    settle_turns(directory, id, turns, &alone);
    const std::string last = last_turn_of(history);
    if (!last.empty() && !find_turn(turns, last)) {
      appeared = write_engine_turns(directory, id, scope,
                                    ended_engine_turns(history, engine_sessions_ / id, id), turns);
    }
    const ViewTurn* const known = find_turn(turns, turn.turn_id);
    fs::path file = known ? known->file : fs::path();
    std::uint64_t place = known ? known->turn.turn_index : 0;
    if (known && is_running(known->turn) && known != &turns.back()) {
      // It was saved while it waited, and others went first.
      place = next_index(turns, session_turn_files(directory, id));
      file = session_turn_path(directory, id, place);
      fs::rename(known->file, file);
    }
    auto stored = known ? read_view_turn(file) : std::nullopt;
    if (stored) {
      const bool has_ended = !is_running(stored->turn);
      turn = std::move(stored->turn);
      turn.turn_index = place;
      turn.status = TurnStatus::inprogress;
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
      turn.turn_index = latest.turn_index + (is_running(latest) ? 0 : 1);
    }
    if (auto session = write_turn(directory, turn, scope, StoredBy::daemon, &turns)) {
      appeared = std::move(session);
    }
  }
  if (appeared) emit_session_created(events, *appeared);
  return turn.turn_index;
}

void SessionStore::end_turn(const TurnReceipt& receipt, const SessionTree& history,
                            const SessionScope& scope, const EventBus& events) {
  const std::string& id = receipt.session_id;
  const auto directory = find_directory(id, scope);
  if (!directory) return;
  std::optional<SessionMetadata> appeared;
  {
    const auto alone = lock_for_writing(*directory, id);
    if (staged_revert_boundary(*directory / id)) return;
    const auto turns = outlines_.read(*directory, id);
    const ViewTurn* const known = find_turn(turns, receipt.turn_id);
    auto stored = known ? read_view_turn(known->file) : std::nullopt;
    // The application may have been faster.
    if (stored && (!is_running(stored->turn) || stored->turn.recovery)) return;
    auto told = ended_engine_turns(history, engine_sessions_ / id, id, receipt.turn_id);
    DialogTurnData turn;
    if (stored) {
      turn = std::move(stored->turn);
      if (!told.empty()) take_over(turn, told.front());
    } else {
      if (told.empty() || is_internal_session_id(id)) return;
      turn = std::move(told.front());
      turn.turn_index = next_index(turns, session_turn_files(*directory, id));
    }
    settle_interrupted_turn(turn, receipt);
    appeared = write_turn(*directory, turn, scope, StoredBy::daemon, &turns);
  }
  if (appeared) emit_session_created(events, *appeared);
}

SessionStore::TurnPlace SessionStore::place_of_turn(const std::string& session_id,
                                                    const SessionScope& scope,
                                                    const std::string& turn_id) {
  const auto directory = find_directory(session_id, scope);
  if (!directory) return {};
  store_missing_turns(*directory, session_id);
  auto outlines = outlines_.read(*directory, session_id);
  settle_turns(*directory, session_id, outlines);
  const auto found =
      std::ranges::find(outlines, turn_id, [](const ViewTurn& it) { return it.turn.turn_id; });
  if (found != outlines.end()) return {found->turn.turn_index, std::move(found->turn)};
  return {next_index(outlines, session_turn_files(*directory, session_id)), std::nullopt};
}

// A turn is its id, and stays where it is. A new one gets the place that it names, if that is free,
// and else one behind all others: nobody's words are written over. Gives what the turn replaces.
std::optional<ViewTurn> SessionStore::take_place(const fs::path& directory, DialogTurnData& turn,
                                                 const std::vector<ViewTurn>* known) {
  auto there = read_view_turn(session_turn_path(directory, turn.session_id, turn.turn_index));
  if (there && there->turn.turn_id == turn.turn_id) return there;
  const auto read = known ? std::vector<ViewTurn>() : outlines_.read(directory, turn.session_id);
  const std::vector<ViewTurn>& turns = known ? *known : read;
  if (const ViewTurn* const stored = find_turn(turns, turn.turn_id)) {
    turn.turn_index = stored->turn.turn_index;
    return read_view_turn(stored->file);
  }
  // The application doesn't know the id of a turn before that has begun, and may have saved it
  // under another one.
  const std::string_view said = trim(turn.user_message.content);
  if (there && is_running(there->turn) && there->persistence_writer == writer_.id() &&
      !is_alive_(turn.session_id, there->turn.turn_id) && !said.empty() &&
      said == trim(there->turn.user_message.content)) {
    return there;
  }
  const auto files = session_turn_files(directory, turn.session_id);
  const bool is_taken = std::ranges::any_of(
      files, [&](const auto& file) { return parse_turn_file_index(file) == turn.turn_index; });
  if (is_taken) turn.turn_index = next_index(turns, files);
  return std::nullopt;
}

// Gives the metadata when users may see the session for the first time now.
std::optional<SessionMetadata> SessionStore::write_turn(const fs::path& directory,
                                                        DialogTurnData& turn,
                                                        const SessionScope& scope, StoredBy by,
                                                        const std::vector<ViewTurn>* known) {
  const auto relationship = child_relationship(turn.user_message);
  auto session = metadata_.read(directory, turn.session_id);
  if (!session && deletions_.has(turn.session_id, turn.timestamp)) return std::nullopt;
  const auto replaced = take_place(directory, turn, known);
  const bool is_known = replaced && engine_turn_id(replaced->turn) == turn.turn_id;
  const bool has_ended = is_known && !is_running(replaced->turn);
  const bool runs = is_alive_(turn.session_id, turn.turn_id);
  // The user has taken it back, and a window hasn't heard of it.
  if (!is_known && !runs &&
      RetiredTurns::read(directory / turn.session_id).contains(turn.turn_id)) {
    return std::nullopt;
  }

  std::optional<std::string> writer;
  std::optional<TurnReceipt> receipt;
  const bool lacks_end = turn.end_time.value_or(0) == 0;
  if (is_running(turn) || (turn.status == TurnStatus::completed && lacks_end)) {
    receipt = read_turn_receipt(engine_sessions_ / turn.session_id, turn.session_id, turn.turn_id);
  }
  if (is_running(turn)) {
    if (has_ended && (receipt || !runs)) return std::nullopt;
    if (receipt) {
      settle_interrupted_turn(turn, receipt);
    } else {
      writer = writer_.sign_in(directories_.turn_writers(directory));
    }
  } else if (turn.status == TurnStatus::completed && lacks_end) {
    turn.end_time.reset();
    if (has_ended && replaced->turn.status == TurnStatus::completed) {
      turn.end_time = replaced->turn.end_time;
    }
    if (!turn.end_time && receipt) turn.end_time = receipt->ended_at_ms;
  }
  if (turn.end_time) turn.end_time = std::max(*turn.end_time, turn.start_time);
  if (is_known) restore_shown_results(turn, replaced->turn);
  const bool is_draft =
      by == StoredBy::daemon && !is_external_turn(turn) && (!is_known || replaced->is_draft);
  write_session_turn(directory, turn, std::move(writer), is_draft);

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
  if (replaced && replaced->is_draft) replace_title(*session, replaced->turn, turn);
  const std::uint64_t active = std::max(now, turn.timestamp);
  if (!refresh_from_turn(*session, directory, turn, replaced ? &replaced->turn : nullptr, active)) {
    refresh_from_turns(*session, read_all_session_turns(directory, turn.session_id), active);
  }
  if (turn.agent_type && turn.kind == DialogTurnKind::user_dialog) {
    session->last_user_dialog_agent_type = session->last_submitted_agent_type = turn.agent_type;
  }
  if (by == StoredBy::application) {
    if (!is_running(turn)) take_back_mark(*session, turn);
  } else if (is_draft || is_external_turn(turn)) {
    mark_unread(*session, turn, latest_before);
  }
  metadata_.write(directory, *session);
  return appears ? session : std::nullopt;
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
  if (find_turn(outlines_.read(directory, session_id), last)) return;
  auto told = read_engine_turns(engine_sessions_ / session_id, session_id);
  const auto lock = metadata_.lock(directory);
  const auto alone = try_lock_session(directory, session_id);
  if (!alone || staged_revert_boundary(directory / session_id)) return;
  auto known = outlines_.read(directory, session_id);
  write_engine_turns(directory, session_id, {}, std::move(told), known);
} catch (const std::exception& error) {
  log_warning("sessions", "What was said in " + session_id +
                              " while no window was open isn't shown: " + error.what());
}

std::optional<SessionMetadata> SessionStore::write_engine_turns(const fs::path& directory,
                                                                const std::string& session_id,
                                                                const SessionScope& scope,
                                                                std::vector<EngineTurn> told,
                                                                std::vector<ViewTurn>& known) {
  const auto last_known = std::find_if(told.rbegin(), told.rend(), [&](const EngineTurn& turn) {
    return find_turn(known, turn.turn_id) != nullptr;
  });
  std::uint64_t index = next_index(known, session_turn_files(directory, session_id));
  std::optional<SessionMetadata> appeared;
  for (auto next = last_known.base(); next != told.end(); ++next) {
    if (is_running(*next)) break;
    DialogTurnData turn = std::move(*next);
    turn.turn_index = index++;
    if (auto session = write_turn(directory, turn, scope, StoredBy::daemon, &known)) {
      appeared = std::move(session);
    }
    fs::path file = session_turn_path(directory, session_id, turn.turn_index);
    if (fs::exists(file)) known.push_back({std::move(turn), std::move(file), {}, true});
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
  if (find_turn(turns, unsent->turn_id)) return;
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
  if (const auto session = metadata_.read(directory, session_id)) {
    show_unsent_turn(*session, stored);
  }
  std::vector<DialogTurnData> turns;
  for (ViewTurn& view : stored) turns.push_back(std::move(view.turn));
  return turns;
}

// Settles what was left unfinished, and tells the metadata. These may also lack turns: who wrote
// them has died before he could say so. Where nothing can be written, the turns can still be read.
void SessionStore::settle_turns(const fs::path& directory, const std::string& session_id,
                                std::vector<ViewTurn>& turns, const Alone* alone) try {
  std::optional<MetadataFiles::Lock> lock;
  std::optional<FileLock> session_lock;
  // Whether nobody else writes the turns.
  const auto lock_all = [&] {
    if (!alone && !lock) {
      lock.emplace(metadata_.lock(directory));
      session_lock = try_lock_session(directory, session_id);
    }
    return alone || session_lock;
  };
  const auto unfinished = [](const auto& it) { return it.status == TurnStatus::inprogress; };
  const fs::path revert = directory / session_id / "session-revert.json";
  if (const auto doubles = doubles_in(turns);
      !doubles.empty() && lock_all() && !fs::exists(revert)) {
    for (const ViewTurn* it : doubles) fs::remove(it->file);
    std::erase_if(turns, [](const ViewTurn& it) { return !fs::exists(it.file); });
  }
  auto session = metadata_.read(directory, session_id);
  const bool last_unfinished = session && session->last_turn && unfinished(*session->last_turn);
  const bool miscounted = session && session->turn_count != turns.size() && !fs::exists(revert);
  if (turns.empty() ||
      !(last_unfinished || miscounted || std::ranges::any_of(turns, unfinished, &ViewTurn::turn))) {
    return;
  }
  const bool is_locked = lock_all();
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
  const bool may_be_unread =
      turns.back().is_draft && (last_unfinished || unfinished(turns.back().turn));
  const std::uint64_t current = turns.back().turn.turn_index;
  repair.end_interrupted(session_id, turns, current, is_locked);
  session = metadata_.read(directory, session_id);
  if (!session) return;
  const auto latest_before = session->last_turn;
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
  if (!changed) return;
  *session = from_json<SessionMetadata>(metadata);
  if (may_be_unread) mark_unread(*session, turns.back().turn, latest_before);
  metadata_.write(directory, *session);
} catch (const std::exception& error) {
  log_warning("sessions", "History of " + session_id + " not repaired: " + error.what());
}

}  // namespace brask
