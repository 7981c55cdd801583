#include "sessions/store/turn_keeper.h"

#include <algorithm>
#include <chrono>
#include <ranges>
#include <set>

#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/external_binding.h"
#include "sessions/records/session_id.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/retired_turns.h"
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

}  // namespace

bool is_running(const DialogTurnData& turn) { return turn.status == TurnStatus::inprogress; }

const ViewTurn* find_turn(const std::vector<ViewTurn>& turns, const std::string& turn_id) {
  const auto found = std::find_if(turns.rbegin(), turns.rend(), [&](const ViewTurn& it) {
    return engine_turn_id(it.turn) == turn_id;
  });
  return found == turns.rend() ? nullptr : &*found;
}

std::uint64_t next_index(const std::vector<ViewTurn>& turns,
                         const std::vector<std::string>& files) {
  const std::uint64_t next = turns.empty() ? 0 : turns.back().turn.turn_index + 1;
  return files.empty() ? next : std::max(next, parse_turn_file_index(files.back()).value_or(0) + 1);
}

TurnKeeper::Alone TurnKeeper::lock(const std::string& session_id, const SessionScope& scope) {
  constexpr auto kPatience = std::chrono::seconds(2);
  constexpr auto kMoment = std::chrono::milliseconds(20);
  for (const Deadline last = after(kPatience);; sleep_for(kMoment)) {
    auto directory = sessions_.lock_to_save(session_id, scope);
    if (auto session = try_lock_session(directory.path, session_id)) {
      return {std::move(directory), *std::move(session)};
    }
    if (Clock::now() >= last) {
      throw Failure("Session is already open for writing: " + session_id);
    }
  }
}

// A turn is its id, and stays where it is. A new one gets the place that it names, if that is free,
// and else one behind all others: nobody's words are written over. Gives what the turn replaces.
std::optional<ViewTurn> TurnKeeper::take_place(const fs::path& directory, DialogTurnData& turn,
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

std::optional<SessionMetadata> TurnKeeper::write(const fs::path& directory, DialogTurnData& turn,
                                                 const SessionScope& scope, StoredBy by,
                                                 const std::vector<ViewTurn>* known) {
  const auto relationship = child_relationship(turn.user_message);
  auto session = sessions_.metadata.read(directory, turn.session_id);
  if (!session && sessions_.deletions.has(turn.session_id, turn.timestamp)) return std::nullopt;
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
    receipt =
        read_turn_receipt(sessions_.engine.of(turn.session_id), turn.session_id, turn.turn_id);
  }
  if (is_running(turn)) {
    if (has_ended && (receipt || !runs)) return std::nullopt;
    if (receipt) {
      settle_interrupted_turn(turn, receipt);
    } else {
      writer = writer_.sign_in(sessions_.directories.turn_writers(directory));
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
  sessions_.metadata.write(directory, *session);
  return appears ? session : std::nullopt;
}

void TurnKeeper::store_missing(const fs::path& directory, const std::string& session_id) try {
  const auto session = sessions_.metadata.read(directory, session_id);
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
  auto told = read_engine_turns(sessions_.engine.of(session_id), session_id);
  const auto lock = sessions_.metadata.lock(directory);
  const auto alone = try_lock_session(directory, session_id);
  if (!alone || staged_revert_boundary(directory / session_id)) return;
  auto known = outlines_.read(directory, session_id);
  write_engine_turns(directory, session_id, {}, std::move(told), known);
} catch (const std::exception& error) {
  log_warning("sessions", "What was said in " + session_id +
                              " while no window was open isn't shown: " + error.what());
}

std::optional<SessionMetadata> TurnKeeper::write_engine_turns(const fs::path& directory,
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
    if (auto session = write(directory, turn, scope, StoredBy::daemon, &known)) {
      appeared = std::move(session);
    }
    fs::path file = session_turn_path(directory, session_id, turn.turn_index);
    if (fs::exists(file)) known.push_back({std::move(turn), std::move(file), {}, true});
  }
  return appeared;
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
  if (!unsent || is_alive_(session.session_id, unsent->turn_id)) return;
  if (find_turn(turns, unsent->turn_id)) return;
  if (!turns.empty()) {
    unsent->turn_index = std::max(unsent->turn_index, turns.back().turn.turn_index + 1);
  }
  turns.push_back({*std::move(unsent), {}, {}});
}

std::vector<DialogTurnData> TurnKeeper::read_whole(const fs::path& directory,
                                                   const std::string& session_id,
                                                   std::optional<std::uint64_t> limit) {
  store_missing(directory, session_id);
  auto stored = limit ? outlines_.read(directory, session_id)
                      : read_session_turn_files(directory, session_id);
  settle(directory, session_id, stored, nullptr);
  try {
    if (const auto session = sessions_.metadata.read(directory, session_id)) {
      show_unsent_turn(*session, stored);
    }
  } catch (const Failure& unreadable) {  // that costs no turn which is stored
    log_warning("sessions", unreadable.what());
  }
  if (limit) {
    const std::size_t left_out = stored.size() - std::min<std::size_t>(*limit, stored.size());
    stored.erase(stored.begin(), stored.begin() + static_cast<std::ptrdiff_t>(left_out));
    read_whole_turns(stored);
  }
  std::vector<DialogTurnData> turns;
  for (ViewTurn& view : stored) turns.push_back(std::move(view.turn));
  return turns;
}

// Settles what was left unfinished, and tells the metadata. These may also lack turns: who wrote
// them has died before he could say so. Where nothing can be written, the turns can still be read.
void TurnKeeper::settle(const fs::path& directory, const std::string& session_id,
                        std::vector<ViewTurn>& turns, const Alone* alone) try {
  std::optional<MetadataFiles::Lock> lock;
  std::optional<FileLock> session_lock;
  // Whether nobody else writes the turns.
  const auto lock_all = [&] {
    if (!alone && !lock) {
      lock.emplace(sessions_.metadata.lock(directory));
      session_lock = try_lock_session(directory, session_id);
    }
    return alone || session_lock;
  };
  const auto unfinished = [](const auto& it) { return it.status == TurnStatus::inprogress; };
  const fs::path revert = revert_journal(directory / session_id);
  if (const auto doubles = doubles_in(turns);
      !doubles.empty() && lock_all() && !fs::exists(revert)) {
    for (const ViewTurn* it : doubles) fs::remove(it->file);
    std::erase_if(turns, [](const ViewTurn& it) { return !fs::exists(it.file); });
  }
  auto session = sessions_.metadata.read(directory, session_id);
  const bool last_unfinished = session && session->last_turn && unfinished(*session->last_turn);
  const bool miscounted = session && session->turn_count != turns.size() && !fs::exists(revert);
  if (turns.empty() ||
      !(last_unfinished || miscounted || std::ranges::any_of(turns, unfinished, &ViewTurn::turn))) {
    return;
  }
  const HistoryRepair repair{.sessions = directory,
                             .turn_writers = sessions_.directories.turn_writers(directory),
                             .engine_sessions = sessions_.engine,
                             .start = start_,
                             .writer_id = writer_.id(),
                             .is_alive = is_alive_};
  const std::uint64_t current = turns.back().turn.turn_index;
  const ViewTurn* const last =
      last_unfinished ? find_turn(turns, session->last_turn->turn_id) : nullptr;
  // Nobody waits for the locks who only looks at a chat that is at work.
  const bool is_told = !last_unfinished || (last && unfinished(last->turn));
  if (is_told && !miscounted && !repair.finds_interrupted(session_id, turns, current)) return;
  const bool is_locked = lock_all();
  const auto external = [&] {
    return std::ranges::count_if(turns, [&](const ViewTurn& it) {
      return unfinished(it.turn) && is_external_turn(it.turn);
    });
  };
  const auto running = external();
  const bool may_be_unread =
      turns.back().is_draft && (last_unfinished || unfinished(turns.back().turn));
  repair.end_interrupted(session_id, turns, current, is_locked);
  session = sessions_.metadata.read(directory, session_id);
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
  sessions_.metadata.write(directory, *session);
} catch (const std::exception& error) {
  log_warning("sessions", "History of " + session_id + " not repaired: " + error.what());
}

std::vector<ViewTurn> TurnKeeper::read_outlines(const fs::path& directory,
                                                const std::string& session_id) {
  store_missing(directory, session_id);
  auto outlines = outlines_.read(directory, session_id);
  settle(directory, session_id, outlines, nullptr);
  return outlines;
}

bool TurnKeeper::end_left_turn(const fs::path& directory, const SessionMetadata& session) {
  const std::string& id = session.session_id;
  const auto runs = [](const SessionMetadata& it) {
    return it.last_turn && it.last_turn->status == TurnStatus::inprogress;
  };
  if (!runs(session) || is_alive_(id, session.last_turn->turn_id)) return false;
  const auto last = read_view_turn(session_turn_path(directory, id, session.last_turn->turn_index));
  const auto writer = last ? last->persistence_writer : std::nullopt;
  if (writer && (writer == writer_.id() ||
                 is_session_locked(sessions_.directories.turn_writers(directory), *writer))) {
    return false;
  }
  read_outlines(directory, id);
  const auto now = sessions_.metadata.read(directory, id);
  return now && !runs(*now);
}

void TurnKeeper::add_engine_story(const fs::path& directory, SessionMetadata& session,
                                  std::vector<ViewTurn>& turns) {
  story_of(session)->show(session, turns, staged_revert_boundary(directory / session.session_id));
  show_unsent_turn(session, turns);
}

}  // namespace brask
