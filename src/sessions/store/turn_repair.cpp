#include "sessions/store/turn_repair.h"

#include <algorithm>
#include <array>
#include <system_error>

#include "base/files/atomic_write_json.h"
#include "base/files/json_file.h"
#include "base/log/log.h"
#include "base/time/wall_clock.h"
#include "sessions/records/external_binding.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/session_write_lock.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kLog = "sessions";

struct Ending {
  std::string_view receipt;  // the status there
  TurnStatus status;
  const char* finish_reason;
};
constexpr Ending kInterrupted = {"", TurnStatus::cancelled, "interrupted"};
constexpr std::array kEndings = {
    Ending{"completed", TurnStatus::completed, "complete"},
    Ending{"stopped_max_turns", TurnStatus::completed, "max_rounds"},
    Ending{"stopped_max_cost", TurnStatus::completed, "stopped_max_cost"},
    Ending{"cancelled", TurnStatus::cancelled, "cancelled"},
    Ending{"error", TurnStatus::error, "error"},
    Ending{"aborted", TurnStatus::error, "error"},
    Ending{"context_full", TurnStatus::error, "error"},
};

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

bool is_there(const fs::path& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type() != fs::file_type::not_found;
}

// No engine knows how the turn of another program's agent has gone on.
void interrupt_external_turn(DialogTurnData& turn) {
  const auto now = static_cast<std::uint64_t>(unix_milliseconds());
  for (ModelRoundData& round : turn.model_rounds) {
    if (round.status == "streaming") {
      round.end_time = now;
      round.duration_ms = now - std::min(now, round.start_time);
    }
    for (ToolItemData& item : round.tool_items) {
      std::string status = item.status.value_or("");
      cancel_if_active(status);
      if (status == item.status.value_or("")) continue;
      item.status = std::move(status);
      item.interruption_reason = "app_restart";
      item.end_time = now;
    }
  }
  settle_interrupted_turn(turn, std::nullopt);
  turn.finish_reason = kCutShort;
  turn.end_time = now;
  turn.duration_ms = now - std::min(now, turn.start_time);
  turn.has_final_response = has_final_text(turn);
}

}  // namespace

bool is_settled(const DialogTurnData& turn) {
  const auto agrees = [&](const Ending& ending) {
    return turn.status == ending.status && turn.finish_reason == ending.finish_reason;
  };
  return agrees(kInterrupted) || std::ranges::any_of(kEndings, agrees);
}

bool is_external_turn(const DialogTurnData& turn) {
  if (turn.agent_type.value_or("").starts_with("acp:")) return true;
  const auto& metadata = turn.user_message.metadata;
  return metadata && (*metadata)["acpRuntimeOwnsHistory"].boolean() == true;
}

std::optional<TurnReceipt> read_turn_receipt(const EngineSession& session,
                                             const std::string& session_id,
                                             const std::string& turn_id) try {
  auto receipt = read_json_file<TurnReceipt>(TurnReceipt::path(session, turn_id));
  const bool fits = receipt && receipt->session_id == session_id && receipt->turn_id == turn_id;
  return fits ? std::move(receipt) : std::nullopt;
} catch (const MalformedJsonFile&) {
  return std::nullopt;
}

void settle_interrupted_turn(DialogTurnData& turn, const std::optional<TurnReceipt>& receipt) {
  const auto found = std::ranges::find(kEndings, receipt ? receipt->status : "", &Ending::receipt);
  const bool known = found != kEndings.end();
  const Ending& ending = known ? *found : kInterrupted;
  const bool completed = ending.status == TurnStatus::completed;
  turn.status = ending.status;
  turn.finish_reason = ending.finish_reason;
  turn.has_final_response = completed && receipt->has_final_response;
  if (known && receipt->ended_at_ms != 0) turn.end_time = receipt->ended_at_ms;
  if (completed || (ending.status == TurnStatus::error && receipt->error)) {
    turn.error = completed ? std::nullopt : receipt->error;
  }
  for (ModelRoundData& round : turn.model_rounds) {
    const bool last = &round == &turn.model_rounds.back();
    const bool ended =
        round.status == "completed" || round.status == "error" || round.status == "cancelled";
    if (last && !ended) {
      round.status = to_word(turn.status);
    } else {
      cancel_if_active(round.status);
    }
    for (ToolItemData& item : round.tool_items) {
      if (item.status) cancel_if_active(*item.status);
    }
    end_items(round.text_items, last && completed);
    end_items(round.thinking_items, last && completed);
  }
}

bool settle_last_turn(Json& metadata, const DialogTurnData& turn) {
  const bool has_ended = turn.status == TurnStatus::cancelled || is_settled(turn) ||
                         (turn.status != TurnStatus::inprogress && is_external_turn(turn));
  if (!has_ended) return false;
  JsonObject* session = metadata.object();
  Json* last = session ? session->find("lastTurn") : nullptr;
  if (!last) return false;
  const Json& before = *last;
  if (std::as_const(metadata)["sessionId"].text() != turn.session_id ||
      before["turnId"].text() != turn.turn_id || before["turnIndex"].natural() != turn.turn_index ||
      before["recoveryPending"].boolean() == true) {
    return false;
  }
  const auto status = from_word<TurnStatus>(before["status"].text().value_or(""));
  const std::uint64_t ended = turn.end_time.value_or(0);
  const bool lacks_end = ended != 0 && before["endTime"].natural().value_or(0) == 0;
  if (status != TurnStatus::inprogress && !(status == turn.status && lacks_end)) return false;

  last->set("status", to_word(turn.status));
  if (ended == 0) return true;
  last->set("endTime", ended);
  if (turn.kind == DialogTurnKind::user_dialog) {
    Json& finished = metadata.member("lastFinishedAt");
    finished = std::max(finished.natural().value_or(0), ended);
  }
  return true;
}

bool HistoryRepair::is_interrupted(const ViewTurn& view, const std::string& session_id,
                                   std::uint64_t current) const {
  const DialogTurnData& turn = view.turn;
  if (turn.status != TurnStatus::inprogress || turn.session_id != session_id ||
      turn.turn_id.empty() || turn.recovery) {
    return false;
  }
  if (turn.turn_index < current) return true;
  // Nothing came after it, so it may well be going on.
  if (view.persistence_writer == writer_id) return view.is_draft;
  if (view.persistence_writer) return true;
  return is_older(view.file);
}

bool HistoryRepair::is_older(const fs::path& file) const {
  std::error_code error;
  const auto written = fs::last_write_time(file, error);
  return !error && written <= start;
}

void HistoryRepair::end_interrupted(const std::string& session_id, std::vector<ViewTurn>& turns,
                                    std::uint64_t current, bool is_locked) const {
  const fs::path revert = revert_journal(sessions / session_id);
  const bool is_reverting = is_there(revert);
  // One that a dead process has left behind keeps nothing from its end.
  const bool may_write = is_locked && (!is_reverting || is_older(revert));
  std::optional<std::vector<EngineTurn>> told;
  for (ViewTurn& view : turns) {
    if (!is_interrupted(view, session_id, current)) continue;
    if (may_write) settle(view, session_id, current, told);
    if (is_reverting && is_interrupted(view, session_id, current) &&
        !is_at_work(view, session_id)) {
      settle_interrupted_turn(view.turn, std::nullopt);
    }
  }
}

bool HistoryRepair::finds_interrupted(const std::string& session_id,
                                      const std::vector<ViewTurn>& turns,
                                      std::uint64_t current) const {
  return std::ranges::any_of(turns, [&](const ViewTurn& view) {
    return is_interrupted(view, session_id, current) && !is_at_work(view, session_id);
  });
}

// Whether somebody is, in this process or another.
bool HistoryRepair::is_at_work(const ViewTurn& view, const std::string& session_id) const {
  const auto& writer = view.persistence_writer;
  return is_alive(session_id, view.turn.turn_id) ||
         (writer && writer != writer_id && is_session_locked(turn_writers, *writer));
}

void HistoryRepair::settle(ViewTurn& view, const std::string& session_id, std::uint64_t current,
                           std::optional<std::vector<EngineTurn>>& told) const {
  const std::string turn_id = view.turn.turn_id;
  const std::uint64_t turn_index = view.turn.turn_index;
  const auto alive = [&] { return is_alive(session_id, turn_id); };
  std::error_code ignored;
  if (alive() || fs::symlink_status(view.file, ignored).type() != fs::file_type::regular) return;

  // What is on disk now counts, not what was read before the session was locked.
  auto file = read_turn_file(view.file);
  if (!file || file->schema_version > 2) return;
  ViewTurn now{std::move(file->turn), view.file, std::move(file->persistence_writer),
               file->is_draft};
  if (now.turn.turn_id != turn_id || now.turn.turn_index != turn_index) return;
  if (is_at_work(now, session_id)) return;
  view = std::move(now);
  if (!is_interrupted(view, session_id, current)) return;

  std::optional<TurnReceipt> receipt;
  if (view.turn.kind == DialogTurnKind::user_dialog) {
    try {
      receipt = read_turn_receipt(engine_sessions.of(session_id), session_id, turn_id);
    } catch (const Failure& failure) {
      log_warning(kLog, "Cannot read turn receipt for " + session_id + ": " + failure.what());
      return;
    }
  }
  StoredDialogTurnFile settled{.is_draft = view.is_draft, .turn = view.turn};
  if (is_external_turn(settled.turn)) {
    interrupt_external_turn(settled.turn);
  } else {
    if (!told) told = read_engine_turns(engine_sessions.of(session_id), session_id);
    for (const EngineTurn& it : *told) {
      if (it.turn_id != turn_id) continue;
      take_over(settled.turn, it);
      if (it.receipt) receipt = it.receipt;
    }
    // It may be about to begin. Where its end couldn't be stored, the engine knows of that.
    if (!receipt && view.persistence_writer == writer_id && turn_index >= current) return;
    settle_interrupted_turn(settled.turn, receipt);
  }
  std::string text = write_record(settled);
  if (alive()) return;
  atomic_write_serialized(view.file, std::move(text), {.mode = kOwnerOnly});
  view.turn = std::move(settled.turn);
  view.persistence_writer.reset();
}

}  // namespace brask
