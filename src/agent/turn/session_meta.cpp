#include "agent/turn/session_meta.h"

#include <algorithm>
#include <chrono>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/atomic_write_json.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<SessionMeta>;
template struct RecordCode<TurnReceipt>;

namespace {

std::filesystem::path meta_path(const std::filesystem::path& session) {
  return session / ".state" / "meta.json";
}

template <class Record>
void save_state(const std::filesystem::path& path, const Record& record) {
  atomic_write_serialized(path, RecordCode<Record>::print(record, 1));
}

}  // namespace

SessionMeta SessionMeta::load(const std::filesystem::path& session) {
  // Counters are no reason to lose the session.
  try {
    return read_json_file<SessionMeta>(meta_path(session)).value_or(SessionMeta());
  } catch (const Failure& failure) {
    try {
      set_aside(meta_path(session), failure.what());
    } catch (const Failure& in_the_way) {
      log_warning("agent", in_the_way.what());
    }
    return {};
  }
}

void SessionMeta::save(const std::filesystem::path& session) const {
  save_state(meta_path(session), *this);
}

void SessionMeta::forget_context() {
  compaction_usage.reset();
  last_model_usage.reset();
  epistemic_decay_cutoff = 0;
}

double SessionMeta::now() {
  const std::chrono::duration<double> since_1970 =
      std::chrono::system_clock::now().time_since_epoch();
  return std::max(0.0, since_1970.count());
}

void delete_engine_session(const std::filesystem::path& session) {
  for (const char* name : {"session.jsonl", "outputs", ".state"}) {
    std::filesystem::remove_all(session / name);
  }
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
  receipt.has_final_response =
      is(completed, stopped_max_turns, stopped_max_cost) && !outcome.text.empty();
  if (is(aborted, context_full, error)) receipt.error = outcome.text;
  return receipt;
}

std::filesystem::path TurnReceipt::path(const std::filesystem::path& session,
                                        std::string_view turn_id) {
  return session / ".state" / "turn-receipts" / (to_hex(sha256(turn_id)) + ".json");
}

void TurnReceipt::save(const std::filesystem::path& session) const {
  save_state(path(session, turn_id), *this);
}

}  // namespace brask
