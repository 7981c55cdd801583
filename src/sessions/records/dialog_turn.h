// DialogTurnData: a message of the user and everything that answered it, as it is kept
// on disk and shown by the application. See model_round.h for the rules of its members.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "sessions/records/model_round.h"
#include "sessions/records/turn_status.h"

namespace brask {

enum class DialogTurnKind { user_dialog, manual_compaction, local_command };
constexpr auto words(DialogTurnKind) {
  return std::array{"user_dialog", "manual_compaction", "local_command"};
}

template <class Content>
struct UserMessage {
  static constexpr bool object_only = true;
  static constexpr std::string_view record_name = "UserMessageData";

  std::string id;
  Content content;
  std::uint64_t timestamp = 0;
  std::optional<Json> metadata;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("content", it.content);
    f("timestamp", it.timestamp);
    f("metadata", it.metadata);
    f.others(it.others);
  }
};

// Some versions store blocks of text and images as the content. It's their text then,
// and the blocks stay as "contentBlocks" among the others.
struct UserMessageData : UserMessage<std::string> {
  using ReadAs = UserMessage<Json>;
  static UserMessageData from(ReadAs stored);
};

struct DialogTurnTokenUsageData {
  std::uint64_t input_tokens = 0;
  std::optional<std::uint64_t> output_tokens;
  std::optional<std::uint64_t> cached_tokens;
  std::uint64_t total_tokens = 0;
  std::uint64_t timestamp = 0;

  static void fields(auto& f, auto& it) {
    f("inputTokens", it.input_tokens, alias("input_tokens"));
    f("outputTokens", it.output_tokens, alias("output_tokens"));
    f("cachedTokens", it.cached_tokens, alias("cached_tokens"));
    f("totalTokens", it.total_tokens, alias("total_tokens"));
    f("timestamp", it.timestamp);
  }
};

struct DialogTurnData {
  static constexpr bool object_only = true;

  std::string turn_id;
  std::uint64_t turn_index = 0;
  std::string session_id;
  std::uint64_t timestamp = 0;
  DialogTurnKind kind = DialogTurnKind::user_dialog;
  std::optional<std::string> agent_type;
  UserMessageData user_message;
  std::vector<ModelRoundData> model_rounds;
  std::uint64_t start_time = 0;
  std::optional<std::uint64_t> end_time;
  std::optional<std::uint64_t> duration_ms;
  std::optional<DialogTurnTokenUsageData> token_usage;
  std::optional<std::string> finish_reason;
  std::optional<bool> has_final_response;
  std::optional<std::string> error;
  TurnStatus status = TurnStatus::completed;
  std::optional<Json> error_detail;  // an AiErrorDetail
  std::optional<Json> recovery;      // how an interrupted turn is going to be resumed
  std::optional<std::uint32_t> recovery_epoch;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("turnId", it.turn_id, alias("turn_id"));
    f("turnIndex", it.turn_index, alias("turn_index"));
    f("sessionId", it.session_id, alias("session_id"));
    f("timestamp", it.timestamp);
    f("kind", it.kind, alias("turn_kind"));
    f("agentType", it.agent_type, alias("agent_type"));
    f("userMessage", it.user_message, alias("user_message"));
    f("modelRounds", it.model_rounds, alias("model_rounds"));
    f("startTime", it.start_time, alias("start_time"));
    f("endTime", it.end_time, alias("end_time"));
    f("durationMs", it.duration_ms, alias("duration_ms"));
    f("tokenUsage", it.token_usage, alias("token_usage"));
    f("finishReason", it.finish_reason, alias("finish_reason"));
    f("hasFinalResponse", it.has_final_response, alias("has_final_response"));
    f("error", it.error);
    f("status", it.status);
    f("errorDetail", it.error_detail, alias("error_detail"));
    f("recovery", it.recovery);
    f("recoveryEpoch", it.recovery_epoch);
    f.others(it.others);
  }
};

// The file of a turn. What it says besides the turn belongs to the file alone.
struct StoredDialogTurnFile {
  static constexpr bool object_only = true;

  std::uint32_t schema_version = 2;
  std::optional<std::string> persistence_writer;  // who is at work on an unfinished turn
  // As our engine tells the turn: the application hasn't saved yet what it has shown of it.
  bool is_draft = false;
  DialogTurnData turn;

  static void fields(auto& f, auto& it) {
    f("schema_version", it.schema_version, alias("schemaVersion"));
    f("persistenceWriter", it.persistence_writer);
    f("isDraft", it.is_draft, omit_if(!it.is_draft));
    DialogTurnData::fields(f, it.turn);
  }
};

}  // namespace brask
