// What phones ask with, and what they are answered. The names of members are those of the phone's
// protocol, "mobile/v1".
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

enum class MobileJobKind { bg_job, worker };
// The words stand in the order of the enumerators, "bg_job" at 0 and "worker" at 1. A new
// enumerator needs its word at the same position; the other enums here follow the same rule.
constexpr auto words(MobileJobKind) { return std::array{"bg_job", "worker"}; }

enum class MobileJobAction { cancel, stop, dismiss, send };
constexpr auto words(MobileJobAction) { return std::array{"cancel", "stop", "dismiss", "send"}; }

enum class PhoneDecision { allow_once, allow_session, deny };
constexpr auto words(PhoneDecision) { return std::array{"allow_once", "allow_session", "deny"}; }

// A missing limit stays distinct from a limit of 0, so whoever answers can choose a default.
struct MobileSessionsListParams {
  std::string assistant_id;
  std::optional<std::uint32_t> limit;

  // One list of members for the record: each call ties a name of the protocol to its field, and
  // `required` marks those that may not be missing.
  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id, required);
    f("limit", it.limit);
  }
};

struct MobileSessionHistoryParams {
  std::string assistant_id;
  std::string session_id;
  std::optional<std::string> before_turn_id;
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id, required);
    f("sessionId", it.session_id, required);
    f("beforeTurnId", it.before_turn_id);
    f("limit", it.limit);
  }
};

// Only the assistant is required here, whereas the history needs a session too.
struct MobileSessionSubscribeParams {
  std::string assistant_id;
  std::optional<std::string> session_id;

  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id, required);
    f("sessionId", it.session_id);
  }
};

// A message may come without a session, but not without its content.
struct MobileChatSendParams {
  std::string assistant_id;
  std::optional<std::string> session_id;
  std::string content;
  std::optional<std::string> mode;

  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id, required);
    f("sessionId", it.session_id);
    f("content", it.content, required);
    f("mode", it.mode);
  }
};

// Unlike sending, aborting has to name the session.
struct MobileChatAbortParams {
  std::string assistant_id;
  std::string session_id;

  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id, required);
    f("sessionId", it.session_id, required);
  }
};

// Nothing is required, so an empty object will do.
struct MobileApprovalsListParams {
  std::optional<bool> include_resolved;

  static void fields(auto& f, auto& it) { f("includeResolved", it.include_resolved); }
};

struct MobileApprovalsResolveParams {
  std::string approval_id;
  // Deny is the default, so a record built without a decision allows nothing.
  PhoneDecision decision = PhoneDecision::deny;
  std::optional<std::string> note;

  static void fields(auto& f, auto& it) {
    f("approvalId", it.approval_id, required);
    f("decision", it.decision, required);
    f("note", it.note);
  }
};

// All three members are optional and independent. The record itself sets no rule on which of them
// go together, so that is up to the code that handles it.
struct MobileAlertDismissParams {
  std::optional<std::string> alert_id;
  std::optional<bool> dismiss_all;
  std::optional<bool> run_patrol;

  static void fields(auto& f, auto& it) {
    f("alertId", it.alert_id);
    f("dismissAll", it.dismiss_all);
    f("runPatrol", it.run_patrol);
  }
};

struct MobileJobDetailParams {
  MobileJobKind kind = MobileJobKind::bg_job;
  std::string id;
  std::optional<std::uint32_t> tail_lines;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind, required);
    f("id", it.id, required);
    f("tailLines", it.tail_lines);
  }
};

// The message is optional for each of the four actions; the record doesn't tie it to `send`.
struct MobileJobActionParams {
  MobileJobKind kind = MobileJobKind::bg_job;
  std::string id;
  MobileJobAction action = MobileJobAction::cancel;
  std::optional<std::string> message;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind, required);
    f("id", it.id, required);
    f("action", it.action, required);
    f("message", it.message);
  }
};

// Both the position and the epoch are required, so a phone without an epoch has to send 0 instead
// of leaving it out. The host begins a new epoch when it starts to serve phones.
struct MobileEventsSyncParams {
  std::uint64_t after_seq = 0;
  std::int64_t epoch = 0;  // 0 for a phone that knows none
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    f("afterSeq", it.after_seq, required);
    f("epoch", it.epoch, required);
    f("limit", it.limit);
  }
};

// No member is marked as required here, in contrast to the parameters above. Kind, status and risk
// level are free text, while the decision is limited to the words of PhoneDecision.
struct MobileApprovalItem {
  std::string approval_id;
  std::optional<std::string> assistant_id;
  std::optional<std::string> session_id;
  std::string kind;
  std::string title;
  std::optional<std::string> description;
  std::string status;
  std::optional<std::string> tool_name;
  std::optional<std::string> risk_level;
  std::int64_t created_at = 0;
  // Absent, as distinct from a moment of 0.
  std::optional<std::int64_t> resolved_at;
  std::optional<PhoneDecision> decision;
  std::optional<std::string> note;

  static void fields(auto& f, auto& it) {
    f("approvalId", it.approval_id);
    f("assistantId", it.assistant_id);
    f("sessionId", it.session_id);
    f("kind", it.kind);
    f("title", it.title);
    f("description", it.description);
    f("status", it.status);
    f("toolName", it.tool_name);
    f("riskLevel", it.risk_level);
    f("createdAt", it.created_at);
    f("resolvedAt", it.resolved_at);
    f("decision", it.decision);
    f("note", it.note);
  }
};

}  // namespace brask
