/*
 * Keeps a session's counters and the receipts of its turns as JSON files among its notes, and
 * deletes a session's own files. Both kinds are written by the same atomic, owner-only save.
 * Reading differs: counters that can't be read give way to fresh ones, while a receipt must also
 * name the session and turn that were asked for. The status line is made of the counters alone and
 * changes nothing.
 */
#include "agent/turn/session_meta.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>

#include "agent/engine_session.h"
#include "agent/turn/call_trace.h"
#include "base/crypto/hash.h"
#include "base/files/atomic_write_json.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/numbers.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<SessionMeta>;
template struct RecordCode<TurnReceipt>;

namespace {

template <class Record>
void save_state(const std::filesystem::path& path, const Record& record) {
  atomic_write_serialized(path, RecordCode<Record>::print(record, 1), {.mode = kOwnerOnly});
}

}  // namespace

std::filesystem::path SessionMeta::path(const std::filesystem::path& session) {
  return EngineSession(session).notes() / "meta.json";
}

SessionMeta SessionMeta::load(const std::filesystem::path& session) {
  // Counters are no reason to lose the session.
  try {
    // A file that isn't there is no failure: a new session starts with default counters.
    return read_json_file<SessionMeta>(path(session)).value_or(SessionMeta());
  } catch (const Failure& failure) {
    // Moved away before the defaults are returned, since the next save() writes to the same path
    // and would replace what may still be of use.
    attempt<Failure>("agent", "", [&] { set_aside(path(session), failure.what()); });
    return {};
  }
}

void SessionMeta::save(const std::filesystem::path& session) const {
  save_state(path(session), *this);
}

void SessionMeta::forget_context() {
  compaction_usage.reset();
  last_model_usage.reset();
  epistemic_decay_cutoff = 0;
  images_left_out = 0;
}

double SessionMeta::now() {
  const std::chrono::duration<double> since_1970 =
      std::chrono::system_clock::now().time_since_epoch();
  // A clock set before 1970 gives 0, not a negative time.
  return std::max(0.0, since_1970.count());
}

std::string status_line(const SessionMeta& meta, std::optional<std::uint64_t> context_window) {
  const auto number = [](const char* format, double value) {
    std::array<char, 64> text;
    std::snprintf(text.data(), text.size(), format, value);
    return std::string(text.data());
  };
  // Zero stands for an unknown window. It leaves out both the size of the window and the hint at
  // the end.
  const std::uint64_t window = context_window.value_or(0);
  std::string line = "[harness] turn " + std::to_string(meta.turn) + " | context " +
                     in_thousands(meta.last_context_tokens);
  if (window > 0) line += " / " + in_thousands(window);
  line += " tokens | total in " + in_thousands(meta.input_tokens) + " (cached " +
          in_thousands(meta.cached_tokens);
  // Without input there is no share to tell, and the division would be by zero.
  if (meta.input_tokens > 0) {
    const double part = static_cast<double>(meta.cached_tokens) / meta.input_tokens;
    // The share is capped, so that it never reads more than 100%.
    line += " / " + number("%.0f%%", 100 * std::min(part, 1.0));
  }
  line += ") out " + in_thousands(meta.output_tokens);
  if (meta.cost_known) line += " | " + number("$%.2f", meta.cost_usd);
  line += " | " + number("%.1f min elapsed", std::max(0.0, SessionMeta::now() - meta.t0) / 60);
  // Compares percentages without dividing by the window. For a window of 200000 the right side is
  // 2000, which 160000 tokens reach exactly: 160000 / 80.
  if (window > 0 && meta.last_context_tokens / 80.0 >= window / 100.0) {
    line += " | context >=80%; consider trimming stale outputs in transcript.json";
  }
  return line;
}

void delete_engine_session(const std::filesystem::path& session) {
  // Somebody else may be deleting the same.
  const auto remove = [](const std::filesystem::path& path) {
    std::error_code error;
    // When another process takes away an entry between the listing and its removal, remove_all()
    // can stop with this error though other files are left. So it starts again. A path that is
    // gone altogether is no error, which ends the loop.
    do {
      std::filesystem::remove_all(path, error);
    } while (error == std::errc::no_such_file_or_directory);
    if (error) throw std::filesystem::filesystem_error("cannot remove", path, error);
  };
  const EngineSession places(session);
  for (const auto& path : {places.history(), places.outputs(), places.helpers(), places.notes(),
                           session / "transcript.json", session / "transcript.json.bak",
                           CallTrace::directory_of(session)}) {
    remove(path);
  }
  // Removes the directory only when it is empty by now. The error is dropped on purpose: files
  // that agents have made there keep it in place.
  std::error_code not_empty;
  std::filesystem::remove(session, not_empty);
}

TurnReceipt TurnReceipt::of(std::string session_id, std::string turn_id,
                            const TurnOutcome& outcome) {
  using enum TerminalStatus;
  const auto is = [&](auto... statuses) { return ((outcome.status == statuses) || ...); };
  TurnReceipt receipt{.session_id = std::move(session_id),
                      .turn_id = std::move(turn_id),
                      .status = std::string(to_word(outcome.status)),
                      .ended_at_ms = static_cast<std::uint64_t>(unix_milliseconds())};
  // Texts of other outcomes aren't answers of the model. A cancelled turn gets neither this mark
  // nor an error below; a completed one with an empty text isn't marked either.
  receipt.has_final_response =
      is(completed, stopped_max_turns, stopped_max_cost) && !outcome.text.empty();
  if (is(aborted, context_full, error)) receipt.error = outcome.text;
  return receipt;
}

std::filesystem::path TurnReceipt::path(const std::filesystem::path& session,
                                        std::string_view turn_id) {
  // The hash gives a name of fixed length without separators, whatever characters the turn id has.
  return EngineSession(session).notes() / "turn-receipts" / (sha256_hex(turn_id) + ".json");
}

void TurnReceipt::save(const std::filesystem::path& session) const {
  save_state(path(session, turn_id), *this);
}

std::optional<TurnReceipt> read_turn_receipt(const std::filesystem::path& session,
                                             const std::string& session_id,
                                             const std::string& turn_id) try {
  auto receipt = read_json_file<TurnReceipt>(TurnReceipt::path(session, turn_id));
  // The ids inside are compared too, so a receipt copied from another session isn't taken for this
  // one's.
  const bool fits = receipt && receipt->session_id == session_id && receipt->turn_id == turn_id;
  return fits ? std::move(receipt) : std::nullopt;
} catch (const MalformedJsonFile&) {
  // Only malformed content counts as no receipt. Other failures go on to the caller, who can't
  // tell then whether the turn has ended.
  return std::nullopt;
}

}  // namespace brask
