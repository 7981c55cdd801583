#include "sessions/store/turn_places.h"

#include <algorithm>
#include <chrono>
#include <set>
#include <string_view>

#include "base/or_say.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/background_delivery.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/retired_turns.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/tool_result_limits.h"
#include "sessions/store/turn_repair.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Of a session that a subagent works in, the first message says whose it is.
std::optional<SessionRelationship> child_relationship(const UserMessageData& message) {
  const Json* found = message.metadata ? message.metadata->find("sessionRelationship") : nullptr;
  if (!found || (*found)["kind"].text() != "subagent") return std::nullopt;
  return or_say("Invalid child session relationship",
                [&] { return from_json<SessionRelationship>(*found); });
}

// A window may show, and save, only the end of a long turn: the rounds before that stay. Any others
// that it leaves out are gone. The engine gives rounds other ids than the window does, but their
// calls have the same.
void keep_earlier_rounds(DialogTurnData& turn, const DialogTurnData& stored) {
  if (turn.model_rounds.empty()) return;
  std::set<std::string_view> shown, first_calls;
  for (const ModelRoundData& round : turn.model_rounds) shown.insert(round.id);
  for (const ToolItemData& call : turn.model_rounds.front().tool_items) first_calls.insert(call.id);
  const auto& all = stored.model_rounds;
  const auto first = std::ranges::find_if(all, [&](const ModelRoundData& round) {
    return shown.contains(round.id) ||
           std::ranges::any_of(round.tool_items, [&](const ToolItemData& call) {
             return first_calls.contains(call.id);
           });
  });
  if (first == all.end()) return;
  turn.model_rounds.insert(turn.model_rounds.begin(), all.begin(), first);
}

}  // namespace

std::uint64_t next_index(const std::vector<ViewTurn>& turns,
                         const std::vector<std::string>& files) {
  const std::uint64_t next = turns.empty() ? 0 : turns.back().turn.turn_index + 1;
  return files.empty() ? next : std::max(next, parse_turn_file_index(files.back()).value_or(0) + 1);
}

TurnPlaces::Alone TurnPlaces::lock(const std::string& session_id, const SessionScope& scope) {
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

// A turn is its id, and stays where it is. A new one gets the place that it names, if that is free
// and what follows there began no earlier: a window that counts its turns doesn't know which places
// have been left. Else it gets one behind all others: nobody's words are written over. Gives what
// the turn replaces.
std::optional<ViewTurn> TurnPlaces::take_place(const fs::path& directory, DialogTurnData& turn,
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
  const bool is_late = std::ranges::any_of(turns, [&](const ViewTurn& it) {
    return it.turn.turn_index > turn.turn_index && it.turn.start_time < turn.start_time;
  });
  if (is_taken || is_late) turn.turn_index = next_index(turns, files);
  return std::nullopt;
}

std::optional<SessionMetadata> TurnPlaces::write(const fs::path& directory, DialogTurnData& turn,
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
  if (is_known && by == StoredBy::application) keep_earlier_rounds(turn, replaced->turn);
  if (is_known) restore_shown_results(turn, replaced->turn);
  const bool is_draft =
      by == StoredBy::daemon && !is_external_turn(turn) && (!is_known || replaced->is_draft);
  write_session_turn(directory, turn, std::move(writer), is_draft);

  // Who goes on in an archived chat would lose that with the archive. A daily run isn't somebody:
  // the user would have to put its chat away each day.
  const auto& said = turn.user_message.metadata;
  const bool is_scheduled = said && (*said)[kScheduledRun].boolean() == true;
  const bool returns = session && session->status == SessionStatus::archived && !is_known &&
                       is_running(turn) && !is_scheduled;
  if (returns) session->status = SessionStatus::active;
  const bool appears = !session || returns || session->is_unpublished_draft();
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

OpenTurns TurnPlaces::open_turns(const fs::path& directory, const std::string& session_id,
                                 const std::vector<ViewTurn>& turns) const {
  using enum OpenTurn::Worker;
  const auto worker_of = [&](const ViewTurn& it) {
    const auto& writer = it.persistence_writer;
    if (is_alive_(session_id, it.turn.turn_id)) return alive;
    if (writer == writer_.id()) return ours;
    if (!writer) return is_older(it.file) ? gone : unknown;
    return is_session_locked(sessions_.directories.turn_writers(directory), *writer) ? alive : gone;
  };
  OpenTurns open;
  for (const ViewTurn& it : turns) {
    const DialogTurnData& turn = it.turn;
    if (!is_running(turn) || turn.turn_id.empty() || turn.session_id != session_id) continue;
    open[turn.turn_id] = {worker_of(it)};
  }
  return open;
}

bool TurnPlaces::is_older(const fs::path& file) const {
  std::error_code error;
  const auto written = fs::last_write_time(file, error);
  return !error && written <= start_;
}

}  // namespace brask
