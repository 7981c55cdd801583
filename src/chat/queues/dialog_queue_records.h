// The queue of messages that wait behind a running turn, as the application and
// other machines speak of it.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/input_attachment.h"
#include "base/json/record.h"

namespace brask {

struct DialogQueueMessage {
  std::string turn_id;
  std::string content;
  std::optional<std::string> display_content;
  std::string agent_type;
  std::vector<AgentInputAttachment> attachments;
  std::map<std::string, Json> metadata;

  static void fields(auto& f, auto& it) {
    f("turnId", it.turn_id, required);
    f("content", it.content, required);
    f("displayContent", it.display_content, null_when_absent);
    f("agentType", it.agent_type, required);
    f("attachments", it.attachments);
    f("metadata", it.metadata);
  }
};

struct ListQueue {
  static constexpr std::string_view tag = "list";
  static void fields(auto&, auto&) {}
};
struct GetQueued {
  static constexpr std::string_view tag = "get";
  std::string turn_id;
  static void fields(auto& f, auto& it) { f("turnId", it.turn_id, required); }
};
struct SubmitToQueue {
  static constexpr std::string_view tag = "submit";
  DialogQueueMessage message;
  static void fields(auto& f, auto& it) { f("message", it.message, required); }
};
struct CancelQueued {
  static constexpr std::string_view tag = "cancel";
  std::string turn_id;
  std::string operation_id;
  static void fields(auto& f, auto& it) {
    f("turnId", it.turn_id, required);
    f("operationId", it.operation_id, required);
  }
};
struct ReorderQueued {
  static constexpr std::string_view tag = "reorder";
  std::string turn_id;
  std::optional<std::string> before_turn_id;  // nothing: to the end
  std::string operation_id;
  std::uint64_t expected_revision = 0;
  static void fields(auto& f, auto& it) {
    f("turnId", it.turn_id, required);
    f("beforeTurnId", it.before_turn_id, null_when_absent);
    f("operationId", it.operation_id, required);
    f("expectedRevision", it.expected_revision, required);
  }
};
// Brings a message forward into the running turn, or in its place.
struct PromoteQueued {
  static constexpr std::string_view tag = "promote";
  std::string turn_id;
  std::string operation_id;
  std::optional<std::string> expected_active_turn_id;
  bool interrupt_active = false;
  static void fields(auto& f, auto& it) {
    f("turnId", it.turn_id, required);
    f("operationId", it.operation_id, required);
    f("expectedActiveTurnId", it.expected_active_turn_id, null_when_absent);
    f("interruptActive", it.interrupt_active, omit_if(!it.interrupt_active));
  }
};
struct DialogQueueAction : Tagged<"action", ListQueue, GetQueued, SubmitToQueue, CancelQueued,
                                  ReorderQueued, PromoteQueued> {
  using Tagged::Tagged;
};

// One flat object: the members of the action stand beside the session's.
struct DialogQueueRequest {
  std::string session_id;
  std::optional<std::string> queue_epoch;
  DialogQueueAction action;
};

enum class DialogQueueStatus {
  queued,
  blocked,
  steering_pending,
  steered,
  started,
  interrupted,
  completed,
  failed,
  cancelled
};
constexpr auto words(DialogQueueStatus) {
  return std::array{"queued",      "blocked",   "steering_pending", "steered",  "started",
                    "interrupted", "completed", "failed",           "cancelled"};
}

// How a message looks that went into the running turn.
struct DialogQueueSteeringDisplay {
  std::string target_turn_id;
  std::string content;
  std::optional<Json> composer_presentation;

  static void fields(auto& f, auto& it) {
    f("targetTurnId", it.target_turn_id);
    f("content", it.content);
    f("composerPresentation", it.composer_presentation);
  }
};

struct DialogQueueItem {
  std::string turn_id;
  std::string display_content;
  bool preview_truncated = false;
  std::uint64_t attachment_count = 0;
  std::string agent_type;
  std::uint64_t created_at_ms = 0;
  DialogQueueStatus status{};
  std::optional<std::string> reason;
  std::optional<std::string> target_turn_id;
  std::optional<std::string> steering_id;
  std::optional<std::string> origin;
  std::optional<DialogQueueSteeringDisplay> steering_display;

  static void fields(auto& f, auto& it) {
    f("turnId", it.turn_id);
    f("displayContent", it.display_content);
    f("previewTruncated", it.preview_truncated);
    f("attachmentCount", it.attachment_count);
    f("agentType", it.agent_type);
    f("createdAtMs", it.created_at_ms);
    f("status", it.status);
    f("reason", it.reason, null_when_absent);
    f("targetTurnId", it.target_turn_id, null_when_absent);
    f("steeringId", it.steering_id, null_when_absent);
    f("origin", it.origin);
    f("steeringDisplay", it.steering_display);
  }
};

}  // namespace brask
