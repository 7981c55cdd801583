// SessionMeta: what an agent session counts over all its turns, and how each turn ended.
// Both are kept in ".state" beside the history.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "agent/history/context_size.h"
#include "base/crypto/random.h"
#include "base/json/record.h"

namespace brask {

struct ModelUsageSnapshot {
  bool estimated = false;  // the service gave no numbers
  std::string leaf_id;
  std::string turn_id;
  std::uint64_t input_tokens = 0;
  std::uint64_t output_tokens = 0;
  std::uint64_t timestamp_ms = 0;
  std::optional<std::uint64_t> context_window;

  static void fields(auto& f, auto& it) {
    f("estimated", it.estimated);
    f("leaf_id", it.leaf_id, required);
    f("turn_id", it.turn_id, required);
    f("input_tokens", it.input_tokens, required);
    f("output_tokens", it.output_tokens, required);
    f("timestamp_ms", it.timestamp_ms, required);
    f("context_window", it.context_window, null_when_absent);
  }
};

struct SessionMeta {
  std::uint64_t turn = 0;
  double t0 = now();
  double elapsed_s = 0;
  std::string status = "idle";
  std::optional<std::string> finish_summary;
  std::uint64_t model_calls = 0;
  std::uint64_t input_tokens = 0;
  std::uint64_t cached_tokens = 0;
  std::uint64_t cache_write_tokens = 0;
  std::uint64_t output_tokens = 0;
  std::uint64_t reasoning_tokens = 0;
  double cost_usd = 0;
  bool cost_known = true;  // false as soon as one call had no price
  std::uint64_t last_context_tokens = 0;
  double model_latency_s = 0;
  std::uint64_t throttle_waits = 0;
  double throttle_wait_s = 0;
  std::uint64_t tool_calls = 0;
  std::uint64_t bash_calls = 0;
  std::uint64_t images = 0;
  std::uint64_t restarts = 0;
  std::uint64_t crashes = 0;
  std::uint64_t transcript_edits = 0;
  std::string transcript_sha;
  bool transcript_edit_pending = false;
  std::string version = "1.2.0";
  std::string session_id = new_hex_id();
  std::optional<CompactionUsageCheckpoint> compaction_usage;
  std::optional<ModelUsageSnapshot> last_model_usage;
  std::uint64_t tool_output_truncations = 0;
  std::uint64_t tool_output_chars_saved = 0;
  std::uint64_t loop_interventions = 0;
  std::uint64_t epistemic_decay_folds = 0;
  std::uint64_t epistemic_decay_cutoff = 0;
  std::uint64_t images_left_out = 0;  // the first ones of the conversation
  std::uint64_t tool_latency_ms_total = 0;
  std::uint64_t tool_errors = 0;

  static void fields(auto& f, auto& it) {
    f("turn", it.turn);
    f("t0", it.t0);
    f("elapsed_s", it.elapsed_s);
    f("status", it.status);
    f("finish_summary", it.finish_summary);
    f("model_calls", it.model_calls);
    f("input_tokens", it.input_tokens);
    f("cached_tokens", it.cached_tokens);
    f("cache_write_tokens", it.cache_write_tokens);
    f("output_tokens", it.output_tokens);
    f("reasoning_tokens", it.reasoning_tokens);
    f("cost_usd", it.cost_usd);
    f("cost_known", it.cost_known);
    f("last_context_tokens", it.last_context_tokens);
    f("model_latency_s", it.model_latency_s);
    f("throttle_waits", it.throttle_waits);
    f("throttle_wait_s", it.throttle_wait_s);
    f("tool_calls", it.tool_calls);
    f("bash_calls", it.bash_calls);
    f("images", it.images);
    f("restarts", it.restarts);
    f("crashes", it.crashes);
    f("transcript_edits", it.transcript_edits);
    f("transcript_sha", it.transcript_sha);
    f("transcript_edit_pending", it.transcript_edit_pending);
    f("version", it.version);
    f("session_id", it.session_id);
    f("compaction_usage", it.compaction_usage);
    f("last_model_usage", it.last_model_usage);
    f("tool_output_truncations", it.tool_output_truncations);
    f("tool_output_chars_saved", it.tool_output_chars_saved);
    f("loop_interventions", it.loop_interventions);
    f("epistemic_decay_folds", it.epistemic_decay_folds);
    f("epistemic_decay_cutoff", it.epistemic_decay_cutoff, omit_if(it.epistemic_decay_cutoff == 0));
    f("images_left_out", it.images_left_out, omit_if(it.images_left_out == 0));
    f("tool_latency_ms_total", it.tool_latency_ms_total);
    f("tool_errors", it.tool_errors);
  }

  static std::filesystem::path path(const std::filesystem::path& session);
  // What is kept for the session in that directory, or the counters of a new one. A file that can't
  // be read is set aside.
  static SessionMeta load(const std::filesystem::path& session);
  // Throws Failure.
  void save(const std::filesystem::path& session) const;

  // What the model has seen last is no longer what it is going to see.
  void forget_context();

  // Seconds since 1970.
  static double now();
};

// How far the session has come and what that has cost, for the model itself.
std::string status_line(const SessionMeta& meta, std::optional<std::uint64_t> context_window);

// Deletes all that a session has said and done. What agents have made in its directory stays.
// Throws std::filesystem::filesystem_error.
void delete_engine_session(const std::filesystem::path& session);

// How a turn ended.
enum class TerminalStatus {
  completed,
  cancelled,
  aborted,
  stopped_max_turns,
  stopped_max_cost,
  context_full,
  error
};
constexpr auto words(TerminalStatus) {
  return std::array{"completed",        "cancelled",    "aborted", "stopped_max_turns",
                    "stopped_max_cost", "context_full", "error"};
}

struct TurnOutcome {
  TerminalStatus status = TerminalStatus::completed;
  std::string text;  // the model's last words, or what went wrong

  static TurnOutcome cancelled() { return {TerminalStatus::cancelled, "cancelled by user"}; }
  static TurnOutcome error(std::string text) { return {TerminalStatus::error, std::move(text)}; }
};

// Tells later how a turn has ended, also when the daemon has died before anybody else heard of it.
struct TurnReceipt {
  std::string session_id;
  std::string turn_id;
  std::string status;
  bool has_final_response = false;
  std::uint64_t ended_at_ms = 0;
  std::optional<std::string> error;

  static void fields(auto& f, auto& it) {
    f("session_id", it.session_id, required);
    f("turn_id", it.turn_id, required);
    f("status", it.status, required);
    f("has_final_response", it.has_final_response, required);
    f("ended_at_ms", it.ended_at_ms);
    f("error", it.error, null_when_absent);
  }

  // The receipt of a turn that ends now.
  static TurnReceipt of(std::string session_id, std::string turn_id, const TurnOutcome& outcome);

  static std::filesystem::path path(const std::filesystem::path& session, std::string_view turn_id);
  // Throws Failure.
  void save(const std::filesystem::path& session) const;
};

// Nothing when there is no such note, or none that makes sense. Throws Failure when it can't be
// read.
std::optional<TurnReceipt> read_turn_receipt(const std::filesystem::path& session,
                                             const std::string& session_id,
                                             const std::string& turn_id);

}  // namespace brask
