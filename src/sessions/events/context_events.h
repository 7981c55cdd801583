// How full a session's context is, and how it is made smaller.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "sessions/events/event_ids.h"

namespace brask::events {

// Input and total counts are plain numbers; the optional counts keep "not known" apart from zero,
// so an absent cached_tokens doesn't mean that nothing was cached.
struct TokenUsageUpdated {
  static constexpr std::string_view tag = "TokenUsageUpdated";
  std::string session_id;
  std::string turn_id;
  std::string model_config_id;
  std::string effective_model_name;
  std::uint64_t input_tokens = 0;
  std::optional<std::uint64_t> output_tokens;
  std::uint64_t total_tokens = 0;
  std::optional<std::uint64_t> max_context_tokens;
  bool is_subagent = false;
  std::optional<std::uint64_t> cached_tokens;
  Json token_details;

  // Names each member for a visitor `f`, which decides what to do with it; `it` may be const when
  // the event is written. PayloadWriter turns the names into camel case, so input_tokens goes out
  // as inputTokens, and kRows in journal_event.cpp reads it back under that spelling. A name
  // changed here has to change there too.
  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("model_config_id", it.model_config_id, required);
    f("effective_model_name", it.effective_model_name, required);
    f("input_tokens", it.input_tokens, required);
    f("output_tokens", it.output_tokens);
    f("total_tokens", it.total_tokens, required);
    f("max_context_tokens", it.max_context_tokens);
    f("is_subagent", it.is_subagent, required);
    f("cached_tokens", it.cached_tokens);
    f("token_details", it.token_details);
  }
};

// When this is read back for the journal, all four members after the ids are needed: without one
// of them journal_event() gives nothing.
struct ContextCompressionStarted {
  static constexpr std::string_view tag = "ContextCompressionStarted";
  std::string session_id;
  std::string turn_id;
  std::string compression_id;
  std::string trigger;  // "threshold", "overflow" or "manual"
  std::uint64_t tokens_before = 0;
  std::uint64_t context_window = 0;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("compression_id", it.compression_id, required);
    f("trigger", it.trigger, required);
    f("tokens_before", it.tokens_before, required);
    f("context_window", it.context_window, required);
  }
};

// Carries no token counts; compression_id and stage are all it has beyond the ids of the turn.
struct ContextCompressionProgress {
  static constexpr std::string_view tag = "ContextCompressionProgress";
  std::string session_id;
  std::string turn_id;
  std::string compression_id;
  std::string stage;  // "summarizing", then "persisting"

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("compression_id", it.compression_id, required);
    f("stage", it.stage, required);
  }
};

struct ContextCompressionCompleted {
  static constexpr std::string_view tag = "ContextCompressionCompleted";
  std::string session_id;
  std::string turn_id;
  std::string compression_id;
  std::uint64_t compression_count = 0;
  std::uint64_t tokens_before = 0;
  std::uint64_t tokens_after = 0;
  // Read back with number() and not natural(), unlike the counts around it, so it may have a
  // fraction.
  double compression_ratio = 0;
  std::uint64_t duration_ms = 0;
  bool has_summary = false;
  std::string summary_source;  // "model" or "extension"
  // May be absent whatever has_summary says; nothing here ties the two together.
  std::optional<std::string> summary_content;
  bool applied = true;  // the short history took the place of the full one

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("compression_id", it.compression_id, required);
    f("compression_count", it.compression_count, required);
    f("tokens_before", it.tokens_before, required);
    f("tokens_after", it.tokens_after, required);
    f("compression_ratio", it.compression_ratio, required);
    f("duration_ms", it.duration_ms, required);
    f("has_summary", it.has_summary, required);
    f("summary_source", it.summary_source, required);
    f("summary_content", it.summary_content);
    // Goes without the required mark, and its default is true where has_summary starts as false.
    // The reader in journal_event.cpp is stricter and gives no event when the member is absent.
    f("applied", it.applied);
  }
};

// Unlike DialogTurnFailed, this gets no substitute text in journal_event.cpp: without an error the
// event isn't kept.
struct ContextCompressionFailed {
  static constexpr std::string_view tag = "ContextCompressionFailed";
  std::string session_id;
  std::string turn_id;
  std::string compression_id;
  std::string error;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("compression_id", it.compression_id, required);
    f("error", it.error, required);
  }
};

}  // namespace brask::events
