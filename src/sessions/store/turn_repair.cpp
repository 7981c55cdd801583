/*
 * Gives a turn that never got an end a definite one, and carries that end over into the session's
 * metadata. One table ties the receipt's words to a turn status and a finish reason: settling
 * looks up the word, while the check for a settled turn looks for the pair. An external agent's
 * turn first has its open rounds and tools stamped with the time, then passes through the same
 * settling without a receipt, and finally gets its own finish reason. All of this changes records
 * in memory; no file is touched here.
 */
#include "sessions/store/turn_repair.h"

#include <algorithm>
#include <array>

#include "base/time/wall_clock.h"
#include "sessions/records/external_binding.h"

namespace brask {

namespace {

struct Ending {
  std::string_view receipt;  // the status there
  TurnStatus status;
  const char* finish_reason;
};
// Stands outside the table because no receipt word leads to it: it is what a failed lookup falls
// back to, so is_settled has to ask for it separately.
constexpr Ending kWasInterrupted = {"", TurnStatus::cancelled, "interrupted"};
constexpr std::array kEndings = {
    Ending{"completed", TurnStatus::completed, "complete"},
    Ending{"stopped_max_turns", TurnStatus::completed, "max_rounds"},
    Ending{"stopped_max_cost", TurnStatus::completed, "stopped_max_cost"},
    Ending{"cancelled", TurnStatus::cancelled, "cancelled"},
    Ending{"error", TurnStatus::error, "error"},
    Ending{"aborted", TurnStatus::error, "error"},
    Ending{"context_full", TurnStatus::error, "error"},
};

// Compares whole words and case, hence the three spellings of in progress. Any other word, such as
// "rejected", stays as it is.
void cancel_if_active(std::string& status) {
  constexpr std::array kActive = {"queued",      "running",
                                  "pending",     "waiting",
                                  "starting",    "streaming",
                                  "preparing",   "receiving",
                                  "confirmed",   "analyzing",
                                  "inprogress",  "inProgress",
                                  "in_progress", "pending_confirmation",
                                  "confirming"};
  if (std::ranges::find(kActive, status) != kActive.end()) status = "cancelled";
}

// On completion even an item without a status gets one. Otherwise a missing status stays missing,
// and only active ones are cancelled.
void end_items(auto& items, bool completed) {
  for (auto& item : items) {
    if (completed) {
      item.status = "completed";
    } else if (item.status) {
      cancel_if_active(*item.status);
    }
    item.is_streaming = false;
  }
}

}  // namespace

bool is_settled(const DialogTurnData& turn) {
  // Both halves must match: status cancelled with finish reason "error" fits no row, so such a
  // turn doesn't count as settled.
  const auto agrees = [&](const Ending& ending) {
    return turn.status == ending.status && turn.finish_reason == ending.finish_reason;
  };
  return agrees(kWasInterrupted) || std::ranges::any_of(kEndings, agrees);
}

bool is_external_turn(const DialogTurnData& turn) {
  if (turn.agent_type.value_or("").starts_with("acp:")) return true;
  const auto& metadata = turn.user_message.metadata;
  return metadata && (*metadata)["acpRuntimeOwnsHistory"].boolean() == true;
}

void settle_interrupted_turn(DialogTurnData& turn, const std::optional<TurnReceipt>& receipt) {
  // A missing receipt is looked up as "", which no row has, so it ends like an unknown word.
  const auto found = std::ranges::find(kEndings, receipt ? receipt->status : "", &Ending::receipt);
  const bool known = found != kEndings.end();
  const Ending& ending = known ? *found : kWasInterrupted;
  const bool completed = ending.status == TurnStatus::completed;
  turn.status = ending.status;
  turn.finish_reason = ending.finish_reason;
  // Only a row of the table can be completed, and a row is found only through a receipt, so the
  // short circuit keeps an absent receipt from being read.
  turn.has_final_response = completed && receipt->has_final_response;
  // A time of 0 keeps the end the turn already had, and so does a receipt with an unknown word.
  if (known && receipt->ended_at_ms != 0) turn.end_time = receipt->ended_at_ms;
  // Completion clears an old error. A failure replaces it only if the receipt brings one, and a
  // cancelled turn keeps what it had.
  if (completed || (ending.status == TurnStatus::error && receipt->error)) {
    turn.error = completed ? std::nullopt : receipt->error;
  }
  for (ModelRoundData& round : turn.model_rounds) {
    const bool last = &round == &turn.model_rounds.back();
    const bool ended =
        round.status == "completed" || round.status == "error" || round.status == "cancelled";
    // An open last round takes the turn's own status, whatever word it had. Earlier rounds can at
    // most be cancelled, even if the turn completed.
    if (last && !ended) {
      round.status = to_word(turn.status);
    } else {
      cancel_if_active(round.status);
    }
    // Tools don't share in the completion: one still "running" in a completed turn becomes
    // "cancelled".
    for (ToolItemData& item : round.tool_items) {
      if (item.status) cancel_if_active(*item.status);
    }
    end_items(round.text_items, last && completed);
    end_items(round.thinking_items, last && completed);
  }
}

// The stamping must come before the settling, which overwrites the words that show which rounds
// and tools were still open.
void interrupt_external_turn(DialogTurnData& turn) {
  const std::uint64_t now = now_ms();
  for (ModelRoundData& round : turn.model_rounds) {
    if (round.status == "streaming") {
      round.end_time = now;
      // The values are unsigned, so a start later than now would wrap around. With now 100 and
      // start 150 this gives 100 - 100 = 0.
      round.duration_ms = now - std::min(now, round.start_time);
    }
    for (ToolItemData& item : round.tool_items) {
      // Works on a copy to learn whether the tool was active: an unchanged word, or none, means
      // there is nothing to stamp.
      std::string status = item.status.value_or("");
      cancel_if_active(status);
      if (status == item.status.value_or("")) continue;
      item.status = std::move(status);
      item.interruption_reason = "app_restart";
      item.end_time = now;
    }
  }
  settle_interrupted_turn(turn, std::nullopt);
  // These follow the settling because it has just set the finish reason to "interrupted" and the
  // final response to false.
  turn.finish_reason = kCutShort;
  turn.end_time = now;
  turn.duration_ms = now - std::min(now, turn.start_time);
  turn.has_final_response = has_final_text(turn);
}

bool settle_last_turn(SessionMetadata& session, const DialogTurnData& turn) {
  // A cancelled turn counts as ended whatever its finish reason, and an external one as soon as it
  // isn't in progress, since its reason need not be in the table.
  const bool has_ended = turn.status == TurnStatus::cancelled || is_settled(turn) ||
                         (turn.status != TurnStatus::inprogress && is_external_turn(turn));
  auto& last = session.last_turn;
  if (!has_ended || !last || session.session_id != turn.session_id ||
      last->turn_id != turn.turn_id || last->turn_index != turn.turn_index ||
      last->recovery_pending.value_or(false)) {
    return false;
  }
  const std::uint64_t ended = turn.end_time.value_or(0);
  const bool lacks_end = ended != 0 && last->end_time.value_or(0) == 0;
  // A last turn that has already ended is touched only to add a missing end time under the same
  // status. For a turn that failed at 50, "error" without an end gets 50, while "error" with end
  // 40 or "completed" stays.
  if (last->status != TurnStatus::inprogress && !(last->status == turn.status && lacks_end)) {
    return false;
  }
  last->status = turn.status;
  if (ended == 0) return true;
  last->end_time = ended;
  // Only user dialogs move the session's finishing time, and never backwards: 60 stays 60 when a
  // turn ended at 50.
  if (turn.kind == DialogTurnKind::user_dialog) {
    session.last_finished_at = std::max(session.last_finished_at.value_or(0), ended);
  }
  return true;
}

}  // namespace brask
