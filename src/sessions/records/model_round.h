// ModelRoundData: one request to a model within a turn, and what came back: texts,
// thoughts and tool calls.
//
// Times are milliseconds since 1970, durations milliseconds. No member is required,
// and members that only other versions know are kept. What a member of type Json means
// is up to those who put it there, so that it can't make a turn unreadable.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// Who produced an item of a round: which attempt at it, or which subagent.
struct ItemOrigin {
  // The members here are optional, so an item without an origin differs from one of attempt 0.
  std::optional<std::string> attempt_id;
  std::optional<std::uint32_t> attempt_index;
  std::optional<bool> is_subagent_item;
  std::optional<std::string> parent_task_tool_id;
  std::optional<std::string> subagent_session_id;

  // Called from the fields of each item with the item's own f, so these members lie flat in the
  // item's JSON object and not in an object of their own. An item must therefore not use one of
  // these names for something else. As "it" is auto&, the same list binds to a const record and to
  // one that is being filled.
  static void fields(auto& f, auto& it) {
    f("attemptId", it.attempt_id, alias("attempt_id"));
    f("attemptIndex", it.attempt_index, alias("attempt_index"));
    f("isSubagentItem", it.is_subagent_item, alias("is_subagent_item"));
    f("parentTaskToolId", it.parent_task_tool_id, alias("parent_task_tool_id"));
    f("subagentSessionId", it.subagent_session_id, alias("subagent_session_id"));
  }
};

// A piece of the model's answer. has_final_text goes by whether the last round has such items, and
// doesn't look at their content.
struct TextItemData {
  static constexpr bool object_only = true;

  std::string id;
  std::string content;
  bool is_streaming = false;
  std::uint64_t timestamp = 0;
  // Unlike the other flags this one starts as true, so a text stored without the member counts as
  // Markdown.
  bool is_markdown = true;
  std::optional<std::uint64_t> order_index;  // among all items of the round
  std::optional<std::string> status;
  ItemOrigin origin;
  // Takes the members that no line of fields names. A new field needs its line there as well:
  // without it, the stored value ends up here and the field keeps its default.
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("content", it.content);
    f("isStreaming", it.is_streaming, alias("is_streaming"));
    f("timestamp", it.timestamp);
    f("isMarkdown", it.is_markdown, alias("is_markdown"));
    f("orderIndex", it.order_index, alias("order_index"));
    f("status", it.status);
    // The origin has no "others" of its own; what is unknown about it lands in those of the item.
    ItemOrigin::fields(f, it.origin);
    f.others(it.others);
  }
};

// A piece of the model's reasoning. It is kept apart from the texts, so a round that has nothing
// but thoughts has no final text.
struct ThinkingItemData {
  static constexpr bool object_only = true;

  std::string id;
  std::string content;
  bool is_streaming = false;
  bool is_collapsed = false;
  std::uint64_t timestamp = 0;
  // Shares its numbering with the texts and tool items of the same round.
  std::optional<std::uint64_t> order_index;
  // Free text and no enum, so a word that is unknown here doesn't keep the item from being read.
  std::optional<std::string> status;
  ItemOrigin origin;
  std::optional<std::string> reasoning_kind;  // "reasoning" or "summary"
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("content", it.content);
    f("isStreaming", it.is_streaming, alias("is_streaming"));
    f("isCollapsed", it.is_collapsed, alias("is_collapsed"));
    f("timestamp", it.timestamp);
    f("orderIndex", it.order_index, alias("order_index"));
    f("status", it.status);
    ItemOrigin::fields(f, it.origin);
    f("reasoningKind", it.reasoning_kind, alias("reasoning_kind"));
    f.others(it.others);
  }
};

// What the model asked of a tool. The name of the tool isn't here but in the ToolItemData around
// it.
struct ToolCallData {
  static constexpr bool object_only = true;

  Json input;  // null until it is known
  // Stored separately from the id of the ToolItemData; nothing here makes the two equal.
  std::string id;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("input", it.input);
    f("id", it.id);
    f.others(it.others);
  }
};

// What came of a tool call. It has its own "others", so unknown members of a result stay with the
// result and don't mix with those of the item.
struct ToolResultData {
  static constexpr bool object_only = true;

  Json result;
  // A result stored without this member counts as failed. Nothing here ties it to "error", so the
  // two have to be set together by whoever fills the record.
  bool success = false;
  std::optional<std::string> result_for_assistant;  // what the model was told instead
  std::optional<std::string> error;
  std::optional<std::uint64_t> duration_ms;
  JsonObject others;  // "imageAttachments", for one

  static void fields(auto& f, auto& it) {
    f("result", it.result);
    f("success", it.success);
    f("resultForAssistant", it.result_for_assistant, alias("result_for_assistant"));
    f("error", it.error);
    f("durationMs", it.duration_ms, alias("duration_ms"));
    f.others(it.others);
  }
};

struct ToolItemData {
  static constexpr bool object_only = true;

  std::string id;
  std::string tool_name;
  // Not optional: an item stored without a call gets one with null input and an empty id.
  ToolCallData tool_call;
  // Nothing here means that no result is recorded, which is different from a result whose success
  // is false.
  std::optional<ToolResultData> tool_result;
  std::optional<std::string> ai_intent;
  // Here 0 also stands for a missing start, while a missing end can be told from an end at 0.
  std::uint64_t start_time = 0;
  std::optional<std::uint64_t> end_time;
  // Stored beside the start and the end and not derived from them here, so a change to one of
  // those doesn't carry over.
  std::optional<std::uint64_t> duration_ms;
  std::optional<std::string> status;
  std::optional<std::uint64_t> order_index;
  ItemOrigin origin;
  std::optional<std::string> subagent_dialog_turn_id;
  std::optional<std::string> subagent_model_id;
  std::optional<std::string> subagent_model_display_name;
  // This and the next three each time one part of the call. Nothing here makes them add up to
  // duration_ms, and each may be missing.
  std::optional<std::uint64_t> queue_wait_ms;
  std::optional<std::uint64_t> preflight_ms;
  std::optional<std::uint64_t> confirmation_wait_ms;
  std::optional<std::uint64_t> execution_ms;
  std::optional<std::string> interruption_reason;  // "app_restart"
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("toolName", it.tool_name, alias("tool_name"));
    f("toolCall", it.tool_call, alias("tool_call"));
    f("toolResult", it.tool_result, alias("tool_result"));
    f("aiIntent", it.ai_intent, alias("ai_intent"));
    f("startTime", it.start_time, alias("start_time"));
    f("endTime", it.end_time, alias("end_time"));
    f("durationMs", it.duration_ms, alias("duration_ms"));
    f("status", it.status);
    f("orderIndex", it.order_index, alias("order_index"));
    ItemOrigin::fields(f, it.origin);
    f("subagentDialogTurnId", it.subagent_dialog_turn_id, alias("subagent_dialog_turn_id"));
    f("subagentModelId", it.subagent_model_id, alias("subagent_model_id"));
    f("subagentModelDisplayName", it.subagent_model_display_name,
      alias("subagent_model_display_name"));
    f("queueWaitMs", it.queue_wait_ms, alias("queue_wait_ms"));
    f("preflightMs", it.preflight_ms, alias("preflight_ms"));
    f("confirmationWaitMs", it.confirmation_wait_ms, alias("confirmation_wait_ms"));
    f("executionMs", it.execution_ms, alias("execution_ms"));
    f("interruptionReason", it.interruption_reason, alias("interruption_reason"));
    f.others(it.others);
  }
};

// The items lie in three lists by type, and their common order survives just in their order_index.
// With a thought 0, a text 1, a tool call 2 and a text 3, text_items holds 1 and 3, and merging
// the lists by index gives the sequence back.
struct ModelRoundData {
  static constexpr bool object_only = true;

  std::string id;
  std::string turn_id;
  std::uint64_t round_index = 0;
  std::uint64_t timestamp = 0;
  // has_final_text asks whether this is empty in the last round of a turn.
  std::vector<TextItemData> text_items;
  std::vector<ToolItemData> tool_items;
  std::vector<ThinkingItemData> thinking_items;
  std::uint64_t start_time = 0;
  std::optional<std::uint64_t> end_time;
  std::optional<std::uint64_t> duration_ms;
  std::optional<std::string> effective_model_name;
  // Not optional, so a round stored without a status has an empty one, which is none of these
  // words.
  std::string status;  // "streaming", then "completed", "cancelled" or "error"
  std::optional<std::string> round_group_id;
  std::optional<std::string> provider_id;
  std::optional<std::string> model_config_id;
  std::optional<Json> routing;
  // Optional like the measurements below, so that a round that wasn't measured differs from one
  // that took 0 ms.
  std::optional<std::uint64_t> first_chunk_ms;
  std::optional<std::uint64_t> first_visible_output_ms;
  std::optional<std::uint64_t> stream_duration_ms;
  std::optional<std::uint64_t> ttft_ms;  // to the first token
  std::optional<std::uint32_t> attempt_count;
  std::optional<Json> attempt_diagnostics;
  std::optional<std::string> failure_category;
  std::optional<Json> token_details;
  JsonObject others;

  // Each item in the lists is read and written by the fields of its own type, so a member added to
  // an item needs no change here.
  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("turnId", it.turn_id, alias("turn_id"));
    f("roundIndex", it.round_index, alias("round_index"));
    f("timestamp", it.timestamp);
    f("textItems", it.text_items, alias("text_items"));
    f("toolItems", it.tool_items, alias("tool_items"));
    f("thinkingItems", it.thinking_items, alias("thinking_items"));
    f("startTime", it.start_time, alias("start_time"));
    f("endTime", it.end_time, alias("end_time"));
    f("durationMs", it.duration_ms, alias("duration_ms"));
    f("effectiveModelName", it.effective_model_name, alias("effective_model_name"));
    f("status", it.status);
    f("roundGroupId", it.round_group_id, alias("round_group_id"));
    f("providerId", it.provider_id, alias("provider_id"));
    f("modelConfigId", it.model_config_id, alias("model_config_id"));
    f("routing", it.routing);
    f("firstChunkMs", it.first_chunk_ms, alias("first_chunk_ms"));
    f("firstVisibleOutputMs", it.first_visible_output_ms, alias("first_visible_output_ms"));
    f("streamDurationMs", it.stream_duration_ms, alias("stream_duration_ms"));
    f("ttftMs", it.ttft_ms, alias("ttft_ms"));
    f("attemptCount", it.attempt_count, alias("attempt_count"));
    f("attemptDiagnostics", it.attempt_diagnostics, alias("attempt_diagnostics"));
    f("failureCategory", it.failure_category, alias("failure_category"));
    f("tokenDetails", it.token_details, alias("token_details"));
    f.others(it.others);
  }
};

}  // namespace brask
