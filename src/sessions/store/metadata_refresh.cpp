/*
 * Keeps counters, finish time, latest turn, title and unread marks of a session record in step
 * with its turns. It changes the record in memory only, so the caller has to store it. The counts
 * come about in two ways, from zero over all turns or by taking out a replaced turn and adding the
 * new one, and both end in put_in(), which calls observe(). mark_unread() compares against the
 * latest turn that observe() has set, so it belongs after the refresh.
 */
#include "sessions/store/metadata_refresh.h"

#include <algorithm>

#include "sessions/records/background_delivery.h"
#include "sessions/records/external_binding.h"
#include "sessions/store/session_title.h"
#include "sessions/store/turn_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

struct Counts {
  std::uint64_t messages = 1;  // the user's, and every text of the model
  std::uint64_t tool_calls = 0;

  // A turn with two rounds that hold one and two texts gives 1 + 1 + 2 = 4 messages.
  explicit Counts(const DialogTurnData& turn) {
    for (const ModelRoundData& round : turn.model_rounds) {
      messages += round.text_items.size();
      tool_calls += round.tool_items.size();
    }
  }
};

// Nothing for a turn that is still going on or isn't a user dialog, even if it has an end time.
std::optional<std::uint64_t> finish_time(const DialogTurnData& turn) {
  const bool finished =
      turn.kind == DialogTurnKind::user_dialog && turn.status != TurnStatus::inprogress;
  return finished ? turn.end_time : std::nullopt;
}

SessionLastTurn summary(const DialogTurnData& turn) {
  return {.turn_id = turn.turn_id,
          .turn_index = turn.turn_index,
          .status = turn.status,
          .end_time = turn.end_time};
}

// How the result of a scheduled run was to reach the user, as the latest turn says it.
void note_delivery(SessionMetadata& session, const DialogTurnData& turn) {
  const auto delivery =
      BackgroundDelivery::from_metadata(turn.user_message.metadata.value_or(Json()), turn.turn_id);
  session.set_custom("lastBackgroundDelivery", to_json(delivery));
}

// What a turn changes whatever came before it.
void observe(SessionMetadata& session, const DialogTurnData& turn) {
  if (const auto finished = finish_time(turn)) {
    // The later time wins, so an older turn stored again can't move it back.
    session.last_finished_at = std::max(session.last_finished_at.value_or(0), *finished);
  }
  // An equal index passes too, so that a turn stored again replaces its own summary.
  if (turn.kind == DialogTurnKind::user_dialog &&
      (!session.last_turn || turn.turn_index >= session.last_turn->turn_index)) {
    session.last_turn = summary(turn);
    note_delivery(session, turn);
  }
  // A name other than the default stays, whatever later turns would suggest.
  if (session.has_default_title()) {
    if (auto title = title_from(turn)) session.session_name = *std::move(title);
  }
}

// Takes out what the replaced turn had put in.
bool take_out(SessionMetadata& session, const DialogTurnData& replaced,
              const DialogTurnData& turn) {
  const auto finished = finish_time(replaced);
  // If the replaced turn ended last at 500 and the new one ends at 400, a third may have ended at
  // 450, which only a reading of all turns can tell. With 600 nothing is lost, as observe() takes
  // the maximum.
  const bool was_latest_finish = finished && finished == session.last_finished_at;
  const bool was_last_turn = replaced.kind == DialogTurnKind::user_dialog && session.last_turn &&
                             session.last_turn->turn_index == turn.turn_index;
  const Counts counts(replaced);
  // Another turn may be the latest now.
  if (was_latest_finish && finish_time(turn).value_or(0) < *finished) return false;
  // The latest user dialog would then be an earlier turn, of which the record knows nothing.
  if (was_last_turn && turn.kind != DialogTurnKind::user_dialog) return false;
  // The counters are unsigned and would wrap around below zero. All checks come before the first
  // subtraction, so false leaves the record as it was.
  if (session.message_count < counts.messages || session.tool_call_count < counts.tool_calls) {
    return false;
  }
  session.message_count -= counts.messages;
  session.tool_call_count -= counts.tool_calls;
  return true;
}

// Leaves turn_count to the callers, since a replaced turn doesn't change it.
void put_in(SessionMetadata& session, const DialogTurnData& turn) {
  const Counts counts(turn);
  session.message_count += counts.messages;
  session.tool_call_count += counts.tool_calls;
  observe(session, turn);
}

// The turn of which the daemon itself has marked the end as unread.
constexpr const char* kOwnMark = "unreadMarkOfDaemon";

// Only a completed turn can be quiet, so a scheduled run that fails is marked all the same. Its
// delivery must also be resolved as quiet, under a policy other than inherit or conditional.
bool is_quiet(const DialogTurnData& turn) {
  const auto delivery =
      BackgroundDelivery::from_metadata(turn.user_message.metadata.value_or(Json()), turn.turn_id);
  return turn.status == TurnStatus::completed && delivery && delivery->resolved_at_ms &&
         delivery->disposition.is(BackgroundReportDisposition::quiet) &&
         !delivery->policy.is(BackgroundReportPolicy::inherit) &&
         !delivery->policy.is(BackgroundReportPolicy::conditional);
}

}  // namespace

void mark_unread(SessionMetadata& session, const DialogTurnData& turn,
                 const std::optional<SessionLastTurn>& before) {
  if (turn.status == TurnStatus::inprogress || !session.last_turn ||
      session.last_turn->turn_id != turn.turn_id || is_quiet(turn)) {
    return;
  }
  // Storing a turn again with the same status marks nothing, while one that goes from in progress
  // to completed gets its mark.
  if (before && before->turn_id == turn.turn_id && before->status == turn.status) return;
  session.unread_completion = turn.status == TurnStatus::completed ? "completed"
                              : turn.status == TurnStatus::error   ? "error"
                                                                   : "interrupted";
  session.needs_user_attention.reset();
  // Custom metadata that isn't an object is left alone; the session then counts as unread without
  // a note of whose mark it is.
  if (!session.custom_metadata || session.custom_metadata->object()) {
    session.set_custom("unreadCompletionTarget", to_json(*session.last_turn));
    session.set_custom(kOwnMark, turn.turn_id);
  }
}

void take_back_mark(SessionMetadata& session, const DialogTurnData& turn) {
  // The mark holds the id of its turn, so one set for another turn stays.
  if (session.custom(kOwnMark).text() != turn.turn_id) return;
  session.unread_completion.reset();
  session.set_custom("unreadCompletionTarget", Json());
  forget_own_mark(session);
}

void forget_own_mark(SessionMetadata& session) { session.set_custom(kOwnMark, Json()); }

void replace_title(SessionMetadata& session, const DialogTurnData& draft,
                   const DialogTurnData& turn) {
  const auto before = title_from(draft);
  // A draft that yields no title never equals the name, so the name stays then as well.
  if (before != session.session_name || title_from(turn) == before ||
      session.custom("titleUserEdited").boolean() == true) {
    return;
  }
  // With the default name back, observe() can take a title from the new turn, so this has to come
  // before the refresh.
  session.session_name = kNewSessionTitle;
}

// Name, unread marks and activity time aren't reset, so what the turns don't tell survives.
void refresh_from_turns(SessionMetadata& session, const std::vector<DialogTurnData>& turns,
                        std::uint64_t now) {
  session.turn_count = turns.size();
  session.message_count = session.tool_call_count = 0;
  session.last_finished_at.reset();
  session.last_turn.reset();
  for (const DialogTurnData& turn : turns) put_in(session, turn);
  session.last_active_at = std::max(session.last_active_at, now);
}

void go_back_to(SessionMetadata& session, const std::vector<DialogTurnData>& kept,
                std::uint64_t now) {
  refresh_from_turns(session, kept, now);
  const auto last = std::ranges::find(kept.rbegin(), kept.rend(), DialogTurnKind::user_dialog,
                                      &DialogTurnData::kind);
  session.last_user_dialog_agent_type = last == kept.rend() ? std::nullopt : last->agent_type;
  const Json usage_of = session.current_context_usage.value_or(Json())["turnId"];
  const auto usage = usage_of.text();
  // Usage that names no turn, or one that was taken back, describes a context that is gone.
  const bool is_known =
      usage && std::ranges::find(kept, *usage, &DialogTurnData::turn_id) != kept.end();
  if (!is_known) session.current_context_usage.reset();
  session.unread_completion.reset();
  session.needs_user_attention.reset();
  // It can't forget what it has heard.
  begin_anew_with_external_agent(session, true);
}

// The turn has to be in its file already. Every false comes before the first change to the record,
// so the caller can go on with it to a full refresh.
bool refresh_from_turn(SessionMetadata& session, const fs::path& directory,
                       const DialogTurnData& turn, const DialogTurnData* replaced,
                       std::uint64_t now) {
  const std::uint64_t index = turn.turn_index;
  // While turns are being taken back, which of them count isn't up to their files.
  if (fs::exists(revert_journal(directory / session.session_id))) return false;
  if (const auto& last = session.last_turn) {
    // Another turn that still stands as in progress may have ended since without the record
    // knowing.
    if (last->turn_index != index && last->status == TurnStatus::inprogress) return false;
  } else if (session.turn_count != 0) {
    return false;
  }
  // What was counted may lack turns: who wrote them has died before he could say so.
  const auto files = session_turn_files(directory, session.session_id);
  // With a count of 4, a new turn needs 5 files and a replaced one 4. For a new turn there is thus
  // at least one file, which files.back() below relies on.
  if (files.size() != session.turn_count + (replaced ? 0 : 1)) return false;
  if (replaced) {
    if (!take_out(session, *replaced, turn)) return false;
  } else {
    // A new turn must be the last file; one that lands between others isn't simply added.
    if (parse_turn_file_index(files.back()) != index) return false;
    ++session.turn_count;
  }
  put_in(session, turn);
  session.last_active_at = std::max(session.last_active_at, now);
  return true;
}

}  // namespace brask
