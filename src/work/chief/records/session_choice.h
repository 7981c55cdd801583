// Which of an assistant's sessions is about what he is to do. To go on there keeps what has been
// said, and what the model service remembers of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct AssistantSessionSummary {
  std::string session_id;
  std::string title;
  std::string assistant_id;
  std::string workspace_id;
  std::string agent_type;
  std::string model_name;
  std::string status;  // "active", "archived" or "completed"
  std::uint64_t turn_count = 0;
  std::uint64_t message_count = 0;
  std::uint64_t last_active_at = 0;
  std::optional<std::string> last_turn_status;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id);
    f("title", it.title);
    f("assistantId", it.assistant_id);
    f("workspaceId", it.workspace_id);
    f("agentType", it.agent_type);
    f("modelName", it.model_name);
    f("status", it.status);
    f("turnCount", it.turn_count);
    f("messageCount", it.message_count);
    f("lastActiveAt", it.last_active_at);
    f("lastTurnStatus", it.last_turn_status);
  }
};

struct ListAssistantSessionsRequest {
  std::string assistant_id;
  std::optional<std::string> query;
  std::optional<std::uint64_t> limit;
  bool include_archived = false;

  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id);
    f("query", it.query);
    f("limit", it.limit);
    f("includeArchived", it.include_archived);
  }
};

// Null when none fits.
const AssistantSessionSummary* select_reusable_assistant_session(
    const std::vector<AssistantSessionSummary>& sessions, const std::string& title,
    const std::string& summary);

}  // namespace brask
